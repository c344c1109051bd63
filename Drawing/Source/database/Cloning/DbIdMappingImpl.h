// KvDbIdMappingImpl: the pairs in the order in which their keys came, and a hash table of their places. Its settings
// are open to the library's own copies.
#pragma once

#include "CopyFrame.h"
#include "DbIdMapping.h"
#include <optional>
#include <vector>

class KvDbIdMappingImpl : public KvDbIdMapping {
public:
  KV_DECLARE_MEMBERS(KvDbIdMappingImpl);
  enum WblockKind : int { kOfObjects = 0, kOfDatabase = 1, kOfBlock = 2 };
  static KvSmartPtr<KvDbIdMappingImpl> createObject(KvDbDatabase* origin, KvDbDatabase* destination,
                                                    KvDb::DeepCloneType context,
                                                    KvDb::DuplicateRecordCloning rule = KvDb::kDrcIgnore,
                                                    WblockKind kind = kOfObjects);

  void assign(const KvDbIdPair& pair) override;
  bool lookup(KvDbIdPair& pair) const override;
  bool remove(const KvDbObjectId& key) override;
  void removeAll();
  void expect(size_t more); // makes room for that many keys at once
  KvDbIdMappingIterPtr newIterator() override;
  KvDbDatabase* destDb() const override { return m_pDestDb ? m_pDestDb : m_pOrigDb; }
  void setDestDb(KvDbDatabase* database) override { m_pDestDb = database; }
  KvDbDatabase* origDb() const override { return m_pOrigDb; }
  KvDbObjectId insertingXrefBlockId() const override { return m_insertingXrefBlockId; }
  KvDb::DeepCloneType deepCloneContext() const override { return m_context; }
  KvDb::DuplicateRecordCloning duplicateRecordCloning() const override { return m_rule; }

  KvDbDatabase *m_pOrigDb = nullptr, *m_pDestDb = nullptr;
  KvDb::DeepCloneType m_context = KvDb::kDcChosenObjects;
  KvDb::DuplicateRecordCloning m_rule = KvDb::kDrcIgnore;
  WblockKind m_wblockKind = kOfObjects;
  KvDbObjectId m_insertingXrefBlockId;
  // Of a copy that may take several calls; it stays when that has ended.
  std::optional<KvDbCopyTransaction> m_transaction;

private:
  struct Entry {
    [[no_unique_address]] KvDbIdPair pair; // the mark fits in behind its flags
    bool isRemoved = false;
  };
  size_t slotOf(const KvDbStub* key) const; // that has its entry, or would get it
  void setSlots(size_t count);

  std::vector<Entry> m_entries;
  std::vector<KvUInt32> m_slots = std::vector<KvUInt32>(16); // the place of an entry + 1; 0: free. A power of two.
  friend class KvDbIdMappingIterImpl;
};
using KvDbIdMappingImplPtr = KvSmartPtr<KvDbIdMappingImpl>;

// --- for any mapping

KvDbIdPair kvdbPairOf(const KvDbIdMapping& idMap, const KvDbObjectId& key); // without value and flags when it has none

// `visit` gets a pair of its own. Keys that come meanwhile are visited too.
template<class Visit> void kvdbForEachPair(KvDbIdMapping& idMap, Visit visit) {
  const KvDbIdMappingIterPtr it = idMap.newIterator();
  KvDbIdPair pair;
  for (it->start(); !it->done(); it->next()) {
    it->getPair(pair);
    visit(pair);
  }
}
