// What is made of the shape of a polyline, whichever class has it. New entities get the properties of `source` and its
// thickness, and no id.
#pragma once

#include "DbPolyline.h"
#include "Gi/KvGiPolyline.h"
#include "PlaneMove.h"

// Appends a line or an arc for each segment that has a length; eCannotExplode when none has.
KvResult explodePolyline(const KvDbEntity* source, const KvGiPolyline& shape, KvArray<KvRxObjectPtr>& pieces);

// The moved shape with chords in place of its arcs, off by at most a thousandth of their size.
KvDbPolylinePtr polylineLike(const KvDbEntity* source, const KvGiPolyline& shape, const PlaneMove& move);

// For a move that keeps shapes.
void moveVertex(KvGiPolyline::Vertex& vertex, double elevation, const PlaneMove& move);
