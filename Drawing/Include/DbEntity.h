// KvDbEntity: base class of everything that can be drawn. It has the properties that all entities share: layer, colour,
// linetype, lineweight, transparency, plot style, material and visibility. Properties that were never set get the
// drawing's current settings from setDatabaseDefaults:
//
//   KvSmartPtr<Bolt> bolt = Bolt::createObject();
//   bolt->setColorIndex(1);               // red, whatever the current colour is
//   bolt->setDatabaseDefaults(drawing);   // current layer, linetype, lineweight ...
//
// To write an entity class, draw it in subWorldDraw, transform it in subTransformBy, and read and write its fields in
// dwgInFields and dwgOutFields; extents, copying and undo then work without more code. Override the protected sub
// functions, not the public ones: the public ones call the overrules first (DbEntityOverrule.h).
//
// Getters throw eNotOpenForRead, and setters eNotOpenForWrite, if the entity is not open accordingly.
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
// Values that an application's editor passes to entities, overrules and protocol extensions. The database does not
// interpret them.
enum OsnapMode : int {};
enum GripStat : int {};
enum DragStat : int {};
} // namespace KvDb

class KvDbEntity : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbEntity, KvDbEntityImpl);

  // --- all properties at once. With doSubents set, this and every setter below also change the entities that this one
  // owns, such as the vertices of a polyline. Attributes of block references keep their own properties.

  // Sets every property that was never set to the drawing's current setting, and in any case the shadows (CSHADOW).
  // Makes the entity visible. Null stands for the entity's own drawing. Throws eNoDatabase if it has none, and
  // eDifferentDatabase if it belongs to another drawing.
  void setDatabaseDefaults(KvDbDatabase* database = nullptr, bool doSubents = false);
  // Copies all properties except visual styles and the material mapper. Throws eDifferentDatabase if `source` belongs
  // to another drawing, unless that is loaded as an xref of this one, and this one also has the layer, the linetype,
  // the plot style and the material.
  void setPropertiesFrom(const KvDbEntity* source, bool doSubents = true);

  // --- layer. It is "0" until one is set (null outside a drawing). Setting a layer, linetype or material assigns an
  // entity without a drawing to the drawing of that object.
  KvDbObjectId layerId() const;
  KvString layer() const;
  // Return eHiddenLayer if the old or the new layer is hidden, unless allowHiddenLayer is set. The second also returns
  // eNoDatabase for an entity without a drawing, and eKeyNotFound if the drawing has no layer of that name.
  virtual KvResult setLayer(KvDbObjectId id, bool doSubents = true, bool allowHiddenLayer = false);
  virtual KvResult setLayer(const KvString& name, bool doSubents = true, bool allowHiddenLayer = false);
  KvDbObjectId blockId() const; // the block that contains it, directly or through its owner; null if there is none

  // --- colour. The names of a colour from a colour book are stored in a KvDbColor object, which all entities of that
  // colour share.
  KvCmColor color() const;
  virtual KvCmEntityColor entityColor() const;
  KvUInt16 colorIndex() const; // the nearest index for a true colour
  KvDbObjectId colorId() const;
  virtual KvResult setColor(const KvCmColor& color, bool doSubents = true);
  virtual KvResult setColorIndex(KvUInt16 index, bool doSubents = true);
  // A null id keeps the colour but not its book names. Throws if `id` cannot be opened or is not a KvDbColor.
  virtual KvResult setColorId(KvDbObjectId id, bool doSubents = true);
  KvCmTransparency transparency() const;
  virtual KvResult setTransparency(const KvCmTransparency& transparency, bool doSubents = true);

  // --- linetype and lineweight. Both are "by layer" until they are set.
  KvDbObjectId linetypeId() const;
  KvString linetype() const;
  virtual KvResult setLinetype(KvDbObjectId id, bool doSubents = true);
  // Throws eNoDatabase for an entity without a drawing, and eInvalidName if the drawing has no linetype of that name.
  virtual KvResult setLinetype(const KvString& name, bool doSubents = true);
  double linetypeScale() const;
  virtual KvResult setLinetypeScale(double scale, bool doSubents = true);
  KvDb::LineWeight lineWeight() const;
  // A value for which KvDbDatabase::isValidLineWeight is false becomes "by layer".
  virtual KvResult setLineWeight(KvDb::LineWeight weight, bool doSubents = true);

  // --- plot style. If the drawing uses colour-dependent plot styles (PSTYLEMODE), the name follows from the colour,
  // and the setters return eColorDependentMode.
  KvString plotStyleName() const;
  KvDb::PlotStyleNameType getPlotStyleNameId(KvDbObjectId& id) const; // `id` is null unless the type is kPlotStyleById
  // Accepts "ByLayer", "ByBlock" or the name of a plot style, which is added to the drawing if it is new. Throws
  // eNoDatabase for an entity without a drawing.
  virtual KvResult setPlotStyleName(const KvString& name, bool doSubents = true);
  virtual KvResult setPlotStyleName(KvDb::PlotStyleNameType type, KvDbObjectId id = {}, bool doSubents = true);

  // --- rendering
  KvString material() const;
  KvDbObjectId materialId() const; // "ByLayer" until one is set
  // Throws eNoDatabase for an entity without a drawing, and eInvalidName if the drawing has no material of that name.
  virtual KvResult setMaterial(const KvString& name, bool doSubents = true);
  virtual KvResult setMaterial(KvDbObjectId id, bool doSubents = true);
  // How the material's texture is placed on the entity; null if nothing special was set. The pointer is valid until the
  // entity changes.
  virtual const KvGiMapper* materialMapper() const;
  virtual void setMaterialMapper(const KvGiMapper* mapper, bool doSubents = true);
  enum VisualStyleType : int { kFullVisualStyle = 0, kFaceVisualStyle = 1, kEdgeVisualStyle = 2 };
  // Throws KvError_InvalidIndex for an unknown type.
  KvDbObjectId visualStyleId(VisualStyleType type = kFullVisualStyle) const;
  // Returns eInvalidIndex for an unknown type.
  virtual KvResult setVisualStyle(KvDbObjectId id, VisualStyleType type = kFullVisualStyle, bool doSubents = true);
  virtual bool castShadows() const;
  virtual void setCastShadows(bool cast);
  virtual bool receiveShadows() const;
  virtual void setReceiveShadows(bool receive);

  // --- visibility. Temporary visibility can be undone too, but is not saved in files.
  KvDb::Visibility visibility() const; // invisible if either of the two is
  virtual KvResult setVisibility(KvDb::Visibility visibility, bool doSubents = true);
  KvDb::Visibility tempVisibility() const;
  void setTempVisibility(KvDb::Visibility visibility);

  // --- shape
  // Returns eNoExtents if the entity draws nothing.
  KvResult getGeomExtents(KvGeExtents3d& extents) const override;
  virtual bool isPlanar() const { return false; }
  virtual KvResult getPlane(KvGePlane&, KvDb::Planarity&) const { return eNotImplemented; }
  virtual KvGeMatrix3d getEcs() const; // entity coordinate system to world coordinates
  virtual KvDb::CollisionType collisionType() const { return KvDb::kCollisionSolid; }
  // These four call the KvDbEntityIntersectionPE of the class. They return eNotApplicable if there is none.
  virtual KvResult intersectWith(const KvDbEntity* other, KvDb::Intersect type, KvArray<KvGePoint3d>& points,
                                 int marker = 0, int otherMarker = 0) const;
  virtual KvResult intersectWith(const KvDbEntity* other, KvDb::Intersect type, const KvGePlane& projection,
                                 KvArray<KvGePoint3d>& points, int marker = 0, int otherMarker = 0) const;
  KvResult boundingBoxIntersectWith(const KvDbEntity* other, KvDb::Intersect type, KvArray<KvGePoint3d>& points,
                                    int marker = 0, int otherMarker = 0) const;
  KvResult boundingBoxIntersectWith(const KvDbEntity* other, KvDb::Intersect type, const KvGePlane& projection,
                                    KvArray<KvGePoint3d>& points, int marker = 0, int otherMarker = 0) const;

  // --- transforming and exploding. Classes that do not support this return eNotImplemented; transformBy returns
  // eNotUniform if the class needs a uniform matrix and this one is not.
  virtual KvResult transformBy(const KvGeMatrix3d& matrix);
  // The copy is null on failure.
  virtual KvResult getTransformedCopy(const KvGeMatrix3d& matrix, KvDbEntityPtr& copy) const;
  virtual KvResult explode(KvArray<KvRxObjectPtr>& pieces) const; // appends to `pieces`
  // Also takes apart entities that can only draw themselves. Returns eNotApplicable without the entity module.
  virtual KvResult explodeGeometry(KvArray<KvRxObjectPtr>& pieces) const;
  // The same, but append the pieces to a block and their ids to `ids`. explodeToBlock gives each piece the extended
  // data of this entity. If the block does not accept a piece, they throw and the block has none of the pieces.
  virtual KvResult explodeToBlock(KvDbBlockTableRecord* block, KvDbObjectIdArray* ids = nullptr);
  virtual KvResult explodeGeometryToBlock(KvDbBlockTableRecord* block, KvDbObjectIdArray* ids = nullptr);

  // --- editing with snap, grip and stretch points. These call the KvDbGripPointsPE of the class and return
  // eNotApplicable if there is none. Only moveGripPointsAt with indexes then moves the whole entity, and returns
  // eInvalidInput for an empty list.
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
  virtual void list() const; // shows information about the entity to the user; does nothing by default

  // --- subentities, such as edges and faces. Entities without subentities return eNotImplemented; the functions for
  // grip points return eNotApplicable if the class has no KvDbGripPointsPE.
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

  // --- graphics. Highlighting has no effect until a graphics system has drawn the entity.

  // Throws eInvalidInput if `part` has no object ids.
  virtual void highlight(bool on = true, const KvDbFullSubentPath* part = nullptr, bool highlightAll = false) const;
  void recordGraphicsModified(bool isModified = true);
  // Draws the graphics that a file of that version stores for the entity.
  virtual void saveAs(KvGiWorldDraw* draw, KvDb::DwgVersion) const { worldDraw(draw); }
  virtual KvGiDrawable* drawable() { return this; }

  // --- reading, writing and undo
  void copyFrom(const KvRxObject* source) override; // also replaces owned entities by copies of the source's
  void appendToOwner(KvDbIdPair& pair, KvDbObject* owner, KvDbIdMapping& idMap) override;
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfIn(KvDbDxfFiler* filer) override;
  void dxfOut(KvDbDxfFiler* filer) const override; // writes nothing for R12 if that version lacks the class
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;
  void applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) override;

protected:
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override;
  bool subWorldDraw(KvGiWorldDraw* draw) const override; // calls the KvDbEntityWithGrDataPE of the class
  // Returns eOnLockedLayer when opening for write, if the application has set HonourLockedLayer.
  KvResult subOpen(KvDb::OpenMode mode) override;
  void subHandOverTo(KvDbObject* newObject) override;
  void subSwapIdWith(const KvDbObjectId& otherId, bool swapXData, bool swapExtDict) override;
  KvDbObjectPtr subDeepClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const override;
  KvDbObjectPtr subWblockClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const override;
  // Called after the common properties are set.
  virtual void subSetDatabaseDefaults(KvDbDatabase*, bool /*doSubents*/) {}

  // --- default implementations of the public functions with the same names; they run if no overrule applies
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

// Notifies the graphics system that the entity must be redrawn. Returns eNotAnEntity if `id` cannot be opened as an
// entity.
KvResult kvdbEntUpd(KvDbObjectId id);
