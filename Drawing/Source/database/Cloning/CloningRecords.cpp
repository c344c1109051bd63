// Cloning table records: the table that gets the copy, and its name there.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "CloneSteps.h"
#include "DbDeepCloneFiler.h"
#include "DbIdMappingImpl.h"
#include "DbLayerTableRecord.h"
#include "DbObjectName.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "DbUnits.h"
#include "DbXlateFilerImpl.h"
#include "Host/HostReports.h"
#include "Tables/DbSymbolTableImpl.h"
#include "XRef/DbDrawingXrefs.h"
#include "XRef/LayerOverrides.h"
#include "XRef/XrefSteps.h"
#include <algorithm>

// --- names

KvString kvdbBoundName(const KvString& xref, unsigned index, const KvString& name) {
  const KvString star = name.left(isStarName(name));
  return star + xref + KvString().format(L"$%u$", index) + name.mid(star.getLength());
}

KvString kvdbNameForNameless(const KvDbObjectId& id, const KvDbSymbolTable* table) {
  const KvString generated = kvDbGenerateName(id, &kvdbHostOf(id.database()));
  KvString name = generated;
  for (unsigned index = 0; table && table->has(name); ++index) name = kvdbBoundName(KvString(), index, generated);
  return name;
}

KvString kvdbBoundName(const KvString& name) {
  KvString made = name;
  const bool isHidden = made.replace(L"|*", L"|") > 0;
  made.replace(L"|", L"$0$");
  return isHidden && !isStarName(made) ? L"*" + made : made;
}

bool KvDbSymbolTableRecordImpl::mangleName(KvDb::DeepCloneType context, KvDb::DuplicateRecordCloning rule,
                                           const KvString& name, unsigned index, const KvString& prefix) {
  KvString made = getName();
  if (made.isEmpty()) return false; // a text style that only loads a shape file
  if (rule == KvDb::kDrcXrefMangleName && context == KvDb::kDcSymTableMerge) {
    if (made.find(prefix + L"|") < 0) made = prefix + L"|" + name;
  } else if (rule == KvDb::kDrcPlainName) {
    const KvString star = made.left(isStarName(made)), rest = made.mid(star.getLength());
    if (rest.left(1) == L"$") made = star + rest.mid(rest.find(L'$', 1) + 1);
    if (made.getLength() > 1) made = made.mid(made.find(L'|', 1) + 1);
  } else {
    made = kvdbBoundName(prefix, index, name);
  }
  if (!made.isEmpty()) setKeyName(made);
  return true;
}

bool KvDbBlockTableRecordImpl::mangleName(KvDb::DeepCloneType context, KvDb::DuplicateRecordCloning rule,
                                          const KvString& name, unsigned index, const KvString& prefix) {
  const bool isOverlay = hasFlag(kFromOverlay);
  if (isOverlay ? rule == KvDb::kDrcReplace || rule == KvDb::kDrcXrefMangleName : isXref()) return false;
  if (!hasFlag(kAnonymous) && !isStarName(m_baseName))
    return KvDbSymbolTableRecordImpl::mangleName(
        context, isOverlay && rule != KvDb::kDrcPlainName ? KvDb::kDrcMangleName : rule, name, index, prefix);
  KvString made = m_baseName;
  if (rule == KvDb::kDrcXrefMangleName && context == KvDb::kDcSymTableMerge && made.right(4) != L"|REF")
    made += L"|REF";
  if (const int bar = made.find(L'|', 1); rule == KvDb::kDrcPlainName && bar > 0) made = made.left(bar);
  setKeyName(made);
  return true;
}

// --- blocks replaced by existing ones

namespace {

size_t numSameClasses(const KvDbObjectIdArray& first, const KvDbObjectIdArray& second) {
  const auto agree = [](const KvDbObjectId& a, const KvDbObjectId& b) { return a.objectClass() == b.objectClass(); };
  return static_cast<size_t>(std::mismatch(first.begin(), first.end(), second.begin(), second.end(), agree).first -
                             first.begin());
}

// Maps the entities of the original block to those at the same positions in the existing one, if the entities of both
// have the same classes.
void mapDuplicateBlockEntities(KvDbIdMapping& idMap, const KvDbObjectId& original, const KvDbObjectId& existing) {
  if (original.database() == existing.database()) return;
  // If the existing block is itself a copy, it still contains the ids of originals.
  if (existing.safeOpenObject()->isKvDbObjectIdsInFlux()) return;
  const KvDbObjectIdArray from = kvdbEntityIds(original), to = kvdbEntityIds(existing);
  if (from.size() != to.size() || numSameClasses(from, to) != from.size()) return;
  for (KvUInt32 i = 0; i < from.size(); ++i) kvdbAssignCounterpart(idMap, from[i], to[i]);
}

} // namespace

KvDbObjectIdArray kvdbEntityIds(const KvDbObjectId& blockId) {
  KvDbObjectIdArray ids;
  for (const KvDbObjectId& id : KvDbBlockTableRecordPtr(blockId.safeOpenObject())->ids()) ids.append(id);
  return ids;
}

KvDb::UnitsValue kvdbUnitsOf(const KvDbBlockTableRecord* block) {
  const KvDbDatabase* drawing = block->database();
  const bool isKnown = kvdbIsUnit(block->blockInsertUnits()) || block->objectId() != drawing->getModelSpaceId();
  return isKnown ? block->blockInsertUnits() : drawing->getINSUNITS();
}

void kvdbRemapReferences(KvDbBlockTableRecord* block, const KvDbObjectIdArray& formerEntities) {
  const KvDbObjectIdArray present = kvdbEntityIds(block->objectId());
  const size_t count = numSameClasses(formerEntities, present);
  if (count == 0) return;
  const KvDbIdMappingPtr idMap =
      KvDbIdMappingImpl::createObject(block->database(), block->database(), KvDb::kDcBetweenBlocks);
  for (KvUInt32 i = 0; i < count; ++i) kvdbAssignCounterpart(*idMap, formerEntities[i], present[i]);
  kvdbTranslateBlockReferenceIds(block, *idMap);
}

// --- cloning

KvDbObjectPtr KvDbSymbolTableRecord::subWblockClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const {
  const KvDbObjectPtr copy = KvDbObject::subWblockClone(idMap, owner, isPrimary);
  if (copy.isNull() || !isPrimary) return copy;
  if (const KvDbObjectId table = kvdbPairOf(idMap, ownerId()).value(); !table.isNull()) copy->setOwnerId(table);
  return copy;
}

// Searching for the files takes long, so the mapping of the library keeps the result for the other records.
static bool isKnownSameXref(KvDbIdMapping& idMap, const KvDbObjectId& original, const KvDbObjectId& block,
                            const std::function<bool()>& search) {
  const KvDbIdMappingImplPtr known = KvDbIdMappingImpl::cast(&idMap);
  if (known.isNull()) return search();
  const auto key = std::pair<KvDbStub*, KvDbStub*>(original, block);
  if (const auto found = known->m_isSameXref.find(key); found != known->m_isSameXref.end()) return found->second;
  return known->m_isSameXref[key] = search();
}

static bool isSameXref(KvDbIdMapping& idMap, const KvDbObjectId& original, const KvDbBlockTableRecord* block) {
  return isKnownSameXref(idMap, original, block->objectId(), [&] {
    const KvDbBlockTableRecordPtr theirs = KvDbBlockTableRecord::cast(original.openObject());
    return !theirs.isNull() && kvdbIsSameXref(theirs, block);
  });
}

// Between a drawing and its loaded xref, in both directions, an xref that both have is found by its file: each of them
// may have given it another name. Pairs the blocks and returns true if the destination has the given xref of the
// source.
static bool pairSharedXref(KvDbIdMapping& idMap, const KvDbObjectId& xref) {
  if (!idMap.origDb() || !idMap.destDb()) return false; // in a mapping of the application
  const KvDbObjectId ofSource = idMap.origDb()->xrefBlockId(), ofDestination = idMap.destDb()->xrefBlockId();
  const bool isRelated = ofSource.originalDatabase() == idMap.destDb() ||
                         (ofDestination.originalDatabase() == idMap.origDb() && xref != ofDestination);
  if (!isRelated || !idMap.insertingXrefBlockId().isNull()) return false;
  if (!kvdbPairOf(idMap, xref).value().isNull()) return true;
  return isKnownSameXref(idMap, xref, KvDbObjectId(), [&] {
    KvDbObjectIdArray candidates{KvDbSymUtil::getBlockId(KvDbSymUtil::getSymbolName(xref), idMap.destDb())};
    candidates.append(kvdbXrefBlocks(idMap.destDb()));
    for (const KvDbObjectId& id : candidates) {
      const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject());
      if (block.isNull() || !isSameXref(idMap, xref, block)) continue;
      kvdbAssignCounterpart(idMap, xref, id);
      return true;
    }
    return false;
  });
}

// Whether the block belongs to an xref, and the one of that name in the destination to an xref with another file.
static bool isOfOtherFile(KvDbIdMapping& idMap, const KvDbBlockTableRecord* record, const KvDbObjectId& existing) {
  if (!record->isDependent()) return false;
  const KvDbSymbolTableRecordPtr present = existing.safeOpenObject();
  const KvDbBlockTableRecordPtr xref =
      KvDbBlockTableRecord::cast(KvDbSymbolTableRecordImpl::xRefBlockId(present).openObject());
  return !xref.isNull() && !isSameXref(idMap, KvDbSymbolTableRecordImpl::xRefBlockId(record), xref);
}

// They have the properties that the user has given them. There may be hundreds of xrefs, so the mapping of the library
// keeps the layers of all.
static void cloneLayersOfXref(KvDbIdMapping& idMap, const KvDbBlockTableRecord* xref) {
  const KvDbObjectId table = xref->database()->getLayerTableId();
  const KvDbIdMappingImplPtr known = KvDbIdMappingImpl::cast(&idMap);
  if (!known.isNull() && known->m_layersByXref.empty()) known->m_layersByXref = kvdbDependentRecordsByXref(table);
  const KvDbObjectIdArray layers =
      known.isNull() ? kvdbDependentRecords(table, xref->objectId()) : known->m_layersByXref[xref->objectId()];
  for (const KvDbObjectId& id : layers) kvdbWblockCloneDependency(id, idMap);
}

KvDbObjectPtr KvDbBlockTableRecord::subWblockClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const {
  if (!kvdbPairOf(idMap, objectId()).value().isNull()) return nullptr;
  const Impl* impl = implOf<Impl>(this);
  if (impl->hasFlag(Impl::kFromOverlay) && !idMap.insertingXrefBlockId().isNull()) {
    idMap.assign({objectId(), KvDbDrawingXrefs::of(idMap.destDb()).deadendXrefBlock(), false, true, isPrimary});
    return nullptr;
  }
  if (impl->isXref() && pairSharedXref(idMap, objectId())) return nullptr;
  const bool isTableCloned = kvdbPairOf(idMap, ownerId()).isCloned();
  const bool isLoad = idMap.deepCloneContext() == KvDb::kDcSymTableMerge && !idMap.insertingXrefBlockId().isNull();
  const bool givesWay =
      !getName().isEmpty() &&
      (impl->isXref() || (!isLoad && !isStarName(getName()) && idMap.duplicateRecordCloning() == KvDb::kDrcIgnore));
  const KvDbObjectId existing = givesWay && !isTableCloned && idMap.destDb()
                                    ? KvDbSymUtil::getBlockId(getName(), idMap.destDb())
                                    : KvDbObjectId();
  if (!existing.isNull() && existing.database() == idMap.destDb() &&
      (impl->isXref() || !isOfOtherFile(idMap, this, existing))) {
    idMap.assign({objectId(), existing, false, true, isPrimary});
    impl->isXref() ? kvdbWarnIfXrefShowsOther(KvDbBlockTableRecordPtr(existing.safeOpenObject()), this)
                   : mapDuplicateBlockEntities(idMap, objectId(), existing);
    return nullptr;
  }
  // Loading an xref never copies its spaces or nested xrefs.
  if (isLoad && (isLayout() || impl->isXref())) return nullptr;
  const KvDbBlockTableRecordPtr copy = KvDbSymbolTableRecord::subWblockClone(idMap, owner, isPrimary);
  // With a copied table, the block is not added separately, which would set its name.
  if (!copy.isNull() && isTableCloned) implOf<Impl>(copy)->restoreName(getName());
  const auto hasFile = [](const KvDbDatabase* drawing) { return drawing && !drawing->getFilename().isEmpty(); };
  if (!copy.isNull() && impl->isXref() && hasFile(database()) && hasFile(idMap.destDb()) &&
      !kvdbHasSamePlace(copy, this))
    implOf<Impl>(copy)->m_path = kvdbXrefPathIn(idMap.destDb(), this).path;
  if (!copy.isNull() && impl->isXref() && database()->getVISRETAIN()) cloneLayersOfXref(idMap, this);
  return copy;
}

// --- adding the copy to the table

namespace {

// Returns null if the record was added, else the record that has its name.
KvDbObjectId addOrFindConflict(KvDbSymbolTable* table, KvDbSymbolTableRecord* record) {
  try {
    table->add(record);
    return KvDbObjectId();
  } catch (const KvError_DuplicateRecordName& duplicate) {
    return duplicate.existingRecordId();
  }
}

} // namespace

bool kvdbAddClonedRecord(KvDbIdPair& pair, KvDbSymbolTable* table, KvDbIdMapping& idMap, KvDbSymbolTableRecord* copy,
                         KvDb::DuplicateRecordCloning rule) {
  KvDbObjectId rival;
  try {
    rival = addOrFindConflict(table, copy);
  } catch (const KvError& error) {
    if (error.code() != eWrongClass && error.code() != eEmptyName) throw;
    kvdbWarn(error.code(), pair.key());
    if (error.code() == eWrongClass) {
      kvdbUseExistingInstead(KvDbObjectId(), pair, idMap);
      return false;
    }
    implOf<KvDbSymbolTableRecordImpl>(copy)->setKeyName(kvdbNameForNameless(copy->objectId(), table));
    rival = addOrFindConflict(table, copy);
  }
  if (rival.isNull()) return true;
  const bool mangles = rule == KvDb::kDrcXrefMangleName || rule == KvDb::kDrcMangleName;
  // for other conflicts, changing the name would not help
  if (mangles && KvDbSymUtil::getSymbolName(rival).iCompare(copy->getName()) == 0) return false;
  if (rule == KvDb::kDrcReplace) {
    kvdbReplaceExisting(rival, copy, pair, idMap);
  } else {
    kvdbUseExistingInstead(rival, pair, idMap);
    if (copy->isKindOf(KvDbBlockTableRecord::desc())) mapDuplicateBlockEntities(idMap, pair.key(), rival);
  }
  return false;
}

// Names a record of an xref, as in "Site|Walls". If a record with that name remains from another xref that was called
// "Site", a number is added.
static void mergeXrefTable(KvDbIdPair& pair, KvDbSymbolTable* table, KvDbIdMapping& idMap,
                           KvDbSymbolTableRecord* copy) {
  KvDbSymbolTableRecordImpl* impl = implOf<KvDbSymbolTableRecordImpl>(copy);
  const KvDbObjectId block = idMap.insertingXrefBlockId();
  if (copy->getName().isEmpty() && impl->needsName()) {
    kvdbWarn(eEmptyName, pair.key());
    const KvDbSymbolTablePtr own = KvDbSymbolTable::cast(pair.key()->ownerId().openObject());
    impl->setKeyName(kvdbNameForNameless(pair.key(), own)); // the next load finds the copy by this name
  }
  const KvString ownName = copy->getName(), blockName = KvDbSymUtil::getSymbolName(block);
  impl->setXrefBlockId(block, copy);
  const bool isRenamed = impl->mangleName(KvDb::kDcSymTableMerge, KvDb::kDrcXrefMangleName, ownName, 0, blockName);
  for (unsigned index = 0; isRenamed && kvdbIsOfOtherXref(table->getAt(copy->getName()), block); ++index)
    impl->setKeyName(blockName + L"|" + kvdbBoundName(KvString(), index, ownName));
  kvdbAddClonedRecord(pair, table, idMap, copy, impl->mergeRule(idMap));
}

static void makeOrdinary(KvDbSymbolTableRecordImpl* impl) {
  const KvString name = kvdbBoundName(impl->getName());
  impl->becomeOrdinary();
  if (impl->needsName()) impl->setKeyName(name);
}

// Copies with plain names are ordinary records, which outlive the xref. They also go back to an xref that was edited in
// place, where the records of its own xrefs keep belonging to these.
static bool staysDependent(KvDbIdMapping& idMap, const KvDbObjectId& xref) {
  if (idMap.duplicateRecordCloning() != KvDb::kDrcPlainName) return true;
  return pairSharedXref(idMap, xref) && idMap.destDb()->xrefBlockId().originalDatabase() == idMap.origDb();
}

KvDbObjectId KvDbSymbolTableRecordImpl::xrefBlockFor(const KvDbFiler* filer) const {
  const auto* cloning =
      filer->filerType() == KvDbFiler::kWblockCloneFiler ? dynamic_cast<const KvDbDeepCloneFiler*>(filer) : nullptr;
  const bool isNeeded = isDependentOnXref() && (!cloning || staysDependent(cloning->idMapping(), m_xrefBlockId));
  return isNeeded ? KvDbObjectId(m_xrefBlockId) : KvDbObjectId();
}

// Adds a copy of a record that an xref of the source drawing has brought there. If the destination has the same xref,
// the copy belongs to it, too, and its record with that name is used instead. Otherwise, the copy becomes an ordinary
// record, "Site$0$Walls", and the function returns false.
static bool addToSameXref(KvDbIdPair& pair, KvDbSymbolTable* table, KvDbIdMapping& idMap, KvDbSymbolTableRecord* copy) {
  KvDbSymbolTableRecordImpl* impl = implOf<KvDbSymbolTableRecordImpl>(copy);
  const KvDbObjectId original = KvDbSymbolTableRecordImpl::xRefBlockId(copy);
  const KvDbIdPair blocks = kvdbPairOf(idMap, original);
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(blocks.value().openObject());
  // Blocks of nested xrefs have been paired by their files.
  const bool isOfXref = !idMap.insertingXrefBlockId().isNull(), isPaired = blocks.isCloned() || isOfXref;
  if (!block.isNull() && block->isFromExternalReference() && (isPaired || isSameXref(idMap, original, block))) {
    const KvString former = KvDbSymUtil::getSymbolName(original) + L"|", name = copy->getName();
    if (name.left(former.getLength()).iCompare(former) == 0)
      impl->setKeyName(block->getName() + L"|" + name.mid(former.getLength()));
    impl->setDependence(blocks.value());
    impl->setXrefResolved(false);
    const bool isAdded = kvdbAddClonedRecord(pair, table, idMap, copy, KvDb::kDrcIgnore);
    if (isAdded && isOfXref && copy->isKindOf(KvDbLayerTableRecord::desc())) kvdbMarkLayerAsProvisional(copy);
    return true;
  }
  makeOrdinary(impl);
  return false;
}

void KvDbSymbolTableRecord::appendToOwner(KvDbIdPair& idPair, KvDbObject* owner, KvDbIdMapping& idMap) {
  KV_ASSERT(!idPair.isOwnerXlated());
  const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(owner);
  if (table.isNull()) return KvDbObject::appendToOwner(idPair, owner, idMap);
  Impl* impl = writing<Impl>(this);
  const KvDb::DuplicateRecordCloning rule = idMap.duplicateRecordCloning();
  const bool isOfXref = !idMap.insertingXrefBlockId().isNull();
  if (isDependent() && !Impl::xRefBlockId(this).isNull()) {
    if (idMap.origDb() != idMap.destDb()) {
      if (addToSameXref(idPair, table, idMap, this)) return;
    } else if (rule == KvDb::kDrcMangleName) {
      makeOrdinary(impl); // a second record beside that of the xref
    }
  }
  if (isOfXref && idMap.deepCloneContext() == KvDb::kDcSymTableMerge) return mergeXrefTable(idPair, table, idMap, this);
  const KvString ownName = getName(), prefix = KvDbSymUtil::getSymbolName(idMap.insertingXrefBlockId());
  if (rule == KvDb::kDrcPlainName) {
    impl->mangleName(idMap.deepCloneContext(), rule, ownName, 0, KvString());
    if (isDependent()) impl->becomeOrdinary();
  }
  if (rule != (isOfXref ? KvDb::kDrcXrefMangleName : KvDb::kDrcMangleName))
    return void(kvdbAddClonedRecord(idPair, table, idMap, this, rule));
  for (unsigned index = 0; idPair.isCloned(); ++index) {
    const KvString refused = getName();
    const bool isNew = impl->mangleName(idMap.deepCloneContext(), rule, ownName, index, prefix) && getName() != refused;
    const bool isRefused = implOf<KvDbSymbolTableImpl>(table)->needNameUnicity(this) && table->has(getName());
    if (isNew && isRefused) continue; // quicker than an exception: there may be hundreds of such copies
    if (kvdbAddClonedRecord(idPair, table, idMap, this, isNew ? rule : KvDb::kDrcIgnore)) return;
  }
}
