// KvDbBaseLayoutPE and KvDbSetBasePlotSettingsPE: give code that knows no database classes access to layouts and their
// plot settings. They are protocol extensions of the layout class, used like KvDbBaseLayerPE. For drawings, the
// functions throw KvError_NotThatKindOfClass if the object is no layout, and eNullPointer for null. The integers have
// the meanings of the enumerations in files: see KvDbPlotSettings.
#pragma once

#include "KvError.h"
#include "KvRxDefs.h"

class KvDbStub;
class KvGeExtents3d;
class KvGePoint2d;
class KvGePoint3d;

class KvDbBaseLayoutPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbBaseLayoutPE);

  virtual KvString name(const KvRxObject*) const { return {}; }
  virtual bool isModelLayout(const KvRxObject*) const { return false; }
  virtual KvDbStub* blockId(const KvRxObject*) const { return nullptr; }
  virtual bool isOverallVPortErased(const KvRxObject*) const { return false; }

  // --- paper, in millimetres
  virtual KvString paperName(const KvRxObject*) const { return {}; }
  virtual void getPaperSize(const KvRxObject*, double& width, double& height) const { width = height = 0; }
  virtual void getPlotPaperSize(const KvRxObject* layout, double& width, double& height) const {
    getPaperSize(layout, width, height);
  }
  virtual double getTopMargin(const KvRxObject*) const { return 0; }
  virtual double getRightMargin(const KvRxObject*) const { return 0; }
  virtual double getBottomMargin(const KvRxObject*) const { return 0; }
  virtual double getLeftMargin(const KvRxObject*) const { return 0; }
  virtual int plotPaperUnits(const KvRxObject*) const { return 0; }
  void getPlotPaperUnits(const KvRxObject* layout, int& units) const { units = plotPaperUnits(layout); }

  // --- what is plotted, where on the paper, and how large
  virtual int plotType(const KvRxObject*) const { return 0; }
  void getPlotType(const KvRxObject* layout, int& type) const { type = plotType(layout); }
  virtual KvString getPlotViewName(const KvRxObject*) const { return {}; }
  virtual void getPlotWindowArea(const KvRxObject*, double& xMin, double& yMin, double& xMax, double& yMax) const {
    xMin = yMin = xMax = yMax = 0;
  }
  virtual void getPlotOrigin(const KvRxObject*, double& x, double& y) const { x = y = 0; }
  virtual int plotRotation(const KvRxObject*) const { return 0; }
  virtual bool useStandardScale(const KvRxObject*) const { return false; }
  virtual void getStdScale(const KvRxObject*, double& scale) const { scale = 0; }
  virtual KvResult getStdScaleType(const KvRxObject*, int& /*type*/) const { return eNotImplemented; }
  virtual void getCustomPrintScale(const KvRxObject*, double& numerator, double& denominator) const {
    numerator = denominator = 0;
  }

  // --- lines
  virtual bool showPlotStyles(const KvRxObject*) const { return false; }
  virtual bool printLineweights(const KvRxObject*) const { return false; }
  virtual bool scaleLineweights(const KvRxObject*) const { return false; }
  virtual bool scalePSLinetypes(const KvRxObject*) const { return false; } // as in PSLTSCALE

  // --- extents. The first function calculates them; the second returns those that the drawing has stored, and false if
  // they are not valid.
  virtual KvResult getGeomExtents(const KvRxObject*, KvGeExtents3d&) const { return eNotImplemented; }
  virtual bool getApproxExtents(const KvRxObject*, KvGePoint3d& /*min*/, KvGePoint3d& /*max*/) const { return false; }
};
using KvBaseLayoutPEImpl = KvDbBaseLayoutPE; // the base for other kinds of databases

// Changes plot settings without checking them against the plot device. Settings that are open for read are upgraded to
// write access and remain so.
class KvDbSetBasePlotSettingsPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbSetBasePlotSettingsPE);
  virtual KvResult setPlotCfgName(KvRxObject*, const KvString& /*name*/) const { return eNotImplemented; }
  virtual KvResult setPlotLayoutFlags(KvRxObject*, int /*flags*/) const { return eNotImplemented; }
  virtual KvResult setMargins(KvRxObject*, double /*left*/, double /*bottom*/, double /*right*/, double /*top*/) const {
    return eNotImplemented;
  }
  virtual KvResult setPlotPaperSize(KvRxObject*, double /*width*/, double /*height*/) const { return eNotImplemented; }
  virtual KvResult setMediaName(KvRxObject*, const KvString& /*name*/) const { return eNotImplemented; }
  virtual KvResult setOrigin(KvRxObject*, const KvGePoint2d& /*origin*/) const { return eNotImplemented; }
  virtual KvResult setPlotPaperUnits(KvRxObject*, int /*units*/) const { return eNotImplemented; }
  virtual KvResult setPlotRotation(KvRxObject*, int /*rotation*/) const { return eNotImplemented; }
  virtual KvResult setPlotType(KvRxObject*, int /*type*/) const { return eNotImplemented; }
  virtual KvResult setPlotWindowArea(KvRxObject*, double /*xMin*/, double /*yMin*/, double /*xMax*/,
                                     double /*yMax*/) const {
    return eNotImplemented;
  }
  virtual KvResult setPlotView(KvRxObject*, KvDbStub* /*view*/) const { return eNotImplemented; }
  virtual KvResult setPrintScale(KvRxObject*, double /*numerator*/, double /*denominator*/) const {
    return eNotImplemented;
  }
  virtual KvResult setStyleSheet(KvRxObject*, const KvString& /*name*/) const { return eNotImplemented; }
  virtual KvResult setStdScaleType(KvRxObject*, int /*type*/) const { return eNotImplemented; }
  virtual KvResult setScaleFactor(KvRxObject*, double /*factor*/) const { return eNotImplemented; }
};
using KvSetBasePlotSettingsPEImpl = KvDbSetBasePlotSettingsPE; // the base for other kinds of databases
