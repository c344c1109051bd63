// Does with a drawing what applications do, in an order that the seed determines: an object that only one of these
// functions has read so far must do for all others too. Every function may refuse with a KvError.
#pragma once

#include "ApLongTransactions.h"
#include "DbAnnotationScale.h"
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbDictionary.h"
#include "DbEntityExtensions.h"
#include "DbIdMapping.h"
#include "DbIndexFilterManager.h"
#include "DbLayerStateManager.h"
#include "DbLayerTable.h"
#include "DbLayout.h"
#include "DbLine.h"
#include "DbObjectContextPE.h"
#include "DbPlotSettingsValidator.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbSelectionSet.h"
#include "DbSortentsTable.h"
#include "DbSummaryInfo.h"
#include "DbSymUtl.h"
#include "DbText.h"
#include "DbViewport.h"
#include "DbXrefGraph.h"
#include "DimVarDefs.h"
#include "Files.h"
#include "Ge/KvGeExtents3d.h"
#include "KvFileDepMgr.h"
#include "LyLayerFilterManager.h"
#include "ValueList.h"
#include "VariablesByName.h"
#include "Windows/OpenWindow.h"
#include "XRefMan.h"
#include <functional>
#include <gtest/gtest.h>
#include <random>

// Each static function creates a short-lived object with its own generator, which decides both the
// order of the work and the choices within it. The same seed on the same drawing therefore repeats
// a run, as long as no draw of a random number is added, removed or moved.
class DailyWork {
public:
  // Includes repairs, erasing, purging and changed settings, so the drawing is a different one
  // afterwards.
  static void doAll(KvDbDatabase* drawing, unsigned seed) {
    DailyWork(drawing, seed)
        .doInAnyOrder({&DailyWork::examine, &DailyWork::look, &DailyWork::draw, &DailyWork::select, &DailyWork::states,
                       &DailyWork::exportIt, &DailyWork::insert, &DailyWork::change, &DailyWork::settings,
                       &DailyWork::tables});
  }
  // What several threads may do at once in kMTRendering: everything, or one of kinds() kinds of reading.
  static void readAll(KvDbDatabase* drawing, unsigned seed) { DailyWork(drawing, seed).doInAnyOrder(readings()); }
  // The kind must be below kinds(), as the index is not checked.
  static void read(size_t kind, KvDbDatabase* drawing, unsigned seed) {
    DailyWork(drawing, seed).doInAnyOrder({readings()[kind]});
  }
  static size_t kinds() { return readings().size(); }

private:
  DailyWork(KvDbDatabase* drawing, unsigned seed) : m_drawing(drawing), m_random(seed) {}

  // Swallows refusals by KvError only; any other exception leaves the run and reaches the test. A
  // refusal skips the rest of the given function, which is why calls that should not depend on
  // each other get an attempt of their own.
  template<class Act> static void attempt(Act act) {
    try {
      act();
    } catch (const KvError&) {
    }
  }
  using Work = void (DailyWork::*)();
  // Contains the counterparts that leave the drawing as it is, such as check() for examine() and
  // show() for draw(). The position in this list is the number that read() takes, and work that
  // changes the drawing must not be added, since several threads may run these at once.
  static std::vector<Work> readings() {
    return {&DailyWork::check,        &DailyWork::look,      &DailyWork::show,     &DailyWork::select,
            &DailyWork::readStates,   &DailyWork::readLists, &DailyWork::exportIt, &DailyWork::copyFromIt,
            &DailyWork::readSettings, &DailyWork::lookCloser};
  }
  // Takes the list by value because it is shuffled. A piece of work that refuses does not keep the
  // following ones from running.
  void doInAnyOrder(std::vector<Work> all) {
    std::ranges::shuffle(all, m_random);
    for (const Work work : all) attempt([&] { (this->*work)(); });
  }

  // n must not be 0; callers check for that.
  size_t below(size_t n) { return m_random() % n; }
  bool chance() { return below(2) == 0; }

  // Every object, also those that no list contains.
  template<class Visit> void forEachObject(Visit visit) {
    // In large drawings only a random stretch of 3000 handles is visited. With a next handle of
    // 10000 the start lies between 0 and 6999, so the stretch ends before 10000; with 3000 or less
    // all handles from 1 are visited. The attempt is inside the loop, so an object that refuses
    // costs only its own visit.
    constexpr KvUInt64 kMost = 3000;
    const KvUInt64 end = m_drawing->handseed();
    for (KvUInt64 handle = end > kMost ? below(end - kMost) : 1, n = 0; handle < end && n < kMost; ++handle, ++n)
      attempt([&] {
        if (const KvDbObjectId id = m_drawing->getKvDbObjectId(handle); !id.isErased()) visit(id);
      });
  }

  // Leaves fixing at its default, as this one belongs to the readings.
  void check() {
    KvDbAuditInfo info;
    m_drawing->auditDatabase(&info);
  }
  void examine() {
    KvDbAuditInfo info;
    // Half of the runs repair, so the other work meets both repaired and unrepaired objects.
    info.setFixErrors(chance());
    m_drawing->auditDatabase(&info);
  }

  void look() {
    forEachObject([&](const KvDbObjectId& id) {
      const KvDbObjectPtr object = id.openObject();
      if (object.isNull()) return;
      // One object in twenty, of whatever class, is passed both as the dimension style and as the
      // dimension. It is limited to a few because every dimension variable is asked for.
      if (below(20) == 0) look(id, object);
      KvGeExtents3d box;
      attempt([&] { (void)object->getGeomExtents(box); });
      attempt([&] { (void)object->xData(); });
      attempt([&] { (void)object->clone(); });
      if (const KvDbEntityPtr entity = KvDbEntity::cast(object); !entity.isNull()) look(*entity);
      if (const KvDbViewportPtr viewport = KvDbViewport::cast(object); !viewport.isNull()) {
        KvDbObjectIdArray frozen;
        attempt([&] { viewport->getFrozenLayerList(frozen); });
      }
    });
  }
  void look(const KvDbObjectId& style, const KvDbObject* dimension) {
// The list below expands this once for each variable, each in its own attempt, so that one refusal
// does not hide the others.
#define KV_DIM(N, ...) attempt([&] { (void)kvdbGetDim##N(style, dimension); });
#include "Variables/DimensionVariables.def"
  }
  void look(const KvDbEntity& entity) {
    for (KvString (KvDbEntity::*name)() const :
         {&KvDbEntity::layer, &KvDbEntity::linetype, &KvDbEntity::plotStyleName, &KvDbEntity::material})
      attempt([&] { (void)(entity.*name)(); });
    attempt([&] { (void)entity.color(); });
    attempt([&] { (void)entity.blockId(); });
    // Takes the results of both calls and is dropped with them; the pieces are never added to the
    // drawing.
    KvArray<KvRxObjectPtr> pieces;
    attempt([&] { (void)entity.explode(pieces); });
    attempt([&] { (void)entity.explodeGeometry(pieces); });
  }

  // inEachLayout() has already updated the window once, so the second update has to cope with
  // entities that changed after they were drawn.
  void draw() {
    inEachLayout([&](OpenWindow& window) {
      attempt([&] { changeEntities(5); });
      window.update();
    });
  }
  void show() {
    // Nothing left to do: the update in inEachLayout() is the whole purpose.
    inEachLayout([](OpenWindow&) {});
  }
  // Collects the ids before it opens a window, so changes made by goOn cannot disturb the iterator
  // of the dictionary.
  template<class Go> void inEachLayout(Go goOn) {
    KvDbObjectIdArray layouts;
    // The current layout comes first and outside the attempt, so at least one is drawn if the
    // dictionary cannot be read. If the dictionary lists it too, it is drawn twice.
    layouts.append(m_drawing->currentLayoutId());
    attempt([&] {
      const KvDbDictionaryPtr all = m_drawing->getLayoutDictionaryId(false).safeOpenObject();
      for (const auto it = all->newIterator(); !it->done(); it->next()) layouts.append(it->objectId());
    });
    for (const KvDbObjectId& layout : layouts)
      attempt([&] {
        OpenWindow window(layout, chance() ? OpenWindow::kScreen : OpenWindow::kPlot);
        window.update();
        goOn(window);
      });
  }

  void select() {
    // Opposite corners of a square 20000 units wide around the origin.
    const KvGePoint3d corners[] = {{-1e4, -1e4, 0}, {1e4, 1e4, 0}};
    for (const KvUInt32 mode : {KvDbSelectionSet::kWholeEntities, KvDbSelectionSet::kThroughViewports})
      attempt([&] {
        KvDbSelectionSet::select(m_drawing->activeViewportId(), 2, corners,
                                 chance() ? KvDbVisualSelection::kBox : KvDbVisualSelection::kCrossing, mode);
      });
    // A chain of two conditions by DXF group codes: 8 is the layer, here 0, and 6 the linetype,
    // here any. Half of the runs select without a filter.
    const KvResBufPtr filter = KvResBuf::newRb(8, L"0");
    filter->setNext(KvResBuf::newRb(6, L"*"));
    attempt([&] { KvDbSelectionSet::select(m_drawing, chance() ? filter.get() : nullptr); });
  }

  void states() {
    KvDbLayerStateManager* const states = m_drawing->getLayerStateManager();
    KvArray<KvString> names;
    (void)states->getLayerStateNames(names);
    // The stored states are restored before Day is saved, so Day records the layers as the last of
    // them left them. Results are ignored here; a KvError ends the whole function and is caught in
    // doInAnyOrder().
    for (const KvString& name : names) (void)states->restoreLayerState(name);
    (void)states->saveLayerState(L"Day", KvDbLayerStateManager::kMaskAll,
                                 chance() ? m_drawing->activeViewportId() : KvDbObjectId());
    (void)states->compareLayerStateToDb(L"Day");
    (void)states->restoreLayerState(L"Day");
  }

  // The part of states() that neither saves nor restores. The export goes to a stream in memory,
  // so no file is left behind.
  void readStates() {
    KvDbLayerStateManager* const states = m_drawing->getLayerStateManager();
    KvArray<KvString> names, layers;
    (void)states->getLayerStateNames(names);
    for (const KvString& name : names) {
      attempt([&] { (void)states->getLayerStateLayers(layers, name); });
      attempt([&] { (void)states->compareLayerStateToDb(name); });
      attempt([&] { (void)states->exportLayerState(name, KvMemoryStream::createNew()); });
    }
    KvLyLayerFilterPtr root, current;
    (void)kvlyGetLayerFilterManager(m_drawing)->load(root, current);
  }

  void exportIt() {
    attempt([&] { readable(m_drawing->wblock()); });
    // Besides the whole drawing, a single block is exported, half of the time the model space.
    attempt([&] { readable(m_drawing->wblock(chance() ? m_drawing->getModelSpaceId() : anyBlock())); });
  }

  // The drawing is only the source here; all changes go to the new one, which is why copyFromIt()
  // may count as reading. Each of the three ways may refuse and leave the target partly filled,
  // and even then the result must be readable once it can be saved.
  KvDbDatabasePtr takeOver() {
    const KvDbDatabasePtr other = m_drawing->appServices()->createDatabase();
    attempt([&] { other->insert(L"Inserted", m_drawing); });
    attempt([&] { other->insert(KvGeMatrix3d::kIdentity, m_drawing); });
    attempt([&] {
      const KvDbIdMappingPtr mapping = KvDbIdMapping::createObject();
      other->wblockCloneObjects(someEntities(), other->getModelSpaceId(), *mapping, KvDb::kDrcIgnore);
    });
    readable(other);
    return other;
  }
  void copyFromIt() { (void)takeOver(); }
  // Takes the content out and puts it back under the same name, so the drawing receives copies of
  // its own objects. The clones of the second step may go into the block from which they come.
  void insert() {
    const KvDbDatabasePtr other = takeOver();
    attempt([&] { m_drawing->insert(L"Inserted", other); });
    attempt([&] {
      KvDbIdMappingPtr mapping = KvDbIdMapping::createObject();
      m_drawing->deepCloneObjects(someEntities(), anyBlock(), *mapping);
    });
  }
  static void readable(KvDbDatabase* drawing) {
    std::string file;
    attempt([&] { file = fileOf(drawing, {}); });
    // A drawing that refuses to be saved is accepted. Once there is a file, however, reading it
    // must not throw: this expectation is outside any attempt, so a failure is reported and not
    // swallowed.
    if (file.empty()) return;
    EXPECT_NO_THROW(drawing->appServices()->readFile(streamOf(file).get())) << "a copy";
  }

  void change() {
    m_drawing->startUndoRecord();
    attempt([&] { changeEntities(200); });
    // Undo and redo are left to chance, so later work finds the changes made, undone or redone.
    if (chance()) m_drawing->undo();
    if (m_drawing->hasRedo() && chance()) m_drawing->redo();
    m_drawing->startTransaction();
    attempt([&] { changeEntities(50); });
    // Stands outside the attempt, so the transaction is ended even if a change has refused. Its
    // changes are always taken back, unlike those above.
    m_drawing->abortTransaction();
  }
  // At most number entities are touched, and fewer if someEntities() finds fewer. One that refuses
  // counts too.
  void changeEntities(size_t number) {
    const KvDbObjectIdArray ids = someEntities();
    for (const KvDbObjectId& id : ids) {
      if (number-- == 0) return;
      attempt([&] {
        const KvDbEntityPtr entity = id.safeOpenObject(KvDb::kForWrite);
        // One of six changes by chance. Each return leaves only the lambda, so the loop goes on
        // with the next entity.
        switch (below(6)) {
        case 0: return void(entity->setColorIndex(3));
        case 1: return void(entity->setLayer(m_drawing->getLayerZeroId()));
        case 2: return void(entity->erase());
        case 3:
          if (const auto annotation = KvDbAnnotativeObjectPE::cast(entity); !annotation.isNull())
            (void)annotation->setAnnotativeState(entity, chance());
          return;
        case 4: {
          // The pieces go to the model space, even if the entity belongs to another block.
          const KvDbBlockTableRecordPtr space = m_drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
          return void(entity->explodeToBlock(space));
        }
        default: return void(entity->transformBy(KvGeMatrix3d::translation({1, 2, 0})));
        }
      });
    }
  }

  void readSettings() {
    for (const auto& [name, variable] : allVariables())
      attempt([&, &variable = variable] {
        const KvResBufPtr value = variable->getter(m_drawing);
        // The hook gets the value on its way out, as it would for a caller who asks for the
        // variable by name. A getter without a value leaves nothing to pass on.
        if (variable->hook && !value.isNull()) variable->hook(m_drawing, value, KvSysVarInfo::kOutward);
      });
  }
  // Adds to the reading what changes the drawing: new extents and a switch between model and paper
  // space.
  void settings() {
    readSettings();
    attempt([&] { m_drawing->updateExt(true); });
    attempt([&] { m_drawing->setTILEMODE(!m_drawing->getTILEMODE()); });
    attempt([&] { m_drawing->cannoscale(); });
  }

  // What editors and property windows read.
  void lookCloser() {
    const KvDbObjectId active = m_drawing->activeViewportId();
    const auto scales = m_drawing->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION);
    forEachObject([&](const KvDbObjectId& id) {
      const KvDbObjectPtr object = id.openObject();
      ValueList groups(m_drawing);
      // Collects the DXF groups in a list instead of a file.
      attempt([&] { object->dxfOut(&groups); });
      KvArray<KvGePoint3d> points;
      KvDbObjectIdArray ids;
      if (const KvDbEntityPtr entity = KvDbEntity::cast(object); !entity.isNull()) {
        attempt([&] { (void)entity->getGripPoints(points); });
        attempt([&] { (void)entity->getOsnapPoints({}, 0, {}, {}, {}, points); });
        attempt([&] {
          // The values of the entity are given to a clone that is never added to the drawing, so
          // the original stays untouched.
          const KvDbEntityPtr preview = entity->clone();
          (void)ValueList::give(preview, ValueList::of(entity), m_drawing);
        });
        if (const auto contexts = KvDbObjectContextInterface::cast(entity); !contexts.isNull())
          attempt([&] { (void)contexts->hasContext(entity, scales->currentContext(entity)); });
      }
      if (const auto block = KvDbBlockTableRecord::cast(object); !block.isNull()) {
        attempt([&] { block->getBlockReferenceIds(ids, false); });
        attempt([&] {
          // With false, a block without such a table yields null and is passed over; tables() asks
          // with true, as it is allowed to change the block.
          if (const auto order = block->getSortentsTable(false); !order.isNull()) order->getFullDrawOrder(ids);
        });
      }
      if (const auto layer = KvDbLayerTableRecord::cast(object); !layer.isNull())
        attempt([&] { (void)layer->color(active); });
      if (const auto viewport = KvDbViewport::cast(object); !viewport.isNull()) {
        KvArray<KvInt32> counts;
        attempt([&] { kvdbGetViewportClipBoundary(viewport, counts, points); });
        attempt([&] { (void)viewport->annotationScale(); });
      }
      if (const auto layout = KvDbLayout::cast(object); !layout.isNull()) {
        KvDbPlotSettingsValidator::Names papers;
        attempt(
            [&] { (void)m_drawing->appServices()->plotSettingsValidator()->canonicalMediaNameList(layout, papers); });
      }
    });
    const KvFileDependencyManagerPtr files = m_drawing->fileDependencyManager();
    files->startIteration();
    // The call in the condition moves on by itself, so the body is empty.
    while (files->nextIndex()) {
    }
  }

  // What the drawing lists, and the objects that every drawing has.
  void readLists() {
    // Goes through the getters of all symbol tables, which the included list turns into member
    // pointers.
    for (KvDbObjectId (KvDbDatabase::*get)() const : {
#define KV_SYMBOL_TABLE(Class, getter, id) &KvDbDatabase::getter,
#include "SymbolTables.def"
         })
      attempt([&] {
        const KvDbSymbolTablePtr table = (m_drawing->*get)().safeOpenObject();
        // Whatever the iterator delivers must also be found by its name, so list and lookup of a
        // table cannot disagree unnoticed.
        for (const KvDbSymbolTableRecordPtr record : table->records()) EXPECT_TRUE(table->has(record->getName()));
      });
    // These getters take a flag, unlike the group below, and so need a loop of their own.
    for (KvDbObjectId (KvDbDatabase::*get)(bool) const : {
#define KV_STANDARD_DICTIONARY(Name, ...) &KvDbDatabase::get##Name##DictionaryId,
#include "StandardDictionaries.def"
             &KvDbDatabase::getScaleListDictionaryId, &KvDbDatabase::getLayerDefpointsId})
      attempt([&] { (void)(m_drawing->*get)(false); });
    for (KvDbObjectId (KvDbDatabase::*get)() const :
         {&KvDbDatabase::byLayerMaterialId, &KvDbDatabase::byBlockMaterialId, &KvDbDatabase::globalMaterialId,
          &KvDbDatabase::tablestyle, &KvDbDatabase::mleaderstyle, &KvDbDatabase::getPointCloudDictionaryId,
          &KvDbDatabase::getSectionManager, &KvDbDatabase::currentLayoutId, &KvDbDatabase::activeViewportId})
      attempt([&] { (void)(m_drawing->*get)(); });
    attempt([&] { (void)KvDbSymUtil::MLineStyleStandardId(m_drawing); });
    attempt([&] { (void)m_drawing->cannoscale(); });
    attempt([&] { (void)kvdbGetSummaryInfo(m_drawing); });
    attempt([&] { (void)m_drawing->findActiveLayout(true); });
    attempt([&] {
      unsigned long size;
      (void)m_drawing->thumbnailBitmap(size);
    });
    attempt([&] {
      KvDbXrefGraph graph;
      KvDbXrefGraph::getFrom(m_drawing, graph);
    });
  }

  void tables() {
    attempt([&] { KvDbLayerTablePtr(m_drawing->getLayerTableId().safeOpenObject())->generateUsageData(); });
    KvDbObjectIdArray unused;
    // Offers the ids to purge() regardless of whether the objects are in use, and leaves the
    // choice to it.
    forEachObject([&](const KvDbObjectId& id) { unused.append(id); });
    attempt([&] { m_drawing->purge(unused); });
    attempt([&] { KvDbIndexFilterManager::updateIndexes(m_drawing); });
    attempt([&] {
      // Block and entities are drawn independently, so the draw order table may be asked to move
      // entities of another block.
      const KvDbBlockTableRecordPtr block = anyBlock().safeOpenObject(KvDb::kForWrite);
      (void)block->getSortentsTable(true)->moveToTop(someEntities());
    });
  }

  // Returns a null id for an empty table, which also keeps below() from dividing by zero.
  KvDbObjectId anyBlock() {
    std::vector<KvDbObjectId> ids;
    const KvDbBlockTablePtr table = m_drawing->getBlockTableId().safeOpenObject();
    for (const KvDbObjectId& id : table->ids()) ids.push_back(id);
    return ids.empty() ? KvDbObjectId() : ids[below(ids.size())];
  }
  // Picks the model space half of the time, otherwise any block, which may be the model space
  // again. At most the first 300 ids are taken, to limit the work in large drawings.
  KvDbObjectIdArray someEntities() {
    KvDbObjectIdArray ids;
    const KvDbBlockTableRecordPtr block = (chance() ? m_drawing->getModelSpaceId() : anyBlock()).safeOpenObject();
    for (const KvDbObjectId& id : block->ids())
      if (ids.size() < 300) ids.append(id);
    return ids;
  }

  // Not owned; the caller keeps the drawing alive during the run.
  KvDbDatabase* const m_drawing;
  // Belongs to one object alone, so threads that read the same drawing share no generator.
  std::mt19937 m_random;
};
