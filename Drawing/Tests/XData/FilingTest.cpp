// Extended data in all kinds of filers, and from damaged files.
#include "DwgTestFiler.h"
#include "Loader.h"
#include "RecordingFilers.h"
#include "CmColor.h"
#include "DbCopyFiler.h"
#include "DbLayerTableRecord.h"
#include "DbRoot/KvAuditInfo.h"
#include "DwgStream.h"
#include "Ge/KvGeMatrix3d.h"
#include "TestXData.h"
#include <random>

namespace {

// A filer in memory with any type, which collects the ids that are passed to addReference.
class MemoryFiler : public KvStaticRxObject<KvDbMemoryCopyFiler> {
public:
  // Objects ask the filer for its type to decide what they write and which references they report,
  // so one class can stand for each kind.
  explicit MemoryFiler(KvDbDatabase* database, FilerType type) : m_type(type) { setDatabase(database); }
  FilerType filerType() const override { return m_type; }
  void addReference(KvDbObjectId id, KvDb::ReferenceType) override { references.push_back(id); }
  std::vector<KvDbObjectId> references;

private:
  FilerType m_type;
};

// Keeps DXF groups on a tape, from which the same filer is read afterwards. Tests fill the tape
// through dxfOut or, for damaged input, group by group with put.
struct DxfFiler : KvStaticRxObject<RecordingDxfFiler> {
  explicit DxfFiler(KvDbDatabase* database) { tape.database = database; }
};

class XDataFiling : public XDataTest {
protected:
  KvDbObjectId addFull() {
    const KvDbObjectId id = add(threeApps());
    open(id)->addPersistentReactor(add());
    return id;
  }
  // Both objects are compared with the original list and not just with each other, so a change
  // that writing makes to its source is found too.
  void expectEqual(const KvDbObjectId& read, const KvDbObjectId& written, const std::string& how) {
    for (const KvDbObjectId& id : {read, written})
      EXPECT_TRUE(kvdbCompareRbChains(open(id)->xData(), threeApps())) << how << ": " << text(open(id)->xData());
    EXPECT_EQ(open(read)->getPersistentReactors(), open(written)->getPersistentReactors()) << how;
  }
  // Lists the applications in the order of the data, each name followed by a space.
  std::string appsOf(const KvDbObjectId& id) {
    std::string names;
    for (KvResBufPtr value = open(id)->xData(); !value.isNull(); value = value->next())
      if (value->restype() == 1001) names += value->getString().toUtf8() + " ";
    return names;
  }
};

} // namespace

TEST_F(XDataFiling, followsTheTypeOfTheFiler) {
  const KvDbObjectId written = addFull();
  const struct {
    KvDbFiler::FilerType type;
    bool hasXData;
    size_t references; // three handles and three layers; three applications and three layers
  } cases[] = {
      {KvDbFiler::kCopyFiler, true, 0},   {KvDbFiler::kUndoFiler, true, 0},  {KvDbFiler::kBagFiler, true, 0},
      {KvDbFiler::kXlateFiler, false, 0}, {KvDbFiler::kPageFiler, true, 0},  {KvDbFiler::kDeepCloneFiler, true, 0},
      {KvDbFiler::kIdFiler, true, 0},     {KvDbFiler::kPurgeFiler, true, 6}, {KvDbFiler::kWblockCloneFiler, true, 6},
  };
  for (const auto& c : cases) {
    // The type also applies to reading, so the same filer serves both directions after rewind().
    MemoryFiler filer(database, c.type);
    open(written)->dwgOut(&filer);
    EXPECT_EQ(filer.references.size(), c.references) << c.type;
    filer.rewind();
    // The target begins with different data of Alpha. It must be replaced if the filer carries
    // extended data, and must survive if it does not, as with kXlateFiler.
    const KvDbObjectId read = add(everyType(L"Alpha", 9));
    EXPECT_EQ(open(read)->dwgIn(&filer), eOk);
    if (c.hasXData)
      expectEqual(read, written, std::to_string(c.type));
    else
      EXPECT_TRUE(kvdbCompareRbChains(open(read)->xData(), everyType(L"Alpha", 9)));
    // Nothing may remain after reading. A leftover byte would mean that writing and reading
    // disagree about the format for this type.
    EXPECT_EQ(errorCodeOf([&] { filer.rdBool(); }), eEndOfData) << c.type;
  }
}

TEST_F(XDataFiling, goesThroughFilesOfAllVersions) {
  const KvDbObjectId written = addFull();
  // The versions lie on both sides of the change from texts in a code page to Unicode, so both
  // forms of text are covered.
  for (const auto version : {KvDb::vAC13, KvDb::vAC15, KvDb::vAC18, KvDb::vAC21, KvDb::vAC24, KvDb::vAC32}) {
    DwgTestFiler file(database, KvDbFiler::kFileFiler, version);
    file.write(open(written));
    // The data that the new object already has must give way to what the file contains.
    const KvDbObjectId read = add(everyType(L"Alpha", 9));
    EXPECT_EQ(file.read(open(read)), eOk);
    expectEqual(read, written, std::to_string(version));
  }
}

TEST_F(XDataFiling, goesThroughDxf) {
  const KvDbObjectId written = addFull(), read = add(everyType(L"Alpha", 9));
  for (const auto type : {KvDbFiler::kFileFiler, KvDbFiler::kBagFiler}) {
    DxfFiler filer(database);
    filer.tape.type = type;
    open(written)->dxfOut(&filer);
    filer.nextItem(); // the class name, which is read before the object
    EXPECT_EQ(open(read)->dxfIn(&filer), eOk);
    expectEqual(read, written, "DXF");
  }
}

TEST_F(XDataFiling, keepsLayersAsTheirRecords) {
  // The name is found without regard to case. "Unknown" is no layer, so its entry gets a null
  // handle.
  const KvDbObjectId id = add(list({rb(1001, L"Alpha"), rb(1003, L"WALLS"), rb(1003, L"Unknown")})),
                     layer = KvDbSymUtil::getLayerId(L"Walls", database);
  KvDbLayerTableRecordPtr(layer.safeOpenObject(KvDb::kForWrite))->setName(L"Doors");
  // The entry holds the layer's handle, and its name is looked up on reading, so it follows the
  // new name. A null handle gives an empty name.
  EXPECT_EQ(text(open(id)->xData()), "1001 Alpha, 1003 Doors, 1003 ");
  // With true as the second argument the handles themselves come out as text, and the null handle
  // appears as 0.
  EXPECT_EQ(text(implOf(open(id))->xData(nullptr, true)),
            "1001 Alpha, 1003 " + layer.getHandle().ascii().toUtf8() + ", 1003 0");
  MemoryFiler wblock(database, KvDbFiler::kWblockCloneFiler);
  open(id)->dwgOut(&wblock);
  // The null handle of the unknown layer is not reported as a reference.
  EXPECT_EQ(wblock.references, (std::vector{KvDbSymUtil::getRegAppId(L"Alpha", database), layer}));
  // Here the text of code 1003 is a handle, and it belongs to an ordinary object instead of a
  // layer.
  implOf(open(id))->setXData(list({rb(1001, L"Alpha"), rb(1003, id.getHandle().ascii())}), true, 100, false, true);
  EXPECT_EQ(text(open(id)->xData()), "1001 Alpha, 1003 ") << "the object of a damaged handle is no layer";
}

TEST_F(XDataFiling, namesApplicationsAsTheyAreRegisteredNow) {
  const KvDbObjectId id = add(everyType(L"Alpha", 1));
  database->startUndoRecord();
  // The application is erased while the object is erased too. When the object returns, its data
  // still belongs to the erased record.
  EXPECT_EQ(open(id)->erase(), eOk);
  EXPECT_EQ(KvDbSymUtil::getRegAppId(L"Alpha", database).safeOpenObject(KvDb::kForWrite)->erase(), eOk);
  EXPECT_EQ(id.safeOpenObject(KvDb::kForWrite, true)->erase(false), eOk);
  // A live record with the same name in other case takes the place of the erased one, and the data
  // must come back under its spelling.
  database->newRegApp(L"ALPHA");
  DwgTestFiler stream(database, KvDbFiler::kFileFiler, KvDb::vAC32);
  stream.write(open(id));
  EXPECT_EQ(stream.read(open(id)), eOk);
  EXPECT_EQ(appsOf(id), "ALPHA ");
}

TEST_F(XDataFiling, mendsDwgFilesWhileReading) {
  const KvUInt64 alpha = KvDbSymUtil::getRegAppId(L"Alpha", database).getHandle(),
                 beta = KvDbSymUtil::getRegAppId(L"Beta", database).getHandle();
  // The items have a handle nobody registered, two null handles, the largest positive 16-bit size,
  // a size that turns negative in 16 bits, and a sound item for the same application after it.
  const std::pair<KvUInt64, int> items[] = {{0x3F0, 3}, {0, 3}, {0, 3}, {alpha, 0x7FFF}, {beta, 0x8000}, {beta, 3}};
  DwgTestFiler stream(database, KvDbFiler::kFileFiler, KvDb::vAC32);
  stream.openW(&stream.bytes);
  for (const auto& [handle, size] : items) {
    stream.wrInt16(static_cast<KvInt16>(size));
    stream.wrDbHandle(handle);
    // Each group of three bytes, 70, 0, 0, is a 1070 with the value 0. A size of 0x7FFF is 10922
    // such entries and one byte over, so the last entry is incomplete.
    for (int i = 0; i < size; ++i) stream.wrUInt8(i % 3 ? 0 : 70);
  }
  stream.wrInt16(0);
  stream.close();

  const KvDbObjectId id = add();
  AuditingLoader controller;
  // The file is read once with a controller that collects errors and once without any. The result
  // must be the same, and the second pass must replace the data of the first instead of adding to
  // it.
  for (KvDbFilerController* with :
       {static_cast<KvDbFilerController*>(&controller), static_cast<KvDbFilerController*>(nullptr)}) {
    stream.setController(with);
    stream.openR(&stream.bytes);
    implOf(open(id))->dwgInXData(&stream);
    EXPECT_TRUE(open(id)->hasXData(L"Alpha"));
    // A list with nothing behind the application's name removes that application's data.
    open(id)->setXData(rb(1001, L"Alpha")); // its last entry is cut off
    // An unknown handle becomes part of the generated name. The second null handle finds _APP0
    // taken and gets _APP1, so the two items stay separate.
    EXPECT_EQ(appsOf(id), "_APP3F0 _APP0 _APP1 Beta ");
  }
  // The two passes together give four errors here and four warnings below, not eight of either.
  EXPECT_EQ(controller.audit.numErrors(), 4);
  EXPECT_EQ(controller.audit.numFixes(), 4);
  EXPECT_EQ(controller.audit.reports()[0].value, L"Application 3F0");
  ASSERT_EQ(services.warnings.size(), 4u);
  EXPECT_GE(services.warnings[0].second.find(L": Application 3F0 Is invalid"), 0);
}

TEST_F(XDataFiling, mendsDxfFilesWhileReading) {
  // Beta's data is missing from the result below, because what is read replaces all that the
  // object had.
  const KvDbObjectId id = add(everyType(L"Beta", 1));
  DxfFiler filer(database);
  filer.tape.put(1001, KvString(L"Newcomer"));
  filer.tape.put(1000, KvString(L"x"));
  // The unknown code costs only its own value, not the rest of the file.
  filer.tape.put(1009, KvString(L"unknown"));
  filer.tape.put(1070, KvInt16(5));
  // Values after an empty name have no application and are dropped with it.
  filer.tape.put(1001, KvString());
  filer.tape.put(1000, KvString(L"of nobody"));
  filer.tape.put(1001, KvString(L"A*B"));
  filer.tape.put(1000, KvString(L"y"));
  // The name matches Newcomer without regard to case. The later values replace the earlier ones
  // but keep the first place and spelling.
  filer.tape.put(1001, KvString(L"NEWCOMER"));
  filer.tape.put(1070, KvInt16(6));
  filer.tape.put(1001, KvString(L"Alpha"));
  // Three texts of 11000 characters are 33000 in all, more than the 32767 bytes that a positive
  // 16-bit size can express, so Alpha gets no data.
  for (int i = 0; i < 3; ++i) filer.tape.put(1000, KvString(L'x', 11000));
  EXPECT_EQ(open(id)->dxfIn(&filer), eOk);
  EXPECT_EQ(text(open(id)->xData()), "1001 Newcomer, 1070 6, 1001 A*B, 1000 y");
  EXPECT_EQ(services.warnings.size(), 5u) << "three applications, a code, a size";
  EXPECT_EQ(asserted("Invalid Execution."), 1);
}

// For any bytes, each operation either succeeds or throws KvError and leaves the object's data unchanged.
TEST_F(XDataFiling, survivesDamage) {
  // The fixed seed gives the same damage in each run, so a failure can be repeated and the count
  // of refusals at the end stays comparable.
  std::mt19937 random(20);
  int refused = 0;
  // Takes an image of the object before the operation and compares it only if KvError is thrown.
  // Any other exception leaves the test and makes it fail.
  const auto attempt = [&](const std::function<void()>& operation, const std::function<KvBinaryData()>& image) {
    const KvBinaryData before = image();
    try {
      operation();
    } catch (const KvError&) {
      ++refused;
      EXPECT_EQ(image(), before);
    }
  };
  const auto tryOut = [&](auto&& stream, auto&& otherVersion) {
    const PartPtr part = open(add(threeApps()));
    stream.write(part);
    // This must be a copy, because image() below writes into stream.bytes again.
    KvBinaryData damaged = stream.bytes;
    // The loop also runs for 0, so one to four bytes are overwritten.
    for (int flips = random() % 4; flips >= 0; --flips)
      damaged[random() % damaged.size()] = static_cast<KvUInt8>(random());
    // About one image in four is cut short as well, possibly to nothing.
    if (random() % 4 == 0) damaged.resize(random() % damaged.size());

    // The object gets other data before the damaged bytes are read, and the two bare names remove
    // Beta and Gamma. A refused read has to leave exactly this state.
    part->setXData(list({everyType(L"Alpha", 9), rb(1001, L"Beta"), rb(1001, L"Gamma")}));
    const auto image = [&] { return stream.write(part), stream.bytes; };
    attempt([&] { stream.openR(&damaged), implOf(part)->dwgInXData(&stream); }, image);
    attempt([&] { part->xData(); }, image);
    attempt([&] { part->xDataTransformBy(KvGeMatrix3d::translation({1, 2, 3})); }, image);
    // From here on nothing is caught. Whatever entries the read let through, writing them to DXF,
    // collecting references and saving for another version must not throw.
    DxfFiler dxf(database);
    implOf(part)->dxfOutXData(&dxf);
    MemoryFiler purge(database, KvDbFiler::kPurgeFiler);
    part->dwgOut(&purge);
    otherVersion.write(part);
    part->xData(); // unreadable entries have been removed
  };
  for (int round = 0; round < 1000; ++round) {
    // Each version is damaged in turn and saved as the other, so damaged texts are converted in
    // both directions.
    tryOut(DwgTestFiler(database, KvDbFiler::kFileFiler, KvDb::vAC18),
           DwgTestFiler(database, KvDbFiler::kFileFiler, KvDb::vAC32));
    tryOut(DwgTestFiler(database, KvDbFiler::kFileFiler, KvDb::vAC32),
           DwgTestFiler(database, KvDbFiler::kFileFiler, KvDb::vAC18));
  }
  // Too few refusals would mean that the damage hardly reaches the checks and the test proves
  // little.
  EXPECT_GT(refused, 100);
  asserted(""); // unknown codes assert
}

TEST_F(XDataFiling, readsListsOfValuesUntilTheirEnd) {
  MemoryFiler filer(database, KvDbFiler::kIdFiler);
  const KvResBufPtr values = list({rb(290, true), rb(160, KvInt64(-1)), KvResBuf::newRb(-3),
                                   rb(5011, KvCmColor(KvCmEntityColor::kByBlock)), rb(70, KvInt16(1))});
  // Each call writes just the value it is given, although that value is linked to the ones after
  // it. Otherwise the reads below would find repetitions.
  for (KvResBufPtr value = values; !value.isNull(); value = value->next()) kvdbDwgOutResBufChain(&filer, value);
  kvdbDwgOutResBufChain(&filer, KvResBuf::newRb(KvResBuf::kRtNone)); // has no value, and is ignored when it is read
  filer.rewind();
  for (KvResBufPtr value = values; !value.isNull(); value = value->next())
    EXPECT_EQ(*kvdbDwgInResBufChain(&filer), *value);
  // The end of the data is reported as eBadTypedData here, not as the eEndOfData that a plain read
  // from the filer gives.
  EXPECT_EQ(errorCodeOf([&] { kvdbDwgInResBufChain(&filer); }), eBadTypedData);
}

TEST_F(XDataFiling, aFileBringsEachReactorOnce) {
  KvDbObjectIdArray ids;
  // The ids are made from handles alone, without adding objects. Reading keeps them as they are.
  for (int i = 0; i < 40000; ++i) ids.append(database->getKvDbObjectId(KvDbHandle(KvUInt64(1000 + i)), true));
  DxfFiler dxf(database);
  dxf.wrString(102, L"{ACAD_REACTORS");
  // Each id comes twice, 80000 references in all. Searching the whole list for each one would take
  // about 1.6 billion comparisons.
  for (int round = 0; round < 2; ++round)
    for (const KvDbObjectId& id : std::as_const(ids)) dxf.wrObjectId(330, id);
  // A null id is no reactor and must not appear in the result.
  dxf.wrObjectId(330, KvDbObjectId::kNull);
  dxf.wrString(102, L"}");
  const KvDbObjectId id = add();
  const auto part = open(id);
  EXPECT_EQ(part->dxfInFields(&dxf), eOk);
  // The ids stay in the order of their first appearance, and the repetitions leave no trace.
  EXPECT_EQ(part->getPersistentReactors(), ids);
}
