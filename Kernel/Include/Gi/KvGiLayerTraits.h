// KvGiLayerTraits: receives the properties of a layer. An object that sets none of them is not regarded as a layer, and
// its flags are ignored.
#pragma once

#include "KvGiDrawableTraits.h"

class KvGiLayerTraits : public KvGiDrawableTraits {
public:
  KV_DECLARE_MEMBERS(KvGiLayerTraits);

  // The properties of a layer, returned by its setAttributes.
  enum SetAttributesFlags : KvUInt32 {
    kLayerZero = 0x20000,
    kLayerFrozen = 0x40000,
    kLayerOff = 0x80000,
    kLayerPlottable = 0x100000,
    kLayerLocked = 0x200000
  };

  virtual void setColor(const KvCmEntityColor& color) = 0;
  virtual void setPlotStyleName(KvDb::PlotStyleNameType type, KvDbStub* id) = 0;
  virtual void setLinetype(KvDbStub* id) = 0;
  virtual void setLineWeight(KvDb::LineWeight weight) = 0;
  virtual void setMaterial(KvDbStub* id) = 0;
  virtual void setTransparency(const KvCmTransparency& transparency) = 0;
};
