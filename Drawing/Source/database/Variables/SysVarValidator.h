// KvSysVarValidator: checks a new value of a system variable. Each function throws KvError_InvalidSysvarValue if the
// value is invalid, with the name of the variable and, for ranges, the limits.
//
//   KvSysVarValidator<double>(database, L"LTSCALE", value).validatePositive();
#pragma once

#include "CmColor.h"
#include "DbDatabase.h"
#include "DbErrorInvalidSysvar.h"
#include "DbObjectId.h"
#include <cmath>
#include <type_traits>

// The tables and dictionaries with objects that variables may refer to.
enum class KvReferenceTarget {
  kBlock,
  kLayer,
  kTextStyle,
  kLinetype,
  kDimStyle,
  kUcs,
  kLayout,
  kMLineStyle,
  kMLeaderStyle,
  kTableStyle,
  kMaterial,
  kPlotStyleName,
  kVisualStyle,
  kDetailViewStyle,
  kSectionViewStyle
};
// A missing dictionary is created, unless `createDictionary` is false. This does not count as a change of the drawing.
bool kvdbHasReferenceTarget(KvDbDatabase* database, KvReferenceTarget where, const KvDbObjectId& id,
                            bool createDictionary = true);

// false for a number, point or vector that is infinite or undefined
template<class T> bool kvdbIsFinite(const T& value) {
  if constexpr (std::is_same_v<T, double>)
    return std::isfinite(value);
  else if constexpr (requires { value.z; })
    return std::isfinite(value.x) && std::isfinite(value.y) && std::isfinite(value.z);
  else if constexpr (requires { value.x; })
    return std::isfinite(value.x) && std::isfinite(value.y);
  else
    return true;
}
// For values that the library itself takes from a drawing, which may be damaged: variables refuse infinite ones.
template<class T> T kvdbFiniteOr0(const T& value) { return kvdbIsFinite(value) ? value : T(); }

class KvDbMLeaderStyle;
KvSmartPtr<KvDbMLeaderStyle> kvdbOpenMLeaderStyle(const KvDbObjectId& id); // null if it is another object
bool kvdbIsMLeaderStyleAnnotative(const KvDbDatabase* database);           // the current style
// Returns whether model space contains an annotative entity. If so, sets ANNOTATIVEDWG to 0 without notification or
// undo record.
bool kvdbCheckAnnotativeObjects(KvDbDatabase* database);

template<class T> class KvSysVarValidator {
public:
  using Limit = std::conditional_t<std::is_same_v<T, double>, double, int>;

  KvSysVarValidator(KvDbDatabase* database, const KvChar* name, const T& value)
      : m_name(name), m_pDatabase(database), m_value(value) {}

  void validateNone() const { require(true); }

  // --- numbers. NaN and infinite values are refused for all variables.
  void validateRange(Limit min, Limit max) const { requireRange(m_value >= min && m_value <= max, min, max); }
  void validateRangeTol(double min, double max) const {
    requireRange(m_value >= min - 1e-10 && m_value <= max + 1e-10, min, max);
  }
  void validateMin(double min) const { require(m_value >= min); }
  void validateGreater(double min) const { require(m_value > min); }
  void validateNonNegative() const { validateMin(0); }
  void validatePositive() const { validateGreater(0); }
  void validateNonZero() const { require(m_value != 0); }
  void validateBool() const {} // guaranteed by the type
  void validatePdMode() const {
    require(m_value >= 0 && (m_value & ~(32 | 64)) <= 4);
  } // the figure of points, plus 32 for a circle and 64 for a square
  void validateLineWeight(bool realOnly) const {
    require(KvDbDatabase::isValidLineWeight(m_value) && (!realOnly || m_value >= 0));
  }
  void validateAnnotativeDwg() const {
    require(!kvdbCheckAnnotativeObjects(m_pDatabase));
    validateRange(0, 1);
  }
  void validateMLeaderScale() const { // annotative leader styles have no scale of their own
    validateNonNegative();
    require(m_value == 0 || !kvdbIsMLeaderStyleAnnotative(m_pDatabase));
  }

  // --- colours
  void validateDimColor() const {} // only audits find a wrong index, since fromResBuf replaces it
  void validateEntityColor() const { require(m_value.colorMethod() != KvCmEntityColor::kNone); }
  void validateTransparency() const { require(!m_value.isInvalid()); }

  // --- objects of the drawing
  void validateLayer(bool nullAllowed) const { requireObject(KvReferenceTarget::kLayer, nullAllowed); }
  void validateTextStyle(bool nullAllowed) const {
    require(database()); // required even for the null id
    requireObject(KvReferenceTarget::kTextStyle, nullAllowed);
  }
  void validateLinetype(bool nullAllowed) const { requireObject(KvReferenceTarget::kLinetype, nullAllowed); }
  void validateBlock() const { requireObject(KvReferenceTarget::kBlock, true); }
  void validateDimStyle() const { requireObject(KvReferenceTarget::kDimStyle, false); }
  void validateUcs() const { requireObject(KvReferenceTarget::kUcs, true); }
  void validateLayout() const { requireObject(KvReferenceTarget::kLayout, false); }
  void validateMLineStyle() const { requireObject(KvReferenceTarget::kMLineStyle, false); }
  void validateMLeaderStyle() const { requireObject(KvReferenceTarget::kMLeaderStyle, false); }
  void validateTableStyle() const { requireObject(KvReferenceTarget::kTableStyle, false); }
  void validateMaterial() const { requireObject(KvReferenceTarget::kMaterial, true); }
  void validatePlotStyleName() const { requireObject(KvReferenceTarget::kPlotStyleName, true); }
  void validateVisualStyle() const { requireObject(KvReferenceTarget::kVisualStyle, true); }
  void validateDetailViewStyle() const { requireObject(KvReferenceTarget::kDetailViewStyle, false); }
  void validateSectionViewStyle() const { requireObject(KvReferenceTarget::kSectionViewStyle, false); }

private:
  void require(bool isValid) const {
    if (!isValid || !kvdbIsFinite(m_value)) throw KvError_InvalidSysvarValue(m_name);
  }
  template<class L> void requireRange(bool isValid, L min, L max) const {
    if (!isValid || !kvdbIsFinite(m_value)) throw KvError_InvalidSysvarValue(m_name, min, max);
  }
  void requireObject(KvReferenceTarget where, bool nullAllowed) const {
    require(m_value.isNull() ? nullAllowed : database() && kvdbHasReferenceTarget(database(), where, m_value));
  }
  KvDbDatabase* database() const { return m_pDatabase ? m_pDatabase : m_value.database(); }

  const KvChar* m_name;
  KvDbDatabase* m_pDatabase;
  const T& m_value;
};
