// KvDrawingPart: the data that one subject stores in each database. The subject's folder defines the class,
// DrawingParts.def lists it, and code reaches it without including the whole implementation object of the database:
//
//   class KvDbLayoutState : public KvDrawingPart<KvDbLayoutState> { ... };
//   KvDbLayoutState::of(database).activeLayout
//
// A part is created with its database, before that has an id, and is destroyed after the database's objects.
#pragma once

class KvDbDatabase;

template<class Part> class KvDrawingPart {
public:
  static Part& of(const KvDbDatabase* database); // `database` must not be null

protected:
  KvDbDatabase* drawing() const;
};
