// KvGsClientViewInfo: what an application stores with a graphics view.
#pragma once

#include "Gi/KvGiContextualColors.h"

class KvDbStub;

struct KvGsClientViewInfo {
  enum Flags : KvUInt32 {
    kForViewport = 0x1,         // the view shows what a viewport entity shows
    kWholeLayout = 0x2,         // the view shows the paper
    kLayoutOverlay = 0x4 | 0x8, // with kWholeLayout: a further view that draws the paper on top of the viewports
  };
  KvInt32 viewportNumber = -1;
  KvUInt32 windowId = 0;
  KvDbStub* viewportObjectId = nullptr;         // the database object from which the view was made
  KvGiContextualColorsImplPtr contextualColors; // null if the application does not use them
  KvUInt32 viewFlags = 0;
};
