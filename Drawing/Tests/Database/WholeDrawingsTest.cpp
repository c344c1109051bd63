// The same for a drawing with something of every subject.
#include "DbDatabaseReactor.h"
#include "DbIdMapping.h"
#include "DbLayoutManager.h"
#include "DbRoot/KvHandleTree.h"
#include "Database/DbDatabaseState.h"
#include "DrawingWithEverything.h"
#include "Files.h"
#include "Filers/IdFiler.h"
#include "Ge/KvGeExtents3d.h"
#include "RxEvent.h"
#include "TestDrawing.h"
#include <functional>

namespace {

// Collects the ids an object refers to by letting it write its fields into this filer. The work is
// done in the constructor, so a temporary can be looped over at once; null ids are skipped and
// repeated ones kept.
struct NamedIds : KvStaticRxObject<KvIdFiler> {
  explicit NamedIds(const KvDbObject* object) {
    // Objects without a drawing may break off with eNoDatabase; the ids written up to that point
    // are still checked.
    const KvResult thrown = errorCodeOf([&] { object->dwgOutFields(this); });
    EXPECT_TRUE(thrown == eOk || thrown == eNoDatabase);
  }
  void wrId(KvDb::ReferenceType, const KvDbObjectId& id) override {
    if (!id.isNull()) ids.push_back(id);
  }
  std::vector<KvDbObjectId> ids;
};

class WholeLives : public TestDrawing {
protected:
  // The pointers returned keep the objects alive after the drawing has ended, which is what the
  // test is about. Ids that open nothing are passed over.
  std::vector<KvDbObjectPtr> openAll() const {
    std::vector<KvDbObjectPtr> objects;
    for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database)->handleTree()); !it.done(); it.next())
      if (const KvDbObjectPtr object = KvDbObjectId(it.getCurrentObjectId()).openObject()) objects.push_back(object);
    return objects;
  }
};

TEST_F(WholeLives, whatOutlivesItsDrawingNamesOnlyErasedIdsAndLosesThemInAnother) {
  for (const bool areClones : {false, true}) {
    database = drawingWithEverything(services);
    std::vector<KvDbObjectPtr> objects = openAll();
    // Clones belong to no drawing but carry the same ids, and they replace the originals in the
    // list, which are let go here while the drawing still lives.
    if (areClones)
      for (KvDbObjectPtr& object : objects) object = object->clone();
    database.release();
    database = services.createDatabase(); // perhaps at the same address
    size_t named = 0;
    for (const KvDbObjectPtr& object : objects) {
      SCOPED_TRACE(object->isA()->name().toUtf8());
      EXPECT_EQ(object->database(), nullptr);
      for (const KvDbObjectId& id : NamedIds(object).ids) {
        ++named;
        // An id that has outlived its drawing says that it is erased, names no drawing, and opens
        // nothing even when erased objects are asked for.
        EXPECT_TRUE(id.isErased() && !id.database() && id.openObject(KvDb::kForRead, true).isNull());
      }
      const KvDbEntityPtr entity = KvDbEntity::cast(object);
      if (entity.isNull()) continue;
      // Layer, linetype, extents and pieces are asked for without a drawing. The results and error
      // codes do not matter, as long as the calls come back.
      KvGeExtents3d extents;
      KvArray<KvRxObjectPtr> pieces;
      (void)errorCodeOf([&] { entity->layer(), entity->linetype(), entity->material(), entity->color(); });
      (void)errorCodeOf([&] { (void)entity->getGeomExtents(extents), (void)entity->explode(pieces); });
      database->addKvDbObject(entity);
      // On entering the new drawing the old ids have to be dropped or replaced; an entity left
      // without its layer ends up on layer 0.
      for (const KvDbObjectId& id : NamedIds(entity).ids) EXPECT_EQ(id.database(), database.get());
      EXPECT_EQ(entity->layer(), L"0");
    }
    // Makes sure that ids were really met, as the loops above would also succeed with none.
    EXPECT_GT(named, 10u);
  }
}

#pragma GCC diagnostic ignored "-Wunused-parameter"
// Shared by the reactors below, which call it without a check, so it needs a function before the
// first of them is attached.
std::function<void()> g_hear;
struct OfDrawing : KvStaticRxObject<KvDbDatabaseReactor> {
#define KV_DATABASE_EVENT(name, parameters, arguments)                                                                 \
  void name parameters override { g_hear(); }
#include "DbDatabaseEvents.def"
};
struct OfApplication : KvStaticRxObject<KvRxEventReactor> {
#define KV_RX_EVENT(name, parameters, ...)                                                                             \
  void name parameters override { g_hear(); }
#include "RxEvents.def"
};

TEST_F(WholeLives, aReactorMayLetTheDrawingGoWithinLongOperations) {
  // Does not keep the drawing alive. The cases use it because `database` is null once the drawing
  // has been let go.
  KvDbDatabase* drawing = nullptr;
  KvDbObjectId line, reference, viewport, polyline;
  const auto model = [&] { return openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId()); };
  // Gives the cases something to work on: a block with a line, a reference to it and a polyline
  // with a vertex in model space, and a viewport. The ids are captured by reference, so the cases
  // see those of the current round.
  const auto fill = [&] {
    const KvDbObjectId block = addRecord<KvDbBlockTableRecord>(drawing->getBlockTableId(), L"Door");
    line = openAs<KvDbBlockTableRecord>(block)->appendKvDbEntity(KvDbLine::createObject());
    reference = model()->appendKvDbEntity(KvDbBlockReference::createObject());
    openAs<KvDbBlockReference>(reference)->setBlockTableRecord(block);
    polyline = model()->appendKvDbEntity(KvDb2dPolyline::createObject());
    openAs<KvDb2dPolyline>(polyline)->appendVertex(KvDb2dVertex::createObject());
    // The viewport is added while Layout1 is current, which is also the layout that the "delete"
    // case deletes.
    drawing->setCurrentLayout(L"Layout1");
    viewport = openAs<KvDbBlockTableRecord>(drawing->getPaperSpaceId())->appendKvDbEntity(KvDbViewport::createObject());
  };
  KvDbDatabasePtr other;
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"append", [&] { model()->appendKvDbEntity(KvDbLine::createObject()); }},
      {"move", [&] { EXPECT_EQ(model()->assumeOwnershipOf({line}), eOk); }},
      {"draw order", [&] { model()->getSortentsTable()->moveToTop({reference}); }},
      {"erase a block", [&] { EXPECT_EQ(openAs(line.safeOpenObject()->ownerId())->erase(), eOk); }},
      {"explode", [&] { EXPECT_EQ(openAs<KvDbEntity>(reference)->explodeToBlock(model()), eOk); }},
      {"transform",
       [&] {
         EXPECT_EQ(openAs<KvDbEntity>(reference)->transformBy(KvGeMatrix3d::translation({1, 2, 3})), eOk);
       }},
      {"other block",
       [&] { openAs<KvDbBlockReference>(reference)->setBlockTableRecord(line.safeOpenObject()->ownerId()); }},
      {"layer", [&] { EXPECT_EQ(openAs<KvDbEntity>(polyline)->setLayer(L"0"), eOk); }},
      {"defaults", [&] { openAs<KvDbEntity>(polyline)->setDatabaseDefaults(drawing); }},
      {"vertex", [&] { openAs<KvDb2dPolyline>(polyline)->appendVertex(KvDb2dVertex::createObject()); }},
      {"viewport", [&] { openAs<KvDbViewport>(viewport)->setViewHeight(3); }},
      {"erase a viewport", [&] { EXPECT_EQ(openAs(viewport)->erase(), eOk); }},
      {"new layout", [&] { drawing->createLayout(L"New"); }},
      {"switch", [&] { drawing->setCurrentLayout(L"Layout2"); }},
      {"rename", [&] { drawing->renameLayout(L"Layout2", L"Other"); }},
      {"delete", [&] { drawing->deleteLayout(L"Layout1"); }},
      {"by name", [&] { drawing->setSysVar(L"TEXTSIZE", KvResBuf::newRb(KvResBuf::kRtDouble, 3.0)); }},
      {"grid", [&] { drawing->setSysVar(L"GRIDMODE", KvResBuf::newRb(KvResBuf::kRtInt16, KvInt16(1))); }},
      {"dimension style", [&] { drawing->setDimstyleData(drawing->getDimStyleStandardId()); }},
      {"summary", [&] { kvdbPutSummaryInfo(kvdbGetSummaryInfo(drawing)); }},
      {"copy",
       [&] { drawing->deepCloneObjects({reference}, drawing->getModelSpaceId(), *KvDbIdMapping::createObject()); }},
      {"copy out",
       [&] {
         drawing->wblockCloneObjects({reference}, other->getModelSpaceId(), *KvDbIdMapping::createObject(),
                                     KvDb::kDrcIgnore);
       }},
      {"wblock", [&] { drawing->wblock({reference}, {}); }},
      {"insert", [&] { drawing->insert(L"Other", other); }},
      {"be inserted", [&] { other->insert(KvGeMatrix3d(), drawing); }},
      {"save",
       [&] {
         fileOf(drawing, {KvDb::kDwg, KvDb::vAC15});
       }},
  };
  OfDrawing ofDrawing;
  OfApplication ofApplication;
  // The reactor of the application is attached before the first drawing is made and also hears
  // what is not meant for the count, so it must have something harmless to call.
  g_hear = [] {};
  kvrxEvent()->addReactor(&ofApplication);
  for (const auto& [name, operation] : cases)
    for (int last = 1, heard = 1; heard >= last; last *= 4) {
      SCOPED_TRACE(testing::Message() << name << ", notice " << last);
      drawing = database = services.createDatabase();
      fill();
      // A second drawing to copy into and to insert from or into. It is made new in each round,
      // since a case may have changed it or left it half done.
      other = services.createDatabase();
      drawing->startUndoRecord();
      drawing->addReactor(&ofDrawing);
      heard = 0;
      // Counting begins after the preparations, so that `last` refers to notices of the operation
      // itself.
      g_hear = [&] {
        if (++heard == last) database.release();
      };
      const KvResult thrown = errorCodeOf(operation);
      // An error is accepted if the drawing has been let go; with the drawing still there the
      // operation has to succeed.
      EXPECT_TRUE(thrown == eOk || database.isNull()) << thrown;
      // Silenced before the drawing ends, because notices of its end could lift `heard` to `last`
      // and add a round.
      g_hear = [] {};
      database.release();
    }
  // The event source outlives this test, whereas `ofApplication` is a local object.
  kvrxEvent()->removeReactor(&ofApplication);
}

} // namespace
