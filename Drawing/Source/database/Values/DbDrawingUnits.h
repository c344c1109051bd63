/*
 * Keeps a units formatter as a part of the drawing, held by value so that it lives exactly as long
 * as that part.
 */
#pragma once

#include "DbUnitsFormatter.h"
#include "Database/DrawingPart.h"

class KvDbDrawingUnits : public KvDrawingPart<KvDbDrawingUnits> {
public:
  KvStaticRxObject<KvDbUnitsFormatterImpl> formatter;
};
