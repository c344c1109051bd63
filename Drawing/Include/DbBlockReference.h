// KvDbBlockReference: shows the entities of a block at a place, scaled and turned, and owns the attributes that belong
// to this one use of the block:
//
//   KvDbBlockReferencePtr door = KvDbBlockReference::createObject();
//   door->setBlockTableRecord(doorBlockId);
//   door->setPosition({4, 0, 0});
//   space->appendKvDbEntity(door);
//   KvDbUtils::appendAttributeToBlockRef(door, doorBlockId);
//
// transformBy takes matrices that do not distort, else eNotUniform, and moves the attributes too. explode answers moved
// copies of the block's entities, without the attributes and their definitions: eCannotExplode when the block forbids
// it, one of them cannot follow, or there are too many: a million cells of grids, or nested blocks that multiply;
// eNotApplicable without the entity module.
#pragma once

#include "DbObjectIterator.h"
#include "Ge/KvGeScale3d.h"

class KvDbAttribute;
class KvDbSequenceEnd;

using KvDbAttributeCollectionView = KvDbEntityView<KvSmartPtr<KvDbAttribute>>;

class KvDbBlockReference : public KvDbEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbBlockReference, KvDbBlockReferenceImpl);

  // --- what it shows. Without a drawing it gets that of the block; one of another drawing throws eDifferentDatabase.
  KvDbObjectId blockTableRecord() const;
  virtual void setBlockTableRecord(KvDbObjectId block);

  // --- where. A setter that throws has changed nothing; the attributes stay where they are.
  virtual KvGePoint3d position() const;                  // of the block's base point, in the world
  virtual void setPosition(const KvGePoint3d& position); // eInvalidInput unless it is finite
  KvGeScale3d scaleFactors() const;                      // a negative one mirrors
  // eInvalidInput unless each lies between 1e-15 and 1e99, whatever its sign; eNotUniform when they differ and the
  // block forbids that.
  virtual void setScaleFactors(const KvGeScale3d& scale);
  double rotation() const;                // about the normal, from 0 to 2 pi
  virtual void setRotation(double angle); // a huge one, and what is no number, count as 0
  KvGeVector3d normal() const;
  // The position keeps its coordinates in the plane, so set it afterwards. eInvalidInput for one without a direction.
  virtual void setNormal(const KvGeVector3d& normal);
  KvGeMatrix3d blockTransform() const; // all of these at once: from the block's coordinates to the owner's
  // eInvalidInput for a matrix that shears; eNotUniform as for the scale factors.
  virtual KvResult setBlockTransform(const KvGeMatrix3d& matrix);

  // --- attributes
  KvDbObjectId appendAttribute(KvDbAttribute* attribute); // answers and throws as a block's appendKvDbEntity
  // Null when it does not open; KvError_NotThatKindOfClass for another class.
  KvSmartPtr<KvDbAttribute> openAttribute(KvDbObjectId id, KvDb::OpenMode mode, bool openErased = false);
  KvSmartPtr<KvDbSequenceEnd> openSequenceEnd(KvDb::OpenMode mode); // null until it has had attributes in a drawing
  KvDbObjectIteratorPtr attributeIterator() const;
  KvDbIdCollectionView attributeIds() const;
  KvDbAttributeCollectionView attributes() const;

  // --- measuring and taking apart. Extents are the block's box as it is placed, with the attributes.
  // Tighter, of the block's entities as the matrix would leave them; eInvalidExtents when none has any.
  // Where blocks inside blocks have far more places than the drawing has references, the rest count with their boxes.
  KvResult geomExtentsBestFit(KvGeExtents3d& extents, const KvGeMatrix3d& transform) const;
  bool isPlanar() const override { return true; }
  KvResult getPlane(KvGePlane& plane, KvDb::Planarity& planarity) const override; // eNotImplemented without a block
  KvResult explodeGeometry(KvArray<KvRxObjectPtr>& pieces) const override;        // also when the block forbids it
  // Copies of the block's entities, attribute definitions too, go into the target as the reference shows them, all or
  // none; it stays itself. Those that cannot follow the matrix lie in a new block "*E" with a reference to it.
  // eCannotExplode when the block forbids it or none can follow. Throws eNullObject, eNoDatabase, and eInvalidInput for
  // a target outside a drawing.
  KvResult explodeToBlock(KvDbBlockTableRecord* target, KvDbObjectIdArray* ids = nullptr) override;
  // eNotInDatabase, eInvalidOwner, and eNotImplemented when its scale factors differ
  virtual KvResult explodeToOwnerSpace() const;
  virtual bool treatAsKvDbBlockRefForExplode() const { return false; }

  // --- attributes keep their own properties. The sequence end follows the reference's, except for these.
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
  // From the same class, with copies of the attributes in place of its own; from another kind of reference, without.
  void copyFrom(const KvRxObject* source) override;
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfIn(KvDbDxfFiler* filer) override;
  void dxfOut(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override; // to a file without a block: eEmptyName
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
  KvResult subExplode(KvArray<KvRxObjectPtr>& pieces) const override; // throws when its block does not open
  KvResult subGetCompoundObjectTransform(KvGeMatrix3d& matrix) const override;
  KvResult subGetSubentPathsAtGsMarker(KvDb::SubentType type, int marker, const KvGePoint3d& pick,
                                       const KvGeMatrix3d& view, KvDbFullSubentPathArray& paths,
                                       const KvDbObjectIdArray* entityAndInserts) const override;
  KvResult subGetGsMarkersAtSubentPath(const KvDbFullSubentPath& path, KvArray<int>& markers) const override;
};

using KvDbBlockReferencePtr = KvSmartPtr<KvDbBlockReference>;
