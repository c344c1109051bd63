// The two scale collections and their iterators, which access KvDbDrawingScales.
#include "Module/ClassTable.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbDrawingScales.h"
#include "DbScaleImpl.h"

namespace {

using ScaleKind = KvDbDrawingScales::ScaleKind;
using WeakScales = std::weak_ptr<KvDbDrawingScales>; // empty for a collection without a drawing

// Remembers a name instead of a position, so scales may be added, renamed or removed between two
// steps. Once the drawing is gone, the iterator is simply done.
template<class Base, ScaleKind kKind> class ScaleIterator : public Base {
public:
  KvResult start() override {
    moveBehind(std::nullopt);
    return eOk;
  }
  bool next() override {
    if (done()) return false;
    // Searches from the stored name, not from the current name of the scale. A scale that is
    // renamed during the iteration therefore does not shift the place from which it continues.
    moveBehind(m_name);
    return true;
  }
  bool done() const override { return m_pScale.isNull(); }
  KvDbObjectContextPtr getContext() const override { return m_pScale.get(); }

  WeakScales m_pScales;

private:
  void moveBehind(const std::optional<KvString>& name) {
    const auto scales = m_pScales.lock();
    m_pScale = scales ? scales->scaleAfter(kKind, name) : nullptr;
    if (!done()) m_name = m_pScale->getName();
  }

  KvDbAnnotationScalePtr m_pScale;
  KvString m_name; // the name that the scale had when the iterator reached it
};

// Holds no scales itself, only a weak pointer to the index, so both kinds show the same list.
// Without a drawing, lookups find nothing, while methods that need the index through scales()
// throw eNoDatabase.
template<class Base, class IteratorBase, class Context, ScaleKind kKind> class ScaleCollection : public Base {
public:
  using Iterator = ScaleIterator<IteratorBase, kKind>;

  static KvSmartPtr<Base> createFor(KvDbDatabase* database) {
    const auto collection = KvRxObjectImpl<ScaleCollection>::createObject();
    if (database) collection->m_pScales = KvDbDrawingScales::of(database).weakPointer();
    return collection.get();
  }
  KvDbDatabase* database() const {
    const auto scales = m_pScales.lock();
    return scales ? scales->drawing() : nullptr;
  }
  KvDbAnnotationScalePtr find(const KvString& name) const {
    const auto scales = m_pScales.lock();
    return scales ? scales->findScale(kKind, name) : nullptr;
  }

  KvString name() const override {
    if (kKind == KvDbDrawingScales::kViewScale) return KVDB_ANNOTATIONSCALE_VIEW_COLLECTION;
    return KVDB_ANNOTATIONSCALES_COLLECTION;
  }
  KvDbObjectContextPtr getContext(const KvString& name) const override { return find(name).get(); }
  bool hasContext(const KvString& name) const override { return !find(name).isNull(); }
  // The current scale belongs to the collection as a whole, so the object passed makes no
  // difference.
  KvDbObjectContextPtr currentContext(const KvDbObject*) const override { return scales().currentScale(kKind).get(); }

  KvResult setCurrentContext(const KvDbObjectContext* context) override {
    if (!context || context->getName().isEmpty()) return eInvalidInput;
    // Only the name of the given context counts. The drawing's own scale of that name is stored,
    // so a context from elsewhere can be passed but does not become current itself.
    const KvDbAnnotationScalePtr own = find(context->getName());
    if (own.isNull()) return eKeyNotFound;
    scales().setCurrentScale(kKind, own);
    return eOk;
  }

  KvResult addContext(const KvDbObjectContext* context) override {
    const KvSmartPtr<Context> scale = Context::cast(context);
    if (scale.isNull() || scale->getName().isEmpty()) return eInvalidInput;
    const KvDbDatabasePtr kept(scales().drawing());
    // Creates the list if necessary, since kvdbAppendScale() requires it.
    kept->getScaleListDictionaryId(true);
    // The name alone decides: an existing scale is left as it is, even if its units differ from
    // those of the given one.
    if (hasContext(scale->getName())) return eOk;
    KvScaleValues values = KvDbAnnotationScaleImpl::of(scale).values; // remain after the scale object has been erased
    if (!KvDbAnnotationScaleImpl::of(scale).scaleId().isErased())
      values = {scale->getName(), scale->getPaperUnits(), scale->getDrawingUnits()};
    // A scale added this way starts as an ordinary one. kvdbAddUnitScale() sets the unit flag
    // afterwards.
    values.isUnitScale = values.isTemporary = false;
    // Passing the scale lets the given object itself become one of the two contexts of the new
    // entry, provided that it does not belong to a scale already.
    kvdbAppendScale(kept, L"*A", values, scale);
    return eOk;
  }

  KvResult removeContext(const KvString& name) override {
    const KvDbAnnotationScalePtr context = find(name);
    if (context.isNull()) return eKeyNotFound;
    // Compares names rather than pointers, because the plain and the view context of one scale are
    // different objects. chosenScale() is null until a current scale has been set, hence the null
    // test.
    for (const KvDbAnnotationScalePtr& current : // the scale of the active viewport, and that of model space
         {scales().chosenScale(kKind), database()->getCANNOSCALE(), database()->cannoscale()})
      if (!current.isNull() && current->getName() == name) return eScaleInUse;
    const KvDbScalePtr scale = KvDbAnnotationScaleImpl::of(context).scaleId().safeOpenObject(KvDb::kForWrite);
    // Erasing the object is enough: setErased() then drops it from the index, and so from both
    // collections.
    return scale->isUnitScale() ? eScaleInUse : scale->erase();
  }

  KvResult lockContext(const KvDbObjectContext*) override { return eNotApplicable; }
  KvResult unlockContext() override { return eNotApplicable; }
  bool locked() const override { return true; }

  KvDbObjectContextCollectionIteratorPtr newIterator() const override {
    const auto iterator = KvRxObjectImpl<Iterator>::createObject();
    // The iterator needs the index before start(), which looks up the first scale. Callers get an
    // iterator that already stands on that scale, or is done if there is none.
    iterator->m_pScales = m_pScales;
    (void)iterator->start(); // always eOk
    return iterator.get();
  }

private:
  // The shared pointer behind the weak one has an empty deleter and owns nothing. So the reference
  // is valid as long as the drawing exists, and locking does not prolong that.
  KvDbDrawingScales& scales() const {
    if (m_pScales.expired()) throw KvError(eNoDatabase);
    return *m_pScales.lock();
  }

  WeakScales m_pScales;
};

using PlainScales = ScaleCollection<KvDbAnnotationScaleCollection, KvDbAnnotationScaleCollectionIterator,
                                    KvDbAnnotationScale, KvDbDrawingScales::kPlainScale>;
using ViewScales = ScaleCollection<KvDbAnnotationScaleViewCollection, KvDbAnnotationScaleViewCollectionIterator,
                                   KvDbAnnotationScaleView, KvDbDrawingScales::kViewScale>;

// The collection serves only to check the drawing, since the index is shared: a scale entered
// through one collection appears in the other as well. The list is read first, so that this scale
// is entered into a complete index. A collection of a foreign class arrives here as null, because
// the callers use dynamic_cast, and throws eNullPointer.
template<class Collection> void enterListedScale(const Collection* collection, const KvDbObjectId& id) {
  if (!collection) throw KvError(eNullPointer);
  const KvDbScalePtr scale = id.safeOpenObject();
  if (id.database() != collection->database()) throw KvError(eDifferentDatabase);
  KvDbDrawingScales& scales = KvDbDrawingScales::of(id.database());
  scales.readScaleList();
  scales.enterScale(id, implOf<KvDbScaleImpl>(scale)->m_values);
}

} // namespace

KV_DEFINE_CLASS(KvDbAnnotationScaleCollection, KvDbObjectContextCollection, KvRxObjectImpl<PlainScales>);
KV_DEFINE_CLASS(KvDbAnnotationScaleViewCollection, KvDbObjectContextCollection, KvRxObjectImpl<ViewScales>);
KV_DEFINE_CLASS(KvDbAnnotationScaleCollectionIterator, KvDbObjectContextCollectionIterator,
                KvRxObjectImpl<PlainScales::Iterator>);
KV_DEFINE_CLASS(KvDbAnnotationScaleViewCollectionIterator, KvDbObjectContextCollectionIterator,
                KvRxObjectImpl<ViewScales::Iterator>);

KvSmartPtr<KvDbAnnotationScaleCollection> KvDbAnnotationScaleCollection::createObject(KvDbDatabase* database) {
  return PlainScales::createFor(database);
}
KvSmartPtr<KvDbAnnotationScaleViewCollection> KvDbAnnotationScaleViewCollection::createObject(KvDbDatabase* database) {
  return ViewScales::createFor(database);
}

void kvdbInitializeRuntimeAnnotationCollection(KvDbObjectId scaleListId) {
  // An erased list is not read. Reading it once serves both collections.
  if (!scaleListId.isErased()) KvDbDrawingScales::of(scaleListId.database()).readScaleList();
}

void kvdbAddRuntimeScale(KvDbAnnotationScaleCollection* collection, KvDbObjectId scaleId) {
  enterListedScale(dynamic_cast<PlainScales*>(collection), scaleId);
}
void kvdbAddRuntimeScale(KvDbAnnotationScaleViewCollection* collection, KvDbObjectId scaleId) {
  enterListedScale(dynamic_cast<ViewScales*>(collection), scaleId);
}

KvResult kvdbChangeNameRuntimeScale(KvDbAnnotationScaleCollection* collection, const KvString& oldName,
                                    const KvString& newName) {
  if (!collection || oldName.isEmpty() || newName.isEmpty()) return eInvalidInput;
  // This test comes before the search for the old name, so renaming an existing scale to its
  // present name also returns eDuplicateKey.
  if (collection->hasContext(newName)) return eDuplicateKey;
  const KvDbObjectContextPtr context = collection->getContext(oldName);
  if (context.isNull()) return eKeyNotFound;
  // A context with the identifier 0 has no scale object to rename.
  return context->uniqueIdentifier() == 0 ? eNullObjectId : context->setName(newName);
}

// Makes the scale of this name the only unit scale in the list, adding it first if necessary.
// Without a drawing it does nothing; a null or nameless scale makes addContext() fail, which
// throws.
void kvdbAddUnitScale(KvDbAnnotationScaleCollection* collection, KvDbAnnotationScale* scale) {
  const PlainScales* scales = dynamic_cast<PlainScales*>(collection);
  const KvDbDatabasePtr database = scales ? scales->database() : nullptr;
  if (database.isNull()) return;
  kvThrowIfFailed(collection->addContext(scale));
  // addContext() may have kept an older scale of that name, so the drawing's own one is looked up
  // instead of using the argument.
  const KvDbAnnotationScalePtr unit = scales->find(scale->getName());
  if (unit.isNull()) return; // a reactor has removed it again
  const KvDbDictionaryPtr list = database->getScaleListDictionaryId(true).safeOpenObject();
  for (KvDbDictionaryIterator& entry : *list) {
    const bool isUnit = entry.objectId() == KvDbAnnotationScaleImpl::of(unit).scaleId();
    const KvDbScalePtr listed = KvDbScale::cast(entry.getObject(KvDb::kForWrite));
    // Clears the flag of the former unit scale and sets that of the new one in the same pass.
    // Scales whose flag is already right are not changed, and so cause no report to the index.
    if (!listed.isNull() && listed->isUnitScale() != isUnit) listed->setIsUnitScale(isUnit);
  }
}
