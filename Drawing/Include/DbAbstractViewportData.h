// KvDbAbstractViewportData: named views, tiles and viewports on sheets answer alike, beyond the camera of
// KvAbstractViewPE. Going to a named view is the same for a tile and for a viewport:
//
//   const KvDbAbstractViewportDataPtr data(viewport);
//   data->setView(viewport, namedView);
//   data->setUcs(viewport, namedView);
//
// An object of another kind than the extension's throws KvError_NotThatKindOfClass. A view that is open for read is
// opened for write while it is changed; but for its place, its aids and setUcsPerViewport a tile must be open for
// write already. setView throws eInvalidInput, and changes nothing, for a field that the view cannot have; where one
// side is 0 the view keeps its proportions.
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
  // For a visual style of another drawing, the one of that name.
  KvDbStub* compatibleCopyObject(const KvRxObject* vp, KvDbStub* id) const override;

  // Copies isUcsSavedWithViewport, the aids, brightness, contrast and ambient light.
  virtual void setProps(KvRxObject* vp, const KvRxObject* source) const;

  // A tile or viewport without a coordinate system of its own answers that of the drawing.
  virtual bool isUcsSavedWithViewport(const KvRxObject* vp) const = 0;
  virtual void setUcsPerViewport(KvRxObject* vp, bool on) const = 0;

  // --- snap, grid and icon: isGridOn(vp) and setGridOn(vp, on), and so on for each row of ViewportAids.def
#define KV_VIEWPORT_AID(Type, getter, setter, ...)                                                                     \
  virtual Type getter(const KvRxObject* vp) const = 0;                                                                 \
  virtual void setter(KvRxObject* vp, Type value) const = 0;
#include "ViewportAids.def"

  // --- light
  virtual double brightness(const KvRxObject* vp) const = 0;
  virtual void setBrightness(KvRxObject* vp, double brightness) const = 0;
  virtual double contrast(const KvRxObject* vp) const = 0;
  virtual void setContrast(KvRxObject* vp, double contrast) const = 0;
  virtual KvCmColor ambientLightColor(const KvRxObject* vp) const = 0;
  virtual void setAmbientLightColor(KvRxObject* vp, const KvCmColor& color) const = 0;
  virtual KvDbStub* sunId(const KvRxObject* vp) const = 0;
  virtual KvDbStub* setSun(KvRxObject* vp, KvRxObject* sun) const = 0; // what is no sun counts as none
  virtual void toneOperatorParameters(const KvRxObject* vp, KvGiToneOperatorParameters& parameters) const = 0;
  virtual void setToneOperatorParameters(KvRxObject* vp, const KvGiToneOperatorParameters& parameters) const = 0;

  // --- on the screen
  virtual KvGsView* gsView(const KvRxObject* vp) const = 0;
  virtual void setGsView(KvRxObject* vp, KvGsView* view) const = 0;
  virtual int navvcubedisplay(const KvRxObject* vp) const; // where the navigation cube is shown; 3 at first
  virtual KvResult setNavvcubedisplay(KvRxObject* vp, int value) const; // open for write; eOutOfRange outside 0 to 3
};
using KvDbAbstractViewportDataPtr = KvSmartPtr<KvDbAbstractViewportData>;
