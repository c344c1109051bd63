// A drawing's entry in the system registry, if it has one. The key is the drawing's address, so the entry must go with
// the drawing: the next one there would find it.
#pragma once

#include "Database/DrawingPart.h"
#include "KvString.h"

class KvDbCommandBinding : public KvDrawingPart<KvDbCommandBinding> {
public:
  ~KvDbCommandBinding();
  KvString key; // empty while no context was bound
};
