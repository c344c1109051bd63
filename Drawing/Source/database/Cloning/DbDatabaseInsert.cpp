// Inserting another drawing, or one of its blocks, into this one.
#include "Annotation/AnnotativeMark.h"
#include "Blocks/DbBlockTableRecordImpl.h"
#include "CloneEvents.h"
#include "CloneSteps.h"
#include "DbBlockTable.h"
#include "DbClassList.h"
#include "DbDeepCloneFiler.h"
#include "DbDictionary.h"
#include "DbDynamicBlockPE.h"
#include "DbIdMappingImpl.h"
#include "DbNames.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "DbSymUtl.h"
#include "Ge/KvGeMatrix3d.h"
#include "Host/HostReports.h"
#include "Host/ApplicationEvents.h"
#include "KvRxDynamicLinker.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include "LayerStates/XrefLayerStates.h"
#include "Objects/ReferenceCheck.h"
#include "ResBuf.h"
#include "XRef/XrefSteps.h"
#include <algorithm>
#include <atomic>

namespace {

// Inserts the content of a block, often the model space of another drawing, as a named block or
// directly into the current space. runInsert puts each insert into one transaction and sends the
// begin, abort and end notifications. Inside it, defineBlock creates or redefines the named block,
// while Insertion does the copying for both ways. Insertion first pairs what both drawings have in
// common, then clones, translates the ids and transforms the copies, and each step relies on the
// pairs that the earlier ones left in the id mapping.
constexpr KvDbObjectId (KvDbDatabase::*kMergedTables[])() const = {
    &KvDbDatabase::getLayerTableId, &KvDbDatabase::getLinetypeTableId, &KvDbDatabase::getDimStyleTableId,
    &KvDbDatabase::getRegAppTableId, &KvDbDatabase::getTextStyleTableId};
constexpr KvDbDictionaryGetter kMergedDictionaries[] = {
    &KvDbDatabase::getPlotStyleNameDictionaryId, &KvDbDatabase::getPlotSettingsDictionaryId,
    &KvDbDatabase::getMLStyleDictionaryId,       &KvDbDatabase::getColorDictionaryId,
    &KvDbDatabase::getMaterialDictionaryId,      &KvDbDatabase::getTableStyleDictionaryId,
    &KvDbDatabase::getMLeaderStyleDictionaryId,  &KvDbDatabase::getVisualStyleDictionaryId};

// Inserts the entities of a block of the source into a block of the destination, and merges tables and dictionaries.
class Insertion {
public:
  Insertion(KvDbBlockTableRecord* target, const KvDbBlockTableRecord* block, bool intoNewBlock)
      : m_pTarget(target), m_pBlock(block), m_intoNewBlock(intoNewBlock), m_pFrom(block->database()),
        m_pTo(target->database()), m_pIdMap(KvDbIdMappingImpl::createObject(m_pFrom, m_pTo, KvDb::kDcInserting)),
        m_idMap(*m_pIdMap) {}

  // `formerEntities`: of the target; they will be erased
  void run(const KvGeMatrix3d& transform, const KvDbInsertHook& beforeTranslation = {},
           const KvDbObjectIdArray& formerEntities = {}) {
    try {
      kvdbNotifyReactors([this](KvRxEventImpl& events) { events.fire_beginDeepClone(m_pTo, m_idMap); });
      // Listed before anything is cloned. If a drawing is inserted into itself while model space
      // is current, target and block are the same record, and a later list would include the new
      // copies.
      const KvDbObjectIdArray entities = kvdbEntityIds(m_pBlock->objectId());
      m_pIdMap->expect(entities.size());
      assignCounterparts();
      kvdbCloneInOrder(m_idMap, [&] { cloneAll(entities); });
      kvdbCloneGroups(m_idMap, formerEntities);
      // For the identity matrix the copies stay where cloning put them. Otherwise they are taken
      // from their owner and withheld in draw order, until placeTransformedClones puts them into
      // the target after translation.
      const bool moves = transform != KvGeMatrix3d();
      const KvDbObjectIdArray withheld =
          moves ? kvdbDetachCopiesFromOwner(m_idMap, kvdbEntitiesInDrawOrder(m_pBlock->objectId()))
                : KvDbObjectIdArray();
      kvdbNotifyReactors([this](KvRxEventImpl& events) { events.fire_otherInsert(m_pTo, m_idMap, m_pFrom); });
      // The last chance for the caller to change pairs, since translation reads them next.
      if (beforeTranslation) beforeTranslation(m_idMap);
      kvdbAnnounceAndTranslate(m_idMap);
      // Only a new block takes the extended data. A space that receives entities keeps its own.
      if (m_intoNewBlock && !m_pBlock->isLayout()) takeXData();
      if (moves) {
        placeTransformedClones(withheld, m_pTarget, transform);
        kvdbTransformAssocNetCloneCtx(m_pTo, transform);
      }
      kvdbUpdateClonedBlocksDrawOrder(m_idMap);
      // assignCounterparts leaves such a block without a pair, so its draw order has to be carried
      // over by a separate call.
      if (!kvdbPairOf(m_idMap, m_pBlock->objectId()).isCloned()) // a named block of the same drawing
        KvDbClone::updateSortentsTable(m_idMap, m_pBlock->objectId(), m_pTarget->objectId());
      kvdbNotifyCloneEnded(m_idMap)();
    } catch (...) {
      // Only the notification is sent here. The exception goes on to runInsert, whose transaction
      // undoes the changes.
      kvdbNotifyCloneAborted(m_idMap)();
      throw;
    }
  }

private:
  // Assigns all of them before anything is cloned, because any copy may need one.
  void assignCounterparts() {
    kvdbAssignStandardIds(m_idMap);
    // The source is asked with false and the destination with true, so a dictionary that the
    // source lacks is passed over, while the destination gets one to pair with whenever the source
    // has one.
    for (const KvDbDictionaryGetter get : kMergedDictionaries)
      if (const KvDbObjectId original = (m_pFrom->*get)(false); !original.isErased())
        kvdbAssignCounterpart(m_idMap, original, (m_pTo->*get)(true));
    // A named block copied within its drawing gets no pair, because references to it in the copied
    // objects would then be translated to the new block.
    if (m_pFrom != m_pTo || m_pBlock->isLayout())
      m_idMap.assign({m_pBlock->objectId(), m_pTarget->objectId(), true, true, false});
    // The new block needs its own dictionary before cloning, so that the copied entries have an
    // owner to go to.
    if (m_intoNewBlock && kvdbRefersTo(m_pBlock->extensionDictionary(), KvDbDictionary::desc())) {
      m_pTarget->createExtensionDictionary();
      kvdbAssignCounterpart(m_idMap, m_pBlock->extensionDictionary(), m_pTarget->extensionDictionary());
    }
    kvdbPairLayerStates(m_idMap);
  }

  void cloneAll(const KvDbObjectIdArray& entities) {
    // Both ids are in the mapping or known before any entity is copied, so layers, linetypes and
    // styles are settled first.
    for (const auto get : kMergedTables) kvdbWblockCloneSymbolTable((m_pFrom->*get)(), (m_pTo->*get)(), m_idMap);
    for (const KvDbDictionaryGetter get : kMergedDictionaries) kvdbWblockCloneDictionaryEntries(m_idMap, get);
    // Applies to a new block only. The entry ACAD_ASSOCNETWORK is left out of this loop.
    if (const KvDbDictionaryPtr extension = KvDbDictionary::cast(kvdbOpenUnlessErased(m_pBlock->extensionDictionary()));
        m_intoNewBlock && !extension.isNull())
      for (const KvDbDictionaryIterator& entry : *extension)
        if (entry.name() != L"ACAD_ASSOCNETWORK") kvdbWblockCloneDependency(entry.objectId(), m_idMap);
    for (const KvDbObjectId& id : entities) kvdbWblockCloneIntoOwner(id, m_idMap, m_pTarget->objectId());
    // Named blocks of the source come along even if no inserted entity shows them. Layouts stay
    // behind, and so do records whose database is not the source. Within one drawing the loop
    // copies nothing, as the blocks are already there.
    for (const KvDbBlockTableRecordPtr block :
         KvDbSymbolTablePtr(m_pFrom->getBlockTableId().safeOpenObject())->records())
      // Anonymous blocks come with what shows them. Without that, each insert would add them anew.
      if (!block->isLayout() && !isStarName(block->getName()) && block->database() == m_pFrom && m_pFrom != m_pTo)
        kvdbWblockCloneIntoOwner(block->objectId(), m_idMap, m_pTo->getBlockTableId());
    kvdbCloneLayerStates(m_idMap);
  }

  // Carries the extended data over by writing it to a clone filer and reading it back into the
  // target. It runs after the general translation, so it has to translate the ids in this data
  // itself.
  void takeXData() {
    const KvDbWblockCloneFilerPtr filer = KvDbWblockCloneFiler::createObject(&m_idMap);
    KvDbObjectImpl* target = KvDbSystemInternals::getImpl(m_pTarget);
    KvDbSystemInternals::getImpl(m_pBlock)->dwgOutXData(filer);
    // After writing, the filer stands at the end of the data, so reading has to go back to the
    // start.
    filer->seek(0, KvDb::kSeekFromStart);
    m_pTarget->assertWriteEnabled(true, true);
    target->dwgInXData(filer);
    target->translateXData(m_idMap);
  }

  KvDbBlockTableRecord* const m_pTarget;
  const KvDbBlockTableRecord* const m_pBlock;
  const bool m_intoNewBlock;
  // Members are initialised in the order of declaration. The mapping is created from these two
  // databases, and m_idMap refers to the object that m_pIdMap holds, so this order must stay.
  KvDbDatabase *const m_pFrom, *const m_pTo;
  const KvDbIdMappingImplPtr m_pIdMap;
  KvDbIdMapping& m_idMap;
};

// `what` is the block name or the matrix. Its type selects the overload of the event.
template<class What>
void runInsert(KvDbDatabase* destination, const What& what, KvDbDatabase* source, const std::function<void()>& work) {
  // Holds both databases while reactors and the work run.
  const KvDbDatabasePtr keptDestination(destination), keptSource(source);
  KvDbAtomicChange transaction(destination);
  const auto tellAbort = [&] {
    kvdbNotifyReactors([&](KvRxEventImpl& events) { events.fire_abortInsert(destination); });
  };
  // if a reactor refuses the event, those that were notified before it get the abort notification from the event itself
  transaction.attempt(
      [&] { kvdbNotifyReactors([&](KvRxEventImpl& events) { events.fire_beginInsert(destination, what, source); }); });
  // From here on all reactors know of the insert, so a failure in the work or at the end of the
  // transaction is reported to them with tellAbort.
  transaction.attempt([&] { kvdbWithOwnXrefSymbols(source, destination, work); }, tellAbort);
  transaction.end([&] { kvdbNotifyReactors([&](KvRxEventImpl& events) { events.fire_endInsert(destination); }); },
                  tellAbort);
}

// --- dynamic blocks

std::atomic<void (*)(KvDbBlockTableRecord*)> g_redefinitionCallback{nullptr};

// The class may come from a module that is not loaded yet, so it is looked up again after loading.
// If it is still not found, the host gets a warning and the insert goes on without the object.
void addPurgePreventer(KvDbBlockTableRecord* block, KvDbDictionary* extension) {
  const KvString className = L"AcDbDynamicBlockPurgePreventer";
  if (!kvdbClassByName(className)) kvrxDynamicLinker()->loadModule(L"QX_DynBlock", true);
  const KvRxClass* cls = kvdbClassByName(className);
  const KvDbObjectPtr object = cls ? KvDbObject::cast(cls->create()) : nullptr;
  auto* preventer = dynamic_cast<KvDbPurgePreventer*>(object.get());
  if (!preventer) return kvdbHostOf(block->database()).warning(className + L" class was not found");
  preventer->setBlockId(block->objectId());
  extension->setAt(AcDbDynamicBlockRoundTripPurgePreventer, object);
}

void setTextOfApp(KvDbObject* object, const KvString& app, const KvString& text) {
  // Extended data is a chain in which the application name (1001) comes first and its values
  // follow, here a single string (1000).
  const KvResBufPtr data = KvResBuf::newRb(1001, app);
  data->setNext(KvResBuf::newRb(1000, text));
  KvDbObjectImpl::setXDataAddingApp(object, data);
}

// Runs after the insertion, because the block gets the entries of its extension dictionary only
// there. A block without an ACAD_ENHANCEDBLOCK entry is left as it is.
void markIfDynamic(KvDbBlockTableRecord* block, const KvString& name) {
  const KvDbDictionaryPtr extension = block->extensionDictionary().openObject(KvDb::kForWrite);
  if (extension.isNull() || !extension->has(ACAD_ENHANCEDBLOCK)) return;
  addPurgePreventer(block, extension);
  setTextOfApp(block, AcDbDynamicBlockTrueName, name);
  // Each definition gets a new GUID, also when a block is redefined under the same name.
  setTextOfApp(block, AcDbDynamicBlockGUID, kvrxSystemServices()->generateGuid());
  // The pointer is loaded once, so the one that is tested is also the one that is called, even if
  // another thread replaces it in between.
  if (const auto callback = g_redefinitionCallback.load()) callback(block);
}

// --- inserting as a named block

KvDbBlockTableRecordPtr newBlockLike(const KvDbBlockTableRecord* original, const KvString& name) {
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
  block->setName(kvdbIsPaperSpaceName(name) ? KvString(paperSpaceStr) : name); // the table appends a number
  // Model space has no origin to take over. Its base point is INSBASE, and defineBlock moves the
  // copies by it instead.
  if (original->objectId() != original->database()->getModelSpaceId()) block->setOrigin(original->origin());
  block->setBlockInsertUnits(kvdbUnitsOf(original));
  block->setBlockScaling(original->blockScaling());
  // Comments, explodability and the preview icon are taken from named blocks only.
  if (original->isLayout()) return block;
  block->setComments(original->comments());
  block->setExplodable(original->explodable());
  KvBinaryData icon;
  original->getPreviewIcon(icon);
  block->setPreviewIcon(icon);
  return block;
}

void checkBlockName(const KvString& name) {
  // A bar separates the drawing name from the symbol name in symbols of an xref. In "A|B" find
  // returns 1, and a bar in first place returns 0, so the test is for 0 or more.
  if (name.find(L'|') >= 0 || name.iCompare(modelSpaceStr) == 0) throw KvError(eInvalidName, name);
}

// Finds cycles of any depth. If A shows B and B shows A, the references collected for A include
// the one to B, which lies in A, so the answer is true.
bool showsItself(const KvDbBlockTableRecordPtr& block) {
  KvDbObjectIdArray references; // to the block, and to the blocks that show it
  block->getBlockReferenceIds(references, false);
  return std::ranges::any_of(references, [&](const KvDbObjectId& id) {
    const KvDbEntityPtr reference = KvDbEntity::cast(id.openObject());
    return !reference.isNull() && reference->blockId() == block->objectId();
  });
}

KvDbObjectId defineBlock(KvDbDatabase* destination, const KvString& name, const KvDbBlockTableRecord* original,
                         const KvDbInsertHook& beforeTranslation) {
  checkBlockName(name);
  const KvDbDatabase* source = original->database();
  // The named blocks of the source are copied as well and would meet the new block under the same
  // name. Block "A" may go into another drawing as "A", but the model space of a drawing that
  // contains a block "A" may not.
  if (!KvDbSymUtil::getBlockId(name, source).isNull() && (name != original->getName() || source == destination))
    throw KvError(eBlockConflict, name);
  const KvDbBlockTableRecordPtr block = newBlockLike(original, name);
  const KvDbBlockTablePtr table = destination->getBlockTableId().safeOpenObject(KvDb::kForWrite);
  KvDbObjectIdArray formerEntities, formerContent;
  // A name with a star never redefines a block, so it is always added as a new record.
  if (const KvDbObjectId existing = isStarName(name) ? KvDbObjectId() : table->getAt(block->getName());
      existing.isNull()) {
    table->add(block);
  } else {
    const KvDbBlockTableRecordPtr former = existing.safeOpenObject(KvDb::kForWrite);
    kvdbRemoveXrefOfBlock(former); // the entities of a loaded xref belong to another database
    formerEntities = kvdbEntityIds(existing);
    // Listed before the hand-over, since afterwards the id belongs to the new block. What the new
    // block has taken is removed from the list below, and the rest is erased at the end.
    formerContent = kvdbOwnedIds(former);
    KvDbBlockTableRecordImpl::clearEntities(former); // else the hand-over erases them too early
    // The new block takes the place of the former one under its id, so references that exist in
    // the drawing now show the new definition.
    former->handOverTo(block, false, false);
    for (const KvDbObjectId& marker : kvdbOwnedIds(block)) formerContent.remove(marker); // the new block has taken them
  }
  // Moves the base point of the source drawing to the origin of the block. With INSBASE (10,5,0),
  // an entity at (12,5,0) ends at (2,0,0). For a named block the matrix stays the identity, as its
  // origin has been copied.
  KvGeMatrix3d fromBase;
  if (original->objectId() == source->getModelSpaceId())
    fromBase = KvGeMatrix3d::translation(-source->getINSBASE().asVector());
  Insertion(block, original, true).run(fromBase, beforeTranslation, formerEntities);
  const bool isDrawingOfBlock = original->objectId() == source->getModelSpaceId() && source->getANNOTATIVEDWG() == 1;
  if (isDrawingOfBlock) kvdbSetAnnotativeMark(block, true);
  markIfDynamic(block, name);
  // Comes before erasing, because it still works with the ids of the former entities.
  kvdbRemapReferences(block, formerEntities);
  kvdbEraseReplaced(formerContent);
  // Can be tested only now that the copied blocks and their references are in the drawing. An
  // example is a drawing that shows block "A" and is itself inserted as "A".
  if (showsItself(block)) throw KvError(eBlockConflict, name); // the whole insert is undone
  return block->objectId();
}

} // namespace

void setBlockRedefinitionCallback(void (*callback)(KvDbBlockTableRecord*)) { g_redefinitionCallback = callback; }

// Returns null for an ordinary block and the loaded drawing for an xref. An xref without a loaded
// drawing throws, as it has nothing to copy.
KvDbDatabase* kvdbShownDrawing(const KvDbBlockTableRecord* block) {
  if (!implOf<KvDbBlockTableRecordImpl>(block)->isXref()) return nullptr;
  if (KvDbDatabase* shown = block->xrefDatabase()) return shown;
  throw KvError(eNoDatabase, block->getName());
}

KvDbObjectId kvdbInsertAsNamedBlock(KvDbDatabase* destination, const KvString& blockName, KvDbObjectId sourceBlock,
                                    const KvDbInsertHook& beforeTranslation) {
  // For an xref, the model space of its drawing takes the place of the block. This happens before
  // runInsert, so the notifications name that drawing as the source.
  if (const KvDbDatabase* shown = kvdbShownDrawing(KvDbBlockTableRecordPtr(sourceBlock.safeOpenObject())))
    sourceBlock = shown->getModelSpaceId();
  // Set by the work inside the transaction and returned only after the transaction has ended. A
  // failed insert leaves by an exception, so the id of an undone block is not returned.
  KvDbObjectId id;
  runInsert(destination, blockName, sourceBlock.database(), [&] {
    id = defineBlock(destination, blockName, KvDbBlockTableRecordPtr(sourceBlock.safeOpenObject()), beforeTranslation);
  });
  return id;
}

KvDbObjectId KvDbDatabase::insert(const KvString& blockName, KvDbDatabase* source, bool) {
  if (!source) throw KvError(eNoDatabase);
  return kvdbInsertAsNamedBlock(this, blockName, source->getModelSpaceId());
}

KvDbObjectId KvDbDatabase::insert(const KvString& sourceBlockName, const KvString& blockName, KvDbDatabase* source,
                                  bool) {
  if (!source) throw KvError(eNoDatabase);
  const KvDbObjectId block = KvDbSymUtil::getBlockId(sourceBlockName, source);
  if (block.isNull()) throw KvError(eBlockNotFound, sourceBlockName);
  return kvdbInsertAsNamedBlock(this, blockName, block);
}

void KvDbDatabase::insert(const KvGeMatrix3d& transform, KvDbDatabase* source, bool) {
  if (!source) throw KvError(eNoDatabase);
  runInsert(this, transform, source, [&] {
    const KvDbBlockTableRecordPtr space = currentSpaceId().safeOpenObject(KvDb::kForWrite);
    const KvDbBlockTableRecordPtr model = source->getModelSpaceId().safeOpenObject();
    // Accepts moves, rotations and equal scaling in all directions. A scale of (2,2,2) is applied,
    // but with (2,1,1) the drawing is inserted untransformed and a warning is given.
    const bool keepsShapes = transform.isAffine() && transform.isUniScaledOrtho();
    if (!keepsShapes) kvdbWarn(eNotUniform, space->objectId());
    Insertion(space, model, false).run(keepsShapes ? transform : KvGeMatrix3d());
  });
}
