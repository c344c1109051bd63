// Checks all rows of the tables of variables: sets each variable to valid and invalid values, which are derived from
// the rule in its row.
#include "Database/DbDatabaseImpl.h"
#include "Variables/DbDrawingSettings.h"
#include "DbDatabaseReactor.h"
#include "DbDictionary.h"
#include "DbErrorInvalidSysvar.h"
#include "DbHostAppServices.h"
#include "DbLayerTable.h"
#include "DbLinetypeTable.h"
#include "DbMLeaderStyle.h"
#include "DbPlaceHolder.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbTextStyleTable.h"
#include "Files.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include "KvTestHost.h"
#include "RxEventImpl.h"
#include "Variables/SysVarValidator.h"
#include "UndoSteps.h"
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <functional>
#include <limits>
#include <map>

// A leader style whose answers a test can choose through its two fields. The fixture also uses it
// as the entry of the other dictionaries, so one class has to be registered instead of several.
class LeaderStyle : public KvDbMLeaderStyle {
public:
  KV_DECLARE_MEMBERS(LeaderStyle);
  bool isAnnotative() const override { return annotative; }
  double scale() const override { return ownScale; }
  bool annotative = false;
  double ownScale = 1;
};
KV_CONS_DEFINE_MEMBERS(LeaderStyle, KvDbObject, KvDbNewObject<LeaderStyle>);

namespace {

// Compares false with everything, so a rule written as a plain comparison with its limits could
// let it pass.
constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

// Two objects for each kind of reference that variables of the test drawing may have.
std::map<KvReferenceTarget, std::vector<KvDbObjectId>> g_choices;
// One erased object for each kind in g_choices. A reference to any of them is refused, even by the
// rule for its own kind. Both lists are global because Samples has no access to the fixture, which
// must clear them at its end.
std::vector<KvDbObjectId> g_erased;

// Values for variables whose rule forbids nothing. Neighbours in a list differ, so setting them in
// turn causes changes. Some differ as little as possible: two adjacent reals, or two names that
// differ in case, must still count as different. The list for ids is empty, because objects()
// supplies those.
template<class T> std::vector<T> anyValues() {
  if constexpr (std::is_same_v<T, bool>)
    return {true, false, true};
  else if constexpr (std::is_same_v<T, double>)
    return {-5, 1e300, std::nextafter(1e300, 0)};
  else if constexpr (std::is_same_v<T, KvString>)
    return {L"Name", L"name", L""};
  else if constexpr (std::is_same_v<T, KvGePoint2d>)
    return {{1, 2}, {-3, 0}};
  else if constexpr (std::is_same_v<T, KvGePoint3d>)
    return {{1, 2, 3}, {1, 2, 4}};
  else if constexpr (std::is_same_v<T, KvCmTransparency>)
    return {KvCmTransparency(T::kByBlock), KvCmTransparency(T::kByLayer)};
  else if constexpr (std::is_same_v<T, KvCmColor>) {
    // Same colour, but one has names. A comparison of the numbers alone would miss this change.
    KvCmColor plain, named;
    plain.setRGB(1, 2, 3);
    named.setRGB(1, 2, 3);
    named.setNames(L"Moss", L"Forest");
    return {plain, named};
  } else if constexpr (std::is_base_of_v<KvDbObjectId, T>)
    return {};
  else if constexpr (std::is_enum_v<T>)
    return {T(100000), T(1)};
  else
    return {std::numeric_limits<T>::min(), std::numeric_limits<T>::max()};
}

// Replaces the validator: each rule adds values that it accepts and values that it rejects.
template<class T> struct Samples {
  // Rules with numbers replace the accepted values through take(). Rules for ids add to both
  // lists, and those for entity colours and transparency only fill the second.
  std::vector<T> legal = anyValues<T>(), refused;
  // Set by the rules with two limits. refuses() then expects the error to report these limits, and
  // expects none for the other rules.
  bool hasLimits = false;
  double min = 0, max = 0;

  // Empty rules leave the values of anyValues() accepted and refuse nothing.
  void validateNone() {}
  void validateDimColor() {}
  void validateBool() {}
  // For reals the refused values are the closest ones outside the range, for other types the next
  // whole numbers.
  void validateRange(double low, double high) {
    limits(low, high);
    if constexpr (std::is_same_v<T, double>)
      take({low, high}, {std::nextafter(low, -1e300), std::nextafter(high, INFINITY), kNaN});
    else
      take({low, high}, {low - 1, high + 1});
  }
  // Accepts values a little outside the limits. The tolerance is tested from both sides: 5e-11
  // beyond a limit passes, 2e-10 does not. The limits in the error are those without the
  // tolerance.
  void validateRangeTol(double low, double high) {
    limits(low, high);
    take({low - 5e-11, high + 5e-11}, {low - 2e-10, high + 2e-10, kNaN});
  }
  // The limit itself is accepted here, while validateGreater refuses it. Neither records limits,
  // as there is only one.
  void validateMin(double low) { take({low + 1, low}, {std::nextafter(low, -1.0), kNaN}); }
  void validateGreater(double low) { take({std::nextafter(low, 1.0), low + 1}, {low, -1, kNaN}); }
  void validateNonNegative() { validateMin(0); }
  void validatePositive() { validateGreater(0); }
  void validateNonZero() { take({-5, 5}, {0}); }
  // A figure from 0 to 4 may be combined with 32 and 64: 100 is 4 + 32 + 64. The refused 5, 37 and
  // 101 have the figure 5 with the same additions.
  void validatePdMode() { take({4, 32, 66, 100}, {5, 37, 101, -1}); }
  // The accepted weights are a list and not a range: 7 lies between valid ones and is refused.
  void validateLineWeight(bool) { take({-3, -1, 0, 53, 211}, {-4, 7, 212}); }
  // Goes through validateRange, so the error is expected to report 0 and 1 as its limits.
  void validateAnnotativeDwg() { validateRange(0, 1); }
  void validateMLeaderScale() { validateMin(0); }
  void validateEntityColor() { refused = {KvCmColor(KvCmEntityColor::kNone)}; }
  void validateTransparency() { refused = {KvCmTransparency(KvCmTransparency::kErrorValue)}; }

  void validateLayer(bool nullAllowed) { objects(KvReferenceTarget::kLayer, nullAllowed); }
  void validateTextStyle(bool nullAllowed) { objects(KvReferenceTarget::kTextStyle, nullAllowed); }
  void validateLinetype(bool nullAllowed) { objects(KvReferenceTarget::kLinetype, nullAllowed); }
  void validateBlock() { objects(KvReferenceTarget::kBlock, true); }
  void validateDimStyle() { objects(KvReferenceTarget::kDimStyle, false); }
  void validateUcs() { objects(KvReferenceTarget::kUcs, true); }
  void validateMLineStyle() { objects(KvReferenceTarget::kMLineStyle, false); }
  void validateMLeaderStyle() { objects(KvReferenceTarget::kMLeaderStyle, false); }
  void validateTableStyle() { objects(KvReferenceTarget::kTableStyle, false); }
  void validateMaterial() { objects(KvReferenceTarget::kMaterial, true); }
  void validatePlotStyleName() { objects(KvReferenceTarget::kPlotStyleName, true); }
  void validateVisualStyle() { objects(KvReferenceTarget::kVisualStyle, true); }
  void validateDetailViewStyle() { objects(KvReferenceTarget::kDetailViewStyle, false); }
  void validateSectionViewStyle() { objects(KvReferenceTarget::kSectionViewStyle, false); }

private:
  void limits(double low, double high) {
    hasLimits = true;
    min = low;
    max = high;
  }
  // Values that the type cannot hold are dropped from the refused ones. For a bool, -1 would
  // become true, which reads back as 1, so the setter would be given a valid value.
  void take(std::initializer_list<double> taken, std::initializer_list<double> notTaken) {
    legal.clear();
    for (const double value : taken) legal.push_back(static_cast<T>(value));
    for (const double value : notTaken)
      if (std::isnan(value) || static_cast<double>(static_cast<T>(value)) == value)
        refused.push_back(static_cast<T>(value));
  }
  // Objects of the wanted kind are accepted and those of the other kinds refused. Null goes to one
  // side or the other as the row demands.
  void objects(KvReferenceTarget where, bool nullAllowed) {
    (nullAllowed ? legal : refused).push_back(T());
    for (const KvDbObjectId& id : g_erased) refused.push_back(id);
    for (const auto& [kind, ids] : g_choices)
      for (const KvDbObjectId& id : ids) (kind == where ? legal : refused).push_back(id);
  }
};

// Receives all notifications.
class Listener : public KvStaticRxObject<KvDbDatabaseReactor> {
public:
  std::vector<std::string> heard;
  // Called after each notice. It must not be empty, as hear() calls it without asking.
  std::function<void()> onNotice = [] {};

  void headerSysVarWillChange(const KvDbDatabase*, const KvString& name) override {
    hear(("will " + name.toUtf8()).c_str());
  }
  void headerSysVarChanged(const KvDbDatabase*, const KvString& name) override {
    hear(("changed " + name.toUtf8()).c_str());
  }
// Each row of the included list becomes overrides of the notices for one variable. Variables that
// cannot be set have no notice before the change, so that override is left out for them.
#define KV_HDR(N, T, Mode, ...)                                                                                        \
  KV_IF_SETTABLE(                                                                                                      \
      Mode, void headerSysVar_##N##_WillChange(const KvDbDatabase*) override { hear("own will " #N); })                \
  void headerSysVar_##N##_Changed(const KvDbDatabase*) override { hear("own changed " #N); }
#include "Variables/HeaderVariables.def"
// Dimension variables have both notices without a condition, and their names get the prefix in
// small letters.
#define KV_DIM(N, ...)                                                                                                 \
  void headerSysVar_dim##N##_WillChange(const KvDbDatabase*) override { hear("own will dim" #N); }                     \
  void headerSysVar_dim##N##_Changed(const KvDbDatabase*) override { hear("own changed dim" #N); }
#include "Variables/DimensionVariables.def"

private:
  // Kept out of line, because its body would otherwise be repeated in the overrides of all rows.
  [[gnu::noinline]] void hear(const char* notice) {
    heard.push_back(notice);
    onNotice();
  }
};

// The name and the access functions of one variable. The spelling of the name matters:
// takesAndAnnounces derives the expected notices from it, and refuses() compares it with the name
// in the error.
template<class T> struct Variable {
  const char* name;
  T (KvDbDatabase::*get)() const;
  void (KvDbDatabase::*set)(T);
};

// A drawing with objects for each kind of reference, and the checks that are applied to one
// variable at a time. The walk sets accepted values, then refused ones, and finally tests the way
// back through transactions and undo.
struct Settings : KvTestHost {
  KvStaticRxObject<KvDbHostAppServices> services;
  // Created without content; the constructor fills it after the class of the leader styles is
  // registered.
  KvDbDatabasePtr database = services.createDatabase(false);
  Listener listener;

  Settings() {
    LeaderStyle::rxInit();
    database->initialize(KvDb::kEnglish);
    addRecords<KvDbLayerTableRecord>(KvReferenceTarget::kLayer, database->getLayerTableId());
    addRecords<KvDbTextStyleTableRecord>(KvReferenceTarget::kTextStyle, database->getTextStyleTableId());
    addRecords<KvDbLinetypeTableRecord>(KvReferenceTarget::kLinetype, database->getLinetypeTableId());
    addEntries(KvReferenceTarget::kTableStyle, database->getTableStyleDictionaryId(true));
    addEntries(KvReferenceTarget::kMLeaderStyle, database->getMLeaderStyleDictionaryId(true));
    addEntries(KvReferenceTarget::kPlotStyleName, database->getPlotStyleNameDictionaryId(true));
    addEntries(KvReferenceTarget::kDetailViewStyle, database->getDetailViewStyleDictionaryId(true));
    addEntries(KvReferenceTarget::kSectionViewStyle, database->getSectionViewStyleDictionaryId(true));
    // Attached last, so the preparation is not heard.
    database->addReactor(&listener);
  }
  ~Settings() override {
    // The ids go before the drawing that they belong to, and the class is unregistered only after
    // the drawing with its objects is released.
    g_choices.clear();
    g_erased.clear();
    database->removeReactor(&listener);
    database.release();
    LeaderStyle::rxUninit();
  }

  template<class Record> void addRecords(KvReferenceTarget kind, const KvDbObjectId& table) {
    addAll(kind, [&](const KvChar* name) {
      const KvSmartPtr<Record> record = Record::createObject();
      record->setName(name);
      return KvDbSymbolTablePtr(table.safeOpenObject(KvDb::kForWrite))->add(record);
    });
  }
  void addEntries(KvReferenceTarget kind, const KvDbObjectId& dictionary) {
    addAll(kind, [&](const KvChar* name) {
      // Each dictionary gets the same class of object. This suffices because the rules accept an
      // entry for its place in the dictionary, not for its class.
      return KvDbDictionaryPtr(dictionary.safeOpenObject(KvDb::kForWrite))->setAt(name, LeaderStyle::createObject());
    });
  }
  template<class Add> void addAll(KvReferenceTarget kind, Add add) {
    // Two objects remain, so that a variable can change from one to the other. The third is
    // erased, and its name becomes free again.
    g_choices[kind] = {add(L"A"), add(L"B")};
    g_erased.push_back(add(L"C"));
    EXPECT_EQ(g_erased.back().safeOpenObject(KvDb::kForWrite)->erase(), eOk);
  }

  // Takes the rule as a function that is applied to the samples. The call that would validate a
  // value in the setter fills the two lists here.
  template<class T> void walk(const Variable<T>& variable, void (*applyRule)(Samples<T>&)) {
    SCOPED_TRACE(variable.name);
    Samples<T> samples;
    applyRule(samples);
    takesAndAnnounces(variable, samples.legal);
    refuses(variable, samples);
    comesBack(variable, samples);
  }

  template<class T> void takesAndAnnounces(const Variable<T>& variable, const std::vector<T>& values) {
    const std::string name = variable.name, upper = KvString::fromUtf8(name).makeUpper().toUtf8();
    // One change gives four notices in this order. The general ones have the name in capitals, the
    // variable's own ones have it as written in the row.
    const std::vector<std::string> notices = {"will " + upper, "own will " + name, "changed " + upper,
                                              "own changed " + name};
    size_t changes = 0;
    for (const T& value : values) {
      const T old = (database->*variable.get)();
      std::vector<T> seen;
      listener.heard.clear();
      // Reads the variable during each notice. The old value must be seen in the two before the
      // change and the new value in the two after it.
      listener.onNotice = [&] { seen.push_back((database->*variable.get)()); };
      (database->*variable.set)(value);
      EXPECT_TRUE((database->*variable.get)() == value);
      // Setting the value that is already there must stay silent.
      const bool isChange = !(old == value);
      changes += isChange;
      EXPECT_EQ(listener.heard, isChange ? notices : std::vector<std::string>());
      EXPECT_TRUE(seen == (isChange ? std::vector<T>{old, old, value, value} : std::vector<T>()));
    }
    // The function above refers to a local of the loop, so it must be replaced before anything
    // else is announced.
    listener.onNotice = [] {};
    EXPECT_TRUE(changes > 0 || values.size() < 2); // null stays if there is no other value
  }

  template<class T> void refuses(const Variable<T>& variable, const Samples<T>& samples) {
    const T before = (database->*variable.get)();
    listener.heard.clear();
    // The try block is the body of the loop, so one exception ends one attempt and not the whole
    // walk. Another type of exception is not caught and fails the test.
    for (const T& value : samples.refused) try {
        (database->*variable.set)(value);
        ADD_FAILURE() << "takes what its rule forbids";
      } catch (const KvError_InvalidSysvarValue& error) {
        EXPECT_EQ(error.name().toUtf8(), variable.name);
        EXPECT_EQ(!error.limmin().isNull(), samples.hasLimits);
        // Limits arrive as reals or as whole numbers, depending on the type of the variable.
        const auto limit = [](const KvResBufPtr& buffer) {
          return buffer->restype() == KvResBuf::kRtDouble ? buffer->getDouble() : buffer->getInt32();
        };
        if (samples.hasLimits) {
          EXPECT_EQ(limit(error.limmin()), samples.min);
          EXPECT_EQ(limit(error.limmax()), samples.max);
        }
      }
    // A refusal must come before the first notice and leave the value alone.
    EXPECT_TRUE((database->*variable.get)() == before && listener.heard.empty());
  }

  // Aborting a transaction and undo restore any old value, even one that the rule forbids. Redo restores the new value.
  template<class T> void comesBack(const Variable<T>& variable, const Samples<T>& samples) {
    // Refused values serve as old values too, since a drawing may hold them and undo must bring
    // them back.
    std::vector<T> values = samples.refused;
    values.insert(values.end(), samples.legal.begin(), samples.legal.end());
    for (const T& old : values) {
      // The flag must be reset at once, because the rules have to apply again to the changes
      // below.
      KvDbDatabaseState::getImpl(database)->setUndoing(true); // switches the rules off
      (database->*variable.set)(old);
      KvDbDatabaseState::getImpl(database)->setUndoing(false);
      const auto expect = [&](const T& expected) {
        const T stored = (database->*variable.get)();
        EXPECT_TRUE(stored == expected || (stored != stored && expected != expected)); // also equal if both are NaN
      };
      // Several changes in one transaction must be reversed to the value before the first of them,
      // not just by one step.
      database->startTransaction();
      for (const T& value : samples.legal) (database->*variable.set)(value);
      database->abortTransaction();
      expect(old);
      startChangedStep(database);
      for (const T& value : samples.legal) (database->*variable.set)(value);
      // Read back instead of taken from the list, so that it is also right if there are no
      // accepted values.
      const T set = (database->*variable.get)();
      database->undo();
      expect(old);
      database->redo();
      expect(set);
      // The second undo shows that redo recorded the old value again.
      database->undo();
      expect(old);
    }
  }
};

} // namespace

TEST_F(Settings, keepTheirRowsPromises) {
// The check of a row is written as a call, such as a range with its limits. Putting the samples
// before it makes it a call of their member of that name, so a new kind of check in the tables
// needs a new member in Samples.
#define KV_HDR(N, T, Mode, Undo, Check, ...)                                                                           \
  KV_IF_REPLAYED(Mode,                                                                                                 \
                 walk<T>({#N, &KvDbDatabase::get##N, &KvDbDatabase::set##N}, [](Samples<T>& rule) { rule.Check; });)
#include "Variables/HeaderVariables.def"
#define KV_DIM(N, T, Dxf, Check, ...)                                                                                  \
  walk<T>({"dim" #N, &KvDbDatabase::dim##N, &KvDbDatabase::setDim##N}, [](Samples<T>& rule) { rule.Check; });
#include "Variables/DimensionVariables.def"
  asserted("Invalid Execution."); // asserts for the first rejected value of a process
}

TEST_F(Settings, areRepairedByAnAuditIfTheirRulesForbidThem) {
  // Returns the names in the reports, each followed by a space, so that an empty text means no
  // errors. It also checks that repairs match errors in number.
  const auto audit = [&](bool fix) {
    KvDbAuditInfo info;
    info.setFixErrors(fix);
    KvDbDatabaseImpl::getImpl(database)->audit(&info);
    EXPECT_EQ(info.numFixes(), fix ? info.numErrors() : 0);
    std::string names;
    for (const KvAuditInfo::Report& report : info.reports()) names += report.value.toUtf8() + " ";
    return names;
  };
  // An audit accepts these, although the setters do not.
  constexpr std::string_view kMayBeNull[] = {"CTABLESTYLE", "CMLEADERSTYLE", "CVIEWDETAILSTYLE", "CVIEWSECTIONSTYLE"};
  // The drawing must have no errors at the start, or they would mix with those provoked below.
  ASSERT_EQ(audit(true), "");
  const auto check = [&]<class T>(const Variable<T>& variable, const char* reported, void (*applyRule)(Samples<T>&)) {
    SCOPED_TRACE(variable.name);
    if (std::string_view(variable.name) == "CEPSNID") return; // only checked if CEPSNTYPE makes use of it
    Samples<T> samples;
    applyRule(samples);
    // Put back after each round, so that the next variable is checked in a drawing without errors.
    const T valid = (database->*variable.get)();
    const auto store = [&](const T& value) {
      KvDbDatabaseState::getImpl(database)->setUndoing(true); // switches the rules off
      (database->*variable.set)(value);
      KvDbDatabaseState::getImpl(database)->setUndoing(false);
    };
    // A mere audit reports the value and leaves it, so the repairing one must report the same
    // again. After the repair there is nothing to report, and undo brings the forbidden value
    // back.
    for (const T& wrong : samples.refused) {
      if constexpr (std::is_base_of_v<KvDbObjectId, T>)
        if (wrong.isNull() && std::ranges::find(kMayBeNull, variable.name) != std::end(kMayBeNull)) continue;
      store(wrong);
      const std::string expected = std::string("Variable ") + reported + " ";
      EXPECT_EQ(audit(false), expected);
      database->startUndoRecord();
      EXPECT_EQ(audit(true), expected);
      EXPECT_EQ(audit(false), "");
      database->undo();
      const T restored = (database->*variable.get)();
      // The second condition holds only for NaN, which is not equal to itself.
      EXPECT_TRUE(restored == wrong || wrong != wrong);
      store(valid);
    }
  };
// The plus sign turns the lambda into a plain function pointer. T is deduced from the arguments
// here, and deduction does not consider that conversion; the call of walk above names T and needs
// no plus.
#define KV_HDR(N, T, Mode, Undo, Check, ...)                                                                           \
  KV_IF_REPLAYED(Mode, check(                                                                                          \
                           Variable<T>{#N, &KvDbDatabase::get##N, &KvDbDatabase::set##N}, #N,                          \
                           +[](Samples<T>& rule) { rule.Check; });)
#include "Variables/HeaderVariables.def"
// Audit reports spell these names with a capital D, the setters' errors with a small one, so both
// are given.
#define KV_DIM(N, T, Dxf, Check, ...)                                                                                  \
  check(                                                                                                               \
      Variable<T>{"dim" #N, &KvDbDatabase::dim##N, &KvDbDatabase::setDim##N}, "Dim" #N,                                \
      +[](Samples<T>& rule) { rule.Check; });
#include "Variables/DimensionVariables.def"
  asserted("Invalid Execution.");
}

TEST_F(Settings, tellTheApplicationAfterTheDatabase) {
  struct Application : KvEditorReactor {
    Listener* listener = nullptr;
    void sysVarWillChange(KvDbDatabase*, const KvString& name) override { note("will ", name); }
    void sysVarChanged(KvDbDatabase*, const KvString& name) override { note("changed ", name); }
    void note(const char* what, const KvString& name) {
      // Writes into the list of the database listener, so one list shows the order between the
      // two.
      listener->heard.push_back("application " + (what + name.toUtf8()));
    }
  };
  const KvSmartPtr<Application> application = KvRxObjectImpl<Application>::createObject();
  application->listener = &listener;
  kvrxEvent()->addReactor(application);
  database->setDimasz(7);
  // Before and after the change, the reactors of the database hear of it first and the application
  // last.
  EXPECT_EQ(listener.heard,
            (std::vector<std::string>{"will DIMASZ", "own will dimasz", "application will DIMASZ", "changed DIMASZ",
                                      "own changed dimasz", "application changed DIMASZ"}));
  listener.heard.clear();
  // The application must be told even if the database has no listener.
  database->removeReactor(&listener);
  database->setLTSCALE(7);
  EXPECT_EQ(listener.heard, (std::vector<std::string>{"application will LTSCALE", "application changed LTSCALE"}));
  // The list of application reactors outlives this drawing, so the reactor must be taken off it.
  kvrxEvent()->removeReactor(application);
}

TEST_F(Settings, ofANewDrawingNameItsStandardObjectsAndTheCodePageOfTheSystem) {
  // The cast to a reference throws if the services are of another class.
  auto& system = dynamic_cast<KvRxStdServices&>(*kvrxSystemServices());
  const KvCodePageId before = system.systemCodePage();
  // The code page belongs to the whole process. It is changed only while the drawing is made and
  // put back before the checks.
  system.setSystemCodePage(kCpAnsi1251);
  const KvDbDatabasePtr drawing = services.createDatabase(false);
  drawing->initialize(KvDb::kMetric);
  system.setSystemCodePage(before);
  EXPECT_EQ(drawing->getDWGCODEPAGE(), kCpAnsi1251);
  EXPECT_EQ(drawing->getCLAYER(), drawing->getLayerZeroId());
  EXPECT_EQ(drawing->getCELTYPE(), drawing->getLinetypeByLayerId());
  EXPECT_EQ(drawing->getTEXTSTYLE(), drawing->getTextStyleStandardId());
  EXPECT_EQ(drawing->dimtxsty(), drawing->getTextStyleStandardId());
  // The metric defaults have this height; it confirms that the argument of initialize was used.
  EXPECT_EQ(drawing->getTEXTSIZE(), 2.5);
}

TEST_F(Settings, takeTheScaleOfLeadersFromTheirStyle) {
  const std::vector<KvDbObjectId>& styles = g_choices[KvReferenceTarget::kMLeaderStyle];
  // One style is annotative, the other has a scale of 2. These are the two cases in which choosing
  // a style changes MLEADERSCALE.
  static_cast<LeaderStyle*>(styles[0].safeOpenObject().get())->annotative = true;
  static_cast<LeaderStyle*>(styles[1].safeOpenObject().get())->ownScale = 2;
  const KvDbObjectId standard = database->getCMLEADERSTYLE();
  database->setMLEADERSCALE(1.5);
  database->startUndoRecord();
  database->setCMLEADERSTYLE(styles[0]);
  // An annotative style forces the scale to 0, and any other scale is refused while it is current.
  EXPECT_EQ(database->getMLEADERSCALE(), 0);
  EXPECT_THROW(database->setMLEADERSCALE(1.5), KvError_InvalidSysvarValue);
  // Style and scale belong to one step, so a single undo or redo must move both.
  database->undo();
  EXPECT_TRUE(database->getCMLEADERSTYLE() == standard && database->getMLEADERSCALE() == 1.5);
  database->redo();
  EXPECT_TRUE(database->getCMLEADERSTYLE() == styles[0] && database->getMLEADERSCALE() == 0);
  database->setCMLEADERSTYLE(styles[1]);
  EXPECT_EQ(database->getMLEADERSCALE(), 2);

  // Differs from the scale of the style, so that choosing this style again has something to do.
  database->setMLEADERSCALE(3);
  listener.heard.clear();
  database->setCMLEADERSTYLE(styles[1]); // the same style again
  // Four notices for the style and four for the scale. The style is announced although its id
  // stays the same, because the scale goes from 3 back to 2.
  EXPECT_EQ(listener.heard.size(), 8u);
  EXPECT_EQ(database->getMLEADERSCALE(), 2);

  const KvDbDictionaryPtr all = database->getMLeaderStyleDictionaryId(true).safeOpenObject(KvDb::kForWrite);
  // The name is free since the fixture erased its entry. The new object is no leader style; it is
  // still accepted as current, but it has no scale to offer, so 2 remains and one assertion is
  // raised.
  const KvDbObjectId unknown = all->setAt(L"C", KvDbPlaceHolder::createObject());
  database->setCMLEADERSTYLE(unknown);
  EXPECT_TRUE(database->getCMLEADERSTYLE() == unknown && database->getMLEADERSCALE() == 2);
  EXPECT_EQ(asserted("Invalid Execution."), 1);
}

TEST_F(Settings, areNotRecordedIfAReactorRefuses) {
  // A type of its own, so that no other error can pass for the refusal.
  struct Refusal {};
  struct Refuser : KvEditorReactor {
    void sysVarWillChange(KvDbDatabase*, const KvString&) override { throw Refusal(); }
  };
  const KvSmartPtr<Refuser> refuser = KvRxObjectImpl<Refuser>::createObject();
  // Leaves one undone step and no other, so a redo is waiting. Recording a refused change would
  // discard the redo or add something to undo.
  database->clearUndo();
  startChangedStep(database);
  database->undo();
  kvrxEvent()->addReactor(refuser);
  // The variables are kept in different ways, among them a plain header variable, a dimension
  // variable and one that belongs to another object.
  for (const auto& [name, value] : {std::pair(L"LTSCALE", KvResBuf::newRb(40, 2.0)),
                                    {L"DIMASZ", KvResBuf::newRb(40, 2.0)},
                                    {L"USERS1", KvResBuf::newRb(1, L"2")},
                                    {L"IMAGEFRAME", KvResBuf::newRb(70, KvInt16(2))}}) {
    EXPECT_THROW(database->setSysVar(name, value), Refusal);
    EXPECT_TRUE(database->hasRedo() && !database->hasUndo()) << KvString(name).toUtf8();
  }
  // The refusing reactor is still attached, so saving in this old format would throw if it
  // announced a change of a variable.
  EXPECT_NO_THROW(fileOf(database, {KvDb::kDxf, KvDb::vAC12}));
  kvrxEvent()->removeReactor(refuser);
}

TEST_F(Settings, keepAPointThatTheNewOneHardlyDiffersFrom) {
  database->setEXTMIN({1, 2, 3});
  listener.heard.clear();
  // The point is within the tolerance for equal points, so the setter leaves the old one exactly
  // as it was and says nothing.
  database->setEXTMIN({1, 2, 3 + 5e-11});
  EXPECT_TRUE(listener.heard.empty() && database->getEXTMIN().z == 3);
}

TEST_F(Settings, changeInSilenceWhileNoticesAreSuppressed) {
  // The call returns the previous state, so the first answer is false and the second is true.
  EXPECT_FALSE(kvdbSetDbNotificationSuppression(database, true));
  database->setLTSCALE(7);
  EXPECT_TRUE(listener.heard.empty());
  EXPECT_TRUE(kvdbSetDbNotificationSuppression(database, false));
  database->setLTSCALE(8);
  // The usual four notices are back, and the suppressed change is not announced later.
  EXPECT_EQ(listener.heard.size(), 4u);
}

TEST_F(Settings, ofOldDrawingsAreStoredWithoutAWord) {
  database->setDimfit(4);
  database->setDimunit(6);
  // Values of the old variables are translated into the new ones: 4 becomes 3 with a text movement
  // of 1, and below, unit 6 becomes 4 with a fraction format of 2.
  EXPECT_TRUE(database->dimfit() == 4 && database->dimatfit() == 3 && database->dimtmove() == 1);
  EXPECT_TRUE(database->dimunit() == 6 && database->dimlunit() == 4 && database->dimfrac() == 2);
  EXPECT_TRUE(listener.heard.empty());
}

TEST_F(Settings, tellTheTimesOfTheDrawingInLocalTime) {
  KvDbDrawingSettings::of(database).setTDUCREATE(KvDbDate());
  // An unset date must not be shifted by the time zone, or it would look like a real one.
  EXPECT_EQ(database->getTDCREATE(), KvTimeStamp()); // no date yet
  KvTimeStamp time(KvTimeStamp::kInitUniversalTime);
  KvDbDrawingSettings::of(database).setTDUUPDATE(time);
  // The drawing stores universal time. The variable without the U is computed from it when it is
  // read.
  EXPECT_EQ(database->getTDUUPDATE(), time);
  time.universalToLocal();
  EXPECT_EQ(database->getTDUPDATE(), time);
}
