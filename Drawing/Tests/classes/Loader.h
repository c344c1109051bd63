// Frames the loading of a drawing, without a file.
#pragma once

#include "DbFilerController.h"

// Answers a filer's questions with fixed values: the database it was given, the current version,
// no audit, and references dropped. It holds the database by plain pointer, so the database must
// outlive it.
class Loader : public KvStaticRxObject<KvDbFilerController> {
public:
  explicit Loader(KvDbDatabase* database) : m_pDatabase(database) {}
  KvDbDatabase* database() const override { return m_pDatabase; }
  KvDb::DwgVersion getDwgVer(KvDb::MaintReleaseVer*) const override { return KvDb::kDHL_CURRENT; }
  KvDbAuditInfo* getAuditInfo() const override { return nullptr; }
  void addReference(KvDbObjectId, KvDb::ReferenceType) override {}

private:
  KvDbDatabase* m_pDatabase;
};
