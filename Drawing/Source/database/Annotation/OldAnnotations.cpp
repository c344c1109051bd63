/*
 * Puts annotative objects together again that were split into one plain object per scale, and
 * maintains the list of these objects in the drawing. The list is loaded into a set first, then
 * each object in it is composed: a piece whose original still has the scale is erased, and others
 * get the scale of their layer and return to their former layer. Objects that are complete are
 * noted, and shortening the list afterwards removes just those. The layers made for scales can be
 * erased only when no object uses them any longer.
 */
#include "OldAnnotations.h"

#include "DbBlockReference.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbDxfFiler.h"
#include "DbEntitiesModule.h"
#include "DbHostAppServices.h"
#include "DbEntityExtensions.h"
#include "DbObjectContextDataManager.h"
#include "DbObjectContextPE.h"
#include "DbSymUtl.h"
#include "DbXrecord.h"
#include "Database/DbDatabaseState.h"
#include "Dictionaries/ObjectXrecords.h"
#include "Entities/DbEntityImpl.h"
#include "Entities/EntityChecks.h"
#include "Files/DbFileFacts.h"
#include "Host/HostReports.h"
#include "KvRxDictionary.h"
#include "Objects/ObjectAudit.h"
#include "ResBuf.h"
#include "Scales/DbDrawingScales.h"
#include "Tables/DbSymbolTableImpl.h"
#include "Variables/DbDrawingSettings.h"
#include <algorithm>

// Only the presence of the entry counts, not its value. Without a registry, composition is
// enabled.
bool kvdbIsAnnotationCompositionDisabled() {
  const KvSmartPtr<KvRxDictionary> registry = kvrxSysRegistry();
  return !registry.isNull() && registry->has(KvString(L"KVRX_ANNOTATION_COMPOSITION_DISABLE"));
}

// --- the layers

KvDbObjectId kvdbGetScaleFromLayer(const KvDbObjectId& layer, KvDbObjectId* baseLayer) {
  // Erased layers are opened too, as an object may still refer to one.
  const KvDbObjectPtr open = layer.openObject(KvDb::kForRead, true);
  const KvResBufPtr first = open.isNull() ? nullptr : kvdbXrecordItems(open, kvdbScaleOfLayer);
  // The record is a number followed by two ids, as in 90: 1, 330: scale, 330: former layer. The
  // first item is therefore skipped.
  const KvResBufPtr scale = first.isNull() ? nullptr : first->next();
  const auto idIn = [&](const KvResBufPtr& item) {
    // A damaged record may end early or contain other types; such an item gives a null id instead
    // of being read as one.
    const bool isId = !item.isNull() && KvDxfCode::_getType(item->restype()) >= KvDxfCode::Handle;
    return isId ? item->getObjectId(layer.database()) : KvDbObjectId();
  };
  const KvDbObjectId found = idIn(scale);
  // Without a scale, the caller's variable is left untouched. With a scale but no second id, it
  // becomes null.
  if (!found.isNull() && baseLayer) *baseLayer = idIn(scale->next());
  return found;
}

KvDbAnnotationScalePtr kvdbGetAnnotationScaleFromLayer(const KvDbObjectId& layer, KvDbObjectId* baseLayer) {
  const KvDbObjectId scale = kvdbGetScaleFromLayer(layer, baseLayer);
  // kvdbGetScaleFromLayer does not check whether the scale is erased, so callers that need a
  // usable scale must come through here.
  return scale.isErased() ? nullptr : KvDbDrawingScales::of(scale.database()).scaleOfObject(scale);
}

// Turns the layer back into a scale: the entity gets the scale for which its layer was made,
// becomes annotative, and only then moves to the former layer. In this order, a failure at any
// step leaves it on the layer from which its scale can still be found.
void KvDbEntityImpl::restoreAnnotativeLayer(KvDbObject* entity) {
  const KvDbObjectPtr layer = m_layerId.openObject(KvDb::kForRead, true);
  if (layer.isNull() || !layer->hasXData(kvdbSplitMark)) return;
  KvDbObjectId baseLayer;
  const KvDbAnnotationScalePtr scale = kvdbGetAnnotationScaleFromLayer(m_layerId, &baseLayer);
  const KvDbObjectContextPEPtr contexts = kvdbContextsOf(entity);
  const KvSmartPtr<KvDbAnnotativeObjectPE> state = KvDbAnnotativeObjectPE::cast(entity);
  if (scale.isNull() || contexts.isNull() || state.isNull()) return;
  // The qualified name bypasses virtual dispatch, so an override in a derived class does not run
  // and cannot add more.
  if (contexts->KvDbObjectContextPE::addContext(entity, scale) != eOk) return; // only this one
  if (state->setAnnotativeState(entity, true) != eOk) // a reference whose block is missing stays as it is in the file
    return (void)contexts->KvDbObjectContextPE::removeContext(entity, scale);
  entity->assertWriteEnabled();
  // The former layer may have been erased since the split; layer 0 is there in every drawing.
  setLayer(baseLayer.isErased() ? database()->getLayerZeroId() : baseLayer, true);
}

void kvdbLeaveScaleLayer(KvDbDatabase* drawing) {
  KvDbDrawingSettings& settings = KvDbDrawingSettings::of(drawing);
  KvDbObjectId baseLayer;
  if (!kvdbIsAnnotationCompositionDisabled() && !kvdbGetScaleFromLayer(settings.getCLAYER(), &baseLayer).isNull())
    settings.setCLAYER(baseLayer.isErased() ? drawing->getLayerZeroId() : baseLayer);
}

static void eraseIfPossible(const KvDbObjectId& id) {
  if (const KvDbObjectPtr object = id.openObject(KvDb::kForWrite); !object.isNull())
    (void)object->erase(); // an overrule may refuse this, and an application that extended data uses
}

void kvdbEraseScaleLayers(KvDbDatabase* drawing) {
  const KvDbDatabaseState* state = KvDbDatabaseState::getImpl(drawing);
  // Erasing layers would be a new change, which ends redo, and must not mix with a restore that is
  // still running.
  const bool endsRedo = drawing->hasRedo() || state->isRestoring();
  if (kvdbIsAnnotationCompositionDisabled() || endsRedo) return;
  const KvDbSymbolTablePtr table = drawing->getLayerTableId().safeOpenObject();
  // The ids are collected first, so that the table does not change while it is being iterated.
  KvDbObjectIdArray layers;
  for (const KvDbObjectId& id : table->ids())
    if (!kvdbGetScaleFromLayer(id, nullptr).isNull()) layers.append(id);
  if (layers.isEmpty()) return;
  // This takes the layers that are still referenced out of the array, so the loop below erases
  // only unused ones.
  drawing->purge(layers);
  for (const KvDbObjectId& id : layers) eraseIfPossible(id);
  // The application comes after the layers, because their extended data refer to it.
  eraseIfPossible(KvDbSymUtil::getRegAppId(kvdbSplitMark, drawing));
  for (const KvDbObjectId& changed : {table->objectId(), drawing->getRegAppTableId()})
    implOf<KvDbSymbolTableImpl>(KvDbSymbolTablePtr(changed.safeOpenObject()))->dropRemovedEnd();
}

// --- the objects

KvResBufPtr kvdbGetDecompositionXdata(const KvDbObjectImpl* object) {
  // The first mark that is found wins, so an object with several of them is reported by the
  // earliest in this order.
  for (const KvChar* application :
       {kvdbSplitMark, L"AcadAnnotativeMTextDecomposition", L"AcadNonAnnoHatchDecomposition"})
    if (const KvResBufPtr data = object->xData(application, false); !data.isNull()) return data;
  return nullptr;
}

// A piece that was added to the file for one scale of an object, which still has that scale. It is not needed any more,
// but an older program may have moved it. Returns false for other objects.
static bool returnToOriginal(KvDbEntity* piece) {
  // Only added pieces have the 1005 item with the handle of their original. The original has none,
  // and so ends in false below.
  KvResBufPtr item = piece->xData(kvdbSplitMark);
  while (!item.isNull() && item->restype() != 1005) item = item->next();
  const KvDbObjectPtr original = item.isNull() ? nullptr : item->getObjectId(piece->database()).openObject();
  const KvDbAnnotationScalePtr scale = kvdbGetAnnotationScaleFromLayer(piece->layerId(), nullptr);
  const KvDbObjectContextPEPtr contexts = kvdbContextsOf(original);
  // The handle may by now lead to something else, so the original must be another object of
  // exactly the same class.
  if (scale.isNull() || contexts.isNull() || original == piece || original->isA() != piece->isA()) return false;
  const KvDbObjectContextDataPtr data = contexts->getContextData(original, *scale);
  // If the original has lost this scale, the piece is the only object left for it and must not be
  // erased.
  if (data.isNull()) return false;
  // For block references, the placement in the piece is taken over into the original's data for
  // that scale, and saved, before the piece is erased.
  if (const KvDbBlkRefObjectContextDataPtr placed = KvDbBlkRefObjectContextData::cast(data); !placed.isNull()) {
    placed->copyFrom(piece);
    kvThrowIfFailed(kvdbEntityImplOf(original)->contextDataManager()->saveToExtensionDictionary(original));
  }
  // If the erasure is refused, the result is false, and compose treats the piece as an object of
  // its own.
  return piece->erase() == eOk;
}

void KvDbObjectContextPE::compose(KvDbObject* object) const {
  KvDbEntityImpl* impl = kvdbEntityImplOf(object);
  if (!impl || returnToOriginal(static_cast<KvDbEntity*>(object))) return;
  impl->restoreAnnotativeLayer(object);
  const KvDbObjectContextDataPtr first = getDefaultContextData(object, KVDB_ANNOTATIONSCALES_COLLECTION);
  if (first.isNull()) return;
  if (const KvSmartPtr<KvDbAnnotativeObjectPE> state = KvDbAnnotativeObjectPE::cast(object); !state.isNull())
    if (state->setAnnotativeState(object, true) != eOk) return; // its block is missing
  // The same data serve as the source and as the reference, so the object takes the stored values
  // of its default as they are.
  impl->copyFromContextData(object, first, first);
}

void kvdbComposeSplitReference(const KvDbObjectId& id) {
  const KvDbBlockReferencePtr reference = KvDbEntityImpl::openDespiteLock(id);
  if (KvDbEntitiesModule* module = kvdbFindEntitiesModule())
    module->composeAnnotativeObject(reference);
  else
    kvdbHostOf(id.database()).warning(L"QX_DbFull module was not found to compose annotative object");
}

// --- their list

static KvDbXrecordPtr recomposeRecordOf(const KvDbDatabase* drawing, KvDb::OpenMode mode) {
  const KvDbDictionaryPtr root = KvDbDictionary::cast(drawing->getNamedObjectsDictionaryId().openObject());
  return root.isNull() ? nullptr : KvDbXrecord::cast(root->getAt(ACDB_RECOMPOSE_DATA, mode));
}

static constexpr int kObjectCode = 330;

void kvdbLoadRecomposeSet(KvDbDatabase* drawing) {
  if (kvdbIsAnnotationCompositionDisabled()) return;
  const KvDbXrecordPtr record = recomposeRecordOf(drawing, KvDb::kForRead);
  // The number at the head of the list and items of other types are passed over, as are ids that
  // lead to nothing in this drawing.
  for (KvResBufPtr item = kvdbReadableItems(record); !item.isNull(); item = item->next())
    if (item->restype() == kObjectCode)
      if (const KvDbObjectId id = item->getObjectId(drawing); !id.isNull())
        KvDbFileFacts::of(drawing).addToRecompose(id);
}

void kvdbListSplitObjects(KvDbDatabase* drawing, const std::vector<KvDbObjectId>& ids) {
  if (ids.empty()) return;
  KvDbXrecordPtr record = recomposeRecordOf(drawing, KvDb::kForWrite);
  // Present items are kept and new ones go behind them, because the list may hold objects that are
  // not handled here.
  KvResBufPtr list = kvdbReadableItems(record);
  if (record.isNull()) {
    record = KvDbXrecord::createObject();
    KvDbDictionaryPtr(drawing->getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite))
        ->setAt(ACDB_RECOMPOSE_DATA, record);
  }
  // A new list starts with its number: for objects a and b it becomes 90: 1, 330: a, 330: b.
  if (list.isNull()) list = KvResBuf::newRb(90, KvInt32(1));
  KvResBufPtr last = list->last();
  for (const KvDbObjectId& id : ids) {
    last->setNext(KvResBuf::newRb(kObjectCode, id));
    last = last->next();
  }
  kvThrowIfFailed(record->setFromRbChain(list));
}

// Returns whether the object is complete, and must leave the list.
static bool composeListed(KvDbObject* object) {
  const KvDbObjectContextPEPtr contexts = kvdbContextsOf(object);
  // Taken beforehand, since compose may erase the object. An erased piece counts as complete, and
  // so does an object that has annotation scales now.
  const KvDbObjectId id = object->objectId();
  if (contexts.isNull()) return false;
  contexts->compose(object);
  return id.isErased() || kvdbEntityImplOf(object)->annotationScales();
}

void kvdbComposeAnnotativeObjects(KvDbDatabase* drawing) {
  if (kvdbIsAnnotationCompositionDisabled()) return;
  KvDbFileFacts& facts = KvDbFileFacts::of(drawing);
  std::vector<KvDbObjectId> ids(facts.recomposeSet().begin(), facts.recomposeSet().end()); // which becomes shorter
  // The set is in the order of addresses in memory, but new objects should get the same handles in every load.
  std::ranges::sort(ids, {}, [](const KvDbObjectId& id) { return KvUInt64(id.getNonForwardedHandle()); });
  for (const KvDbObjectId& id : ids) {
    const KvDbObjectPtr object = id.openObject(KvDb::kForWrite);
    // An object that cannot be opened is not noted as recomposed, and so stays in the list.
    if (object.isNull()) continue;
    try {
      if (composeListed(object)) facts.noteRecomposed(id);
    } catch (const KvError& error) { // a recovery does not give up the drawing for one object
      // Outside an audit the error goes on to the caller. In an audit it is reported, and the loop
      // continues with the next object.
      if (!drawing->auditInfo()) throw;
      KvObjectAudit audit(object, drawing->auditInfo());
      audit.reportInvalid(error.description(), msgRemoved);
    }
  }
}

void kvdbShortenRecomposeList(KvDbDatabase* drawing) {
  const std::vector<KvDbObjectId> composed = KvDbFileFacts::of(drawing).takeRecomposed();
  const std::set<KvDbObjectId> removed(composed.begin(), composed.end());
  const KvDbXrecordPtr record = removed.empty() ? nullptr : recomposeRecordOf(drawing, KvDb::kForWrite);
  if (record.isNull()) return;
  KvResBufPtr kept, last;
  bool isEmpty = true;
  for (KvResBufPtr item = kvdbReadableItems(record), next; !item.isNull(); item = next) {
    // Read before the link is cut below; otherwise the rest of the chain would be lost.
    next = item->next();
    const bool isObject = item->restype() == kObjectCode;
    if (isObject && removed.contains(item->getObjectId(drawing))) continue;
    // The leading number alone does not keep the record alive. From 90: 1, 330: a, 330: b,
    // composing a leaves 90: 1, 330: b, while composing both erases the record.
    isEmpty &= !isObject;
    // Without this, the last kept item could still lead to removed ones behind it.
    item->setNext(nullptr);
    if (kept.isNull())
      kept = item;
    else
      last->setNext(item);
    last = item;
  }
  if (isEmpty)
    (void)record->erase(); // an overrule may refuse this
  else
    kvThrowIfFailed(record->setFromRbChain(kept));
}
