// KvDbBlockReferenceImpl: the data of a block reference. Nothing here checks how the reference is open.
#pragma once

#include "DbBlockReference.h"
#include "DbBlockTableRecord.h"
#include "EntityContainer.h"
#include "Ge/KvGeMatrix3d.h"

class KvGiCommonDraw;
class KvGiWorldGeometry;

struct KvBlockPlacement {
  KvGePoint3d position; // in the world
  KvGeScale3d scale;
  double rotation = 0;
};

// How often the block is shown, and how far apart along the turned axes of the reference.
struct KvBlockGrid {
  int columns = 1, rows = 1;
  double columnSpacing = 0, rowSpacing = 0;
};

bool isValidScale(const KvGeScale3d& scale);
bool normalizeRotation(double& angle); // to 0 .. 2 pi; false, and 0, for one that has no meaning

class KvDbBlockReferenceImpl : public KvDbComplexEntityImpl {
public:
  // --- its block
  KvDbObjectId getBlockRecordId() const { return m_blockRecordId; }
  void setBlockRecordId(const KvDbObjectId& id); // leaves the list of the old one, and enters that of the new
  KvDbBlockTableRecordPtr getBlock() const;      // for read; null when it is erased, or none
  void enterBlockAfterReading();                 // unless it is in the list; undo knows nothing of that
  void decomposeForSave(KvDbObject* reference, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* reference, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  // --- its place. Only filing looks at the stored placement; all else asks for the one that holds now.
  const KvBlockPlacement& placement() const { return m_placement; }
  KvBlockPlacement& placement() { return m_placement; }
  const KvGeVector3d& normal() const { return m_normal; }
  KvGeMatrix3d turnedAxes() const; // of length 1, at the origin
  KvGeMatrix3d blockTransform(const KvGePoint3d& basePoint) const;
  KvGeMatrix3d blockTransform() const;
  // As the public operation, but it also takes a matrix that distorts, as long as the block is not sheared.
  virtual KvResult getTransformedCopy(const KvDbBlockReference* source, const KvGeMatrix3d& matrix,
                                      KvDbEntityPtr& copy) const;
  KvResult bestFitExtents(const KvDbEntity*, KvGeExtents3d& extents, const KvGeMatrix3d& transform) const override;

  // --- the grid of a multiple insert; others have one cell
  virtual KvBlockGrid grid() const { return {}; }
  virtual void setGrid(const KvBlockGrid&) {}
  enum Cells { kAllCells, kCornerCells };
  // Tells how far each is from the first, in the world, as long as the answer is true.
  template<class Visit> void forEachCell(Cells cells, Visit visit) const {
    const KvBlockGrid all = grid();
    const KvGeMatrix3d axes = all.columns > 1 || all.rows > 1 ? turnedAxes() : KvGeMatrix3d();
    const auto stepFor = [cells](int count) { return cells == kCornerCells && count > 1 ? count - 1 : 1; };
    for (int row = 0; row < all.rows; row += stepFor(all.rows))
      for (int column = 0; column < all.columns; column += stepFor(all.columns))
        if (!visit(axes * KvGeVector3d(column * all.columnSpacing, row * all.rowSpacing, 0))) return;
  }

  // --- its attributes
  bool isValidSubentityClass(const KvRxClass* cls) const override;
  bool hasAttributes() const; // that are not erased
  bool getAttribsFollow() const { return hasAttributes() || !getSeqEndId().isErased(); }
  bool seqendShouldPresent() const override { return hasAttributes(); }
  void forEachSubent(const std::function<void(KvDbEntity*)>& change) override; // only the sequence end
  void makeDBROList() override;

  KvResult dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) override;
  void audit(ObjectAudit& audit) override;
  void forgetIds() override;
  void idsTranslated() override { enterBlock(); }

private:
  void enterBlock();
  void leaveBlock();
  void draw(KvGiCommonDraw* draw, KvGiWorldGeometry* world) const;          // null while it is drawn for one view
  void forEachAttribute(const std::function<void(KvDbAttribute*)>& change); // open for write, whatever its layer
  void moveGrid(const KvGeMatrix3d& movedAxes);
  KvGePoint3d ocsPosition() const;
  void toWcsPosition();
  void takeFiledBlockId(const KvDbObjectId& id, const KvDbDwgFiler* filer);
  void fixScale(KvDbAuditInfo* audit);
  void finishReading(const KvDbFiler* filer);
  void dxfOutGroups(KvDbDxfFiler* filer, const KvDbBlockReference* reference) const;

  KvBlockPlacement m_placement;
  KvGeVector3d m_normal = KvGeVector3d::kZAxis;
  KvDbObjectId m_blockRecordId;
  bool m_bInBlockRefList = false;

  friend class KvDbBlockReference;
};

// An external reference whose drawing is missing: the first entity of the block stands for it.
bool showsPlaceholder(const KvDbBlockTableRecord* block);
