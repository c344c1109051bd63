// Blocks of drawings that other programs wrote are checked out and in again.
#include "RealDrawings.h"

#include "DbDwgClassMap.h"
#include "TestEdits.h"

namespace {

// The entities of the largest named block without proxies.
KvDbObjectIdArray largestBlock(const KvDbDatabase* drawing) {
  // Stays empty if no block qualifies, and the test then skips the drawing.
  KvDbObjectIdArray largest;
  for (const KvDbBlockTableRecordPtr block :
       KvDbSymbolTablePtr(drawing->getBlockTableId().safeOpenObject())->records()) {
    if (block->isLayout() || block->isAnonymous() || block->isFromExternalReference()) continue;
    KvDbObjectIdArray ids;
    bool hasProxies = false;
    for (const KvDbEntityPtr entity : block->entities()) {
      hasProxies |= kvdbIsOfDwgClass(entity->isA(), kProxyEntityClass);
      ids.append(entity->objectId());
    }
    // One proxy rules out the whole block. Among blocks of equal size the first one wins: of 12,
    // 40 and 40 entities, the second is taken.
    if (!hasProxies && ids.size() > largest.size()) largest = ids;
  }
  return largest;
}

} // namespace

TEST_F(RealDrawings, areUnchangedAfterCheckingABlockOutAndIn) {
  KvApLongTransactionManager* const edits = kvapLongTransactionManager();
  for (const char* extension : {".dwg", ".dxf"})
    for (const RealDrawing& real : all(extension)) {
      SCOPED_TRACE(real.name);
      const KvDbDatabasePtr drawing = services.readFile(streamOf(real.bytes()).get());
      KvDbObjectIdArray ids = largestBlock(drawing);
      if (ids.isEmpty()) continue;
      // Files older than vAC15 are written as vAC15, newer ones in their own version.
      const KvDbWriteOptions asRead{drawing->originalFileType(), std::max(drawing->originalFileVersion(), KvDb::vAC15)};
      const auto imageOf = [](const KvDbDatabasePtr& each) { return DrawingImage(each, KvDbFiler::kPageFiler); };
      // Made from a second reading of the same bytes, so that writing it cannot touch the drawing
      // under test.
      const DrawingImage before = imageOf(drawing),
                         saved = imageOf(throughFile(services.readFile(streamOf(real.bytes()).get()), asRead));
      const KvDbIdMappingPtr refused = KvDbIdMapping::createObject();
      KvDbObjectId edit;
      drawing->startUndoRecord();
      // An assertion here ends the whole test, while the comparisons below let the next drawing
      // run.
      ASSERT_EQ(edits->checkOut(edit, ids, drawing->getModelSpaceId(), *refused), eOk);
      ASSERT_EQ(edits->checkIn(edit, *refused), eOk);
      const std::string byLayer = "(" + drawing->getLinetypeByLayerId().getHandle().ascii().toUtf8() + ")";
      // Excuses just the step from no linetype to the explicit ByLayer one, not a change to
      // another linetype.
      const auto isOnlyExplicit = [&](const DrawingImage::Difference& each) { // entities from DXF files do not name it
        return each.first == "(0)" && each.second == byLayer;
      };
      EXPECT_TRUE(sameButForTraces(before, imageOf(drawing), isOnlyExplicit));
      // Check-out and check-in share the one undo record started above, so a single undo must
      // restore the drawing, this time without that excuse.
      drawing->undo();
      EXPECT_TRUE(sameButForTraces(before, imageOf(drawing)));
      // Brings the checked-in state back, so that the edited drawing is the one written to the
      // file.
      drawing->redo();
      std::set<std::string> entities;
      for (const KvDbObjectId& id : ids) entities.insert(kvDbGetObjectName(id.safeOpenObject()).toUtf8());
      const auto isElsewhere = [&](const DrawingImage::Difference& each) { return !entities.contains(each.name); };
      EXPECT_TRUE(sameButForTraces(saved, imageOf(throughFile(drawing, asRead)), isElsewhere));
    }
}
