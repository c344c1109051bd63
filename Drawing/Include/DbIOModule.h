// KvDbIOModule: the module "QX_DbIO", which knows the file formats, as the database calls it. Loaded by name for each
// use. A module that stands in for it needs readFile only: the others then throw eNotImplemented.
#pragma once

#include "DbTypes.h"
#include "KvRxModule.h"

class KvBinaryData;
class KvDbDatabase;
class KvDbEntity;
class KvDbFilerController;
class KvDbObject;
class KvDbProxyObject;
class KvStreamBuf;
struct KvDbReadOptions;
struct KvDbWriteOptions;

class KvDbIOModule : public KvRxModule {
public:
  virtual void readFile(KvDbDatabase* database, KvStreamBuf* stream, const KvDbReadOptions& options) = 0;
  // Calls putBytes of the stream only when the whole file is ready, and then flush.
  virtual void writeFile(KvDbDatabase* database, KvStreamBuf* stream, const KvDbWriteOptions& options);
  virtual KvSmartPtr<KvDbFilerController> createFilerController(KvStreamBuf* stream, bool partial); // never null
  // See kvObjectToProxy and kvdbResurrectMeNow; the proxy is open for write.
  virtual KvSmartPtr<KvDbProxyObject> objectToProxy(const KvDbObject& object, KvDb::DwgVersion version,
                                                    KvDb::MaintReleaseVer maintRelease);
  virtual KvResult resurrect(KvDbObject* proxy);
  // What the entity draws, as files of that version store it. A module may leave it empty: the file then has none.
  virtual void createGrData(const KvDbEntity*, KvBinaryData& /*graphics*/, KvDb::DwgVersion) {}
};

// Loads the module, which is in use while the pointer lives. KvError_FileNotFound when it is missing.
KvSmartPtr<KvDbIOModule> kvdbIOModule();
