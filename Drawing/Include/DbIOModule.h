// KvDbIOModule: interface through which the database calls the module "QX_DbIO", which implements the file formats. It
// is loaded by name for each use. A replacement module must implement readFile; the other functions throw
// eNotImplemented by default.
#pragma once

#include "DbTypes.h"
#include "KvRxModule.h"
#include "KvTimeStamp.h"

class KvBinaryData;
class KvDbDatabase;
class KvDbDxfFiler;
class KvDbEntity;
class KvDbFilerController;
class KvDbObject;
class KvDbProxyObject;
class KvResBuf;
class KvStreamBuf;
struct KvDbReadOptions;
struct KvDbWriteOptions;

struct KvDbSaveMark { // what a DWG file states about its last save; never the same for two saves
  KvTimeStamp time;   // universal time
  KvString versionGuid;
  bool operator==(const KvDbSaveMark&) const = default;
};

class KvDbIOModule : public KvRxModule {
public:
  virtual void readFile(KvDbDatabase* database, KvStreamBuf* stream, const KvDbReadOptions& options) = 0;
  // Writes to the stream only when the whole file has been generated, and then flushes it.
  virtual void writeFile(KvDbDatabase* database, KvStreamBuf* stream, const KvDbWriteOptions& options);
  virtual KvSmartPtr<KvDbFilerController> createFilerController(KvStreamBuf* stream, bool partial); // never null
  virtual KvDbSaveMark saveMarkOf(KvStreamBuf* dwgFile);
  // Implement kvObjectToProxy and kvdbResurrectMeNow. `proxy` must be open for write.
  virtual KvSmartPtr<KvDbProxyObject> objectToProxy(const KvDbObject& object, KvDb::DwgVersion version,
                                                    KvDb::MaintReleaseVer maintRelease);
  virtual KvResult resurrect(KvDbObject* proxy);
  // Returns the DXF groups of an entity for selection filters, with default values. Groups 0 (the name of its class,
  // also for a proxy), 6 and 60 are always included. Of a class that the library does not interpret, only the groups
  // that all entities have.
  virtual KvSmartPtr<KvResBuf> entityDxfData(const KvDbEntity& entity);
  // Generates the graphics that files of this version store for the entity. If the module leaves `graphics` empty, the
  // file contains none.
  virtual void createGrData(const KvDbEntity*, KvBinaryData& /*graphics*/, KvDb::DwgVersion) {}
  // Filers for files with a single layer state. filerType() is -1, and atEOF() is true only after the last item. After
  // seek(0, kSeekFromStart), the writer has written everything to the stream, and reads it.
  virtual KvSmartPtr<KvDbDxfFiler> layerStateReader(KvDbDatabase* database, KvStreamBuf* stream);
  virtual KvSmartPtr<KvDbDxfFiler> layerStateWriter(KvDbDatabase* database, KvStreamBuf* stream);
};

// Loads the module, which stays loaded while the pointer exists. Throws KvError_FileNotFound if it is missing.
KvSmartPtr<KvDbIOModule> kvdbIOModule();
