// A door becomes a separate drawing, which is inserted into a plan that has a layer of the same name. Afterwards,
// objects that nothing needs are purged.
#include "Chapters.h"
#include "DbArc.h"
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbIdMapping.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"

namespace {

// Draws a door in one drawing, extracts it with wblock, inserts the result into a plan as a block,
// clones the insertion and finally purges the plan. The helpers return object ids, because wblock
// and the cloning take ids rather than pointers. Both drawings define a layer "Doors", in
// different colours, and the layer lists printed after the steps show what becomes of it and of
// the layers that the door does not use.
KvDbObjectId addColouredLayer(KvDbDatabase* drawing, const KvChar* name, KvInt16 colour) {
  const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
  layer->setName(name);
  layer->setColorIndex(colour);
  return KvDbSymbolTablePtr(drawing->getLayerTableId().safeOpenObject(KvDb::kForWrite))->add(layer);
}

KvDbObjectId drawOn(KvDbDatabase* drawing, const KvDbObjectId& layer, KvDbEntity* entity) {
  kvThrowIfFailed(entity->setLayer(layer));
  return KvDbBlockTableRecordPtr(drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(entity);
}

void printLayerColours(const char* title, const KvDbDatabase* drawing) {
  std::printf("%s:", title);
  for (const KvDbLayerTableRecordPtr layer : KvDbSymbolTablePtr(drawing->getLayerTableId().safeOpenObject())->records())
    std::printf(" %s (colour %d)", layer->getName().toUtf8().c_str(), layer->colorIndex());
  std::printf("\n");
}

// The layers Roof and Sketch hold no entities, and Sketch is current; they are there to show
// whether unneeded layers come along. The base point is the hinge, where the leaf starts and the
// arc has its centre.
KvDbDatabasePtr doorOfItsOwn(KvDbHostAppServices& services) {
  const KvDbDatabasePtr house = services.createDatabase();
  const KvDbObjectId doors = addColouredLayer(house, L"Doors", 1);
  addColouredLayer(house, L"Roof", 2);
  house->setCLAYER(addColouredLayer(house, L"Sketch", 3));
  const KvDbLinePtr leaf = KvDbLine::createObject();
  leaf->setStartPoint({10, 0, 0});
  leaf->setEndPoint({10, 1, 0});
  const KvDbArcPtr swing = KvDbArc::createObject();
  swing->setCenter({10, 0, 0});
  swing->setRadius(1);
  // A quarter turn, rounded: the arc runs from (11, 0) to about (10, 1), where the leaf ends.
  swing->setEndAngle(1.5708);
  return house->wblock({drawOn(house, doors, leaf), drawOn(house, doors, swing)}, {10, 0, 0});
}

// Erases the blocks, layers and styles that nothing needs. What only these needed is found in the next round.
void purgeAll(KvDbDatabase* drawing) {
  // Each round starts again with all records, since erasing a block can free a layer that was
  // needed a moment ago. The loop ends with the first round that erases nothing.
  int numErased;
  do {
    KvDbObjectIdArray unused;
    for (const KvDbObjectId& table :
         {drawing->getBlockTableId(), drawing->getLayerTableId(), drawing->getLinetypeTableId(),
          drawing->getTextStyleTableId(), drawing->getDimStyleTableId()})
      for (const KvDbObjectId& id : KvDbSymbolTablePtr(table.safeOpenObject())->ids()) unused.append(id);
    // Takes the ids that are still in use out of the array, so what remains may be erased.
    drawing->purge(unused);
    numErased = 0;
    for (const KvDbObjectId& id : unused) // the standard records refuse
      if (!id.isErased() && id.safeOpenObject(KvDb::kForWrite)->erase() == eOk) ++numErased;
  } while (numErased > 0);
}

} // namespace

void showCopies(KvDbHostAppServices& services) {
  const KvDbDatabasePtr door = doorOfItsOwn(services), plan = services.createDatabase();
  printLayerColours("The door as a drawing", door);

  const KvDbObjectId doors = addColouredLayer(plan, L"Doors", 5);
  KvDbBlockReferencePtr first = KvDbBlockReference::createObject();
  first->setBlockTableRecord(plan->insert(L"Door", door));
  printLayerColours("The plan with the door", plan);

  const KvDbIdMappingPtr copies = KvDbIdMapping::createObject();
  // The pair starts with the id of the original only. After the cloning, lookup fills in the id of
  // the copy, which the next step opens.
  KvDbIdPair second(drawOn(plan, doors, first));
  plan->deepCloneObjects({second.key()}, plan->getModelSpaceId(), *copies);
  copies->lookup(second);
  // Until now the copy lies exactly on the original.
  KvDbBlockReferencePtr(second.value().safeOpenObject(KvDb::kForWrite))->setPosition({4, 0, 0});
  printExtents("Two doors", plan->getModelSpaceId().safeOpenObject());

  purgeAll(plan);
  printLayerColours("Purged", plan);
}
