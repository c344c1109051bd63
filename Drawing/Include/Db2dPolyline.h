// KvDb2dPolyline: the polyline of old drawings, whose vertices are entities of their own. It draws, transforms and
// explodes like a KvDbPolyline, which is preferred for new drawings. To measure a fitted polyline, explode it, since
// its vertices include the control points.
#pragma once

#include "DbObjectIterator.h"
#include "DbPlanarEntity.h"

// Base class of the vertices of polylines and meshes. A vertex belongs to its polyline, never directly to a block; the
// polyline draws and transforms it.
class KvDbVertex : public KvDbEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbVertex, KvDbEntityImpl);

  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;

protected:
  bool subWorldDraw(KvGiWorldDraw*) const override { return true; }
  KvResult subTransformBy(const KvGeMatrix3d&) override { return eNotImplemented; }
};

// Position, bulge and widths have the same meaning as in a vertex of a KvDbPolyline. The setters throw eInvalidInput
// for values that are not finite and for negative widths.
class KvDb2dVertex : public KvDbVertex {
public:
  KV_DB_DECLARE_OBJECT(KvDb2dVertex, KvDb2dVertexImpl);

  KvGePoint2d position() const;
  void setPosition(const KvGePoint2d& position);
  double bulge() const;
  void setBulge(double bulge);
  double startWidth() const;
  void setStartWidth(double width);
  double endWidth() const;
  void setEndWidth(double width);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;
};

class KvDb2dPolyline : public KvDbPlanarEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDb2dPolyline, KvDb2dPolylineImpl);

  // --- vertices; to remove one, erase it
  // Adds the vertex at the end and returns its id, or null while the polyline is not in a database. The vertex gets the
  // polyline's properties, and the default width for each width that has not been set. Throws eNullObject if `vertex`
  // is null, eWrongOwner if it belongs to another polyline, and eDifferentDatabase if it belongs to another database.
  KvDbObjectId appendVertex(KvDb2dVertex* vertex);
  KvDbObjectIteratorPtr vertexIterator() const;
  double defaultStartWidth() const;
  void setDefaultStartWidth(double width);
  double defaultEndWidth() const;
  void setDefaultEndWidth(double width);

  // --- the polyline as a whole
  bool isClosed() const;
  void setClosed(bool isClosed);
  double elevation() const;
  void setElevation(double elevation);
  // The type of curve that was fitted through the vertices by the program that created the polyline. Setting it does
  // not move any vertex. The control points of such a curve are also vertices, but are not drawn.
  enum CurveType : KvInt16 { kNoCurve = 0, kQuadraticSpline = 5, kCubicSpline = 6, kBezier = 8 };
  CurveType curveType() const;
  void setCurveType(CurveType type);

  // In files, the vertices and the sequence end follow the polyline.
  KvResult dxfIn(KvDbDxfFiler* filer) override;
  void dxfOut(KvDbDxfFiler* filer) const override;

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
  KvResult subExplode(KvArray<KvRxObjectPtr>& pieces) const override;
  void subClose() override;
};

using KvDb2dVertexPtr = KvSmartPtr<KvDb2dVertex>;
using KvDb2dPolylinePtr = KvSmartPtr<KvDb2dPolyline>;
