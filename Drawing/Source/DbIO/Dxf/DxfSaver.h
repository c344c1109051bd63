// KvDxfFileSaver: writes a drawing as a DXF text file.
#pragma once

#include "../DrawingSaver.h"
#include "DefaultObjects.h"
#include "DxfTextFiler.h"
#include <map>
#include <vector>

class KvDxfFileSaver : public KvDrawingSaver {
public:
  // Throws an error that names the version if it is not supported.
  explicit KvDxfFileSaver(const KvDbWriteOptions& options);

private:
  KvSupportedHeaderVariables headerCapacity() const override;
  void composeFile() override;
  KvUInt64 fileSize() override { return m_head.size() + m_body.size(); }
  void deliver(KvStreamBuf* stream) override;
  bool isImplied(const KvDbObject* object) const override;
  KvUInt32 getClassId(const KvRxClass* cls) const override; // the position in the CLASSES section

  template<class Content> void section(const KvChar* name, Content content);
  std::vector<KvSmartPtr<KvProxyClass>> classesOfFile() const;
  void writeClasses();
  void writeTables();
  void writeBlocks();
  void writeEntitiesOf(const KvDbObjectId& block);
  void writeInDrawOrder(const KvDbBlockTableRecord* block);
  void writeIfPart(const KvDbObjectId& id);
  void writeObjects();
  void writePreview();

  mutable KvDefaultObjects m_defaultObjects;
  mutable std::map<KvString, KvUInt32> m_classNumbers; // new classes are only added at the end
  KvDxfTextFiler m_filer{this};
  KvDxfOutput m_head, m_body; // the head is written last, since it contains handles and classes of the body
};
