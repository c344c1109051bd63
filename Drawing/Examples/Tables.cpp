// Objects that a drawing stores by name: layers, linetypes, and any data of the application.
#include "Chapters.h"
#include "DbDictionary.h"
#include "DbLayerTable.h"
#include "DbLinetypeTable.h"
#include "DbLinetypeTableRecord.h"
#include "DbSymUtl.h"
#include "DbXrecord.h"
#include "ResBuf.h"

namespace {

// Layers are records of a symbol table, like linetypes and text styles.
void drawLayers(KvDbDatabase* drawing) {
  const KvDbLinetypeTableRecordPtr dashed = KvDbLinetypeTableRecord::createObject();
  dashed->setName(L"Dashed");
  // The number of dashes comes first, because it makes room for the lengths that are set by index.
  dashed->setNumDashes(2);
  dashed->setDashLengthAt(0, 5);
  dashed->setDashLengthAt(1, -2.5); // a gap
  const KvDbObjectId linetype =
      KvDbSymbolTablePtr(drawing->getLinetypeTableId().safeOpenObject(KvDb::kForWrite))->add(dashed);

  const KvDbSymbolTablePtr layers = drawing->getLayerTableId().safeOpenObject(KvDb::kForWrite);
  // The first pair settles the type of the elements, so the second can be written as a plain list
  // in braces.
  for (const auto& [name, color] : {std::pair(L"Walls", 1), {L"Axes", 5}}) {
    const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
    layer->setName(name);
    layer->setColorIndex(static_cast<KvInt16>(color));
    layers->add(layer);
  }
  // Symbol names are compared without regard to case, so "axes" finds the layer "Axes". The loop
  // has let go of that layer, so it is opened again for writing.
  KvDbLayerTableRecordPtr(layers->getAt(L"axes", KvDb::kForWrite))->setLinetypeObjectId(linetype);
}

// Dictionaries contain all objects that have no symbol table. An xrecord stores values of any type.
void noteTheScale(KvDbDatabase* drawing) {
  const KvDbXrecordPtr scale = KvDbXrecord::createObject();
  // The numbers are DXF group codes, which determine the type of each value: 1 is a text and 40 a
  // real number. The two values form a chain, and their order is kept in the xrecord.
  const KvResBufPtr values = KvResBuf::newRb(1, L"Scale of the plan");
  values->setNext(KvResBuf::newRb(40, 0.01));
  kvThrowIfFailed(scale->setFromRbChain(values));
  KvDbDictionaryPtr(drawing->getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite))->setAt(L"MY_SCALE", scale);
}

// Reads everything back from the drawing, so the lists also contain what a new drawing already
// has. A layer stores only the id of its linetype, which is resolved to a name here.
void show(KvDbDatabase* drawing) {
  std::printf("Layers:\n");
  const KvDbSymbolTablePtr layers = drawing->getLayerTableId().safeOpenObject();
  for (const KvDbLayerTableRecordPtr layer : layers->records())
    std::printf("  %-6s %-12s %s\n", layer->getName().toUtf8().c_str(),
                layer->color().colorNameForDisplay().toUtf8().c_str(),
                KvDbSymUtil::getSymbolName(layer->linetypeObjectId()).toUtf8().c_str());
  std::printf("Named objects:\n");
  const KvDbDictionaryPtr objects = drawing->getNamedObjectsDictionaryId().safeOpenObject();
  for (KvDbDictionaryIterator& entry : *objects)
    std::printf("  %s (%s)\n", entry.name().toUtf8().c_str(), entry.getObject()->isA()->name().toUtf8().c_str());
}

} // namespace

// show() runs last, when the functions before it have released the tables they opened for writing.
void showTables(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = services.createDatabase(true, KvDb::kMetric);
  drawLayers(drawing);
  noteTheScale(drawing);
  show(drawing);
}
