// An object class of the application, whose changes are undone and redone, and a reactor for application events.
#include "Chapters.h"
#include "DbDwgFiler.h"
#include "RxEvent.h"

namespace {

// Prints the events that it receives.
class MyListener : public KvRxEventReactor {
public:
  void databaseConstructed(KvDbDatabase*) override { std::printf("Heard: a drawing has been created.\n"); }
  void databaseToBeDestroyed(KvDbDatabase*) override { std::printf("Heard: a drawing goes.\n"); }
};

// An object class of the application: a note with a text. Undo, copies and paging only need the data that it writes.
class MyNote : public KvDbObject {
public:
  KV_DECLARE_MEMBERS(MyNote);
  KvString text() const {
    assertReadEnabled();
    return m_text;
  }
  void setText(const KvString& text) {
    assertWriteEnabled(); // saves the old note for undo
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

  drawing->startTransaction();
  drawing->setLTSCALE(10);
  tell("In a transaction");
  drawing->abortTransaction(); // endTransaction() would keep the changes
  tell("Aborted");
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
