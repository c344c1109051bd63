// KvDbMLeaderStyle: the properties of a multileader style that the database uses. The entity module implements the
// class.
#pragma once

#include "DbObject.h"

class KvDbMLeaderStyle : public KvDbObject {
public:
  using KvDbObject::KvDbObject;
  virtual bool isAnnotative() const = 0; // leaders use the annotation scale instead of scale()
  virtual double scale() const = 0;
};
