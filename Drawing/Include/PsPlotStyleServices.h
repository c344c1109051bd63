// KvPsPlotStyleServices: the interface of the optional module "PlotStyleServices", which reads plot style tables.
#pragma once

#include "KvRxModule.h"

class KvStreamBuf;

class KvPsPlotStyleTable : public KvRxObject {
public:
  virtual bool isColorDependent() const = 0; // true: plot styles are selected by colour; false: by name
};

class KvPsPlotStyleServices : public KvRxModule {
public:
  // Returns null if the stream does not contain a plot style table.
  virtual KvSmartPtr<KvPsPlotStyleTable> loadPlotStyleTable(KvStreamBuf* stream) = 0;
};
