// A new object belongs to the drawing of the first object to which it refers, until it is added to a drawing. While
// that drawing is loaded as an xref, the object can join the host drawing instead, if all ids in the object lead there.
#pragma once

#include "DbObjectId.h"
#include <type_traits>

class KvDbDatabase;
class KvDbObject;

bool kvdbCanJoin(const KvDbObject* object, const KvDbDatabase* drawing);
// Call this when the object is going to refer to the id. Throws eDifferentDatabase if it cannot.
void kvdbJoinDrawingOf(KvDbObject* object, const KvDbObjectId& id);

// The id by which the drawing refers to an object of a loaded xref: that of its copy in the drawing, of the record that
// each drawing has, such as "ByLayer", or of the visual style or other named object with the same name. Null for other
// records and named objects of the xref, since they cannot be saved with the drawing. All other ids are returned as
// they are.
KvDbObjectId kvdbIdWithin(const KvDbDatabase* drawing, KvDbObjectId id);
// The same for a value of any type; only ids change.
template<class T> T kvdbValueWithin(const KvDbDatabase* drawing, T value) {
  if constexpr (std::is_base_of_v<KvDbObjectId, T>) value = kvdbIdWithin(drawing, value);
  return value;
}

// The id to which an object refers when it takes over the values of another object or drawing, in place of its
// `present` one. A new object can refer to any drawing: the id remains valid when that is closed. In a drawing, the
// object keeps its present id if the other one leads elsewhere.
KvDbObjectId kvdbIdTakenOver(KvDbObject* object, const KvDbObjectId& id, const KvDbObjectId& present);
template<class T> T kvdbValueTakenOver(KvDbObject* object, T value, const T& present) {
  if constexpr (std::is_base_of_v<KvDbObjectId, T>) value = kvdbIdTakenOver(object, value, present);
  return value;
}
