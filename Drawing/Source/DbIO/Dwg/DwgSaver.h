// KvDwgSaver: writes a drawing as a DWG file.
#pragma once

#include "DrawingSaver.h"
#include "DwgFileStream.h"

class KvDwgSaver : public KvDrawingSaver {
public:
  explicit KvDwgSaver(const KvDbWriteOptions& options); // throws if the version is not supported

private:
  KvSupportedHeaderVariables headerCapacity() const override { return kvdbDwgHeaderCapacity(options().version); }
  KvDb::MaintReleaseVer maintenanceFor(const KvDbDatabase* drawing) const override;
  void prepare() override;
  void composeFile() override;
  KvUInt64 fileSize() override;
  void deliver(KvStreamBuf* stream) override;

  void writeObjects(KvDwgFileWriter& writer, KvDwgContents& contents);
  bool losesBulkData(const KvDbObject* object, const KvDwgContents& contents) const;
  KvUInt16 typeOf(const KvDbObject* object);
  void unlinkEntitiesFrom(KvDbObjectId id);

  KvDwgPieces m_file;
};
