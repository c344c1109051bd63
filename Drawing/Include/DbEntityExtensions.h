// Protocol extensions of entities: what a host or another module attaches to an entity class (KvRxClass::addX) to give
// it grips, intersections or graphics. Operations that KvDbEntity has too take the entity and then the same arguments.
#pragma once

#include "DbEntity.h"

class KvGiSubEntityTraits;

// A grip as an editor shows it.
class KvDbGripData {
public:
  virtual ~KvDbGripData() = default;
  KvGePoint3d gripPoint;
  void* appData = nullptr; // by which moveGripPointsAt is told of it
};

// What is not overridden answers eNotApplicable.
class KvDbGripPointsPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbGripPointsPE);
  virtual KvResult getOsnapPoints(const KvDbEntity*, KvDb::OsnapMode, int, const KvGePoint3d&, const KvGePoint3d&,
                                  const KvGeMatrix3d&, KvArray<KvGePoint3d>&) const {
    return eNotApplicable;
  }
  virtual KvResult getOsnapPoints(const KvDbEntity* entity, KvDb::OsnapMode mode, int marker, const KvGePoint3d& pick,
                                  const KvGePoint3d& last, const KvGeMatrix3d& worldToEye, KvArray<KvGePoint3d>& points,
                                  const KvGeMatrix3d& /*insertion*/) const {
    return entity->getOsnapPoints(mode, marker, pick, last, worldToEye, points);
  }
  virtual KvResult getGripPoints(const KvDbEntity*, KvArray<KvGePoint3d>&) const { return eNotApplicable; }
  virtual KvResult getGripPoints(const KvDbEntity*, KvDbGripDataPtrArray&, double, int, const KvGeVector3d&,
                                 int) const {
    return eNotApplicable;
  }
  virtual KvResult moveGripPointsAt(KvDbEntity*, const KvArray<int>&, const KvGeVector3d&) { return eNotApplicable; }
  virtual KvResult moveGripPointsAt(KvDbEntity*, const KvArray<void*>&, const KvGeVector3d&, int) {
    return eNotApplicable;
  }
  virtual KvResult getStretchPoints(const KvDbEntity*, KvArray<KvGePoint3d>&) const { return eNotApplicable; }
  virtual KvResult moveStretchPointsAt(KvDbEntity*, const KvArray<int>&, const KvGeVector3d&) { return eNotApplicable; }
  virtual KvResult getGripPointsAtSubentPath(const KvDbEntity*, const KvDbFullSubentPath&, KvDbGripDataPtrArray&,
                                             double, int, const KvGeVector3d&, KvUInt32) const {
    return eNotApplicable;
  }
  virtual KvResult moveGripPointsAtSubentPaths(KvDbEntity*, const KvDbFullSubentPathArray&, const KvArray<void*>&,
                                               const KvGeVector3d&, KvUInt32) {
    return eNotApplicable;
  }
};

// For a host's grips with several modes. The database only knows its name.
class KvDbMultiModesGripPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbMultiModesGripPE);
};

class KvDbEntityIntersectionPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbEntityIntersectionPE);
  virtual KvResult intersectWith(const KvDbEntity*, const KvDbEntity* other, KvDb::Intersect, KvArray<KvGePoint3d>&,
                                 int marker, int otherMarker) const = 0;
  virtual KvResult intersectWith(const KvDbEntity*, const KvDbEntity* other, KvDb::Intersect, const KvGePlane&,
                                 KvArray<KvGePoint3d>&, int marker, int otherMarker) const = 0;
  virtual KvResult boundingBoxIntersectWith(const KvDbEntity*, const KvDbEntity* other, KvDb::Intersect,
                                            KvArray<KvGePoint3d>&, int marker, int otherMarker) const = 0;
  virtual KvResult boundingBoxIntersectWith(const KvDbEntity*, const KvDbEntity* other, KvDb::Intersect,
                                            const KvGePlane&, KvArray<KvGePoint3d>&, int marker,
                                            int otherMarker) const = 0;
};

// Draws entities from the graphics that a file held for them. The module that can read those gives this class a
// constructor (KvRxClass::setConstructor); until then addX_to attaches nothing.
class KvDbEntityWithGrDataPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbEntityWithGrDataPE);
  virtual bool worldDraw(const KvDbEntity* entity, KvGiWorldDraw* draw) const = 0;
  static void addX_to(KvRxClass* entityClass);
  static void delX_from(KvRxClass* entityClass);
};

// For line styles of imported drawings, which entities modify by their extended data.
class KvDbDgnLSModifiersPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbDgnLSModifiersPE);
  // False: the entity has none, and is not asked about again until it changes.
  virtual bool setModifiers(const KvDbEntity* entity, KvGiSubEntityTraits* traits) const = 0;
};

// For classes whose objects can follow annotation scales.
class KvDbAnnotativeObjectPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbAnnotativeObjectPE);
  virtual bool annotativeState(const KvDbObject* object) const = 0;
  virtual KvResult setAnnotativeState(KvDbObject* object, bool isAnnotative) = 0;
  virtual bool forceAnnoAllVisible(const KvDbObject*) const { return false; }
  virtual KvResult setForceAnnoAllVisible(KvDbObject*, bool) { return eNotApplicable; }
  virtual KvResult resetScaleDependentProperties(KvDbObject*) { return eNotApplicable; }
  // True: it has done all that the object needs before it is saved in that form.
  virtual bool decompose(KvDbObject*, KvDb::SaveType, KvDb::DwgVersion) { return false; }
};

// An application whose entities were moved while they were proxies registers a class "AcDbProxyEntityData" that
// derives from this as well. One under "ACAD_PROXY_DATA" in an entity's extension dictionary is applied after reading.
class KvDbProxyEntityTransform {
public:
  virtual KvGeMatrix3d transform() const = 0;

protected:
  ~KvDbProxyEntityTransform() = default;
};
