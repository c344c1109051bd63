// Finding, creating, renaming and deleting the layouts of a drawing.
#include "Blocks/DbDrawingSpaces.h"
#include "CurrentLayout.h"
#include "DbBlockTableRecord.h"
#include "DbDictionary.h"
#include "DbHostAppServices.h"
#include "DbLayoutImpl.h"
#include "DbLayoutManagerImpl.h"
#include "DbNames.h"
#include "Dictionaries/DbDictionaryImpl.h"
#include "Plot/DbPlotSettingsValidatorImpl.h"
#include "DbRoot/KvErrorWithId.h"
#include "Host/HostReports.h"
#include "KvMessages.h"
#include "Undo/AllOrNothing.h"
#include "Undo/DatabaseRecords.h"
#include "Undo/DbTransactImpl.h"
#include "Viewports/DbViewportImpl.h"
#include <algorithm>

using Listener = KvDbLayoutManagerReactor;
using Notices = KvDbLayoutManagerImpl;

// Callers use the result without a null check, because safeOpenObject throws if the dictionary
// cannot be opened.
static KvDbDictionaryPtr openLayouts(const KvDbDatabase* database, KvDb::OpenMode mode = KvDb::kForRead) {
  return database->getLayoutDictionaryId(true).safeOpenObject(mode);
}

// --- finding

KvDbObjectId KvDbDatabase::findLayoutNamed(const KvString& name) const { return openLayouts(this)->getAt(name); }
int KvDbDatabase::countLayouts() const { return static_cast<int>(openLayouts(this)->numEntries()); }

// Looks up the name by the id of the layout, which is taken from its block. With allowModel false,
// the result is the layout that has the active paper space, even while the one of model space is
// current.
KvString KvDbDatabase::findActiveLayout(bool allowModel) const {
  return openLayouts(this)->nameAt(kvdbGetBlockLayoutId(allowModel ? getActiveLayoutBTRId() : getPaperSpaceId()));
}

// --- creating

KvDbObjectId KvDbDatabase::createLayout(const KvString& name, KvDbObjectId* blockId) {
  // The same test is in the function createLayout below. It is repeated here so that a bad name is
  // refused before a block has been added.
  if (!KvDbLayoutImpl::isValidLayoutName(name)) throw KvError(eBadLayoutName, name);
  const KvDbDatabasePtr kept(this);
  KvDbObjectId block, layout;
  // The block has to exist first, as addToLayoutDict opens it and links it with the layout.
  kvdbUnlessRefused(this, [&] {
    block = KvDbDrawingSpaces::of(this).addSpace(paperSpaceStr);
    layout = ::createLayout(this, name, block)->objectId();
  });
  if (blockId) *blockId = block;
  return layout;
}

// The layout may end up with another name than `name`: if that is in use, addToLayoutDict does not
// throw but takes the next free numbered name.
KvDbLayoutPtr createLayout(KvDbDatabase* database, const KvString& name, KvDbObjectId block) {
  if (!database) throw KvError(eNoDatabase);
  if (!KvDbLayoutImpl::isValidLayoutName(name)) throw KvError(eBadLayoutName, name);
  const KvDbDatabasePtr kept(database);
  const KvDbLayoutPtr layout = KvDbLayout::createObject();
  // The layout is not in the database yet, so checkNewName returns before it looks for other
  // layouts of this name.
  layout->setLayoutName(name);
  KvDbLayoutImpl* impl = writing<KvDbLayoutImpl>(layout);
  if (database->getMEASUREMENT() == KvDb::kMetric) impl->m_plotPaperUnits = KvDbLayout::kMillimeters;
  KvLayoutValues& values = *impl;
  // A block that is already the active space takes its values from the header variables, so that
  // the two agree from the start. A layout for another block keeps its defaults.
  if (block == database->getModelSpaceId()) values = KvLayoutValues::ofModelSpace(database);
  if (block == database->getPaperSpaceId()) values = KvLayoutValues::ofPaperSpace(database);
  layout->addToLayoutDict(database, block);
  // Passes the name as stored, which can differ from the one requested.
  Notices::fire(database, &Listener::layoutCreated, layout->getLayoutName(), layout->objectId());
  return layout;
}

KvDbLayoutPtr kvdbCreateModelLayout(KvDbDatabase* database, KvDbObjectId modelSpace) {
  const KvDbLayoutPtr layout = createLayout(database, L"Model", modelSpace);
  // addToLayoutDict has put the tab last, and this moves it to the front. Other tabs are not
  // shifted here; kvAdjustLayouts numbers them afterwards.
  layout->setTabOrder(0);
  layout->setModelType(true);
  const KvSmartPtr<KvDbPlotSettingsValidator> validator = database->appServices()
                                                              ? database->appServices()->plotSettingsValidator()
                                                              : KvDbPlotSettingsValidatorImpl::create().get();
  // The validator may be the application's, and refuse: the layout then keeps its defaults.
  (void)validator->setStdScaleType(layout, KvDbLayout::kScaleToFit);
  (void)validator->setPlotType(layout, KvDbLayout::kDisplay);
  (void)validator->setPlotCfgName(layout, kNoDeviceName);
  return layout;
}

KvDbLayoutPtr kvdbCreatePaperLayout(KvDbDatabase* database, KvDbObjectId block, int tabOrder) {
  // The tab order also serves as the number in the name. If that name is in use, the name gets
  // another number, but the tab order stays as given.
  const KvDbLayoutPtr layout = createLayout(database, kvdbNumberedLayoutName(database, tabOrder), block);
  layout->setTabOrder(tabOrder);
  return layout;
}

// --- renaming

// The undo record of KvDbDatabase::renameLayout reverts the change and notifies reactors, so the layout and the
// dictionary must not write records.
static void renameUnrecorded(KvDbDatabase* database, const KvDbObjectId& id, const KvString& name) {
  const KvDbLayoutPtr layout = id.safeOpenObject(KvDb::kForWrite);
  const KvDbDictionaryPtr layouts = openLayouts(database, KvDb::kForWrite);
  // Comes before the announcements, so that a name that is refused leaves the dictionary and its
  // reactors untouched.
  KvDbLayoutImpl::checkNewName(layout, name);
  KvDbObjectImpl::announceChange(layout); // notifies reactors first, whose own changes are recorded
  KvDbObjectImpl::announceChange(layouts);
  // An erased layout can still have the name. Undo must restore its entry, so this is recorded.
  if (const KvDbObjectId former = KvDbDictionaryImpl::listedAt(layouts, name); !former.isNull() && former.isErased())
    layouts->remove(former);
  // Begins after the removal above, which needs its own undo record. From here on, the record of
  // renameLayout covers the changes to the layout and its entry.
  const KvDbDerivedWrite derived(database);
  layout->setLayoutName(name);
  KvDbTransactImpl::getImpl(database)->forgetSavedImages(); // otherwise later changes of both would not be recorded
}

void KvDbDatabase::renameLayout(const KvString& oldName, const KvString& newName) {
  const KvDbDatabasePtr kept(this);
  // A name that is not found gives a null id and no exception yet. Reactors are then told of the
  // attempt, and of its end by abortLayoutRename, before the caller gets the error.
  const KvDbObjectId id = findLayoutNamed(oldName);
  const KvString asStored = openLayouts(this)->nameAt(id); // may differ from oldName in case
  try {
    KvDbTransactImpl::getImpl(this)->notifyOfChange(
        [=, this] { Notices::fire(this, &Listener::layoutToBeRenamed, oldName, newName, id); });
    if (id.isNull()) throw KvError(eNullObjectId, oldName);
    renameUnrecorded(this, id, newName);
  } catch (...) {
    Notices::fire(this, &Listener::abortLayoutRename, oldName, newName, id);
    throw;
  }
  // Written after the rename has succeeded, so a failed one leaves no record. It holds the stored
  // spelling: if "layout1" was passed for "Layout1", undo brings back "Layout1".
  if (const KvPartialRecord undo = kvdbBeginUndoRecord(this, kUndoLayoutRenamed)) {
    undo->wrString(asStored);
    undo->wrString(newName);
  }
  KvDbTransactImpl::getImpl(this)->notifyOfChange(
      [=, this] { Notices::fire(this, &Listener::layoutRenamed, oldName, newName, id); });
}

void kvdbReplayLayoutRename(KvDbDatabase* database, int, KvDbDwgFiler* filer) {
  const KvString oldName = filer->rdString(), newName = filer->rdString();
  // Calls the ordinary function with the names exchanged, which writes a record for the opposite
  // direction. After a rename from A to B, undo renames B to A and records that, and redo replays
  // this record to get B again.
  database->renameLayout(newName, oldName);
}

// --- deleting

namespace {

// Finds the layout that takes over the active paper space when its holder is deleted. Throws if
// there is no other paper-space layout, so the last one cannot be deleted while it has the active
// paper space.
KvDbObjectId newestPaperLayoutExcept(const KvDbDatabase* database, const KvDbObjectId& id) {
  for (const auto it = openLayouts(database)->newIterator(KvRx::kDictByIdReversed); !it->done(); it->next()) {
    const KvDbLayoutPtr layout = KvDbLayout::cast(it->getObject());
    if (!layout.isNull() && layout->objectId() != id && !layout->modelType()) return layout->objectId();
  }
  throw KvError(eLastLayout);
}

void eraseOrThrow(KvDbObject* object) {
  // erase reports a refusal by its result. It becomes an exception here, so that deleteLayout ends
  // the operation and sends abortLayoutRemoved.
  if (const KvResult refused = object->erase(); refused != eOk) throw KvError_WithId(refused, object->objectId());
}

void eraseLayoutAndBlock(KvDbDatabase* database, const KvDbObjectId& id) {
  const KvDbLayoutPtr layout = id.safeOpenObject(KvDb::kForWrite);
  const KvDbObjectPtr block = layout->getBlockTableRecordId().safeOpenObject(KvDb::kForWrite);
  eraseOrThrow(layout);
  eraseOrThrow(block);
  const KvDbDictionaryPtr layouts = openLayouts(database, KvDb::kForWrite);
  layouts->remove(id); // removes the entry at once, as the layout may stay open for long
  // Closes the gap in the tab order: if tab 1 of 0, 1, 2, 3 goes, 2 and 3 become 1 and 2. The
  // erased layout is still open here, so its own order can be read. A layout that cannot be opened
  // for write keeps its number.
  for (KvDbDictionaryIterator& entry : *layouts) {
    const KvDbLayoutPtr other = KvDbLayout::cast(entry.getObject());
    if (!other.isNull() && other->getTabOrder() > layout->getTabOrder() && other->upgradeOpen() == eOk)
      other->setTabOrder(other->getTabOrder() - 1);
  }
}

} // namespace

void KvDbDatabase::deleteLayout(const KvString& name) {
  const KvDbDatabasePtr kept(this);
  const KvDbObjectId id = findLayoutNamed(name);
  // Thrown outside the try block, so reactors hear nothing about a name that does not exist.
  // Renaming differs in this.
  if (id.isErased()) throw KvError_InvalidKey(name);
  try {
    Notices::fire(this, &Listener::layoutToBeRemoved, name, id);
    // Opened after the notice, so if a reactor has erased the layout meanwhile, this throws and
    // the abort notice follows.
    const KvDbObjectId block = KvDbLayoutPtr(id.safeOpenObject())->getBlockTableRecordId();
    if (block == getModelSpaceId()) throw KvError(eModelLayout);
    kvdbUnlessRefused(this, [&] {
      // The active paper space must have a block, so it moves to another layout before this one is
      // erased. If model space is current, it stays current.
      if (block == getPaperSpaceId()) {
        kvdbMovePaperSpaceTo(this, newestPaperLayoutExcept(this, id));
        // The move itself does not send layoutSwitched; that is left to its callers.
        kvdbNotifyLayoutSwitched(this, currentLayoutId());
        if (block == getPaperSpaceId()) throw KvError(eNotApplicable); // a reactor has switched back to it
      }
      eraseLayoutAndBlock(this, id);
    });
  } catch (...) {
    Notices::fire(this, &Listener::abortLayoutRemoved, name, id);
    throw;
  }
  // The layout is erased by now, so reactors get an id that they cannot open in the ordinary way.
  Notices::fire(this, &Listener::layoutRemoved, name, id);
}

// --- after reading a file

namespace {

// Returns the layouts that have a block of their own. Erases other layouts, and removes entries that are not layouts.
std::vector<KvDbLayoutPtr> linkLayoutsAndBlocks(KvDbDatabase* database) {
  const KvDbDictionaryPtr dictionary = openLayouts(database, KvDb::kForWrite);
  // The ids are collected first, because the loop below removes entries from the dictionary.
  std::vector<KvDbObjectId> ids;
  for (const KvDbDictionaryIteratorPtr it = dictionary->newIterator(KvRx::kDictSorted); !it->done(); it->next())
    ids.push_back(it->objectId());
  KvDbBlocksOfLayouts blocks;
  std::vector<KvDbLayoutPtr> layouts;
  for (const KvDbObjectId& id : ids) {
    const KvDbLayoutPtr layout = KvDbLayout::cast(id.openObject(KvDb::kForWrite));
    if (layout.isNull()) {
      dictionary->remove(id);
      continue;
    }
    // The block is missing or belongs to another layout. The layout then gets a block that names
    // it as its layout, or is erased if there is none.
    if (!kvdbIsBlockFor(layout->getBlockTableRecordId(), id, dictionary)) {
      const KvDbObjectId own = blocks.find(layout);
      if (own.isNull()) {
        (void)layout->erase(); // an overrule may refuse this
        continue;
      }
      layout->setBlockTableRecordId(own);
    }
    const KvDbBlockTableRecordPtr block = layout->getBlockTableRecordId().safeOpenObject(KvDb::kForWrite);
    // Layout and block must refer to each other. This sets the reference back from the block, if
    // it is not right already.
    if (block->getLayoutId() != id) block->setLayoutId(id);
    layouts.push_back(layout);
  }
  return layouts;
}

} // namespace

// Afterwards, model space and the active paper space each have a layout, and the tabs of the
// layouts are numbered from 0 without gaps.
void kvAdjustLayouts(KvDbDatabase* database) {
  std::vector<KvDbLayoutPtr> layouts = linkLayoutsAndBlocks(database);
  const auto lacks = [&](const KvDbObjectId& space) {
    return std::none_of(layouts.begin(), layouts.end(),
                        [&](const KvDbLayoutPtr& it) { return it->getBlockTableRecordId() == space; });
  };
  // A new layout for model space goes to the front of the list, so that it stays ahead of others
  // with tab order 0 when the list is sorted.
  if (const KvDbObjectId model = database->getModelSpaceId(); lacks(model))
    layouts.insert(layouts.begin(), kvdbCreateModelLayout(database, model));
  if (const KvDbObjectId paper = database->getPaperSpaceId(); lacks(paper)) {
    layouts.push_back(kvdbCreatePaperLayout(database, paper, 1));
    if (database->originalFileType() == KvDb::kDwg && database->originalFileVersion() <= KvDb::vAC15)
      implOf<KvDbLayoutImpl>(layouts.back())->buildListsFromVXTAB();
  }
  if (database->originalFileType() == KvDb::kDxf)
    for (const KvDbLayoutPtr& layout : layouts) implOf<KvDbLayoutImpl>(layout)->buildListsFromDXF();
  if (database->originalFileVersion() <= KvDb::vAC14)
    for (const KvDbLayoutPtr& layout : layouts)
      if (const KvDbViewportPtr overall = KvDbViewport::cast(layout->overallVportId().openObject()); !overall.isNull())
        implOf<KvDbViewportImpl>(overall)->ucs() = KvUCSInfo::current(database, KvUcsSpace::kPaper);
  // The sort must be stable: layouts with equal tab orders keep the sequence they have in the
  // list, which makes the result predictable.
  std::stable_sort(layouts.begin(), layouts.end(),
                   [](const KvDbLayoutPtr& a, const KvDbLayoutPtr& b) { return a->getTabOrder() < b->getTabOrder(); });
  for (int tab = 0; const KvDbLayoutPtr& layout : layouts) {
    // Tab orders 0, 0, 3 become 0, 1, 2. Layouts that have the right number already are not
    // touched.
    if (layout->getTabOrder() != tab) KvDbLayoutImpl::changeSilently(layout)->m_tabOrder = tab;
    ++tab;
  }
}
