/*
 * Passes a color index on as a true color, and stores plot style or whole value sets before
 * reporting the change once, so that onTraitsModified sees complete values.
 */
#include "Gi/KvGiSubEntityTraits.h"

void KvGiSubEntityTraits::setColor(KvUInt16 index) {
  KvCmEntityColor color;
  color.setColorIndex(index);
  setTrueColor(color);
}

void KvGiSubEntityTraits::setPlotStyleName(KvDb::PlotStyleNameType type, KvDbStub* id) {
  m_values.plotStyleNameType = type;
  m_values.plotStyleNameId = id;
  onTraitsModified();
}

void KvGiSubEntityTraits::setValues(const Values& values) {
  m_values = values;
  onTraitsModified();
}
