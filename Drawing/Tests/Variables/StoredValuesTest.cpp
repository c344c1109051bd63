// The values of variables without a database: defaults, variables of old drawings, access by group code.
#include "DbDimUtil.h"
#include "DimensionInfo.h"
#include "KvTestHost.h"
#include "Variables/HeaderVariables.h"
#include <set>

namespace {

using Names = std::set<std::string>;
// Neither kEnglish nor kMetric. The tests below expect such a measurement to give the metric
// defaults.
constexpr KvDb::MeasurementValue kOther = KvDb::MeasurementValue(5);

struct StoredValues : KvTestHost {};

// Builds the block with its constructor first and then lets setDefaultVar overwrite it, so
// comparing the result with a plainly constructed block shows where the two ways of getting
// defaults disagree.
template<class Block> Block defaultsOf(KvDb::MeasurementValue measurement) {
  Block block;
  block.setDefaultVar(measurement);
  return block;
}

template<class T> bool same(const T& a, const T& b) { return a == b; }
// Overload resolution prefers this non-template to the template above, so scales are compared by
// what base() returns and not by the pointer's own operator==.
bool same(const KvDbAnnotationScalePtr& a, const KvDbAnnotationScalePtr& b) { return a.base() == b.base(); }

// Gives the names of the variables in which two headers differ. The included list expands to one
// comparison per KV_HDR entry, so an entry added there is compared here without a change to this
// function.
Names differences(const KvHeaderVariables& a, const KvHeaderVariables& b) {
  Names names;
#define KV_HDR(N, ...)                                                                                                 \
  if (!same(a.get##N(), b.get##N())) names.insert(#N);
#include "Variables/HeaderVariables.def"
  return names;
}

// Works like the overload for headers, but the names come without their prefix: a difference in
// dimaltd is reported as "altd".
Names differences(const KvDimensionInfo& a, const KvDimensionInfo& b) {
  Names names;
#define KV_DIM(N, ...)                                                                                                 \
  if (!same(a.dim##N(), b.dim##N())) names.insert(#N);
#include "Variables/DimensionVariables.def"
  return names;
}

} // namespace

TEST_F(StoredValues, ofTheHeaderDifferBetweenTheMeasurementsInTwelveSettings) {
  const KvHeaderVariables fresh, imperial = defaultsOf<KvHeaderVariables>(KvDb::kEnglish),
                                 metric = defaultsOf<KvHeaderVariables>(KvDb::kMetric);
  // A header that is only constructed must already hold the imperial defaults; the one permitted
  // difference is the identifier.
  EXPECT_EQ(differences(fresh, imperial), Names{"FINGERPRINTGUID"}); // differs in every drawing
  // Any value but kEnglish is to be treated as metric, which is tried here with the value 5.
  EXPECT_EQ(differences(metric, defaultsOf<KvHeaderVariables>(kOther)), Names{"FINGERPRINTGUID"});
  // Thirteen names are listed although the test speaks of twelve settings: FINGERPRINTGUID differs
  // between any two headers and does not depend on the measurement.
  EXPECT_EQ(differences(imperial, metric),
            (Names{"FINGERPRINTGUID", "LIMMAX", "TEXTSIZE", "TRACEWID", "SKETCHINC", "PLIMMAX", "CMLSCALE",
                   "MEASUREMENT", "INSUNITS", "PSOLWIDTH", "PSOLHEIGHT", "CENTEREXE", "CENTERLTYPEFILE"}));

  EXPECT_EQ(imperial.getLIMMAX(), KvGePoint2d(12, 9));
  EXPECT_EQ(metric.getLIMMAX(), KvGePoint2d(420, 297));
  EXPECT_EQ(metric.getMEASUREMENT(), KvDb::kMetric);
  EXPECT_EQ(metric.getCENTERLTYPEFILE(), L"acadiso.lin");
  EXPECT_GT(imperial.getEXTMIN().x, imperial.getEXTMAX().x); // means that there are no entities yet
  EXPECT_EQ(imperial.getTDUCREATE(), KvTimeStamp());
  EXPECT_TRUE(imperial.getHPTRANSPARENCY().isInvalid() && imperial.getCECOLOR().isByLayer());
  EXPECT_EQ(imperial.getVERSIONGUID(), L"{FAEB1C32-E019-11D5-929B-00C0DF256EC4}");
}

TEST_F(StoredValues, ofDimensionsDifferBetweenTheMeasurementsInTwentySettings) {
  const KvDimensionInfo fresh, imperial = defaultsOf<KvDimensionInfo>(KvDb::kEnglish),
                               metric = defaultsOf<KvDimensionInfo>(KvDb::kMetric);
  // Dimension variables hold no identifier of their own, so here the sets must be completely
  // empty.
  EXPECT_EQ(differences(fresh, imperial), Names());
  EXPECT_EQ(differences(metric, defaultsOf<KvDimensionInfo>(kOther)), Names());
  EXPECT_EQ(differences(imperial, metric),
            (Names{"altd", "altf", "alttd", "asz", "cen",  "dec", "dli",  "dsep", "exe",  "exo",
                   "gap",  "tad",  "tdec",  "tih", "tofl", "toh", "tolj", "txt",  "tzin", "zin"}));

  // The comparison is exact on purpose. The quotient 1 / 25.4 is about 0.0393700787401575, so a
  // default computed that way would fail here.
  EXPECT_EQ(metric.dimaltf(), 0.03937007874016); // not 1 / 25.4
  EXPECT_EQ(KvDimensionInfo::defValDimdsep(KvDb::kEnglish), '.');
  EXPECT_EQ(KvDimensionInfo::defValDimdsep(kOther), ',');
  EXPECT_TRUE(imperial.dimclrd().isByBlock() && imperial.dimlwd() == KvDb::kLineWeightByBlock);
}

// The old dimfit is kept as the pair dimatfit and dimtmove, and the old dimunit as dimlunit and
// dimfrac. Each valid old value must therefore survive being split by the setter and joined again
// by the getter.
TEST_F(StoredValues, ofOldDrawingsAreMadeOfTwoOfTodays) {
  KvDimensionInfo info;
  for (int fit = 0; fit <= 5; ++fit) {
    info.setDimfit(fit);
    EXPECT_EQ(info.dimfit(), fit);
  }
  // Relies on the last pass of the loop, which left dimfit at 5: that splits into dimatfit 3 and
  // dimtmove 2.
  EXPECT_TRUE(info.dimatfit() == 3 && info.dimtmove() == 2);
  for (int unit = 1; unit <= 8; ++unit) {
    info.setDimunit(unit);
    EXPECT_EQ(info.dimunit(), unit);
  }
  // Unknown values are not ignored but replaced by a default. Before the first pass dimfit is 5
  // and dimunit is 8; after storing -1 they read 3 and 2, and their parts change accordingly.
  for (const int unknown : {-1, 9, 1000}) {
    info.setDimfit(unknown);
    info.setDimunit(unknown);
    EXPECT_TRUE(info.dimfit() == 3 && info.dimatfit() == 3 && info.dimtmove() == 0) << unknown;
    EXPECT_TRUE(info.dimunit() == 2 && info.dimlunit() == 2 && info.dimfrac() == 2) << unknown;
  }
  // The functions that join two parts need the same fallback, since the parts can also be set one
  // by one: an unusable pair gives 3 for dimfit and 2 for dimunit. The last pair is a valid one
  // that yields 4.
  EXPECT_TRUE(KvDmUtil::dimfit(4, 0) == 3 && KvDmUtil::dimfit(0, 3) == 3 && KvDmUtil::dimfit(3, -1) == 3);
  EXPECT_TRUE(KvDmUtil::dimunit(0, 0) == 2 && KvDmUtil::dimunit(2, 3) == 2 && KvDmUtil::dimunit(4, 1) == 4);
}

// Extended data has fewer types than the variables: a switch, a colour and a line weight all
// become 16-bit integers under 1070, and a reference becomes a handle written as text under 1005.
TEST_F(StoredValues, travelByGroupCodeAsExtendedData) {
  KvDimensionInfo info;
  info.setDimalt(true);
  // The largest unsigned 16-bit number. The buffer's integer is signed, so code 171 has to deliver
  // the same bits as -1.
  info.setDimaltd(65535);
  const auto integer = [](KvInt16 value) { return KvResBuf::newRb(1070, value); };
  const std::pair<int, KvResBufPtr> cases[] = {
      {170, integer(1)},
      {171, integer(-1)},
      {176, integer(0)},
      {371, integer(-2)},
      {41, KvResBuf::newRb(1040, 0.18)},
      {3, KvResBuf::newRb(1000, L"")},
      {340, KvResBuf::newRb(1005, L"0")},
  };
  for (const auto& [code, expected] : cases) {
    const KvResBufPtr value = info.getByDxfCode(code);
    // The null check has to come first, because the comparison dereferences the pointer.
    EXPECT_TRUE(!value.isNull() && *value == *expected) << code;
  }
  // A code that belongs to no variable gives a null pointer and does not throw.
  for (const int unknown : {1, 5, 270, 287}) EXPECT_TRUE(info.getByDxfCode(unknown).isNull()) << unknown;
}

TEST_F(StoredValues, takeByGroupCodeWhatTheBufferHolds) {
  KvDimensionInfo info;
  const auto store = [&](int code, const KvResBufPtr& value) { info.setByDxfCode(code, value, nullptr); };
  const auto integer = [](KvInt16 value) { return KvResBuf::newRb(1070, value); };
  store(179, integer(99)); // out of range, but only an audit reports that
  EXPECT_EQ(info.dimadec(), 99);
  // The way back from the signed buffer: -1 must be read as 65535 and not as a negative number of
  // decimals.
  store(171, integer(-1));
  EXPECT_EQ(info.dimaltd(), 65535);
  store(371, integer(-3));
  EXPECT_EQ(info.dimlwd(), KvDb::kLineWeightDefault);

  KvCmColor named;
  named.setRGB(1, 2, 3);
  named.setNames(L"Moss", L"Forest");
  // A colour buffer keeps the RGB value and both names, which the integer form used below cannot
  // carry.
  store(176, KvResBuf::newRb(KvResBuf::kRtColor, named));
  EXPECT_EQ(info.dimclrd(), named);
  store(177, integer(5));
  EXPECT_EQ(info.dimclre().colorIndex(), 5);
  // An index outside the valid range becomes 0. The first pass starts from index 5, so it also
  // shows that the old colour is not simply kept.
  for (const KvInt16 bad : {300, -5}) {
    store(177, integer(bad));
    EXPECT_EQ(info.dimclre().colorIndex(), 0);
  }

  // From here on nothing may change the variables. The copy shows at the end that a rejected value
  // left no trace, even where the setter threw.
  const KvDimensionInfo before = info;
  EXPECT_THROW(store(176, KvResBuf::newRb(1000, L"red")), KvError);
  EXPECT_THROW(store(41, KvResBuf::newRb(1000, L"1.5")), KvError_InvalidResBuf);
  EXPECT_LE(asserted("Invalid Execution."), 1); // asserts only once in a process, perhaps in an earlier test
  EXPECT_THROW(store(41, nullptr), KvError_InvalidResBuf);
  EXPECT_THROW(store(340, KvResBuf::newRb(1005, L"1F")), KvError); // a handle without a database
  // Storing under an unknown code does nothing and does not throw, in contrast to a wrong type
  // under a known code.
  for (const int unknown : {1, 270, 287}) store(unknown, integer(4));
  EXPECT_EQ(differences(before, info), Names());
}

TEST(Arrowheads, areKnownByNameWithAndWithoutUnderscore) {
  // Case is ignored and one leading underscore is optional.
  for (const KvChar* name : {L"_Closed", L"closed", L"_ORIGIN2", L"Small"}) EXPECT_TRUE(KvDmUtil::isBuiltInArrow(name));
  // Only one underscore is skipped, so "__Dot" is unknown, and a name with the prefix of an
  // external reference does not count as built in.
  for (const KvChar* name : {L"", L"_", L"__Dot", L"Dots", L"ref|_Dot"}) EXPECT_FALSE(KvDmUtil::isBuiltInArrow(name));
  // Unlike the check for built-in arrows, this one looks past a prefix that ends in "|" or "$0$",
  // even when both occur as in "a|b$0$DotSmall".
  for (const KvChar* name : {L"_Oblique", L"none", L"ref|_ArchTick", L"ref$0$_Small", L"a|b$0$DotSmall"})
    EXPECT_TRUE(KvDmUtil::isZeroLengthArrow(name));
  // In "_Small|" the separator comes last, so no arrow name is left after it.
  for (const KvChar* name : {L"", L"_Dot", L"Closed", L"_Small|"}) EXPECT_FALSE(KvDmUtil::isZeroLengthArrow(name));
}
