/*
 * Defines the setters of the header variables in KvDbDatabase: each checks the value, then passes
 * it to kvdbChangeVariable with the variable's undo code and reactor callbacks. Simple setters are
 * generated from the table. Those written out keep a second value in step, such as the text size
 * with the text style or the leader scale with the leader style. During undo they restore only
 * their own variable, because the second value has its own record.
 */
#include "DbMLeaderStyle.h"
#include "DbTextStyleTableRecord.h"
#include "KvAssert.h"
#include "Objects/JoiningDrawings.h"
#include "SysVarValidator.h"
#include "VariableChange.h"
#include <cfloat>

namespace {

// The setters written out below use these constants too, so a variable needs one even if its
// setter is not generated.
#define KV_HDR(N, T, Mode, Undo, ...)                                                                                  \
  KV_IF_REPLAYED(Mode,                                                                                                 \
                 constexpr KvVariable kVariable_##N{L"" #N, Undo, &KvDbDatabaseReactor::headerSysVar_##N##_WillChange, \
                                                    &KvDbDatabaseReactor::headerSysVar_##N##_Changed};)
#include "Variables/HeaderVariables.def"

} // namespace

// While an undo record is replayed, the old value is stored without a check.
#define KV_HDR(N, T, Mode, Undo, Check, ...)                                                                           \
  KV_IF_STD(                                                                                                           \
      Mode, void KvDbDatabase::set##N(T value) {                                                                       \
        if (!isUndoing()) KvSysVarValidator<T>(this, kVariable_##N.name, value).Check;                                 \
        T& stored = KvDbDrawingSettings::of(this).m_##N;                                                               \
        if (!(stored == value))                                                                                        \
          kvdbChangeVariable(*this, kVariable_##N, stored, kvdbValueWithin(this, std::move(value)));                   \
      })
#include "Variables/HeaderVariables.def"

// TEXTSIZE and the prior size of the current text style change together. Each has its own undo record.
void KvDbDatabase::setTEXTSIZE(double value) {
  double& stored = KvDbDrawingSettings::of(this).m_TEXTSIZE;
  // A difference of up to 1e-10 is ignored, for example 5e-11, but not during undo, which must
  // bring back exactly the old value.
  if (stored == value || (!isUndoing() && std::abs(value - stored) <= 1e-10)) return;
  if (isUndoing()) return kvdbChangeVariable(*this, kVariable_TEXTSIZE, stored, value);
  KvSysVarValidator<double>(this, kVariable_TEXTSIZE.name, value).validateGreater(0);
  // Keeps the database alive until the end, even if a callback releases another reference to it.
  const KvDbDatabasePtr kept(this);
  KvDbTextStyleTableRecordPtr style;
  // Opened before the change, so an exception here leaves TEXTSIZE untouched.
  if (const KvDbObjectId id = getTEXTSTYLE(); !id.isNull()) style = id.safeOpenObject(KvDb::kForWrite);
  kvdbChangeVariable(*this, kVariable_TEXTSIZE, stored, value);
  if (!style.isNull()) style->setPriorSize(value);
}

void KvDbDatabase::setTEXTSTYLE(KvDbObjectId value) {
  KvDbObjectId& stored = KvDbDrawingSettings::of(this).m_TEXTSTYLE;
  if (!isUndoing()) KvSysVarValidator<KvDbObjectId>(this, kVariable_TEXTSTYLE.name, value).validateTextStyle(false);
  if (stored == value) return;
  if (isUndoing()) return kvdbChangeVariable(*this, kVariable_TEXTSTYLE, stored, value);
  value = kvdbIdWithin(this, value);
  const KvDbDatabasePtr kept(this);
  // Read before the change for the same reason: if the style cannot be opened, TEXTSTYLE stays as
  // it is.
  const double size = KvDbTextStyleTableRecordPtr(value.safeOpenObject())->priorSize();
  kvdbChangeVariable(*this, kVariable_TEXTSTYLE, stored, value);
  if (!(size > 0)) return; // from a damaged file
  // The old size must be recorded before it is overwritten. Calling setTEXTSIZE instead would open
  // the style for writing just to store the size that came from it.
  kvdbRecordForUndo(*this, kVariable_TEXTSIZE, KvDbDrawingSettings::of(this).m_TEXTSIZE);
  KvDbDrawingSettings::of(this).m_TEXTSIZE = size;
}

void KvDbDatabase::setMLeaderstyle(KvDbObjectId value) { // also if the style is already current, as it may have changed
  if (!isUndoing()) KvSysVarValidator<KvDbObjectId>(this, kVariable_CMLEADERSTYLE.name, value).validateMLeaderStyle();
  kvdbChangeVariable(*this, kVariable_CMLEADERSTYLE, KvDbDrawingSettings::of(this).m_CMLEADERSTYLE, value);
}

void KvDbDatabase::setCMLEADERSTYLE(KvDbObjectId value) {
  if (isUndoing()) return setMLeaderstyle(value);
  const KvDbDatabasePtr kept(this);
  const KvSmartPtr<KvDbMLeaderStyle> style = kvdbOpenMLeaderStyle(value);
  // A style with scale 2 sets MLEADERSCALE to 2, an annotative one sets it to 0.
  const double scale = style.isNull() || style->isAnnotative() ? 0 : style->scale();
  // Checked before the style changes, so a negative scale is rejected while both variables still
  // have their old values.
  KvSysVarValidator<double>(this, kVariable_MLEADERSCALE.name, scale).validateNonNegative();
  setMLeaderstyle(value);
  // Without the style object its scale is unknown, so MLEADERSCALE keeps its value although the
  // style has changed.
  if (style.isNull())
    KV_FAIL_ONCE(); // the module with its class is not loaded
  else
    setMLEADERSCALE(scale);
}
