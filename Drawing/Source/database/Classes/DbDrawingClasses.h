// KvDbDrawingClasses: the classes of a drawing that have no fixed type in DWG files, by number (500 and up) or by name.
// See DbClassList.h.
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
  KvRxClass* classAt(int number) const;           // null if no class has this number
  KvRxClass* classAt(const KvString& name) const; // null if it is not in the list
  KvUInt32 classCount() const;                    // including unused numbers
  KvUInt16 classId(const KvString& name) const;   // the number, or 0 if it is not in the list

private:
  KvSmartPtr<KvRxClassesDictionaryImpl> m_pClasses;
};
