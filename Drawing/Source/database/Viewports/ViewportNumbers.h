// The numbers of the viewports of a layout. Saving a DXF file asks for that of each viewport.
#pragma once

#include "DbLayout.h"
#include "KvScopedValue.h"
#include <unordered_map>

// While there is an object of this class, the viewports of each layout are counted only once in this thread. They must
// not be erased, restored or reordered meanwhile.
class KvDbKnownViewportNumbers {
public:
  KvDbKnownViewportNumbers();
  int numberIn(const KvDbLayout* layout, const KvDbObjectId& viewport); // 0 if not listed

private:
  const KvScopedValue<KvDbKnownViewportNumbers*> m_current;
  std::unordered_map<KvDbStub*, std::unordered_map<KvDbStub*, int>> m_numbers; // by layout
};
