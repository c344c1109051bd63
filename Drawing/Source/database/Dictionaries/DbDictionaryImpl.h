// KvDbDictionaryImpl: the entries of a dictionary in the order in which they were added, with indexes by name and by
// id, which are created when they are first needed. An entry keeps its position in m_items while the dictionary is in
// memory, because undo records refer to it. A removed entry leaves a hole.
#pragma once

#include "DbDictionary.h"
#include "Objects/DbObjectImpl.h"
#include "Objects/ErasedRow.h"
#include "KvNameIndex.h"
#include <atomic>
#include <map>
#include <unordered_map>
#include <vector>

struct KvDbDictItem {
  KvString key;
  KvDbObjectId val;
  bool isHole() const { return val.isNull() && (key.isEmpty() || isUnfiledHole()); }
  // The hole of an entry that was removed by loading or by a conversion. Files contain only the other holes.
  bool isUnfiledHole() const { return val.isNull() && key == kUnfiled; }
  static constexpr KvChar kUnfiled[] = L"*"; // no key of an entry: these names get a number
};

class KvDbDictionaryImpl : public KvDbObjectImpl {
public:
  KvDbDictionaryImpl() { setDiffUndoEnabled(false); } // entries have undo records of their own
  // --- these functions neither check the open mode nor write undo
  // Returns false if the index is too large. The id of a hole is null.
  static bool getByIndex(const KvDbDictionary* dictionary, KvUInt32 index, KvDbObjectId& id);
  // An entry whose object is erased stays until the object closes, in a transaction until its end. KvDbDictionary
  // passes over it; this function does not. Whoever adds a missing standard entry must know of it, since an abort
  // restores it.
  static KvDbObjectId listedAt(const KvDbDictionary* dictionary, const KvString& key); // null if there is none
  static void clearItems(KvDbDictionary* dictionary) { implOf<KvDbDictionaryImpl>(dictionary)->clear(); }
  void forgetIds() override { clear(); }
  bool isTreatElementsAsHard() const { return m_isHard; }
  void setTreatElementsAsHard(bool hard) { m_isHard = hard; }
  // Removes the entry and erases its object, which is no longer referenced. An object of another owner stays: damaged
  // files can list any object, even a table of the drawing.
  static void eraseEntry(KvDbDictionary* dictionary, const KvString& key);
  static KvDbDictionaryIteratorPtr newIterator(const KvDbDictionary* dictionary, KvRx::DictIterType type,
                                               bool skipErased);

  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  void audit(KvObjectAudit& audit) override;

private:
  enum UndoCode : KvInt16 { kUndoAdded = 0, kUndoReplaced = 1, kUndoRemoved = 2, kUndoRenamed = 3 };
  static constexpr KvInt64 kNotFound = -1;

  // --- entries. `place` is an index in m_items.
  KvInt64 find(const KvString& key) const;
  KvInt64 findUnerased(const KvString& key) const;
  KvInt64 find(const KvDbObjectId& id) const; // the first entry with this id
  void clear();
  void append(const KvString& key, const KvDbObjectId& id); // invalidates the index
  void insert(const KvString& key, const KvDbObjectId& id, size_t place);
  void removeAt(size_t place);
  KvInt64 nextLive(KvInt64 place, bool isForward) const; // see KvErasedRow
  size_t nextPlace();                                    // the place after the last entry; removes holes at the end
  void setId(size_t place, const KvDbObjectId& id);
  void sort() const;
  void indexIds() const;
  std::vector<KvUInt32> sortedPlaces() const;

  // --- names that begin with "*"
  KvString checkAnonym(const KvString& name); // replaces such a name by the next generated one
  KvString freeKey(const KvString& name);     // also skips names that are in use
  void noteFree(const KvString& key);         // so that suggestName finds it again

  // --- changes with their undo records. The keys must be final. Call announceChange before determining a place.
  static KvDbDwgFiler* wrUndo(KvDbDictionary* dictionary, UndoCode code); // null if nothing has to be recorded
  static void add(KvDbDictionary* dictionary, const KvString& key, const KvDbObjectId& id, size_t place);
  static void replace(KvDbDictionary* dictionary, size_t place, const KvDbObjectId& id);
  static void remove(KvDbDictionary* dictionary, KvInt64 place);
  static bool rename(KvDbDictionary* dictionary, const KvString& oldKey, const KvString& newKey);
  static void change(KvDbDictionary* dictionary, const std::vector<KvDbDictItem>& listed); // into these entries

  std::vector<KvDbDictItem> m_items;
  KvErasedRow m_erased;
  mutable KvNameIndex<KvString::lessnocase> m_names;
  mutable std::atomic<bool> m_sorted{true}; // m_names contains the names of all entries
  mutable std::unordered_multimap<KvDbStub*, size_t> m_places;
  mutable std::atomic<bool> m_idsIndexed{false}; // m_places contains the ids of all entries
  struct Suggestions {                           // of suggestName with this length
    int maxLength = 0;
    std::map<KvString, int, KvString::lessnocase> numbers; // all names with lower numbers are in use
  };
  mutable Suggestions m_suggestions;
  KvUInt32 m_numEntries = 0;
  KvInt32 m_anonymousNames = 0;
  KvDb::DuplicateRecordCloning m_mergeStyle = KvDb::kDrcIgnore;
  bool m_isHard = false;
  bool m_isNewToEntries = false; // it is not yet the owner and reactor of its entries
  friend class KvDbDictionary;
  friend class KvDbDictionaryIteratorImpl;
};
