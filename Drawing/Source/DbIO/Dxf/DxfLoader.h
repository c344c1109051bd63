// KvDxfFileLoader: reads a DXF text file. The whole text lies in memory, and its sections and tables are read in the
// order in which they need each other, whatever the file's own.
#pragma once

#include "../DrawingLoader.h"
#include "DbDxfLoader.h"
#include "DxfClassNames.h"
#include "DxfHeader.h"
#include "DxfOutline.h"
#include "DbBlockTableRecord.h"
#include <set>

class KvDbSymbolTable;
struct KvProxyStuff;

class KvDxfFileLoader : public KvDrawingLoader, private KvDbDxfLoader {
public:
  KvDxfFileLoader() : KvDrawingLoader(KvDb::kDxf) {}

  bool supportsPartialLoading() const override { return false; }
  KvDbDxfLoader* castToDxfLoader() override { return this; }
  // The next record, open for write. Null for one that has erased itself and, in a recovery, for a damaged one.
  KvDbObjectPtr loadObjectAt(KvUInt64) override;
  void loadPreviewImg(KvThumbnailImage* image) override;

private:
  void addResolver(DxfLoadResolver* resolver) override { m_resolvers.emplace_back(resolver); }
  KvDbObjectId objectBeingRead() const override { return m_beingRead; }
  KvRxClass* classNamed(const KvString& dxfName) const override { return m_classNames.anyNamed(dxfName.toUtf8()); }
  bool isNewComplaint(const KvString& text) override { return m_complaints.insert(text).second; }

  void readHeader() override;
  void readObjects() override;
  KvHeaderCapacity headerCapacity() const override;
  void resolveNames() override;

  // --- sections
  template<class Read> void forEachIn(std::string_view section, Read read); // until the filer is at its end
  void loadText();
  void takeVersion();
  void readVariable();
  void readClass();
  void readTables();
  void readTable(KvDbHardOwnershipId& id, KvRxClass* cls);
  void addSpaces();
  void readBlock();
  void readEntity(const KvDbObjectId& block); // null: of the space that it names
  void readNonGraphical();
  void dropForeignEntries();
  void adoptOrphans();

  // --- records
  template<class Read> bool attempt(Read read); // false when it has met damage: the filer is at the next record then
  template<class Step> void repeat(Step step);  // attempts it until it answers false, or the filer is at its end
  KvRxClass* classOfRecord();                   // whose name has just been read
  KvDbHandle handleOfRecord(const KvDbObject* object) const;
  KvDbObjectPtr createObject(KvRxClass* cls); // with the handle of the record whose name has just been read
  KvDb::DwgVersion formOf(const KvDbObject* object) const; // the version whose groups its record has
  bool readFields(KvDbObject* object);                     // false when it has erased itself
  bool mayStandHere(const KvRxClass* cls) const;
  void findWrappedClass(KvProxyStuff& stuff); // of the proxy whose name has just been read
  void drop(KvDbObject* object);
  void closeObjects();
  KvError errorHere(const KvString& what) const { return m_lines.errorAt(m_filer.item().begin, what); }

  KvDxfLines m_lines;
  KvDxfOutline m_outline;
  KvDxfTextFiler m_filer{this};
  KvDxfHeaderReader m_header;
  KvDxfClassNames m_classNames;
  std::deque<KvSmartPtr<DxfLoadResolver>> m_resolvers;
  std::vector<KvDbObjectPtr> m_open; // until who asked for them has put them in their places
  std::vector<KvDbObjectId> m_nonGraphical;
  std::vector<KvDbObjectId> m_withoutBlock;  // references that a resolver may still give one
  const KvDbSymbolTable* m_pTable = nullptr; // that is being read
  KvDbBlockTableRecordPtr m_pBlock;          // that has got the last entity
  std::string_view m_section;                // that is being read
  const KvRxClass* m_pLastClass = nullptr;   // that was found to belong there
  std::set<KvString> m_complaints;
  KvDbObjectId m_beingRead;
  int m_depth = 0;
};
