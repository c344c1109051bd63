// KvGiLinetypeTraits: receives the pattern of a linetype.
#pragma once

#include "KvGiDrawableTraits.h"
#include "KvGiLinetype.h"

class KvGiLinetypeTraits : public KvGiDrawableTraits {
public:
  KV_DECLARE_MEMBERS(KvGiLinetypeTraits);

  // The properties of a linetype, returned by its setAttributes. With the first three there is no pattern.
  enum SetAttributesFlags : KvUInt32 {
    kByBlock = 0x20000,
    kByLayer = 0x40000,
    kContinuous = 0x80000,
    kScaledToFit = 0x100000
  };

  virtual void setDashes(const KvGiLinetype::Dashes& dashes) = 0;
  virtual double scale() const = 0; // of the whole pattern
  virtual void setScale(double scale) = 0;
  virtual void setPatternLength(double length) = 0;
};
