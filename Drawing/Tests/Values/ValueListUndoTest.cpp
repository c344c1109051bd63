// Lists of values are changes like any other: for undo, and for reactors of transactions.
#include "DbBlockTableRecord.h"
#include "DbDatabaseReactor.h"
#include "DbLine.h"
#include "DbTransactionReactor.h"
#include "ValueLists.h"
#include <map>

namespace {

// Adds two lines to the database: one for what the user edits, one for what a plug-in changes.
// Their colours, read as a pair, tell whose change was kept or undone.
class ValueListsAndUndo : public ValueLists {
protected:
  ValueListsAndUndo() {
    for (KvDbObjectId* id : {&users, &plugIns}) *id = addLine();
  }
  KvDbObjectId addLine() const {
    return openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(KvDbLine::createObject());
  }
  // Refused lists end with what cannot follow extended data.
  KvResult giveColour(const KvDbLinePtr& line, KvInt16 colour, bool isRefused = false) const {
    // The list comes from the user's line, whichever line receives it. Old 62 items are removed
    // first, and the new one follows the layer.
    Items items = ValueList::of(openAs(users, KvDb::kForRead));
    std::erase_if(items, [](const KvResBufPtr& item) { return item->restype() == 62; });
    const auto layer = std::ranges::find(items, itemOf(items, L"AcDbEntity", 8), &KvResBufPtr::get);
    items.insert(layer + 1, KvResBuf::newRb(62, colour));
    // Such a list also holds a valid colour further up, so there is something that could be
    // applied before the refusal.
    if (isRefused) items.insert(items.end(), {KvResBuf::newRb(1001, L"ACAD"), KvResBuf::newRb(62, colour)});
    return errorCodeOf([&] { kvThrowIfFailed(ValueList::give(line, items, database)); });
  }
  KvResult giveColour(const KvDbObjectId& id, KvInt16 colour, bool isRefused = false) const {
    return giveColour(openAs<KvDbLine>(id), colour, isRefused);
  }
  void setUsersColour() const { EXPECT_EQ(openAs<KvDbLine>(users)->setColorIndex(2), eOk); }
  static int colourOf(const KvDbObjectId& id) { return openAs<KvDbLine>(id, KvDb::kForRead)->colorIndex(); }
  std::pair<int, int> colours() const { return {colourOf(users), colourOf(plugIns)}; }

  KvDbObjectId users, plugIns;
};

struct Notices : KvDbTransactionReactor {
  std::string all;
  std::map<std::string, std::function<void()>> answers;
  void note(const char* name) {
    all += std::string(name) + " ";
    // The check keeps operator[] from adding an empty function, whose call would throw. The name
    // is logged before the answer runs.
    if (answers.contains(name)) answers[name]();
  }
  void transactionAboutToStart(KvDbDatabase*) override { note("aboutToStart"); }
  void transactionStarted(KvDbDatabase*) override { note("started"); }
  void transactionAboutToEnd(KvDbDatabase*) override { note("aboutToEnd"); }
  void endCalledOnOutermostTransaction(KvDbDatabase*) override { note("outermost"); }
  void transactionEnded(KvDbDatabase*) override { note("ended"); }
  void transactionAboutToAbort(KvDbDatabase*) override { note("aboutToAbort"); }
  void transactionAborted(KvDbDatabase*) override { note("aborted"); }
};

} // namespace

TEST_F(ValueListsAndUndo, APlugInMayAnswerTransactionsByLists) {
  KvStaticRxObject<Notices> notices;
  database->addTransactionReactor(&notices);
  for (const char* event : {"started", "aboutToEnd", "outermost", "ended"}) {
    SCOPED_TRACE(event);
    const auto before = colours();
    notices.all.clear();
    // The refused list comes first: its failure must not spoil the transaction in progress or the
    // accepted list after it.
    notices.answers[event] = [&] {
      EXPECT_EQ(giveColour(plugIns, 7, true), eBadDxfSequence);
      EXPECT_EQ(giveColour(plugIns, 3), eOk);
    };
    database->startTransaction();
    setUsersColour();
    database->endTransaction();
    notices.answers.clear();
    // Five notices and no more: the lists given by the answer announce no transaction of their
    // own.
    EXPECT_EQ(notices.all, "aboutToStart started aboutToEnd outermost ended ");
    EXPECT_EQ(colours(), std::pair(2, 3));
    database->undo(); // what the user did, with the answer
    EXPECT_EQ(colours(), before);
    database->redo();
    EXPECT_EQ(colours(), std::pair(2, 3));
    // Puts the colours back, so that the next event starts from the same state.
    database->undo();
  }
  database->removeTransactionReactor(&notices);
}

TEST_F(ValueListsAndUndo, ATransactionWithinAListCanBeTheOutermost) {
  struct Reactor : KvDbDatabaseReactor {
    std::function<void()> answer;
    void objectOpenedForModify(const KvDbDatabase*, const KvDbObject*) override {
      // Empties answer before calling it, because the answer opens a line for modification itself
      // and would otherwise be called again from within.
      if (answer) std::exchange(answer, nullptr)();
    }
  };
  KvStaticRxObject<Notices> notices;
  KvStaticRxObject<Reactor> reactor;
  database->addReactor(&reactor);
  database->addTransactionReactor(&notices);
  reactor.answer = [&] {
    database->startTransaction();
    setUsersColour();
    database->endTransaction();
  };
  EXPECT_EQ(giveColour(plugIns, 3), eOk);
  EXPECT_EQ(notices.all, "aboutToStart started aboutToEnd outermost ended ");
  notices.all.clear();
  // No transaction was started that this answer could abort, though a list is in progress. The
  // abort fails, the error ends the list, and colour 3 remains.
  reactor.answer = [&] { database->abortTransaction(); };
  EXPECT_EQ(giveColour(plugIns, 4), eNotApplicable);
  EXPECT_EQ(notices.all, "");
  EXPECT_EQ(colours(), std::pair(2, 3));
  database->removeTransactionReactor(&notices);
  database->removeReactor(&reactor);
}

TEST_F(ValueListsAndUndo, AreNotRecordedWhileTheApplicationHasDisabledIt) {
  database->startUndoRecord();
  setUsersColour();
  database->disableUndoRecording(true);
  const KvDbObjectId added = addLine();
  EXPECT_EQ(giveColour(added, 3), eOk);
  EXPECT_EQ(giveColour(plugIns, 4, true), eBadDxfSequence);
  const KvDbDictionaryPtr names = openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId());
  const KvUInt32 numEntries = names->numEntries();
  // This list names no entries. The count below shows that the refusal leaves those of the
  // dictionary in place, although recording is off and could not bring them back.
  const Items withoutEntries = {KvResBuf::newRb(100, L"AcDbDictionary"), KvResBuf::newRb(1001, L"ACAD"),
                                KvResBuf::newRb(62, KvInt16(4))};
  EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(names, withoutEntries); }), eBadDxfSequence);
  EXPECT_EQ(names->numEntries(), numEntries);
  database->disableUndoRecording(false);
  // Colour 4 came from the refused list: with recording off there was nothing to take it back
  // with.
  EXPECT_EQ(colours(), std::pair(2, 4));
  database->undo();
  // 256 means by layer, the colour of a new line. Undo reaches just the step made before recording
  // was disabled.
  EXPECT_EQ(colours(), std::pair(256, 4));
  EXPECT_EQ(colourOf(added), 3);
}

TEST_F(ValueListsAndUndo, ForNewObjectsLeaveTheDrawingAlone) {
  database->startUndoRecord();
  // This change and its undo leave a step to redo. Lists given to the preview, which is not in the
  // drawing, must not discard it.
  setUsersColour();
  database->undo();
  KvStaticRxObject<Notices> notices;
  database->addTransactionReactor(&notices);
  const KvDbLinePtr preview = KvDbLine::createObject();
  EXPECT_EQ(giveColour(preview, 3), eOk);
  EXPECT_EQ(giveColour(preview, 4, true), eBadDxfSequence);
  EXPECT_EQ(notices.all, "");
  EXPECT_TRUE(database->hasRedo());
  database->removeTransactionReactor(&notices);
}
