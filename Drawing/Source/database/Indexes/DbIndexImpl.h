#pragma once

#include "DbDate.h"
#include "Objects/DbObjectImpl.h"

class KvDbIndexImpl : public KvDbObjectImpl {
public:
  KvDbDate m_lastUpdate;
  // Number of the last change in the drawing that the index contains, see DbBlockChanges.h. 0 if it must be rebuilt.
  // Undo restores it together with the data, a copy starts with 0.
  KvInt64 m_lastChange = 0;
};
