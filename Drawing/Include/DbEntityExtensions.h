// Protocol extensions of entities. An application or module attaches them to an entity class (KvRxClass::addX) to add
// grips, intersections or graphics. Functions that also exist in KvDbEntity take the entity first, then the same
// arguments.
//
//   kvdbEntitiesModule();   // KvDbLine::desc() is null until this module is loaded
//   KvDbLine::desc()->addX(KvDbGripPointsPE::desc(), &grips);
#pragma once

#include "DbEntity.h"

class KvGiSubEntityTraits;

// A grip point as shown by an editor.
class KvDbGripData {
public:
  virtual ~KvDbGripData() = default;
  KvGePoint3d gripPoint;
  void* appData = nullptr; // identifies the grip in moveGripPointsAt
};

// Functions that are not overridden return eNotApplicable.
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

// For exporters to PDF files. The database only registers the class.
class KvPdfKeyPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvPdfKeyPE);
};

// For an application's grips with several modes. The database only registers the class.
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

// Draws entities with the graphics stored for them in a file. A module that can read stored graphics gives this class a
// constructor (KvRxClass::setConstructor); addX_to has no effect before that.
class KvDbEntityWithGrDataPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbEntityWithGrDataPE);
  virtual bool worldDraw(const KvDbEntity* entity, KvGiWorldDraw* draw) const = 0;
  static void addX_to(KvRxClass* entityClass);
  static void delX_from(KvRxClass* entityClass);
};

// For line styles of drawings imported from DGN, which entities can modify through their extended data.
class KvDbDgnLSModifiersPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbDgnLSModifiersPE);
  // Returns false if the entity has no modifiers; it is then not called again until the entity changes.
  virtual bool setModifiers(const KvDbEntity* entity, KvGiSubEntityTraits* traits) const = 0;
};

// For classes whose objects can be annotative, that is, can follow the annotation scale.
class KvDbAnnotativeObjectPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbAnnotativeObjectPE);
  virtual bool annotativeState(const KvDbObject* object) const = 0;
  virtual KvResult setAnnotativeState(KvDbObject* object, bool isAnnotative) = 0;
  virtual bool forceAnnoAllVisible(const KvDbObject*) const { return false; }
  virtual KvResult setForceAnnoAllVisible(KvDbObject*, bool) { return eNotApplicable; }
  virtual KvResult resetScaleDependentProperties(KvDbObject*) { return eNotApplicable; }
  // Prepares the object for saving in that format and version. Returns true if no further preparation is needed.
  virtual bool decompose(KvDbObject*, KvDb::SaveType, KvDb::DwgVersion) { return false; }
};

// For classes whose objects stay upright in every view.
class KvDbPaperOrientationPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbPaperOrientationPE);
  virtual KvResult applyPaperOrientationTransform(KvDbObject*, KvDbObject* /*viewport*/) { return eNotApplicable; }
};

// For applications whose entities may be transformed while they are proxies. Such an application registers a class
// "AcDbProxyEntityData" that also derives from this one. If an entity has such an object under "ACAD_PROXY_DATA" in its
// extension dictionary, its transformation is applied when the entity has been read, and the object is erased.
class KvDbProxyEntityTransform {
public:
  virtual KvGeMatrix3d transform() const = 0;

protected:
  ~KvDbProxyEntityTransform() = default;
};
