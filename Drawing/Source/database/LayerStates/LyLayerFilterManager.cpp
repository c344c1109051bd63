/*
 * Builds the tree of layer filters of a drawing, keeps it, and stores it again. load() reads once:
 * generated filters come first, then those stored as xrecords in extension dictionaries, starting
 * at the layer table and nested in the same way below each filter. save() writes the whole tree
 * anew in one step that succeeds or fails as a whole, and carries over xrecords that could not be
 * read. The reactor m_changes is attached to what is read and written, and also serves as the mark
 * of which manager has read a filter.
 */
#include "Cloning/CloneSteps.h"
#include "Database/DbMutexPool.h"
#include "DbClassList.h"
#include "DbDatabase.h"
#include "DbDrawingLayers.h"
#include "DbLayerTableRecord.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "DbXrecDxfFiler.h"
#include "Filers/UniqueIds.h"
#include "LyLayerFilterImpl.h"
#include "LyLayerFilterManagerImpl.h"
#include "Module/ClassTable.h"
#include "Objects/ReferenceCheck.h"
#include "Tables/DbSymbolTableRecordImpl.h"
#include "Undo/AllOrNothing.h"
#include <set>

using Impl = KvLyLayerFilterManagerImpl;

KV_DEFINE_CLASS(KvLyRootFilter, KvLyLayerFilter, KvRxObjectImpl<KvLyRootFilter>);
KV_DEFINE_CLASS(KvLyInUseFilter, KvLyLayerFilter, KvRxObjectImpl<KvLyInUseFilter>);
KV_DEFINE_CLASS(KvLyNonXrefFilter, KvLyLayerFilter, KvRxObjectImpl<KvLyNonXrefFilter>);
KV_DEFINE_CLASS(KvLyXrefRootFilter, KvLyLayerFilter, KvRxObjectImpl<KvLyXrefRootFilter>);
KV_DEFINE_CLASS(KvLyXrefFilter, KvLyLayerFilter, KvRxObjectImpl<KvLyXrefFilter>);
KV_DEFINE_ABSTRACT_CLASS(KvLyLayerFilterManager, KvRxObject);
KV_DEFINE_CLASS(KvLyLayerFilterManagerImpl, KvLyLayerFilterManager, KvRxObjectImpl<KvLyLayerFilterManagerImpl>);

// --- generated filters

KvLyRootFilter::KvLyRootFilter() { setName(L"All"); }
KvLyInUseFilter::KvLyInUseFilter() {
  setName(L"All Used Layers");
  // This is the text that filterExpression() reports. The override of filter() asks the layer
  // directly, so the two must agree.
  kvThrowIfFailed(setFilterExpression(L"USED == \"TRUE\""));
}
KvLyNonXrefFilter::KvLyNonXrefFilter() { setName(L"All non-Xref Layers"); }
KvLyXrefRootFilter::KvLyXrefRootFilter() { setName(L"Xref"); }

// This override and the four below do not call isInParent(), so each decides alone, wherever the
// filter is nested.
bool KvLyRootFilter::filter(KvDbLayerTableRecord*) const { return true; }
bool KvLyInUseFilter::filter(KvDbLayerTableRecord* layer) const { return layer->isInUse(); }
bool KvLyNonXrefFilter::filter(KvDbLayerTableRecord* layer) const { return !layer->isDependent(); }
bool KvLyXrefRootFilter::filter(KvDbLayerTableRecord* layer) const { return layer->isDependent(); }
bool KvLyXrefFilter::filter(KvDbLayerTableRecord* layer) const {
  return KvDbSymbolTableRecordImpl::xRefBlockId(layer) == blockId;
}

// --- the manager of a drawing

KvSmartPtr<KvLyLayerFilterManager> kvlyGetLayerFilterManager(KvDbDatabase* database) {
  if (!database) throw KvError(eNoDatabase);
  // A reference to the place in the drawing's own data, so the manager created below stays there
  // and later calls return the same one.
  KvSmartPtr<Impl>& manager = KvDbDrawingLayers::of(database).filterManager;
  if (manager.isNull()) {
    manager = Impl::createObject();
    manager->setDatabase(database);
  }
  return manager.get();
}

// --- reading

namespace {

// Filters are written under the first key only. The second is read, and save() removes it together
// with the first.
constexpr KvChar kFiltersKey[] = L"ACLYDICTIONARY", kOldFiltersKey[] = L"ACAD_LAYERFILTERS";

KvDbDictionaryPtr extensionOf(const KvDbObject* owner, KvDb::OpenMode mode = KvDb::kForRead) {
  return KvDbDictionary::cast(owner->extensionDictionary().openObject(mode));
}

// Passes the id of each filter that is stored for the layer table, also of those that cannot be read.
template<class Visit> void forEachStored(const KvDbObjectId& layerTable, Visit visit) {
  // The list grows while it is being walked, hence the loop by index. `met` lets each dictionary
  // count once, so dictionaries that contain each other in a damaged drawing cannot keep the loop
  // going.
  std::vector<KvDbObjectId> owners{layerTable}; // then the filters with nested ones
  std::set<KvDbObjectId> met;
  for (size_t i = 0; i < owners.size(); ++i) {
    const KvDbObjectPtr owner = owners[i].openObject();
    const KvDbDictionaryPtr extension = owner.isNull() ? nullptr : extensionOf(owner);
    if (extension.isNull()) continue;
    for (const KvChar* key : {kFiltersKey, kOldFiltersKey}) {
      const KvDbDictionaryPtr stored = KvDbDictionary::cast(extension->getAt(key, KvDb::kForRead));
      if (stored.isNull() || !met.insert(stored->objectId()).second) continue;
      for (const KvDbDictionaryIterator& entry : *stored) {
        visit(entry.objectId());
        owners.push_back(entry.objectId());
      }
    }
  }
}

void addXrefFilters(const KvDbDatabase* database, KvLyLayerFilter* root) {
  KvDbObjectIdArray blocks;
  // Many layers can come from the same xref; each block is listed once and so gets a single
  // filter.
  KvUniqueIds once(blocks);
  for (const KvDbSymbolTableRecordPtr layer :
       KvDbSymbolTablePtr(database->getLayerTableId().safeOpenObject())->records())
    if (const KvDbObjectId block = layer.isNull() ? KvDbObjectId() : KvDbSymbolTableRecordImpl::xRefBlockId(layer))
      once.add(block);
  // Without layers from xrefs, neither of the two filters below is added.
  if (blocks.isEmpty()) return;
  const KvSmartPtr<KvLyXrefRootFilter> xrefs = KvLyXrefRootFilter::createObject();
  root->addNested(KvLyNonXrefFilter::createObject());
  root->addNested(xrefs);
  for (const KvDbObjectId& id : blocks) {
    const KvDbSymbolTableRecordPtr block = KvDbSymbolTableRecord::cast(id.openObject());
    if (block.isNull()) continue;
    const KvSmartPtr<KvLyXrefFilter> filter = KvLyXrefFilter::createObject();
    filter->setName(block->getName());
    filter->blockId = id;
    xrefs->addNested(filter);
  }
}

} // namespace

// Collects the result of one reading apart from the manager. If run() throws, the manager still
// has no tree, and the next load() starts again.
class KvLyLayerFilterManagerImpl::Reading {
public:
  explicit Reading(Impl& manager) : root(KvLyRootFilter::createObject()), current(root), m_manager(manager) {}

  void run() {
    root->addNested(KvLyInUseFilter::createObject());
    addXrefFilters(m_manager.m_pDatabase, root);
    const KvDbObjectPtr table = m_manager.m_pDatabase->getLayerTableId().safeOpenObject();
    // Comes before the old filters, because those are compared by name with the filters already in
    // the root.
    readNested(table, root, 0);
    readOldFilters(table);
  }

  // Must be declared before `current`, which is initialised from it and remains the root if no
  // stored filter is marked.
  const KvLyLayerFilterPtr root;
  KvLyLayerFilterPtr current;

private:
  static constexpr int kMostLevels = 64;

  // Passes each xrecord to `read`, with a filer. A damaged one does not prevent reading the others. Does nothing if the
  // dictionary has been read already, which happens in damaged drawings.
  template<class Read> void forEachXrecord(const KvDbObject* owner, const KvChar* key, Read read) {
    const KvDbDictionaryPtr extension = extensionOf(owner);
    const KvDbDictionaryPtr stored =
        extension.isNull() ? nullptr : KvDbDictionary::cast(extension->getAt(key, KvDb::kForRead));
    if (stored.isNull() || !m_met.insert(stored->objectId()).second) return;
    stored->addReactor(m_manager.m_changes);
    for (const KvDbDictionaryIterator& entry : *stored) {
      const KvDbXrecordPtr xrecord = KvDbXrecord::cast(entry.getObject());
      if (xrecord.isNull()) continue;
      xrecord->addReactor(m_manager.m_changes);
      try {
        KvDbXrecDxfFiler filer(xrecord, m_manager.m_pDatabase);
        read(xrecord.get(), filer);
      } catch (const KvError& error) {
        KvTrace(L"Layer filter %ls: %ls\n", entry.name().c_str(), error.description().c_str());
      }
    }
  }

  void readNested(const KvDbObject* owner, KvLyLayerFilter* parent, int level) {
    if (level == kMostLevels) return;
    KvLyLayerFilterImpl::getImpl(parent)->reader = m_manager.m_changes.get();
    std::vector<KvDbObjectId>& unread = KvLyLayerFilterImpl::getImpl(parent)->unread;
    forEachXrecord(owner, kFiltersKey, [&](const KvDbXrecord* xrecord, KvDbXrecDxfFiler& filer) {
      // Entered in advance, so every early return and every exception below leaves the id in the
      // list, and save() can keep the xrecord. The removal further down hits the same id, because
      // nested filters use the lists of their own parents.
      unread.push_back(xrecord->objectId()); // until it has been read
      // The order matches writeNested(): an optional mark of the current filter, the name of the
      // class, then the data of the filter itself.
      const bool isCurrent = filer.nextIs(290) && filer.rdBool();
      if (!filer.nextIs(1)) return;
      const KvLyLayerFilterPtr filter = newFilter(filer.rdString());
      if (filter.isNull() || filter->readFrom(&filer) != eOk) return;
      parent->addNested(filter);
      unread.pop_back();
      if (isCurrent) current = filter;
      readNested(xrecord, filter, level + 1);
    });
  }

  static KvLyLayerFilterPtr newFilter(const KvString& className) {
    const KvRxClass* cls = kvdbClassByName(className);
    // The name comes from the drawing and could be that of any class, so the base class is checked
    // before an object is created.
    if (cls && cls->isDerivedFrom(KvLyLayerFilter::desc())) return KvLyLayerFilter::cast(cls->create());
    KvTrace(L"No layer filter class: %ls\n", className.c_str());
    return nullptr;
  }

  // An old filter replaces the expression of a filter with the same name.
  void readOldFilters(const KvDbObject* table) {
    // A copy from before the loop, which itself adds to the root. Old filters are therefore
    // compared with the filters read earlier, but not with each other.
    const KvArray<KvLyLayerFilterPtr> known = root->getNestedFilters();
    forEachXrecord(table, kOldFiltersKey, [&](const KvDbXrecord*, KvDbXrecDxfFiler& filer) {
      KvString name, expression;
      if (!kvlyReadOldFilter(&filer, name, expression)) return;
      const KvLyLayerFilterPtr filter = KvLyLayerFilter::createObject();
      filter->setName(name);
      // The expression is tried on the new filter first, so an invalid one never reaches an
      // existing filter.
      if (filter->setFilterExpression(expression) != eOk) {
        KV_FAIL_ONCE();
        return;
      }
      const auto same =
          std::ranges::find_if(known, [&](const KvLyLayerFilterPtr& each) { return each->name().iCompare(name) == 0; });
      if (same == known.end())
        root->addNested(filter);
      else
        (void)(*same)->setFilterExpression(expression); // it has just been accepted
    });
  }

  Impl& m_manager;
  std::set<KvDbObjectId> m_met;
};

KvResult Impl::load(KvLyLayerFilterPtr& root, KvLyLayerFilterPtr& current) {
  if (!m_pDatabase) return eNoDatabase;
  const KvDbDatabasePtr kept(m_pDatabase); // the classes of applications may release it
  const KvDbMTMutexAutoLock lock(this, kept);
  // Checked under the lock, so only one thread reads the tree and the others get the finished one.
  // The members are set after run() has succeeded.
  if (m_pRoot.isNull()) {
    Reading reading(*this);
    reading.run();
    m_pRoot = reading.root;
    m_pCurrent = reading.current;
  }
  root = m_pRoot;
  current = m_pCurrent;
  return eOk;
}

// --- storing

// Removes the mark of the current filter. Damaged filters remain as they are.
static void unmark(const KvDbObjectId& filter) {
  const KvDbXrecordPtr xrecord = KvDbXrecord::cast(filter.openObject());
  if (xrecord.isNull()) return;
  KvResult damage = eOk;
  const KvResBufPtr items = xrecord->rbChain(nullptr, &damage);
  // The mark is written as the first item, so looking at that one is enough. The xrecord is opened
  // for writing only if it has the mark.
  if (damage != eOk || items.isNull() || items->restype() != 290) return;
  kvThrowIfFailed(xrecord->upgradeOpen());
  // Storing the chain from its second item on drops the mark: 290, 1, 300 becomes 1, 300.
  kvThrowIfFailed(xrecord->setFromRbChain(items->next()));
}

// Whether the filter or a nested one has been read from another drawing, or lists layers of one.
bool Impl::isFromElsewhere(const KvLyLayerFilter* filter) const {
  // A filter made by an application has no reader and counts as one of this drawing.
  const KvRxObject* const reader = KvLyLayerFilterImpl::getImpl(filter)->reader.get();
  if (reader && reader != m_changes.get()) return true;
  if (const auto* group = dynamic_cast<const KvLyLayerGroup*>(filter))
    for (const KvDbObjectId& id : group->layerIds())
      if (!id.isNull() && id.database() != m_pDatabase) return true;
  return std::ranges::any_of(filter->getNestedFilters(),
                             [this](const KvLyLayerFilterPtr& each) { return isFromElsewhere(each); });
}

// The order inside `store` matters: marks are removed while the old dictionaries can still be
// reached, then these are detached, the new tree is written, and only then are the old ones
// erased.
void Impl::save(KvLyLayerFilterPtr root, KvLyLayerFilterPtr current) {
  const KvDbDatabasePtr database(m_pDatabase); // reactors may release it
  if (database.isNull()) throw KvError(eNoDatabase);
  if (root.isNull()) throw KvError(eNullObject);
  KvFirstException late;
  const auto store = [&] {
    const KvDbObjectPtr table = database->getLayerTableId().safeOpenObject(KvDb::kForWrite);
    // An unread xrecord that is kept could otherwise still be marked as current beside the filter
    // that is marked now.
    forEachStored(table->objectId(), unmark); // save() keeps those that could not be read
    // Noted now, because writeNested() may release the extension dictionary if nothing is left in
    // it.
    const KvDbObjectId extensionId = table->extensionDictionary();
    KvDbObjectIdArray former;
    if (const KvDbDictionaryPtr extension = extensionOf(table, KvDb::kForWrite); !extension.isNull())
      for (const KvChar* key : {kFiltersKey, kOldFiltersKey}) former.append(extension->remove(key));
    writeNested(table, root, current);
    // Comes after writeNested(), which moves the unread xrecords out of these dictionaries.
    // Erasing earlier would take them along.
    for (const KvDbObjectId& id : former) eraseFormer(extensionId, id);
  };
  kvdbAllOrNothing(database, store, &late);
  // The given tree is not kept in this case, since it still refers to the other drawing, while the
  // groups have been stored with the ids of layers in this one.
  if (isFromElsewhere(root)) {
    m_changes->forgetFilters(); // load() reads those of this drawing
  } else {
    m_pRoot = root;
    m_pCurrent = current.isNull() ? root : current;
  }
  // Comes last, so that the tree in memory already agrees with the stored one when the exception
  // leaves.
  late.rethrow();
}

void Impl::eraseFormer(const KvDbObjectId& owner, const KvDbObjectId& filters) {
  if (const KvDbObjectPtr former = filters.openObject(KvDb::kForWrite); !former.isNull())
    former->addReactor(m_changes); // undo restores it
  kvThrowIfFailed(kvdbEraseOwned(owner, filters));
}

static void removeFromOwner(KvDbObject* xrecord) {
  // Noted before the removal, as the owner is needed again below to end its tie to the xrecord as
  // a persistent reactor.
  const KvDbObjectId owner = xrecord->ownerId();
  if (const KvDbDictionaryPtr former = KvDbDictionary::cast(owner.openObject(KvDb::kForWrite)); !former.isNull())
    former->remove(xrecord->objectId());
  xrecord->removePersistentReactor(owner);
}

void Impl::writeNested(KvDbObject* owner, const KvLyLayerFilter* parent, const KvLyLayerFilter* current) {
  KvDbDictionaryPtr stored;
  // Creates the dictionary with its first entry, so an owner that has nothing to store gets none.
  const auto add = [&](KvDbXrecord* xrecord) {
    if (stored.isNull()) {
      stored = KvDbDictionary::createObject();
      owner->createExtensionDictionary();
      extensionOf(owner, KvDb::kForWrite)->setAt(kFiltersKey, stored);
      stored->addReactor(m_changes);
    }
    // Every entry uses this same key. The asterisk makes the dictionary give each a unique name,
    // so they do not replace one another.
    stored->setAt(L"*A", xrecord);
  };
  const KvLyLayerFilterImpl* impl = KvLyLayerFilterImpl::getImpl(parent);
  for (const KvDbObjectId& id : impl->unread) {
    if (impl->reader.get() != m_changes.get()) break; // the tree comes from another drawing
    if (id.isErased()) continue;
    // The xrecord itself is moved, not copied. It keeps its id, and filters nested in its
    // extension dictionary go along unread.
    const KvDbXrecordPtr xrecord = id.safeOpenObject(KvDb::kForWrite);
    removeFromOwner(xrecord);
    add(xrecord);
  }
  for (const KvLyLayerFilterPtr& filter : parent->getNestedFilters()) {
    // Whatever is nested in such a filter is left out too.
    if (filter->dynamicallyGenerated()) continue;
    const KvDbXrecordPtr xrecord = KvDbXrecord::createObject();
    // The xrecord joins the dictionary before it is filled, because the nested filters need an
    // extension dictionary on an object that belongs to the drawing.
    add(xrecord);
    xrecord->addReactor(m_changes);
    KvDbXrecDxfFiler filer(xrecord, m_pDatabase);
    // If `current` is null or the root, no filter gets the mark, and reading then falls back to
    // the root.
    if (filter.get() == current) filer.wrBool(290, true);
    filer.wrString(1, filter->isA()->name());
    filter->writeTo(&filer);
    // A failure throws and so undoes the whole save, including the removal of the old
    // dictionaries.
    kvThrowIfFailed(filer.push());
    writeNested(xrecord, filter, current);
  }
  // Drops the extension dictionary if it is empty by now, as after deleting the last filter.
  if (!owner->extensionDictionary().isNull()) owner->releaseExtensionDictionary();
}

// --- copying

void kvlyCloneFilters(KvDbIdMapping& idMap) {
  // Works on the stored ids rather than on the tree of load(), so filters whose class is unknown
  // are copied as well.
  forEachStored(idMap.origDb()->getLayerTableId(),
                [&](const KvDbObjectId& filter) { kvdbWblockCloneDependency(filter, idMap); });
}
