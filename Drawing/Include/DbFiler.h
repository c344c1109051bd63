// KvDbFiler: root of everything through which objects write and read themselves. filerType() tells a filer's purpose,
// and objects decide by it what they file.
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

  virtual KvResult filerStatus() const;
  virtual void resetFilerStatus();
  virtual FilerType filerType() const = 0;
  bool isFile() const { return filerType() == kFileFiler; }
  virtual KvDbDatabase* database() const; // the controller's; null without one
  // the current one without a controller
  virtual KvDb::DwgVersion dwgVersion(KvDb::MaintReleaseVer* maintRelease = nullptr) const;
  virtual void setController(KvDbFilerController* controller);
  virtual KvDbFilerController* controller() const;

  KvDbAuditInfo* getAuditInfo() const; // null outside audit and recovery
};

// Object data that ends too early or means nothing.
class KvError_DwgObjectImproperlyRead : public KvError {
public:
  KvError_DwgObjectImproperlyRead();
  ~KvError_DwgObjectImproperlyRead() override;
};
