// KvDbEntity: base of all that is drawn. It has the properties that every entity shares: layer, colour, linetype,
// lineweight, transparency, plot style, material and visibility. What nobody has set, the drawing decides:
//
//   KvSmartPtr<Bolt> bolt = Bolt::createObject();
//   bolt->setColorIndex(1);               // red, whatever the drawing says
//   bolt->setDatabaseDefaults(drawing);   // current layer, linetype, lineweight ...
//
// A class of your own draws itself in subWorldDraw, moves in subTransformBy and files its fields; extents, copies and
// undo follow from these. Override the protected sub forms, not the public operations: those ask the overrules first
// (DbEntityOverrule.h).
#pragma once

#include "CmColor.h"
#include "DbObject.h"
#include "Ge/KvGePoint3d.h"

class KvDbBlockTableRecord;
class KvDbEntity;
class KvDbFullSubentPath;
class KvDbGripData;
class KvGePlane;
class KvGiMapper;

using KvDbEntityPtr = KvSmartPtr<KvDbEntity>;
using KvDbGripDataPtrArray = KvArray<KvSharedPtr<KvDbGripData>>;
using KvDbFullSubentPathArray = KvArray<KvDbFullSubentPath>;

namespace KvDb {
enum SubentType : int;
enum Visibility : int { kVisible = 0, kInvisible = 1 };
enum Planarity : int { kNonPlanar = 0, kPlanar = 1, kLinear = 2 };
enum CollisionType : int { kCollisionNone = 0, kCollisionSolid = 1 };
enum Intersect : int { kExtendNone = 0, kExtendThis = 1, kExtendOther = 2, kExtendBoth = 3 };
// These pass from the host's editor to entities, overrules and extensions; the database does not look at them.
enum OsnapMode : int {};
enum GripStat : int {};
enum DragStat : int {};
} // namespace KvDb

class KvDbEntity : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbEntity, KvDbEntityImpl);

  // --- all properties at once. Here and in each setter, doSubents asks the same of the entities that this one owns,
  // such as the attributes of a block reference.
  // Takes the drawing's current settings for what nobody has set, and becomes visible. Null: the entity's own drawing.
  // Throws eNoDatabase when there is none, eDifferentDatabase when the entity has another.
  void setDatabaseDefaults(KvDbDatabase* database = nullptr, bool doSubents = false);
  // All but visual styles and the material mapper. Throws eDifferentDatabase for an entity of another drawing.
  void setPropertiesFrom(const KvDbEntity* source, bool doSubents = true);

  // --- layer: "0" while none is set. An entity without a drawing gets that of the layer, linetype or material.
  KvDbObjectId layerId() const;
  KvString layer() const;
  // eHiddenLayer when the old or the new one is hidden; by name also eNoDatabase and eKeyNotFound
  virtual KvResult setLayer(KvDbObjectId id, bool doSubents = true, bool allowHiddenLayer = false);
  virtual KvResult setLayer(const KvString& name, bool doSubents = true, bool allowHiddenLayer = false);
  KvDbObjectId blockId() const; // the block that it lies in, also through other entities; null when there is none

  // --- colour. One out of a book keeps its names in a KvDbColor of the drawing, which all its entities share.
  KvCmColor color() const;
  virtual KvCmEntityColor entityColor() const;
  KvUInt16 colorIndex() const; // of a true colour, the nearest
  KvDbObjectId colorId() const;
  virtual KvResult setColor(const KvCmColor& color, bool doSubents = true);
  virtual KvResult setColorIndex(KvUInt16 index, bool doSubents = true);
  virtual KvResult setColorId(KvDbObjectId id, bool doSubents = true); // throws unless null or a KvDbColor
  KvCmTransparency transparency() const;
  virtual KvResult setTransparency(const KvCmTransparency& transparency, bool doSubents = true);

  // --- lines: by layer while nothing is set
  KvDbObjectId linetypeId() const;
  KvString linetype() const;
  virtual KvResult setLinetype(KvDbObjectId id, bool doSubents = true);
  virtual KvResult setLinetype(const KvString& name, bool doSubents = true); // throws eNoDatabase, eInvalidName
  double linetypeScale() const;
  virtual KvResult setLinetypeScale(double scale, bool doSubents = true);
  KvDb::LineWeight lineWeight() const;
  virtual KvResult setLineWeight(KvDb::LineWeight weight, bool doSubents = true); // not in the list: by layer

  // --- plot style. Where plot styles depend on colours, the name tells the colour and setting is eColorDependentMode.
  KvString plotStyleName() const;
  KvDb::PlotStyleNameType getPlotStyleNameId(KvDbObjectId& id) const; // null unless the type is kPlotStyleById
  // "ByLayer", "ByBlock", or a name that the drawing then has. Throws eNoDatabase.
  virtual KvResult setPlotStyleName(const KvString& name, bool doSubents = true);
  virtual KvResult setPlotStyleName(KvDb::PlotStyleNameType type, KvDbObjectId id = {}, bool doSubents = true);

  // --- rendering
  KvString material() const;
  KvDbObjectId materialId() const;                                           // "ByLayer" while none is set
  virtual KvResult setMaterial(const KvString& name, bool doSubents = true); // throws eNoDatabase, eInvalidName
  virtual KvResult setMaterial(KvDbObjectId id, bool doSubents = true);
  // How the material's texture lies on the entity; null: there is none. Good until the entity changes.
  virtual const KvGiMapper* materialMapper() const;
  virtual void setMaterialMapper(const KvGiMapper* mapper, bool doSubents = true);
  enum VisualStyleType : int { kFullVisualStyle = 0, kFaceVisualStyle = 1, kEdgeVisualStyle = 2 };
  KvDbObjectId visualStyleId(VisualStyleType type = kFullVisualStyle) const; // another type: KvError_InvalidIndex
  // another type: eInvalidIndex
  virtual KvResult setVisualStyle(KvDbObjectId id, VisualStyleType type = kFullVisualStyle, bool doSubents = true);
  virtual bool castShadows() const;
  virtual void setCastShadows(bool cast);
  virtual bool receiveShadows() const;
  virtual void setReceiveShadows(bool receive);

  // --- visibility. The temporary one is undone as the other is, but no file holds it.
  KvDb::Visibility visibility() const; // invisible when either is
  virtual KvResult setVisibility(KvDb::Visibility visibility, bool doSubents = true);
  KvDb::Visibility tempVisibility() const;
  void setTempVisibility(KvDb::Visibility visibility);

  // --- shape
  KvResult getGeomExtents(KvGeExtents3d& extents) const override; // of what it draws; eNoExtents when that is nothing
  virtual bool isPlanar() const { return false; }
  virtual KvResult getPlane(KvGePlane&, KvDb::Planarity&) const { return eNotImplemented; }
  virtual KvGeMatrix3d getEcs() const; // from its own coordinates to the world's
  virtual KvDb::CollisionType collisionType() const { return KvDb::kCollisionSolid; }
  // These four are answered by the class's KvDbEntityIntersectionPE; eNotApplicable without one.
  virtual KvResult intersectWith(const KvDbEntity* other, KvDb::Intersect type, KvArray<KvGePoint3d>& points,
                                 int marker = 0, int otherMarker = 0) const;
  virtual KvResult intersectWith(const KvDbEntity* other, KvDb::Intersect type, const KvGePlane& projection,
                                 KvArray<KvGePoint3d>& points, int marker = 0, int otherMarker = 0) const;
  KvResult boundingBoxIntersectWith(const KvDbEntity* other, KvDb::Intersect type, KvArray<KvGePoint3d>& points,
                                    int marker = 0, int otherMarker = 0) const;
  KvResult boundingBoxIntersectWith(const KvDbEntity* other, KvDb::Intersect type, const KvGePlane& projection,
                                    KvArray<KvGePoint3d>& points, int marker = 0, int otherMarker = 0) const;

  // --- moving and taking apart. A class that cannot answers eNotImplemented, or eNotUniform for a matrix that
  // distorts.
  virtual KvResult transformBy(const KvGeMatrix3d& matrix);
  virtual KvResult getTransformedCopy(const KvGeMatrix3d& matrix, KvDbEntityPtr& copy) const; // null on failure
  virtual KvResult explode(KvArray<KvRxObjectPtr>& pieces) const;                             // appends to them
  virtual KvResult explodeGeometry(KvArray<KvRxObjectPtr>& pieces) const; // eNotApplicable without the entity module
  // The same into a block, and their ids to `ids`; the first gives each piece this entity's extended data. When the
  // block refuses a piece, that is thrown and it has none of them.
  virtual KvResult explodeToBlock(KvDbBlockTableRecord* block, KvDbObjectIdArray* ids = nullptr);
  virtual KvResult explodeGeometryToBlock(KvDbBlockTableRecord* block, KvDbObjectIdArray* ids = nullptr);

  // --- editing by hand. Snap, grip and stretch points come from the class's KvDbGripPointsPE. Without one all answer
  // eNotApplicable, but moving grips by their indexes moves the whole entity; no index at all is eInvalidInput.
  virtual KvResult getOsnapPoints(KvDb::OsnapMode mode, int marker, const KvGePoint3d& pick, const KvGePoint3d& last,
                                  const KvGeMatrix3d& worldToEye, KvArray<KvGePoint3d>& points) const;
  virtual KvResult getOsnapPoints(KvDb::OsnapMode mode, int marker, const KvGePoint3d& pick, const KvGePoint3d& last,
                                  const KvGeMatrix3d& worldToEye, KvArray<KvGePoint3d>& points,
                                  const KvGeMatrix3d& insertion) const;
  virtual bool isContentSnappable() const;
  virtual KvResult getGripPoints(KvArray<KvGePoint3d>& points) const;
  virtual KvResult getGripPoints(KvDbGripDataPtrArray& grips, double unitSize, int gripSize,
                                 const KvGeVector3d& viewDirection, int options) const;
  virtual KvResult moveGripPointsAt(const KvArray<int>& indexes, const KvGeVector3d& offset);
  virtual KvResult moveGripPointsAt(const KvArray<void*>& gripData, const KvGeVector3d& offset, int options);
  virtual KvResult getStretchPoints(KvArray<KvGePoint3d>& points) const;
  virtual KvResult moveStretchPointsAt(const KvArray<int>& indexes, const KvGeVector3d& offset);
  virtual void gripStatus(KvDb::GripStat status);
  virtual void dragStatus(KvDb::DragStat) {}
  virtual bool cloneMeForDragging();
  virtual bool hideMeForDragging() const;
  virtual void list() const; // tells the user about itself; nothing here

  // --- its parts, such as edges and faces. An entity without any answers eNotImplemented; grips as above.
  virtual KvResult getSubentPathsAtGsMarker(KvDb::SubentType type, int marker, const KvGePoint3d& pick,
                                            const KvGeMatrix3d& view, KvDbFullSubentPathArray& paths,
                                            const KvDbObjectIdArray* entityAndInserts = nullptr) const;
  virtual KvResult getGsMarkersAtSubentPath(const KvDbFullSubentPath& path, KvArray<int>& markers) const;
  virtual KvDbEntityPtr subentPtr(const KvDbFullSubentPath& path) const;
  virtual KvResult getSubentClassId(const KvDbFullSubentPath& path, void* classId);
  virtual KvResult getSubentPathGeomExtents(const KvDbFullSubentPath& path, KvGeExtents3d& extents);
  virtual KvResult addSubentPaths(const KvDbFullSubentPathArray& paths);
  virtual KvResult deleteSubentPaths(const KvDbFullSubentPathArray& paths);
  virtual KvResult transformSubentPathsBy(const KvDbFullSubentPathArray& paths, const KvGeMatrix3d& matrix);
  virtual KvResult getGripPointsAtSubentPath(const KvDbFullSubentPath& path, KvDbGripDataPtrArray& grips,
                                             double unitSize, int gripSize, const KvGeVector3d& viewDirection,
                                             KvUInt32 options) const;
  virtual KvResult moveGripPointsAtSubentPaths(const KvDbFullSubentPathArray& paths, const KvArray<void*>& gripData,
                                               const KvGeVector3d& offset, KvUInt32 options);
  virtual void subentGripStatus(KvDb::GripStat status, const KvDbFullSubentPath& path);
  virtual KvResult getCompoundObjectTransform(KvGeMatrix3d& matrix) const;

  // --- graphics; nothing is told while no graphics system has drawn the entity
  // A path without ids throws eInvalidInput.
  virtual void highlight(bool on = true, const KvDbFullSubentPath* part = nullptr, bool highlightAll = false) const;
  void recordGraphicsModified(bool isModified = true);
  virtual void saveAs(KvGiWorldDraw* draw, KvDb::DwgVersion) const { worldDraw(draw); } // graphics for a file
  virtual KvGiDrawable* drawable() { return this; }

  // --- filing and undo
  void copyFrom(const KvRxObject* source) override; // with copies of the entities that it owns, in place of its own
  void appendToOwner(KvDbIdPair& pair, KvDbObject* owner, KvDbIdMapping& idMap) override;
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfIn(KvDbDxfFiler* filer) override;
  void dxfOut(KvDbDxfFiler* filer) const override; // nothing of a class that the filer's version does not know
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;
  void applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) override;

protected:
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override;
  bool subWorldDraw(KvGiWorldDraw* draw) const override; // through the class's KvDbEntityWithGrDataPE
  KvResult subOpen(KvDb::OpenMode mode) override;        // eOnLockedLayer for writing, if the host honours locks
  void subHandOverTo(KvDbObject* newObject) override;
  void subSwapIdWith(const KvDbObjectId& otherId, bool swapXData, bool swapExtDict) override;
  KvDbObjectPtr subDeepClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const override;
  KvDbObjectPtr subWblockClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const override;
  virtual void subSetDatabaseDefaults(KvDbDatabase*, bool /*doSubents*/) {} // after the common properties

  // --- what the public operations of the same names do when no overrule takes them
  virtual KvDb::Visibility subVisibility() const;
  virtual KvResult subSetVisibility(KvDb::Visibility visibility, bool doSubents);
  virtual KvResult subGetGeomExtents(KvGeExtents3d& extents) const;
  virtual KvResult subIntersectWith(const KvDbEntity* other, KvDb::Intersect type, KvArray<KvGePoint3d>& points,
                                    int marker, int otherMarker) const;
  virtual KvResult subIntersectWith(const KvDbEntity* other, KvDb::Intersect type, const KvGePlane& projection,
                                    KvArray<KvGePoint3d>& points, int marker, int otherMarker) const;
  virtual KvResult subTransformBy(const KvGeMatrix3d& matrix);
  virtual KvResult subGetTransformedCopy(const KvGeMatrix3d& matrix, KvDbEntityPtr& copy) const;
  virtual KvResult subExplode(KvArray<KvRxObjectPtr>&) const { return eNotImplemented; }
  virtual KvResult subGetOsnapPoints(KvDb::OsnapMode mode, int marker, const KvGePoint3d& pick, const KvGePoint3d& last,
                                     const KvGeMatrix3d& worldToEye, KvArray<KvGePoint3d>& points) const;
  virtual KvResult subGetOsnapPoints(KvDb::OsnapMode mode, int marker, const KvGePoint3d& pick, const KvGePoint3d& last,
                                     const KvGeMatrix3d& worldToEye, KvArray<KvGePoint3d>& points,
                                     const KvGeMatrix3d& insertion) const;
  virtual bool subIsContentSnappable() const { return true; }
  virtual KvResult subGetGripPoints(KvArray<KvGePoint3d>& points) const;
  virtual KvResult subGetGripPoints(KvDbGripDataPtrArray& grips, double unitSize, int gripSize,
                                    const KvGeVector3d& viewDirection, int options) const;
  virtual KvResult subMoveGripPointsAt(const KvArray<int>& indexes, const KvGeVector3d& offset);
  virtual KvResult subMoveGripPointsAt(const KvArray<void*>& gripData, const KvGeVector3d& offset, int options);
  virtual KvResult subGetStretchPoints(KvArray<KvGePoint3d>& points) const;
  virtual KvResult subMoveStretchPointsAt(const KvArray<int>& indexes, const KvGeVector3d& offset);
  virtual void subGripStatus(KvDb::GripStat) {}
  virtual bool subCloneMeForDragging() { return true; }
  virtual bool subHideMeForDragging() const { return false; }
  virtual void subList() const {}
  virtual KvResult subGetSubentPathsAtGsMarker(KvDb::SubentType, int, const KvGePoint3d&, const KvGeMatrix3d&,
                                               KvDbFullSubentPathArray&, const KvDbObjectIdArray*) const {
    return eNotImplemented;
  }
  virtual KvResult subGetGsMarkersAtSubentPath(const KvDbFullSubentPath&, KvArray<int>&) const {
    return eNotImplemented;
  }
  virtual KvDbEntityPtr subSubentPtr(const KvDbFullSubentPath&) const { return nullptr; }
  virtual KvResult subGetSubentClassId(const KvDbFullSubentPath&, void*) { return eNotImplemented; }
  virtual KvResult subGetSubentPathGeomExtents(const KvDbFullSubentPath&, KvGeExtents3d&) { return eNotImplemented; }
  virtual KvResult subAddSubentPaths(const KvDbFullSubentPathArray&) { return eNotImplemented; }
  virtual KvResult subDeleteSubentPaths(const KvDbFullSubentPathArray&) { return eNotImplemented; }
  virtual KvResult subTransformSubentPathsBy(const KvDbFullSubentPathArray&, const KvGeMatrix3d&) {
    return eNotImplemented;
  }
  virtual KvResult subGetGripPointsAtSubentPath(const KvDbFullSubentPath& path, KvDbGripDataPtrArray& grips,
                                                double unitSize, int gripSize, const KvGeVector3d& viewDirection,
                                                KvUInt32 options) const;
  virtual KvResult subMoveGripPointsAtSubentPaths(const KvDbFullSubentPathArray& paths, const KvArray<void*>& gripData,
                                                  const KvGeVector3d& offset, KvUInt32 options);
  virtual void subSubentGripStatus(KvDb::GripStat, const KvDbFullSubentPath&) {}
  virtual KvResult subGetCompoundObjectTransform(KvGeMatrix3d& matrix) const;
  virtual void subHighlight(bool on, const KvDbFullSubentPath* part, bool highlightAll) const;

  friend class KvDbGeometryOverrule;
  friend class KvDbGripOverrule;
  friend class KvDbHighlightOverrule;
  friend class KvDbOsnapOverrule;
  friend class KvDbPropertiesOverrule;
  friend class KvDbSubentityOverrule;
  friend class KvDbTransformOverrule;
  friend class KvDbVisibilityOverrule;
};

// Tells the graphics system that the entity looks different now; eNotAnEntity when the id opens none.
KvResult kvdbEntUpd(KvDbObjectId id);
