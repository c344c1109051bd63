/*
 * Checks the flags and numbers of the dashes, then the pattern length, which is compared last
 * because its replacement is the sum of the dashes.
 */
#include "DbLinetypeTableRecordImpl.h"
#include "DbNames.h"
#include "Objects/ObjectAudit.h"
#include <cmath>

void KvDbLinetypeTableRecordImpl::audit(KvObjectAudit& audit) {
  constexpr int kAllDashFlags = 15;
  KvDbSymbolTableRecordImpl::audit(audit);
  if (dashes().size() != 1) {
    for (KvUInt32 i = 0; i < dashes().size(); ++i)
      if (dashes()[i].flags > kAllDashFlags &&
          audit.report(audit.text(msgDashFlags), audit.text(msgAtMost, kAllDashFlags), audit.text(msgSetToInt, 0)))
        dash(static_cast<int>(i)) = KvGiLinetypeDash();
  } else if (audit.report(audit.text(msgSingleDash), audit.text(msgIsInvalid), linetypeContinuousNameStr)) {
    // A pattern of one dash becomes an empty one, which is how a continuous line is stored, and
    // its length must then be 0 to pass the last check.
    setDashes(Dashes());
    setPatternLength(0);
  }
  double length = 0;
  for (KvUInt32 i = 0; i < dashes().size(); ++i) {
    KvGiLinetypeDash each = dashes()[i]; // a copy, since other threads may read the pattern
    if (audit.checkFinite(
            {&each.length, &each.shapeScale, &each.shapeRotation, &each.shapeOffset.x, &each.shapeOffset.y}))
      dash(static_cast<int>(i)) = each;
    // Gaps are negative, so absolute values are added: .5 and -.25 give .75.
    length += std::abs(each.length);
  }
  if (!std::isfinite(patternLength()) &&
      audit.report(audit.text(msgPatternLength), audit.text(msgNotFinite), audit.text(msgSetToReal, length)))
    setPatternLength(length);
  if (dashes().isEmpty() && patternLength() != 0 &&
      audit.report(audit.text(msgPatternLength), audit.text(msgMustBeReal, 0.0), audit.text(msgSetToReal, 0.0)))
    setPatternLength(0);
  kvdbAuditControlChars(m_comments, audit);
}
