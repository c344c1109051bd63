// Functions of the base class of DXF filers: copying items by the type of their group code, and omitting default
// values.
#include "DbDxfFiler.h"
#include "DbStubFactory.h"
#include "KvTestHost.h"
#include "ResBuf.h"
#include <limits>

namespace {

// Returns one item for each requested code, with a value that identifies its type, and records what is written.
class NotingFiler : public KvDbDxfFiler {
public:
  // nextItem() returns this without advancing, so one item can be read as often as a test likes.
  int code = 0;
  KvDbObjectId id;
  bool withDefaults = false;
  // Holds one entry for each write call, in order, which lets tests check both the content and the
  // number of writes.
  std::vector<std::string> written;

  FilerType filerType() const override { return kCopyFiler; }
  bool includesDefaultValues() const override { return withDefaults; }
  int nextItem() override { return code; }

  using KvDbDxfFiler::rdString;
  // Two characters long, which wrString notes as 2.000.
  void rdString(KvString& value) override { value = L"1F"; }
  bool rdBool() override { return true; }
  // Signed readers return their width in bits and unsigned ones 100 more, so the noted number
  // tells which reader supplied it.
  KvInt8 rdInt8() override { return 8; }
  KvInt16 rdInt16() override { return 16; }
  KvInt32 rdInt32() override { return 32; }
  KvInt64 rdInt64() override { return 64; }
  KvUInt8 rdUInt8() override { return 108; }
  KvUInt16 rdUInt16() override { return 116; }
  KvUInt32 rdUInt32() override { return 132; }
  KvUInt64 rdUInt64() override { return 164; }
  KvDbHandle rdHandle() override { return 0; }
  KvDbObjectId rdObjectId() override { return id; }
  double rdAngle() override { return 0.5; }
  double rdDouble() override { return 1.5; }
  // The writers note the last coordinate, so 2 stands for a 2D value and 3 for a 3D one.
  void rdPoint2d(KvGePoint2d& value) override { value.set(1, 2); }
  void rdPoint3d(KvGePoint3d& value) override { value.set(1, 2, 3); }
  void rdVector2d(KvGeVector2d& value) override { value.set(1, 2); }
  void rdVector3d(KvGeVector3d& value) override { value.set(1, 2, 3); }
  void rdScale3d(KvGeScale3d& value) override { value.set(1, 2, 3); }
  void rdBinaryChunk(KvBinaryData& value) override { value = {7, 9}; }

  // std::to_string prints six decimals and five characters are kept, so 16 becomes "16.00" and 1.5
  // becomes "1.500". Expected texts must be cut the same way.
  void note(const char* kind, int itemCode, double value) {
    written.push_back(std::string(kind) + " " + std::to_string(itemCode) + " " + std::to_string(value).substr(0, 5));
  }
  void wrName(int c, const KvString& v) override { note("name", c, v.getLength()); }
  void wrString(int c, const KvString& v) override { note("string", c, v.getLength()); }
  void wrBool(int c, bool v) override { note("bool", c, v); }
  void wrInt8(int c, KvInt8 v) override { note("int8", c, v); }
  void wrUInt8(int c, KvUInt8 v) override { note("uint8", c, v); }
  void wrInt16(int c, KvInt16 v) override { note("int16", c, v); }
  void wrUInt16(int c, KvUInt16 v) override { note("uint16", c, v); }
  void wrInt32(int c, KvInt32 v) override { note("int32", c, v); }
  void wrUInt32(int c, KvUInt32 v) override { note("uint32", c, v); }
  void wrInt64(int c, KvInt64 v) override { note("int64", c, double(v)); }
  void wrUInt64(int c, KvUInt64 v) override { note("uint64", c, double(v)); }
  void wrHandle(int c, KvDbHandle v) override { note("handle", c, double(KvUInt64(v))); }
  // Notes the handle instead of the address, which would differ between runs.
  void wrObjectId(int c, KvDbObjectId v) override { note("id", c, double(KvUInt64(v.getHandle()))); }
  void wrAngle(int c, double v, int) override { note("angle", c, v); }
  void wrDouble(int c, double v, int) override { note("double", c, v); }
  void wrPoint2d(int c, const KvGePoint2d& v, int) override { note("point", c, v.y); }
  void wrPoint3d(int c, const KvGePoint3d& v, int) override { note("point", c, v.z); }
  void wrVector2d(int c, const KvGeVector2d& v, int) override { note("vector", c, v.y); }
  void wrVector3d(int c, const KvGeVector3d& v, int) override { note("vector", c, v.z); }
  void wrScale3d(int c, const KvGeScale3d& v, int) override { note("scale", c, v.sz); }
  using KvDbDxfFiler::wrBinaryChunk;
  // Notes the last byte, which shows that data and length match. The length must not be 0.
  void wrBinaryChunk(int c, const KvUInt8* data, KvUInt32 n) override { note("chunk", c, data[n - 1]); }
};

// Items go from one filer to the other. The first only supplies values, and the second only
// records them.
struct DxfFiler : KvTestHost {
  KvStaticRxObject<NotingFiler> from, to;
  std::string last() const { return to.written.empty() ? "" : to.written.back(); }
};

} // namespace

TEST_F(DxfFiler, passesItemsByTheTypeOfTheirCode) {
  // Only the group code selects the type. Code 5 travels as a string, and code 10 as a 3D point.
  const std::pair<int, const char*> items[] = {
      {1, "string 1 2.000"},    {6, "string 6 2.000"},     {1003, "string 1003 2.000"}, {5, "string 5 2.000"},
      {290, "bool 290 1.000"},  {280, "int8 280 8.000"},   {70, "int16 70 16.00"},      {1071, "int32 1071 32.00"},
      {160, "int64 160 64.00"}, {40, "double 40 1.500"},   {50, "angle 50 0.500"},      {10, "point 10 3.000"},
      {310, "chunk 310 9.000"}, {1004, "chunk 1004 9.000"}};
  for (const auto& [code, expected] : items) {
    from.code = code;
    to.copyItem(&from);
    EXPECT_EQ(last(), expected);
    // Sends the same item through a result buffer, which must end in the same write as the direct
    // copy.
    to.writeRb(from.nextRb());
    EXPECT_EQ(last(), expected);
  }
  // last() sees only the newest entry, so the total of 28 for 14 items rules out additional
  // writes.
  EXPECT_EQ(to.written.size(), 2 * std::size(items));
}

TEST_F(DxfFiler, keepsReferencesAsHandlesInBuffers) {
  KvDbStubExtFactory factory;
  // Creates a stub with handle 0x1F and no database. The handle is noted as 31.00.
  from.id = factory.createStub(nullptr, 0x1F);
  for (int code : {320, 330, 340, 350, 360, 390}) {
    from.code = code;
    to.copyItem(&from);
    EXPECT_EQ(last(), "id " + std::to_string(code) + " 31.00");
    const KvSmartPtr<KvResBuf> item = from.nextRb();
    // The direct copy passes the id itself, but the buffer keeps only the handle. Turning that
    // back into an id takes a database, which the target does not have.
    EXPECT_EQ(item->getHandle(), 0x1Fu);
    EXPECT_EQ(errorCodeOf([&] { to.writeRb(item); }), eNoDatabase);
  }
  // The test owns the stub and may free it only after the last copy has used its id.
  factory.freeStub(from.id);
}

TEST_F(DxfFiler, reportsCodesWithoutAValueAndWhatAFilerLacks) {
  // Code 80 has no value type. copyItem, nextRb and writeRb make three assertions together, and
  // nothing is written.
  from.code = 80;
  to.copyItem(&from);
  to.writeRb(from.nextRb());
  EXPECT_TRUE(to.written.empty());
  EXPECT_EQ(asserted("Invalid Execution."), 3);
  // NotingFiler does not override these two methods, so the versions of the base class answer.
  EXPECT_EQ(errorCodeOf([&] { from.atEOF(); }), eNotImplemented);
  EXPECT_EQ(errorCodeOf([&] { (void)from.filerStatus(); }), eNotImplemented);
  // The count is 2 and not 5, because asserted() starts anew after each call.
  EXPECT_EQ(asserted("Invalid Execution."), 2);
}

TEST_F(DxfFiler, leavesDefaultsOutUnlessItIncludesThem) {
  // Offers five values that equal their defaults and returns how many were written. Clearing first
  // makes the count independent of earlier writes.
  const auto writeAll = [this] {
    to.written.clear();
    to.wrStringOpt(1, L"");
    to.wrObjectIdOpt(330, KvDbObjectId());
    to.wrInt16Opt(70, 5, 5);
    to.wrDoubleOpt(40, 2.5, 2.5);
    // The 1e-11 lies within the tolerance for points, so this point counts as equal to the origin.
    to.wrPoint3dOpt(10, {0, 0, 1e-11}, KvGePoint3d::kOrigin);
    return to.written.size();
  };
  EXPECT_EQ(writeAll(), 0u);
  // Numbers have no such tolerance: even 1e-300 differs from 0 and is written, and so is NaN.
  to.wrDoubleOpt(40, 1e-300, 0);
  to.wrDoubleOpt(40, std::numeric_limits<double>::quiet_NaN(), 0);
  to.wrBoolOpt(290, false, true);
  EXPECT_EQ(to.written.size(), 3u);
  to.withDefaults = true;
  EXPECT_EQ(writeAll(), 5u);
}
