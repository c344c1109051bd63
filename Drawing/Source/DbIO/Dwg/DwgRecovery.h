// KvDwgRecovery: repairs damaged DWG files. Leaving out damaged objects is done by the loader; this class finds objects
// without the object map, finds tables without the header, and creates new owners for objects whose owner is lost. A
// loader has a recovery only while it recovers a file.
#pragma once

#include "DwgLoader.h"

class KvDbBlockTableRecord;

class KvDwgRecovery {
public:
  explicit KvDwgRecovery(KvDwgLoader& loader) : m_loader(loader) {}

  // Sets the variables to their defaults, if the header cannot be read.
  void resetVariables();
  // Creates the ids for all objects that can be found, and repairs the tables and dictionaries that lead to them.
  void recoverStructure();
  // Adds objects to their owners that no owner lists. Called after all objects that can be reached have been read.
  void placeOrphans();

  struct Orphan { // an undamaged object whose owner is lost
    KvDbObjectId id;
    KvUInt16 type;
    bool isEntity, hasOwnerAsReactor;
  };

private:
  KvDbDatabase* database() const { return m_loader.database(); }
  void damaged(const KvError& error, const KvString& subject = KvString(), KvMessage repair = msgRemoved) const {
    m_loader.damaged(error, subject, repair);
  }
  KvDbObjectId idOf(KvUInt64 handle) const { return database()->getKvDbObjectId(handle); }
  KvDbObjectIdArray idsOf(const std::function<bool(const KvRxClass*)>& isWanted);

  // --- what leads to the objects
  KvDwgObjectMap recoverObjectMap();
  void recoverTables();
  void weedTable(const KvDbObjectId& tableId);
  void recoverSpaces(const KvDbObjectId& modelSpace,
                     const KvDbObjectId& paperSpace); // as the header variables have them
  void listRecords();
  void addRecord(const KvDbObjectId& table, const KvDbObjectId& record);
  void refillTable(const KvDbObjectId& tableId);
  void recoverNamedObjects();
  void recoverEntityLists();

  // --- lost owners
  void findLostOwners(const KvDwgObjectMap& map);
  bool mayBeLostDictionary(const KvDbObjectId& id) const;
  bool replaceOwner(const KvDbObjectId& id); // false if it was neither a block nor a dictionary
  void putInPlace(KvDbObject* object, const KvDbObjectId& id);
  bool isLost(const KvDbObjectId& id) const;
  void replaceLostRecords();
  void nameLostBlocks();
  void refillLostOwners();
  void refillBlock(KvDbBlockTableRecord* block, const std::vector<Orphan>& orphans);
  void refillDictionary(const KvDbObjectId& id, const std::vector<Orphan>& orphans);
  void placeLostDictionaries();

  KvDwgLoader& m_loader;
  std::map<KvUInt64, std::vector<Orphan>> m_orphans; // by the handle of the owner
  std::map<KvUInt64, KvUInt16> m_damagedTypes;       // by handle; 0 if not even the type can be read
  bool m_isMapLost = false;
};
