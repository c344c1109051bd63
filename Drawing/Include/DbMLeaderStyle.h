// KvDbMLeaderStyle: what the settings of a drawing ask of a multileader style. The module of the entities has the
// class.
#pragma once

#include "DbObject.h"

class KvDbMLeaderStyle : public KvDbObject {
public:
  using KvDbObject::KvDbObject;
  virtual bool isAnnotative() const = 0; // its leaders follow the annotation scale, not their own
  virtual double scale() const = 0;
};
