// KvClippingBoundaryBuilder: the outline of an entity as closed loops, in the form in which graphics views are clipped.
//
//   KvClippingBoundaryBuilder builder;
//   builder.setContext(&context);
//   if (builder.build(circleId)) view->setViewportClipRegion(builder.loopCount(), builder.counts().getPtr(), ...);
#pragma once

#include "DbObjectId.h"
#include "Gi/KvGiBaseVectorizer.h"
#include "Gi/KvGiGeometrySimplifier.h"
#include "KvArray.h"

class KvGsView;

class KvClippingBoundaryBuilder {
public:
  KvClippingBoundaryBuilder();
  void setContext(KvGiContext* context) { m_vectorizer.setContext(context); }
  // How exactly curves are followed: as specified, or to half a pixel of a view. Both can be null.
  void setDeviation(const KvGiDeviation* deviation) { m_loops.setDeviation(deviation); }
  void setView(const KvGsView* view);

  // Also draws entities that are hidden. Returns false if the entity is erased or has no outline. Throws
  // KvError_NotThatKindOfClass if the object is not an entity.
  bool build(const KvDbObjectId& clipEntity);
  int loopCount() const { return static_cast<int>(m_loops.counts.size()); }
  const KvArray<KvInt32>& counts() const { return m_loops.counts; }     // of the points of each loop
  const KvArray<KvGePoint3d>& points() const { return m_loops.points; } // of all loops

private:
  class Loops : public KvGiGeometrySimplifier { // joins lines that continue each other
  public:
    void plineProc(const KvGiPolyline& polyline, const KvGeMatrix3d& transform, KvUInt32 first, KvUInt32 end,
                   const KvGeVector3d& extrusion) override;
    void polylineProc(Points points, const KvGeVector3d& extrusion, KvInt32 marker) override;
    void meshProc(Points vertices, KvInt32 columns) override;
    void polylineOut(KvInt32 count, const KvGePoint3d* points) override;
    KvArray<KvInt32> counts;
    KvArray<KvGePoint3d> points;
  };
  class ViewDeviation : public KvGiDeviation {
  public:
    double deviation(KvGiDeviationType type, const KvGePoint3d& at) const override;
    const KvGsView* view = nullptr;
  };

  Loops m_loops;
  ViewDeviation m_viewDeviation;
  KvStaticRxObject<KvGiBaseVectorizer> m_vectorizer;
};
