// KvDxfFileSaver: writes a drawing as a DXF text file.
#pragma once

#include "../DrawingSaver.h"
#include "DefaultObjects.h"
#include "DxfTextFiler.h"
#include <map>
#include <vector>

class KvDxfFileSaver : public KvDrawingSaver {
public:
  explicit KvDxfFileSaver(const KvDbWriteOptions& options); // throws, naming it, for a version that is not written

private:
  KvHeaderCapacity headerCapacity() const override;
  void composeFile() override;
  KvUInt64 fileSize() override { return m_head.size() + m_body.size(); }
  void deliver(KvStreamBuf* stream) override;
  bool isImplied(const KvDbObject* object) const override;
  KvUInt32 getClassId(const KvRxClass* cls) const override; // by its place among the classes of the file

  template<class Content> void section(const KvChar* name, Content content);
  std::vector<KvSmartPtr<KvProxyClass>> classesOfFile() const;
  void writeClasses();
  void writeTables();
  void writeBlocks();
  void writeEntitiesOf(const KvDbObjectId& block);
  void writeObjects();
  void writePreview();

  mutable KvDefaultObjects m_defaultObjects;
  mutable std::map<KvString, KvUInt32> m_classNumbers; // classes only ever join at the end
  KvDxfTextFiler m_filer{this};
  KvDxfOutput m_head, m_body; // the head tells of the body: its handles, and its classes
};
