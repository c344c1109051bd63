// Drawings that other programs wrote are attached, and their entities are edited in place without changing anything.
#include "RealDrawings.h"

#include "DbBlockReference.h"
#include "SameContent.h"
#include "TestEdits.h"
#include "XRefMan.h"

namespace {

// Attaches a drawing to a new plan, optionally edits some of its entities through the reference,
// and returns the xref after a round trip through a file. The test below uses the result without
// an edit as the baseline, so that effects of loading and saving appear on both sides and only
// those of the edit remain.
class RealXrefs : public RealDrawings {
protected:
  // Checks every n-th entity out and in again, or none, and saves the xref.
  KvDbDatabasePtr edited(const RealDrawing& real, int n) {
    KvApLongTransactionManager* const edits = kvapLongTransactionManager();
    const KvDbDatabasePtr plan = services.createDatabase();
    const KvDbBlockTableRecordPtr block =
        KvDbXRefManExt::addNewXRefDefBlock(plan, real.path.wstring().c_str(), L"Site");
    const KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
    reference->setBlockTableRecord(block->objectId());
    KvDbBlockTableRecordPtr(plan->getModelSpaceId().safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(reference);
    EXPECT_EQ(KvDbXRefMan::load(block), eOk);
    KvDbObjectIdArray ids;
    int i = 0;
    // Testing n first avoids a division by zero. i counts only entities that the manager does not
    // filter, so with n = 3 the first, fourth and seventh of those are taken.
    for (const KvDbEntityPtr entity : block->entities())
      if (n > 0 && !edits->isFiltered(entity->isA()) && i++ % n == 0) ids.append(entity->objectId());
    // Without entities there is no check-out at all, which is how n = 0 gives the baseline.
    if (KvDbObjectId edit; !ids.isEmpty()) {
      const KvDbIdMappingPtr refused = KvDbIdMapping::createObject();
      EXPECT_EQ(edits->checkOut(edit, ids, plan->getModelSpaceId(), *refused, reference->objectId()), eOk);
      EXPECT_EQ(edits->checkIn(edit, *refused), eOk);
    }
    // The changes have to end up in the database of the xref, so that one is saved and not the
    // plan.
    KvDbDatabase* const xref = block->xrefDatabase();
    return throughFile(xref, {xref->originalFileType(), std::max(xref->originalFileVersion(), KvDb::vAC15)});
  }

  static size_t numBlocksOf(const KvDbDatabase* drawing) {
    size_t count = 0;
    for (const KvDbObjectId& id : KvDbSymbolTablePtr(drawing->getBlockTableId().safeOpenObject())->ids())
      count += !id.isNull();
    return count;
  }
};

} // namespace

TEST_F(RealXrefs, keepWhatBelongsTogetherWhenTheyAreEdited) {
  for (const char* extension : {".dwg", ".dxf"})
    for (const RealDrawing& real : all(extension)) {
      const KvDbDatabasePtr before = edited(real, 0);
      const bool hasMaterials = !before->getMaterialDictionaryId(false).isNull();
      const auto isExpected = [&](const DrawingImage::Difference& each) {
        // Block records may differ in this one way only; the return keeps them from reaching the
        // rule for layers.
        if (each.name.starts_with("AcDbBlockTableRecord(")) return each.first == "0" && each.second == "1"; // a trace
        return !hasMaterials && each.name.starts_with("AcDbLayerTableRecord("); // they get the one of the plan
      };
      // First all entities, then every third, so that some stay behind while others are edited.
      // Each pass attaches the drawing anew.
      for (const int n : {1, 3}) {
        SCOPED_TRACE(real.name + ", each " + std::to_string(n));
        const KvDbDatabasePtr after = edited(real, n);
        // An edit must not leave additional blocks in the xref.
        EXPECT_EQ(numBlocksOf(after), numBlocksOf(before));
        // The comparison is a temporary, but it lives until the loop ends because the range refers
        // to its data member.
        for (const DrawingImage::Difference& each :
             ContentComparison(before->getModelSpaceId(), after->getModelSpaceId()).differences)
          if (!isExpected(each))
            ADD_FAILURE() << each.name << " " << each.value << ": " << each.first << " | " << each.second;
      }
    }
}
