// KvShxFont: the shapes of a compiled shape file, which linetypes name and drawings hold by number. Here so far: their
// names.
#pragma once

#include "KvRxObjectImpl.h"
#include "KvString.h"
#include <map>

class KvStreamBuf;

class KvShxFont : public KvRxObject {
public:
  // Null for a file of another kind; eInvalidInput or eEndOfData for a damaged one.
  static KvSmartPtr<KvShxFont> read(KvStreamBuf& file);

  KvUInt16 shapeNumber(const KvString& name) const; // without regard to case; 0: there is none
  KvString shapeName(KvUInt16 number) const;        // empty: there is no such shape, or it has no name

private:
  std::map<KvUInt16, KvString> m_names;
};
