// KvDbObjectContextDataManager: the context data of an entity, for example its position at each annotation scale. Most
// entities have none, and no manager. The data are grouped by the collection to which their contexts belong.
//
// The data in the manager are the ones that count. For files, copies of them are entries of dictionaries in the
// extension dictionary of the entity. Adding and removing data changes these dictionaries at once, with undo records.
// Changed values are copied when the entity is closed, without undo records: after undo, they are copied again.
#pragma once

#include "DbObjectContextData.h"
#include <map>
#include <memory>
#include <vector>

class KvDbDictionary;

// The data for the contexts of one collection, in the order in which they were added. Data whose scale has been removed
// from the drawing remain here, in case it returns, but count as missing.
class KvDbContextDataSubManager {
public:
  explicit KvDbContextDataSubManager(const KvString& collectionName) : m_name(collectionName) {}
  virtual ~KvDbContextDataSubManager() = default;
  const KvString& name() const { return m_name; }

  bool hasContext(const KvDbObjectContext& context) const { return findContextData(context.uniqueIdentifier()) >= 0; }
  int getDataCount() const { return static_cast<int>(m_entries.size()); }
  KvDbObjectContextDataPtr getContextData(const KvDbObjectContext& context) const; // null if there are none
  KvDbObjectContextDataPtr getDefaultContextData() const;                          // null if none are marked
  KvDbObjectContextDataPtr defaultOrFirst() const;                                 // null if there are none

  // Of data that are in a database, adds a copy. Ignores null, and data without a context. Does not check whether there
  // are data for the context already.
  void addContextData(KvDbObjectContextData* data);
  // Also erases the copy in the dictionary. If the data were the default, the first remaining ones become the default.
  // Returns eKeyNotFound if there are none for the context.
  virtual KvResult removeContextData(const KvDbObjectContext& context);
  void removeAllContextData(bool withDefault);
  KvResult setDefaultContext(const KvDbObjectContext& context); // returns eKeyNotFound if there are no data for it
  void updateCopies(const KvDbDatabase* drawing) const;         // in the dictionary

private:
  struct Entry {
    KvDbObjectId id; // of the copy in the dictionary; null if there is none yet
    KvDbObjectContextDataPtr data;
  };
  int findContextData(std::intptr_t contextId) const; // -1 if there are none
  bool isFiledIn(const KvDbObjectId& dictionary) const;
  void fileIn(KvDbDictionary* dictionary, const KvDbObject* owner);
  void eraseCopy(const KvDbObjectId& id) const;

  std::vector<Entry> m_entries;
  KvString m_name;
  KvDbObjectId m_dictionaryId;

  friend class KvDbObjectContextDataManager;
  friend class KvDbObjectContextDataIterator;
};

class KvDbObjectContextDataManager {
public:
  KvDbObjectContextDataManager() = default;
  KvDbObjectContextDataManager(const KvDbObjectContextDataManager&) = delete;
  KvDbObjectContextDataManager& operator=(const KvDbObjectContextDataManager&) = delete;
  virtual ~KvDbObjectContextDataManager() = default;

  virtual KvDbContextDataSubManager* getSubManager(const KvString& collectionName) const; // null if there is none
  // Takes over the ownership. If there is one of that name, returns eDuplicateKey, and the caller remains the owner.
  KvResult addSubManager(KvDbContextDataSubManager* subManager);
  KvDbContextDataSubManager& ensureSubManager(const KvString& collectionName);
  bool isEmpty() const { return m_subManagers.empty(); }

  // Reads the data from the extension dictionary. Entries of unknown classes remain there unread.
  void updateFromExtensionDictionary(const KvDbObject* owner);
  // Makes the dictionaries contain the same data, and erases others. Returns eNotInDatabase if the owner is in none.
  KvResult saveToExtensionDictionary(KvDbObject* owner);
  // Called when the owner is closed after a change.
  void updateExtensionDictionary(KvDbObject* owner);

  // For all filers except those of files. A collection that the filer's database does not have is left out.
  KvResult dwgOutFields(KvDbDwgFiler* filer) const;
  KvResult dwgInFields(KvDbDwgFiler* filer);
  void clear();             // keeps the collections
  bool isGivenAway() const; // whether another object has got the extension dictionary that contains the data

private:
  bool isFiled() const;
  void removeDictionary(const KvDbObject* owner);

  std::map<KvString, std::unique_ptr<KvDbContextDataSubManager>> m_subManagers;
  KvDbObjectId m_dictionaryId;
};

// for (KvDbObjectContextDataIterator it(subManager); !it.done(); it.next()) use(it.contextData());
class KvDbObjectContextDataIterator {
public:
  explicit KvDbObjectContextDataIterator(const KvDbContextDataSubManager* subManager) // may be null
      : m_pEntries(subManager ? &subManager->m_entries : nullptr) {}
  bool done() const { return !m_pEntries || m_current >= m_pEntries->size(); }
  bool next() {
    if (!done()) ++m_current;
    return !done();
  }
  KvDbObjectContextDataPtr contextData() const { return (*m_pEntries)[m_current].data; }

private:
  const std::vector<KvDbContextDataSubManager::Entry>* m_pEntries;
  size_t m_current = 0;
};
