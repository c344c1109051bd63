// Stores references that setters refuse, as damaged files contain them.
#pragma once

#include "Objects/DbObjectImpl.h"

template<class T, class Store> void storeUnchecked(const KvSmartPtr<T>& object, Store store) {
  const KvDbUndoingMark mark(KvDbSystemInternals::getImpl(object)); // undo stores references as they were
  store(*object);
}
