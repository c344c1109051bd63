// Ways of looking at a drawing, of which the graphics layer and the database both speak.
#pragma once

#include "KvTypes.h"

namespace KvDb {

// The six coordinate systems that are derived from a base, by the side from which they look at it.
enum OrthographicView : int { kNonOrthoView = 0, kTopView, kBottomView, kFrontView, kBackView, kLeftView, kRightView };

// How a view was shown before there were visual styles.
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
