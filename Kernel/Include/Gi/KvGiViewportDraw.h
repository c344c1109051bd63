// KvGiCommonDraw, KvGiViewportDraw: where a drawable draws itself; the second one for a single viewport.
#pragma once

#include "KvRxDefs.h"

class KvDbStub;
class KvGiSubEntityTraits;

class KvGiCommonDraw : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGiCommonDraw);
  virtual KvGiSubEntityTraits& subEntityTraits() const = 0;
};

class KvGiViewportDraw : public KvGiCommonDraw {
public:
  KV_DECLARE_MEMBERS(KvGiViewportDraw);
  virtual KvDbStub* viewportObjectId() const = 0;
};
