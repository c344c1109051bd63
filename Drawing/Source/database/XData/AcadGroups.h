// KvAcadGroups: the extended data of an object for "ACAD". In DWG files of older versions, it contains the data of
// entities and colours that these versions do not support. A group consists of a key (1000) and the values after it.
// Other items are kept unchanged. The object only changes when the groups are stored.
#pragma once

#include "DbObject.h"
#include "ResBuf.h"
#include <vector>

class KvAcadGroups {
public:
  using Values = std::vector<KvResBufPtr>;
  explicit KvAcadGroups(KvDbObject* object); // must be open for write

  void add(const KvChar* key, const Values& values); // before all others

  // Removes the first group with the key and returns its values, which must have these codes. The last `numOptional`
  // values may be missing. Returns no values if there is no such group. If the group has other values, also warns the
  // application services and keeps the group.
  Values take(const KvChar* key, std::initializer_list<int> codes, size_t numOptional = 0);
  // The same for a group with two keys and any values up to a closing brace. Returns false if there is none.
  bool takeBraced(const KvChar* key, const KvChar* secondKey, Values& values);

  // No effect if nothing has changed. If the data is too large, store() warns the application services and the object
  // keeps its old data; storeOrThrow() has a lower limit and throws KvError_XdataSizeExceeded.
  void store();
  void storeOrThrow();

private:
  KvResBufPtr list() const;

  KvDbObject* m_pObject;
  Values m_items; // without the name of the application; not linked to each other
  bool m_isChanged = false;
};
