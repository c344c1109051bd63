// KvDrawingPart: what one subject keeps for each drawing. Its room defines the class, DbDatabaseImpl.h lists it, and
// the room reaches it without seeing the rest of the drawing's record:
//
//   class KvDbLayoutState : public KvDrawingPart<KvDbLayoutState> { ... };
//   KvDbLayoutState::of(database).activeLayout
//
// A part is made with its drawing, before that has an id, and ends after the drawing's objects have.
#pragma once

class KvDbDatabase;

template<class Part> class KvDrawingPart {
public:
  static Part& of(const KvDbDatabase* database); // not null

protected:
  KvDbDatabase* drawing() const;
};
