// Reactors that interfere with operations, at each notification in turn.
#include "DbDatabaseReactor.h"
#include "DbDictionary.h"
#include "DbEntityExtensions.h"
#include "DbField.h"
#include "DbIdMapping.h"
#include "DbLayerTableRecord.h"
#include "DbLayout.h"
#include "DbLayoutManager.h"
#include "DbXrecord.h"
#include "ResBuf.h"
#include "SameDrawings.h"
#include "TestReferences.h"

namespace {

struct Refusal {};

class Interference : public References {
protected:
  Interference() {
    addDefinition(L"NUMBER");
    addDefinition(L"NAME");
    window = addBlock(L"Window");
    addLine(window, {}, {1, 0, 0});
    addLine(window, {}, {0, 1, 0});
    block(window)->appendKvDbEntity(text<KvDbAttributeDefinition>());
    reference = place(door, {1, 2, 0})->objectId();
    polyline = addToModel(oldPolyline());
    shape = addToModel(line());
    note = addToModel(text());
    otherPolyline = addToModel(oldPolyline());
    otherReference = place(window)->objectId();
    layer = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Walls");
    root()->setAt(L"Notes", KvDbXrecord::createObject());
    database->newRegApp(L"SURVEY");
    database->clearUndo();
    database->addReactor(&reactor);
  }
  ~Interference() override { database->removeReactor(&reactor); }
  KvDbDictionaryPtr root() const { return openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId()); }
  KvDbObjectId addToModel(const KvDbEntityPtr& entity) {
    return block(database->getModelSpaceId())->appendKvDbEntity(entity);
  }

  struct Reactor : KvDbDatabaseReactor { // throws at the n-th notification of a change to come
    int countdown = 0;
    void objectOpenedForModify(const KvDbDatabase*, const KvDbObject*) override {
      if (countdown > 0 && --countdown == 0) throw Refusal();
    }
  };
  KvStaticRxObject<Reactor> reactor;
  KvDbObjectId reference, polyline, shape, note, otherReference, otherPolyline, window, layer;
};

// What a reactor refuses leaves nothing behind.
TEST_F(Interference, refusedMeansRefused) {
  const KvGeMatrix3d turned = KvGeMatrix3d::rotation(1, KvGeVector3d::kXAxis, {3, 3, 3});
  const auto entity = [](const KvDbObjectId& id) { return openAs<KvDbEntity>(id); };
  const auto annotate = [](const KvDbObjectPtr& object) {
    (void)KvDbAnnotativeObjectPE::cast(object)->setAnnotativeState(object, true);
  };
  const std::pair<const char*, std::function<void()>> operations[] = {
      // --- entities with parts
      {"transform a reference", [&] { (void)entity(reference)->transformBy(turned); }},
      {"transform a polyline", [&] { (void)entity(polyline)->transformBy(turned); }},
      {"layer of a reference", [&] { (void)entity(reference)->setLayer(layer); }},
      {"layer of a polyline", [&] { (void)entity(polyline)->setLayer(layer); }},
      {"colour", [&] { (void)entity(polyline)->setColorIndex(3); }},
      {"true colour", [&] { (void)entity(polyline)->setColor(KvCmColor(KvCmEntityColor::kByBlock)); }},
      {"linetype", [&] { (void)entity(polyline)->setLinetype(L"Continuous"); }},
      {"linetype scale", [&] { (void)entity(polyline)->setLinetypeScale(3); }},
      {"line weight", [&] { (void)entity(polyline)->setLineWeight(KvDb::LineWeight(50)); }},
      {"material", [&] { (void)entity(polyline)->setMaterial(L"Global"); }},
      {"visibility", [&] { (void)entity(polyline)->setVisibility(KvDb::kInvisible); }},
      {"all properties", [&] { entity(polyline)->setPropertiesFrom(entity(shape)); }},
      {"copy a polyline", [&] { openAs(polyline)->copyFrom(openAs(otherPolyline, KvDb::kForRead)); }},
      {"copy a reference", [&] { openAs(reference)->copyFrom(openAs(otherReference, KvDb::kForRead)); }},
      {"erase a reference", [&] { (void)openAs(reference)->erase(); }},

      // --- blocks and layouts
      {"block of a reference", [&] { openAs<KvDbBlockReference>(reference)->setBlockTableRecord(window); }},
      {"add a reference", [&] { place(window); }},
      {"copy a block", [&] { block(door)->copyFrom(block(window)); }},
      {"explode into a block", [&] { (void)entity(polyline)->explodeToBlock(block(window)); }},
      {"create a layout", [&] { database->createLayout(L"Roof"); }},
      {"delete a layout", [&] { database->deleteLayout(L"Layout2"); }},
      {"switch the layout", [&] { database->setCurrentLayout(L"Layout1"); }},
      {"copy a layout",
       [&] {
         const KvDbLayoutPtr original = openAs<KvDbLayout>(database->findLayoutNamed(L"Layout1"), KvDb::kForRead);
         if (services.layoutManager()->cloneLayout(database, original, L"Copy").isNull()) throw Refusal();
       }},

      // --- data of objects
      {"replace an entry", [&] { root()->setAt(L"Notes", KvDbXrecord::createObject()); }},
      {"create an xrecord", [&] { openAs(shape)->createXrecord(L"Notes"); }},
      {"binary data",
       [&] {
         (void)openAs(shape)->setBinaryData(L"Data", {1, 2});
       }},
      {"extended data", [&] { openAs(shape)->setXData(KvResBuf::newRb(1001, L"SURVEY")); }},
      {"field", [&] { openAs(shape)->setField(L"TEXT", KvDbField::createObject()); }},
      {"annotative block", [&] { annotate(openAs(window)); }},
      {"annotative text", [&] { annotate(openAs(note)); }},
  };
  for (const auto& [name, run] : operations) {
    SCOPED_TRACE(name);
    const DrawingImage before(database);
    bool isOver = false;
    for (int notice = 1; !isOver; ++notice) {
      database->startUndoRecord();
      reactor.countdown = notice;
      bool isRefused = false;
      try {
        run();
      } catch (const Refusal&) {
        isRefused = true;
      }
      isOver = std::exchange(reactor.countdown, 0) > 0;
      if (!isRefused) database->undo(); // the notice came after the change
      const auto same = sameDrawings(before, DrawingImage(database));
      EXPECT_TRUE(same) << "refused at notice " << notice;
      isOver |= !same;
    }
  }
}

} // namespace
