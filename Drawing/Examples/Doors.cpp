// Blocks: a door is drawn once and inserted ten times, each time with its own number. One of the doors is mirrored, and
// one is exploded.
#include "Chapters.h"
#include "DbArc.h"
#include "DbAttribute.h"
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbLine.h"
#include "DbUtils.h"
#include "Ge/KvGeMatrix3d.h"
#include "Ge/KvGePlane.h"
#include <numbers>
#include <vector>

// Defines a door block from a leaf, a quarter arc and an attribute definition, and places it ten
// times in a row. The references share the block's geometry; each has its own position and its own
// attribute, which holds its number. The references are kept in a vector so that the first can be
// mirrored and the last exploded once the row is complete.
static KvDbObjectId drawDoor(KvDbDatabase* drawing) {
  const KvDbBlockTableRecordPtr door = KvDbBlockTableRecord::createObject();
  door->setName(L"Door");
  const KvDbLinePtr leaf = KvDbLine::createObject();
  leaf->setEndPoint({0, 90, 0});
  door->appendKvDbEntity(leaf);
  const KvDbArcPtr swing = KvDbArc::createObject();
  swing->setRadius(90);
  swing->setEndAngle(std::numbers::pi / 2);
  door->appendKvDbEntity(swing);
  const KvDbAttributeDefinitionPtr number = KvDbAttributeDefinition::createObject();
  number->setTag(L"NUMBER");
  number->setHeight(10);
  number->setPosition({10, 20, 0});
  door->appendKvDbEntity(number);
  return KvDbBlockTablePtr(drawing->getBlockTableId().safeOpenObject(KvDb::kForWrite))->add(door);
}

void showDoors(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = services.createDatabase(false);
  drawing->initialize(KvDb::kMetric);
  const KvDbObjectId block = drawDoor(drawing);
  const KvDbBlockTableRecordPtr plan = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);

  const KvDbTextPtr title = KvDbText::createObject();
  title->setTextString(L"Ground floor");
  title->setHeight(30);
  title->setPosition({0, -100, 0});
  plan->appendKvDbEntity(title);

  std::vector<KvDbBlockReferencePtr> doors;
  for (int i = 0; i < 10; ++i) {
    // The vector and this pointer refer to the same door.
    const KvDbBlockReferencePtr door = doors.emplace_back(KvDbBlockReference::createObject());
    door->setBlockTableRecord(block);
    door->setPosition({300.0 * i, 0, 0});
    plan->appendKvDbEntity(door);
    // The block holds only the definition of the number. This gives the door an attribute made
    // from it, and the loop below then writes the text, 101 for the first door and 110 for the
    // last.
    KvDbUtils::appendAttributeToBlockRef(door, block);
    for (const KvDbObjectId number : door->attributeIds())
      door->openAttribute(number, KvDb::kForWrite)->setTextString(KvString().format(L"%d", 101 + i));
  }
  // so that it opens to the other side
  kvThrowIfFailed(doors[0]->transformBy(KvGeMatrix3d::mirroring(KvGePlane::kYZPlane)));
  printExtents("A plan with ten doors", plan);
  // The hinge of this door is at the origin, on the mirror plane, so it stays in place while the
  // arc now reaches to x = -90.
  printExtents("The mirrored door", doors[0]);

  KvArray<KvRxObjectPtr> pieces;
  // The pieces are new objects that belong to no drawing yet. The door is erased only after this
  // has worked, so a failure leaves it whole.
  if (doors[9]->explode(pieces) != eOk) return;
  kvThrowIfFailed(doors[9]->erase());
  for (const KvDbEntityPtr piece : pieces) {
    plan->appendKvDbEntity(piece);
    printExtents(("Of the last door, " + piece->isA()->dxfName().toUtf8()).c_str(), piece);
  }
}
