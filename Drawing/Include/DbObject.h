// KvDbObject: base of every persistent object of a drawing. An object is opened through its id, changed through setters
// that call assertWriteEnabled first, and closed by letting its pointer go:
//
//   KvDbObjectPtr line = id.safeOpenObject(KvDb::kForWrite);   // throws when it cannot be opened
//   ...
//   line.release();                                            // closes; reactors hear what changed
//
// A class of your own derives from it, files its fields in dwgOutFields/dwgInFields, and is declared with
// KV_DECLARE_MEMBERS and KV_CONS_DEFINE_MEMBERS(X, KvDbObject, KvDbNewObject<X>).
#pragma once

#include "DbObjectId.h"
#include "DbTypes.h"
#include "Gi/KvGiDrawable.h"
#include "KvArray.h"
#include "KvBlocks.h"

class KvDbDatabase;
class KvDbDwgFiler;
class KvDbDxfFiler;
class KvDbField;
class KvDbFiler;
class KvDbIdMapping;
class KvDbIdPair;
class KvDbObject;
class KvDbObjectImpl;
class KvDbObjectReactor;
class KvResBuf;
class KvBinaryData;
class KvDbAuditInfo;
class KvDbXrecord;
class KvGeMatrix3d;

using KvDbObjectPtr = KvSmartPtr<KvDbObject>;
using KvResBufPtr = KvSmartPtr<KvResBuf>;

class KvDbObject : public KvGiDrawable {
public:
  KV_DECLARE_MEMBERS(KvDbObject);
  KV_BLOCK_OPERATORS();
  ~KvDbObject() override;

  // --- counting: the release of the last open reference closes the object
  void addRef() override;
  void release() override;
  long numRefs() const override;

  // --- identity; these need the object open for read (eNotOpenForRead)
  KvDbObjectId objectId() const;
  KvDbStub* id() const override;
  KvDbHandle getDbHandle() const;
  KvDbHandle handle() const { return getDbHandle(); }
  KvDbDatabase* database() const;
  KvDbObjectId ownerId() const;
  virtual void setOwnerId(const KvDbObjectId& owner); // eNotInDatabase for an object without an id
  bool isDBRO() const;                                // resident in a database
  bool isPersistent() const override;

  // --- open state
  KvResult upgradeOpen(); // open for read: for write as well; the code of a refused opening
  void downgradeOpen();   // sends the notices of what changed; stays open for read
  bool isReadEnabled() const;
  bool isWriteEnabled() const;
  bool isNotifyEnabled() const;
  bool isModified() const;
  bool isModifiedGraphics() const;
  bool isModifiedXData() const;
  bool isNewObject() const;
  bool isNotifying() const;
  bool isUndoing() const;
  bool isReallyClosing() const;
  bool isTransactionResident() const;
  bool isKvDbObjectIdsInFlux() const;
  bool isAProxy() const;
  bool isErased() const;
  bool isEraseStatusToggled() const;
  void assertReadEnabled() const;   // eNotOpenForRead
  void assertNotifyEnabled() const; // eNotOpenForNotify
  // Every setter calls this before it touches a field. fullImage: undo keeps the whole object; otherwise the caller
  // writes its old values to undoFiler(). recordChange false: only checks. KvError_WithId eNotOpenForWrite for an
  // object not open for write; eNoDatabase when a reactor that hears of the change lets the drawing go.
  void assertWriteEnabled(bool fullImage = true, bool recordChange = true);

  // --- erasing and exchanging
  KvResult erase(bool erasing = true); // eNoDatabase when not resident; a veto's own code; eOk when nothing is to do
  void handOverTo(KvDbObject* newObject, bool keepXData = true, bool keepExtDict = true);
  void swapIdWith(const KvDbObjectId& otherId, bool swapXData = false, bool swapExtDict = false);

  // --- copying; clone() makes a new object of the same drawing, without an id. Fields and extended data are copied;
  // id, owner, reactors and extension dictionary stay. Both throw eWrongType, and eDifferentDatabase for another
  // drawing's.
  void copyFrom(const KvRxObject* source) override;  // of the very same class
  virtual void copyMeFrom(const KvRxObject* source); // also of a derived class

  // --- copies with ids of their own; see KvDbDatabase::deepCloneObjects. The answer is null when the mapping has the
  // object's counterpart already. A copy names the originals, its ids are "in flux", until kvdbTranslateClonedIds. A
  // primary one is the owner's; any other has come along, and follows the owner of its original.
  // Within the drawing, with all that it owns; eNoDatabase, eDifferentDatabase.
  virtual KvDbObjectPtr deepClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary = true) const;
  // Into the mapping's destination, with all that it needs; eInvalidOwner for an owner that lies elsewhere.
  virtual KvDbObjectPtr wblockClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary = true) const;
  // A copy that came without its owner joins this one. Where it leaves its place to what is there, or takes that one's
  // id, the pair tells. Here for dictionaries; eInvalidOwner for other owners.
  virtual void appendToOwner(KvDbIdPair& pair, KvDbObject* owner, KvDbIdMapping& idMap);
  void setKvDbObjectIdsInFlux();

  // --- reactors: transient ones live in memory, persistent ones are objects of the drawing
  void addReactor(KvDbObjectReactor* reactor) const;
  void removeReactor(KvDbObjectReactor* reactor) const;
  KvArray<KvSmartPtr<KvDbObjectReactor>> getTransientReactors() const;
  virtual void addPersistentReactor(const KvDbObjectId& id);
  virtual void removePersistentReactor(const KvDbObjectId& id);
  bool hasPersistentReactor(const KvDbObjectId& id) const;
  KvDbObjectIdArray getPersistentReactors() const;

  // --- extension dictionary: what others keep with the object, by name
  void createExtensionDictionary(); // if it has none; eNoDatabase outside a drawing, eNotOpenForWrite
  KvDbObjectId extensionDictionary() const;
  bool releaseExtensionDictionary(); // erases an empty one; false when there are entries
  // The xrecord of that name in it, made if there is none; an old one gets the merge style.
  KvSmartPtr<KvDbXrecord> createXrecord(const KvString& name, KvDb::DuplicateRecordCloning style = KvDb::kDrcIgnore);
  // Bytes under a name, in such an xrecord. eInvalidInput for an empty name, eNoDatabase for setting them outside a
  // drawing; there are none, and that is eOk, where nobody has set them.
  KvResult setBinaryData(const KvString& name, const KvBinaryData& data);
  KvResult getBinaryData(const KvString& name, KvBinaryData& data) const;

  // --- fields (DbField.h), by name. They come along when the object joins a drawing; until then new ones have no id.
  bool hasFields() const;
  KvDbObjectId getField(const KvString& name) const; // null when there is none, as the next three
  KvDbObjectPtr getField(const KvString& name, KvDb::OpenMode mode) const;
  KvDbObjectId getFieldDictionary() const;
  KvDbObjectPtr getFieldDictionary(KvDb::OpenMode mode) const;
  virtual KvDbObjectId setField(const KvString& name, KvDbField* field); // erases the one it replaces; eInvalidInput
  virtual KvResult removeField(const KvDbObjectId& id);                  // eInvalidInput for null
  virtual KvDbObjectId removeField(const KvString& name);

  // --- filing: the whole object, and the fields of each class (call the base class's version first)
  void dwgOut(KvDbDwgFiler* filer) const;
  KvResult dwgIn(KvDbDwgFiler* filer);
  virtual void dxfOut(KvDbDxfFiler* filer) const;
  virtual KvResult dxfIn(KvDbDxfFiler* filer);
  virtual KvResult dwgInFields(KvDbDwgFiler* filer);
  virtual void dwgOutFields(KvDbDwgFiler* filer) const;
  virtual KvResult dxfInFields(KvDbDxfFiler* filer);
  virtual void dxfOutFields(KvDbDxfFiler* filer) const;
  virtual KvResult dxfInFields_R12(KvDbDxfFiler* filer);
  virtual void dxfOutFields_R12(KvDbDxfFiler* filer) const;
  virtual KvDb::DuplicateRecordCloning mergeStyle() const;
  // The version whose fields the object has in the filer: the filer's own, but for some classes none older than the
  // class. The release is told with the former only.
  virtual KvDb::DwgVersion getObjectSaveVersion(const KvDbFiler* filer, KvDb::MaintReleaseVer* release = nullptr) const;

  bool hasSaveVersionOverride() const; // it is of such a class
  void setHasSaveVersionOverride(bool on);
  virtual KvRxClass* saveAsClass(KvRxClass* cls) const; // the class under whose name an object of `cls` is written

  // --- conversion: whoever saves or loads calls these on the object, open for write. Each acts once in a save or a
  // load, and not at all outside a drawing.
  void convertForSave(KvDb::DwgVersion version);
  virtual void composeForLoad(KvDb::SaveType type, KvDb::DwgVersion version, KvDbAuditInfo* auditInfo);
  // A class that the version does not know answers a new object, or names one of the drawing in replaceId. That one
  // gets the id, and the extended data unless exchangeXData is cleared. Null here; the first form asks the second.
  virtual KvDbObjectPtr decomposeForSave(KvDb::SaveType type, KvDb::DwgVersion version, KvDbObjectId& replaceId,
                                         bool& exchangeXData);
  virtual KvDbObjectPtr decomposeForSave(KvDb::DwgVersion version, KvDbObjectId& replaceId, bool& exchangeXData);

  // --- audit: reports and counts what is wrong with the object, and repairs it where the context asks for that, which
  // needs the object open for write (eNotOpenForWrite). A sound object stays untouched. eNoDatabase outside a drawing.
  virtual void audit(KvDbAuditInfo* auditInfo);

  // --- extended data (see DbXData.h), as lists of values
  // without a name: of all applications; null: there is none
  virtual KvResBufPtr xData(const KvChar* appName = nullptr) const;
  // Replaces the data of the applications in the list, each 1001 with its values; one without values has none any more.
  // KvError_InvalidResBuf for a list that begins otherwise, eRegAppNotFound, and KvError_XdataSizeExceeded from 16384
  // bytes on; applications before the one that failed have their new data.
  virtual void setXData(const KvResBuf* list);
  bool hasXData(const KvChar* appName = nullptr) const;
  void xDataTransformBy(const KvGeMatrix3d& matrix); // moves its points and distances with the object

  // --- undo
  void disableUndoRecording(bool disable); // nests; use KvDbUndoRecordingOff where you can
  // For a setter that keeps its old values instead of the whole object, in place of assertWriteEnabled. Write them to
  // the filer, which is null when no record is due; applyPartialUndo gets `cls` and reads the code (16 bits), then
  // them.
  KvDbDwgFiler* beginUndoRecord(KvRxClass* cls, int code);
  KvDbDwgFiler* undoFiler(); // after assertWriteEnabled(false, true); null when no partial record is due
  virtual void applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls);

// --- what an object hears as somebody's persistent reactor
#define KV_OBJECT_EVENT(name, parameters, arguments) virtual void name parameters;
#include "DbObjectEvents.def"
  virtual void objectClosed(const KvDbObjectId&) {}
  virtual void goodbye(const KvDbObject*) {}

  // --- modification travels to the owner
  virtual void recvPropagateModify(const KvDbObject* subObject);
  virtual void xmitPropagateModify() const;

  // --- graphics
  void setGsNode(KvGsCache* node) override;
  KvGsCache* gsNode() const override;
  KvResult getClassID(void* classId) const; // writes the 16 bytes of a GUID that names the kind of object

protected:
  KvDbObject();
  explicit KvDbObject(KvDbObjectImpl* impl);

  // --- hooks of derived classes; a code other than eOk refuses
  virtual KvResult subOpen(KvDb::OpenMode mode);
  virtual void subClose();
  virtual KvResult subErase(bool erasing);
  virtual void subHandOverTo(KvDbObject* newObject);
  virtual void subSwapIdWith(const KvDbObjectId& otherId, bool swapXData, bool swapExtDict);
  virtual KvResult subGetClassID(void* classId) const;
  virtual KvDbObjectPtr subDeepClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const;
  virtual KvDbObjectPtr subWblockClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const;

  KvDbObjectImpl* m_pImpl; // owned

private:
  // All that opening for read and closing touch lies here, not in the record one cache miss further.
  KvUInt32 getFlags(KvUInt32 mask) const { return m_flags.load(std::memory_order_relaxed) & mask; }
  void setFlags(KvUInt32 mask, KvUInt32 value) {
    m_flags.store(getFlags(~mask) | (value & mask), std::memory_order_relaxed);
  }
  KvRefCounter m_nRefCounter{1};
  std::atomic<KvUInt32> m_flags; // changed by one thread at a time, read by all that have the object open

  friend class KvDbDatabase;
  friend class KvDbObjectImpl;
  friend class KvDbObjectOverrule;
  friend class KvDbPropertiesOverrule;
  friend class KvDbSystemInternals;
};

// Creates objects that count themselves; the third argument of KV_CONS_DEFINE_MEMBERS for database classes.
template<class X> struct KvDbNewObject {
  static KvSmartPtr<X> createObject() { return KvSmartPtr<X>(new X, kKvRxAttach); }
};

// Declares a persistent class of the library's own modules, whose data lies in a Record that hosts do not see: the
// members of every runtime class, a constructor for all, and one for derived classes that bring a record of their own.
#define KV_DB_DECLARE_OBJECT(X, Record)                                                                                \
protected:                                                                                                             \
  using Impl = class Record;                                                                                           \
  explicit X(Impl* impl);                                                                                              \
                                                                                                                       \
public:                                                                                                                \
  X();                                                                                                                 \
  KV_DECLARE_MEMBERS(X)

// Switches undo recording of one object off while it lives.
class KvDbUndoRecordingOff {
public:
  explicit KvDbUndoRecordingOff(KvDbObject* object) : m_pObject(object) { m_pObject->disableUndoRecording(true); }
  ~KvDbUndoRecordingOff() { m_pObject->disableUndoRecording(false); }
  KvDbUndoRecordingOff(const KvDbUndoRecordingOff&) = delete;
  KvDbUndoRecordingOff& operator=(const KvDbUndoRecordingOff&) = delete;

private:
  KvDbObjectPtr m_pObject;
};
