// KvDxfFileLoader: reads a DXF text file. The whole text is in memory. Its sections and tables are read in the order in
// which they depend on each other, regardless of their order in the file.
#pragma once

#include "../DrawingLoader.h"
#include "DbDxfLoader.h"
#include "DxfClassNames.h"
#include "DxfHeader.h"
#include "DxfOutline.h"
#include "DbBlockTableRecord.h"
#include <map>
#include <set>
#include <unordered_set>

class KvDbSymbolTable;
struct KvProxyStuff;

class KvDxfFileLoader : public KvDrawingLoader, private KvDbDxfLoader {
public:
  KvDxfFileLoader() : KvDrawingLoader(KvDb::kDxf) {}

  bool supportsPartialLoading() const override { return false; }
  KvDbDxfLoader* castToDxfLoader() override { return this; }
  // Reads the next object and returns it open for write. Returns null for an object that has erased itself and, in a
  // recovery, for a damaged one.
  KvDbObjectPtr loadObjectAt(KvUInt64) override;
  void loadPreviewImg(KvThumbnailImage* image) override;

private:
  void addResolver(DxfLoadResolver* resolver) override { m_resolvers.emplace_back(resolver); }
  KvDbObjectId objectBeingRead() const override { return m_beingRead; }
  KvRxClass* classNamed(const KvString& dxfName) const override { return m_classNames.anyNamed(dxfName.toUtf8()); }
  bool isFirstReport(const KvString& text) override { return m_complaints.insert(text).second; }

  void readHeader() override;
  void readObjects() override;
  KvSupportedHeaderVariables headerCapacity() const override;
  void resolveNames() override;

  // --- sections
  // Calls `read` until the filer has reached the end of the section.
  template<class Read> void forEachIn(std::string_view section, Read read);
  void loadText();
  void takeVersion();
  void readVariable();
  void readClass();
  void readTables();
  void readTable(KvDbHardOwnershipId& id, KvRxClass* cls, bool hasHead);
  void addSpaces();
  void readBlock();
  void takeBlockEnd(const KvDbObjectId& block);
  void readEntity(const KvDbObjectId& block); // if `block` is null, the entity specifies its space
  bool isPart(const KvDbObjectId& entity, const KvDbObjectId& owner);
  bool giveToProxy(const KvDbObjectId& part, const KvDbObjectId& owner); // returns false if there is none
  void takePartsFromBlocks();
  void readNonGraphical();
  void dropForeignEntries();
  void adoptOrphans();
  bool hasBulkData(); // that is lost, since it is not read

  // --- recovery; see DxfRecovery.cpp
  template<class Look> void lookAt(size_t record, Look look) const; // with each of its groups, until that returns true
  KvString nameOfRecordAt(size_t place) const;                      // its handle; empty if it has none
  KvUInt64 ownerNamedAt(size_t record) const;                       // 0 if it names none
  enum BlockEnd { kOwn, kLost, kLostWithSection };
  BlockEnd endOfBlock(KvUInt64 blockRecord) const; // of the block whose beginning has just been read
  void recoverBlockRecords();
  KvString freePaperSpaceName();
  void recoverBlockRecord(KvUInt64 handle, const KvString& name);
  void addBlock(const KvDbObjectId& id, const KvString& name);
  void renameBlock(const KvDbObjectId& id, const KvString& name);
  KvDbObjectId blockWithoutBegin();
  KvDbObjectId blockWithHandle(KvUInt64 handle) const; // null if there is none
  void recoverEntity(const KvDbObjectId& surrounding); // the block in which it stands, if any
  void recoverBetweenBlocks();
  void skipOrphan();

  // --- damaged dictionaries; see DxfLostDictionaries.cpp
  struct DictionaryEntry {
    KvDbObjectId id;
    KvString key; // empty if it is lost
  };
  using EntriesByOwner = std::map<KvUInt64, std::vector<DictionaryEntry>>; // by the handle of their dictionary
  std::map<KvUInt64, KvString> keysInText() const;                         // by the handles of the entries
  EntriesByOwner entriesByOwner() const;
  KvDbObjectId missingRoot(const EntriesByOwner& entries);
  void dropWrongOwners() const;
  void dropListed(EntriesByOwner& entriesByOwner) const;
  void replaceDictionary(const KvDbObjectId& id);
  bool restoreHandle(KvDbObjectId& id, const KvDbObjectId& former);
  void restoreHandles();
  void recoverDictionaries();
  void correctKeys(const KvDbObjectId& root);
  void placeDictionaries();

  // --- objects
  // Returns false if the object is damaged; the filer is then at the next object.
  template<class Read> bool attempt(Read read);
  // Calls `attempt` until `step` returns false or the filer has reached its end.
  template<class Step> void repeat(Step step);
  KvRxClass* classOfRecord(); // the class of the object whose name has just been read
  KvDbHandle handleOfRecord(const KvDbObject* object) const;
  // The following functions concern the object whose name has just been read.
  bool isLeftover(const KvDbObjectId& id); // `id` is that of its handle, which another object has
  void reportSharedHandle(const KvDbObjectId& id, bool isOfLeftover);
  KvDbObjectPtr createObject(KvRxClass* cls);              // with its handle; returns null for a leftover
  KvDb::DwgVersion formOf(const KvDbObject* object) const; // the version that determines the groups of the object
  bool readFields(KvDbObject* object);                     // false if the object has erased itself
  bool mayStandHere(const KvRxClass* cls) const;
  void findWrappedClass(KvProxyStuff& stuff); // for the proxy whose name has just been read
  void drop(KvDbObject* object);
  void closeObjects();
  KvError errorHere(const KvString& what) const { return m_lines.errorAt(m_filer.item().begin, what); }

  KvDxfLines m_lines;
  KvDxfOutline m_outline;
  KvDxfTextFiler m_filer{this};
  KvDxfHeaderReader m_header;
  KvDxfClassNames m_classNames;
  std::deque<KvSmartPtr<DxfLoadResolver>> m_resolvers;
  std::vector<KvDbObjectPtr> m_open; // until the caller has given them an owner
  std::vector<KvDbObjectId> m_nonGraphical;
  std::vector<KvDbObjectId> m_withoutBlock;  // block references whose block a resolver may still find
  const KvDbSymbolTable* m_pTable = nullptr; // the table that is being read
  KvDbBlockTableRecordPtr m_pBlock;          // the block to which the last entity was added
  KvDbObjectId m_lastEntity;                 // that entity
  KvDbObjectId m_partsOwner;                 // that was asked for last
  std::unordered_set<KvDbStub*> m_parts;     // what that owns if it is an entity itself
  std::map<KvUInt64, std::unordered_set<KvDbStub*>> m_ownersOfLeftovers; // by handle, with what they own themselves
  struct EarlyEntity {
    KvDbObjectId entity, owner;
  };
  std::vector<EarlyEntity> m_beforeOwner;  // entities whose owner had not been read yet
  std::string_view m_section;              // the section that is being read
  const KvRxClass* m_pLastClass = nullptr; // the last class that is valid in this section
  std::set<KvString> m_complaints;
  KvDbObjectId m_beingRead;
  bool m_hasSharedHandles = false; // the application has been warned
  int m_depth = 0;
  int m_nextPaperSpace = 0; // the number of the next name to be tried
  // --- in a recovery
  std::vector<KvDbObjectId> m_newDictionaries;
  std::unordered_set<KvDbStub*> m_sharedIds; // whose handle several objects have
  KvDbObjectId m_blockWithoutBegin; // for the entities that are being read; null if they have not lost its beginning
  bool m_isAfterDamage = false, m_isBetweenBlocks = false;
};
