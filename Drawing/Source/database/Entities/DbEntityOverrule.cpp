// Public entity operations, which call the applicable overrules or else the corresponding sub... function.
#include "DbEntityOverrule.h"

#include "Module/ClassTable.h"
#include "DbSubentId.h"

// Generates the public entity operations and the matching default functions of the overrules. A
// public function looks for the first overrule of its kind that applies to the entity and leaves
// the whole operation to it; without one it calls the sub... function. The default function of an
// overrule made by KV_OPERATION passes the call to the next applicable overrule, and the last one
// calls the sub... function. An overrule that replaces an operation therefore continues the chain
// by calling its base class and ends it by not doing so. Copying with a transformation and
// highlighting are partly or wholly written out by hand.
KV_DEFINE_ABSTRACT_CLASS(KvDbGeometryOverrule, KvRxOverrule);
KV_DEFINE_ABSTRACT_CLASS(KvDbGripOverrule, KvRxOverrule);
KV_DEFINE_ABSTRACT_CLASS(KvDbHighlightOverrule, KvRxOverrule);
KV_DEFINE_ABSTRACT_CLASS(KvDbOsnapOverrule, KvRxOverrule);
KV_DEFINE_ABSTRACT_CLASS(KvDbSubentityOverrule, KvRxOverrule);
KV_DEFINE_ABSTRACT_CLASS(KvDbTransformOverrule, KvRxOverrule);
KV_DEFINE_ABSTRACT_CLASS(KvDbVisibilityOverrule, KvRxOverrule);

// Turns a parenthesized list into the arguments that follow a first one. Written as `this
// KV_AFTER_FIRST arguments`, the list (a, b) gives `this, a, b`, while the empty list () gives
// just `this`. Without __VA_OPT__ the empty list would leave a comma behind, which does not
// compile.
#define KV_AFTER_FIRST(...) __VA_OPT__(, ) __VA_ARGS__

// Kind is pasted into the class name and the enumerator, so Grip stands for KvDbGripOverrule and
// KvRx::kGripOverrule. Const is either const or empty. The parameters and arguments come with
// their parentheses, and `sub arguments` becomes a call: subVisibility with () gives
// subVisibility(). The same text also serves functions without a result, since C++ allows
// returning a void expression from them. The letters in both lists must agree in order, because
// the arguments are passed on by position.
#define KV_ASKS_OVERRULES(Kind, Result, name, sub, Const, parameters, arguments)                                       \
  Result KvDbEntity::name parameters Const {                                                                           \
    if (const auto first = KvRxOverrule::first<KvDb##Kind##Overrule>(this, KvRx::k##Kind##Overrule))                   \
      return first->name(this KV_AFTER_FIRST arguments);                                                               \
    return sub arguments;                                                                                              \
  }

// Defines the public function, and the default implementation in the overrule.
#define KV_OPERATION(Kind, Result, name, sub, Const, parameters, arguments)                                            \
  KV_ASKS_OVERRULES(Kind, Result, name, sub, Const, parameters, arguments)                                             \
  Result KvDb##Kind##Overrule::name(Const KvDbEntity* entity KV_AFTER_FIRST parameters) {                              \
    if (const auto after = next(this, entity, KvRx::k##Kind##Overrule))                                                \
      return after->name(entity KV_AFTER_FIRST arguments);                                                             \
    return entity->sub arguments;                                                                                      \
  }

using Points = KvArray<KvGePoint3d>;
using Point = const KvGePoint3d&;
using Vector = const KvGeVector3d&;
using Matrix = const KvGeMatrix3d&;
using Path = const KvDbFullSubentPath&;
using Paths = const KvDbFullSubentPathArray&;

// clang-format off
KV_OPERATION(Properties, void, list, subList, const, (), ())

KV_OPERATION(Visibility, KvDb::Visibility, visibility, subVisibility, const, (), ())
KV_OPERATION(Visibility, KvResult, setVisibility, subSetVisibility, , (KvDb::Visibility a, bool b), (a, b))

KV_OPERATION(Geometry, KvResult, getGeomExtents, subGetGeomExtents, const, (KvGeExtents3d& a), (a))
KV_OPERATION(Geometry, KvResult, intersectWith, subIntersectWith, const,
             (const KvDbEntity* a, KvDb::Intersect b, Points& c, int d, int e), (a, b, c, d, e))
KV_OPERATION(Geometry, KvResult, intersectWith, subIntersectWith, const,
             (const KvDbEntity* a, KvDb::Intersect b, const KvGePlane& c, Points& d, int e, int f), (a, b, c, d, e, f))

KV_OPERATION(Transform, KvResult, transformBy, subTransformBy, , (Matrix a), (a))
KvResult KvDbEntity::getTransformedCopy(Matrix matrix, KvDbEntityPtr& copy) const {
  KvDbEntityPtr made; // classes and overrules may leave anything there if they fail
  // Written out instead of using KV_OPERATION, because the result is checked after the overrules
  // or the class have finished.
  const auto first = KvRxOverrule::first<KvDbTransformOverrule>(this, KvRx::kTransformOverrule);
  KvResult result = first ? first->getTransformedCopy(this, matrix, made) : subGetTransformedCopy(matrix, made);
  // eOk promises a copy. An implementation that reports success but leaves the pointer null is
  // turned into a failure, so callers can use the copy after checking only the result.
  if (result == eOk && made.isNull()) result = eNotApplicable;
  // The caller's pointer is written just once, at the end. After any failure it is null, even if
  // it held an entity before the call or the implementation left a half-finished one in `made`.
  copy = result == eOk ? made : KvDbEntityPtr();
  return result;
}
// Passes the result on unchecked. However long the chain is, its outcome returns to
// KvDbEntity::getTransformedCopy(), which does the checks once. Code that calls an overrule
// directly does not get them.
KvResult KvDbTransformOverrule::getTransformedCopy(const KvDbEntity* entity, Matrix matrix, KvDbEntityPtr& copy) {
  const auto after = next(this, entity, KvRx::kTransformOverrule);
  return after ? after->getTransformedCopy(entity, matrix, copy) : entity->subGetTransformedCopy(matrix, copy);
}
// Here the caller's array itself goes down the chain. Unlike the copy above, pieces added before a
// failure stay in it.
KV_OPERATION(Transform, KvResult, explode, subExplode, const, (KvArray<KvRxObjectPtr>& a), (a))
KV_OPERATION(Transform, bool, cloneMeForDragging, subCloneMeForDragging, , (), ())
KV_OPERATION(Transform, bool, hideMeForDragging, subHideMeForDragging, const, (), ())

KV_OPERATION(Osnap, KvResult, getOsnapPoints, subGetOsnapPoints, const,
             (KvDb::OsnapMode a, int b, Point c, Point d, Matrix e, Points& f), (a, b, c, d, e, f))
KV_OPERATION(Osnap, KvResult, getOsnapPoints, subGetOsnapPoints, const,
             (KvDb::OsnapMode a, int b, Point c, Point d, Matrix e, Points& f, Matrix g), (a, b, c, d, e, f, g))
KV_OPERATION(Osnap, bool, isContentSnappable, subIsContentSnappable, const, (), ())

KV_OPERATION(Grip, KvResult, getGripPoints, subGetGripPoints, const, (Points& a), (a))
KV_OPERATION(Grip, KvResult, getGripPoints, subGetGripPoints, const,
             (KvDbGripDataPtrArray& a, double b, int c, Vector d, int e), (a, b, c, d, e))
KV_OPERATION(Grip, KvResult, moveGripPointsAt, subMoveGripPointsAt, , (const KvArray<int>& a, Vector b), (a, b))
KV_OPERATION(Grip, KvResult, moveGripPointsAt, subMoveGripPointsAt, , (const KvArray<void*>& a, Vector b, int c), (a, b, c))
KV_OPERATION(Grip, KvResult, getStretchPoints, subGetStretchPoints, const, (Points& a), (a))
KV_OPERATION(Grip, KvResult, moveStretchPointsAt, subMoveStretchPointsAt, , (const KvArray<int>& a, Vector b), (a, b))
KV_OPERATION(Grip, void, gripStatus, subGripStatus, , (KvDb::GripStat a), (a))

KV_OPERATION(Subentity, KvResult, getSubentPathsAtGsMarker, subGetSubentPathsAtGsMarker, const,
             (KvDb::SubentType a, int b, Point c, Matrix d, KvDbFullSubentPathArray& e, const KvDbObjectIdArray* f),
             (a, b, c, d, e, f))
KV_OPERATION(Subentity, KvResult, getGsMarkersAtSubentPath, subGetGsMarkersAtSubentPath, const, (Path a, KvArray<int>& b), (a, b))
KV_OPERATION(Subentity, KvDbEntityPtr, subentPtr, subSubentPtr, const, (Path a), (a))
KV_OPERATION(Subentity, KvResult, getSubentClassId, subGetSubentClassId, , (Path a, void* b), (a, b))
KV_OPERATION(Subentity, KvResult, getSubentPathGeomExtents, subGetSubentPathGeomExtents, , (Path a, KvGeExtents3d& b), (a, b))
KV_OPERATION(Subentity, KvResult, addSubentPaths, subAddSubentPaths, , (Paths a), (a))
KV_OPERATION(Subentity, KvResult, deleteSubentPaths, subDeleteSubentPaths, , (Paths a), (a))
KV_OPERATION(Subentity, KvResult, transformSubentPathsBy, subTransformSubentPathsBy, , (Paths a, Matrix b), (a, b))
KV_OPERATION(Subentity, KvResult, getGripPointsAtSubentPath, subGetGripPointsAtSubentPath, const,
             (Path a, KvDbGripDataPtrArray& b, double c, int d, Vector e, KvUInt32 f), (a, b, c, d, e, f))
KV_OPERATION(Subentity, KvResult, moveGripPointsAtSubentPaths, subMoveGripPointsAtSubentPaths, ,
             (Paths a, const KvArray<void*>& b, Vector c, KvUInt32 d), (a, b, c, d))
KV_OPERATION(Subentity, void, subentGripStatus, subSubentGripStatus, , (KvDb::GripStat a, Path b), (a, b))
KV_OPERATION(Subentity, KvResult, getCompoundObjectTransform, subGetCompoundObjectTransform, const, (KvGeMatrix3d& a), (a))

KV_ASKS_OVERRULES(Highlight, void, highlight, subHighlight, const, (bool a, const KvDbFullSubentPath* b, bool c), (a, b, c))
// clang-format on

void KvDbHighlightOverrule::highlight(const KvDbEntity* entity, bool on, const KvDbFullSubentPath* part,
                                      bool highlightAll) {
  if (const auto after = next(this, entity, KvRx::kHighlightOverrule)) after->highlight(entity, on, part, highlightAll);
  entity->subHighlight(on, part, highlightAll);
}
