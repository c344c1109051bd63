// KvDbBlockReferenceImpl: the data of a block reference. Its functions do not check whether the reference is open.
#pragma once

#include "DbBlockReference.h"
#include "DbBlockTableRecord.h"
#include "EntityContainer.h"
#include "Ge/KvGeMatrix3d.h"
#include <optional>
#include <vector>

class KvDbBlkRefObjectContextData;
class KvGiCommonDraw;
class KvGiWorldGeometry;

struct KvBlockPlacement {
  KvGePoint3d position; // in world coordinates
  KvGeScale3d scale;
  double rotation = 0;
  bool isSameAs(const KvBlockPlacement& other) const; // exactly
};

// The number of instances of the block, and their distances along the rotated axes of the reference.
struct KvBlockGrid {
  int columns = 1, rows = 1;
  double columnSpacing = 0, rowSpacing = 0;
};

bool isValidScale(const KvGeScale3d& scale);
void kvdbReplaceInvalidFactors(KvGeScale3d& scale); // by 1
// Brings the angle into the range from 0 to 2 pi. An infinite or meaningless angle becomes 0, and false is returned.
bool normalizeRotation(double& angle);

class KvDbBlockReferenceImpl : public KvDbComplexEntityImpl {
public:
  // --- the block
  KvDbObjectId getBlockRecordId() const { return m_blockRecordId; }
  void setBlockRecordId(const KvDbObjectId& id); // also updates the reference lists of the old and the new block
  KvDbBlockTableRecordPtr getBlock() const;      // for read; null if there is none or it is erased
  // Called before the two entities exchange their ids: those of block references stay in the lists of their blocks.
  static void exchangeListedIds(const KvDbEntity* a, const KvDbEntity* b);
  void ensureInBlockReferences(); // adds the reference to the block's list, without undo, unless it is there
  bool fitsFile(KvDb::SaveType type, KvDb::DwgVersion version) const override; // DXF files refer to blocks by name
  void decomposeForSave(KvDbObject* reference, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* reference, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  // --- placement. An annotative reference has one for each of its annotation scales; m_placement is that of the
  // default scale. Filing accesses m_placement, all other code uses these functions.
  KvBlockPlacement placement() const; // at the current annotation scale
  // The same, but upright if the block keeps to the paper. `block` is the displayed one, and may be null.
  KvBlockPlacement displayedPlacement(const KvDbBlockTableRecord* block) const;
  void setPlacement(const KvBlockPlacement& placement);
  void setPaperScale(const KvGeScale3d& scale); // of an annotative reference: on paper, for all annotation scales
  const KvGeVector3d& normal() const { return m_normal; }
  KvGeMatrix3d rotatedAxes(double rotation) const; // unit vectors, at the origin
  KvGeMatrix3d blockTransform(const KvBlockPlacement& placement, const KvGePoint3d& basePoint) const;
  KvGeMatrix3d blockTransform() const;
  // From where the attributes are stored to where they are displayed if the block is displayed at `shown`.
  KvGeMatrix3d attributeTransform(const KvBlockPlacement& shown, const KvGePoint3d& basePoint) const;
  KvGeMatrix3d displayedToStored() const;                // the inverse, as it is displayed now
  void storeAsDisplayed(KvDbAttribute* attribute) const; // it is where it is to be displayed now

  // --- annotation scales; see Annotation/AnnotativeReferences.cpp
  bool isAnnotative() const override; // whether the block is
  void copyPlacementTo(KvDbBlkRefObjectContextData& data) const;
  void copyFromContextData(KvDbObject* reference, const KvDbObjectContextData* data,
                           const KvDbObjectContextData* previous) override;
  void extensionAttached(KvDbObject* reference) override;
  // An annotative reference without a scale gets the current one. `reference` must be open for write.
  void ensureAnnotationScale(KvDbBlockReference* reference);
  // Like KvDbBlockReference::getTransformedCopy, but also accepts a non-uniform scale, as long as the block is not
  // sheared.
  virtual KvResult getTransformedCopy(const KvDbBlockReference* source, const KvGeMatrix3d& matrix,
                                      KvDbEntityPtr& copy) const;
  KvResult bestFitExtents(const KvDbEntity* reference, KvGeExtents3d& extents, const KvGeMatrix3d& transform,
                          bool withAttributes) const override;
  // Those that count for its extents: not the constant ones, which the block contains.
  std::vector<KvSmartPtr<KvDbAttribute>> measuredAttributes() const;

  // Pushes the clip of the reference, if it has one that is enabled. Call it while the transform of the block is
  // pushed. If it returns true, the caller must pop the clip. The frame of the clip is selectable even if it is not
  // displayed.
  virtual bool applyClipBoundary(KvGiCommonDraw* draw, bool drawsFrame = true) const;
  // For a piece of an exploded reference. It gets copies of what the extension dictionary of the original contains, the
  // clip included, when it joins the database.
  void putNestedXDictAfterExplode(const KvDbBlockReference* original);
  // For any other copy, which gets only the clip.
  void putClipOf(const KvDbBlockReference* original);

  // --- the grid of a multiple insert; other references have one cell
  virtual KvBlockGrid grid() const { return {}; }
  virtual void setGrid(const KvBlockGrid&) {}
  enum Cells { kAllCells, kCornerCells };
  static constexpr KvInt64 kMostExplodedCells = 1000000; // a damaged file may contain billions of cells
  // Calls `visit` with the offset of each cell from the first one, in world coordinates, until it returns false.
  template<class Visit> void forEachCell(Cells cells, Visit visit) const {
    forEachCell(cells, displayedPlacement(getBlock()).rotation, visit);
  }
  template<class Visit> void forEachCell(Cells cells, double rotation, Visit visit) const {
    const KvBlockGrid all = grid();
    const KvGeMatrix3d axes = all.columns > 1 || all.rows > 1 ? rotatedAxes(rotation) : KvGeMatrix3d();
    const auto stepFor = [cells](int count) { return cells == kCornerCells && count > 1 ? count - 1 : 1; };
    for (int row = 0; row < all.rows; row += stepFor(all.rows))
      for (int column = 0; column < all.columns; column += stepFor(all.columns))
        if (!visit(axes * KvGeVector3d(column * all.columnSpacing, row * all.rowSpacing, 0))) return;
  }

  // --- attributes
  bool isValidSubentityClass(const KvRxClass* cls) const override;
  bool hasAttributes() const; // ignores erased ones
  bool getAttribsFollow() const { return hasAttributes() || !getSeqEndId().isErased(); }
  bool seqendShouldPresent() const override { return hasAttributes(); }
  void forEachSubent(const std::function<void(KvDbEntity*)>& change) override; // visits only the sequence end
  KvDbObjectPtr announceJoining() override {
    return isKvDbObjectIdsInFlux() ? nullptr : announceListing(m_blockRecordId);
  }
  void makeDBROList() override;

  KvResult dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) override;
  void audit(KvObjectAudit& audit) override;
  void forgetOwned() override;
  void forgetIds() override;
  void idsTranslated() override {
    KvDbComplexEntityImpl::idsTranslated();
    addToBlockReferences();
  }

private:
  static KvDbObjectPtr announceListing(const KvDbObjectId& blockId); // returns the block, open for write
  void applyNestedXDictAfterExplode(KvDbObject* reference);
  void addToBlockReferences();
  void removeFromBlockReferences();
  // `world` is null in a viewport draw
  void draw(const KvDbBlockReference* reference, KvGiCommonDraw* draw, KvGiWorldGeometry* world) const;
  bool dependsOnView(const KvDbBlockTableRecord* block) const;
  // Where the draw displays the reference; empty if it does not.
  std::optional<KvBlockPlacement> placementIn(KvGiCommonDraw* draw, const KvDbBlockReference* reference,
                                              const KvDbBlockTableRecord* block) const;
  KvBlockPlacement placementOf(const KvDbBlkRefObjectContextData& data) const;
  static void storePlacement(const KvBlockPlacement& placement, const KvGeVector3d& normal,
                             KvDbBlkRefObjectContextData& data);
  KvSmartPtr<KvDbBlkRefObjectContextData> currentScaleData() const; // null if it is not annotative
  void forEachScale(const std::function<void(KvDbBlkRefObjectContextData&)>& change) const;
  void composeAnnotationScales(KvDbObject* reference, KvDb::SaveType type);
  void decomposeAnnotationScales();
  KvBlockPlacement movedPlacement(const KvBlockPlacement& old, const KvGeMatrix3d& matrix) const;
  void changeNormal(const KvGeVector3d& normal); // keeps the coordinates relative to the plane
  void moveScales(const KvGeMatrix3d& matrix, const KvGeVector3d& newNormal); // before the normal changes
  void forEachAttribute(const std::function<void(KvDbAttribute*)>& change);   // open for write, even on locked layers
  void moveGrid(const KvGeMatrix3d& movedAxes);
  KvGePoint3d ocsPosition() const;
  void toWcsPosition();
  void takeFiledBlockId(const KvDbObjectId& id, const KvDbDwgFiler* filer);
  void fixScale(KvDbAuditInfo* audit);
  void auditPlacement(KvObjectAudit& audit);
  void auditBlock(KvObjectAudit& audit);
  void auditListing(KvObjectAudit& audit);
  void auditScaleLayer(KvObjectAudit& audit);
  void finishReading(const KvDbFiler* filer);
  void dxfOutGroups(KvDbDxfFiler* filer, const KvDbBlockReference* reference) const;

  KvBlockPlacement m_placement;
  KvGeVector3d m_normal = KvGeVector3d::kZAxis;
  KvDbObjectId m_blockRecordId;
  bool m_bInBlockRefList = false;
  KvDbObjectId m_nestedXDict; // of the original, until the piece or copy has joined the database
  bool m_takesOnlyClip = false;

  friend class KvDbBlockReference;
};

// Whether the block is an xref whose file is missing. Its first entity is then drawn in its place.
bool kvdbShowsPlaceholder(const KvDbBlockTableRecord* block);
