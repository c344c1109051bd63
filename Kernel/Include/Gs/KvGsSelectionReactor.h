// KvGsSelectionReactor: receives what a user has picked in a view (KvGsView::select). The view calls the first function
// for each picked part of a drawable, and if that returns kUseDrawable, the second one for the whole drawable.
// Exceptions end the selection.
#pragma once

#include "KvTypes.h"

class KvDbStub;
class KvGiPathNode;
class KvGiViewport;

// A picked drawable. In a block reference, it is the nested entity.
struct KvGiDrawableDesc {
  enum Flags : KvUInt32 {
    // Set by the reactor:
    kSkip = 0x1,  // nothing else in this drawable is wanted
    kStop = 0x20, // nothing else at all is wanted
    // Set by views that report a nested drawable in a window although the outermost one may lie partly outside, and add
    // the first of them as soon as that is known to lie inside. KvGsViewImpl does not report it before.
    kIsWhole = 0x4,
    kIsNested = 0x10
  };
  const KvGiDrawableDesc* parent; // null for a drawable that was added to the view, such as model space
  KvDbStub* persistId;            // null for a transient drawable
  mutable KvUInt32 flags = 0;
};

class KvGsSelectionReactor {
public:
  enum Answer : KvUInt32 { kContinue = 0, kSkipDrawable = 2, kStopSelection = 3, kUseDrawable = 0x80000000 };
  // Receives the nested drawables that contain the part, with its marker.
  virtual KvUInt32 selected(const KvGiPathNode&, const KvGiViewport&) { return kUseDrawable; }
  // In windows, it is only called if everything in the outermost drawable lies inside. Returns whether the drawable was
  // of use; KvGsViewImpl does not consider it.
  virtual bool selected(const KvGiDrawableDesc& drawable) = 0;
  virtual ~KvGsSelectionReactor() = default;
};
