/*
 * Exchanges ids by a round trip through memory: translateObjectIds lets an object write its fields
 * to the stream and read them back, and rdId swaps the ids on the way in. For a finished copy
 * operation, translateClonedObjects runs this over the copies and holds back follow-up work and
 * notifications until the last one is translated. For existing objects,
 * kvdbTranslateBlockReferenceIds walks from block references down through what they own.
 */
#include "DbXlateFilerImpl.h"

#include "CloneSteps.h"
#include "DbBlockTableRecord.h"
#include "DbIdMappingImpl.h"
#include "DbSymUtl.h"
#include "Entities/DbEntityImpl.h"
#include "Styles/DimensionValues.h"
#include <deque>
#include <unordered_set>

KV_DEFINE_CLASS(KvDbXlateFilerImpl, KvDbDwgFiler, KvRxObjectImpl<KvDbXlateFilerImpl>);

KvDbObjectId KvDbXlateFilerImpl::rdId(KvDb::ReferenceType kind) {
  KvDbObjectId id = KvDbMemoryCopyFiler::rdId(kind);
  if (id.isNull()) return id;
  // The mapping comes first, because an id of the source drawing would fail the database test
  // below and become null.
  if (KvDbIdPair pair(id); m_pIdMap->lookup(pair)) return pair.value();
  if (id.database() != database()) return KvDbObjectId();
  if (id.originalDatabase() != database()) id.convertToRedirectedId();
  return id;
}

void KvDbXlateFilerImpl::translateObjectIds(KvDbObject* object) {
  if (!object || (m_isInFluxOnly && !object->isKvDbObjectIdsInFlux())) return;
  if (!m_pIdMap) throw KvError(eNullPointer);
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  const KvDbSameGraphics same(impl);
  rewind();
  // One filer serves many objects, so the bytes of the previous one must go before the next is
  // written.
  stream().truncate();
  // Handles that a copy stores are still those of the source database.
  setDatabase(object->isKvDbObjectIdsInFlux() && m_pIdMap->origDb() ? m_pIdMap->origDb() : object->database());
  const bool isPlain = KvDbEntityImpl::isPlain(object);
  isPlain ? KvDbEntityImpl::dwgOutCommonIds(object, this) : object->dwgOut(this);
  rewind();
  // From here on rdId measures ids against the destination, no longer against the drawing they
  // were written from.
  setDatabase(m_pIdMap->destDb() ? m_pIdMap->destDb() : object->database());
  if (isPlain)
    KvDbEntityImpl::dwgInCommonIds(object, this);
  else if (const KvResult failed = object->dwgIn(this); failed != eOk)
    throw KvError(failed);
  if (m_translatesXData && m_pIdMap->origDb()) impl->translateXData(*m_pIdMap);
  // Cleared last: if reading throws, the object still counts as untranslated. After success, a
  // second call in the default mode returns at once.
  impl->setKvDbObjectIdsInFlux(false);
}

// Dimension overrides may contain the names of arrow blocks, whose copies can have other names.
static void followNamedArrows(const KvDbObjectId& originalId, KvDbObject* copy, const KvDbIdMapping& idMap) {
  if (!KvDbSystemInternals::getImpl(copy)->xDataBytes()) return;
  const KvDbObjectPtr original = originalId.openObject(KvDb::kForRead, true);
  if (original.isNull()) return;
  for (const KvDimOverrideId& each : kvdbIdsInDimOverrides(original)) {
    const KvDbObjectId arrow = each.isByName ? kvdbPairOf(idMap, each.id).value() : KvDbObjectId();
    if (!arrow.isErased() && KvDbSymUtil::getSymbolName(arrow).iCompare(KvDbSymUtil::getSymbolName(each.id)) != 0)
      kvdbReplaceInDimOverrides(copy, each, arrow);
  }
}

void KvDbXlateFilerImpl::translateClonedObjects(KvDbIdMapping& idMap) {
  m_pIdMap = &idMap;
  // Keeps the copies open until the second pass, since idsTranslated may run only when no copy
  // still holds old ids.
  std::deque<KvDbObjectPtr> translated;
  kvdbForEachPair(idMap, [&](const KvDbIdPair& pair) {
    if (!pair.isCloned()) return;
    KvDbObjectPtr copy = pair.value().safeOpenObject();
    if (m_isInFluxOnly && !copy->isKvDbObjectIdsInFlux()) return;
    kvThrowIfFailed(copy->upgradeOpen());
    // Read before the translation, which can replace the owner by its copy.
    const KvDbObjectId owner = copy->ownerId();
    translateObjectIds(copy);
    followNamedArrows(pair.key(), copy, idMap);
    // an owner that the caller has chosen must not change, even if it has been copied too
    if (pair.isPrimary() && owner.originalDatabase() == idMap.destDb()) pair.value()->setOwnerId(owner);
    translated.push_back(std::move(copy));
  });
  for (; !translated.empty(); translated.pop_front()) KvDbSystemInternals::getImpl(translated.front())->idsTranslated();
  kvdbForEachPair(idMap, [](const KvDbIdPair& pair) {
    if (!pair.isCloned()) return;
    const KvDbObjectPtr original = pair.key().safeOpenObject(KvDb::kForRead, true);
    KvDbObjectImpl::fire_copied(original, pair.value().safeOpenObject(KvDb::kForRead, true));
  });
}

void kvdbTranslateBlockReferenceIds(KvDbBlockTableRecord* block, KvDbIdMapping& idMap) {
  KvDbObjectIdArray blocks{block->objectId()}, waiting;
  if (kvdbIsBlockDynamic(block)) kvdbGetAnonymousBlockIds(block->objectId(), blocks);
  for (const KvDbObjectId& each : blocks) {
    KvDbObjectIdArray references;
    KvDbBlockTableRecordPtr(each.safeOpenObject())->getBlockReferenceIds(references);
    waiting.append(references);
  }
  KvStaticRxObject<KvDbXlateFilerImpl> filer(&idMap);
  // These objects are not fresh copies, so the default mode would skip them.
  filer.setInFluxOnly(false);
  filer.setTranslatesXData(false);
  std::unordered_set<KvDbStub*> met;
  // The list grows inside the loop, so it is walked by index; appending could invalidate
  // iterators.
  for (KvUInt32 i = 0; i < waiting.size(); ++i) {
    const KvDbObjectId id = waiting[i];
    // An object reached by two paths is translated once, and cycles of ownership end here.
    if (!met.insert(id).second) continue;
    const KvDbObjectPtr object = id.objectClass()->isDerivedFrom(KvDbEntity::desc())
                                     ? KvDbObjectPtr(KvDbEntityImpl::openDespiteLock(id))
                                     : id.openObject(KvDb::kForWrite);
    if (object.isNull()) continue;
    // Collected before the translation, which may change the ids that lead to the owned objects.
    waiting.append(kvdbOwnedIds(object));
    filer.translateObjectIds(object);
  }
}
