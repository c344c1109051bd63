// KvDbAbstractPlotData: how something is plotted, asked alike of page setups, layouts and viewports. It is an extension
// of their classes; KvAbstractViewPE::plotDataObject names the object that answers for a view.
//
//   KvDbAbstractPlotDataPtr(viewport)->setProps(viewport, pageSetup);
//
// Setters need the object open for write and throw what it refuses. Another kind of object than the extension's throws
// KvError_NotThatKindOfClass.
#pragma once

#include "DbPlotSettings.h"

class KvDbAbstractPlotData : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbAbstractPlotData);
  using StdScaleType = KvDbPlotSettings::StdScaleType;
  using ShadePlotType = KvDbPlotSettings::ShadePlotType;

  virtual void setProps(KvRxObject* object, const KvRxObject* source) const; // all that has a setter, but modelType

  // --- the scale: units of the paper for one of the drawing
  virtual bool useStandardScale(const KvRxObject* object) const = 0;
  virtual double customScale(const KvRxObject* object) const = 0;
  virtual void setCustomScale(KvRxObject* object, double scale) const = 0;
  virtual StdScaleType standardScale(const KvRxObject* object) const = 0; // 1:1 for a viewport that has none
  virtual void setStandardScale(KvRxObject* object, StdScaleType type) const = 0;

  // --- shading. A page setup for the model answers its shadePlot, one for paper its hidden lines.
  virtual ShadePlotType shadePlot(const KvRxObject* object) const = 0;
  virtual KvDbObjectId shadePlotId(const KvRxObject* object) const = 0;
  virtual void setShadePlot(KvRxObject* object, ShadePlotType type, KvDbObjectId id) const = 0;
  virtual void setShadePlot(KvRxObject* object, ShadePlotType type) const = 0;
  virtual bool plotHiddenLines(const KvRxObject* object) const = 0;
  virtual void setPlotHiddenLines(KvRxObject* object, bool on) const = 0;
  virtual bool plotWireframe(const KvRxObject* object) const = 0;
  virtual bool plotAsRaster(const KvRxObject* object) const = 0;

  // --- pens. Transparency and lineweights of a viewport are those of its layout; without one they are off and stay so.
  virtual KvString styleSheet(const KvRxObject* object) const = 0;
  virtual void setStyleSheet(KvRxObject* object, const KvString& name) const = 0;
  virtual bool plotTransparency(const KvRxObject* object) const = 0;
  virtual void setPlotTransparency(KvRxObject* object, bool on) const = 0;
  virtual bool plotLineweights(const KvRxObject* object) const = 0;
  virtual void setPlotLineweights(KvRxObject* object, bool on) const = 0;

  virtual bool modelType(const KvRxObject* object) const = 0; // a viewport always shows the model
  virtual void setModelType(KvRxObject* object, bool isModel) = 0;
};
using KvDbAbstractPlotDataPtr = KvSmartPtr<KvDbAbstractPlotData>;
