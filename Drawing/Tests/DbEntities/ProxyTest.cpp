/*
 * Checks that objects of classes missing from the program survive as proxies and become real
 * objects again once the classes exist. Each fixture plays an application: it registers its
 * classes, writes a file and unregisters them, so that reading the file yields proxies. These are
 * then edited or sent through further files, and come to life through kvdbResurrectMeNow or by
 * being read after the classes are back. A drawing with living objects must be released before
 * their classes are unloaded. Later fixtures cover data that consist of DXF groups, and entities
 * with attributes or vertices.
 */
#include "Audits.h"
#include "Blocks/DbBlockTableRecordImpl.h"
#include "Db2dPolyline.h"
#include "DbAttribute.h"
#include "DbBlockReference.h"
#include "DbDatabaseReactor.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbIdMapping.h"
#include "DbLine.h"
#include "DbScale.h"
#include "DbSymUtl.h"
#include "DbText.h"
#include "DbTextStyleTableRecord.h"
#include "DbVisualStyle.h"
#include "DbXrecord.h"
#include "DwgProxyFiler.h"
#include "Ge/KvGeMatrix3d.h"
#include "Objects/Conversion.h"
#include "Objects/DbObjectImpl.h"
#include "ProxyClass.h"
#include "SameDrawings.h"
#include "Unread.h"
#include <functional>

namespace {

// The classes of an application that is not always loaded.
template<class Base> class WithFields : public Base {
public:
  // The order text, place, owned must be the same as in dwgOutFields, because nothing in the bits
  // tells one field from another.
  KvResult dwgInFields(KvDbDwgFiler* filer) override {
    const KvResult result = Base::dwgInFields(filer);
    text = filer->rdString();
    place = filer->rdPoint3d();
    owned = filer->rdHardOwnershipId();
    return result;
  }
  void dwgOutFields(KvDbDwgFiler* filer) const override {
    Base::dwgOutFields(filer);
    filer->wrString(text);
    filer->wrPoint3d(place);
    filer->wrHardOwnershipId(owned);
  }
  KvResult dxfInFields(KvDbDxfFiler* filer) override {
    const KvResult result = Base::dxfInFields(filer);
    // Without the marker, the groups belong to something else, and the object counts as
    // unreadable.
    if (!filer->atSubclassData(L"Fields")) return eBadDxfSequence;
    // Each group may be missing, but those present must come in this order. A group that is not
    // expected stays unread.
    if (filer->nextIs(1)) text = filer->rdString();
    if (filer->nextIs(10)) filer->rdPoint3d(place);
    if (filer->nextIs(360)) owned = filer->rdObjectId();
    return result;
  }
  void dxfOutFields(KvDbDxfFiler* filer) const override {
    Base::dxfOutFields(filer);
    filer->wrSubclassMarker(L"Fields");
    filer->wrString(1, text);
    filer->wrPoint3d(10, place);
    filer->wrObjectId(360, owned);
  }

  KvString text;
  KvGePoint3d place;
  // Written as hard ownership, code 360 in DXF, so the object named here has to follow its owner
  // when that becomes a proxy or is copied.
  KvDbObjectId owned;
};

class Door : public WithFields<KvDbEntity> {
  KV_DECLARE_MEMBERS(Door);
};
class Order : public WithFields<KvDbObject> {
  KV_DECLARE_MEMBERS(Order);
};
class Valve : public WithFields<KvDbBlockReference> {
  KV_DECLARE_MEMBERS(Valve);
};
class Trench : public WithFields<KvDb2dPolyline> {
  KV_DECLARE_MEMBERS(Trench);
};
class Sign : public WithFields<KvDbText> {
  KV_DECLARE_MEMBERS(Sign);
};
KvRxObjectPtr Door::pseudoConstructor() { return KvRxObjectPtr(new Door, kKvRxAttach); }
KvRxObjectPtr Order::pseudoConstructor() { return KvRxObjectPtr(new Order, kKvRxAttach); }
// The sixth argument holds the flags that proxies obey while the class is missing: 1 allows a door
// to be erased, 0 forbids it for an order.
KV_DEFINE_MEMBERS(Door, KvDbEntity, Door::pseudoConstructor, KvDb::vAC15, 0, 1, L"Door", L"DOOR", L"Joinery", 0);
KV_DEFINE_MEMBERS(Order, KvDbObject, Order::pseudoConstructor, KvDb::vAC15, 0, 0, L"Order", L"ORDER", L"Joinery", 0);
KvRxObjectPtr Valve::pseudoConstructor() { return KvRxObjectPtr(new Valve, kKvRxAttach); }
KvRxObjectPtr Trench::pseudoConstructor() { return KvRxObjectPtr(new Trench, kKvRxAttach); }
KvRxObjectPtr Sign::pseudoConstructor() { return KvRxObjectPtr(new Sign, kKvRxAttach); }
// Consists of 1, which allows erasing as for Door, and 0x80, which allows cloning. The tests below
// erase and copy such proxies.
constexpr int kErasableAndCopied = 0x81;
KV_DEFINE_MEMBERS(Valve, KvDbBlockReference, Valve::pseudoConstructor, KvDb::vAC15, 0, kErasableAndCopied, L"Valve",
                  L"VALVE", L"Plumbing", 0);
KV_DEFINE_MEMBERS(Trench, KvDb2dPolyline, Trench::pseudoConstructor, KvDb::vAC15, 0, kErasableAndCopied, L"Trench",
                  L"TRENCH", L"Plumbing", 0);
KV_DEFINE_MEMBERS(Sign, KvDbText, Sign::pseudoConstructor, KvDb::vAC15, 0, kErasableAndCopied, L"Sign", L"SIGN",
                  L"Plumbing", 0);

class Proxies : public UnreadTest {
protected:
  ~Proxies() override {
    // The drawing may hold objects of the application, so it has to go before their classes do.
    database.release();
    if (Door::desc()) unloadApplication();
  }
  static void loadApplication() { Door::rxInit(), Order::rxInit(); }
  static void unloadApplication() { Door::rxUninit(), Order::rxUninit(); }

  // The object must already be in the drawing, since its id becomes the owner of the new record.
  // Besides its own fields it gets an extension dictionary with a record, and extended data, which
  // a proxy must keep as well.
  template<class T> void fill(T* object) {
    object->text = L"Eiche ge\u00F6lt";
    object->place = {0.1, 2, 3};
    object->owned = database->addKvDbObject(KvDbXrecord::createObject(), object->objectId());
    object->createExtensionDictionary();
    object->createXrecord(L"Note");
    object->setXData(xData());
  }
  static KvResBufPtr xData() {
    const KvResBufPtr application = KvResBuf::newRb(1001, KvString(L"ACAD"));
    application->setNext(KvResBuf::newRb(1070, KvInt16(7)));
    return application;
  }
  // Returns a file with a door and an order. Afterwards, the application is unloaded.
  std::string fileOfApplication(const KvDbWriteOptions& options) {
    // A test may call this repeatedly and leave the classes loaded in between, so they are
    // registered only if they are missing.
    if (!Door::desc()) loadApplication();
    database = services.createDatabase();
    fill(openAs<Door>(addEntity(Door::createObject())).get());
    fill(openAs<Order>(addNamed(L"Order", Order::createObject())).get());
    EXPECT_EQ(openAs<Door>(entitiesOf(database)[0])->setColorIndex(3), eOk);
    const std::string file = fileOf(database, options);
    // The image is taken from the file as read with the classes present, not from the drawing in
    // memory. What the format itself changes is then no difference later on.
    m_image.emplace(read(file));
    // Release first, then unload: the drawing still contains a living door and order.
    database.release();
    unloadApplication();
    return file;
  }
  // Compares with the image of the latest fileOfApplication, so that must have been called before.
  // Differences whose names begin with '$' are ignored.
  testing::AssertionResult isAsItWas(const KvDbDatabase* drawing) {
    return sameDrawings(*m_image, DrawingImage(drawing),
                        [](const DrawingImage::Difference& each) { return each.name[0] == '$'; });
  }

  const std::vector<KvDbWriteOptions> kFiles{
      {KvDb::kDwg, KvDb::vAC15}, {KvDb::kDwg, KvDb::vAC32}, {KvDb::kDxf, KvDb::vAC18}, {KvDb::kDxf, KvDb::vAC32}};

private:
  std::optional<DrawingImage> m_image;
};

TEST_F(Proxies, CarryObjectsThroughAProgramThatLacksTheirClasses) {
  for (const KvDbWriteOptions& options : kFiles) {
    database = read(fileOfApplication(options));
    {
      // The door is opened within a block of its own, so that it is closed again before the
      // drawing is written.
      const KvDbProxyEntityPtr door = openAs<KvDbProxyEntity>(entitiesOf(database).at(0));
      // The application's name comes from the list of classes in the file, which is all the
      // program knows about the class.
      EXPECT_EQ(door->originalClass()->appName(), L"Joinery");
      EXPECT_EQ(door->colorIndex(), 3);
    }
    const std::string again = fileOf(database, options);
    // No door gets into DXF of vAC15, not even one whose data came from a vAC15 DWG file, and one
    // warning reports the loss.
    EXPECT_TRUE(entitiesOf(throughFile(database, {KvDb::kDxf, KvDb::vAC15})).empty());
    EXPECT_EQ(warningsOf(L"Door"), 1);
    // The second file was written without the classes. They are loaded only now, so that reading
    // it brings the objects back for comparison.
    loadApplication();
    EXPECT_TRUE(isAsItWas(read(again))) << options.type << " " << options.version;
  }
}

TEST_F(Proxies, ComeToLifeWhenTheirClassesDo) {
  for (const KvDbWriteOptions& options : kFiles) {
    database = read(fileOfApplication(options));
    const KvDbObjectId ids[] = {entitiesOf(database).at(0), named(database, L"Order")};
    // As long as the class is missing, nothing happens but this error, and the proxy can be tried
    // again later.
    EXPECT_EQ(kvdbResurrectMeNow(ids[0]), eUnknownObjectType);
    loadApplication();
    database->startUndoRecord();
    for (const KvDbObjectId& id : ids) EXPECT_EQ(kvdbResurrectMeNow(id), eOk);
    EXPECT_TRUE(isAsItWas(database)) << options.type << " " << options.version;
    // Undo turns the living objects back into proxies. Written from there and read with the
    // classes present, they must still be complete.
    database->undo();
    EXPECT_EQ(openAs<KvDbProxyObject>(ids[1])->originalClass()->name(), L"Order");
    EXPECT_TRUE(isAsItWas(throughFile(database, options)));
    // An object that is no proxy counts as success, so callers need not check first.
    EXPECT_EQ(kvdbResurrectMeNow(database->getLayerZeroId()), eOk);
  }
}

TEST_F(Proxies, AreAnnouncedWhenTheirApplicationHasRestoredThem) {
  struct Listener : KvStaticRxObject<KvDbDatabaseReactor> {
    void proxyResurrectionCompleted(const KvDbDatabase* drawing, const KvString& application,
                                    KvDbObjectIdArray& ids) override {
      heard = application.toUtf8() + " " + std::to_string(ids.size());
      EXPECT_EQ(drawing, ids[0].database());
    }
    std::string heard;
  } listener;
  database->addReactor(&listener);
  KvDbObjectIdArray ids{database->getLayerZeroId()};
  kvdbProxyResurrectionCompleted(database, L"Joinery", ids);
  EXPECT_EQ(listener.heard, "Joinery 1");
  database->removeReactor(&listener);
  // Reactors belong to a drawing, so without one there is nobody to tell, which is an error.
  EXPECT_EQ(errorCodeOf([&] { kvdbProxyResurrectionCompleted(nullptr, L"Joinery", ids); }), eNoDatabase);
}

TEST_F(Proxies, ThatAnotherProgramHasWrappedInDwgGoBackAsTheyCame) {
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
    database = read(fileOfApplication({KvDb::kDwg, version}));
    // A function and not a list, because each pass through a file replaces the drawing and makes
    // earlier ids useless.
    const auto ids = [&] { return std::array{entitiesOf(database).at(0), named(database, L"Order")}; };
    for (const KvDbObjectId& id : ids()) {
      KvProxyStuff& stuff = stuffOf(id.safeOpenObject());
      // These two values mark the object as one that was already a proxy in the file. They must
      // come back unchanged after two passes, and must not keep the object from being restored.
      stuff.proxyFileVersion = static_cast<KvInt16>(version);
      stuff.maintRelease = 3;
    }
    for (int pass = 0; pass < 2; ++pass) database = throughFile(database, {KvDb::kDwg, version});
    loadApplication();
    for (const KvDbObjectId& id : ids()) {
      const KvProxyStuff& stuff = stuffOf(id.safeOpenObject());
      EXPECT_TRUE(stuff.proxyFileVersion == version && stuff.maintRelease == 3);
      EXPECT_EQ(kvdbResurrectMeNow(id), eOk);
    }
    EXPECT_TRUE(isAsItWas(database)) << version;
  }
}

TEST_F(Proxies, StayWhenTheClassCannotReadThem) {
  database = read(fileOfApplication({KvDb::kDwg, KvDb::vAC32}));
  loadApplication();
  const KvDbObjectId id = named(database, L"Order");
  // Nine bits are too few for the fields of an order, so reading them has to fail. The proxy must
  // then remain instead of a half-filled object.
  stuffOf(openAs(id)).data.setBitSize(9);
  EXPECT_NE(kvdbResurrectMeNow(id), eOk);
  EXPECT_TRUE(openAs(id)->isAProxy());
}

TEST_F(Proxies, AreErasedOnlyWhenTheirClassAllowsIt) {
  database = read(fileOfApplication({KvDb::kDwg, KvDb::vAC32}));
  // The door's flags allow this, while those of the order do not.
  EXPECT_EQ(openAs(entitiesOf(database).at(0))->erase(), eOk);
  const KvDbObjectId root = database->getNamedObjectsDictionaryId(), order = named(database, L"Order");
  for (const KvDbObjectId& owner : {KvDbObjectId(), root}) { // applications keep some objects without an owner
    openAs(order)->setOwnerId(owner);
    EXPECT_EQ(openAs(order)->erase(), eCannotBeErased);
  }
  const KvDbDatabasePtr source = services.createDatabase();
  const KvDbObjectId theirs =
      openAs<KvDbDictionary>(source->getNamedObjectsDictionaryId())->setAt(L"Order", KvDbXrecord::createObject());
  // Erasing is refused, but replacing the entry while cloning is not: afterwards the name belongs
  // to the xrecord from the other drawing.
  source->wblockCloneObjects({theirs}, root, *KvDbIdMapping::createObject(), KvDb::kDrcReplace);
  EXPECT_FALSE(openAs(named(database, L"Order"))->isAProxy());
}

TEST_F(Proxies, WrappedInDxfKeepTheirClassWhenItsNumberChanges) {
  loadApplication();
  {
    const KvSmartPtr<Order> order = openAs<Order>(addNamed(L"Order", Order::createObject()));
    fill(order.get());
    // The proxy takes the place of the order under the same id, so the file receives a wrapped
    // object although the class is loaded.
    order->handOverTo(kvObjectToProxy(*order, KvDb::vAC18, KvDb::kMRelease0), true, true);
  }
  std::string file = fileOf(database, {KvDb::kDxf, KvDb::vAC18});
  database.release();
  unloadApplication();
  // The searched text has 12 characters: five letters, two line ends of two each, and three for
  // the code. The position is thus the start of the name, which is removed up to the next line
  // end.
  const size_t nameOfFirstClass = file.find("CLASS\r\n  1\r\n") + 12; // without a name, the class is not written again
  file.erase(nameOfFirstClass, file.find('\r', nameOfFirstClass) - nameOfFirstClass);
  // With the first class gone, those after it move up in the new file, so the number stored with
  // the wrapped object must be adapted and not copied.
  const std::string again = fileOf(read(file), {KvDb::kDxf, KvDb::vAC24});
  EXPECT_NE(again.find("ACAD_PROXY_OBJECT"), again.npos);
  loadApplication();
  database = read(again);
  const KvSmartPtr<Order> order = openAs<Order>(named(database, L"Order"));
  EXPECT_EQ(order->text, L"Eiche ge\u00F6lt");
  EXPECT_EQ(openAs(order->owned)->ownerId(), order->objectId());
}

TEST_F(Proxies, WrappedInDwgAreWrittenBackSoAndComeToLifeWhenTheyAreRead) {
  loadApplication();
  {
    const KvSmartPtr<Order> order = openAs<Order>(addNamed(L"Order", Order::createObject()));
    fill(order.get());
    const KvDbProxyObjectPtr proxy = kvObjectToProxy(*order, KvDb::vAC24, KvDb::kMRelease0);
    // The data have the form of vAC24, yet the object claims to have been wrapped in a vAC32 file.
    // Both versions must be kept apart, or the fields would be read in the wrong form.
    stuffOf(proxy).proxyFileVersion = KvDb::vAC32;
    order->handOverTo(proxy, true, true);
  }
  std::string file = fileOf(database, {KvDb::kDwg, KvDb::vAC32});
  database.release();
  unloadApplication();
  // This pass runs without the classes, so the file is written from a proxy that was read from
  // DWG.
  file = fileOf(read(file), {KvDb::kDwg, KvDb::vAC32});
  loadApplication();
  // With partial reading, objects are loaded when they are first opened. The order must come to
  // life in that case too.
  for (const bool partial : {false, true}) {
    KvDbReadOptions options;
    options.partial = partial;
    database = services.createDatabase(false);
    database->readFile(streamOf(file).get(), options);
    const KvSmartPtr<Order> order = openAs<Order>(named(database, L"Order"), KvDb::kForRead);
    EXPECT_EQ(order->text, L"Eiche ge\u00F6lt");
    // Coming to life must not leave the object open for writing when it was opened for reading.
    EXPECT_FALSE(order->isWriteEnabled() || order->xData().isNull() || order->extensionDictionary().isNull());
  }
}

TEST_F(Proxies, OfObjectsComeThroughEachFormatInNewerVersions) {
  const KvDbWriteOptions oldDxf{KvDb::kDxf, KvDb::vAC15}, dxf{KvDb::kDxf, KvDb::vAC24}, newDxf{KvDb::kDxf, KvDb::vAC32},
      oldDwg{KvDb::kDwg, KvDb::vAC15}, dwg{KvDb::kDwg, KvDb::vAC24}, newDwg{KvDb::kDwg, KvDb::vAC32};
  // Each list is a journey: the application writes the first file, and a program without its
  // classes writes the others in turn. A loss is expected in the last step alone. In {dwg, newDxf,
  // dwg} the step to vAC32 works and the way back to vAC24 loses the order, whereas going on from
  // newDxf to newDwg is fine.
  const struct {
    std::vector<KvDbWriteOptions> files; // beginning with that of the application
    bool isLost;                         // in the last one
  } cases[] = {{{oldDwg, oldDxf, oldDwg, oldDxf, oldDwg, oldDxf, dwg, newDxf, newDwg}, false},
               {{dwg, dxf, dwg, dxf, dwg, newDxf, newDwg, newDwg, newDxf}, false},
               {{newDwg, newDxf, newDwg, newDxf}, false},
               {{dwg, newDwg}, true}, // nothing would state the version of the data
               {{dwg, oldDxf}, true},
               {{dwg, newDxf, dwg}, true},
               {{dwg, dxf, newDwg, dxf}, true}};
  for (const auto& [files, isLost] : cases) {
    SCOPED_TRACE(&files - &cases[0].files);
    database = read(fileOfApplication(files[0]));
    // Drops the warnings that have come up so far, so that the first check in the loop begins at
    // none.
    warningsOf(L"Order");
    for (size_t i = 1; i < files.size(); ++i) {
      EXPECT_EQ(warningsOf(L"Order"), 0) << i;
      database = throughFile(database, files[i]);
    }
    // The bool is the expected count: one warning if the order is lost, none otherwise.
    EXPECT_EQ(warningsOf(L"Order"), isLost);
    EXPECT_EQ(named(database, L"Order").isNull(), isLost);
    if (isLost) continue;
    loadApplication();
    const KvDbObjectId id = named(database, L"Order");
    EXPECT_EQ(kvdbResurrectMeNow(id), eOk);
    const KvSmartPtr<Order> order = openAs<Order>(id);
    EXPECT_EQ(order->text, L"Eiche ge\u00F6lt");
    EXPECT_EQ(order->place, KvGePoint3d(0.1, 2, 3));
    // The owned record has travelled as an object of its own, and must belong to the order again.
    EXPECT_EQ(openAs(order->owned)->ownerId(), id);
  }
}

// A DXF file as other programs write it, in one line, with a wrapped object of that class: a scale with the name "1:1".
std::string lineWithWrapped(const std::string& className) {
  // Group 96 gives the number of bits in 311, which holds the texts, and 93 that of the bits in
  // 310. The entry Note names an ordinary record that stands behind the wrapped object, to show
  // whether reading goes on correctly after it.
  return "0/SECTION/2/HEADER/9/$ACADVER/1/AC1021/0/ENDSEC/0/SECTION/2/CLASSES/0/CLASS/1/RATIO/2/" + className +
         "/3/Drawing Office/90/0/91/1/280/0/281/0/0/ENDSEC/0/SECTION/2/OBJECTS/0/DICTIONARY/5/A/330/0/"
         "100/AcDbDictionary/3/Order/350/B/3/Note/350/C/0/ACAD_PROXY_OBJECT/5/B/330/A/100/AcDbProxyObject/"
         "90/499/91/500/95/3276827/70/0/96/58/311/40CC400E800C400C/93/7/310/96/94/0/"
         "0/XRECORD/5/C/330/A/100/AcDbXrecord/0/ENDSEC/0/EOF/";
}
// Replaces the first occurrence only. The text must occur, or std::string throws an exception.
std::string replaced(std::string line, const std::string& from, const std::string& to) {
  return line.replace(line.find(from), from.size(), to);
}
std::string wrappedIn(const std::string& line) { // the groups from the version on
  const size_t start = line.find("/95/3276827/");
  // Ends before "/94/0/", so that group is not part of the comparison.
  return line.substr(start, line.find("/94/0/", start) - start);
}

TEST_F(Proxies, WrappedInDxfHaveTheirTextsApart) {
  database = read(dxfText(lineWithWrapped("AcDbScale")));
  // AcDbScale is known to the program, so the object comes to life during reading, and its name
  // proves that the texts were found in their own group.
  EXPECT_EQ(openAs<KvDbScale>(named(database, L"Order"))->scaleName(), L"1:1");
  // No class has the name Ratio, so this one stays wrapped and must be written with the same
  // groups.
  const std::string line = lineWithWrapped("Ratio");
  EXPECT_EQ(wrappedIn(asLine(fileOf(read(dxfText(line)), {KvDb::kDxf, KvDb::vAC21}))), wrappedIn(line));
}

TEST_F(Proxies, WrappedInDxfStayInDwgIfTheirClassCannotReadThem) {
  // Without its texts the scale cannot be read. It stays a proxy, and is still good enough to be
  // written to DWG.
  const std::string line = replaced(lineWithWrapped("AcDbScale"), "96/58/311/40CC400E800C400C/", "96/0/");
  database = throughFile(read(dxfText(line)), {KvDb::kDwg});
  EXPECT_EQ(openAs<KvDbProxyObject>(named(database, L"Order"))->originalClass()->name(), L"AcDbScale");
}

TEST_F(Proxies, WrappedInDxfKeepTheirGroupsIfTheseAreDamaged) {
  // Each pair spoils one thing. The 16 digits of 311 make 64 bits, so 58 fits and 65 does not; the
  // two digits of 310 make 8 bits, so 7 fits and 9 does not. Further pairs remove a size, make it
  // too large for a number, shorten the digits or put in one that is not hexadecimal.
  const std::pair<const char*, const char*> damages[] = {
      {"/96/58/", "/96/65/"},   {"/96/58/", "/96/99999999999999999999/"},
      {"/96/58/", "/"},         {"400C/93/", "400/93/"},
      {"400C/93/", "400X/93/"}, {"/93/7/", "/93/9/"},
      {"/93/7/", "/"},          {"/70/0/", "/70/1/"},
      {"AC1021", "AC1018"}, // such a file has no texts apart
  };
  for (const auto& [from, to] : damages) {
    SCOPED_TRACE(to);
    const std::string line = replaced(lineWithWrapped("Ratio"), from, to);
    database = read(dxfText(line));
    // Groups that make no sense are kept as text, so DXF of the same version gets them back
    // literally and without a warning.
    EXPECT_EQ(wrappedIn(asLine(fileOf(database, {KvDb::kDxf, KvDb::vAC21}))), wrappedIn(line));
    EXPECT_EQ(warningsOf(L"Ratio"), 0);
    const KvDbDatabasePtr dwg = throughFile(database, {KvDb::kDwg});
    // DWG needs the real bits, which cannot be derived from damaged groups, so the object is left
    // out. The record after it must arrive nevertheless.
    EXPECT_EQ(warningsOf(L"Ratio"), 1);
    EXPECT_FALSE(named(dwg, L"Note").isNull());
  }
}

TEST_F(Proxies, TakeXrecordsIntoDxfVersionsThatLackTheirCodes) {
  const KvDbObjectId id = addNamed(L"X", KvDbXrecord::createObject());
  const KvResBufPtr color = KvResBuf::newRb(420, KvInt32(0x102030));
  // The owned dictionary checks that the link to the owner is repaired when the record is
  // unwrapped.
  color->setNext(KvResBuf::newRb(360, database->addKvDbObject(KvDbDictionary::createObject(), id)));
  EXPECT_EQ(openAs<KvDbXrecord>(id)->setFromRbChain(color, database), eOk);
  const DrawingImage before(database);
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC18}) {
    const std::string file = fileOf(database, {KvDb::kDxf, version});
    // 0x102030 is 1056816 in decimal. In vAC18 it appears as an ordinary group 420, which vAC15
    // does not have; there the record is wrapped, and reading the file must return the same items.
    EXPECT_EQ(file.find("\n420\r\n1056816") != file.npos, version == KvDb::vAC18);
    const KvDbDatabasePtr drawing = read(file);
    const KvResBufPtr items = openAs<KvDbXrecord>(named(drawing, L"X"))->rbChain();
    EXPECT_EQ(items->getInt32(), 0x102030);
    EXPECT_EQ(openAs(items->next()->getObjectId(drawing))->ownerId(), named(drawing, L"X"));
  }
  // Wrapping is for the file alone, so the drawing in memory must look as before, apart from names
  // that begin with '$'.
  EXPECT_TRUE(sameDrawings(before, DrawingImage(database),
                           [](const DrawingImage::Difference& each) { return each.name[0] == '$'; }));
  // Without this setting nothing is wrapped. The record is then missing from the old file, and one
  // warning says so.
  services.setSAVEROUNDTRIP(false);
  EXPECT_TRUE(named(throughFile(database, {KvDb::kDxf, KvDb::vAC15}), L"X").isNull());
  EXPECT_EQ(warningsOf(L"AcDbXrecord"), 1);
}

TEST_F(Proxies, TakeVisualStylesIntoVersionsThatLackThem) {
  const KvDbObjectId id = openAs<KvDbDictionary>(database->getVisualStyleDictionaryId(true))->getAt(L"Realistic");
  const KvString description = openAs<KvDbVisualStyle>(id)->description();
  {
    // The conversion ends with this block. The style is a proxy from then on, and can be restored
    // in place.
    const KvDbConversion pass(database, KvDb::kDxf);
    openAs(id)->convertForSave(KvDb::vAC14);
  }
  EXPECT_EQ(openAs<KvDbProxyObject>(id)->originalClass()->name(), L"AcDbVisualStyle");
  EXPECT_EQ(kvdbResurrectMeNow(id), eOk);
  EXPECT_EQ(openAs<KvDbVisualStyle>(id)->description(), description);
}

// --- data that consist of the groups of a DXF file, in bits

class ProxiesWithGroups : public Proxies {
protected:
  using Write = std::function<void(KvDwgProxyFiler&)>;

  // Puts a proxy in the place of the object, as other programs have written it.
  static void wrap(const KvDbObjectId& id, const Write& write) {
    // The object is opened here and hands over its id to the proxy at the end, so callers can go
    // on using the id.
    const KvDbObjectPtr object = openAs(id);
    const KvDbProxyObjectPtr proxy = kvObjectToProxy(*object, KvDb::vAC15, KvDb::kMRelease0);
    KvProxyStuff& stuff = stuffOf(proxy);
    stuff.proxyFileVersion = KvDb::vAC15;
    // Tells the reader that the bits are pairs of a group code and a value, and not the fields in
    // the order of dwgOutFields.
    stuff.hasDxfGroups = true;
    KvDwgProxyFiler bits(id.database(), &stuff);
    // There is no second stream, so strings lie among the other bits, as suits vAC15.
    bits.openW(&stuff.data, nullptr);
    bits.wrInt32(499);
    bits.wrInt32(1234); // the number of the class in an earlier file
    write(bits);
    stuff.ids = bits.getIds();
    bits.close();
    object->handOverTo(proxy, true, true);
  }
  static void put(KvDwgProxyFiler& bits, KvInt16 code, const KvChar* text) {
    bits.wrInt16(code);
    bits.wrString(text);
  }
  // The type of the last argument selects the overload and so the form of the value in the bits. A
  // plain 0 would be ambiguous, hence the KvInt16(0) of the callers; real numbers need a decimal
  // point.
  static void put(KvDwgProxyFiler& bits, KvInt16 code, KvInt16 number) {
    bits.wrInt16(code);
    bits.wrInt16(number);
  }
  static void put(KvDwgProxyFiler& bits, KvInt16 code, double number) {
    bits.wrInt16(code);
    bits.wrDouble(number);
  }
  static void put(KvDwgProxyFiler& bits, KvInt16 code, const KvDbObjectId& owned) {
    bits.wrInt16(code);
    bits.wrHardOwnershipId(owned);
  }
};

TEST_F(ProxiesWithGroups, ComeToLifeWithTheirExtendedData) {
  loadApplication();
  const KvDbObjectId order = addNamed(L"Order", Order::createObject()),
                     part = database->addKvDbObject(KvDbXrecord::createObject(), order),
                     scale = openAs<KvDbDictionary>(database->getScaleListDictionaryId(true))->getAt(L"A1");
  // Set before wrapping, so these extended data belong to the object itself, while those of
  // Joinery lie within the wrapped groups. Both must be there in the end.
  openAs(order)->setXData(xData());
  wrap(order, [&](KvDwgProxyFiler& bits) {
    // Group 10 is left out. The class reads its groups only where they are present, so this is
    // still a complete order.
    put(bits, 100, L"Fields");
    put(bits, 1, L"Eiche ge\u00F6lt, 5 k\u03A9");
    put(bits, 360, part);
    put(bits, 1001, L"Joinery");
    put(bits, 1000, L" ^J\u00F6rg ");
    put(bits, 1070, KvInt16(-2));
    // There is no overload of put for 32 bits. The value -70000 would not fit into 16, so a reader
    // that took the wrong size would be noticed.
    bits.wrInt16(1071);
    bits.wrInt32(-70'000);
    put(bits, 1040, 0.1);
    // A code of 0 ends the list of groups.
    bits.wrInt16(0);
  });
  wrap(scale, [](KvDwgProxyFiler& bits) {
    put(bits, 100, L"AcDbScale");
    put(bits, 70, KvInt16(0));
    put(bits, 300, L"1:3");
    put(bits, 140, 1.0);
    put(bits, 141, 3.0);
    put(bits, 290, KvInt16(0));
    bits.wrInt16(0);
  });
  database->startUndoRecord();
  EXPECT_EQ(kvdbResurrectMeNow(order), eOk);
  // The order is a proxy again, so the file below is written from the groups and not from a living
  // object.
  database->undo();
  // The ids die with the drawing that is replaced in the loop, but the handle stays the same in
  // the file.
  const KvDbHandle handle = scale.getHandle();
  const std::string file = fileOf(database, {KvDb::kDwg, KvDb::vAC15});
  for (const bool isPartial : {false, true}) {
    database = services.readFile(streamOf(file).get(), false, isPartial);
    const KvSmartPtr<Order> read = openAs<Order>(named(database, L"Order"), KvDb::kForRead);
    EXPECT_EQ(read->text, L"Eiche ge\u00F6lt, 5 k\u03A9");
    EXPECT_EQ(openAs(read->owned)->ownerId(), read->objectId());
    EXPECT_EQ(read->xData(L"ACAD")->next()->getInt16(), 7); // set when the object was a proxy
    KvResBufPtr value = read->xData(L"Joinery")->next();
    EXPECT_EQ(value->getString(), L" ^J\u00F6rg ");
    EXPECT_EQ((value = value->next())->getInt16(), -2);
    EXPECT_EQ((value = value->next())->getInt32(), -70'000);
    EXPECT_EQ(value->next()->getDouble(), 0.1);
    // The wrapped scale had the units 1 and 3 in groups 140 and 141, and these must be found in
    // the living object.
    const KvDbScalePtr third = openAs<KvDbScale>(database->getKvDbObjectId(handle), KvDb::kForRead);
    EXPECT_EQ(third->scaleName(), L"1:3");
    EXPECT_EQ(third->drawingUnits(), 3);
  }
}

TEST_F(ProxiesWithGroups, StayAsTheyAreIfTheirFormIsNotKnown) {
  loadApplication();
  // The name of each case is also the key in the dictionary, by which the object is found again
  // after each pass.
  const std::pair<const KvChar*, Write> cases[] = {
      {L"point", [](auto& bits) { put(bits, 10, 1.0), bits.wrDouble(1), bits.wrDouble(1), bits.wrInt16(0); }},
      {L"bytes", [](auto& bits) { put(bits, 310, L"00"), bits.wrInt16(0); }},
      {L"group that the class does not read", [](auto& bits) { put(bits, 70, KvInt16(1)), bits.wrInt16(0); }},
      {L"missing reference", [](auto& bits) { bits.wrInt16(360), bits.wrInt16(0); }},
      {L"missing group", [](auto& bits) { bits.wrHardOwnershipId({}), bits.wrInt16(0); }},
      {L"missing end", [](auto& bits) { put(bits, 1, L"Eiche"); }},
      {L"early end", [](auto& bits) { bits.wrInt16(0), put(bits, 1, L"Eiche"), bits.wrInt16(0); }}};
  std::vector<KvBitBinaryData> data;
  for (const auto& [name, write] : cases) {
    const KvDbObjectId id = addNamed(name, Order::createObject());
    // The marker comes first in each case, so that the object fails because of what follows it and
    // not for want of its class's groups.
    wrap(id, [&](KvDwgProxyFiler& bits) { put(bits, 100, L"Fields"), write(bits); });
    // These bits are the measure for all later passes.
    data.push_back(stuffOf(openAs(id)).data);
  }
  // The passes build on one another: twice vAC15, to write what was read from a file, and then a
  // newer version, which must not convert the data either.
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC15, KvDb::vAC32}) {
    database = throughFile(database, {KvDb::kDwg, version});
    for (size_t i = 0; i < data.size(); ++i) {
      SCOPED_TRACE(KvString(cases[i].first).toUtf8());
      const KvDbObjectId id = named(database, cases[i].first);
      EXPECT_NE(kvdbResurrectMeNow(id), eOk);
      const KvProxyStuff& stuff = stuffOf(openAs<KvDbProxyObject>(id));
      // The number of bits is compared too, because a missing or early end shows in the length.
      EXPECT_TRUE(stuff.hasDxfGroups && stuff.data == data[i] && stuff.data.bitSize() == data[i].bitSize());
    }
  }
}

// --- entities that name other records, and are followed by their attributes or vertices in DXF files

class ProxiesWithParts : public UnreadTest {
protected:
  ~ProxiesWithParts() override {
    // As in the other fixture, the drawing has to go before the classes of its objects.
    database.release();
    if (Valve::desc()) unloadApplication();
  }
  static void loadApplication() { Valve::rxInit(), Trench::rxInit(), Sign::rxInit(); }
  static void unloadApplication() { Valve::rxUninit(), Trench::rxUninit(), Sign::rxUninit(); }
  static KvDbObjectId record(const KvDbObjectId& table, const KvChar* name) {
    return openAs<KvDbSymbolTable>(table, KvDb::kForRead)->getAt(name);
  }

  // Unlike the function of the same name in Proxies, this one leaves the drawing open and the
  // classes loaded, so callers can still look at the living objects. They must release the drawing
  // and unload the application themselves, also before calling it again.
  std::string fileOfApplication(KvDb::DwgVersion version) {
    loadApplication();
    database = services.createDatabase();
    const KvDbObjectId disc = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Disc"),
                       roman = addRecord<KvDbTextStyleTableRecord>(database->getTextStyleTableId(), L"Roman");
    for (const KvChar* tag : {L"", L"Size"}) { // the first one without attributes
      const KvSmartPtr<Valve> valve = Valve::createObject();
      valve->setBlockTableRecord(disc);
      addEntity(valve);
      const KvDbAttributePtr attribute = KvDbAttribute::createObject();
      attribute->setTag(tag);
      if (*tag) valve->appendAttribute(attribute);
    }
    const KvSmartPtr<Trench> trench = Trench::createObject();
    // Set before vertices are appended, so that both take over width 2 and later show as "2 2".
    trench->setDefaultStartWidth(2);
    addEntity(trench);
    for (int i = 0; i < 2; ++i) trench->appendVertex(KvDb2dVertex::createObject());
    const KvSmartPtr<Sign> sign = Sign::createObject();
    sign->setTextStyle(roman);
    addEntity(sign);
    return fileOf(database, {KvDb::kDxf, version});
  }
  // What the application finds. A sequence end is "."
  static std::string shown(const KvDbDatabase* drawing) {
    // The casts succeed only with the application loaded. The drawing from fileOfApplication gives
    // "Disc, Disc Size., 2 2 Roman; ": a valve without attributes, one with an attribute and a
    // sequence end, the widths of the vertices, and the text style of the sign.
    std::string text;
    for (const KvDbObjectId& id : entitiesOf(drawing)) {
      const KvDbObjectPtr entity = id.safeOpenObject();
      if (const auto valve = Valve::cast(entity); !valve.isNull()) {
        text += nameOf(valve->blockTableRecord());
        for (const KvDbAttributePtr attribute : valve->attributes()) text += " " + attribute->tag().toUtf8();
        text += valve->openSequenceEnd(KvDb::kForRead).isNull() ? ", " : "., ";
      } else if (const auto trench = Trench::cast(entity); !trench.isNull()) {
        for (const KvDbObjectIteratorPtr it = trench->vertexIterator(); !it->done(); it->step())
          text += std::to_string(int(KvDb2dVertexPtr(it->entity())->startWidth())) + " ";
      } else if (const auto sign = Sign::cast(entity); !sign.isNull()) {
        text += nameOf(sign->textStyle()) + "; ";
      }
    }
    return text;
  }
  static std::string nameOf(const KvDbObjectId& id) { return KvDbSymUtil::getSymbolName(id).toUtf8(); }
};

TEST_F(ProxiesWithParts, KeepThemAndFollowNamesInDxf) {
  // Block and style are named differently after the renaming, the tag and the widths stay.
  const std::string before = "Disc, Disc Size., 2 2 Roman; ", renamed = "Plate, Plate Size., 2 2 Gothic; ";
  const auto rename = [](const KvDbDatabase* drawing) {
    openAs<KvDbSymbolTableRecord>(record(drawing->getBlockTableId(), L"Disc"))->setName(L"Plate");
    openAs<KvDbSymbolTableRecord>(record(drawing->getTextStyleTableId(), L"Roman"))->setName(L"Gothic");
  };
  // Each edit works on a drawing whose entities are proxies, and comes with what the application
  // must find afterwards. The lambdas use the member database, so wblock and insert can put
  // another drawing in its place.
  const std::tuple<const char*, std::function<void()>, std::string> edits[] = {
      {"rename", [&] { rename(database); }, renamed},
      {"purge",
       [&] {
         KvDbObjectIdArray ids{record(database->getBlockTableId(), L"Disc"),
                               record(database->getTextStyleTableId(), L"Roman")};
         database->purge(ids);
         // Both records are used by proxies alone. An empty array means that purge has recognised
         // this use.
         EXPECT_TRUE(ids.isEmpty());
       },
       before},
      {"wblock", [&] { database = database->wblock(); }, before},
      {"insert",
       [&] {
         const KvDbDatabasePtr target = services.createDatabase();
         // The block and the style have to come along into an empty drawing, together with the
         // attributes and vertices.
         target->insert(KvGeMatrix3d(), database);
         database = target;
       },
       before},
      {"copy",
       [&] {
         KvDbObjectIdArray ids;
         for (const KvDbObjectId& id : entitiesOf(database)) ids.append(id);
         // The copies must have parts of their own, so the whole text appears twice.
         database->deepCloneObjects(ids, database->getModelSpaceId(), *KvDbIdMapping::createObject());
       },
       before + before},
      {"undo",
       [&] {
         database->startUndoRecord();
         rename(database);
         // Erasing a proxy also concerns its attributes or vertices, which have to return with it
         // on undo.
         for (const KvDbObjectId& id : entitiesOf(database)) EXPECT_EQ(openAs(id)->erase(), eOk);
         database->undo();
       },
       before}};
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32})
    for (const auto& [name, edit, after] : edits) {
      SCOPED_TRACE(testing::Message() << name << " in " << version);
      const std::string file = fileOfApplication(version);
      EXPECT_EQ(shown(database), before);
      database.release();
      unloadApplication();
      // Read without the classes, so edit meets proxies that know the block and style only through
      // their groups.
      database = read(file);
      edit();
      const std::string again = fileOf(database, {KvDb::kDxf, version});
      database.release();
      loadApplication();
      // The drawing that is read here lives only until the end of the statement, so the
      // application may be unloaded in the next one.
      EXPECT_EQ(shown(read(again)), after);
      unloadApplication();
    }
}

// A partially opened drawing has the lists of references from the file. They contain objects whose class, which is
// missing now, is derived from block references.
TEST_F(ProxiesWithParts, BelongToTheReferencesOfTheirBlock) {
  (void)fileOfApplication(KvDb::vAC32);
  // The database still holds the living objects of the call above; from it a DWG file is written,
  // which contains the lists of references.
  const std::string file = fileOf(database, {KvDb::kDwg});
  database.release();
  unloadApplication();
  for (const bool isPartial : {false, true}) {
    database = services.readFile(streamOf(file).get(), false, isPartial);
    const KvDbObjectId disc = record(database->getBlockTableId(), L"Disc"), line = addEntity(KvDbLine::createObject());
    const auto users = [&] {
      KvDbObjectIdArray ids;
      openAs<KvDbBlockTableRecord>(disc)->getBlockReferenceIds(ids);
      return ids;
    };
    const KvDbObjectIdArray listed = users();
    // The two valves are in the list that was saved with the block. A full read builds the list
    // itself and does not count proxies, whose base class it does not know.
    EXPECT_EQ(listed.size(), isPartial ? 2u : 0u);
    // A line is no reference to a block, so this entry is wrong, and the audit must find it.
    KvDbBlockTableRecordImpl::addReferenceId(openAs<KvDbBlockTableRecord>(disc), line);
    // Exactly one error is expected: had the audit objected to the proxies as well, there would be
    // three in the partial drawing.
    expectOnlyFixed(1, [&](KvDbAuditInfo* audit) { database->auditDatabase(audit); });
    // The line is gone and the valves are still listed.
    EXPECT_EQ(users(), listed);
  }
}

TEST_F(ProxiesWithParts, HandThemOverWhenTheirClassesAreLoaded) {
  const std::string file = fileOfApplication(KvDb::vAC32);
  database.release();
  unloadApplication();
  database = read(file);
  // Renamed while the valves are proxies. Their groups came with the old name, and must yield the
  // new one when the class reads them.
  openAs<KvDbSymbolTableRecord>(record(database->getBlockTableId(), L"Disc"))->setName(L"Plate");
  loadApplication();
  database->startUndoRecord();
  for (const KvDbObjectId& id : entitiesOf(database)) EXPECT_EQ(kvdbResurrectMeNow(id), eOk);
  EXPECT_EQ(shown(database), "Plate, Plate Size., 2 2 Roman; ");
  database->undo();
  // After undo the entities are proxies once more. The classes are loaded, so reading the file
  // turns them into real objects, with the same result as the direct way.
  EXPECT_EQ(shown(throughFile(database, {KvDb::kDxf})), "Plate, Plate Size., 2 2 Roman; ");
}

} // namespace
