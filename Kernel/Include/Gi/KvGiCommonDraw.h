// KvGiCommonDraw: where a drawable draws itself, be it for all views (KvGiWorldDraw) or for one (KvGiViewportDraw).
#pragma once

#include "KvGiGeometry.h"
#include "KvGiSubEntityTraits.h"

class KvGiContext;
class KvGiPathNode;

// What the geometry is wanted for.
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
  virtual bool regenAbort() const = 0;               // true: stop drawing
  virtual bool isMeasuring() const { return false; } // only the box of it all is wanted, whatever the regeneration type
  virtual KvGiSubEntityTraits& subEntityTraits() const = 0;
  virtual KvGiGeometry& rawGeometry() const = 0;
  virtual const KvGiPathNode* currentGiPath() const = 0; // from the drawable that is being drawn; null outside of all
  virtual bool isDragging() const = 0;
  // How far a chord may be from its curve at this point; 0: nobody says.
  virtual double deviation(KvGiDeviationType type, const KvGePoint3d& at) const = 0;
  virtual KvUInt32 numberOfIsolines() const = 0;
  virtual bool displayModelerSilhouettes() const = 0;
};
