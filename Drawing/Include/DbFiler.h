// KvDbFiler: base class of the filers, through which objects read and write their data. filerType() specifies the
// purpose, such as saving, copying or undo; objects write different data depending on it.
#pragma once

#include "DbTypes.h"
#include "KvError.h"
#include "KvRxDefs.h"

class KvDbAuditInfo;
class KvDbDatabase;
class KvDbFilerController;

class KvDbFiler : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbFiler);

  enum FilerType : int {
    kFileFiler = 0,
    kCopyFiler = 1,
    kUndoFiler = 2,
    kBagFiler = 3,
    kXlateFiler = 4,
    kPageFiler = 5,
    kDeepCloneFiler = 6,
    kIdFiler = 7,
    kPurgeFiler = 8,
    kWblockCloneFiler = 9
  };

  virtual KvResult filerStatus() const; // this and the next function throw eNotImplemented by default
  virtual void resetFilerStatus();
  virtual FilerType filerType() const = 0;
  bool isFile() const { return filerType() == kFileFiler; }
  // Returns true for undo and paging: the same object reads back what it writes, so it must leave nothing out.
  bool restoresObject() const { return filerType() == kUndoFiler || filerType() == kPageFiler; }
  virtual KvDbDatabase* database() const; // that of the controller; null without one
  // The version of the controller; the current version without one.
  virtual KvDb::DwgVersion dwgVersion(KvDb::MaintReleaseVer* maintRelease = nullptr) const;
  virtual void setController(KvDbFilerController* controller); // throws eNotImplemented by default
  virtual KvDbFilerController* controller() const;

  KvDbAuditInfo* getAuditInfo() const; // null except during audit and recovery
};

// Thrown if the data of an object is truncated or invalid.
class KvError_DwgObjectImproperlyRead : public KvError {
public:
  KvError_DwgObjectImproperlyRead();
  ~KvError_DwgObjectImproperlyRead() override;
};
