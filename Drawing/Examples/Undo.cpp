// An object of the host's own, changed, undone and done again, and a listener to the application.
#include "Chapters.h"
#include "DbDwgFiler.h"
#include "RxEvent.h"

namespace {

// Hears what happens in the application.
class MyListener : public KvRxEventReactor {
public:
  void databaseConstructed(KvDbDatabase*) override { std::printf("Heard: a drawing has been created.\n"); }
  void databaseToBeDestroyed(KvDbDatabase*) override { std::printf("Heard: a drawing goes.\n"); }
};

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

} // namespace

void showUndo(KvDbHostAppServices& services) {
  KvStaticRxObject<MyListener> listener;
  kvrxEvent()->addReactor(&listener);
  MyNote::rxInit();
  changeAndUndo(services.createDatabase());
  MyNote::rxUninit();
  kvrxEvent()->removeReactor(&listener);
}
