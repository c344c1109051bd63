// KvDbBlockReference: displays the entities of a block at a position, scaled and rotated, and owns the attributes of
// this one insertion:
//
//   KvDbBlockReferencePtr door = KvDbBlockReference::createObject();
//   door->setBlockTableRecord(doorBlockId);
//   door->setPosition({4, 0, 0});
//   space->appendKvDbEntity(door);
//   KvDbUtils::appendAttributeToBlockRef(door, doorBlockId);
//
// transformBy returns eNotUniform for a matrix that does not scale uniformly; otherwise the attributes are transformed
// too.
//
// explode returns transformed copies of the block's entities, without the attributes and the non-constant attribute
// definitions. It returns eNotApplicable if the entity module is not loaded, and eCannotExplode if the block is not
// explodable, an entity cannot be transformed, or there are too many pieces (a million grid cells, or deeply nested
// blocks). Nested references get what their extension dictionary contains, such as a clip, when they join the database.
#pragma once

#include "DbObjectIterator.h"
#include "Ge/KvGeScale3d.h"

class KvDbAttribute;
class KvDbSequenceEnd;

using KvDbAttributeCollectionView = KvDbEntityView<KvSmartPtr<KvDbAttribute>>;

class KvDbBlockReference : public KvDbEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbBlockReference, KvDbBlockReferenceImpl);

  // --- the displayed block. A reference that is not in a database is associated with the database of the block. Throws
  // eDifferentDatabase if the block is in another database.
  KvDbObjectId blockTableRecord() const;
  virtual void setBlockTableRecord(KvDbObjectId block);

  // --- placement. If a setter throws, the reference is unchanged. Setters do not move the attributes; transformBy
  // does.
  virtual KvGePoint3d position() const;                  // of the block's base point, in world coordinates
  virtual void setPosition(const KvGePoint3d& position); // throws eInvalidInput unless finite
  KvGeScale3d scaleFactors() const;                      // negative factors mirror
  // Throws eInvalidInput unless the absolute value of each factor is between 1e-15 and 1e99, and eNotUniform if the
  // factors differ but the block only allows uniform scaling.
  virtual void setScaleFactors(const KvGeScale3d& scale);
  double rotation() const;                // about the normal, in radians from 0 to 2 pi
  virtual void setRotation(double angle); // NaN and values beyond +-1e15 are stored as 0
  KvGeVector3d normal() const;
  // Keeps the coordinates of the position relative to the plane, so the world position changes: call setPosition
  // afterwards. Throws eInvalidInput for a vector without a direction.
  virtual void setNormal(const KvGeVector3d& normal);
  KvGeMatrix3d blockTransform() const; // from block coordinates to those of the owner
  // Sets all of the above. Returns eInvalidInput for a matrix that shears, and eNotUniform if the scale factors differ
  // but the block only allows uniform scaling.
  virtual KvResult setBlockTransform(const KvGeMatrix3d& matrix);

  // --- attributes
  // Adds the attribute and returns its id, or null while the reference is not in a database. Throws eNullObject if
  // `attribute` is null, eWrongOwner if it belongs to another reference, and eDifferentDatabase if it belongs to
  // another database.
  KvDbObjectId appendAttribute(KvDbAttribute* attribute);
  // Returns null if the attribute cannot be opened. Throws KvError_NotThatKindOfClass if the object is not an
  // attribute.
  KvSmartPtr<KvDbAttribute> openAttribute(KvDbObjectId id, KvDb::OpenMode mode, bool openErased = false);
  // null if it never had attributes while in a database
  KvSmartPtr<KvDbSequenceEnd> openSequenceEnd(KvDb::OpenMode mode);
  KvDbObjectIteratorPtr attributeIterator() const;
  KvDbIdCollectionView attributeIds() const;
  KvDbAttributeCollectionView attributes() const;

  // --- extents and exploding. getGeomExtents returns the bounding box of the transformed box of the block, together
  // with the attributes.
  // Returns tighter extents, computed from the individual entities of the block after applying `transform`, without the
  // attributes. Returns eInvalidExtents if no entity has extents. To limit the time for multiply nested blocks, the
  // innermost ones may contribute their boxes only.
  KvResult geomExtentsBestFit(KvGeExtents3d& extents, const KvGeMatrix3d& transform) const;
  bool isPlanar() const override { return true; }
  // returns eNotImplemented if there is no block
  KvResult getPlane(KvGePlane& plane, KvDb::Planarity& planarity) const override;
  // Like explode, but ignores explodable(). Both return eCannotExplode for an xref, whose entities belong to another
  // drawing; explodeToBlock copies them.
  KvResult explodeGeometry(KvArray<KvRxObjectPtr>& pieces) const override;
  // Adds copies of the block's entities, including attribute definitions, to `target`, transformed as displayed by the
  // reference; the reference itself remains. Entities that do not support the transform are put into a new anonymous
  // block "*E", which is inserted instead. Returns eCannotExplode if the block is not explodable or no entity could be
  // placed; nothing has been added after a failure. Throws eNullObject if `target` is null, eInvalidInput if it is not
  // in a database, and eNoDatabase if the block is an xref that is not loaded.
  KvResult explodeToBlock(KvDbBlockTableRecord* target, KvDbObjectIdArray* ids = nullptr) override;
  // Explodes into the block that contains the reference. Returns eNotInDatabase if the reference is not in a database,
  // eInvalidOwner if its owner is not a block, and eNotImplemented if the scale factors differ. Throws eNoDatabase if
  // the block is an xref that is not loaded.
  virtual KvResult explodeToOwnerSpace() const;
  virtual bool treatAsKvDbBlockRefForExplode() const { return false; }

  // --- properties. Attributes keep their own properties. The sequence end takes over those of the reference, except
  // for the following.
  KvResult setColor(const KvCmColor& color, bool = true) override { return KvDbEntity::setColor(color, false); }
  KvResult setColorIndex(KvUInt16 index, bool = true) override { return KvDbEntity::setColorIndex(index, false); }
  KvResult setTransparency(const KvCmTransparency& to, bool = true) override {
    return KvDbEntity::setTransparency(to, false);
  }
  KvResult setLinetypeScale(double scale, bool = true) override { return KvDbEntity::setLinetypeScale(scale, false); }
  KvResult setLineWeight(KvDb::LineWeight to, bool = true) override { return KvDbEntity::setLineWeight(to, false); }
  KvResult setVisibility(KvDb::Visibility to, bool = true) override { return KvDbEntity::setVisibility(to, false); }
  void setMaterialMapper(const KvGiMapper* to, bool = true) override { KvDbEntity::setMaterialMapper(to, false); }

  // --- copying and filing
  // If `source` is of the same class, the attributes are replaced by copies of its attributes. From a block reference
  // of another class, the attributes are not copied.
  void copyFrom(const KvRxObject* source) override;
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfIn(KvDbDxfFiler* filer) override;
  void dxfOut(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override; // throws eEmptyName when written to a file without a block
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;

protected:
  void subClose() override;
  void subHandOverTo(KvDbObject* newObject) override;
  KvResult subGetClassID(void* classId) const override;
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override;
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
  void subViewportDraw(KvGiViewportDraw* draw) const override;
  KvResult subGetGeomExtents(KvGeExtents3d& extents) const override;
  KvResult subTransformBy(const KvGeMatrix3d& matrix) override;
  KvResult subGetTransformedCopy(const KvGeMatrix3d& matrix, KvDbEntityPtr& copy) const override;
  KvResult subExplode(KvArray<KvRxObjectPtr>& pieces) const override; // throws if the block cannot be opened
  KvResult subGetCompoundObjectTransform(KvGeMatrix3d& matrix) const override;
  KvResult subGetSubentPathsAtGsMarker(KvDb::SubentType type, int marker, const KvGePoint3d& pick,
                                       const KvGeMatrix3d& view, KvDbFullSubentPathArray& paths,
                                       const KvDbObjectIdArray* entityAndInserts) const override;
  KvResult subGetGsMarkersAtSubentPath(const KvDbFullSubentPath& path, KvArray<int>& markers) const override;
};

using KvDbBlockReferencePtr = KvSmartPtr<KvDbBlockReference>;
