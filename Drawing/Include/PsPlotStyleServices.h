// KvPsPlotStyleServices: what the optional module "PlotStyleServices" implements. It reads plot style sheets.
#pragma once

#include "KvRxModule.h"

class KvStreamBuf;

class KvPsPlotStyleTable : public KvRxObject {
public:
  virtual bool isColorDependent() const = 0; // its styles go by colour, not by name
};

class KvPsPlotStyleServices : public KvRxModule {
public:
  virtual KvSmartPtr<KvPsPlotStyleTable> loadPlotStyleTable(KvStreamBuf* stream) = 0; // null: it is no such sheet
};
