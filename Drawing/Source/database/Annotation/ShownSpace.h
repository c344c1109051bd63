// Annotation differs between model space and the layouts. What is drawn for a viewport follows the viewport, and
// everything else the current tab.
#pragma once

#include "DbObjectId.h"

class KvDbDatabase;
class KvGiCommonDraw;

KvDbObjectId kvdbViewportOf(const KvGiCommonDraw* draw); // null if there is none
// False if an annotative object is drawn or measured as one view displays it.
bool kvdbIsForAllViews(const KvGiCommonDraw* draw);
// Whether a layout is shown, with its paper or with model space in one of its viewports.
bool kvdbShowsLayout(const KvGiCommonDraw* draw, const KvDbDatabase* drawing);
