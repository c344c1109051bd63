// KvModelerGeometryCreator: the interface to a solid modeler. The library does not contain a modeler. A module that
// provides one derives a class from this one, and registers the class descriptor in the service dictionary under the
// key "KvModelerGeometryCreator".
#pragma once

#include "KvRxObject.h"

class KvBrepBuilder; // defined by the modeler

enum BrepType : int { kBrepOpenShell = 0, kBrepSolid = 1, kBrepVoid = 2 };

class KvModelerGeometryCreator : public KvRxObject {
public:
  virtual KvResult initBrepBuilder(KvBrepBuilder& builder, BrepType type) = 0;
};
