// KvDwgRecovery: repairs damaged DWG files. Leaving out damaged objects is done by the loader; this class finds objects
// without the object map, finds tables without the header, and creates new owners for objects whose owner is lost. A
// loader has a recovery only while it recovers a file.
#pragma once

#include "DwgLoader.h"
#include <set>
#include <unordered_map>

class KvDbBlockTableRecord;
class KvDbSymbolTableRecordImpl;

class KvDwgRecovery {
public:
  explicit KvDwgRecovery(KvDwgLoader& loader) : m_loader(loader) {}

  // Sets the variables to their defaults, if the header cannot be read.
  void resetVariables();
  // Creates the ids for all objects that can be found, and repairs the tables and dictionaries that lead to them.
  void recoverStructure();
  // Adds objects to their owners that no owner lists. Called after all objects that can be reached have been read.
  void placeOrphans();
  // Reports the undamaged objects that have not been read because their owner is lost.
  void reportLeftOut();
  // The same for objects that were read since others refer to them. Called after the former have been removed.
  void reportOrphans() const;
  void reportUnreadable(const KvError& error, KvUInt32 place);

  struct Orphan { // an undamaged object whose owner may be lost
    KvDbObjectId id;
    KvUInt16 type;
    bool isEntity;
    bool isOfBlock; // an entity that only a block can own
    bool hasOwnerAsReactor;
  };

private:
  KvDbDatabase* database() const { return m_loader.database(); }
  void damaged(const KvError& error, const KvString& subject = KvString(), KvMessage repair = msgRemoved) const {
    m_loader.damaged(error, subject, repair);
  }
  void noteDamaged(KvUInt64 handle, KvUInt32 place, KvUInt16 type) {
    m_damaged[handle] = type;
    m_damagedHandles[place] = handle;
  }
  void reportLost(const KvError& error, KvUInt64 handle, KvUInt16 type);
  KvDbObjectId idOf(KvUInt64 handle) const { return database()->getKvDbObjectId(handle); }
  KvDbObjectIdArray idsOf(const std::function<bool(const KvRxClass*)>& isWanted) const;

  // --- what leads to the objects
  KvDwgObjectMap recoverObjectMap();
  void recoverTables();
  void weedTable(const KvDbObjectId& tableId);
  void recoverSpaces();
  void listRecords();
  void addRecord(const KvDbObjectId& table, const KvDbObjectId& record);
  void refillTable(const KvDbObjectId& tableId);
  void recoverNamedObjects();
  void recoverEntityLists();
  void completeOldOwners();
  KvUInt64 newestOwnedBy(const KvDbObjectId& owner) const; // its handle
  bool addToOwner(const KvDbObjectId& entity);

  // --- lost owners
  void findSpaces();
  void identifySpace(KvDbObjectId& space, const KvString& name);
  bool isSpace(const KvDbObjectId& id) const { return id == m_modelSpace || id == m_paperSpace; }
  void sortByOwner(const KvDwgObjectMap& map);
  void noteNeeded(KvUInt64 handle);
  void replaceLostOwners();
  bool isUnreadableOwner(const KvDbObjectId& id);
  bool mayBeLostDictionary(const KvDbObjectId& id) const;
  // Returns false if it was neither a block nor a dictionary.
  bool replaceOwner(const KvDbObjectId& id, const std::vector<Orphan>& orphans);
  void putInPlace(KvDbObject* object, const KvDbObjectId& id);
  bool isLost(const KvDbObjectId& id) const;
  KvDbSymbolTableRecordImpl* replaceRecord(const KvDbObjectId& id, const KvChar* recordClass, const KvString& name);
  void recoverRecords(KvDbObjectIdArray& newTables);
  void replaceUsedRecords(const KvDbObjectIdArray& tables = {}); // by default, of all kinds
  void nameFirstRecord(const KvDbObjectId& table, const KvString& name);
  void replaceLostBlocks();
  void replaceLostBlock(const KvDbObjectId& id, const KvString& name);
  void nameLostBlocks();
  void refillLostOwners();
  void refillBlock(KvDbBlockTableRecord* block, const std::vector<Orphan>& orphans);
  void refillDictionary(const KvDbObjectId& id, const std::vector<Orphan>& orphans);
  void placeLostDictionaries();
  void reportMissing();

  KvDwgLoader& m_loader;
  KvDbObjectId m_modelSpace, m_paperSpace; // as the header variables have them
  // By the handle of the owner.
  std::map<KvUInt64, std::vector<Orphan>> m_orphans;       // of owners that have been replaced
  std::map<KvUInt64, std::vector<Orphan>> m_owned;         // of all others
  std::map<KvUInt64, KvUInt16> m_damaged;                  // types, by handle; 0 if not even the type can be read
  std::unordered_map<KvUInt32, KvUInt64> m_damagedHandles; // by place
  KvDwgMapRemains m_listed;                                // the object map of the file
  std::set<KvUInt64> m_found;                              // handles whose place the map does not have
  KvUInt64 m_newestListed = ~KvUInt64(0);                  // objects with higher handles are newer than an old map
  int m_numNeeded = 0;                                     // lost objects that only others name
  bool m_hasLosses = false;
};
