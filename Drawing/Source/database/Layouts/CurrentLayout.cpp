// Which layout is current, and the way from one to another.
//
// A switch has two halves. Entering moves paper space with its variables and sets TILEMODE; it has one record, whose
// replay enters the former layout in the same way. Activating (LayoutActivation.cpp) makes ordinary changes with
// records of their own, and so is no part of a replay.
#include "CurrentLayout.h"

#include "Blocks/DbBlockTableImpl.h"
#include "Blocks/DbDrawingSpaces.h"
#include "DbDictionary.h"
#include "DbLayoutImpl.h"
#include "DbLayoutManagerImpl.h"
#include "DbViewport.h"
#include "Undo/DbTransactImpl.h"
#include "Variables/VariableChange.h"

// --- where the user works

KvDbObjectId KvDbDatabase::currentLayoutId() const { return kvdbGetBlockLayoutId(getActiveLayoutBTRId()); }

KvDbObjectId KvDbDatabase::getActiveLayoutBTRId() const {
  return getTILEMODE() ? getModelSpaceId() : getPaperSpaceId();
}

static KvDbLayoutPtr openLayoutOfBlock(const KvDbObjectId& block) {
  return kvdbGetBlockLayoutId(block).safeOpenObject(KvDb::kForRead, true);
}

KvDbObjectId KvDbDatabase::paperSpaceVportId() const {
  const KvDbBlockTableRecordPtr block = getPaperSpaceId().openObject();
  const KvDbLayoutPtr sheet = block.isNull() ? nullptr : KvDbLayout::cast(block->getLayoutId().openObject());
  return sheet.isNull() ? KvDbObjectId() : sheet->overallVportId();
}

KvDbObjectId KvDbDatabase::currentSpaceId() const {
  if (getTILEMODE()) return getModelSpaceId();
  const KvDbObjectId active = activeViewportId();
  return active.isNull() || active == paperSpaceVportId() ? getPaperSpaceId() : getModelSpaceId();
}

// --- entering

namespace {

#define KV_ANNOUNCED(N)                                                                                                \
  KvVariable {                                                                                                         \
    L"" #N, 0, &KvDbDatabaseReactor::headerSysVar_##N##_WillChange, &KvDbDatabaseReactor::headerSysVar_##N##_Changed   \
  }

std::vector<KvVariable> differingPaperVariables(const KvDbDatabase* database, const KvLayoutValues& values) {
  std::vector<KvVariable> differing;
#define KV_LAYOUT_VARIABLE(N, field)                                                                                   \
  if (!(database->getP##N() == values.field)) differing.push_back(KV_ANNOUNCED(P##N));
#include "LayoutVariables.def"
  if (database->getPSLTSCALE() != values.m_psLtScale) differing.push_back(KV_ANNOUNCED(PSLTSCALE));
  return differing;
}

// No reactor runs in here, so none sees one sheet with the variables of the other.
void movePaperSpace(KvDbDatabase* database, const KvDbLayout* sheet) {
  const KvDbLayoutPtr former = openLayoutOfBlock(database->getPaperSpaceId());
  const KvDbObjectId block = sheet->getBlockTableRecordId();
  kvdbSetPaperSpaceBlock(KvDbBlockTablePtr(database->getBlockTableId().safeOpenObject(KvDb::kForWrite)), block);
  // in an abort the updater has not been told yet
  static_cast<KvLayoutValues&>(*KvDbLayoutImpl::changeSilently(former)) = KvLayoutValues::ofPaperSpace(database);
  const KvLayoutValues& values = *reading<KvDbLayoutImpl>(sheet);
  KvHeaderVariables& variables = KvDbDrawingSettings::of(database);
#define KV_LAYOUT_VARIABLE(N, field) variables.setP##N(values.field);
#include "LayoutVariables.def"
  variables.setPSLTSCALE(values.m_psLtScale);
  // An image from before must not stand for changes that come after: it would be replayed behind this record.
  KvDbTransactImpl::getImpl(database)->forgetSavedImages();
  KvDbDrawingSpaces::of(database).updateEntLastCache(block);
}

// Makes the layout current, and gives paper space to the sheet: which is the layout itself unless that is the model's.
void enterLayout(KvDbDatabase* database, const KvDbLayout* layout, const KvDbLayout* sheet) {
  const bool isModel = reading<KvDbLayoutImpl>(layout)->holdsModelSpace();
  const auto movesPaperSpace = [&] { return !reading<KvDbLayoutImpl>(sheet)->holdsPaperSpace(); };
  std::vector<KvVariable> changing;
  if (movesPaperSpace()) changing = differingPaperVariables(database, *reading<KvDbLayoutImpl>(sheet));
  if (isModel != database->getTILEMODE()) announceWillChange(database, KV_ANNOUNCED(TILEMODE));
  for (const KvVariable& variable : changing) announceWillChange(database, variable);

  if (KvDbDwgFiler* undo = kvdbBeginUndoRecord(database, kUndoCurrentLayout)) {
    undo->wrSoftPointerId(database->currentLayoutId());
    undo->wrSoftPointerId(isModel || movesPaperSpace() ? database->getPaperSpaceId() : KvDbObjectId());
  }
  if (movesPaperSpace()) movePaperSpace(database, sheet);
  if (isModel != database->getTILEMODE()) {
    KvDbDrawingSettings::of(database).setTILEMODE(isModel);
    implOf<KvDbLayoutImpl>(layout)->m_owesTileModeNotice = true;
  }
  for (const KvVariable& variable : changing) announceChanged(database, variable);
}

void tellOfLeaving(KvDbDatabase* database) {
  if (const KvDbLayoutPtr left = KvDbLayout::cast(database->currentLayoutId().openObject()); !left.isNull())
    KvDbTransactImpl::getImpl(database)->tellOfChange([database, name = left->getLayoutName(), id = left->objectId()] {
      KvDbLayoutManagerImpl::fire(database, &KvDbLayoutManagerReactor::layoutToBeDeactivated, name, id);
    });
}

} // namespace

// The news of TILEMODE waits until all is done that belongs to the switch.
void KvDbLayout::subClose() {
  KvDbPlotSettings::subClose();
  Impl* impl = implOf<Impl>(this);
  if (!impl->m_owesTileModeNotice) return;
  impl->m_owesTileModeNotice = false;
  announceChanged(database(), KV_ANNOUNCED(TILEMODE));
}
#undef KV_ANNOUNCED

void kvdbReplayCurrentLayout(KvDbDatabase* database, int, KvDbDwgFiler* filer) {
  const KvDbObjectId id = filer->rdSoftPointerId(), paperSpace = filer->rdSoftPointerId();
  const KvDbLayoutPtr layout = id.safeOpenObject(KvDb::kForRead, true);
  if (id != database->currentLayoutId()) tellOfLeaving(database);
  enterLayout(database, layout, openLayoutOfBlock(paperSpace.isNull() ? database->getPaperSpaceId() : paperSpace));
}

// --- the marks around a switch, by which undo and redo announce it when it is complete

static void writeSwitchMark(KvDbDatabase* database, int code, const KvDbObjectId& from, const KvDbObjectId& to) {
  if (KvDbDwgFiler* undo = kvdbBeginUndoRecord(database, code)) {
    undo->wrSoftPointerId(from);
    undo->wrSoftPointerId(to);
  }
}

void kvdbTellLayoutSwitched(KvDbDatabase* database, const KvDbObjectId& id) {
  const KvString name = KvDbLayoutPtr(id.safeOpenObject(KvDb::kForRead, true))->getLayoutName();
  KvDbTransactImpl::getImpl(database)->tellOfChange(
      [=] { KvDbLayoutManagerImpl::fire(database, &KvDbLayoutManagerReactor::layoutSwitched, name, id); });
}

void kvdbReplayLayoutSwitchMark(KvDbDatabase* database, int code, KvDbDwgFiler* filer) {
  const KvDbObjectId from = filer->rdSoftPointerId(), to = filer->rdSoftPointerId();
  writeSwitchMark(database, code == kUndoSwitchBegins ? kUndoSwitchEnds : kUndoSwitchBegins, to, from);
  if (code == kUndoSwitchBegins) kvdbTellLayoutSwitched(database, from);
}

// --- switching

namespace {

// A file may bring a sheet that differs from the variables. It keeps its own values, but for the PSLTSCALE in use.
void reconcileWithVariables(KvDbDatabase* database, KvDbLayout* sheet) {
  KvLayoutValues own = *reading<KvDbLayoutImpl>(sheet);
  if (differingPaperVariables(database, own).empty()) return;
  if (!database->getTILEMODE()) own.m_psLtScale = database->getPSLTSCALE();
  const KvDbObjectPtr writable = sheet->objectId().safeOpenObject(KvDb::kForWrite, true);
  writing<KvDbLayoutImpl>(writable)->m_psLtScale = own.m_psLtScale;
#define KV_LAYOUT_VARIABLE(N, field) database->setP##N(own.field);
#include "LayoutVariables.def"
  database->setPSLTSCALE(own.m_psLtScale);
}

KvDbLayoutPtr openLayoutToEnter(const KvDbDatabase* database, const KvDbObjectId& id) {
  if (!id.isNull() && id.database() != database) throw KvError(eDifferentDatabase);
  const KvDbLayoutPtr layout = id.safeOpenObject();
  if (kvdbGetBlockLayoutId(layout->getBlockTableRecordId()) != id) throw KvError(eInvalidInput);
  return layout;
}

// The second layout is the one to activate.
void switchLayout(KvDbDatabase* database, const KvDbLayout* layout, KvDbLayout* activated) {
  const KvDbLayoutPtr former = openLayoutOfBlock(database->getActiveLayoutBTRId());
  const KvDbLayoutPtr formerSheet = openLayoutOfBlock(database->getPaperSpaceId());
  reconcileWithVariables(database, formerSheet);
  try {
    enterLayout(database, layout, activated->modelType() ? formerSheet.get() : activated);
    KvDbLayoutImpl::activated(activated);
  } catch (...) {
    KvDbDatabaseState* state = KvDbDatabaseState::getImpl(database);
    const KvDbDatabaseState::WayBack wayBack(state); // the first failure is the one to report
    if (database->currentLayoutId() != former->objectId() || !implOf<KvDbLayoutImpl>(formerSheet)->holdsPaperSpace())
      KvDbDatabaseState::callHost(state, [&] {
        enterLayout(database, former, formerSheet);
        KvDbLayoutImpl::activated(former);
      });
    throw;
  }
}

void switchBetweenMarks(KvDbDatabase* database, const KvDbObjectId& id, const KvDbObjectId& activatedId) {
  openLayoutToEnter(database, activatedId); // refused before anybody hears of it
  const KvDbObjectId from = database->currentLayoutId();
  writeSwitchMark(database, kUndoSwitchBegins, from, id);
  if (id != from) tellOfLeaving(database);
  switchLayout(database, openLayoutToEnter(database, id), openLayoutToEnter(database, activatedId));
  writeSwitchMark(database, kUndoSwitchEnds, from, id);
}

} // namespace

void kvdbGivePaperSpaceTo(KvDbDatabase* database, const KvDbObjectId& sheet) {
  switchBetweenMarks(database, database->getTILEMODE() ? database->currentLayoutId() : sheet, sheet);
}

void KvDbDatabase::setCurrentLayout(const KvDbObjectId& layout) {
  constexpr int kViewingTrace = 2;
  if (getTRACEMODE() == kViewingTrace || layout == currentLayoutId()) return;
  const KvDbDatabasePtr kept(this);
  const KvDbObjectId id = layout; // reactors may change what the caller has named
  switchBetweenMarks(this, id, id);
  kvdbTellLayoutSwitched(this, id);
}

void KvDbDatabase::setCurrentLayout(const KvString& name) {
  const KvDbObjectId id = findLayoutNamed(name);
  if (id.isNull()) throw KvError(eLayoutNotFound);
  setCurrentLayout(id);
}

void KvDbDatabase::setTILEMODE(bool value) {
  if (value != getTILEMODE()) setCurrentLayout(kvdbGetBlockLayoutId(value ? getModelSpaceId() : getPaperSpaceId()));
}
