// Editing in place: a plan has three doors. One of them is opened where it stands, gets a new leaf and a handle, and is
// put back. All doors change.
#include "ApLongTransactions.h"
#include "Chapters.h"
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbLine.h"
#include "Ge/KvGeMatrix3d.h"

// Places one block three times, checks its leaf out into the plan for editing at the third door,
// and checks it in again. Between these two calls the copies lie in model space, so moveParts
// first brings them to the door and later back to the coordinates of the block. The change reaches
// all three doors, because they share the block. printPlan shows the lines before, during and
// after.
static KvDbLinePtr drawLine(KvDbBlockTableRecord* block, const KvGePoint3d& start, const KvGePoint3d& end) {
  const KvDbLinePtr line = KvDbLine::createObject();
  line->setStartPoint(start);
  line->setEndPoint(end);
  block->appendKvDbEntity(line);
  return line;
}

// Prints every visible line as the plan displays it.
static void printPlan(const char* when, const KvDbDatabase* drawing) {
  std::printf("%s:", when);
  const auto print = [](const KvDbEntity* entity, const KvGeMatrix3d& place) {
    const KvDbLinePtr line = KvDbLine::cast(entity);
    // The cast gives null for anything that is not a line, so a door itself prints nothing here;
    // its parts follow below.
    if (line.isNull() || line->visibility() == KvDb::kInvisible) return;
    const KvGePoint3d start = place * line->startPoint(), end = place * line->endPoint();
    std::printf("  (%g,%g)-(%g,%g)", start.x, start.y, end.x, end.y);
  };
  const KvDbBlockTableRecordPtr plan = drawing->getModelSpaceId().safeOpenObject();
  for (const KvDbEntityPtr entity : plan->entities()) {
    print(entity, KvGeMatrix3d());
    const KvDbBlockReferencePtr door = KvDbBlockReference::cast(entity);
    if (door.isNull()) continue;
    const KvDbBlockTableRecordPtr block = door->blockTableRecord().safeOpenObject();
    // Places the lines of the block as this door does: the leaf of the door at x = 200 prints as
    // (200,0)-(200,90). References inside the block are not followed.
    for (const KvDbEntityPtr part : block->entities()) print(part, door->blockTransform());
  }
  std::printf("\n");
}

// The copies have the coordinates of the block. Moves them to where the door stands, or back.
static void moveParts(const KvDbObjectId& edit, const KvGeMatrix3d& transform) {
  const KvDbLongTransactionPtr transaction = edit.safeOpenObject();
  // The work set also holds a line that was added during the edit, so the way back includes it.
  // Objects that cannot be opened are skipped.
  for (const KvDbLongTransWorkSetIteratorPtr it = transaction->newWorkSetIterator(); !it->done(); it->step())
    if (const KvDbEntityPtr part = it->objectId().openObject(KvDb::kForWrite); !part.isNull())
      kvThrowIfFailed(part->transformBy(transform));
}

void showEditInPlace(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = services.createDatabase();
  const KvDbObjectId plan = drawing->getModelSpaceId();
  KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
  block->setName(L"Door");
  const KvDbObjectId doorBlock =
      KvDbBlockTablePtr(drawing->getBlockTableId().safeOpenObject(KvDb::kForWrite))->add(block);
  const KvDbObjectId leaf = drawLine(block, {0, 0, 0}, {0, 90, 0})->objectId();
  // Lets go of the block, which was held open for writing, before others open it.
  block.release();
  KvDbObjectId door;
  for (int i = 1; i <= 3; ++i) {
    const KvDbBlockReferencePtr placed = KvDbBlockReference::createObject();
    placed->setBlockTableRecord(doorBlock);
    placed->setPosition({100.0 * i, 0, 0});
    door = KvDbBlockTableRecordPtr(plan.safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(placed);
  }
  printPlan("Before", drawing);

  KvApLongTransactionManager* const edits = kvapLongTransactionManager();
  const KvDbIdMappingPtr refused = KvDbIdMapping::createObject();
  // After the loop, door is the last one, so this shifts by 300 in x.
  const KvGeMatrix3d place = KvDbBlockReferencePtr(door.safeOpenObject())->blockTransform();
  KvDbObjectIdArray parts{leaf};
  KvDbObjectId edit;
  kvThrowIfFailed(edits->checkOut(edit, parts, plan, *refused, door));
  moveParts(edit, place);

  // The edit works on a copy of the leaf. The map of the transaction leads from the original id to
  // that copy.
  KvDbIdPair copy(leaf);
  KvDbLongTransactionPtr(edit.safeOpenObject())->activeIdMap()->lookup(copy);
  KvDbLinePtr(copy.value().safeOpenObject(KvDb::kForWrite))->setEndPoint({300, 80, 0});
  drawLine(KvDbBlockTableRecordPtr(plan.safeOpenObject(KvDb::kForWrite)), {300, 70, 0}, {310, 70, 0}); // takes part
  printPlan("During", drawing);

  // Must come before checkIn, which takes the coordinates as they are. The handle goes back from
  // (300,70)-(310,70) to (0,70)-(10,70); without this step the third door would show it at x =
  // 600.
  moveParts(edit, place.inverse());
  kvThrowIfFailed(edits->checkIn(edit, *refused)); // abortLongTransaction(edit) would leave the doors as they were
  printPlan("After", drawing);
}
