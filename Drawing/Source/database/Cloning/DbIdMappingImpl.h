// KvDbIdMappingImpl: the pairs in the order in which their keys were added, and a hash table of their positions. The
// library's own copy operations access its settings directly.
#pragma once

#include "Undo/AllOrNothing.h"
#include "DbIdMapping.h"
#include <map>
#include <optional>
#include <unordered_map>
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
  bool hasValue(const KvDbObjectId& value) const; // compares all pairs
  void expect(size_t more);                       // reserves memory for that many further keys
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
  // By xref of the source and of the destination: whether both show the same file. With null for the second one,
  // whether any xref of the destination does.
  std::map<std::pair<KvDbStub*, KvDbStub*>, bool> m_isSameXref;
  std::unordered_map<KvDbStub*, KvDbObjectIdArray> m_layersByXref; // of the source; empty until one is copied
  // of a copy operation that may take several calls; kept after it has ended
  std::optional<KvDbAtomicChange> m_transaction;

private:
  struct Entry {
    [[no_unique_address]] KvDbIdPair pair; // lets isRemoved use the padding after the flags of the pair
    bool isRemoved = false;
  };
  size_t slotOf(const KvDbStub* key) const; // the slot that has the key, or a free one for it
  void setSlots(size_t count);

  std::vector<Entry> m_entries;
  // Position of the entry + 1, or 0 if free; the size is a power of two.
  std::vector<KvUInt32> m_slots = std::vector<KvUInt32>(16);
  friend class KvDbIdMappingIterImpl;
};
using KvDbIdMappingImplPtr = KvSmartPtr<KvDbIdMappingImpl>;

// --- for all mappings

// Returns a pair without value and flags if there is none.
KvDbIdPair kvdbPairOf(const KvDbIdMapping& idMap, const KvDbObjectId& key);

// Calls `visit` with a copy of each pair. Pairs that are added meanwhile are visited too.
template<class Visit> void kvdbForEachPair(KvDbIdMapping& idMap, Visit visit) {
  const KvDbIdMappingIterPtr it = idMap.newIterator();
  KvDbIdPair pair;
  for (it->start(); !it->done(); it->next()) {
    it->getPair(pair);
    visit(pair);
  }
}
