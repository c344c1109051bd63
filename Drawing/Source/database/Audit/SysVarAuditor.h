// Checks the stored values of variables against the rules of their setters. Each variable gets an auditor, which runs
// one check:
//
//   const KvVariableReports reports(auditInfo, database);
//   KvSysVarAuditor<double>(reports, L"LTSCALE", stored, 1.0, [&](double valid) { stored = valid;
//   }).validatePositive();
#pragma once

#include "DbBlockTableRecord.h"
#include "DbClassList.h"
#include "DbDictionary.h"
#include "DbDimStyleTable.h"
#include "DbLayerTableRecord.h"
#include "DbLinetypeTableRecord.h"
#include "DbMaterial.h"
#include "DbMlineStyle.h"
#include "DbTextStyleTableRecord.h"
#include "DbSymUtl.h"
#include "DbUCSTable.h"
#include "DbUnitsFormatter.h"
#include "DbVisualStyle.h"
#include "Objects/ObjectAudit.h"
#include "Styles/DbDimStyleTableRecordImpl.h"
#include "Variables/SysVarValidator.h"
#include <cmath>

// Where the errors are reported. `holder` is the object with the variables, open for write if errors are to be
// repaired; null for the drawing itself.
class KvVariableReports {
public:
  KvVariableReports(KvDbAuditInfo* auditInfo, KvDbDatabase* database, KvDbObject* holder = nullptr);

  KvDbDatabase* database() const { return m_pDatabase; }
  template<class... Args> KvString text(KvMessage message, const Args&... args) const {
    return m_host.formatMessage(message, args...);
  }
  // Reports and counts an error of the variable. If errors are repaired, runs `store`, which an application may refuse.
  void report(const KvChar* variable, const KvString& validation, const KvString& repair,
              const KvObjectAudit::Steps& store) const;

private:
  KvDbAuditInfo* m_pInfo;
  KvDbDatabase* m_pDatabase;
  KvDbObject* m_pHolder;
  KvDbBaseHostAppServices& m_host;
};

// Whether a variable may refer to the object, which must have the class, if that is not null. An object or table that
// refuses to be opened is valid, and so is a proxy.
bool kvdbIsValidTarget(KvDbDatabase* database, KvReferenceTarget where, const KvDbObjectId& id, const KvRxClass* cls);

// Applies the rules of the setters to a value that is already stored: a check calls the throwing
// rule of KvSysVarValidator and turns its exception into a report and a repair. For an LTSCALE of
// -1, validatePositive() fails in validateGreater(0), and `store` receives 1.0. As the inheritance
// is private, a caller cannot reach a rule that throws instead of reporting.
template<class T> class KvSysVarAuditor : private KvSysVarValidator<T> {
  using Rules = KvSysVarValidator<T>;
  using Limit = typename Rules::Limit;

public:
  using Store = std::function<void(const T&)>;
  // `stored` must not change before the check. `store` receives the replacement of an invalid value.
  KvSysVarAuditor(const KvVariableReports& reports, const KvChar* name, const T& stored, T replacement, Store store)
      : Rules(reports.database(), name, stored), m_reports(reports), m_name(name), m_value(stored),
        m_replacement(std::move(replacement)), m_store(std::move(store)) {}

  void validateNone() { // only numbers can be invalid
    // The rule is empty, so check() tests only whether the value is finite. For other types the
    // call does nothing.
    if constexpr (std::is_same_v<T, double> || requires { m_value.x; }) check([] {});
  }
  void validateBool() const {}          // guaranteed by the type
  void validatePlotStyleName() const {} // checked together with CEPSNTYPE

  // --- numbers
  void validateRange(Limit min, Limit max) {
    check([&] { Rules::validateRange(min, max); }, [&] { return rangeText(min, max); });
  }
  void validateRangeTol(double min, double max) {
    check([&] { Rules::validateRangeTol(min, max); }, [&] { return rangeText(min, max); });
  }
  void validateMin(double min) {
    check([&] { Rules::validateMin(min); }, [&] { return m_reports.text(msgMustNotBeNegative); });
  }
  void validateNonNegative() { validateMin(0); }
  void validateGreater(double min) {
    check([&] { Rules::validateGreater(min); }, [&] { return m_reports.text(msgMustBePositive); });
  }
  void validatePositive() { validateGreater(0); }
  void validateNonZero() {
    check([&] { Rules::validateNonZero(); }, [&] { return m_reports.text(msgMustNotBeZero); });
  }
  void validatePdMode() {
    check([&] { Rules::validatePdMode(); });
  }
  void validateLineWeight(bool realOnly) {
    check([&] { Rules::validateLineWeight(realOnly); });
  }
  void validateAnnotativeDwg() { validateRange(0, 1); }
  void validateMLeaderScale() {
    // With an annotative style, 0 takes the place of the replacement passed by the caller.
    if (kvdbIsMLeaderStyleAnnotative(m_reports.database())) m_replacement = 0;
    check([&] { Rules::validateMLeaderScale(); });
  }

  // --- colours
  void validateEntityColor() {
    check([&] { Rules::validateEntityColor(); });
  }
  void validateTransparency() {
    check([&] { Rules::validateTransparency(); });
  }
  void validateDimColor() {
    // Bypasses check() and the setter rules: only a colour index above kACIbyLayer is invalid.
    // Colours of other kinds pass, and so does kACIbyLayer itself.
    if (!m_value.isByACI() || m_value.colorIndex() <= KvCmEntityColor::kACIbyLayer) return;
    m_replacement = T(KvCmEntityColor::kByLayer);
    report(m_reports.text(msgNotAColor), m_reports.text(msgReplaced));
  }

  // --- objects
  void validateBlock() { checkObject(KvReferenceTarget::kBlock, KvDbBlockTableRecord::desc()); }
  void validateUcs() { checkObject(KvReferenceTarget::kUcs, KvDbUCSTableRecord::desc()); }
  void validateMaterial() {
    // Only the text differs from the other object checks; the value stored is still the
    // replacement given to the constructor.
    checkObject(KvReferenceTarget::kMaterial, KvDbMaterial::desc(), m_reports.text(msgMaterialByLayer));
  }
  void validateVisualStyle() { checkObject(KvReferenceTarget::kVisualStyle, KvDbVisualStyle::desc()); }
  // The class is looked up by name. Where that yields null, kvdbIsValidTarget() leaves out the
  // class test and judges by erasure and the table alone.
  void validateTableStyle() { checkObject(KvReferenceTarget::kTableStyle, kvdbClassByName(L"AcDbTableStyle")); }
  void validateMLeaderStyle() { checkObject(KvReferenceTarget::kMLeaderStyle, kvdbClassByName(L"AcDbMLeaderStyle")); }
  void validateDetailViewStyle() {
    checkObject(KvReferenceTarget::kDetailViewStyle, kvdbClassByName(L"AcDbDetailViewStyle"));
  }
  void validateSectionViewStyle() {
    checkObject(KvReferenceTarget::kSectionViewStyle, kvdbClassByName(L"AcDbSectionViewStyle"));
  }

  // --- objects that every drawing has one of: the replacement is the standard one
  void validateLayer(bool nullAllowed) {
    // The replacement given to the constructor is not used here: replaceBy() looks up layer 0
    // itself.
    if (!isValid(KvReferenceTarget::kLayer, KvDbLayerTableRecord::desc(), nullAllowed))
      replaceBy([](KvDbDatabase* database) { return database->getLayerZeroId(); }, m_reports.text(msgIsInvalid),
                layerZeroNameStr);
  }
  void validateLinetype(bool nullAllowed) {
    if (!isValid(KvReferenceTarget::kLinetype, KvDbLinetypeTableRecord::desc(), nullAllowed))
      replaceBy([](KvDbDatabase* database) { return database->getLinetypeByLayerId(); }, m_reports.text(msgIsInvalid),
                byLayerNameStr);
  }
  void validateDimStyle() {
    // without the entity module, a drawing has no dimension styles
    if (KvDbDimStyleTableRecord::desc() &&
        !isValid(KvReferenceTarget::kDimStyle, KvDbDimStyleTableRecord::desc(), false))
      replaceBy(standardDimStyle, m_reports.text(msgIsInvalid),
                KvDbSymUtil::dimStyleStandardName(m_reports.database()->getMEASUREMENT()));
  }
  void validateMLineStyle();
  void validateTextStyle(bool nullAllowed);

private:
  static KvDbObjectId standardDimStyle(KvDbDatabase* database) { // creates it if necessary
    const KvDbObjectId id = KvDbSymUtil::dimStyleStandardId(database);
    return id.isNull() ? kvdbAddStandardDimStyle(database, database->getMEASUREMENT()) : id;
  }
  KvString rangeText(Limit min, Limit max) const {
    return m_reports.text(std::is_same_v<T, double> ? msgMustBeInRealRange : msgMustBeInIntRange, min, max);
  }
  // Object checks do not come here, as they bring their own text. The last branch needs a type
  // that converts to int, so a variable of another kind needs a branch before it.
  KvString replacementText() const {
    if constexpr (std::is_same_v<T, double>)
      return m_reports.text(msgSetToReal, m_replacement);
    else if constexpr (std::is_same_v<T, KvCmColor>)
      return m_reports.text(msgSetToText, KvDbUnitsFormatter::formatColor(m_replacement));
    else if constexpr (std::is_same_v<T, KvCmTransparency>)
      return m_reports.text(msgReplaced);
    else if constexpr (requires { m_value.x; })
      return m_reports.text(msgSetToDefault);
    else
      return m_reports.text(msgSetToInt, static_cast<int>(m_replacement));
  }

  void report(const KvString& validation, const KvString& repair) {
    // The steps run within this call or not at all, so they may capture `this` although the
    // auditor is usually a temporary.
    m_reports.report(m_name, validation, repair, [this] { m_store(m_replacement); });
  }
  template<class Rule, class Validation> void check(Rule rule, Validation validation) {
    // Comes first because comparisons with NaN are false: a rule that tests `value < min` would
    // let it pass.
    if (!kvdbIsFinite(m_value)) return report(m_reports.text(msgNotFinite), replacementText());
    try {
      // A rule that returns has accepted the value. Only KvError_InvalidSysvarValue means a bad
      // one; other exceptions pass through to the caller of the audit.
      return rule();
    } catch (const KvError_InvalidSysvarValue&) { // reported below
    }
    report(validation(), replacementText());
  }
  template<class Rule> void check(Rule rule) {
    check(rule, [this] { return m_reports.text(msgIsInvalid); });
  }
  bool isValid(KvReferenceTarget where, const KvRxClass* cls, bool nullAllowed) const {
    // Null is decided here, because kvdbIsValidTarget() would refuse it as erased.
    return m_value.isNull() ? nullAllowed : kvdbIsValidTarget(m_reports.database(), where, m_value, cls);
  }
  // Looks up the standard object inside the repair steps, not before. The look-up may create the
  // object, as standardDimStyle() does, and a check without repairs must not change the drawing.
  template<class Standard> void replaceBy(Standard standard, const KvString& validation, const KvString& repair) {
    m_reports.report(m_name, validation, repair, [&] { m_store(T(standard(m_reports.database()))); });
  }
  void checkObject(KvReferenceTarget where, const KvRxClass* cls) {
    checkObject(where, cls, m_reports.text(msgSetToNull));
  }
  void checkObject(KvReferenceTarget where, const KvRxClass* cls, const KvString& repair) {
    // Null is valid for these references. An invalid one is replaced by the value given to the
    // constructor, which `repair` has to describe.
    if (!isValid(where, cls, true)) report(m_reports.text(msgIsInvalid), repair);
  }

  const KvVariableReports& m_reports;
  const KvChar* m_name;
  // Refers to the stored variable itself, so it may show the new value once `store` has run. Texts
  // about the old value must be made before that.
  const T& m_value;
  // Not const, as some checks choose another replacement than the caller.
  T m_replacement;
  Store m_store;
};

template<class T> void KvSysVarAuditor<T>::validateMLineStyle() {
  // Without the module that defines the class, desc() is null and nothing is checked. Otherwise a
  // null id is an error too.
  if (!KvDbMlineStyle::desc() || isValid(KvReferenceTarget::kMLineStyle, KvDbMlineStyle::desc(), false)) return;
  const auto standard = [](KvDbDatabase* database) {
    return KvDbDictionaryPtr(database->getMLStyleDictionaryId(false).safeOpenObject())->getAt(standardStr);
  };
  replaceBy(standard, m_reports.text(msgIsInvalid), standardStr);
}

// A shape file is no style for texts.
template<class T> void KvSysVarAuditor<T>::validateTextStyle(bool nullAllowed) {
  if (m_value.isNull() && nullAllowed) return;
  // Null if the object is missing, of another class or refuses to be opened. The tests below tell
  // these cases apart; a style that merely refuses to be opened passes, since it cannot be asked
  // whether it is a shape file.
  const KvDbTextStyleTableRecordPtr style = KvDbTextStyleTableRecord::cast(m_value.openObject());
  KvString validation;
  // isErased() is also true for null, which gets here if null is not allowed, and the message
  // tells the two apart. The tests exclude each other, so one value gives one report with the
  // first reason that applies.
  if (m_value.isErased())
    validation = KvError(m_value.isNull() ? eNullObjectId : eWasErased).description();
  else if (!kvdbIsValidTarget(m_reports.database(), KvReferenceTarget::kTextStyle, m_value,
                              KvDbTextStyleTableRecord::desc()))
    validation = m_reports.text(msgNotValidHere);
  else if (!style.isNull() && style->isShapeFile())
    validation = m_reports.text(msgIsShapeFile);
  else
    return;
  replaceBy([](KvDbDatabase* database) { return KvDbSymUtil::textStyleStandardId(database); }, validation, standardStr);
}
