// Editing the content of blocks and xrefs in place, with a reactor that logs, vetoes or throws.
#pragma once

#include "ApLongTransactions.h"
#include "DbLayerTableRecord.h"
#include "SameDrawings.h"
#include "TestReferences.h"

struct EditEvents : KvApLongTransactionReactor {
  std::string heard;
  std::string throwsAt;
  bool vetoes = false;
  std::function<void(KvDbObjectIdArray&)> choose = [](KvDbObjectIdArray&) {};

  void note(const std::string& event) {
    heard += event + " ";
    if (event == throwsAt) throw KvError(eWriteFailed);
  }
  void beginCheckOut(KvDbLongTransaction&, KvDbObjectIdArray& ids) override {
    choose(ids);
    if (vetoes) kvThrowIfFailed(veto());
    note("out");
  }
  void endCheckOut(KvDbLongTransaction&) override { note("isOut"); }
  void beginCheckIn(KvDbLongTransaction&) override { note("in"); }
  void endCheckIn(KvDbLongTransaction&) override { note("isIn"); }
  void abortLongTransaction(KvDbLongTransaction&) override { note("aborted"); }
};

class TestEdits : public References {
protected:
  TestEdits() { edits->addReactor(&events); }
  ~TestEdits() override { edits->removeReactor(&events); }

  static KvDbObjectIdArray entitiesOf(const KvDbObjectId& block) {
    KvDbObjectIdArray ids;
    for (const KvDbObjectId& id : openAs<KvDbBlockTableRecord>(block, KvDb::kForRead)->ids()) ids.append(id);
    return ids;
  }
  KvDbObjectId space() const { return database->getModelSpaceId(); }
  KvDbLongTransactionPtr current() const { return edits->currentLongTransaction(database).openObject(KvDb::kForWrite); }

  KvResult checkOut(KvDbObjectIdArray ids, const KvDbObjectId& reference = {}) {
    return edits->checkOut(edit, ids, space(), *refused, reference);
  }
  void expectCheckedOut(const KvDbObjectIdArray& ids, const KvDbObjectId& reference = {}) {
    EXPECT_EQ(checkOut(ids, reference), eOk);
  }
  KvResult checkIn() { return edits->checkIn(edit, *refused); }
  KvDbObjectId copyOf(const KvDbObjectId& original) const {
    KvDbIdPair pair(original);
    const auto transaction = openAs<KvDbLongTransaction>(edit, KvDb::kForRead);
    return transaction->activeIdMap()->lookup(pair) ? pair.value() : KvDbObjectId();
  }
  template<class T> KvSmartPtr<T> openCopy(const KvDbObjectId& original) const { return openAs<T>(copyOf(original)); }

  KvApLongTransactionManager* const edits = kvapLongTransactionManager();
  KvStaticRxObject<EditEvents> events;
  const KvDbIdMappingPtr refused = KvDbIdMapping::createObject();
  KvDbObjectId edit;
};
