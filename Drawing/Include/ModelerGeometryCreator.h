// KvModelerGeometryCreator: the door to a solid modeler. The library has none; a module that has one derives from this
// class, and puts the descriptor of its class into the service dictionary under "KvModelerGeometryCreator".
#pragma once

#include "KvRxObject.h"

class KvBrepBuilder; // the modeler's

enum BrepType : int { kBrepOpenShell = 0, kBrepSolid = 1, kBrepVoid = 2 };

class KvModelerGeometryCreator : public KvRxObject {
public:
  virtual KvResult initBrepBuilder(KvBrepBuilder& builder, BrepType type) = 0;
};
