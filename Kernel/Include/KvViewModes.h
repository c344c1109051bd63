// Enumerations for views, used by the graphics layer and the database.
#pragma once

#include "KvTypes.h"

namespace KvDb {

// The six orthographic coordinate systems of a base coordinate system, named after the side from which they view it.
enum OrthographicView : int { kNonOrthoView = 0, kTopView, kBottomView, kFrontView, kBackView, kLeftView, kRightView };

// How a view was displayed before visual styles existed.
enum RenderMode : KvUInt8 {
  k2DOptimized = 0,
  kWireframe,
  kHiddenLine,
  kFlatShaded,
  kGouraudShaded,
  kFlatShadedWithWireframe,
  kGouraudShadedWithWireframe,
  kMaxRenderMode
};

} // namespace KvDb
