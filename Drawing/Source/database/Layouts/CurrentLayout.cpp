// Which layout is current, and switching to another one.
//
// A switch has two steps. The first one enters the layout: it sets TILEMODE and moves the active paper space, with its
// header variables, to another layout. It writes one undo record, whose replay enters the former layout in the same
// way. The second step activates the layout (LayoutActivation.cpp). It makes ordinary changes with their own undo
// records, and therefore is not part of the replay.
#include "CurrentLayout.h"

#include "Blocks/DbBlockTableImpl.h"
#include "Blocks/DbDrawingSpaces.h"
#include "DbDictionary.h"
#include "DbLayoutImpl.h"
#include "DbLayoutManagerImpl.h"
#include "DbViewport.h"
#include "Undo/AllOrNothing.h"
#include "Variables/SysVarValidator.h"
#include "Variables/VariableChange.h"

// --- the current layout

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
  const KvDbObjectId overall = sheet.isNull() ? KvDbObjectId() : sheet->overallVportId();
  return overall.isErased() ? KvDbObjectId() : overall;
}

KvDbObjectId KvDbDatabase::currentSpaceId() const {
  if (getTILEMODE()) return getModelSpaceId();
  const KvDbObjectId active = activeViewportId();
  return active.isErased() || active == paperSpaceVportId() ? getPaperSpaceId() : getModelSpaceId();
}

// --- entering a layout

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

// Calls no reactors, so that none sees one layout with the header variables of another.
void movePaperSpace(KvDbDatabase* database, const KvDbLayout* sheet) {
  const KvDbObjectId block = sheet->getBlockTableRecordId();
  kvdbSetPaperSpaceBlock(KvDbBlockTablePtr(database->getBlockTableId().safeOpenObject(KvDb::kForWrite)), block);
  const KvLayoutValues& values = *reading<KvDbLayoutImpl>(sheet);
  KvHeaderVariables& variables = KvDbDrawingSettings::of(database);
#define KV_LAYOUT_VARIABLE(N, field) variables.setP##N(values.field);
#include "LayoutVariables.def"
  variables.setPSLTSCALE(values.m_psLtScale);
  // Later changes need new undo images. The existing ones are restored only after this record has been undone.
  KvDbTransactImpl::getImpl(database)->forgetSavedImages();
  KvDbDrawingSpaces::of(database).updateEntLastCache(block);
}

// Makes `layout` current, and gives the active paper space to `sheet`. Both are the same unless `layout` is that of
// model space.
void enterLayout(KvDbDatabase* database, const KvDbLayout* layout, const KvDbLayout* sheet) {
  const bool isModel = reading<KvDbLayoutImpl>(layout)->holdsModelSpace();
  const auto movesPaperSpace = [&] { return !reading<KvDbLayoutImpl>(sheet)->holdsPaperSpace(); };
  std::vector<KvVariable> changing;
  if (movesPaperSpace()) changing = differingPaperVariables(database, *reading<KvDbLayoutImpl>(sheet));
  if (isModel != database->getTILEMODE()) kvdbAnnounceWillChange(database, KV_ANNOUNCED(TILEMODE));
  for (const KvVariable& variable : changing) kvdbAnnounceWillChange(database, variable);

  if (const KvPartialRecord undo = kvdbBeginUndoRecord(database, kUndoCurrentLayout)) {
    undo->wrSoftPointerId(database->currentLayoutId());
    undo->wrSoftPointerId(isModel || movesPaperSpace() ? database->getPaperSpaceId() : KvDbObjectId());
  }
  if (movesPaperSpace()) movePaperSpace(database, sheet);
  if (isModel != database->getTILEMODE()) {
    KvDbDrawingSettings::of(database).setTILEMODE(isModel);
    implOf<KvDbLayoutImpl>(layout)->m_isTileModeNotificationPending = true;
  }
  for (const KvVariable& variable : changing) kvdbAnnounceChanged(database, variable);
}

void notifyLayoutToBeDeactivated(KvDbDatabase* database) {
  if (const KvDbLayoutPtr left = KvDbLayout::cast(database->currentLayoutId().openObject()); !left.isNull())
    KvDbTransactImpl::getImpl(database)->notifyOfChange(
        [database, name = left->getLayoutName(), id = left->objectId()] {
          KvDbLayoutManagerImpl::fire(database, &KvDbLayoutManagerReactor::layoutToBeDeactivated, name, id);
        });
}

} // namespace

// Reactors are notified about the new value of TILEMODE when the layout is closed, after all other changes of a switch.
void KvDbLayout::subClose() {
  KvDbPlotSettings::subClose();
  Impl* impl = implOf<Impl>(this);
  if (!impl->m_isTileModeNotificationPending) return;
  impl->m_isTileModeNotificationPending = false;
  kvdbAnnounceChanged(database(), KV_ANNOUNCED(TILEMODE));
}
#undef KV_ANNOUNCED

void kvdbReplayCurrentLayout(KvDbDatabase* database, int, KvDbDwgFiler* filer) {
  const KvDbObjectId id = filer->rdSoftPointerId(), paperSpace = filer->rdSoftPointerId();
  const KvDbLayoutPtr layout = id.safeOpenObject(KvDb::kForRead, true);
  if (id != database->currentLayoutId()) notifyLayoutToBeDeactivated(database);
  enterLayout(database, layout, openLayoutOfBlock(paperSpace.isNull() ? database->getPaperSpaceId() : paperSpace));
}

// --- records around a switch, by which undo and redo notify reactors when the switch is complete

static void writeSwitchMark(KvDbDatabase* database, int code, const KvDbObjectId& from, const KvDbObjectId& to) {
  if (const KvPartialRecord undo = kvdbBeginUndoRecord(database, code)) {
    undo->wrSoftPointerId(from);
    undo->wrSoftPointerId(to);
  }
}

void kvdbNotifyLayoutSwitched(KvDbDatabase* database, const KvDbObjectId& id) {
  const KvString name = KvDbLayoutPtr(id.safeOpenObject(KvDb::kForRead, true))->getLayoutName();
  KvDbTransactImpl::getImpl(database)->notifyOfChange(
      [=] { KvDbLayoutManagerImpl::fire(database, &KvDbLayoutManagerReactor::layoutSwitched, name, id); });
}

void kvdbReplayLayoutSwitchMark(KvDbDatabase* database, int code, KvDbDwgFiler* filer) {
  const KvDbObjectId from = filer->rdSoftPointerId(), to = filer->rdSoftPointerId();
  writeSwitchMark(database, code == kUndoSwitchBegins ? kUndoSwitchEnds : kUndoSwitchBegins, to, from);
  if (code == kUndoSwitchBegins) kvdbNotifyLayoutSwitched(database, from);
}

// --- switching

namespace {

void setPaperVariables(KvDbDatabase* database, const KvLayoutValues& values) {
#define KV_LAYOUT_VARIABLE(N, field) database->setP##N(kvdbFiniteOr0(values.field));
#include "LayoutVariables.def"
  database->setPSLTSCALE(values.m_psLtScale);
}

// In a file, the active paper-space layout may differ from the header variables. The variables are then set to the
// values of the layout, but PSLTSCALE keeps its value if a paper-space layout is current. Undo does not restore the old
// values, which the layout would take over.
void reconcileWithVariables(KvDbDatabase* database, KvDbLayout* sheet) {
  KvLayoutValues own = *reading<KvDbLayoutImpl>(sheet);
  if (differingPaperVariables(database, own).empty()) return;
  if (!database->getTILEMODE()) own.m_psLtScale = database->getPSLTSCALE();
  const KvDbLayoutPtr writable = sheet->objectId().safeOpenObject(KvDb::kForWrite, true);
  writing<KvDbLayoutImpl>(writable)->m_psLtScale = own.m_psLtScale;
  const KvDbDerivedWrite derived(database);
  setPaperVariables(database, own);
}

KvDbLayoutPtr openLayoutToEnter(const KvDbDatabase* database, const KvDbObjectId& id) {
  if (!id.isNull() && id.database() != database) throw KvError(eDifferentDatabase);
  const KvDbLayoutPtr layout = id.safeOpenObject();
  if (kvdbGetBlockLayoutId(layout->getBlockTableRecordId()) != id) throw KvError(eInvalidInput);
  return layout;
}

// Enters `layout` and activates `activated`. Switches back if this fails.
void switchLayout(KvDbDatabase* database, const KvDbLayout* layout, KvDbLayout* activated) {
  const KvDbLayoutPtr formerSheet = openLayoutOfBlock(database->getPaperSpaceId());
  reconcileWithVariables(database, formerSheet);
  kvdbAllOrNothing(database, [&] {
    writeSwitchMark(database, kUndoSwitchBegins, database->currentLayoutId(), layout->objectId());
    enterLayout(database, layout, activated->modelType() ? formerSheet.get() : activated);
    KvDbLayoutImpl::activated(activated);
  });
}

void switchBetweenMarks(KvDbDatabase* database, const KvDbObjectId& id, const KvDbObjectId& activatedId) {
  openLayoutToEnter(database, activatedId); // throws before any reactor is notified
  const KvDbObjectId from = database->currentLayoutId();
  if (id != from) notifyLayoutToBeDeactivated(database);
  switchLayout(database, openLayoutToEnter(database, id), openLayoutToEnter(database, activatedId));
  writeSwitchMark(database, kUndoSwitchEnds, from, id);
}

} // namespace

void kvdbTakeSheetSizeFromLayout(KvDbDatabase* database) {
  const KvLayoutValues values = *reading<KvDbLayoutImpl>(openLayoutOfBlock(database->getPaperSpaceId()));
  KvHeaderVariables& variables = KvDbDrawingSettings::of(database);
  variables.setPLIMMIN(values.m_limMin);
  variables.setPLIMMAX(values.m_limMax);
  variables.setPEXTMIN(values.m_extMin);
  variables.setPEXTMAX(values.m_extMax);
}

void kvdbTakeVariablesFromLayout(KvDbDatabase* database) {
  const KvLayoutValues values = *reading<KvDbLayoutImpl>(openLayoutOfBlock(database->getPaperSpaceId()));
  setPaperVariables(database, values);
}

void kvdbMovePaperSpaceTo(KvDbDatabase* database, const KvDbObjectId& sheet) {
  switchBetweenMarks(database, database->getTILEMODE() ? database->currentLayoutId() : sheet, sheet);
}

void KvDbDatabase::setCurrentLayout(const KvDbObjectId& layout) {
  constexpr int kViewingTrace = 2;
  if (getTRACEMODE() == kViewingTrace || layout == currentLayoutId()) return;
  const KvDbDatabasePtr kept(this);
  const KvDbObjectId id = layout; // reactors may change the variable that `layout` refers to
  switchBetweenMarks(this, id, id);
  kvdbNotifyLayoutSwitched(this, id);
}

void KvDbDatabase::setCurrentLayout(const KvString& name) {
  const KvDbObjectId id = findLayoutNamed(name);
  if (id.isNull()) throw KvError(eLayoutNotFound, name);
  setCurrentLayout(id);
}

void KvDbDatabase::setTILEMODE(bool value) {
  if (value != getTILEMODE()) setCurrentLayout(kvdbGetBlockLayoutId(value ? getModelSpaceId() : getPaperSpaceId()));
}
