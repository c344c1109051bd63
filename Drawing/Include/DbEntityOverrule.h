// Overrules of entities: an application changes the behaviour of entities without deriving from their classes. The
// functions are those of KvDbEntity with the entity as first argument. By default they call the next applicable
// overrule, or the entity itself if there is none.
//
//   struct HideRed : KvDbVisibilityOverrule {
//     bool isApplicable(const KvRxObject* entity) const override {
//       return KvDbEntity::cast(entity)->colorIndex() == 1;
//     }
//     KvDb::Visibility visibility(const KvDbEntity*) override { return KvDb::kInvisible; }
//   };
//   static KvStaticRxObject<HideRed> hideRed;
//   KvRxOverrule::addOverrule(KvDbEntity::desc(), &hideRed, KvRx::kVisibilityOverrule);
//   KvRxOverrule::s_bIsOverruling = true;
#pragma once

#include "DbEntity.h"
#include "DbObjectOverrule.h"

// Visibility as it is queried and set. An override that does not call the base function ends the
// chain: neither later overrules nor the entity are asked.
class KvDbVisibilityOverrule : public KvRxOverrule {
public:
  KV_DECLARE_MEMBERS(KvDbVisibilityOverrule);
  // The entity is const but the function is not, so an override declared const has another
  // signature and does not replace this one; writing override makes the compiler report that.
  virtual KvDb::Visibility visibility(const KvDbEntity* entity);
  // Independent of visibility(). With only visibility() overridden, as in HideRed, a call for an
  // entity of color 1 still reaches the next overrule or the entity, yet visibility() goes on
  // returning kInvisible.
  virtual KvResult setVisibility(KvDbEntity* entity, KvDb::Visibility visibility, bool doSubents);
};

// Extents and intersections. An override can call the base function first and then adjust its
// result, for example enlarge the extents, provided that the call returned eOk.
class KvDbGeometryOverrule : public KvRxOverrule {
public:
  KV_DECLARE_MEMBERS(KvDbGeometryOverrule);
  virtual KvResult getGeomExtents(const KvDbEntity* entity, KvGeExtents3d& extents);
  virtual KvResult intersectWith(const KvDbEntity* entity, const KvDbEntity* other, KvDb::Intersect type,
                                 KvArray<KvGePoint3d>& points, int marker, int otherMarker);
  // A separate virtual function, not a variant that calls the one above. An overrule that changes
  // intersections has to override both, otherwise calls with a projection plane get the unchanged
  // result.
  virtual KvResult intersectWith(const KvDbEntity* entity, const KvDbEntity* other, KvDb::Intersect type,
                                 const KvGePlane& projection, KvArray<KvGePoint3d>& points, int marker,
                                 int otherMarker);
};

class KvDbTransformOverrule : public KvRxOverrule {
public:
  KV_DECLARE_MEMBERS(KvDbTransformOverrule);
  virtual KvResult transformBy(KvDbEntity* entity, const KvGeMatrix3d& matrix);
  // The entity is const here, unlike in transformBy, so the result goes into `copy`. Overriding
  // transformBy alone does not replace this function.
  virtual KvResult getTransformedCopy(const KvDbEntity* entity, const KvGeMatrix3d& matrix, KvDbEntityPtr& copy);
  // The smart pointers in `pieces` share ownership, so the pieces live at least as long as the
  // array refers to them.
  virtual KvResult explode(const KvDbEntity* entity, KvArray<KvRxObjectPtr>& pieces);
  virtual bool cloneMeForDragging(KvDbEntity* entity);
  virtual bool hideMeForDragging(const KvDbEntity* entity);
};

class KvDbOsnapOverrule : public KvRxOverrule {
public:
  KV_DECLARE_MEMBERS(KvDbOsnapOverrule);
  virtual KvResult getOsnapPoints(const KvDbEntity* entity, KvDb::OsnapMode mode, int marker, const KvGePoint3d& pick,
                                  const KvGePoint3d& last, const KvGeMatrix3d& worldToEye,
                                  KvArray<KvGePoint3d>& points);
  // Differs from the overload above only by the last argument. An override of one leaves the other
  // with its default, and it also hides the other name in the derived class unless a using
  // declaration brings it back.
  virtual KvResult getOsnapPoints(const KvDbEntity* entity, KvDb::OsnapMode mode, int marker, const KvGePoint3d& pick,
                                  const KvGePoint3d& last, const KvGeMatrix3d& worldToEye, KvArray<KvGePoint3d>& points,
                                  const KvGeMatrix3d& insertion);
  virtual bool isContentSnappable(const KvDbEntity* entity);
};

// Grips come in two forms that have to be overridden in matching pairs: plain points are moved by
// index, KvDbGripData objects by their appData.
class KvDbGripOverrule : public KvRxOverrule {
public:
  KV_DECLARE_MEMBERS(KvDbGripOverrule);
  virtual KvResult getGripPoints(const KvDbEntity* entity, KvArray<KvGePoint3d>& points);
  virtual KvResult getGripPoints(const KvDbEntity* entity, KvDbGripDataPtrArray& grips, double unitSize, int gripSize,
                                 const KvGeVector3d& viewDirection, int options);
  // The indexes refer to the points from getGripPoints. If the entity supplies 4 points and an
  // override appends one, the new point has index 4, which the entity does not know; the override
  // has to handle it and pass on only 0 to 3.
  virtual KvResult moveGripPointsAt(KvDbEntity* entity, const KvArray<int>& indexes, const KvGeVector3d& offset);
  // `gripData` holds the appData values of the grips to move. An override that adds its own grips
  // must be able to tell its values from those of the entity before it casts them.
  virtual KvResult moveGripPointsAt(KvDbEntity* entity, const KvArray<void*>& gripData, const KvGeVector3d& offset,
                                    int options);
  virtual KvResult getStretchPoints(const KvDbEntity* entity, KvArray<KvGePoint3d>& points);
  virtual KvResult moveStretchPointsAt(KvDbEntity* entity, const KvArray<int>& indexes, const KvGeVector3d& offset);
  virtual void gripStatus(KvDbEntity* entity, KvDb::GripStat status);
};

class KvDbSubentityOverrule : public KvRxOverrule {
public:
  KV_DECLARE_MEMBERS(KvDbSubentityOverrule);
  // `entityAndInserts` is a pointer and can be null, so an override has to check it before use.
  virtual KvResult getSubentPathsAtGsMarker(const KvDbEntity* entity, KvDb::SubentType type, int marker,
                                            const KvGePoint3d& pick, const KvGeMatrix3d& view,
                                            KvDbFullSubentPathArray& paths, const KvDbObjectIdArray* entityAndInserts);
  virtual KvResult getGsMarkersAtSubentPath(const KvDbEntity* entity, const KvDbFullSubentPath& path,
                                            KvArray<int>& markers);
  virtual KvDbEntityPtr subentPtr(const KvDbEntity* entity, const KvDbFullSubentPath& path);
  virtual KvResult getSubentClassId(KvDbEntity* entity, const KvDbFullSubentPath& path, void* classId);
  virtual KvResult getSubentPathGeomExtents(KvDbEntity* entity, const KvDbFullSubentPath& path, KvGeExtents3d& extents);
  virtual KvResult addSubentPaths(KvDbEntity* entity, const KvDbFullSubentPathArray& paths);
  virtual KvResult deleteSubentPaths(KvDbEntity* entity, const KvDbFullSubentPathArray& paths);
  virtual KvResult transformSubentPathsBy(KvDbEntity* entity, const KvDbFullSubentPathArray& paths,
                                          const KvGeMatrix3d& matrix);
  // `options` is KvUInt32 here but int in KvDbGripOverrule::getGripPoints; an override copied from
  // there with int would not match.
  virtual KvResult getGripPointsAtSubentPath(const KvDbEntity* entity, const KvDbFullSubentPath& path,
                                             KvDbGripDataPtrArray& grips, double unitSize, int gripSize,
                                             const KvGeVector3d& viewDirection, KvUInt32 options);
  virtual KvResult moveGripPointsAtSubentPaths(KvDbEntity* entity, const KvDbFullSubentPathArray& paths,
                                               const KvArray<void*>& gripData, const KvGeVector3d& offset,
                                               KvUInt32 options);
  virtual void subentGripStatus(KvDbEntity* entity, KvDb::GripStat status, const KvDbFullSubentPath& path);
  virtual KvResult getCompoundObjectTransform(const KvDbEntity* entity, KvGeMatrix3d& matrix);
};

class KvDbHighlightOverrule : public KvRxOverrule {
public:
  KV_DECLARE_MEMBERS(KvDbHighlightOverrule);
  // By default this calls the entity as well, even if there is another applicable overrule.
  virtual void highlight(const KvDbEntity* entity, bool on, const KvDbFullSubentPath* part, bool highlightAll);
};
