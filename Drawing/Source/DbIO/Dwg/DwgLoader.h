// KvDwgLoader: reads a DWG file. Every entry of the object map gets an id with a resolver, which reads the object when
// the id is opened. A full load then opens all objects that have an owner; a partially opened drawing keeps its loader
// until closeInput is called, or longer if paging needs it; see KvDbDrawingPages::keepLoader.
#pragma once

#include "DrawingLoader.h"
#include "DwgFileStream.h"
#include "DwgWorkers.h"
#include "KvScopedValue.h"

class KvDwgRecovery;

class KvDwgLoader : public KvDrawingLoader {
public:
  KvDwgLoader();
  ~KvDwgLoader() override;

  // Called by the resolver of an id. Returns null for an object that has erased itself and, in a recovery, for a
  // damaged one.
  KvDbObjectPtr loadObjectAt(KvUInt64 offset) override;
  void loadPreviewImg(KvThumbnailImage* image) override;
  // On a worker thread, the resolver keeps the object, and `object` does not change. Returns eNotHandled if the loading
  // thread must read the object, and eNotApplicable for resolvers of other loaders.
  KvResult loadObject(KvDbObjectPtr& object, const KvRxObject* resolver, int thread) override;
  KvSmartPtr<KvApcAtom> beginMTLoading(int threads, KvDbObjectIterator* objects, KvMTLoadReactor* reactor) override;
  void endMTLoading() override;
  void endDbLoading() override;
  void addReference(KvDbObjectId id, KvDb::ReferenceType type) override {
    if (!m_hasReadAll) KvDrawingLoader::addReference(id, type); // the marks may be those of a saver later
  }

  // The flags that an id gets when its object has been read. The object must be open for read. With kComposedMark it is
  // complete: composing would not change it. This is so for most entities.
  KvUInt32 flagsAfterReading(const KvDbObject* object) const;

private:
  friend KvDwgRecovery;

  void readHeader() override;
  void readObjects() override;
  KvSupportedHeaderVariables headerCapacity() const override;

  // --- marked sections
  // `read` returns false or throws KvError_DwgObjectImproperlyRead if the content does not fit. In a recovery this
  // returns false for a damaged section; otherwise it throws.
  bool readMarkedSection(KvDwgSection section, const KvDwgMark& mark, const KvString& name,
                         const std::function<bool(KvDwgByteSpan content)>& read);
  bool readVariables(KvDwgByteSpan content);

  // --- objects
  int threadsFor(size_t objects) const;
  void leaveOnDisk(const KvDwgObjectMap& map);
  void listRoots();
  void readForWorkers();
  void readAllOwned();
  std::optional<KvDwgRecordHead> headAt(KvUInt32 place);
  std::optional<KvDwgByteSpan> recordAt(KvUInt32 place, const KvDwgRecordHead& head); // none if the CRC is wrong
  void renewBudget();
  KvDbObjectId readRecord(KvUInt32 place);
  void adoptListedObjects();
  void adopt(KvObjMTLoadResolver& resolver); // takes over the object that a worker has read
  struct FileRecord {
    KvUInt32 place, length;
    KvUInt16 type;
    bool wasErased = false; // the object has erased itself while it was read
  };
  void noteRead(KvDbObject* object, const KvDbObjectId& id, const FileRecord& record);
  void noteRecord(const KvDbObjectId& id, KvUInt32 length);
  bool canBeReadAgain(const KvDbObject* object) const;
  bool equalsFileRecord(const KvDbObject* object) const;
  void noteFile(); // for saving in place
  void closeFile();
  KvDbObjectPtr createObject(KvUInt16 type) const;
  void fill(KvDbObject* object, const KvDbObjectId& id, KvDwgFileReader& reader, FileRecord record);

  std::unique_ptr<KvDwgContainer> m_pContainer;
  std::unique_ptr<KvDwgRecovery> m_pRecovery; // null unless the drawing is being recovered
  bool m_hasVariables = false;
  KvUInt64 m_lastHandle = 0;
  KvSmartPtr<KvDwgWorkers> m_pWorkers;                     // null unless several threads are reading objects
  std::vector<std::unique_ptr<KvDwgFileReader>> m_readers; // one for each level: reading an object may open others
  size_t m_depth = 0;
  std::vector<KvDbObjectId> m_owners; // owners of the objects that have been read, to be checked for cycles
  KvUInt64 m_budget = 0;              // how many bytes of long file records may still be checked
  KvDbObjectId m_paperSpace;          // the paper space of the file, for a partially opened drawing
  std::optional<KvScopedValue<KvDbObjectId>> m_sheetOfTheFile; // makes it the current one while threads read
  bool m_readsAll = false, m_hasReadAll = false;
  KvUInt64 m_bytesRead = 0;            // of file records, each counted once
  KvUInt32 m_placeReadAgain = 0;       // of the object that is being read again after it was unloaded
  bool m_hasDroppedReferences = false; // an object without an owner was dropped to which others refer
};
