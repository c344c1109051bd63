// KvDwgSaver: writes a drawing as a DWG file, or adds its changes to the file from the last load or save.
#pragma once

#include "DrawingSaver.h"
#include "DwgFileStream.h"
#include "DwgOldFile.h"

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
  void writeTo(KvStreamBuf* stream) override;
  std::optional<KvDbSavedFile> savedFile() override;

  void composeSections();
  void writeObjects(KvDwgFileWriter& writer, KvDwgContents& contents);
  // Appends the file record of the object to `records`, unless the old file contains it. Returns its position in the
  // section, where `records` begins at `first`.
  KvUInt32 writeObject(const KvDbObject* object, KvDwgFileWriter& writer, const KvDwgContents& contents, size_t first,
                       KvDwgBytes& records);
  void updateFile(KvStreamBuf* stream) const;
  bool losesBulkData(const KvDbObject* object, const KvDwgContents& contents) const;
  KvUInt16 typeOf(const KvDbObject* object);
  void unlinkEntitiesFrom(KvDbObjectId id);

  KvDwgPieces m_file;
  KvDbSavedFile m_saved;
  std::unique_ptr<KvDwgOldFile> m_pOldFile; // null if the whole file is written
  KvDwgUpdate m_update;                     // of the old file
};
