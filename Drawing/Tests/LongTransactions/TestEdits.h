// Editing the content of blocks and xrefs in place, with a reactor that logs, vetoes or throws.
#pragma once

#include "ApLongTransactions.h"
#include "DbLayerTableRecord.h"
#include "DbXrecord.h"
#include "SameDrawings.h"
#include "TestReferences.h"

// The table of layers still lists the erased one, a block that has had attribute definitions keeps a mark, and the
// header has the time of the last change.
inline testing::AssertionResult sameButForTraces(const DrawingImage& before, const DrawingImage& after,
                                                 const DrawingImage::Excuse& excuse = {}) {
  return sameDrawings(before, after, [&](const DrawingImage::Difference& each) {
    // The default excuse is empty, so it is tested before it is called. The mark on a block is
    // excused only from 0 to 1, so the order of before and after matters.
    return (excuse && excuse(each)) || isTimeOfSave(each) || each.name.starts_with("AcDbLayerTable(") ||
           (each.name.starts_with("AcDbBlockTableRecord(") && each.first == "0" && each.second == "1");
  });
}

// Links between objects: a handle in extended data, and a pointer in an xrecord.
inline void link(const KvDbObjectId& from, const KvDbObjectId& to, int pointerCode = 330) {
  const KvDbObjectPtr object = from.safeOpenObject(KvDb::kForWrite);
  // Extended data needs a registered application name, so this comes before setXData.
  from.database()->newRegApp(L"LINKS");
  const KvResBufPtr data = KvResBuf::newRb(1001, L"LINKS");
  data->setNext(KvResBuf::newRb(1005, to));
  object->setXData(data);
  // The group code decides the kind of pointer: 330 is a soft one, 340 a hard one.
  EXPECT_EQ(object->createXrecord(L"LINK")->setFromRbChain(KvResBuf::newRb(pointerCode, to)), eOk);
}
// The object to which both links lead. Fails if they differ.
inline KvDbObjectId linkOf(const KvDbObjectId& id) {
  const KvDbObjectPtr object = id.safeOpenObject();
  KvDbDatabase* const drawing = object->database();
  // The first item of the extended data is the application name, so the handle is in the next. It
  // is looked up in the object's own drawing, wherever that object was copied to. Expects an
  // object on which link() has been used, or a copy of one.
  const KvDbObjectId byHandle = drawing->getKvDbObjectId(object->xData(L"LINKS")->next()->getHandle());
  const KvDbObjectId pointer = KvDbXrecord::open(object, L"LINK", KvDb::kForRead)->rbChain()->getObjectId(drawing);
  EXPECT_EQ(byHandle, pointer);
  return pointer;
}

struct EditEvents : KvApLongTransactionReactor {
  std::string heard;
  std::string throwsAt;
  bool vetoes = false;
  std::function<void(KvDbObjectIdArray&)> choose = [](KvDbObjectIdArray&) {};

  void note(const std::string& event) {
    // Logged before the throw, so the failing event is in the text too. Names must not contain
    // spaces, since RandomEdits splits the text at them.
    heard += event + " ";
    if (event == throwsAt) throw KvError(eWriteFailed);
  }
  void beginCheckOut(KvDbLongTransaction&, KvDbObjectIdArray& ids) override {
    // choose sees the ids first and may change them. A veto throws before the note, so a refused
    // check-out does not log "out".
    choose(ids);
    if (vetoes) kvThrowIfFailed(veto());
    note("out");
  }
  void endCheckOut(KvDbLongTransaction&) override { note("isOut"); }
  void beginCheckIn(KvDbLongTransaction&) override { note("in"); }
  void endCheckIn(KvDbLongTransaction&) override { note("isIn"); }
  void abortLongTransaction(KvDbLongTransaction&) override { note("aborted"); }
};

// Fixture for one edit at a time: checkOut stores the transaction in edit, which checkIn and
// copyOf then use. The logging reactor is registered for as long as the fixture lives.
class TestEdits : public References {
protected:
  TestEdits() { edits->addReactor(&events); }
  ~TestEdits() override { edits->removeReactor(&events); }

  testing::AssertionResult isAsIn(const DrawingImage& before) const {
    return sameButForTraces(before, DrawingImage(database));
  }

  static KvDbObjectIdArray entitiesOf(const KvDbObjectId& block) {
    KvDbObjectIdArray ids;
    for (const KvDbObjectId& id : openAs<KvDbBlockTableRecord>(block, KvDb::kForRead)->ids()) ids.append(id);
    return ids;
  }
  KvDbObjectId space() const { return database->getModelSpaceId(); }
  // Opened for writing, so the result should not be held while something else opens the
  // transaction.
  KvDbLongTransactionPtr current() const { return edits->currentLongTransaction(database).openObject(KvDb::kForWrite); }

  // Takes the ids by value, so the caller's array remains as it was, whatever a reactor chooses.
  KvResult checkOut(KvDbObjectIdArray ids, const KvDbObjectId& reference = {}) {
    return edits->checkOut(edit, ids, space(), *refused, reference);
  }
  void expectCheckedOut(const KvDbObjectIdArray& ids, const KvDbObjectId& reference = {}) {
    EXPECT_EQ(checkOut(ids, reference), eOk);
  }
  KvResult checkIn() { return edits->checkIn(edit, *refused); }
  KvDbObjectId copyOf(const KvDbObjectId& original) const {
    // The pair starts with the original as its key, and lookup fills in the copy. Gives a null id
    // if the original is not part of the edit.
    KvDbIdPair pair(original);
    const auto transaction = openAs<KvDbLongTransaction>(edit, KvDb::kForRead);
    return transaction->activeIdMap()->lookup(pair) ? pair.value() : KvDbObjectId();
  }
  template<class T> KvSmartPtr<T> openCopy(const KvDbObjectId& original) const { return openAs<T>(copyOf(original)); }

  KvApLongTransactionManager* const edits = kvapLongTransactionManager();
  KvStaticRxObject<EditEvents> events;
  // Passed to both check-out and check-in, so it is shared by all edits of a test.
  const KvDbIdMappingPtr refused = KvDbIdMapping::createObject();
  KvDbObjectId edit;
};
