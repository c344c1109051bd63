/*
 * Checks that a list of values read from an object can be given back without a trace, and that a
 * refused list leaves none either. A test reads an object with ValueList::of, edits the shared
 * items or adds and removes some, and hands the list to ValueList::give. A refusal comes as an
 * exception, which errorCodeOf turns into a code. DrawingImage snapshots from before and after are
 * compared by sameDrawings.
 */
#include "DbBlockReference.h"
#include "DbBlockTableRecord.h"
#include "DbDimStyleTable.h"
#include "DbObjectReactor.h"
#include "DbTextStyleTableRecord.h"
#include "KvScopedValue.h"
#include "ValueLists.h"
#include <limits>

TEST_F(ValueLists, ChangeNothingIfNothingWasChangedInThem) {
  // An RGB colour puts a value that is no plain index into the round trip. It is set before the
  // snapshot.
  openAs<KvDbDimStyleTableRecord>(firstOf(L"AcDbDimStyleTableRecord"))->setDimclrt(everything::rgb(12, 200, 100));
  const DrawingImage before(drawing);
  for (KvDbHandle handle = 1; handle < drawing->handseed(); ++handle) {
    const KvDbObjectPtr object = drawing->getKvDbObjectId(handle).openObject(KvDb::kForWrite);
    if (object.isNull()) continue;
    SCOPED_TRACE(object->isA()->name().toUtf8());
    Items items = ValueList::of(object);
    items.insert(items.begin(), KvResBuf::newRb(KvResBuf::kDxfEnd, object->objectId())); // scripts may begin so
    EXPECT_EQ(ValueList::give(object, items), eOk);
  }
  EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing), [](const DrawingImage::Difference& each) {
    return each.name.find("ContextData") != std::string::npos && each.value == "#5"; // their version in DXF files
  }));
}

TEST_F(ValueLists, ChangeNothingIfTheyAreRefused) {
  const KvDbObjectId id = firstOf(L"AcDbBlockReference");
  drawing->startUndoRecord();
  const KvDbBlockReferencePtr reference = openAs<KvDbBlockReference>(id);
  // Read before the rotation changes, so this list still holds the old angle. If give wrote some
  // values before it refused, 0.5 would be lost and the comparison below would fail.
  const Items items = ValueList::of(reference);
  reference->setRotation(0.5);
  reference->setXData(everything::list({KvResBuf::newRb(1001, L"SURVEY"), KvResBuf::newRb(1070, KvInt16(7))}));
  const DrawingImage before(drawing);
  // The vector is const, but its items are shared pointers and can be changed in place. The scale
  // is acceptable, the block name is not: a refusal must hold back both.
  itemOf(items, L"AcDbBlockReference", 41)->setDouble(25);
  itemOf(items, L"AcDbBlockReference", 2)->setString(L"Nowhere");
  EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(reference, items); }), eKeyNotFound);
  Items withColorAtEnd = ValueList::of(reference); // behind the extended data
  withColorAtEnd.push_back(KvResBuf::newRb(62, KvInt16(4)));
  EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(reference, withColorAtEnd); }), eBadDxfSequence);
  EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing)));
  // An empty name is accepted where an unknown one is not. The scale of 25 still waits in the same
  // list and now arrives.
  itemOf(items, L"AcDbBlockReference", 2)->setString(L"");
  EXPECT_EQ(ValueList::give(reference, items), eOk);
  EXPECT_TRUE(reference->blockTableRecord().isNull());
  EXPECT_EQ(reference->scaleFactors().sx, 25);
}

TEST_F(ValueLists, NotifyReactorsOnceWhenTheObjectCloses) {
  struct Reactor : KvDbObjectReactor {
    int times = 0;
    KvString typeface;
    // Reads the font at the moment of the notice, so the test sees what the object held then, not
    // later.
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
      // The inner scope matters: the object closes when this pointer is released, and the notice
      // is sent then, not before.
      const KvDbObjectPtr object = openAs(id);
      const Items items = ValueList::of(object);
      for (const KvResBufPtr& item : items)
        if (item->restype() == 1000 && item->getString() == L"Arial") item->setString(L"Times");
      EXPECT_EQ(ValueList::give(object, items), eOk);
      EXPECT_EQ(reactor.times, 0);
    }
    EXPECT_EQ(reactor.times, 1) << KvString(cls).toUtf8();
    EXPECT_EQ(reactor.typeface, id.objectClass() == KvDbTextStyleTableRecord::desc() ? L"Times" : L"");
    // The reactor lives on the stack of this round, so it must be detached before the round ends.
    openAs(id, KvDb::kForRead)->removeReactor(&reactor);
  }
}

TEST_F(ValueLists, CannotChangeWhatIsNotInterpreted) {
  const KvDbEntityPtr text = kvrxCreateObject(L"AcDbMText");
  openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())->appendKvDbEntity(text);
  Items items = ValueList::of(text);
  items.insert(items.begin(), KvResBuf::newRb(KvResBuf::kDxfEnd, text->objectId())); // scripts may begin so
  itemOf(items, L"AcDbEntity", 8)->setString(everything::kWalls);
  EXPECT_EQ(ValueList::give(text, items), eOk);
  EXPECT_EQ(text->layer(), everything::kWalls);
  items.push_back(KvResBuf::newRb(1, L"New"));
  EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(text, items); }), eNotImplemented);
  // The list now ends 100, 1; the insertion further down makes that 1001, 1070, 100, 1. The answer
  // stays eNotImplemented, even where a class marker follows extended data.
  items.insert(items.end() - 1, KvResBuf::newRb(100, L"AcDbMText"));
  EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(text, items); }), eNotImplemented);
  items.insert(items.end() - 2, {KvResBuf::newRb(1001, L"ACAD"), KvResBuf::newRb(1070, KvInt16(7))});
  EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(text, items); }), eNotImplemented);

  const KvDbObjectPtr style = openAs(firstOf(L"AcDbTableStyle"));
  items = ValueList::of(style);
  items.insert(items.begin(), KvResBuf::newRb(KvResBuf::kDxfEnd, style->objectId()));
  EXPECT_EQ(ValueList::give(style, items), eOk);
  items.push_back(KvResBuf::newRb(3, L"New"));
  EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(style, items); }), eNotImplemented);

  // Holds the version at AC12 until the test ends, so the list of the solid is both read and given
  // under it.
  const KvScopedValue old(ValueList::version, KvDb::vAC12);
  const KvDbEntityPtr solid = kvrxCreateObject(L"AcDbSolid");
  openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())->appendKvDbEntity(solid);
  EXPECT_EQ(ValueList::give(solid, ValueList::of(solid)), eOk);
}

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
  // A null replacement drops the item, any other takes its place. Each round reads a fresh list,
  // so just one value is wrong at a time.
  for (const auto& [cls, code, inPlaceOf, result] : kRefused) {
    const KvDbObjectPtr object = openAs(firstOf(cls));
    Items items = ValueList::of(object);
    // itemOf returns a bare pointer, so the position for erasing or replacing is found again by
    // comparing addresses.
    const auto item = std::ranges::find(items, itemOf(items, cls, code), [](const auto& each) { return each.get(); });
    if (inPlaceOf.isNull())
      items.erase(item);
    else
      *item = inPlaceOf;
    EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(object, items); }), result) << code;
  }
  EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing)));
}
