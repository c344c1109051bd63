// The layer filters that the library generates, and the manager that reads and stores the others.
//
// Each stored filter is an xrecord: 290 true if it is the current one, 1 name of its class, then what the filter
// writes. The xrecords are in the dictionary "ACLYDICTIONARY" in the extension dictionary of the layer table or, for
// nested filters, of the xrecord of the filter above.
#pragma once

#include "DbDictionary.h"
#include "DbObjectReactor.h"
#include "LyLayerFilterManager.h"

class KvLyGeneratedFilter : public KvLyLayerFilter {
public:
  bool allowRename() const override { return false; }
  bool allowDelete() const override { return false; }
  bool dynamicallyGenerated() const override { return true; }
};

class KvLyRootFilter : public KvLyGeneratedFilter { // all layers
public:
  KV_DECLARE_MEMBERS(KvLyRootFilter);
  KvLyRootFilter();
  bool filter(KvDbLayerTableRecord* layer) const override;
};
class KvLyInUseFilter
    : public KvLyGeneratedFilter { // layers in use, as determined by KvDbLayerTable::generateUsageData
public:
  KV_DECLARE_MEMBERS(KvLyInUseFilter);
  KvLyInUseFilter();
  bool filter(KvDbLayerTableRecord* layer) const override;
};
class KvLyNonXrefFilter : public KvLyGeneratedFilter { // layers that do not come from xrefs
public:
  KV_DECLARE_MEMBERS(KvLyNonXrefFilter);
  KvLyNonXrefFilter();
  bool filter(KvDbLayerTableRecord* layer) const override;
};
class KvLyXrefRootFilter : public KvLyGeneratedFilter { // layers of all xrefs
public:
  KV_DECLARE_MEMBERS(KvLyXrefRootFilter);
  KvLyXrefRootFilter();
  bool filter(KvDbLayerTableRecord* layer) const override;
};
class KvLyXrefFilter : public KvLyGeneratedFilter { // layers of one xref
public:
  KV_DECLARE_MEMBERS(KvLyXrefFilter);
  bool filter(KvDbLayerTableRecord* layer) const override;
  KvDbObjectId blockId;
};

class KvLyLayerFilterManagerImpl : public KvLyLayerFilterManager {
public:
  KV_DECLARE_MEMBERS(KvLyLayerFilterManagerImpl);
  KvLyLayerFilterManagerImpl() : m_changes(KvRxObjectImpl<Changes>::createObject()) { m_changes->manager = this; }
  ~KvLyLayerFilterManagerImpl() override { m_changes->manager = nullptr; }
  void setDatabase(KvDbDatabase* database) { m_pDatabase = database; }
  KvResult load(KvLyLayerFilterPtr& root, KvLyLayerFilterPtr& current) override;
  void save(KvLyLayerFilterPtr root, KvLyLayerFilterPtr current) override;

private:
  struct Changes : KvDbObjectReactor { // of the objects that store filters, which may outlive the manager
    void erased(const KvDbObject*, bool) override { forgetFilters(); }
    void modifyUndone(const KvDbObject*) override { forgetFilters(); }
    void forgetFilters() {
      if (!manager) return;
      manager->m_pRoot.release();
      manager->m_pCurrent.release();
    }
    KvLyLayerFilterManagerImpl* manager = nullptr; // not owned
  };
  class Reading;
  bool isFromElsewhere(const KvLyLayerFilter* filter) const;
  void eraseFormer(const KvDbObjectId& owner, const KvDbObjectId& filters);
  void writeNested(KvDbObject* owner, const KvLyLayerFilter* parent, const KvLyLayerFilter* current);

  KvDbDatabase* m_pDatabase = nullptr;    // not owned
  KvLyLayerFilterPtr m_pRoot, m_pCurrent; // null before load() and after changes
  const KvSmartPtr<Changes> m_changes;
};

// Copies all stored filters to a new drawing, whose layer table is a copy.
void kvlyCloneFilters(KvDbIdMapping& idMap);

// Returns the expression for a filter of older programs, whose xrecord contains: 1 name, 1 patterns for the layer
// names, 1 colours, 1 linetypes, 70 state, 1 lineweights, 1 plot styles. Returns false if it does not.
bool kvlyReadOldFilter(KvDbDxfFiler* filer, KvString& name, KvString& expression);
