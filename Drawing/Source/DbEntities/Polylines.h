// Entities that are created from the shape of a polyline of any class. They get the properties and the thickness of
// `source`, and are not in a drawing.
#pragma once

#include "DbPolyline.h"
#include "Gi/KvGiPolyline.h"
#include "PlaneMove.h"

// Appends a line or an arc for each segment with a length. Returns eCannotExplode if there is none.
KvResult kvdbExplodePolyline(const KvDbEntity* source, const KvGiPolyline& shape, KvArray<KvRxObjectPtr>& pieces);

// Returns the transformed shape, with chords instead of arcs. They deviate by at most a thousandth of the size of the
// arc.
KvDbPolylinePtr kvdbPolylineLike(const KvDbEntity* source, const KvGiPolyline& shape, const KvPlaneMove& move);

// Only for transformations that keep shapes.
void kvdbMoveVertex(KvGiPolyline::Vertex& vertex, double elevation, const KvPlaneMove& move);
