// KvDbBaseUnitsFormatter: a KvUnitsFormatter that also formats points and converts to the user coordinate system.
#pragma once

#include "Ge/KvGePoint3d.h"
#include "KvUnitsFormatter.h"

class KvGeMatrix3d;

class KvDbBaseUnitsFormatter : public KvUnitsFormatter {
public:
  KV_DECLARE_MEMBERS(KvDbBaseUnitsFormatter);
  virtual KvString formatPoint(const KvGePoint3d& value) const = 0; // does not convert the coordinates
  virtual KvGePoint3d unformatPoint(const KvString& text) const = 0;
  virtual KvGePoint3d toUCS(const KvGePoint3d& worldPoint) const = 0;
  virtual KvGePoint3d fromUCS(const KvGePoint3d& userPoint) const = 0;
  virtual void UCS2WCS(KvGeMatrix3d& matrix) const = 0; // from user to world coordinates
};
