// Evaluation variants: one value of any type, which is converted, compared, written and read.
#include "DbEvalVariant.h"
#include "DbDatabase.h"
#include "KvRxValue.h"
#include "RecordingFilers.h"
#include "KvTestHost.h"
#include <limits>

namespace {

const KvString kText = L"abc";
const KvGePoint2d kPlace(1, 2.5);
const KvGePoint3d kPoint(1, 2, 3);

// The result of setValue() is dropped here; holdsEveryType checks type and code of what comes out.
KvDbEvalVariant ofCode(int code, const KvDbObjectId& id) {
  KvDbEvalVariant variant;
  (void)variant.setValue(code, id);
  return variant;
}

// The database is declared first because members are initialised in that order and the id is made
// from it. The id has a handle but no object.
struct EvalVariant : KvTestHost {
  KvDbDatabasePtr database = KvDbDatabase::createObject();
  KvDbObjectId id = database->getKvDbObjectId(0x1F, true);
};

} // namespace

// Takes each variant through copying, moving, boxing in a KvRxValue, comparison and both filers.
// The four kinds of reference share one id, so only their type keeps them apart.
TEST_F(EvalVariant, holdsEveryType) {
  const struct {
    KvDbEvalVariant variant;
    DwgDataType type;
    int code;
    // Reals are written with up to 12 significant digits, so a third becomes 0.333333333333.
    const KvChar* text;
    // A null pointer skips the filing for this case. Where the tape shows a code with nothing
    // behind it, as for points, the comparison after reading is what proves the value.
    const char *dwg, *dxf;
  } cases[] = {
      {{}, kDwgEmpty, 5000, L"", "5000", "309:AcDbEvalVariant NULL = -9999"},
      {0.1, kDwgReal, 40, L"0.1", "40 0.100000", "40:0.100000"},
      {1e20, kDwgReal, 40, L"1e+20", nullptr, nullptr},
      {1.0 / 3, kDwgReal, 40, L"0.333333333333", nullptr, nullptr},
      {KvInt16(-7), kDwgInt16, 70, L"-7", "70 -7", "70:-7"},
      {-70000, kDwgInt32, 90, L"-70000", "90 -70000", "90:-70000"},
      {KvInt64(1) << 40, kDwgInt64, 160, L"1099511627776", "160 1099511627776", "160:1099511627776"},
      {kText, kDwgText, 1, L"abc", "1 abc", "1:abc"},
      {kPlace, kDwgPoint2d, 5002, L"1 2.5", "5002 ", "5002:"},
      {kPoint, kDwgPoint3d, 5009, L"1 2 3", "5009 ", "5009:"},
      {id, kDwgSoftPointerId, 330, L"1F", "330 ", "330:1F"},
      {ofCode(340, id), kDwgHardPointerId, 340, L"1F", "340 ", "340:1F"},
      {ofCode(350, id), kDwgSoftOwnershipId, 350, L"1F", "350 ", "350:1F"},
      {ofCode(360, id), kDwgHardOwnershipId, 360, L"1F", "360 ", "360:1F"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.variant.getType(), c.type);
    EXPECT_EQ(c.variant.restype(), c.code);
    EXPECT_EQ(c.variant.toString(), c.text);

    // The variables are initialised from left to right, so the copy is made before it is moved
    // from. The third starts with 5 to show that an assignment replaces an older value.
    KvDbEvalVariant copy = KvDbEvalVariant(c.variant), moved = std::move(copy), assigned(5);
    assigned = moved;
    EXPECT_TRUE(copy.isEmpty());
    EXPECT_TRUE(moved == c.variant && assigned == c.variant) << c.code;
    const KvRxValue value(c.variant);
    EXPECT_TRUE(*rxvalue_cast<KvDbEvalVariant>(&value) == c.variant) << c.code;
    // Compares every pair, so a variant must equal itself and no other case in the table.
    for (const auto& other : cases)
      EXPECT_EQ(c.variant == other.variant, &other == &c) << c.code << " and " << other.code;

    if (!c.dwg) continue;
    const auto dwg = KvRxObjectImpl<RecordingDwgFiler>::createObject();
    dwg->tape.database = database;
    c.variant.dwgOutFields(dwg);
    EXPECT_EQ(dwg->tape.text(), c.dwg);
    EXPECT_EQ(assigned.dwgInFields(dwg), eOk);
    // Reaching the end of the tape shows that the reader took as many items as the writer left.
    EXPECT_TRUE(assigned == c.variant && dwg->tape.isAtEnd()) << c.dwg;
    const auto dxf = KvRxObjectImpl<RecordingDxfFiler>::createObject();
    dxf->tape.database = database;
    c.variant.dxfOutFields(dxf);
    EXPECT_EQ(dxf->tape.text(), c.dxf);
    EXPECT_EQ(assigned.dxfInFields(dxf), eOk);
    EXPECT_TRUE(assigned == c.variant) << c.dxf;
  }
  KvRxValueType::Desc<KvDbEvalVariant>::del();
  // Just one assert for the whole table: the empty variant with its code 5000 causes it, and the
  // other cases are read without complaint.
  EXPECT_EQ(asserted("unhandled type"), 1) << "a new variant files a code that no reader knows";
}

TEST_F(EvalVariant, answersOnlyTheTypeItHolds) {
  const KvDbEvalVariant real(2.5), reference(id);
  double number = 0;
  KvInt32 integer = 3;
  KvDbObjectId found;
  EXPECT_EQ(real.getValue(number), eOk);
  EXPECT_EQ(number, 2.5);
  // There is no conversion between types, and the argument keeps its 3. For an id the type is
  // examined before the database: a real answers eWrongType even with a null database, while a
  // reference throws eNoDatabase.
  EXPECT_EQ(real.getValue(integer), eWrongType);
  EXPECT_EQ(integer, 3);
  EXPECT_EQ(real.getValue(found, nullptr), eWrongType);
  EXPECT_EQ(errorCodeOf([&] { (void)reference.getValue(found, nullptr); }), eNoDatabase);
  EXPECT_EQ(reference.getValue(found, database), eOk);
  EXPECT_EQ(found, id);

  KvDbEvalVariant refused(KvInt16(1));
  // A code without support is refused by a return value and the old content stays. A value that
  // does not suit its code, such as an integer for the real code 40, throws instead.
  EXPECT_EQ(refused.setValue(331, id), eNotImplemented);
  EXPECT_EQ(refused.getType(), kDwgInt16);
  EXPECT_EQ(errorCodeOf([&] { (void)refused.setValue(40, 5); }), eInvalidResBuf);
  refused.clear();
  EXPECT_EQ(refused.setValue(331, id), eNotImplemented);
  const auto dwg = KvRxObjectImpl<RecordingDwgFiler>::createObject();
  refused.dwgOutFields(dwg);
  EXPECT_EQ(dwg->tape.text(), "-9999") << "no code without its value";
  EXPECT_EQ(asserted("Unknown code"), 1);
  // Takes the asserts raised by the throwing calls off the count; their number does not matter
  // here.
  asserted("Invalid Execution.");
}

// Halves go up, so -2.5 becomes -2, where KvRoundToLong() gives -3. Both ends of the range are
// refused: 2147483647.5 would round to 2147483648, and -2147483648.0 throws as well.
TEST_F(EvalVariant, numbersAreRoundedHalfUp) {
  const std::pair<double, int> cases[] = {{2.5, 3}, {-2.5, -2}, {2147483647.4, 2147483647}};
  for (const auto& [real, expected] : cases) EXPECT_EQ(KvDbEvalVariant(real).getAsInt(), expected) << real;
  for (double real : {2147483647.5, -2147483648.0, std::numeric_limits<double>::quiet_NaN()})
    EXPECT_EQ(errorCodeOf([=] { KvDbEvalVariant(real).getAsInt(); }), eInvalidResBuf) << real;
  EXPECT_EQ(errorCodeOf([] { KvDbEvalVariant(kText).getAsInt(); }), eInvalidResBuf);
  EXPECT_EQ(errorCodeOf([] { KvDbEvalVariant(kText).getAsDouble(); }), eInvalidResBuf);
  EXPECT_EQ(KvDbEvalVariant(KvInt16(-7)).getAsDouble(), -7.0);
  asserted("Invalid Execution.");
}

TEST_F(EvalVariant, isOrderedByTypeThenValue) {
  // The type decides first, in the order empty, real, 32-bit, 16-bit, text; that is why 1e300
  // comes before -5. Within a type the value decides, and capitals come before small letters.
  const KvDbEvalVariant ascending[] = {{}, -1.0, 1.0, 1e300, -5, 0, KvInt16(-3), KvInt16(4), KvString(L"ABC"), kText};
  for (const auto& a : ascending)
    for (const auto& b : ascending) {
      // The array is in ascending order, so comparing the addresses of two elements gives the
      // expected answer.
      EXPECT_EQ(a < b, &a < &b) << &a - ascending << " and " << &b - ascending;
      EXPECT_EQ(a >= b, &a >= &b);
    }
  // The tolerance lies between 5e-11 and 2e-10. The operator > still sees the smaller difference
  // while < does not, so a > b must not be replaced by b < a.
  const KvDbEvalVariant one(1.0), nearly(1.0 + 5e-11), other(1.0 + 2e-10);
  EXPECT_TRUE(one == nearly && nearly > one && nearly <= one && !(one < nearly));
  EXPECT_TRUE(one != other);
}

TEST_F(EvalVariant, takesListsOfResultBuffers) {
  KvResBufPtr list = KvResBuf::newRb(1000, kText), last = list;
  last = last->setNext(KvResBuf::newRb(50, 2.5));
  last = last->setNext(KvResBuf::newRb(10, kPoint));
  // Buffers 3 to 99,999 follow the three above. At this length, one nested call per buffer for
  // converting, copying or releasing could exhaust the stack.
  for (int i = 3; i < 100'000; ++i) last = last->setNext(KvResBuf::newRb(280, KvInt8(-1)));
  // The constructor converts the whole list and not just its first buffer. The codes become those
  // of the variant types: the point comes with 10 and gets 5009, and an 8-bit integer becomes a
  // 16-bit one.
  KvDbEvalVariant variant(*list);
  const KvDbEvalVariantPtr second = variant.next(), third = second->next(), fourth = third->next();
  EXPECT_TRUE(variant == kText && *second == 2.5 && *third == kPoint && *fourth == KvInt16(-1));
  EXPECT_EQ(third->restype(), 5009);
  const KvDbEvalVariant copy = variant;
  int length = 0;
  for (const KvResBuf* item = &copy; item; item = item->next()) ++length;
  EXPECT_EQ(length, 100'000);

  // Assigning a buffer and assigning a variant differ. A single buffer replaces the value and
  // leaves the list behind it; an empty variant removes both.
  variant = *KvResBuf::newRb(290, true);
  EXPECT_TRUE(variant == kText) << "a type without counterpart changes nothing";
  variant = *KvResBuf::newRb(90, 1);
  EXPECT_TRUE(variant == 1 && variant.next() == second) << "nothing follows: the own list stays";
  variant = KvDbEvalVariant();
  EXPECT_TRUE(variant.isEmpty() && variant.next().isNull());

  const KvDbEvalVariantPtr heap = KvDbEvalVariant::init(kText);
  // init() gives text the code 5005, but a copy gets its code from the type of the value and so
  // returns to 1.
  EXPECT_EQ(heap->restype(), 5005);
  EXPECT_TRUE(*heap == kText && KvDbEvalVariant(*heap).restype() == 1);
  heap->copyFrom(KvResBuf::newRb(90, 1));
  EXPECT_TRUE(*heap == kText) << "only variants are copied";
}
