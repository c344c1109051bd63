// The current annotation scale of a drawing, CANNOSCALE.
#include "DbDictionary.h"
#include "DbDrawingScales.h"
#include "DbErrorInvalidSysvar.h"
#include "DbLayout.h"
#include "Viewports/DbViewportImpl.h"
#include "Undo/DbTransactImpl.h"
#include "Variables/VariableChange.h"

namespace {

// Ties the variable's name to its kind of undo record and to the two reactor methods that announce
// a change.
constexpr KvVariable kCurrentScaleVariable{L"CANNOSCALE", kUndoAnnotationScale,
                                           &KvDbDatabaseReactor::headerSysVar_CANNOSCALE_WillChange,
                                           &KvDbDatabaseReactor::headerSysVar_CANNOSCALE_Changed};

// Records the id of the scale object, whose name may have changed by the time the record is replayed. A scale without
// an object in this drawing is restored from its values.
void recordCurrentScale(KvDbDatabase* database) {
  const KvPartialRecord undo = kvdbBeginUndoRecord(database, kUndoAnnotationScale);
  if (!undo) return;
  // Reads the stored scale directly, since cannoscale() could return a substitute for an erased
  // one and undo would then restore the wrong scale.
  const KvDbAnnotationScalePtr scale = KvDbDrawingSettings::of(database).getCANNOSCALE();
  const KvDbAnnotationScaleImpl old = scale.isNull() ? KvDbAnnotationScaleImpl() : KvDbAnnotationScaleImpl::of(scale);
  // kvdbReplayAnnotationScale reads name, id, paper units and drawing units in this same order. An
  // empty name with a null id stands for no stored scale.
  undo->wrString(old.values.name);
  // An id from another drawing would mean nothing in this record, so null is written and the
  // values have to do.
  undo->wrSoftPointerId(old.scaleId().database() == database ? old.scaleId() : KvDbObjectId());
  undo->wrDouble(old.values.paperUnits);
  undo->wrDouble(old.values.drawingUnits);
}

void changeCurrentScale(KvDbDatabase* database, const KvDbAnnotationScalePtr& scale) {
  // Holds the drawing while application code runs in the announcements.
  const KvDbDatabasePtr kept(database);
  kvdbAnnounceWillChange(database, kCurrentScaleVariable);
  // This and the undo record need the former scale, so both come before storeDrawingScale.
  const bool isFirst = KvDbDrawingSettings::of(database).getCANNOSCALE().isNull();
  recordCurrentScale(database);
  KvDbDrawingScales::of(database).storeDrawingScale(scale);
  KvDbTransactImpl* transactions = KvDbTransactImpl::getImpl(database);
  // Captures by copy, so that the scale and isFirst do not depend on this function still running
  // when the reactors are called.
  transactions->notifyOfChange([=] {
    KvDbTransactImpl::callApplication(transactions, [&] {
      if (KvDbAnnotationScaleReactorMgr* reactors = kvdbGetAnnotationScaleReactorMgr())
        reactors->fireAnnotationScaleChanged(database, nullptr, scale, isFirst);
    });
  });
  kvdbAnnounceChanged(database, kCurrentScaleVariable);
}

// Entries without a known context, such as those that are no scales, are passed over. If none is
// left, the drawing's own scale is returned.
KvDbAnnotationScalePtr firstListedScale(const KvDbDatabase* database) {
  const KvDbDictionaryPtr list = database->getScaleListDictionaryId(true).safeOpenObject();
  for (const KvDbDictionaryIteratorPtr it = list->newIterator(KvRx::kDictById); !it->done(); it->next())
    if (const KvDbAnnotationScalePtr scale =
            KvDbDrawingScales::of(database).findScale(KvDbDrawingScales::kPlainScale, it->objectId());
        !scale.isNull())
      return scale;
  return database->cannoscale();
}

} // namespace

KvDbObjectContextManagerPtr KvDbDatabase::objectContextManager() const {
  return KvDbDrawingScales::of(this).contextManager();
}

KvDbAnnotationScalePtr KvDbDatabase::cannoscale() const { return KvDbDrawingScales::of(this).drawingScale(); }

void KvDbDatabase::setCannoscale(KvDbAnnotationScale* scale) {
  const KvDbDatabasePtr kept(this);
  KvDbDrawingScales& scales = KvDbDrawingScales::of(this);
  KvDbAnnotationScalePtr own(scale);
  // Exchanges a scale of another drawing, or one without an object, for the listed scale of the
  // same name, and throws if there is none. During loading the scale is stored as given.
  if (scale && !KvDbDatabaseState::getImpl(this)->isDatabaseLoading()) kvThrowIfFailed(scales.replaceByOwn(own));
  const KvDbAnnotationScalePtr stored = KvDbDrawingSettings::of(this).getCANNOSCALE();
  // If the stored scale has been erased, cannoscale() returns a substitute, the pointers differ,
  // and setting it counts as a change.
  const bool isSame = scale && !stored.isNull() && stored == cannoscale() && stored->getName() == own->getName();
  // The same name again causes no undo record and no notification, but the context passed in still
  // replaces the stored one.
  if (isSame) return scales.storeDrawingScale(own);
  changeCurrentScale(this, own);
}

// For a paper-space layout, returns the scale of the active viewport.
KvDbAnnotationScalePtr KvDbDatabase::getCANNOSCALE() const {
  // Model space uses the scale of the drawing itself, and during loading the layouts are not
  // consulted.
  if (getTILEMODE() || KvDbDatabaseState::getImpl(this)->isDatabaseLoading()) return cannoscale();
  const KvDbViewportPtr viewport = KvDbLayoutPtr(currentLayoutId().safeOpenObject())->activeViewportId().openObject();
  if (viewport.isNull()) return cannoscale();
  const KvDbAnnotationScalePtr scale = viewport->annotationScale();
  // A temporary scale of the viewport is not reported; the first scale of the drawing's list takes
  // its place.
  return scale.isNull() || scale->getIsTemporaryScale() ? firstListedScale(this) : scale;
}

void KvDbDatabase::setCANNOSCALE(KvDbAnnotationScalePtr scale) {
  // Mirrors the getter: outside paper space the drawing's scale is set, otherwise that of the
  // active viewport.
  if (getTILEMODE() || KvDbDatabaseState::getImpl(this)->isDatabaseLoading()) return setCannoscale(scale);
  const KvDbDatabasePtr kept(this);
  const KvDbLayoutPtr layout = currentLayoutId().safeOpenObject();
  const KvDbObjectId active = layout->activeViewportId();
  // the overall viewport has no scale
  if (active.isNull() || active == layout->overallVportId() ||
      KvDbViewportPtr(KvDbEntityImpl::openDespiteLock(active))->setAnnotationScale(scale) != eOk)
    throw KvError_InvalidSysvarValue(kCurrentScaleVariable.name);
}

void kvdbReplayAnnotationScale(KvDbDatabase* database, int, KvDbDwgFiler* filer) {
  KvScaleValues values{filer->rdString(), 1, 1, false, true};
  const KvDbObjectId id = filer->rdSoftPointerId();
  values.paperUnits = filer->rdDouble();
  values.drawingUnits = filer->rdDouble();
  // Searching by id finds the scale under its present name. A scale renamed from 1:2 to 1:3 after
  // the record was written is still the one restored.
  KvDbAnnotationScalePtr scale = KvDbDrawingScales::of(database).findScale(KvDbDrawingScales::kPlainScale, id);
  // Without a known object, the scale is rebuilt from the recorded values as a temporary one. An
  // empty name leaves it null, as it was before the first scale was set.
  if (scale.isNull() && !values.name.isEmpty()) {
    scale = KvDbAnnotationScale::createObject();
    KvDbAnnotationScaleImpl::of(scale).values = values;
  }
  // Takes the ordinary path, so a replay is announced like any other change and the scale it
  // replaces is recorded in turn.
  changeCurrentScale(database, scale);
}
