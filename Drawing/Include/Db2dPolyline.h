// KvDb2dPolyline: the polyline of old drawings, whose vertices are entities of their own. It looks, moves and explodes
// as a KvDbPolyline does, which is the one to use for new work.
#pragma once

#include "DbObjectIterator.h"
#include "DbPlanarEntity.h"

// Base of all that polylines and meshes own; never in a block. Its owner draws it and moves it.
class KvDbVertex : public KvDbEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbVertex, KvDbEntityImpl);

  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;

protected:
  bool subWorldDraw(KvGiWorldDraw*) const override { return true; }
  KvResult subTransformBy(const KvGeMatrix3d&) override { return eNotImplemented; }
};

// Position, bulge and widths are those of a vertex of a KvDbPolyline.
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

  // --- vertices; erase one to remove it
  // It gets the polyline's properties, and the default for each width that it was not given. Answers and throws as
  // KvDbBlockTableRecord::appendKvDbEntity does.
  KvDbObjectId appendVertex(KvDb2dVertex* vertex);
  KvDbObjectIteratorPtr vertexIterator() const;
  double defaultStartWidth() const;
  void setDefaultStartWidth(double width);
  double defaultEndWidth() const;
  void setDefaultEndWidth(double width);

  // --- the whole
  bool isClosed() const;
  void setClosed(bool isClosed);
  double elevation() const;
  void setElevation(double elevation);
  // The curve that another program has fitted the vertices to; setting it moves none. The control points of such a
  // curve are vertices too, and are not drawn.
  enum CurveType : KvInt16 { kNoCurve = 0, kQuadraticSpline = 5, kCubicSpline = 6, kBezier = 8 };
  CurveType curveType() const;
  void setCurveType(CurveType type);

  // In a file with its vertices and the sequence end behind it.
  KvResult dxfIn(KvDbDxfFiler* filer) override;
  void dxfOut(KvDbDxfFiler* filer) const override;

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
  KvResult subExplode(KvArray<KvRxObjectPtr>& pieces) const override;
  void subClose() override;
};

using KvDb2dVertexPtr = KvSmartPtr<KvDb2dVertex>;
using KvDb2dPolylinePtr = KvSmartPtr<KvDb2dPolyline>;
