// KvGiStroke: what the traits of a piece of geometry come to, with nothing left "by layer" or "by block". It is what a
// program needs to draw a line or to fill an area.
#pragma once

#include "KvTypes.h"
#include <vector>

class KvDbStub;

struct KvGiStroke {
  KvDbStub* layer = nullptr;    // null for geometry that is on no layer
  KvUInt32 color = 0xFFFFFF;    // 0xRRGGBB
  KvUInt8 alpha = 255;          // 255: opaque
  int lineWeight = 25;          // 1/100 mm; 0: as thin as possible, like the outlines of TrueType letters
  KvDbStub* linetype = nullptr; // null if it is not known, and for texts, which have no dashes
  double linetypeScale = 1;     // for this linetype: that of the object and of the view, without that of the drawing
  // In drawing units: above 0 a dash, below 0 a gap, 0 a dot. Empty for a continuous line.
  std::vector<double> dashes;
  bool isFilled = false; // polygons, faces and wide polylines are filled; otherwise, only their edges are drawn
};
