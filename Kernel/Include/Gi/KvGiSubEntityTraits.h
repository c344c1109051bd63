// KvGiSubEntityTraits: the properties with which the geometry that follows is drawn.
#pragma once

#include "Gi/KvGiDrawableTraits.h"

class KvGiSubEntityTraits : public KvGiDrawableTraits {
public:
  KV_DECLARE_MEMBERS(KvGiSubEntityTraits);
  enum ShadowFlags : int { kCastsAndReceives = 0, kDoesNotCast = 1, kDoesNotReceive = 2, kNeither = 3 };

  virtual void setTrueColor(const KvCmEntityColor& color) = 0;
  virtual void setPlotStyleName(KvDb::PlotStyleNameType type, KvDbStub* id) = 0;
  virtual void setLinetype(KvDbStub* id) = 0;
  virtual void setLineWeight(KvDb::LineWeight weight) = 0;
  virtual void setTransparency(const KvCmTransparency& transparency) = 0;
};
