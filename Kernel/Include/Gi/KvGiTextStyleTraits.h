// KvGiTextStyleTraits: receives a text style.
#pragma once

#include "KvGiDrawableTraits.h"

// Takes a whole text style in one call, which a concrete class must implement.
class KvGiTextStyle;

class KvGiTextStyleTraits : public KvGiDrawableTraits {
public:
  KV_DECLARE_MEMBERS(KvGiTextStyleTraits);
  virtual void setTextStyle(const KvGiTextStyle& style) = 0;
};
