// KvDxfFileSaver: writes a drawing as a DXF text file.
#pragma once

#include "../DrawingSaver.h"
#include "DxfTextFiler.h"

class KvDxfFileSaver : public KvDrawingSaver {
public:
  explicit KvDxfFileSaver(const KvDbWriteOptions& options); // throws, naming it, for a version that is not written

private:
  KvHeaderCapacity headerCapacity() const override;
  void composeFile() override;
  void deliver(KvStreamBuf* stream) override;
  bool isImplied(const KvDbObject* object) const override;

  template<class Content> void section(const KvChar* name, Content content);
  void writeClasses();
  void writeTables();
  void writeBlocks();
  void writeEntitiesOf(const KvDbObjectId& block);
  void writeObjects();

  KvDxfTextFiler m_filer{this};
  KvDxfOutput m_head, m_body; // the head tells of the body: its handles, and its classes
};
