// KvDbAbstractPlotData: common access to the plot settings of page setups, layouts and viewports. It is a protocol
// extension of their classes. KvAbstractViewPE::plotDataObject returns the object that holds the plot settings of a
// view.
//
//   KvDbAbstractPlotDataPtr(viewport)->setProps(viewport, pageSetup);
//
// Setters require the object to be open for write, and throw an error if it rejects the value. All functions throw
// KvError_NotThatKindOfClass if the object is not of the class that the extension was registered for.
#pragma once

#include "DbPlotSettings.h"

class KvDbAbstractPlotData : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbAbstractPlotData);
  using StdScaleType = KvDbPlotSettings::StdScaleType;
  using ShadePlotType = KvDbPlotSettings::ShadePlotType;

  // Copies all settings but modelType. If the shading refers to a visual style that the drawing of `object` does not
  // have, or to a render preset of another drawing, it becomes kAsDisplayed.
  virtual void setProps(KvRxObject* object, const KvRxObject* source) const;

  // --- scale: paper units per drawing unit
  virtual bool useStandardScale(const KvRxObject* object) const = 0;
  virtual double customScale(const KvRxObject* object) const = 0;
  virtual void setCustomScale(KvRxObject* object, double scale) const = 0;
  // k1_1 for a viewport without a standard scale
  virtual StdScaleType standardScale(const KvRxObject* object) const = 0;
  virtual void setStandardScale(KvRxObject* object, StdScaleType type) const = 0;

  // --- shading. For a page setup, shadePlot is kAsDisplayed unless modelType is true, and plotHiddenLines is false if
  // it is.
  virtual ShadePlotType shadePlot(const KvRxObject* object) const = 0;
  virtual KvDbObjectId shadePlotId(const KvRxObject* object) const = 0;
  virtual void setShadePlot(KvRxObject* object, ShadePlotType type, KvDbObjectId id) const = 0;
  virtual void setShadePlot(KvRxObject* object, ShadePlotType type) const = 0;
  virtual bool plotHiddenLines(const KvRxObject* object) const = 0;
  virtual void setPlotHiddenLines(KvRxObject* object, bool on) const = 0;
  virtual bool plotWireframe(const KvRxObject* object) const = 0;
  virtual bool plotAsRaster(const KvRxObject* object) const = 0;

  // --- plot style and pens. A viewport uses the transparency and lineweight settings of its layout. If it has no
  // layout, both are off and setting them does nothing.
  virtual KvString styleSheet(const KvRxObject* object) const = 0;
  virtual void setStyleSheet(KvRxObject* object, const KvString& name) const = 0;
  virtual bool plotTransparency(const KvRxObject* object) const = 0;
  virtual void setPlotTransparency(KvRxObject* object, bool on) const = 0;
  virtual bool plotLineweights(const KvRxObject* object) const = 0;
  virtual void setPlotLineweights(KvRxObject* object, bool on) const = 0;

  virtual bool modelType(const KvRxObject* object) const = 0; // always true for a viewport
  virtual void setModelType(KvRxObject* object, bool isModel) = 0;
};
using KvDbAbstractPlotDataPtr = KvSmartPtr<KvDbAbstractPlotData>;
