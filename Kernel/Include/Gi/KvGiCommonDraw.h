// KvGiCommonDraw: what a drawable draws itself into, either for all views (KvGiWorldDraw) or for one
// (KvGiViewportDraw).
#pragma once

#include "KvGiGeometry.h"
#include "KvGiSubEntityTraits.h"

class KvGiContext;
class KvGiPathNode;

// The purpose of the geometry.
enum KvGiRegenType : int {
  kRegenWireframe = 2,
  kRegenShaded = 3,
  kRegenRendered = 4,
  kRegenForExplode = 5,
  kRegenForSavedGraphics = 6,
  kRegenForExtents = 7
};

enum KvGiDeviationType : int { kDeviationOfArcs = 0, kDeviationOfCurves = 1 };

class KvGiCommonDraw : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGiCommonDraw);
  virtual KvGiContext* context() const = 0; // never null
  virtual KvGiRegenType regenType() const = 0;
  virtual bool regenAbort() const = 0; // true: stop drawing
  // True if only the extents are needed, whatever the regeneration type is.
  virtual bool isMeasuring() const { return false; }
  virtual KvGiSubEntityTraits& subEntityTraits() const = 0;
  virtual KvGiGeometry& rawGeometry() const = 0;
  virtual const KvGiPathNode* currentGiPath() const = 0; // of the current drawable; null if there is none
  virtual bool isDragging() const = 0;
  // Returns how far a chord may be from its curve at this point, or 0 if this is not specified.
  virtual double deviation(KvGiDeviationType type, const KvGePoint3d& at) const = 0;
  virtual KvUInt32 numberOfIsolines() const = 0;
  virtual bool displayModelerSilhouettes() const = 0;
};
