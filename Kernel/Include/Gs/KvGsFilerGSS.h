// KvGsFilerGSS: the stream in which a graphics device saves its state. It consists of numbered sections. An application
// that wants to save states implements it, and attaches a KvGsFilerCreatorPE to the class KvGsDevice.
#pragma once

#include "KvRxDefs.h"

class KvDbStub;
class KvStreamBuf;

class KvGsFilerGSS : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGsFilerGSS);

  // --- sections
  virtual bool isSectionToWrite(KvInt32 section) const = 0; // false to leave it out
  virtual void beginSection(KvInt32 section) = 0;
  virtual void endSection(KvInt32 section) = 0;
  virtual KvInt32 readSectionId() = 0;       // opens the next section
  virtual KvInt32 openSectionId() const = 0; // of the section that has been opened for reading; -1 if there is none
  virtual bool checkSectionEnd() = 0;        // closes the section; false if it was not read exactly to its end
  virtual void skipSection() = 0;

  // --- values. A value must be read with the function that belongs to the one with which it was written.
  virtual void wrDatabase(KvRxObject* database) = 0;
  virtual bool rdDatabaseMatches(KvRxObject* database) = 0; // whether this database was written
  virtual void wrHandle(KvDbStub* id) = 0;
  virtual KvDbStub* rdHandle() = 0;
  virtual void wrIntA(KvInt32 value) = 0;
  virtual KvInt32 rdIntA() = 0;
  virtual void wrIntB(KvInt32 value) = 0;
  virtual KvInt32 rdIntB() = 0;
  virtual void wrBool(bool value) = 0;
  virtual bool rdBool() = 0;
  virtual void wrDouble(double value) = 0;
  virtual double rdDouble() = 0;
};
using KvGsFilerGSSPtr = KvSmartPtr<KvGsFilerGSS>;

class KvGsFilerCreatorPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGsFilerCreatorPE);
  // Returns null if the stream cannot be used. The filer reads or writes from its current position.
  virtual KvGsFilerGSSPtr createFiler(KvStreamBuf* stream, bool write, KvRxObject* database) const = 0;
};
