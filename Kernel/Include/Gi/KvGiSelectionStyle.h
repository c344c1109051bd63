// KvGiSelectionStyle: how selected and highlighted geometry is displayed. There is one entry for each combination of
// two flags, a and b, at the index a + 2 * b.
#pragma once

#include "KvCmEntityColor.h"

struct KvGiSelectionStyle {
  struct Face {
    KvUInt32 mode = 1;
    KvCmEntityColor color;
    KvUInt8 alpha = 255;
  };
  struct Edge : Face {
    KvUInt8 width = 0; // pixels
  };
  struct Entry {
    Edge edge;
    Face face;
  };

  Entry& entry(bool a, bool b) { return entries[a + 2 * b]; }

  static constexpr KvUInt32 kPlainMode = 0x1, kGlowMode = 0x5, kEdgeMode = 0x40;
  static Entry plainEntry() { return {{{kPlainMode | kEdgeMode, {}, 255}, 0}, {kPlainMode, {}, 255}}; }
  static Entry glowingEntry() {
    const KvCmEntityColor blue(48, 115, 250);
    return {{{kGlowMode | kEdgeMode, blue, 128}, 5}, {kGlowMode, blue, 140}};
  }
  Entry entries[4] = {plainEntry(), glowingEntry(), plainEntry(), glowingEntry()};
};
