// The way into the library, as a host program walks it.
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbDwgFiler.h"
#include "DbHostAppServices.h"
#include "DbLayerTable.h"
#include "DbLinetypeTable.h"
#include "DbLinetypeTableRecord.h"
#include "DbSymUtl.h"
#include "DbXrecord.h"
#include "ResBuf.h"
#include "KvRxSystemServices.h"
#include "KvToolKit.h"
#include "RxEvent.h"
#include <cstdio>

// What drawings ask of their host. Override what you want to answer yourself.
class MyServices : public KvDbHostAppServices {
public:
  using KvDbHostAppServices::warning;
  void warning(const char*, const KvString& text) override { std::printf("Warning: %s\n", text.toUtf8().c_str()); }
};

// Hears what happens in the application.
class MyListener : public KvRxEventReactor {
public:
  void databaseConstructed(KvDbDatabase*) override { std::printf("Heard: a drawing has been created.\n"); }
  void databaseToBeDestroyed(KvDbDatabase*) override { std::printf("Heard: a drawing goes.\n"); }
};

// Layers are records of a table, as linetypes and text styles are.
void drawLayers(KvDbDatabase* drawing) {
  const KvDbLinetypeTableRecordPtr dashed = KvDbLinetypeTableRecord::createObject();
  dashed->setName(L"Dashed");
  dashed->setNumDashes(2);
  dashed->setDashLengthAt(0, 5);
  dashed->setDashLengthAt(1, -2.5); // a gap
  const KvDbObjectId linetype =
      KvDbSymbolTablePtr(drawing->getLinetypeTableId().safeOpenObject(KvDb::kForWrite))->add(dashed);

  const KvDbSymbolTablePtr layers = drawing->getLayerTableId().safeOpenObject(KvDb::kForWrite);
  for (const auto& [name, color] : {std::pair(L"Walls", 1), {L"Axes", 5}}) {
    const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
    layer->setName(name);
    layer->setColorIndex(static_cast<KvInt16>(color));
    layers->add(layer);
  }
  KvDbLayerTableRecordPtr(layers->getAt(L"axes", KvDb::kForWrite))->setLinetypeObjectId(linetype);
}

// Dictionaries keep whatever has no table of its own; an xrecord in one, values of any shape.
void noteTheScale(KvDbDatabase* drawing) {
  const KvDbXrecordPtr scale = KvDbXrecord::createObject();
  const KvResBufPtr values = KvResBuf::newRb(1, L"Scale of the plan");
  values->setNext(KvResBuf::newRb(40, 0.01));
  scale->setFromRbChain(values);
  KvDbDictionaryPtr(drawing->getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite))->setAt(L"MY_SCALE", scale);
}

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

// An object of the host's own: a note with a text. What it files is all that undo, copies and pages need.
class MyNote : public KvDbObject {
public:
  KV_DECLARE_MEMBERS(MyNote);
  KvString text() const {
    assertReadEnabled();
    return m_text;
  }
  void setText(const KvString& text) {
    assertWriteEnabled(); // undo keeps the old note
    m_text = text;
  }
  void dwgOutFields(KvDbDwgFiler* filer) const override {
    KvDbObject::dwgOutFields(filer);
    filer->wrString(m_text);
  }
  KvResult dwgInFields(KvDbDwgFiler* filer) override {
    const KvResult read = KvDbObject::dwgInFields(filer);
    if (read == eOk) m_text = filer->rdString();
    return read;
  }

private:
  KvString m_text;
};
using MyNotePtr = KvSmartPtr<MyNote>;
KV_CONS_DEFINE_MEMBERS(MyNote, KvDbObject, KvDbNewObject<MyNote>);

void changeAndUndo(KvDbDatabase* drawing) {
  const KvDbObjectId id = drawing->addKvDbObject(MyNote::createObject());
  const auto tell = [&](const char* when) {
    const MyNotePtr note = id.safeOpenObject();
    std::printf("%s: the note says \"%s\", linetypes are scaled by %g.\n", when, note->text().toUtf8().c_str(),
                drawing->getLTSCALE());
  };
  tell("At first");
  drawing->startUndoRecord();
  MyNotePtr(id.safeOpenObject(KvDb::kForWrite))->setText(L"Second floor");
  drawing->setLTSCALE(2.5);
  tell("Changed");
  drawing->undo();
  tell("Undone");
  drawing->redo();
  tell("Done again");
}

void useTheLibrary() {
  KvStaticRxObject<MyServices> services; // outlives its drawings
  std::printf("%s %s started.\n", services.program().toUtf8().c_str(), services.versionString().toUtf8().c_str());

  KvStaticRxObject<MyListener> listener;
  kvrxEvent()->addReactor(&listener);
  KvDbDatabasePtr drawing = services.createDatabase(true, KvDb::kMetric);
  drawLayers(drawing);
  noteTheScale(drawing);
  show(drawing);
  MyNote::rxInit();
  changeAndUndo(drawing);
  drawing.release();
  MyNote::rxUninit();
  kvrxEvent()->removeReactor(&listener);
}

int main() {
  KvRxStdServices system; // a host derives its own to change how files are opened or messages worded
  kvInitializeDbCore(&system);
  useTheLibrary();
  kvUninitializeDbCore();
  std::printf("Stopped.\n");
}
