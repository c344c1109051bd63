#pragma once

#include "KvArray.h"
#include "KvRxObject.h"

class KvDbViewport;

// Appends what a viewport shows, and its border, as points, lines and polylines on the paper. Nothing in the drawing
// changes.
void kvdbAppendPiecesOf(const KvDbViewport* viewport, KvArray<KvRxObjectPtr>& pieces);
