#include "Audits.h"
#include "DbBlockBegin.h"
#include "DbBlockReference.h"
#include "DbBlockTableRecord.h"
#include "DbDictionary.h"
#include "DbLayerTableRecord.h"
#include "DbLayout.h"
#include "DbLine.h"
#include "DbLinetypeTableRecord.h"
#include "DbObjectReactor.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbMaterial.h"
#include "DbSymUtl.h"
#include "DbTextStyleTableRecord.h"
#include "DbViewport.h"
#include "DbXrecord.h"
#include "DbRoot/KvAuditInfo.h"
#include "DrawingWithEverything.h"
#include "SameDrawings.h"
#include "KvScopedValue.h"
#include "TestDrawing.h"
#include "ValueList.h"
#include <functional>
#include <map>
#include <limits>

namespace {

using Items = std::vector<KvResBufPtr>;

// The first item with this code after the marker of a class; it must exist.
KvResBuf* itemOf(const Items& items, const KvChar* marker, int code) {
  const auto begin = std::ranges::find_if(
      items, [&](const auto& each) { return each->restype() == 100 && each->getString() == marker; });
  const auto item = std::find_if(begin, items.end(), [&](const auto& each) { return each->restype() == code; });
  return items.at(static_cast<size_t>(item - items.begin()));
}

Items::iterator mviewOf(Items& items) { // the view in the extended data
  return std::ranges::find_if(
      items, [](const auto& item) { return item->restype() == 1000 && item->getString() == L"MVIEW"; });
}

// From the marker of the first class on, as for a new object.
Items withoutHead(const Items& items) {
  return Items(std::ranges::find(items, 100, [](const auto& item) { return item->restype(); }), items.end());
}

struct Notices : KvStaticRxObject<KvDbObjectReactor> {
  void modified(const KvDbObject*) override { ++number; }
  int number = 0;
};

class ValueLists : public TestDrawing {
protected:
  ValueLists() { drawing = drawingWithEverything(services); }

  KvDbObjectId firstOf(const KvChar* cls) const {
    for (KvDbHandle handle = 1; handle < drawing->handseed(); ++handle)
      if (const KvDbObjectPtr object = drawing->getKvDbObjectId(handle).openObject();
          !object.isNull() && object->isA()->name() == cls)
        return object->objectId();
    return KvDbObjectId();
  }
  KvDbObjectId layerOf(const KvChar* name) const { return KvDbSymUtil::getLayerId(name, drawing); }
  KvDbObjectId layoutOf(const KvChar* name) const {
    return openAs<KvDbDictionary>(drawing->getLayoutDictionaryId(false))->getAt(name);
  }

  KvDbDatabasePtr drawing;
};

KvResult rename(const KvDbObjectId& id, const KvString& name) {
  const KvDbObjectPtr object = id.safeOpenObject(KvDb::kForWrite);
  const Items items = ValueList::of(object);
  const bool isLayout = object->isKindOf(KvDbLayout::desc());
  itemOf(items, object->isA()->name().c_str(), isLayout ? 1 : 2)->setString(name);
  KvResult result = eOk;
  const KvResult thrown = errorCodeOf([&] { result = ValueList::give(object, items); });
  return thrown != eOk ? thrown : result;
}

} // namespace

TEST_F(ValueLists, ChangeNothingIfNothingWasChangedInThem) {
  const DrawingImage before(drawing);
  for (KvDbHandle handle = 1; handle < drawing->handseed(); ++handle) {
    const KvDbObjectPtr object = drawing->getKvDbObjectId(handle).openObject(KvDb::kForWrite);
    if (object.isNull()) continue;
    SCOPED_TRACE(object->isA()->name().toUtf8());
    EXPECT_EQ(ValueList::give(object, ValueList::of(object)), eOk);
  }
  EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing), [](const DrawingImage::Difference& each) {
    return each.name.find("ContextData") != std::string::npos && each.value == "#5"; // their version in DXF files
  }));
}

TEST_F(ValueLists, RenameLikeTheSetters) {
  const DrawingImage before(drawing);
  const KvDbObjectId walls = layerOf(everything::kWalls), door = firstOf(L"AcDbBlockReference"),
                     block = openAs<KvDbBlockReference>(door)->blockTableRecord(), sheet = layoutOf(L"Layout1");
  const struct {
    KvDbObjectId id;
    KvString name;
    KvResult result;
  } kRefused[] = {{walls, everything::kRoof, eDuplicateRecordName},
                  {walls, L"", eEmptyName},
                  {walls, L"a/b", eInvalidName},
                  {drawing->getLayerZeroId(), L"Ground", eInvalidInput},
                  {drawing->getLinetypeByLayerId(), L"Own", eInvalidInput},
                  {block, L"", eEmptyName},
                  {sheet, L"Layout2", eLayoutNameInUse},
                  {sheet, L"A:B", eBadLayoutName}};
  for (const auto& [id, name, result] : kRefused) EXPECT_EQ(rename(id, name), result) << name.toUtf8();
  EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing)));

  for (const KvDbObjectId& id : {walls, block, sheet}) EXPECT_EQ(rename(id, L"Ground floor"), eOk);
  EXPECT_EQ(layerOf(L"GROUND FLOOR"), walls);
  EXPECT_EQ(KvDbSymUtil::getBlockId(L"Ground floor", drawing), block);
  EXPECT_EQ(layoutOf(L"Ground floor"), sheet);
  EXPECT_EQ(rename(walls, L"GROUND floor"), eOk);
  EXPECT_EQ(openAs<KvDbLayerTableRecord>(walls)->getName(), L"GROUND floor");
}

// What the application has changed before, while the object was open, stays.
TEST_F(ValueLists, ChangeNothingIfTheyAreRefused) {
  const KvDbObjectId id = firstOf(L"AcDbBlockReference");
  drawing->startUndoRecord();
  const KvDbBlockReferencePtr reference = openAs<KvDbBlockReference>(id);
  const Items items = ValueList::of(reference);
  reference->setRotation(0.5);
  reference->setXData(everything::list({KvResBuf::newRb(1001, L"SURVEY"), KvResBuf::newRb(1070, KvInt16(7))}));
  const DrawingImage before(drawing);
  itemOf(items, L"AcDbBlockReference", 41)->setDouble(25);
  itemOf(items, L"AcDbBlockReference", 2)->setString(L"Nowhere");
  EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(reference, items); }), eKeyNotFound);
  EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing)));
  itemOf(items, L"AcDbBlockReference", 2)->setString(L"");
  EXPECT_EQ(ValueList::give(reference, items), eOk);
  EXPECT_TRUE(reference->blockTableRecord().isNull());
  EXPECT_EQ(reference->scaleFactors().sx, 25);
}

// They see the whole change: some classes take more from the list when the groups have been read.
TEST_F(ValueLists, NotifyReactorsOnceWhenTheObjectCloses) {
  struct Reactor : KvDbObjectReactor {
    int times = 0;
    KvString typeface;
    void modified(const KvDbObject* object) override {
      ++times;
      bool bold, italic;
      int characterSet, pitch;
      if (const KvDbTextStyleTableRecordPtr style = KvDbTextStyleTableRecord::cast(object); !style.isNull())
        style->font(typeface, bold, italic, characterSet, pitch);
    }
  };
  for (const KvChar* cls : {L"AcDbTextStyleTableRecord", L"AcDbViewport", L"AcDb2dPolyline"}) {
    KvStaticRxObject<Reactor> reactor;
    const KvDbObjectId id = firstOf(cls);
    if (const auto style = KvDbTextStyleTableRecord::cast(openAs(id)); !style.isNull())
      style->setFont(L"Arial", false, false, 0, 0);
    openAs(id, KvDb::kForRead)->addReactor(&reactor);
    {
      const KvDbObjectPtr object = openAs(id);
      const Items items = ValueList::of(object);
      for (const KvResBufPtr& item : items)
        if (item->restype() == 1000 && item->getString() == L"Arial") item->setString(L"Times");
      EXPECT_EQ(ValueList::give(object, items), eOk);
      EXPECT_EQ(reactor.times, 0);
    }
    EXPECT_EQ(reactor.times, 1) << KvString(cls).toUtf8();
    EXPECT_EQ(reactor.typeface, id.objectClass() == KvDbTextStyleTableRecord::desc() ? L"Times" : L"");
    openAs(id, KvDb::kForRead)->removeReactor(&reactor);
  }
// Objects are given as the entries of a dictionary: a name and an id each.
TEST_F(ValueLists, ChangeEntriesLikeTheFunctionsOfADictionary) {
  const KvDbDictionaryPtr root = openAs<KvDbDictionary>(drawing->getNamedObjectsDictionaryId()),
                          notes = KvDbDictionary::createObject();
  root->setAt(L"NOTES", notes);
  const auto newNote = [&] { return drawing->addKvDbObject(KvDbXrecord::createObject()); };
  const KvDbObjectId a = newNote(), b = newNote(), c = newNote(), sheet = layoutOf(L"Layout1");
  const auto give = [&](KvDbDictionary* to, const std::vector<std::pair<KvString, KvDbObjectId>>& entries) {
    Items items = ValueList::of(to);
    std::erase_if(items, [](const auto& item) { return item->restype() == 3 || item->restype() == 350; });
    for (const auto& [name, id] : entries) {
      items.push_back(KvResBuf::newRb(3, name));
      items.push_back(KvResBuf::newRb(350));
      items.back()->setObjectId(id);
    }
    return errorCodeOf([&] { EXPECT_EQ(ValueList::give(to, items, drawing), eOk); });
  };
  EXPECT_EQ(give(notes, {{L"a", a}, {L"b", b}, {L"*", c}}), eOk);
  EXPECT_EQ(give(notes, {{L"a", b}, {L"b", a}, {L"*A1", c}}), eOk);
  EXPECT_EQ(notes->getAt(L"a"), b);
  EXPECT_EQ(notes->getAt(L"*A1"), c);
  EXPECT_EQ(a->ownerId(), notes->objectId());
  EXPECT_TRUE(openAs(a)->hasPersistentReactor(notes->objectId()));

  const DrawingImage before(drawing);
  const struct {
    KvString name;
    KvDbObjectId id;
    KvResult result;
  } kRefused[] = {
      {L"A", newNote(), eDuplicateKey},        {L"again", b, eDuplicateKey}, {L"", a, eEmptyName},
      {L"new", KvDbObjectId(), eNullObjectId}, {L"new", sheet, eWrongOwner}, {L"new", root->objectId(), eWrongOwner}};
  for (const auto& [name, id, result] : kRefused)
    EXPECT_EQ(give(notes, {{L"a", b}, {name, id}}), result) << name.toUtf8();
  EXPECT_EQ(give(KvDbDictionaryPtr(KvDbDictionary::createObject()), {{L"a", b}}), eWrongOwner);
  EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing)));

  const KvDbDictionaryPtr layouts = openAs<KvDbDictionary>(drawing->getLayoutDictionaryId(false));
  EXPECT_EQ(give(layouts, {{L"Model", layoutOf(L"Model")}, {L"Layout2", sheet}, {L"Layout1", layoutOf(L"Layout2")}}),
            eOk);
  EXPECT_EQ(openAs<KvDbLayout>(sheet)->getLayoutName(), L"Layout2");
  EXPECT_EQ(give(notes, {{L"b", newNote()}}), eOk);
  EXPECT_TRUE(a.isErased()); // replaced
  EXPECT_FALSE(b.isErased());
  KvDbAuditInfo audit;
  drawing->auditDatabase(&audit);
  EXPECT_EQ(audit.numErrors(), 0);
}

TEST_F(ValueLists, RenameMaterialsWithTheirEntries) {
  const KvDbDictionaryPtr materials = openAs<KvDbDictionary>(drawing->getMaterialDictionaryId(true));
  const KvDbMaterialPtr brick = openAs<KvDbMaterial>(materials->getAt(L"Brick"));
  const Items items = ValueList::of(brick);
  itemOf(items, L"AcDbMaterial", 1)->setString(L"Global");
  EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(brick, items); }), eUnknownState); // as for setName
  itemOf(items, L"AcDbMaterial", 1)->setString(L"Stone");
  EXPECT_EQ(ValueList::give(brick, items), eOk);
  EXPECT_EQ(brick->name(), L"Stone");
  EXPECT_EQ(materials->getAt(L"Stone"), brick->objectId());
}

// Files with such values are repaired.
TEST_F(ValueLists, AreRefusedIfTheirValuesCannotBeKept) {
  const DrawingImage before(drawing);
  const auto infinite = KvResBuf::newRb(10, KvGePoint3d(0, std::numeric_limits<double>::infinity(), 0));
  const struct {
    const KvChar* cls;
    int code;              // of the first item in the class
    KvResBufPtr inPlaceOf; // or null to leave it out
    KvResult result;
  } kRefused[] = {
      {L"AcDbGeoData", 13, nullptr, eInvalidInput},
      {L"AcDbSortentsTable", 331, nullptr, eNullObjectId},
      {L"AcDbSpatialFilter", 10, infinite, eInvalidInput},
      {L"AcDbXrecord", 1, KvResBuf::newRb(1, KvString(std::wstring(70000, L'x').c_str())), eXdataSizeExceeded}};
  for (const auto& [cls, code, inPlaceOf, result] : kRefused) {
    const KvDbObjectPtr object = openAs(firstOf(cls));
    Items items = ValueList::of(object);
    const auto item = std::ranges::find(items, itemOf(items, cls, code), [](const auto& each) { return each.get(); });
    if (inPlaceOf.isNull())
      items.erase(item);
    else
      *item = inPlaceOf;
    EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(object, items); }), result) << code;
  }
  EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing)));
}

TEST_F(ValueLists, CannotChangeWhatIsNotInterpreted) {
  const KvDbEntityPtr text = kvrxCreateObject(L"AcDbMText");
  openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())->appendKvDbEntity(text);
  Items items = ValueList::of(text);
  itemOf(items, L"AcDbEntity", 8)->setString(everything::kWalls);
  EXPECT_EQ(ValueList::give(text, items), eOk);
  EXPECT_EQ(text->layer(), everything::kWalls);
  items.push_back(KvResBuf::newRb(100, L"AcDbMText"));
  items.push_back(KvResBuf::newRb(1, L"New"));
  EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(text, items); }), eNotImplemented);

  const KvScopedValue old(ValueList::version, KvDb::vAC12);
  const KvDbEntityPtr solid = kvrxCreateObject(L"AcDbSolid");
  openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())->appendKvDbEntity(solid);
  EXPECT_EQ(ValueList::give(solid, ValueList::of(solid)), eOk);
}

// A copy keeps its own owner, reactors and extension dictionary.
TEST_F(ValueLists, CopyEntities) {
  std::map<const KvRxClass*, Items> lists;
  for (KvDbHandle handle = 1; handle < drawing->handseed(); ++handle) {
    const KvDbEntityPtr entity = KvDbEntity::cast(drawing->getKvDbObjectId(handle).openObject(KvDb::kForWrite));
    if (entity.isNull() || entity->isKindOf(KvDbBlockBegin::desc())) continue;
    SCOPED_TRACE(entity->isA()->name().toUtf8());
    const KvDbObjectId owner = entity->ownerId(), extension = entity->extensionDictionary();
    const Items& items = lists.try_emplace(entity->isA(), ValueList::of(entity)).first->second;
    EXPECT_EQ(ValueList::give(entity, items), eOk);
    EXPECT_EQ(entity->ownerId(), owner);
    EXPECT_EQ(entity->extensionDictionary(), extension);
  }
  expectOnlyFixed(0, [this](KvDbAuditInfo* info) { drawing->auditDatabase(info); });

  const KvDbLinePtr line = openAs<KvDbLine>(firstOf(L"AcDbLine"));
  line->createExtensionDictionary();
  line->addPersistentReactor(layerOf(L"0"));
  const Items items = ValueList::of(line);
  itemOf(items, L"AcDbEntity", 8)->setString(L"Copies");
  const KvDbDatabasePtr other = services.createDatabase();
  for (KvDbDatabase* target : {drawing.get(), other.get()})
    for (const bool isAdded : {false, true}) {
      const KvDbLinePtr copy = KvDbLine::createObject();
      const KvDbBlockTableRecordPtr model = openAs<KvDbBlockTableRecord>(target->getModelSpaceId());
      if (isAdded) model->appendKvDbEntity(copy);
      EXPECT_EQ(ValueList::give(copy, items, target), eOk);
      if (!isAdded) model->appendKvDbEntity(copy);
      EXPECT_EQ(copy->ownerId(), model->objectId());
      EXPECT_TRUE(copy->extensionDictionary().isNull() && copy->getPersistentReactors().isEmpty());
      EXPECT_EQ(copy->endPoint(), line->endPoint());
      EXPECT_EQ(copy->layer(), L"Copies");
    }

  const KvDbObjectId former = line->extensionDictionary(),
                     next = drawing->addKvDbObject(KvDbDictionary::createObject());
  (*std::ranges::find(items, 360, [](const KvResBufPtr& item) { return item->restype(); }))->setObjectId(next);
  EXPECT_EQ(ValueList::give(line, items), eOk);
  EXPECT_EQ(line->extensionDictionary(), next);
  EXPECT_TRUE(former.isErased());
}

TEST_F(ValueLists, RefuseWhatEntitiesCannotBeGiven) {
  const KvDbObjectId line = firstOf(L"AcDbLine"), reference = firstOf(L"AcDbBlockReference"),
                     layer = drawing->getLayerZeroId();
  const struct {
    KvDbObjectId id;
    KvResBufPtr value; // follows the layer, or the name of the block
    KvResult result;
  } kRefused[] = {{line, KvResBuf::newRb(347, layer), eWrongClass},
                  {line, KvResBuf::newRb(348, layer), eWrongClass},
                  {line, KvResBuf::newRb(390, layer), eWrongClass},
                  {reference, KvResBuf::newRb(2, L"Nowhere"), eKeyNotFound},
                  {reference, KvResBuf::newRb(70, KvInt16(3)), eNotImplemented}}; // several columns
  const DrawingImage before(drawing);
  for (const auto& [id, value, result] : kRefused)
    for (const bool isNew : {false, true}) {
      const KvDbEntityPtr entity = openAs(id);
      Items items = ValueList::of(entity);
      itemOf(items, L"AcDbEntity", 8)->setString(L"New");
      const KvResBuf* previous =
          id == line ? itemOf(items, L"AcDbEntity", 8) : itemOf(items, L"AcDbBlockReference", 71);
      items.insert(std::ranges::find(items, previous, &KvResBufPtr::get) + 1, value);
      const KvDbObjectPtr target = isNew ? entity->isA()->create() : KvRxObjectPtr(entity);
      EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(target, items, drawing); }), result) << value->restype();
      EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing)));
    }
  const KvDbObjectPtr style = openAs(firstOf(L"AcDbTableStyle"));
  items = ValueList::of(style);
  EXPECT_EQ(ValueList::give(style, items), eOk);
  items.push_back(KvResBuf::newRb(3, L"New"));
  EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(style, items); }), eNotImplemented);
}

// They contain the view twice: in groups, and in extended data as older files do.
TEST_F(ValueLists, ChangeTheViewOfAViewport) {
  const KvDbViewportPtr viewport = openAs<KvDbViewport>(firstOf(L"AcDbViewport"));
  Items items = ValueList::of(viewport);
  itemOf(items, L"AcDbViewport", 45)->setDouble(12);
  itemOf(items, L"AcDbViewport", 51)->setDouble(0.75);
  EXPECT_EQ(ValueList::give(viewport, items), eOk);
  EXPECT_EQ(viewport->viewHeight(), 12);
  EXPECT_EQ(viewport->twistAngle(), 0.75);

  constexpr size_t kHeight = 6; // after the name "MVIEW"
  items = ValueList::of(viewport);
  const auto name = mviewOf(items);
  name[kHeight]->setDouble(30);
  EXPECT_EQ(ValueList::give(viewport, items), eOk);
  EXPECT_EQ(viewport->viewHeight(), 30);
}

TEST_F(ValueLists, ChangeAViewportAtOnceAndKeepItsOtherExtendedData) {
  const KvDbObjectId id = firstOf(L"AcDbViewport");
  openAs<KvDbViewport>(id)->setSnapIsoPair(2);
  openAs<KvDbViewport>(id)->setXData(everything::list(
      {KvResBuf::newRb(1001, L"ACAD"), KvResBuf::newRb(1000, L"Own"), KvResBuf::newRb(1070, KvInt16(7))}));
  Notices notices;
  openAs(id)->addReactor(&notices);
  for (const bool changesView : {false, true}) {
    Items items = ValueList::of(openAs(id));
    items.erase(mviewOf(items) + 8); // the others are in the wrong places now
    if (changesView) itemOf(items, L"AcDbViewport", 45)->setDouble(12);
    const KvGePoint2d center = openAs<KvDbViewport>(id)->viewCenter();
    notices.number = 0;
    EXPECT_EQ(ValueList::give(openAs(id), items), eOk);
    EXPECT_EQ(notices.number, 1);
    const KvDbViewportPtr viewport = openAs<KvDbViewport>(id);
    EXPECT_EQ(viewport->viewCenter(), center);
    EXPECT_EQ(viewport->viewHeight() == 12, changesView);
    EXPECT_EQ(viewport->snapIsoPair(), 2);
    EXPECT_EQ(viewport->xData(L"ACAD")->last()->getInt16(), 7);
  }
  openAs(id)->removeReactor(&notices);
}

TEST_F(ValueLists, CopyAViewportThatIsNotInADrawingYet) {
  const KvDbViewportPtr original = openAs<KvDbViewport>(firstOf(L"AcDbViewport")), copy = KvDbViewport::createObject();
  original->setTwistAngle(0.5);
  EXPECT_EQ(ValueList::give(copy, withoutHead(ValueList::of(original)), drawing), eOk);
  EXPECT_EQ(copy->viewHeight(), original->viewHeight());
  EXPECT_EQ(copy->twistAngle(), 0.5);
  openAs<KvDbBlockTableRecord>(original->ownerId())->appendKvDbEntity(copy);
  EXPECT_FALSE(original->sunId().isNull());
  EXPECT_NE(copy->sunId(), original->sunId());
}

TEST_F(ValueLists, CheckTheValuesOfAViewportLikeTheSetters) {
  const KvDbObjectId id = firstOf(L"AcDbViewport");
  const DrawingImage before(drawing);
  for (const int size : {40, 41, 45}) {
    const Items items = ValueList::of(openAs(id));
    itemOf(items, L"AcDbViewport", size)->setDouble(0);
    EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(openAs(id), items); }), eInvalidInput) << size;
  }
  Items items = ValueList::of(openAs(id));
  itemOf(items, L"AcDbEntity", 8)->setString(L"a/b");
  EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(openAs(id), items); }), eInvalidName);
  itemOf(items, L"AcDbEntity", 8)->setString(L"0");
  itemOf(items, L"AcDbViewport", 14)->setPoint3d(KvGePoint3d());
  EXPECT_EQ(ValueList::give(openAs(id), items), eOk);
  EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing)));

  const KvDbCirclePtr circle = KvDbCircle::createObject();
  circle->setRadius(20);
  const KvDbObjectId clip = openAs<KvDbBlockTableRecord>(openAs(id)->ownerId())->appendKvDbEntity(circle);
  const KvResBuf* const flags = itemOf(items, L"AcDbViewport", 90);
  items.insert(std::ranges::find_if(items, [&](const auto& item) { return item.get() == flags; }),
               KvResBuf::newRb(340, clip));
  EXPECT_EQ(ValueList::give(openAs(id), items), eOk);
  EXPECT_EQ(openAs<KvDbViewport>(id)->nonRectClipEntityId(), clip);
  EXPECT_TRUE(circle->hasPersistentReactor(id)); // so that the viewport follows it
}

TEST_F(ValueLists, LeaveALayoutItsBlockAndItsViewports) {
  const KvDbObjectId model = layoutOf(L"Model"), sheet = layoutOf(L"Layout1"), other = layoutOf(L"Layout2");
  for (const KvDbObjectId& id : {model, sheet}) { // also with the list of another layout
    const Items items = ValueList::of(openAs(other));
    itemOf(items, L"AcDbLayout", 1)->setString(openAs<KvDbLayout>(id)->getLayoutName());
    EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(openAs(id), withoutHead(items)); }), eBlockConflict);
    itemOf(items, L"AcDbLayout", 330)->setHandle(openAs<KvDbLayout>(id)->getBlockTableRecordId().getHandle());
    itemOf(items, L"AcDbLayout", 11)->setPoint3d({700, 500, 0});
    EXPECT_EQ(ValueList::give(openAs(id), withoutHead(items)), eOk);
    KvDbAuditInfo audit;
    openAs(id)->audit(&audit);
    EXPECT_EQ(audit.numErrors(), 0);
  }
  EXPECT_EQ(drawing->getLIMMAX(), KvGePoint2d(700, 500));

  const KvDbObjectIdArray viewports = openAs<KvDbLayout>(sheet)->getViewportArray();
  for (const KvDbObjectId& viewport : viewports) {
    const Items items = ValueList::of(openAs(sheet));
    itemOf(items, L"AcDbLayout", 331)->setHandle(viewport.getHandle());
    EXPECT_EQ(ValueList::give(openAs(sheet), items), eOk);
    EXPECT_EQ(openAs<KvDbLayout>(sheet)->activeViewportId(), viewport);
  }
}

TEST_F(ValueLists, KeepTheExtendedDataOfAUcsWithRepairedAxes) {
  const KvDbObjectPtr ucs = openAs(firstOf(L"AcDbUCSTableRecord"));
  ucs->setXData(everything::list({KvResBuf::newRb(1001, L"SURVEY"), KvResBuf::newRb(1070, KvInt16(7))}));
  const Items items = ValueList::of(ucs);
  itemOf(items, L"AcDbUCSTableRecord", 11)->setPoint3d({2, 0, 0});
  EXPECT_EQ(ValueList::give(ucs, items), eInvalidInput);
  EXPECT_TRUE(ucs->hasXData(L"SURVEY"));
}
