// Protected drawings: a cache of the passwords that the user has entered, which are tried again for further drawings,
// and the interface of the encryption service. Passwords are kept in memory only.
#pragma once

#include "KvRxDefs.h"

class KvPwdIterator : public KvRxObject {
public:
  virtual bool done() const = 0;
  virtual void next() = 0;
  virtual void get(KvString& password) const = 0; // leaves `password` unchanged if done
};

// Several threads may use the cache at once, each with an iterator of its own. Passwords that are added during an
// iteration are included in it.
class KvPwdCache : public KvRxObject {
public:
  virtual void add(const KvString& password) = 0;
  virtual KvSmartPtr<KvPwdIterator> newIterator() = 0;
};

// Implemented by an encryption module; this library contains none.
class KvDbCrypt : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbCrypt);
  virtual bool digitalSignatureModeLaunched() { return false; }
};

// How a drawing is to be encrypted and signed when it is saved. This library supports neither: writing a DWG file
// throws eNotImplemented if it is to be encrypted with a password, or signed. DXF files are always written without
// protection.
struct KvSecurityParams {
  KvUInt32 flags = 0; // 1: encrypt the data, 2: encrypt the properties, all others: sign
  KvString password;
  KvUInt32 providerType = 0;
  KvString providerName;
  KvUInt32 algorithmId = 0x6801;
  KvUInt32 keyLength = 40; // in bits
  KvString certificateSubject, certificateIssuer, certificateSerialNumber, comment, timeServer;
};
