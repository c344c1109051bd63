#include "PolylineOutline.h"

#include "Db2dPolyline.h"
#include "DbPolyline.h"
#include "Gi/KvGiClipBoundary.h"
#include "GiContextForDbDatabase.h"
#include "Graphics/ClippingBoundaryBuilder.h"

KvResult kvdbOutlineOfPolyline(const KvDbObjectId& polyline, KvArray<KvGePoint2d>& outline,
                               const KvGeMatrix3d& fromWorld) {
  const KvDbObjectPtr object = polyline.openObject();
  if (KvDbPolyline::cast(object).isNull() && KvDb2dPolyline::cast(object).isNull()) return eWrongObjectType;
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(polyline.database(), false);
  KvClippingBoundaryBuilder builder;
  builder.setContext(&context);
  if (!builder.build(polyline) || builder.loopCount() != 1) return eInvalidInput;
  KvArray<KvGePoint2d> points;
  for (const KvGePoint3d& point : builder.points()) points.append((fromWorld * point).convert2d());
  if (points.first().isEqualTo(points.last())) points.removeLast();
  if (points.size() < 3 || !KvGiClipBoundary::isValidOutline({points.begin(), points.end()})) return eInvalidInput;
  outline = points;
  return eOk;
}
