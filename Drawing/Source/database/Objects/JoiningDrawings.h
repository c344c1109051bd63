// A new object belongs to the drawing of the first object to which it refers, until it is added to a drawing. While
// that drawing is loaded as an xref, the object can join the host drawing instead, if all ids in the object lead there.
#pragma once

class KvDbDatabase;
class KvDbObject;
class KvDbObjectId;

bool kvdbCanJoin(const KvDbObject* object, const KvDbDatabase* drawing);
// Call this when the object is going to refer to the id. Throws eDifferentDatabase if it cannot.
void kvdbJoinDrawingOf(KvDbObject* object, const KvDbObjectId& id);
