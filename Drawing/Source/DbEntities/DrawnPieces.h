// Entities that are made from what is drawn.
#pragma once

#include "DbBlockReference.h"
#include "Ge/KvGeMatrix3d.h"
#include "Gi/KvGiGeometrySimplifier.h"

// Creates a point, a line or a polyline for each line and area that it receives. Lines that do not lie in a plane are
// divided into their segments.
class KvDrawnPieces : public KvGiGeometrySimplifier {
public:
  explicit KvDrawnPieces(KvArray<KvRxObjectPtr>& pieces) : m_pieces(pieces) {}
  void polylineOut(KvInt32 count, const KvGePoint3d* points) override;
  void polygonOut(KvInt32 count, const KvGePoint3d* points, const KvGeVector3d& normal) override;

protected:
  virtual void setProperties(KvDbEntity* piece) const = 0; // to those of drawContext()
  template<class Entity> KvSmartPtr<Entity> add();
  KvArray<KvRxObjectPtr>& m_pieces;

private:
  void addLine(const KvGePoint3d& start, const KvGePoint3d& end);
  void addPolyline(std::span<const KvGePoint3d> points, bool isClosed);
};

KvCmColor kvdbColorOf(KvUInt32 rgb); // by its index if it has one

// Appends points, lines, polylines, circles and arcs that look like the entity, except that areas are not filled.
// Returns false if it draws nothing.
bool kvdbAppendDrawnPiecesOf(const KvDbEntity* entity, KvArray<KvRxObjectPtr>& pieces);

// Appends the entity as far as the clip of the reference shows it: the entity itself, or lines if a part is hidden.
// `placed` is where the reference displays its block.
void kvdbAppendClipped(const KvDbEntityPtr& entity, const KvDbBlockReference* reference, const KvGeMatrix3d& placed,
                       KvArray<KvRxObjectPtr>& pieces);
