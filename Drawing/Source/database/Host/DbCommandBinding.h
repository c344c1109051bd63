// The entry of a drawing in the system registry, which stores its command context. The key contains the address of the
// drawing, so the entry must be removed with the drawing: another drawing could get the same address.
#pragma once

#include "Database/DrawingPart.h"
#include "KvString.h"

class KvDbCommandBinding : public KvDrawingPart<KvDbCommandBinding> {
public:
  ~KvDbCommandBinding();
  KvString key; // empty if no context has been registered
};
