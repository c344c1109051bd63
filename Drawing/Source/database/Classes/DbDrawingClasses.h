// KvDbDrawingClasses: the classes of a drawing whose objects have no fixed type in DWG files, by number (500 and up) or
// name; see DbClassList.h.
#pragma once

#include "Database/DrawingPart.h"
#include "KvRxDefs.h"
#include "KvString.h"

class KvRxClassesDictionaryImpl;

class KvDbDrawingClasses : public KvDrawingPart<KvDbDrawingClasses> {
public:
  KvDbDrawingClasses();
  ~KvDbDrawingClasses();
  KvRxClassesDictionaryImpl& classes() const;
  KvRxClass* classAt(int number) const;           // null for a number without a class
  KvRxClass* classAt(const KvString& name) const; // null when it is not listed
  KvUInt32 classCount() const;                    // with the numbers that have no class (any more)
  KvUInt16 classId(const KvString& name) const;   // the number; 0 when it is not listed

private:
  KvSmartPtr<KvRxClassesDictionaryImpl> m_pClasses;
};
