// KvDbDictionaryImpl: the entries of a dictionary in the order in which they were added, and indexes of their names and
// ids, each made when it is first needed. An entry keeps its place while the dictionary is in memory: undo finds it
// there. A removed one leaves a hole.
#pragma once

#include "DbDictionary.h"
#include "Objects/DbObjectImpl.h"
#include "KvNameIndex.h"
#include <atomic>
#include <unordered_map>
#include <vector>

struct KvDbDictItem {
  KvString key;
  KvDbObjectId val;
  bool isHole() const { return val.isNull() && key.isEmpty(); }
};

class KvDbDictionaryImpl : public KvDbObjectImpl {
public:
  KvDbDictionaryImpl() { setDiffUndoEnabled(false); } // entries have partial records
  // --- without checks and undo
  // null for a hole; false: no such place
  static bool getByIndex(const KvDbDictionary* dictionary, KvUInt32 index, KvDbObjectId& id);
  static void clearItems(KvDbDictionary* dictionary) { implOf<KvDbDictionaryImpl>(dictionary)->clear(); }
  void cleanErasedItems();
  void forgetIds() override { clear(); }
  bool isTreatElementsAsHard() const { return m_isHard; }
  void setTreatElementsAsHard(bool hard) { m_isHard = hard; }
  static KvDbDictionaryIteratorPtr newIterator(const KvDbDictionary* dictionary, KvRx::DictIterType type,
                                               bool skipErased);

  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

private:
  enum UndoCode : KvInt16 { kUndoAdded = 0, kUndoReplaced = 1, kUndoRemoved = 2, kUndoRenamed = 3 };
  static constexpr KvInt64 kNotFound = -1;

  // --- entries; places are those in m_items
  KvInt64 find(const KvString& key) const;
  KvInt64 find(const KvDbObjectId& id) const; // the first that has it
  void clear();
  void append(const KvString& key, const KvDbObjectId& id); // the index is made anew later
  void insert(const KvString& key, const KvDbObjectId& id, size_t place);
  void removeAt(size_t place);
  size_t nextPlace(); // after the last entry: holes there are given up
  void setId(size_t place, const KvDbObjectId& id);
  void sort() const;
  void indexIds() const;
  std::vector<KvUInt32> sortedPlaces() const;

  // --- names that begin with '*'
  KvString checkAnonym(const KvString& name); // the next name of the dictionary's own in place of such a name
  KvString freeKey(const KvString& name);     // the same, but none that is taken

  // --- changes with their undo records. Keys are taken as they are; places count after announceChange.
  static KvDbDwgFiler* wrUndo(KvDbDictionary* dictionary, UndoCode code); // null: nothing is recorded
  static void add(KvDbDictionary* dictionary, const KvString& key, const KvDbObjectId& id, size_t place);
  static void replace(KvDbDictionary* dictionary, size_t place, const KvDbObjectId& id);
  static void remove(KvDbDictionary* dictionary, KvInt64 place);
  static bool rename(KvDbDictionary* dictionary, const KvString& oldKey, const KvString& newKey);

  std::vector<KvDbDictItem> m_items;
  mutable KvNameIndex<KvString::lessnocase> m_names;
  mutable std::atomic<bool> m_sorted{true}; // m_names holds the names of all entries
  mutable std::unordered_multimap<KvDbStub*, size_t> m_places;
  mutable std::atomic<bool> m_idsIndexed{false}; // m_places holds the ids of all entries
  KvUInt32 m_numEntries = 0;
  KvInt32 m_anonymousNames = 0;
  KvDb::DuplicateRecordCloning m_mergeStyle = KvDb::kDrcIgnore;
  bool m_isHard = false;
  bool m_isNewToEntries = false; // which do not know it as their owner and reactor yet
  friend class KvDbDictionary;
  friend class DictionaryIterator;
};
