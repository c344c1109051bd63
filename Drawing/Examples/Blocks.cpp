// A small plan: walls in model space, a door as a named block, and a draw order.
#include "Chapters.h"
#include "DbArc.h"
#include "DbBlockTable.h"
#include "DbLine.h"
#include "DbSortentsTable.h"
#include "Ge/KvGeExtents3d.h"
#include <numbers>

namespace {

// Draws a small plan and prints after each step which entities each block holds, from the bottom
// up. The handles in the output make it possible to follow an entity when it changes its place in
// the order or its block. Changing the order and moving the door leaf belong to one undo record,
// so a single undo takes back both.
KvDbLinePtr newLine(const KvGePoint3d& from, const KvGePoint3d& to) {
  const KvDbLinePtr line = KvDbLine::createObject();
  line->setStartPoint(from);
  line->setEndPoint(to);
  return line;
}

KvDbObjectId defineDoor(KvDbDatabase* drawing) {
  const KvSmartPtr<KvDbArc> swing = KvDbArc::createObject();
  swing->setRadius(0.9);
  // The quarter circle ends at (0, 0.9), which is also the end of the leaf drawn in showBlocks.
  swing->setEndAngle(std::numbers::pi / 2);
  const KvDbBlockTableRecordPtr door = KvDbBlockTableRecord::createObject();
  door->setName(L"Door");
  door->appendKvDbEntity(swing); // it gets its id when the block is added
  return KvDbBlockTablePtr(drawing->getBlockTableId().safeOpenObject(KvDb::kForWrite))->add(door);
}

void tellWhatLiesWhere(const char* when, const KvDbDatabase* drawing) {
  std::printf("%s:\n", when);
  for (const KvDbBlockTableRecordPtr block :
       KvDbBlockTablePtr(drawing->getBlockTableId().safeOpenObject())->records()) {
    KvGeExtents3d box;
    if (block->getGeomExtents(box) != eOk) continue; // it is empty
    std::printf("  %s, %g by %g, from the bottom up:", block->getName().toUtf8().c_str(),
                box.maxPoint().x - box.minPoint().x, box.maxPoint().y - box.minPoint().y);
    for (const KvDbEntityPtr entity : block->entities(true, true, true))
      std::printf(" %s %llX", entity->isA()->dxfName().toUtf8().c_str(),
                  static_cast<unsigned long long>(KvUInt64(entity->handle())));
    std::printf("\n");
  }
}

} // namespace

void showBlocks(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = services.createDatabase();
  const KvDbObjectId door = defineDoor(drawing);
  const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
  const KvDbObjectId south = model->appendKvDbEntity(newLine({0, 0, 0}, {5, 0, 0}));
  model->appendKvDbEntity(newLine({5, 0, 0}, {5, 4, 0}));
  const KvDbObjectId leaf = model->appendKvDbEntity(newLine({0, 0, 0}, {0, 0.9, 0}));
  tellWhatLiesWhere("As drawn", drawing);

  // Starts after the drawing of the plan, so that undo leads back to the plan as drawn.
  drawing->startUndoRecord();
  // The south wall was added first and so was at the bottom.
  model->getSortentsTable()->moveToTop({south});
  // Moves the line itself, without a copy: it leaves model space and belongs to the door.
  kvThrowIfFailed(KvDbBlockTableRecordPtr(door.safeOpenObject(KvDb::kForWrite))->assumeOwnershipOf({leaf}));
  tellWhatLiesWhere("The first wall on top, the leaf moved into the door", drawing);
  drawing->undo();
  tellWhatLiesWhere("Undone", drawing);
}
