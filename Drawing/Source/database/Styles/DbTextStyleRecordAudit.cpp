/*
 * Checks the values of a text style and repairs those outside their range. Each fault is reported
 * first, and the value is changed only if the report returns true.
 */
#include "DbDatabase.h"
#include "DbNames.h"
#include "DbTextStyleTableRecordImpl.h"
#include "Objects/ObjectAudit.h"
#include <cmath>

void KvDbTextStyleTableRecordImpl::audit(KvObjectAudit& audit) {
  constexpr double kNarrowest = 0.01, kWidest = 100;
  KvDbSymbolTableRecordImpl::audit(audit);
  if (isShapeFile() && getName().iCompare(standardStr) == 0 && // texts need this style
      audit.reportInvalid(audit.text(msgIsShapeFile), msgCorrected))
    setShapeFile(false);
  const auto report = [&](KvMessage what, double value, const KvString& rule, double repair) {
    return audit.report(audit.text(what, value), rule, audit.text(msgSetToReal, repair));
  };
  // Written as a negated condition so that NaN, for which each comparison is false, is also
  // caught.
  if (!(m_priorSize > 0 && std::isfinite(m_priorSize))) {
    const double standard = database()->getMEASUREMENT() == KvDb::kMetric ? 2.5 : 0.2;
    if (report(msgPriorSize, m_priorSize, audit.text(msgMustBePositive), standard)) m_priorSize = standard;
  }
  if (!(xScale() >= kNarrowest && xScale() <= kWidest) &&
      report(msgWidthFactor, xScale(), audit.text(msgMustBeInRealRange, kNarrowest, kWidest), 1))
    setXScale(1);
  // Size 0 is valid and means that the style has no fixed height. Negative, infinite and tiny
  // sizes such as 1e-12 are reported and become 0.
  if (textSize() != 0 && !(textSize() > 1e-10 && std::isfinite(textSize())) &&
      report(msgTextSize, textSize(), audit.text(msgMustNotBeNegative), 0))
    setTextSize(0);
}

// A shape file of an xref has no name, and its block may be unknown.
void KvDbTextStyleTableRecordImpl::verifyXrefDependence(KvObjectAudit& audit) {
  if (!isShapeFile()) KvDbSymbolTableRecordImpl::verifyXrefDependence(audit);
}
