// KvDbAbstractViewportData: common access to the properties that named views, model-space viewports and paper-space
// viewports share, in addition to the camera (KvAbstractViewPE). It is a protocol extension of their classes. A named
// view is restored in the same way in both kinds of viewport:
//
//   const KvDbAbstractViewportDataPtr data(viewport);
//   data->setView(viewport, namedView);
//   data->setUcs(viewport, namedView);
//
// Functions throw KvError_NotThatKindOfClass if the object is not of the class that the extension was registered for.
// Setters upgrade an object that is open for read to write access while they change it. The exceptions are setViewport,
// the drawing aids and setUcsPerViewport, for which a model-space viewport must already be open for write.
//
// setView throws eInvalidInput, and changes nothing, if the width or height is negative or not finite. If one of them
// is 0, it is computed from the other one and the current aspect ratio.
#pragma once

#include "CmColor.h"
#include "Gi/KvAbstractViewPE.h"

class KvGsView;

class KvDbAbstractViewportData : public KvAbstractViewPE {
public:
  KV_DECLARE_MEMBERS(KvDbAbstractViewportData);

  bool hasViewOffset(const KvRxObject*) const override { return true; }
  using KvAbstractViewPE::setView;
  void setView(KvRxObject* vp, const KvRxObject* source) const override;
  KvRxObject* databaseOf(const KvRxObject* vp) const override;
  // For a visual style of another drawing, returns the visual style of the same name in the drawing of `vp`, or null.
  KvDbStub* compatibleCopyObject(const KvRxObject* vp, KvDbStub* id) const override;

  // Copies isUcsSavedWithViewport, the drawing aids, brightness, contrast and ambient light colour.
  virtual void setProps(KvRxObject* vp, const KvRxObject* source) const;

  // If false, the coordinate system of a viewport is the current one of the drawing.
  virtual bool isUcsSavedWithViewport(const KvRxObject* vp) const = 0;
  virtual void setUcsPerViewport(KvRxObject* vp, bool on) const = 0;

  // --- drawing aids (snap, grid, UCS icon): isGridOn(vp) and setGridOn(vp, on), and so on for each row of
  // ViewportAids.def
#define KV_VIEWPORT_AID(Type, getter, setter, ...)                                                                     \
  virtual Type getter(const KvRxObject* vp) const = 0;                                                                 \
  virtual void setter(KvRxObject* vp, Type value) const = 0;
#include "ViewportAids.def"

  // --- lighting
  virtual double brightness(const KvRxObject* vp) const = 0;
  virtual void setBrightness(KvRxObject* vp, double brightness) const = 0;
  virtual double contrast(const KvRxObject* vp) const = 0;
  virtual void setContrast(KvRxObject* vp, double contrast) const = 0;
  virtual KvCmColor ambientLightColor(const KvRxObject* vp) const = 0;
  virtual void setAmbientLightColor(KvRxObject* vp, const KvCmColor& color) const = 0;
  virtual KvDbStub* sunId(const KvRxObject* vp) const = 0;
  // Returns the id of the new sun. If `sun` is null or not a sun, the current one is only erased.
  virtual KvDbStub* setSun(KvRxObject* vp, KvRxObject* sun) const = 0;
  virtual void toneOperatorParameters(const KvRxObject* vp, KvGiToneOperatorParameters& parameters) const = 0;
  virtual void setToneOperatorParameters(KvRxObject* vp, const KvGiToneOperatorParameters& parameters) const = 0;

  // --- plotting
  // Gives a graphics view the shading and the transparency with which `vp` is to be plotted. Returns false, and leaves
  // the shading unchanged, if `view` is not plotted or is plotted as displayed. setView of the graphics view calls it.
  bool applyPlotSettings(KvRxObject* view, const KvRxObject* vp) const override;

  // --- display
  virtual KvGsView* gsView(const KvRxObject* vp) const = 0;
  virtual void setGsView(KvRxObject* vp, KvGsView* view) const = 0;
  virtual int navvcubedisplay(const KvRxObject* vp) const; // where the navigation cube is shown, 0 to 3; 3 by default
  // `vp` must be open for write. Returns eOutOfRange if `value` is not 0 to 3.
  virtual KvResult setNavvcubedisplay(KvRxObject* vp, int value) const;
};
using KvDbAbstractViewportDataPtr = KvSmartPtr<KvDbAbstractViewportData>;
