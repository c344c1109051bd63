// KvDwgRecovery: what the recovery of a damaged DWG file does beyond leaving damaged objects out. It finds records
// without the object map and tables without the header, and gives objects whose owner is lost a new one. A loader has
// one only while it recovers a file.
#pragma once

#include "DwgLoader.h"

class KvDbBlockTableRecord;

class KvDwgRecovery {
public:
  explicit KvDwgRecovery(KvDwgLoader& loader) : m_loader(loader) {}

  void resetVariables();   // to their defaults, when the header cannot be read
  void recoverStructure(); // in place of the object map: what leads to the objects
  void placeOrphans();     // when all that the recovered structure leads to has been read

  struct Orphan { // a sound object whose owner is lost
    KvDbObjectId id;
    KvUInt16 type;
    bool isEntity, hasOwnerAsReactor;
  };

private:
  KvDbDatabase* database() const { return m_loader.database(); }
  void damaged(const KvError& error, const KvString& subject = KvString()) const { m_loader.damaged(error, subject); }
  KvDbObjectId idOf(KvUInt64 handle) const { return database()->getKvDbObjectId(handle); }
  KvDbObjectIdArray idsOf(const std::function<bool(const KvRxClass*)>& isWanted);

  // --- what leads to the objects
  KvDwgObjectMap recoverObjectMap();
  void recoverTables();
  void weedTable(const KvDbObjectId& tableId);
  void refillTable(const KvDbObjectId& tableId);
  void recoverNamedObjects();
  void recoverEntityLists();

  // --- lost owners
  void findLostOwners(const KvDwgObjectMap& map);
  bool replaceOwner(const KvDbObjectId& id, KvUInt16 filedType); // false when it was neither block nor dictionary
  void putInPlace(KvDbObject* object, const KvDbObjectId& id);
  bool isLost(const KvDbObjectId& id) const;
  void replaceLostRecords();
  void nameLostBlocks();
  void refillLostOwners();
  void refillBlock(KvDbBlockTableRecord* block, const std::vector<Orphan>& orphans);
  void refillDictionary(const KvDbObjectId& id, const std::vector<Orphan>& orphans);
  void placeLostDictionaries();

  KvDwgLoader& m_loader;
  std::map<KvUInt64, std::vector<Orphan>> m_orphans; // by the handle of their owner
  std::map<KvUInt64, KvUInt16> m_damagedTypes;       // by handle; 0 where the record has not even a type
  bool m_isMapLost = false;
};
