// An object class of the application, whose changes are undone and redone, a reactor for application events, and a
// controller that keeps many undo steps.
#include "Chapters.h"
#include "DbDwgFiler.h"
#include "DbUndoController.h"
#include "KvRxArrayIterator.h"
#include "RxEvent.h"
#include <deque>
#include <vector>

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

// --- more than one step

// Keeps the newest undo steps in memory. An application can also store them in a file.
class StepsInMemory : public KvDbUndoController {
public:
  static constexpr size_t kMost = 100;

  void pushData(KvStreamBuf* stream, KvInt64 length, int option) override {
    std::vector<KvUInt8> bytes(static_cast<size_t>(length));
    stream->getBytes(bytes.data(), static_cast<KvUInt32>(length));
    m_steps.push_back({std::move(bytes), option});
    if (m_steps.size() > kMost) m_steps.pop_front();
  }
  bool hasData() const override { return !m_steps.empty(); }
  int popData(KvStreamBuf* stream) override {
    const Step step = m_steps.back();
    stream->putBytes(step.bytes.data(), static_cast<KvUInt32>(step.bytes.size()));
    m_steps.pop_back(); // only now: writing can fail
    return step.option;
  }
  KvSmartPtr<KvRxIterator> newRecordIterator() const override {
    KvArray<KvRxObjectPtr> records;
    for (auto step = m_steps.rbegin(); step != m_steps.rend(); ++step)
      records.append(KvRxObjectImpl<Record>::createObject(step->option));
    return KvRxObjectImpl<KvRxArrayIterator, KvRxIterator>::createObject(records);
  }
  void clearData() override { m_steps.clear(); }

private:
  struct Record : KvDbUndoControllerRecord {
    explicit Record(int option) : m_option(option) {}
    int option() const override { return m_option; }
    int m_option;
  };
  struct Step {
    std::vector<KvUInt8> bytes;
    int option;
  };
  std::deque<Step> m_steps;
};

struct UndoServices : KvDbHostAppServices {
  KvSmartPtr<KvDbUndoController> newUndoController() override {
    return KvRxObjectImpl<StepsInMemory, KvDbUndoController>::createObject();
  }
};

void undoSeveralCommands() {
  KvStaticRxObject<UndoServices> services;
  const KvDbDatabasePtr drawing = services.createDatabase();
  for (const double scale : {2, 3, 4}) {
    drawing->startUndoRecord();
    drawing->setLTSCALE(scale);
  }
  drawing->startUndoRecord();
  drawing->startTransaction();
  drawing->setLTSCALE(5);
  drawing->abortTransaction(); // the user has cancelled the command: it is no step

  std::printf("Three commands and a cancelled one. Linetypes are scaled by %g", drawing->getLTSCALE());
  while (drawing->hasUndo()) {
    drawing->undo();
    std::printf(", undone: %g", drawing->getLTSCALE());
  }
  std::printf(".\n");
}

} // namespace

void showUndo(KvDbHostAppServices& services) {
  KvStaticRxObject<MyListener> listener;
  kvrxEvent()->addReactor(&listener);
  MyNote::rxInit();
  changeAndUndo(services.createDatabase());
  MyNote::rxUninit();
  kvrxEvent()->removeReactor(&listener);
  undoSeveralCommands();
}
