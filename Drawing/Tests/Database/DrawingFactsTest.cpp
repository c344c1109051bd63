// What a drawing and its host know beside the drawing's objects.
#include "DbDatabase.h" // first and alone: the answers of its getters are complete types
// The size of what a getter returns is taken without calling the getter, and sizeof refuses a type
// that is declared but not defined. A variable whose type the header leaves incomplete therefore
// stops the build here. This works because no other header comes earlier that could complete the
// type by chance.
#define KV_HDR(N, ...) static_assert(sizeof(std::declval<KvDbDatabase>().get##N()) > 0);
#include "Variables/HeaderVariables.def"

#include "DbDictionary.h"
#include "DbDimAssocWatcherPE.h"
#include "DbEntityExtensions.h"
#include "DbLibraryInfo.h"
#include "DbNames.h"
#include "DbPlaceHolder.h"
#include "DbSecurity.h"
#include "Files.h"
#include "KvGuid.h"
#include "KvRxDictionary.h"
#include "KvRxSystemServices.h"
#include "KvToolKit.h"
#include "ModelerGeometryCreator.h"
#include "TestDrawing.h"
#include "Variables/DbDrawingSettings.h"
#include <cstdio>

class KvBrepBuilder {
public:
  // Starts as something other than kBrepSolid, so that finding kBrepSolid later proves that
  // Modeler::initBrepBuilder was reached.
  BrepType type = kBrepOpenShell;
};

namespace {

// One channel of 0x80 makes a colour light, whichever of the three it is, while 0x7F in all three
// does not. The 0xFF on top of the first value shows that the highest byte does not count.
static_assert(!kvdbIsLightColor(0xFF7F7F7F) && kvdbIsLightColor(0x80) && kvdbIsLightColor(0x8000) &&
              kvdbIsLightColor(0x800000));

struct Modeler : KvModelerGeometryCreator {
  KvResult initBrepBuilder(KvBrepBuilder& builder, BrepType type) override {
    builder.type = type;
    return eOk;
  }
  // Handed to newKvRxClass below, so that a Modeler can be made from the class object alone.
  static KvRxObjectPtr make() { return KvRxObjectImpl<Modeler>::createObject().get(); }
};

TEST_F(TestDrawing, knowsItsFileAndItsSaves) {
  // The fresh GUID keeps test runs that share a temporary directory from touching each other's
  // file.
  const KvString path =
      KvString::fromUtf8((testing::TempDir() + kvSystemServices()->generateGuid().toUtf8() + ".dwg").c_str());
  EXPECT_TRUE(database->numberOfSaves() == 0 && database->lastSavedAsVersion() == 0);
  database->writeFile(path, {KvDb::kDwg, KvDb::vAC24});
  EXPECT_EQ(database->getFilename(), path);
  EXPECT_EQ(services.readFile(path)->getFilename(), path);
  // The file goes before the last checks, which are answered by the drawing in memory.
  std::remove(path.toUtf8().c_str());
  KvDb::MaintReleaseVer release{};
  EXPECT_EQ(database->lastSavedAsVersion(&release), KvDb::vAC24);
  EXPECT_TRUE(database->numberOfSaves() == 1 && release == 37);
}

TEST_F(TestDrawing, isProtectedByFlagsAndAPasswordTogether) {
  for (const KvUInt32 flags : {0, 1})
    for (const KvString password : {L"", L"open"}) {
      KvSecurityParams given, kept;
      given.flags = flags;
      given.password = password;
      database->setSecurityParams(given);
      // Flags 0 or an empty password mean no protection, so of the four combinations just flags 1
      // with "open" gives true. The password is kept in the other cases too.
      EXPECT_EQ(database->securityParams(kept), flags && !password.isEmpty());
      EXPECT_EQ(kept.password, password);
      // Writing a protected drawing is refused with an error rather than done without protection.
      EXPECT_EQ(errorCodeOf([&] { fileOf(database, {}); }), database->securityParams(kept) ? eNotImplemented : eOk);
    }
}

TEST_F(TestDrawing, dictionariesOfMultilineStylesAndMaterialsHaveClassIds) {
  const auto root = openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId());
  const std::pair<KvString, const KvChar*> cases[] = {{ACAD_MLINESTYLE, L"5FAB5B9F-4AEB-4CB0-B178-5FB1ECAC2C18"},
                                                      {ACAD_MATERIAL_DICT, L"DAC30993-341D-4584-99B7-EDB25B5F4D28"}};
  for (const auto& [key, guid] : cases) {
    // A dictionary that is not there yet is added as a plain one, so that there is something to
    // ask under either key.
    if (!root->has(key)) root->setAt(key, KvDbDictionary::createObject());
    KvGUID::Bytes id{};
    EXPECT_EQ(openAs(root->getAt(key))->getClassID(id.data()), eOk);
    EXPECT_EQ(id, KvGUID(guid).bytes());
  }
}

TEST_F(TestDrawing, theHostFindsTheModelerAmongTheServices) {
  KvBrepBuilder builder;
  EXPECT_EQ(services.brepBuilder(builder, kBrepSolid), eNoModeler);
  // An entry of the wrong class is not treated like an absent one: it throws, where no entry gives
  // eNoModeler.
  kvrxServiceDictionary()->putAt(L"KvModelerGeometryCreator", database);
  EXPECT_THROW((void)services.brepBuilder(builder, kBrepSolid), KvError_NotThatKindOfClass);
  KvRxClass* cls =
      newKvRxClass(L"Modeler", KvRxObject::desc(), &Modeler::make, 0, 0, 0, L"", L"", nullptr, 0, nullptr, nullptr);
  kvrxServiceDictionary()->putAt(L"KvModelerGeometryCreator", cls);
  EXPECT_EQ(services.brepBuilder(builder, kBrepSolid), eOk);
  EXPECT_EQ(builder.type, kBrepSolid);
  // The entry has to leave the dictionary before its class is deleted, or the dictionary would
  // keep a pointer to freed memory.
  kvrxServiceDictionary()->remove(L"KvModelerGeometryCreator");
  deleteKvRxClass(cls);
}

TEST_F(TestDrawing, theLibraryNamesItselfAndItsClasses) {
  EXPECT_EQ(kvdbGetLibraryInfo()->buildText(), L"Quendar(R) 26.11.0.0");
  EXPECT_EQ(services.companyName(), L"Korvane Guild");
  EXPECT_EQ(KvDbSymbolTableRecord::desc()->customFlags(), 0x180u);
  KvDbDimAssocWatcherPE::rxInit(); // left to the module that implements it
  EXPECT_EQ(KvDbDimAssocWatcherPE::desc()->myParent(), KvDbEvalWatcherPE::desc());
  KvDbDimAssocWatcherPE::rxUninit();
}

TEST_F(TestDrawing, asksTheExtensionOfItsDimensionStyleWhetherItIsAnnotative) {
  struct Annotative : KvStaticRxObject<KvDbAnnotativeObjectPE> {
    // With a null id in `annotative` the answer is false for the style, so the test can tell an
    // extension that denies from one that agrees.
    bool annotativeState(const KvDbObject* object) const override { return object->objectId() == annotative; }
    KvResult setAnnotativeState(KvDbObject*, bool) override { return eNotApplicable; }
    KvDbObjectId annotative;
  } extension;
  // A placeholder serves as the dimension style, which leaves the extension as the one thing that
  // can make it annotative.
  const KvDbObjectId style = database->addKvDbObject(KvDbPlaceHolder::createObject());
  KvDbDrawingSettings::of(database).setDIMSTYLE(style);
  EXPECT_FALSE(database->getDIMANNO());
  KvDbPlaceHolder::desc()->addX(KvDbAnnotativeObjectPE::desc(), &extension);
  EXPECT_FALSE(database->getDIMANNO());
  extension.annotative = style;
  EXPECT_TRUE(database->getDIMANNO());
  // The class outlives this test but `extension` is a local object, so it must be taken off again.
  KvDbPlaceHolder::desc()->delX(KvDbAnnotativeObjectPE::desc());
}

} // namespace
