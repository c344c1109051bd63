// KvDbDrawingSettings: the values of a drawing's variables. The setters of this class only store values; those of
// KvDbDatabase also check them, write undo records and notify reactors.
#pragma once

#include "Database/DrawingPart.h"
#include "DimensionInfo.h"
#include "HeaderVariables.h"

class KvDbDrawingSettings : public KvDrawingPart<KvDbDrawingSettings>,
                            public KvDimensionInfo,
                            public KvHeaderVariables {
public:
  void setDefaultVar(KvDb::MeasurementValue measurement) {
    KvDimensionInfo::setDefaultVar(measurement);
    KvHeaderVariables::setDefaultVar(measurement);
  }
  // For a file that lacks variables. It has no units unless it says so: guessed ones would scale what is inserted.
  void setDefaultsOfFile(KvDb::MeasurementValue measurement) {
    setDefaultVar(measurement);
    setINSUNITS(KvDb::kUnitsNone);
  }

  // --- the UCS to which the current UCS is orthographic, in model space and in paper space
  KvDbObjectId curUcsOrthoRefId() const { return m_curUcsOrthoRefId; }
  void setCurUcsOrthoRefId(KvDbObjectId id) { m_curUcsOrthoRefId = id; }
  KvDbObjectId curPUcsOrthoRefId() const { return m_curPUcsOrthoRefId; }
  void setCurPUcsOrthoRefId(KvDbObjectId id) { m_curPUcsOrthoRefId = id; }

  // --- only accessible by name
  KvString& userText(int number) { // USERS1 to USERS5
    if (number < 1 || number > 5) throw KvError(eInvalidIndex);
    return m_userTexts[number - 1];
  }
  KvInt16& bindType() { return m_bindType; }

private:
  KvDbObjectId m_curUcsOrthoRefId, m_curPUcsOrthoRefId;
  KvString m_userTexts[5];
  KvInt16 m_bindType = 0;
};
