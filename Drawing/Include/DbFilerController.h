// KvDbFilerController: frames the loading or saving of one drawing. Filers ask it for the database, the version and the
// audit context, and tell it of the references they meet.
#pragma once

#include "DbObjectId.h"
#include "KvRxDefs.h"

class KvDbAuditInfo;
class KvDbDwgFiler;
class KvDbDxfLoader;
class KvDbObject;
class KvProxyClass;

class KvDbFilerController : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbFilerController);
  virtual KvDbDatabase* database() const = 0;
  virtual KvDb::DwgVersion getDwgVer(KvDb::MaintReleaseVer* maintRelease = nullptr) const = 0;
  virtual KvDbAuditInfo* getAuditInfo() const = 0; // null outside audit and recovery
  virtual void addReference(KvDbObjectId id, KvDb::ReferenceType type) = 0;
  virtual KvDbDxfLoader* castToDxfLoader() { return nullptr; } // null unless a DXF file is being read

  // Reads the object that begins at this place of the file; DXF: the next one, for 0. Only a loader can:
  // eNotImplemented here.
  virtual KvSmartPtr<KvDbObject> loadObjectAt(KvUInt64 offset);

  // Reads the class section of a DWG file up to the end position, in the filer's units; dwgOutClassesData writes it. A
  // section that is cut off or whose numbers are out of order throws a KvError, and the class list is as it was.
  void loadClasses(KvDbDwgFiler& filer, KvUInt64 endPosition);
  // To the drawing's list; a negative number stands for the next one. The host's DEMANDLOAD decides whether the
  // application of a class that nobody has registered is loaded first.
  virtual void addClass(KvProxyClass* cls, KvInt32 number);

  bool oldInt64() const { return m_oldInt64; } // the file keeps 64-bit numbers in 7 bytes where newer ones have 8

protected:
  bool m_oldInt64 = false;
};
