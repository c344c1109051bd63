// Simulates loading a drawing, without a file.
#pragma once

#include "DbDxfLoader.h"
#include "DbFilerController.h"
#include "DbRoot/KvAuditInfo.h"
#include <utility>
#include <vector>

// The controller answers from public fields, which a test sets before it passes the loader to the
// code under test, and it records the references reported to it. AuditingLoader points auditInfo
// at its own audit, and DxfLoader collects resolvers until the test calls resolve().
class Loader : public KvStaticRxObject<KvDbFilerController> {
public:
  explicit Loader(KvDbDatabase* database = nullptr) : m_pDatabase(database) {}
  KvDbDatabase* database() const override { return m_pDatabase; }
  KvDb::DwgVersion getDwgVer(KvDb::MaintReleaseVer*) const override { return version; }
  KvDbAuditInfo* getAuditInfo() const override { return auditInfo; }
  void addReference(KvDbObjectId id, KvDb::ReferenceType) override { references.push_back(id); }

  KvDb::DwgVersion version = KvDb::kDHL_CURRENT;
  KvDbAuditInfo* auditInfo = nullptr; // if set, the drawing is being recovered
  std::vector<KvDbObjectId> references;

private:
  KvDbDatabase* m_pDatabase;
};

struct AuditingLoader : Loader {
  explicit AuditingLoader(KvDbDatabase* database = nullptr) : Loader(database) { auditInfo = &audit; }
  KvDbAuditInfo audit;
};

struct DxfLoader : Loader, KvDbDxfLoader { // stores resolvers until the tables have been read
  using Loader::Loader;
  KvDbDxfLoader* castToDxfLoader() override { return this; }
  void addResolver(DxfLoadResolver* resolver) override { resolvers.emplace_back(resolver); }
  KvDbObjectId objectBeingRead() const override { return beingRead; }
  void resolve(KvDbDxfFiler* filer = nullptr) {
    // The list is emptied before the first resolver runs. One that adds another resolver therefore
    // does not disturb this loop, and the new one waits for the next call of resolve().
    for (const auto& resolver : std::exchange(resolvers, {})) {
      resolver->filer = filer;
      resolver->resolve();
    }
  }

  std::vector<KvSmartPtr<DxfLoadResolver>> resolvers;
  KvDbObjectId beingRead;
};
