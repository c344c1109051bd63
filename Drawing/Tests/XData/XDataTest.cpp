// Extended data of objects, as applications use it.
#include "DbLayerTable.h"
#include "DbLayerTableRecord.h"
#include "Tables/DbDrawingTables.h"
#include "DbIdMapping.h"
#include "Ge/KvGeMatrix3d.h"
#include "TestXData.h"

KV_CONS_DEFINE_MEMBERS(Part, KvDbObject, KvDbNewObject<Part>);

TEST_F(XDataTest, belongsToItsApplications) {
  const PartPtr part = open(add());
  EXPECT_TRUE(part->xData().isNull() && !part->hasXData());
  // The application is found whatever the case of its name, and reading gives the name as it was
  // registered: "alpha" comes back as "Alpha".
  part->setXData(list({rb(1001, L"alpha"), rb(1070, KvInt16(1)), rb(1001, L"Beta"), rb(1070, KvInt16(2))}));
  EXPECT_EQ(text(part->xData()), "1001 Alpha, 1070 1, 1001 Beta, 1070 2");
  EXPECT_EQ(text(part->xData(L"BETA")), "1001 Beta, 1070 2");
  EXPECT_TRUE(part->hasXData() && part->hasXData(L"beta") && !part->hasXData(L"Gamma"));

  // Setting data replaces that of the applications named in the list and leaves the others alone.
  // Alpha gets its new values in its old place, Beta stays, and Gamma is added at the end.
  part->setXData(
      list({rb(1001, L"Gamma"), rb(1000, L"x"), rb(1001, L"Alpha"), rb(1000, L"longer"), rb(1070, KvInt16(3))}));
  EXPECT_EQ(text(part->xData()), "1001 Alpha, 1000 longer, 1070 3, 1001 Beta, 1070 2, 1001 Gamma, 1000 x");
  // A name without values removes the data of that application.
  part->setXData(list({rb(1001, L"Alpha"), rb(1001, L"Gamma")}));
  EXPECT_EQ(text(part->xData()), "1001 Beta, 1070 2");

  // A list has to begin with an application, and the application has to be registered. Both
  // refusals leave the data as it was.
  EXPECT_EQ(errorCodeOf([&] { part->setXData(rb(1000, L"x")); }), eInvalidResBuf);
  EXPECT_EQ(errorCodeOf([&] { part->setXData(list({rb(1001, L"Unknown"), rb(1000, L"x")})); }), eRegAppNotFound);
  EXPECT_EQ(text(part->xData()), "1001 Beta, 1070 2");
}

TEST_F(XDataTest, hasASizeLimit) {
  const PartPtr part = open(add());
  // The name of the application does not count: 3 + 3 + 3 + 2 * 8187 = 16383, the largest size
  // allowed.
  const KvResBufPtr largest = list({rb(1001, L"Beta"), rb(1070, KvInt16(2)), rb(1070, KvInt16(2)), // 3 bytes each
                                    rb(1000, KvString(L'x', (16383 - 9) / 2))}); // 3 bytes, and 2 for each character
  part->setXData(largest);
  // For Beta this is one byte too many: 3 for the number, 2 for the brace and 3 + 2 * 8188 for the
  // text make 16384. Alpha's 3 bytes are counted separately, as the limit holds for each
  // application.
  const KvResBufPtr tooLarge = list({rb(1001, L"Alpha"), rb(1070, KvInt16(1)), rb(1001, L"Beta"), rb(1070, KvInt16(2)),
                                     rb(1002, L"{"), rb(1000, KvString(L'x', (16384 - 8) / 2))});
  try {
    part->setXData(tooLarge);
    FAIL();
  } catch (const KvError_XdataSizeExceeded& error) {
    EXPECT_EQ(error.code(), eXdataSizeExceeded);
    EXPECT_EQ(error.id(), part->id());
  }
  // The list is stored one application after another, so the error comes when Alpha is already
  // set. Beta keeps its former data and not a part of the new one.
  EXPECT_EQ(text(part->xData(L"Alpha")), "1001 Alpha, 1070 1") << "it came first";
  EXPECT_TRUE(kvdbCompareRbChains(part->xData(L"Beta"), largest));
}

TEST_F(XDataTest, tellsReactorsOfItsChange) {
  struct Listener : KvDbObjectReactor {
    int heard = 0;
    void modifiedXData(const KvDbObject*) override { ++heard; }
  };
  const KvSmartPtr<Listener> listener = KvRxObjectImpl<Listener>::createObject();
  const KvDbObjectId id = add();
  // The object returned by open is closed at the end of each statement, so the counts below are
  // read when the change is complete.
  open(id)->addReactor(listener);
  open(id)->setNumber(1);
  EXPECT_EQ(listener->heard, 0);
  open(id)->setXData(everyType(L"Alpha", 1));
  EXPECT_EQ(listener->heard, 1);
  // The mark for changed data belongs to one opening of the object and must be gone at the next.
  EXPECT_FALSE(open(id)->isModifiedXData());
}

TEST_F(XDataTest, isUndoneAndRedone) {
  const KvResBufPtr before = everyType(L"Alpha", 1), added = list({rb(1001, L"Newcomer"), rb(1000, L"x")});
  const KvDbObjectId id = add(before);
  // Both rounds must give the same result, whether undo has to bring back the extended data alone
  // or finds it within the image.
  for (const bool withImage : {false, true}) { // an undo image of the whole object
    database->startUndoRecord();
    // The application is registered inside the undo step, so undo takes it back together with the
    // data that names it, and the second round can register it again.
    database->newRegApp(L"Newcomer");
    // This change comes before the data is set, so that the image already exists at that point.
    if (withImage) open(id)->setNumber(5);
    open(id)->setXData(added);
    database->undo();
    EXPECT_TRUE(kvdbCompareRbChains(open(id)->xData(), before));
    database->redo();
    EXPECT_TRUE(kvdbCompareRbChains(open(id)->xData(), list({everyType(L"Alpha", 1), added})));
    // Returns to the state before the step, from which the next round starts.
    database->undo();
    EXPECT_TRUE(kvdbCompareRbChains(open(id)->xData(), before));
  }
}

TEST_F(XDataTest, staysWithTheNameWhenObjectsAreExchanged) {
  const KvResBufPtr one = everyType(L"Alpha", 1), two = everyType(L"Beta", 2);
  const KvDbObjectId a = add(one), b = add(two);
  // With true, the data stays with the id: the other object now has the id a but shows the data
  // one. The second exchange, with false, brings the first object back to a together with the data
  // two that it got meanwhile.
  open(a)->swapIdWith(b, true);
  EXPECT_TRUE(kvdbCompareRbChains(open(a)->xData(), one));
  open(a)->swapIdWith(b, false);
  EXPECT_TRUE(kvdbCompareRbChains(open(a)->xData(), two)) << "it went with the object";

  const PartPtr successor = Part::createObject(), old = open(a);
  // By default the successor takes the data over and the old object is left without any. With
  // false, as used below, both sides keep what they have.
  old->handOverTo(successor);
  EXPECT_TRUE(kvdbCompareRbChains(successor->xData(), two) && !old->hasXData());
  const PartPtr stranger = Part::createObject();
  stranger->setXData(list({rb(1001, L"Alpha"), rb(1070, KvInt16(1))}));
  successor->handOverTo(stranger, false);
  EXPECT_TRUE(text(stranger->xData()) == "1001 Alpha, 1070 1" && kvdbCompareRbChains(successor->xData(), two));
}

TEST_F(XDataTest, bringsItsApplicationsIntoTheDrawing) {
  const PartPtr part = Part::createObject();
  const KvResBufPtr data = list({rb(1001, L"Newcomer"), rb(1000, L"x")});
  // The object is in no drawing yet, so a name that is registered nowhere is accepted here. The
  // application is created when the object is added.
  part->setXData(data);
  EXPECT_EQ(text(part->xData(L"NEWCOMER")), "1001 Newcomer, 1000 x");
  database->addKvDbObject(part);
  EXPECT_FALSE(KvDbSymUtil::getRegAppId(L"Newcomer", database).isNull());
  EXPECT_TRUE(kvdbCompareRbChains(part->xData(), data));
  EXPECT_EQ(part->erase(), eOk);
  // After the erasure the object no longer belongs to the drawing, but its data must still be
  // readable, application name included.
  EXPECT_FALSE(part->isDBRO());
  EXPECT_TRUE(kvdbCompareRbChains(part->xData(), data));
}

TEST_F(XDataTest, namesLayersBeforeTheObjectIsInADrawing) {
  const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
  layer->setName(L"Floors");
  KvDbSymbolTablePtr(database->getLayerTableId().safeOpenObject(KvDb::kForWrite))->add(layer);
  const KvResBufPtr data = list({rb(1001, L"Newcomer"), rb(1003, L"Floors"), rb(1000, L"x")});
  const PartPtr part = Part::createObject();
  // Outside a drawing there is no layer table to look in, so the data can only hold the layer's
  // name until the object is added.
  part->setXData(data);
  EXPECT_TRUE(kvdbCompareRbChains(part->xData(), data));
  // The copies are made while the layer is still held by name. One is added, one takes over an id,
  // and the target is in the drawing already, so the name has to be resolved in three different
  // ways.
  const PartPtr copy = part->clone(), successor = part->clone(), target = open(add());
  target->copyFrom(part);
  database->addKvDbObject(part);
  database->addKvDbObject(copy);
  copy->handOverTo(successor, false);
  for (const PartPtr& each : {part, successor, target}) EXPECT_EQ(text(each->xData()), text(data));
  // Once the object is in the drawing its data refers to the layer itself, so a new name of the
  // layer shows in the data.
  layer->setName(L"Doors");
  EXPECT_EQ(part->xData()->next()->getString(), L"Doors");
}

TEST_F(XDataTest, movesWithTheObject) {
  const KvGePoint3d p(1, 2, 3);
  const PartPtr part = open(add());
  // Sets fresh values before each transformation, so the cases do not build on one another. The
  // returned list starts after the application's name.
  const auto transformed = [&](const KvGeMatrix3d& matrix) { // the values of 1010, 1011, 1012, 1013, 1040, 1041, 1042
    part->setXData(list({rb(1001, L"Alpha"), rb(1010, p), rb(1011, p), rb(1012, p), rb(1013, p), rb(1040, 2.),
                         rb(1041, 2.), rb(1042, 3.)}));
    part->xDataTransformBy(matrix);
    return part->xData()->next();
  };
  // 1010 and 1040 are plain values and stay the same in all cases. Only 1011 follows a
  // translation, while 1041 and 1042 change with the scale.
  const auto expected = [&](const KvGePoint3d& position, const KvGePoint3d& displacement, const KvGePoint3d& direction,
                            double scale) {
    return list({rb(1010, p), rb(1011, position), rb(1012, displacement), rb(1013, direction), rb(1040, 2.),
                 rb(1041, 2 * scale), rb(1042, 3 * scale)});
  };
  const auto scaled = [](double x, double y, double z) {
    KvGeMatrix3d matrix;
    matrix.setCoordSystem({0, 0, 0}, {x, 0, 0}, {0, y, 0}, {0, 0, z});
    return matrix;
  };
  // A stretch by 2 along one axis has the volume factor 2, so lengths grow by its cube root, about
  // 1.26, and 1041 goes from 2 to about 2.52. A mirroring has the factor -1, which turns the sign
  // of the lengths, and it is the only case that changes 1013.
  const struct {
    KvGeMatrix3d matrix;
    KvResBufPtr expected;
  } cases[] = {
      {KvGeMatrix3d::translation({10, 0, 0}), expected({11, 2, 3}, p, p, 1)},
      {scaled(2, 2, 2), expected({2, 4, 6}, {2, 4, 6}, p, 2)},
      {scaled(2, 1, 1), expected({2, 2, 3}, {2, 2, 3}, p, std::cbrt(2))},
      {scaled(-1, 1, 1), expected({-1, 2, 3}, {-1, 2, 3}, {-1, 2, 3}, -1)},
  };
  for (const auto& c : cases) EXPECT_TRUE(kvdbCompareRbChains(transformed(c.matrix), c.expected)) << &c - cases;
}

TEST_F(XDataTest, marksAnnotativeObjects) {
  const PartPtr part = open(add());
  // Without this, setXData would refuse the list with eRegAppNotFound.
  database->newRegApp(L"AcadAnnotative");
  // The second number after the brace decides; the first is 1 in both rounds.
  for (const KvInt16 on : {1, 0}) {
    part->setXData(list({rb(1001, L"AcadAnnotative"), rb(1000, L"AnnotativeData"), rb(1002, L"{"), rb(1070, KvInt16(1)),
                         rb(1070, on), rb(1002, L"}")}));
    EXPECT_EQ(implOf(part)->isAnnotativeByXdata(), on == 1);
  }
  // A list that breaks off after the brace counts as not annotative and must not cause an error.
  part->setXData(list({rb(1001, L"AcadAnnotative"), rb(1000, L"AnnotativeData"), rb(1002, L"{")}));
  EXPECT_FALSE(implOf(part)->isAnnotativeByXdata());
}

namespace {

struct Mapping : KvStaticRxObject<KvDbIdMapping> { // only the functions that the translation calls
  KvDbDatabase *source = nullptr, *target = nullptr;
  int context = 0;
  std::vector<KvDbIdPair> pairs;

  void assign(const KvDbIdPair& pair) override { pairs.push_back(pair); }
  // The pair goes in with its key and is overwritten only on success, so the caller keeps its own
  // pair when nothing is found.
  bool lookup(KvDbIdPair& pair) const override {
    const auto found =
        std::find_if(pairs.begin(), pairs.end(), [&](const KvDbIdPair& p) { return p.key() == pair.key(); });
    if (found == pairs.end()) return false;
    pair = *found;
    return true;
  }
  bool remove(const KvDbObjectId&) override { return false; }
  KvSmartPtr<KvDbIdMappingIter> newIterator() override { throw KvError(eNotImplemented); }
  KvDbDatabase* destDb() const override { return target; }
  void setDestDb(KvDbDatabase* database) override { target = database; }
  KvDbDatabase* origDb() const override { return source; }
  KvDbObjectId insertingXrefBlockId() const override { return KvDbObjectId(); }
  KvDb::DeepCloneType deepCloneContext() const override { return static_cast<KvDb::DeepCloneType>(context); }
  KvDb::DuplicateRecordCloning duplicateRecordCloning() const override { return KvDb::kDrcIgnore; }
};

} // namespace

TEST_F(XDataTest, namesCopiesAfterCopying) {
  const KvDbDatabasePtr other = services.createDatabase(false);
  KvDbDrawingTables::of(other).createTables();
  for (int i = 0; i < 20; ++i) other->addKvDbObject(Part::createObject()); // so that the handles differ
  const KvDbObjectId copied = add(), left = add(), copyHere = add(),
                     copyThere = other->addKvDbObject(Part::createObject());
  // A null id stands for a reference that is lost, which is written as the handle 0.
  const auto handles = [](const KvDbObjectId& a, const KvDbObjectId& b) { // no object has the handle "FFFF"
    return "1001 Alpha, 1005 " + a.getHandle().ascii().toUtf8() + ", 1005 " +
           (b.isNull() ? "0" : b.getHandle().ascii().toUtf8());
  };
  // The mapping knows a copy of the first object but not of the second. In the first case the
  // references stay, in the second only the copied one changes, and in the other drawing the one
  // without a copy becomes 0. The handle FFFF ends as 0 in all three.
  const struct {
    KvDbDatabase* target;
    int context;
    KvDbObjectId copy;
    std::string expected;
  } cases[] = {{database, 0, copyHere, handles(copied, left)},
               {database, 1, copyHere, handles(copyHere, left)},
               {other, 7, copyThere, handles(copyThere, KvDbObjectId())}};
  for (const auto& c : cases) {
    // The translation changes the data in place, so each case needs an object of its own.
    const PartPtr part = open(add());
    part->setXData(list({rb(1001, L"Alpha"), rb(1005, copied.getHandle().ascii()), rb(1005, left.getHandle().ascii()),
                         rb(1005, L"FFFF")}));
    Mapping mapping;
    mapping.source = database;
    mapping.target = c.target;
    mapping.context = c.context;
    mapping.assign({copied, c.copy, true, false, true});
    kvdbTranslateXData(part, mapping);
    EXPECT_EQ(text(part->xData()), c.expected + ", 1005 0");
  }
  EXPECT_FALSE(KvDbSymUtil::getRegAppId(L"Alpha", other).isNull()) << "the application came along";
}
