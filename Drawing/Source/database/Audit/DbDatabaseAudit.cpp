// The audit of a whole drawing, and of the data of the database itself.
#include "Database/DbDatabaseImpl.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbDictionary.h"
#include "DbEntitiesModule.h"
#include "DbNames.h"
#include "DbObjectName.h"
#include "Host/HostReports.h"
#include "Layouts/DbLayoutImpl.h"
#include "SysVarAuditor.h"
#include "Undo/AllOrNothing.h"
#include "Undo/DatabaseRecords.h"
#include "Visuals/DefaultMaterials.h"
#include "XRef/DbDrawingXrefs.h"
#include <algorithm>

// --- the whole drawing

namespace {

// Dictionaries and materials are remembered once they have been found by name. An application may have removed them
// from their dictionaries since then, as repairs do, and an audit that breaks off brings the former ones back.
class FreshLookUps {
public:
  explicit FreshLookUps(KvDbDatabase* database) : m_pDatabase(database) { forget(); }
  ~FreshLookUps() { forget(); }
  FreshLookUps(const FreshLookUps&) = delete;
  FreshLookUps& operator=(const FreshLookUps&) = delete;

private:
  void forget() const {
    KvDbDrawingDictionaries::of(m_pDatabase).forgetStandardDictionaries();
    KvDbDefaultMaterials::of(m_pDatabase).forget();
  }
  KvDbDatabase* m_pDatabase;
};

} // namespace

void KvDbDatabase::audit(KvDbAuditInfo* auditInfo) { auditDatabase(auditInfo); }

void KvDbDatabase::auditDatabase(KvDbAuditInfo* auditInfo) {
  if (!auditInfo) throw KvError(eNullObject);
  // Holds a reference until the end, so that the drawing outlives the two guards below, whose
  // destructors run before this one.
  const KvDbDatabasePtr kept(this);
  closeInput();
  const KvDbDrawingXrefs::OwnNames ownNames(this);
  const FreshLookUps fresh(this);
  const auto work = [&] { kvdbEntitiesModule().auditDatabase(this, auditInfo); };
  // Without repairs the work runs directly. With repairs it is undone as a whole if it breaks off,
  // and with undo recording it also becomes one step. `change` leaves its scope before `fresh` is
  // destroyed, so that what was looked up before a rollback is forgotten after it.
  if (!auditInfo->fixErrors()) {
    work();
  } else if (m_pDatabaseImpl->isUndoRecordingDisabled()) {
    kvdbAllOrNothing(this, work);
  } else { // the repairs become a step of the undo history, even if that is empty
    KvDbAtomicChange change(this);
    change.attempt(work);
    change.end();
  }
  KvDbBaseHostAppServices& host = kvdbHostOf(this);
  auditInfo->reportInfo(host.formatMessage(msgObjectsAudited, auditInfo->numEntities()));
  auditInfo->reportInfo(host.formatMessage(msgErrorsFoundAndFixed, auditInfo->numErrors(), auditInfo->numFixes()));
}

// --- the data of the database itself

namespace {

// The current plot style, the UCS references and DIMLFAC.
void auditSpecialVariables(KvDbDatabase* database, KvDbDrawingSettings& settings, KvDbAuditInfo* auditInfo) {
  const KvVariableReports reports(auditInfo, database);
  // The id counts only while the type is kPlotStyleById; with another type it is not looked at.
  // The repair changes type and id together and counts as one.
  if (settings.getCEPSNTYPE() == KvDb::kPlotStyleById &&
      !kvdbIsEntryOf(database->getPlotStyleNameDictionaryId(false), settings.getCEPSNID()))
    reports.report(L"PlotStyleNameId", reports.text(msgIsInvalid), byLayerNameStr, [&] {
      database->setCEPSNTYPE(KvDb::kPlotStyleByLayer);
      database->setCEPSNID(KvDbObjectId());
    });
  // `name` appears in the report, while `stored` is the name the value is written under. Null is
  // valid for these references and is also the replacement, so a broken reference becomes none.
  const auto auditUcs = [&](const KvChar* name, const KvChar* stored, const KvDbObjectId& id) {
    KvSysVarAuditor<KvDbObjectId>(reports, name, id, KvDbObjectId(), [&](const KvDbObjectId& valid) {
      kvdbSetPlainValue(database, stored, valid);
    }).validateUcs();
  };
  auditUcs(L"CurUcsOrthoRefId", L"UCSORTHOREF", settings.curUcsOrthoRefId());
  auditUcs(L"CurPUcsOrthoRefId", L"PUCSORTHOREF", settings.curPUcsOrthoRefId());
  settings.auditDimInfo(auditInfo, database, nullptr);
  // The sign does not matter here: -2 passes, while 0 or 1e-8 is replaced by the default for the
  // measurement system of the drawing.
  if (std::abs(settings.dimlfac()) <= 1e-7) {
    const double standard = KvDimensionInfo::defValDimlfac(database->getMEASUREMENT());
    reports.report(L"Dimlfac", reports.text(msgMustBePositive), reports.text(msgSetToReal, standard),
                   [&] { database->setDimlfac(standard); });
  }
}

// Reports an entry of a dictionary in the named-object dictionary.
class EntryReports {
public:
  EntryReports(KvDbAuditInfo* auditInfo, KvDbDatabase* database, const KvString& dictionary)
      : m_pInfo(auditInfo), m_pDatabase(database), m_host(kvdbHostOf(database)),
        m_dictionary(m_host.formatMessage(msgDictionary, dictionary)) {}
  template<class... Args> KvString text(KvMessage message, const Args&... args) const {
    return m_host.formatMessage(message, args...);
  }
  // Counts the error before the repair, and a fix only after the steps have succeeded, so a
  // refused repair leaves more errors than fixes. The text of the repair is reported even if
  // nothing is to be repaired.
  void report(const KvString& entry, KvMessage repair, const KvObjectAudit::Steps& steps) const {
    m_pInfo->errorsFound(1);
    m_pInfo->reportError(m_dictionary, entry, text(msgIsInvalid), text(repair));
    if (m_pInfo->fixErrors() && kvdbTryRepair(m_pDatabase, steps)) m_pInfo->errorsFixed(1);
  }

private:
  KvDbAuditInfo* m_pInfo;
  KvDbDatabase* m_pDatabase;
  // Must stay declared before `m_dictionary`, whose initializer uses it: members are initialized
  // in the order of their declarations.
  KvDbBaseHostAppServices& m_host;
  KvString m_dictionary;
};

// A layout and its block must refer to each other. What refuses to be opened is passed over.
void auditLayout(const EntryReports& reports, const KvDbObjectId& dictionaryId, const KvDbObjectId& id,
                 KvDbBlocksOfLayouts& blocks) {
  const auto remove = [&] { KvDbDictionaryPtr(dictionaryId.safeOpenObject(KvDb::kForWrite))->remove(id); };
  const KvString name = kvDbGetObjectIdName(id);
  if (!kvdbRefersTo(id, KvDbLayout::desc()))
    return reports.report(reports.text(msgNotALayout, name), msgRemoved, remove);
  const KvDbLayoutPtr layout = KvDbLayout::cast(id.openObject());
  if (layout.isNull()) return;
  const KvDbObjectId blockId = layout->getBlockTableRecordId();
  const bool hasBlock = kvdbRefersTo(blockId, KvDbBlockTableRecord::desc());
  const KvDbBlockTableRecordPtr block = hasBlock ? KvDbBlockTableRecord::cast(blockId.openObject()) : nullptr;
  // A block that exists but cannot be opened is passed over, like one that refers back to this
  // layout. Example: layouts A and B both name block 1, and block 1 names A. A leaves here, B goes
  // on.
  if (hasBlock && (block.isNull() || block->getLayoutId() == id)) return;
  const KvString value = hasBlock ? reports.text(msgLayoutBlockNotLinked, name, kvDbGetObjectIdName(blockId))
                                  : reports.text(msgLayoutWithoutBlock, name);
  // Prefers the smallest change: if the block named by the layout suits it, only the link back is
  // set. Otherwise another block is looked for, and a layout for which none is found is removed
  // from the dictionary.
  if (kvdbIsBlockFor(blockId, id, KvDbDictionaryPtr(dictionaryId.safeOpenObject())))
    return reports.report(value, msgCorrected,
                          [&] { KvDbBlockTableRecordPtr(blockId.safeOpenObject(KvDb::kForWrite))->setLayoutId(id); });
  const KvDbObjectId own = blocks.find(layout);
  if (own.isNull()) return reports.report(value, msgRemoved, remove);
  reports.report(value, msgCorrected,
                 [&] { KvDbLayoutPtr(id.safeOpenObject(KvDb::kForWrite))->setBlockTableRecordId(own); });
}

// Otherwise, nobody could see the entities in the block of such a layout.
void restoreUnlistedLayouts(const EntryReports& reports, KvDbDatabase* database, const KvDbDictionary* layouts) {
  const KvDbBlockTablePtr blocks = KvDbBlockTable::cast(database->getBlockTableId().openObject());
  if (blocks.isNull()) return;
  for (const KvDbObjectId& blockId : blocks->ids()) {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(blockId.openObject());
    const KvDbObjectId id = block.isNull() ? KvDbObjectId() : block->getLayoutId();
    // Blocks without a layout are left to the caller. If there is no dictionary, each layout that
    // a block refers to counts as unlisted.
    if (!kvdbRefersTo(id, KvDbLayout::desc()) || (layouts && layouts->has(id))) continue;
    reports.report(reports.text(msgRecordMissing, kvDbGetObjectIdName(id)), msgRestored, [&] {
      const KvDbLayoutPtr layout = id.safeOpenObject(KvDb::kForWrite);
      // The layout is linked to this block before it is listed, so that both directions agree
      // afterwards.
      layout->setBlockTableRecordId(blockId);
      kvdbAddLayoutToDictionary(
          layout, KvDbDictionaryPtr(database->getLayoutDictionaryId(true).safeOpenObject(KvDb::kForWrite)));
    });
  }
}

// Works in three passes whose order matters: listed layouts are linked or removed, unlisted ones
// are restored through their blocks, and only then do model and paper space get new layouts if
// they still lack one. Creating these first could give a space a second layout.
void auditLayouts(KvDbDatabase* database, KvDbAuditInfo* auditInfo) {
  const EntryReports reports(auditInfo, database, ACAD_LAYOUT);
  const KvDbObjectId dictionaryId = database->getLayoutDictionaryId(false);
  const KvDbDictionaryPtr layouts = KvDbDictionary::cast(dictionaryId.openObject());
  // A null id also counts as erased, so a drawing without this dictionary goes on, and its layouts
  // can be restored into a new one.
  if (layouts.isNull() && !dictionaryId.isErased()) return; // it refuses to be opened
  // The ids are copied because auditLayout() may remove entries, which would disturb a running
  // iterator.
  std::vector<KvDbObjectId> ids;
  if (!layouts.isNull())
    for (const KvDbDictionaryIteratorPtr it = layouts->newIterator(KvRx::kDictSorted); !it->done(); it->next())
      ids.push_back(it->objectId());
  KvDbBlocksOfLayouts blocks;
  for (const KvDbObjectId& id : ids) auditLayout(reports, dictionaryId, id, blocks);

  restoreUnlistedLayouts(reports, database, layouts);

  // Answers no when in doubt: a space that cannot be opened, or a listed layout that cannot, may
  // already have its link. Without repairs, a listed layout that names the space still counts, so
  // a one-sided link reported by auditLayout() is not reported again as a missing layout.
  const auto lacksLayout = [&](const KvDbObjectId& space) {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(space.openObject());
    if (block.isNull() || kvdbRefersTo(block->getLayoutId(), KvDbLayout::desc())) return false;
    return std::ranges::none_of(ids, [&](const KvDbObjectId& id) { // looking does not link them
      const KvDbLayoutPtr layout = KvDbLayout::cast(id.openObject());
      return layout.isNull() ? kvdbRefersTo(id, KvDbLayout::desc()) : layout->getBlockTableRecordId() == space;
    });
  };
  if (const KvDbObjectId model = database->getModelSpaceId(); lacksLayout(model))
    reports.report(reports.text(msgRecordMissing, KvString(modelSpaceStr)), msgCreated,
                   [&] { kvdbCreateModelLayout(database, model); });
  if (const KvDbObjectId paper = database->getPaperSpaceId(); lacksLayout(paper))
    reports.report(reports.text(msgRecordMissing, KvString(paperSpaceStr)), msgCreated,
                   [&] { kvdbCreatePaperLayout(database, paper, database->countLayouts()); });
}

void auditVariableDictionary(KvDbDatabase* database, KvDbAuditInfo* auditInfo) {
  constexpr KvChar kKey[] = L"AcDbVariableDictionary";
  const KvDbDictionaryPtr root = KvDbDictionary::cast(database->getNamedObjectsDictionaryId().openObject());
  // If the root refuses to be opened, the id stays null, which counts as erased and ends the check
  // below.
  const KvDbObjectId entry = root.isNull() ? KvDbObjectId() : root->getAt(kKey);
  if (entry.isErased() || kvdbRefersTo(entry, KvDbDictionary::desc())) return;
  const EntryReports reports(auditInfo, database, kKey);
  const KvString name = entry.objectClass()->name() + kvDbGetObjectIdName(entry);
  reports.report(reports.text(msgOfWrongClass, name), msgRemoved,
                 [&] { KvDbDictionaryPtr(root->objectId().safeOpenObject(KvDb::kForWrite))->remove(kKey); });
}

} // namespace

void KvDbDatabaseImpl::audit(KvDbAuditInfo* auditInfo) {
  // Each step has its own guard, so a refusal in one does not keep the others from running. The
  // default objects come before the variables, whose repairs look up standard objects such as
  // layer 0.
  kvdbPassOverRefusals([&] { auditDefaultObjects(auditInfo, true); });
  kvdbPassOverRefusals([&] { auditHeaderVariables(auditInfo); });
  kvdbPassOverRefusals([&] { auditSpecialVariables(database(), *this, auditInfo); });
  kvdbPassOverRefusals([&] { auditLayouts(database(), auditInfo); });
  kvdbPassOverRefusals([&] { auditVariableDictionary(database(), auditInfo); });
}
