// AcadGroups: the extended data of an object for "ACAD", where entities and colours keep, in DWG files of older
// versions, what these have no place for. A group is a key (1000) and the values behind it; other items stay as they
// are. The object changes only when the groups are stored.
#pragma once

#include "DbObject.h"
#include "ResBuf.h"
#include <vector>

class AcadGroups {
public:
  using Values = std::vector<KvResBufPtr>;
  explicit AcadGroups(KvDbObject* object); // open for write

  void add(const KvChar* key, const Values& values); // ahead of all others

  // Takes the first group of that key out and answers its values, which have these codes; the last `numOptional` may be
  // missing. Empty when there is no such group. One with other values stays, and the host is warned.
  Values take(const KvChar* key, std::initializer_list<int> codes, size_t numOptional = 0);
  // The same for a group of two keys and any values up to a closing brace; false when there is none.
  bool takeBraced(const KvChar* key, const KvChar* secondKey, Values& values);

  // Nothing while nothing has changed. When they are too large, the first warns the host and keeps the old data; the
  // second throws KvError_XdataSizeExceeded, and earlier.
  void store();
  void storeOrThrow();

private:
  KvResBufPtr list() const;

  KvDbObject* m_pObject;
  Values m_items; // without the name of the application; their links do not count
  bool m_isChanged = false;
};
