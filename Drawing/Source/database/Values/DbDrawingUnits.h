#pragma once

#include "DbUnitsFormatter.h"
#include "DrawingPart.h"

class KvDbDrawingUnits : public KvDrawingPart<KvDbDrawingUnits> {
public:
  KvStaticRxObject<KvDbUnitsFormatterImpl> formatter;
};
