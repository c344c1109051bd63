// Protected drawings: the passwords that a host has been told, to be tried again for further drawings, and the service
// that encrypts. Passwords live in memory only.
#pragma once

#include "KvRxDefs.h"

class KvPwdIterator : public KvRxObject {
public:
  virtual bool done() const = 0;
  virtual void next() = 0;
  virtual void get(KvString& password) const = 0; // past the end: unchanged
};

// For one thread at a time. What is added during a walk is reached by it.
class KvPwdCache : public KvRxObject {
public:
  virtual void add(const KvString& password) = 0;
  virtual KvSmartPtr<KvPwdIterator> newIterator() = 0;
};

// Made by the module that encrypts; the database makes none.
class KvDbCrypt : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbCrypt);
  virtual bool digitalSignatureModeLaunched() { return false; }
};

// How a drawing is to be protected and signed when it is saved. This library does neither: with flags and a password,
// writing a DWG file throws eNotImplemented. DXF files know no protection.
struct KvSecurityParams {
  KvUInt32 flags = 0; // 0: neither
  KvString password;
  KvUInt32 providerType = 0;
  KvString providerName;
  KvUInt32 algorithmId = 0x6801;
  KvUInt32 keyLength = 40; // in bits
  KvString certificateSubject, certificateIssuer, certificateSerialNumber, comment, timeServer;
};
