// KvPsPlotStyleServices: the interface of the optional module "PlotStyleServices", which reads plot style tables.
#pragma once

#include "Gi/KvPsPlotStyleData.h"
#include "KvRxModule.h"

class KvStreamBuf;

class KvPsPlotStyleTable : public KvRxObject {
public:
  virtual bool isColorDependent() const = 0; // true: plot styles are selected by colour; false: by name
  // Return std::nullopt if there is no such plot style. The lineweight of the data is not a width: it is 0 for that of
  // the object, or a position in the list of lineweights, starting at 1.
  virtual std::optional<KvPsPlotStyleData> plotStyleAt(int /*index*/) const { return {}; } // colour index 1 has index 0
  virtual std::optional<KvPsPlotStyleData> plotStyleAt(const KvString& /*name*/) const { return {}; }
  virtual double lineweightAt(int /*index*/) const { return 0; } // mm
};

class KvPsPlotStyleServices : public KvRxModule {
public:
  // Returns null if the stream does not contain a plot style table.
  virtual KvSmartPtr<KvPsPlotStyleTable> loadPlotStyleTable(KvStreamBuf* stream) = 0;
};
