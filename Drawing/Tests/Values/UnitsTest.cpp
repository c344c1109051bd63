/*
 * Checks how colours, angles, lengths, points and variables turn into text and back, and how a
 * command context finds its input and its drawing. The formatter belongs to the drawing and
 * follows the drawing's variables as they change, so a test sets variables on the database and
 * then calls a formatter it may already hold. The contexts are stubs whose drawing and input are
 * exchanged through plain pointers.
 */
#include "DbCommandContext.h"
#include "DbBlockTableRecord.h"
#include "DbLayout.h"
#include "DbUnitsFormatter.h"
#include "DbViewport.h"
#include "KvRxDictionary.h"
#include "KvRxInit.h"
#include "ResBuf.h"
#include "TestDrawing.h"
#include "Variables/DbDrawingSettings.h"
#include <numbers>
#include <random>

namespace {

using Units = TestDrawing;
constexpr double kPi = std::numbers::pi, kDegree = kPi / 180;

TEST_F(Units, coloursAreReadAsUsersTypeThem) {
  const std::pair<const KvChar*, const KvChar*> cases[] = {
      {L"bylayer", L"BYLAYER"},     {L"ByBlock", L"BYBLOCK"}, {L".", L"NONE"},  {L"none", L"NONE"},
      {L"\"red\"", L"1"},           {L"White", L"7"},         {L"200", L"200"}, {L"255,128,0", L"RGB:255,128,0"},
      {L"rgb:1,+2,3", L"RGB:1,2,3"}};
  for (const auto& [typed, shown] : cases) {
    // Typed text is read and written again, which must give the one normal spelling: "." becomes
    // NONE and a bare triple gains its RGB prefix. That spelling must in turn read as the same
    // colour.
    EXPECT_EQ(database->formatter().formatCmColor(*database->formatter().unformatCmColor(typed)), shown);
    EXPECT_EQ(KvDbUnitsFormatter::unformatColor(shown), KvDbUnitsFormatter::unformatColor(typed));
  }
  // Blanks are refused at the start and after the colon, and so are an index of 257, a component
  // of 256, and too few or too many components.
  for (const KvChar* typed : {L"", L" RED", L"257", L"-1", L"RGB:1,2", L"RGB: 1,2,3", L"1,2,", L"1,2,3,4", L"1,2,256"})
    EXPECT_EQ(errorCodeOf([=] { KvDbUnitsFormatter::unformatColor(typed); }), eInvalidInput)
        << KvString(typed).toUtf8();
  EXPECT_EQ(errorCodeOf([] { KvDbUnitsFormatter::unformatColor(L"Book$Sky"); }), eServiceNotFound);
}

TEST_F(Units, onlyABareNumberHasTheDrawingsUnitOfAngles) {
  // The unit applies only where the text has none of its own: with unit 2, "100" is 100 gradians,
  // or 90 degrees, but 45d30' stays 45.5 degrees. Results lie within one turn, so -90 gives 270.
  // The tiny -1e-20 guards an edge: adding a full turn to it rounds to exactly one turn, where 0
  // is expected.
  const std::tuple<KvInt16, const KvChar*, double> cases[] = {
      {0, L"-90", 270},     {0, L"720", 0},      {0, L"-1e-20", 0},      {2, L"100 ", 90}, {2, L"100g", 90},
      {2, L"45d30'", 45.5}, {2, L"N 30d E", 60}, {3, L"1", 1 / kDegree}, {3, L"30d", 30},  {3, L"W", 180}};
  for (const auto& [unit, typed, degrees] : cases) {
    database->setAUNITS(unit);
    EXPECT_NEAR(database->formatter().unformatAngle(typed), degrees * kDegree, 1e-12) << KvString(typed).toUtf8();
  }
}

TEST_F(Units, whatIsWrittenIsReadBackAsTheNumberItShows) {
  const KvDbUnitsFormatter& units = database->formatter();
  // The fixed seed makes a failing combination come up again on the next run.
  std::mt19937 random(1);
  const auto any = [&](int count) { return static_cast<KvInt16>(random() % count); };
  // Gives a length of either sign whose size is below a power of ten from 0.01 to 10000, so that
  // small and large numbers both occur.
  const auto length = [&] { return std::uniform_real_distribution(-1., 1.)(random) * std::pow(10, any(7) - 2); };
  for (int i = 0; i < 4000; ++i) {
    const KvInt16 style = any(5), precision = any(9);
    // LUNITS counts from 1 and AUNITS from 0, hence the same style number is shifted for one of
    // them.
    database->setLUNITS(style + 1);
    database->setAUNITS(style);
    database->setLUPREC(precision);
    database->setAUPREC(precision);
    database->setDimzin(static_cast<KvUInt8>(any(16)));
    database->setDimazin(any(4));
    database->setUNITMODE(any(2));

    const KvGePoint3d point{length(), length(), length()};
    const KvString text = units.formatPoint(point);
    const KvGePoint3d read = units.unformatPoint(text);
    // The number read may differ from the original by rounding, but writing it again must not
    // drift to another text.
    ASSERT_EQ(units.formatPoint(read), text);
    // The step is the value of the last digit shown. Styles 3 and 4 show fractions, so precision 3
    // means eighths. Style 0 is scientific, where the step grows with the number: 234.567 at
    // precision 2 reads 2.35E+02, which is 0.43 off and within the 1.17 allowed.
    const double step = std::pow(style >= 3 ? 0.5 : 0.1, precision) * (style == 0 ? std::abs(point.x) : 1);
    ASSERT_NEAR(read.x, point.x, 0.5001 * step) << text.toUtf8();

    const double angle = std::uniform_real_distribution(0., 2 * kPi)(random);
    // Precision 0 shows whole degrees, 1 and 2 minutes, 3 and 4 seconds, and from 5 on each
    // further digit is a tenth of the one before, so 6 means hundredths of a second.
    const double sexagesimal = precision == 0  ? 1
                               : precision < 3 ? 1. / 60
                                               : std::pow(0.1, std::max(precision - 4, 0)) / 3600;
    // Styles 1 and 4 are written in degrees, minutes and seconds, and style 3 in radians. Gradians
    // use the degree step too, which is a little wider than their own 0.9 degrees.
    const double angleStep =
        style % 3 == 1 ? sexagesimal * kDegree : std::pow(0.1, precision) * (style == 3 ? 1 : kDegree);
    const KvString angleText = units.formatAngle(angle);
    // The remainder folds the difference into half a turn either way, so an angle just below a
    // full turn that is shown as 0 still counts as close.
    ASSERT_NEAR(std::remainder(units.unformatAngle(angleText) - angle, 2 * kPi), 0, 0.5001 * angleStep)
        << angleText.toUtf8();
  }
}

TEST_F(Units, anglesAndPointsAreTheUsersOwn) {
  const KvDbUnitsFormatter& units = database->formatter();
  database->setANGBASE(0.5);
  database->setANGDIR(true);
  // The user's angle is measured clockwise from the base: -(1 - 0.5) is -0.5, and the way back is
  // 0.5 + 0.5.
  EXPECT_EQ(units.toUserAngle(1), -0.5);
  EXPECT_EQ(units.fromUserAngle(-0.5), 1);

  KvDbDrawingSettings& settings = KvDbDrawingSettings::of(database);
  settings.setUCSORG({10, 0, 0});
  settings.setUCSXDIR({0, 1, 0});
  settings.setUCSYDIR({0, 0, 1});
  // The third axis is the product of the other two, here the world's X. The point is therefore 10
  // + 3 along X, 1 along Y and 2 along Z.
  EXPECT_EQ(units.fromUCS({1, 2, 3}), KvGePoint3d(13, 1, 2));
  EXPECT_EQ(units.toUCS({13, 1, 2}), KvGePoint3d(1, 2, 3));
  // Reading a point changes feet into inches but leaves it in user coordinates: the origin at 10
  // is not added, and a missing Z is 0.
  EXPECT_EQ(units.unformatPoint(L"2',6"), KvGePoint3d(24, 6, 0));

  // A formatter without a drawing still writes numbers, with four decimals, but has no coordinate
  // system to convert with.
  const KvDbUnitsFormatterImplPtr unbound = KvDbUnitsFormatterImpl::createObject();
  EXPECT_EQ(unbound->formatLinear(1.5), L"1.5000");
  EXPECT_EQ(errorCodeOf([&] { unbound->toUCS({}); }), eNoDatabase);
}

TEST_F(Units, onASheetPointsAreThoseOfTheActiveViewport) {
  database->setTILEMODE(false);
  // The origins 1 and 2 differ, so the last result cannot come from the system set before the
  // viewport became active. An empty point converts to the origin itself.
  database->setCurrentUCS({1, 0, 0}, KvGeVector3d::kXAxis, KvGeVector3d::kYAxis);
  EXPECT_EQ(database->formatter().fromUCS({}), KvGePoint3d(1, 0, 0));
  const KvDbObjectId floating =
      openAs<KvDbBlockTableRecord>(database->getPaperSpaceId())->appendKvDbEntity(KvDbViewport::createObject());
  openAs<KvDbViewport>(floating)->setOn();
  openAs<KvDbLayout>(database->currentLayoutId())->setActiveViewportId(floating);
  database->setCurrentUCS({2, 0, 0}, KvGeVector3d::kXAxis, KvGeVector3d::kYAxis);
  EXPECT_EQ(database->formatter().fromUCS({}), KvGePoint3d(2, 0, 0));
}

TEST_F(Units, variablesAreShownByTheirType) {
  database->setLUPREC(1);
  database->setANGBASE(30 * kDegree);
  // An angle is shown relative to ANGBASE, 90 - 30 = 60, while an orientation ignores it and stays
  // 90. The value 2 to the power of 40 would be lost if it passed through 32 bits.
  const std::pair<KvResBufPtr, const KvChar*> cases[] = {
      {KvResBuf::newRb(KvResBuf::kRtPoint2d, KvGePoint2d(1, 2)), L"1.0,2.0"},
      {KvResBuf::newRb(KvResBuf::kRtAngle, kPi / 2), L"60"},
      {KvResBuf::newRb(KvResBuf::kRtOrient, kPi / 2), L"90"},
      {KvResBuf::newRb(290, true), L"ON"},
      {KvResBuf::newRb(280, KvInt8(-1)), L"-1"},
      {KvResBuf::newRb(160, KvInt64(1) << 40), L"1099511627776"}};
  for (const auto& [value, shown] : cases) EXPECT_EQ(KvAutoFormatVariable(database, value), shown);
  EXPECT_EQ(errorCodeOf([&] { KvAutoFormatVariable(nullptr, cases[0].first); }), eNoDatabase);
}

class Command : public KvDbCommandContext {
public:
  // Plain pointer: the context does not keep its drawing alive, so it must not be asked for it
  // once the drawing is gone.
  KvRxObject* drawing = nullptr;
  KvEdBaseUserIO* io = nullptr;
  KvEdBaseUserIO* userIO() override { return io; }
  KvRxObject* funcIO() override { return nullptr; }
  KvRxObject* baseDatabase() override { return drawing; }
  void setParam(const KvString&, KvRxObject*) override {}
  KvRxObjectPtr param(const KvString&) const override { return {}; }
};

// Supplies the same two functions for either base, so the two consoles differ only in the class
// that the context tests for.
template<class Base> struct Console : Base {
  KvString getString(const KvString& prompt) override { return prompt; }
  void putString(const KvString&) override {}
};

TEST_F(Units, aCommandContextOffersOnlyTheInputOfADrawing) {
  KvStaticRxObject<Command> command;
  KvStaticRxObject<Console<KvDbUserIO>> ours;
  KvStaticRxObject<Console<KvEdBaseUserIO>> another;
  command.io = &ours;
  EXPECT_EQ(command.dbUserIO(), &ours);
  for (KvEdBaseUserIO* io : {static_cast<KvEdBaseUserIO*>(&another), static_cast<KvEdBaseUserIO*>(nullptr)}) {
    command.io = io;
    EXPECT_EQ(command.dbUserIO(), nullptr);
    // A foreign console and a missing one both yield null with one assertion. As 1 is expected on
    // both passes, the first pass must not leave its count behind.
    EXPECT_EQ(asserted("isKindOf(KvDbUserIO::desc())"), 1);
  }
}

TEST_F(Units, aCommandContextIsFoundByItsDrawingAndGoesWithIt) {
  const KvSmartPtr<Command> first = KvRxObjectImpl<Command>::createObject(),
                            second = KvRxObjectImpl<Command>::createObject();
  EXPECT_EQ(first->appServices(), nullptr);
  EXPECT_EQ(errorCodeOf([&] { first->database(); }), eNoDatabase);
  EXPECT_EQ(Command::registerCommandContext(nullptr, first), eNoDatabase);

  KvDbDatabasePtr other = services.createDatabase(false);
  first->drawing = other;
  EXPECT_EQ(first->appServices(), &services);
  // Runs through registering, removing by null, registering again and replacing one context by
  // another. The second drawing must stay without a context throughout.
  for (Command* bound : {first.get(), static_cast<Command*>(nullptr), first.get(), second.get()}) {
    EXPECT_EQ(Command::registerCommandContext(other, bound), eOk);
    EXPECT_EQ(Command::registredCommandContext(other), bound);
    EXPECT_EQ(Command::registredCommandContext(database), nullptr);
  }
  other.release();
  // A count of 1 leaves only the test's own pointer. The first context was let go when the second
  // replaced it, the second when the drawing ended.
  EXPECT_EQ(first->numRefs(), 1);
  EXPECT_EQ(second->numRefs(), 1);
}

} // namespace
