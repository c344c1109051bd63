// KvDwgLoader: reads a DWG file. Every record of the object map gets an id with a resolver; opening the id brings the
// object. A full load opens all that is owned at once; a partly opened drawing keeps its loader until closeInput.
#pragma once

#include "DrawingLoader.h"
#include "DwgFileStream.h"

class KvDbBlockTableRecord;

class KvDwgLoader : public KvDrawingLoader {
public:
  KvDwgLoader() : KvDrawingLoader(KvDb::kDwg) {}

  // For the resolver of the record's id. Null for an object that has erased itself and, in a recovery, for a damaged
  // one.
  KvDbObjectPtr loadObjectAt(KvUInt64 offset) override;
  void loadPreviewImg(KvThumbnailImage* image) override;
  KvResult loadObject(KvDbObjectPtr& object, const KvRxObject* resolver, int thread) override; // the calling one only
  void endDbLoading() override;

  struct Ward { // a sound record whose owner is lost
    KvDbObjectId id;
    KvUInt16 type;
    bool isEntity, hasOwnerAsReactor;
  };

private:
  void readHeader() override;
  void readObjects() override;
  KvHeaderCapacity headerCapacity() const override;

  // --- marked sections
  // `read` answers whether the section fits. False when it is lost, which only a recovery survives.
  bool readMarkedSection(KvDwgSection section, const KvDwgMark& mark, const KvString& name,
                         const std::function<bool(KvDwgByteSpan, bool countsFromBehindSize)>& read);
  bool readVariables(KvDwgByteSpan content, bool countsFromBehindSize);

  // --- objects
  void leaveOnDisk(const KvDwgObjectMap& map);
  void listRoots();
  void readAllOwned();
  std::optional<KvDwgRecordHead> headAt(KvUInt32 place);
  std::optional<KvDwgByteSpan> recordAt(KvUInt32 place, const KvDwgRecordHead& head); // none with a wrong CRC
  void renewBudget();
  KvDbObjectId readRecord(KvUInt32 place);
  bool canBeReadAgain(const KvDbObject* object) const;
  KvDbObjectPtr createObject(KvUInt16 type) const;
  void fill(KvDbObject* object, const KvDbObjectId& id, KvDwgFileReader& reader, KvUInt16 type);

  // --- recovery
  void resetVariables();
  void recoverStructure(); // what leads to the objects: map, tables, blocks and dictionaries
  KvDwgObjectMap recoverObjectMap();
  KvDbObjectIdArray idsOf(const std::function<bool(const KvRxClass*)>& isWanted);
  void recoverTables();
  void weedTable(const KvDbObjectId& tableId);
  void refillTable(const KvDbObjectId& tableId);
  void recoverNamedObjects();
  void recoverEntityLists();
  void findLostOwners(const KvDwgObjectMap& map);
  bool replaceOwner(const KvDbObjectId& id, KvUInt16 filedType); // false: it was neither block nor dictionary
  void putInPlace(KvDbObject* object, const KvDbObjectId& id);
  bool isLost(const KvDbObjectId& id) const;
  void replaceLostRecords();
  void nameLostBlocks();
  void refillLostOwners();
  void refillBlock(KvDbBlockTableRecord* block, const std::vector<Ward>& wards);
  void refillDictionary(const KvDbObjectId& id, const std::vector<Ward>& wards);
  void placeLostDictionaries();
  KvDbObjectId idOf(KvUInt64 handle) const;

  std::unique_ptr<KvDwgContainer> m_pContainer;
  bool m_hasVariables = false;
  KvUInt64 m_lastHandle = 0;
  std::vector<std::unique_ptr<KvDwgFileReader>> m_readers; // by depth: reading an object may open others
  size_t m_depth = 0;
  std::vector<KvDbObjectId> m_owners;            // that the objects read have named, to be checked for rings
  KvUInt64 m_budget = 0;                         // bytes of long records that may still be looked at
  KvDbObjectId m_paperSpace;                     // as it was when a partly opened drawing was opened
  std::map<KvUInt64, std::vector<Ward>> m_wards; // by the handle of their owner
  std::map<KvUInt64, KvUInt16> m_damagedTypes;   // by handle; 0 where not even that is left of the record
  bool m_isMapLost = false;
  bool m_readsAll = false, m_hasReadAll = false;
};
