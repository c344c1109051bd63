// KvDbObjectImpl: the implementation object of a persistent object, with its data. The reference counter and the flag
// word are stored in the KvDbObject itself, which does not exist yet in the constructor of an implementation object. So
// constructors may set only the flags of the class; the others get their first values from initialFlags().
#pragma once

#include "Module/ClassTable.h"
#include "DbObject.h"
#include "DbObjectReactor.h"
#include "KvBinaryData.h"
#include "KvRxOverrule.h"
#include "DrawingIds.h"
#include "IndexedIds.h"
#include "Undo/PartialRecord.h"
#include <atomic>
#include <memory>

class KvDbDictionary;
class KvDbObjectContextDataManager;
class KvEntityContainer;
class KvObjectAudit;
struct KvProxyStuff;
template<class App> class KvXDataBase;
struct KvDbXDataRegApp;
using KvDbXData = KvXDataBase<KvDbXDataRegApp>;

class KvDbObjectImpl {
public:
  KV_BLOCK_OPERATORS();
  KvDbObjectImpl();
  virtual ~KvDbObjectImpl();
  KvDbObjectImpl(const KvDbObjectImpl&) = delete;
  KvDbObjectImpl& operator=(const KvDbObjectImpl&) = delete;

  // --- flags of the class
  bool isAProxy() const { return m_isAProxy; }
  void setAProxy(bool on) { m_isAProxy = on; }
  bool isDiffUndoEnabled() const { return m_isDiffUndoEnabled; }
  void setDiffUndoEnabled(bool on) { m_isDiffUndoEnabled = on; }
  bool isHasSaveVersionOverride() const { return m_hasSaveVersionOverride; }
  void setHasSaveVersionOverride(bool on) { m_hasSaveVersionOverride = on; }

  // --- flag word. Closing the object clears the bits in kPerOpening.
  enum Flags : KvUInt32 {
    kIdsInFlux = 0x00002,
    kReadExclusive = 0x00004,
    kBeingRecorded = 0x00008, // it is being written for undo; what it changes in itself meanwhile is not recorded
    kDiffUndoSaved = 0x00010,
    kHasDsData = 0x00020,
    kModifiedGraphics = 0x00080,
    kModifiedXData = 0x00100,
    kNewObject = 0x00200,
    kNotifyEnabled = 0x00400,
    kNotifying = 0x00800,
    kReadEnabled = 0x01000,
    kUndoing = 0x02000,
    kWriteEnabled = 0x04000,
    kErasedAtOpening = 0x08000,
    kTransactionResident = 0x10000,
    kModifiedItself = 0x20000,
    kUndoAppend = 0x40000,
    kAnnouncing = 0x80000, // reactors are being notified of a change; the object must stay in its database
    kDiffRedoSaved = 0x100000,
    kHasUndoState = 0x200000,  // transaction levels or a disable count are set, which closing must reset
    kBeingRead = 0x400000,     // from a file or a page: what the object sets is no change of the drawing
    kQueuedOnClose = 0x800000, // the database removes closed objects from memory; see Paging/DbPager.h
    kPerOpening = 0x7FF80 | kHasUndoState | kBeingRead,
    kOpenMarks = kReadEnabled | kWriteEnabled | kNotifyEnabled,
    kInitialFlags = kModifiedItself | kWriteEnabled | kReadEnabled | kNewObject | kHasUndoState
  };
#define KV_OBJECT_FLAG(getter, setter, bit)                                                                            \
  bool getter() const { return getFlags(bit) != 0; }                                                                   \
  void setter(bool on) { setFlags(bit, on ? KvUInt32(bit) : 0u); }
  KV_OBJECT_FLAG(isKvDbObjectIdsInFlux, setKvDbObjectIdsInFlux, kIdsInFlux)
  KV_OBJECT_FLAG(isReadExclusive, setReadExclusive, kReadExclusive)
  KV_OBJECT_FLAG(isBeingRecorded, setBeingRecorded, kBeingRecorded)
  KV_OBJECT_FLAG(isHasDsData, setHasDsData, kHasDsData)
  KV_OBJECT_FLAG(isModifiedGraphics, setModifiedGraphics, kModifiedGraphics)
  KV_OBJECT_FLAG(isModifiedXData, setModifiedXData, kModifiedXData)
  KV_OBJECT_FLAG(isNewObject, setNewObject, kNewObject)
  KV_OBJECT_FLAG(isNotifyEnabled, setNotifyEnabled, kNotifyEnabled)
  KV_OBJECT_FLAG(isNotifying, setNotifying, kNotifying)
  KV_OBJECT_FLAG(isReadEnabled, setReadEnabled, kReadEnabled)
  KV_OBJECT_FLAG(isUndoing, setUndoing, kUndoing)
  KV_OBJECT_FLAG(isWriteEnabled, setWriteEnabled, kWriteEnabled)
  KV_OBJECT_FLAG(isErasedAtOpening, setErasedAtOpening, kErasedAtOpening)
  KV_OBJECT_FLAG(isTransactionResident, setTransactionResident, kTransactionResident)
  KV_OBJECT_FLAG(isModifiedItself, setModifiedItself, kModifiedItself)
  KV_OBJECT_FLAG(isUndoAppend, setUndoAppend, kUndoAppend)
  KV_OBJECT_FLAG(isAnnouncing, setAnnouncing, kAnnouncing)
#undef KV_OBJECT_FLAG
  bool isModified() const { return getFlags(kModifiedItself | kModifiedGraphics) != 0; }
  bool isBeingRead() const { return getFlags(kBeingRead) != 0; }
  void setBeingRead() { setFlags(kBeingRead, kBeingRead); } // until the object is closed
  bool isOpenForChanges() const { return getFlags(kWriteEnabled | kBeingRead) == kWriteEnabled; }

  void setOpenMode(KvDb::OpenMode mode) { // adds the bits of the mode; kNotOpen clears kPerOpening
    if (mode != KvDb::kNotOpen) return addOpenMode(mode);
    setFlags(kPerOpening, 0);
    m_transSavedIn = m_transModifiedIn = -1;
    m_undoRecordingDisabled.store(0, std::memory_order_relaxed);
  }
  void addOpenMode(KvDb::OpenMode mode, KvUInt32 more = 0) {
    if (mode == KvDb::kForWrite) more |= kReadEnabled | kWriteEnabled;
    if (mode == KvDb::kForRead) more |= kReadEnabled;
    if (mode == KvDb::kForNotify) more |= kOpenMarks;
    setFlags(more, more);
  }
  KvDb::OpenMode getOpenMode() const;

  // --- identity
  KvDbObjectId& objectId() { return m_id; }
  const KvDbObjectId& objectId() const { return m_id; }
  bool isDBRO() const { return !m_id.isNull(); }
  // Also set for an object that has left its database, until that is destroyed; then null.
  KvDbDatabase* database() const { return m_pIds ? m_pIds->drawing() : nullptr; }
  void setDatabase(KvDbDatabase* database);
  void joinDrawing(KvDbDatabase* database); // the same for a new object, whose extended data can have handles
  const KvDrawingIds::Holder& drawingIds() const { return m_pIds; }
  void setDrawingIds(KvDrawingIds::Holder ids) { std::swap(m_pIds, ids); } // of a new object
  // For a new object that may refer to several drawings: these ids stay valid when their drawing is closed.
  void keepIds(const KvDrawingIds::Holder& ids);
  void forgetUnusedIds(); // of closed drawings, if it refers to none of them any more
  KvDbObjectId ownerId() const;
  void setOwnerId(const KvDbObjectId& owner); // writes no undo record
  // Changes the owner with an undo record, but neither opens the object for write nor notifies its reactors. `id` must
  // not be null.
  static void changeOwner(const KvDbObjectId& id, const KvDbObjectId& owner);
  static void updateOwnedObjects(KvDbObject* owner, const KvDbObjectId& ownerId); // the same for all that it owns
  KvDbObject* getObject() const;
  // Releases a pointer to an object that its stub holds and that has been closed already, which is faster.
  static void releaseClosed(KvDbObjectPtr& object) { --object.detach()->m_nRefCounter; }
  bool isLoading() const;
  bool isReallyClosing() const { return m_pObject->m_nRefCounter == (isDBRO() ? 2 : 1); }
  bool isEraseStatusToggled() const;
  virtual void setErased(bool erased);

  // --- undo and transactions
  int transSavedIn() const { return m_transSavedIn; }
  void enterUndoStep(KvInt32 step) { // forgets an image that was saved in another step
    if (m_undoStep == step) return;
    m_undoStep = step;
    m_transSavedIn = -1;
  }
  void setTransSavedIn(int level) {
    noteUndoState();
    m_transSavedIn = level;
  }
  int transModifiedIn() const { return m_transModifiedIn; }
  void setTransModifiedIn(int level) {
    noteUndoState();
    m_transModifiedIn = level;
  }
  bool isUndoRecordingDisabled() const {
    return getFlags(kIdsInFlux | kBeingRecorded) != 0 || m_undoRecordingDisabled != 0;
  }
  void disableUndoRecording(bool disable); // calls nest; an `enable` without a `disable` is ignored
  // Whether the newest record of the object in the undo or redo history is a difference from the present state.
  bool isDiffSaved() const { return getFlags(kDiffUndoSaved | kDiffRedoSaved) != 0; }
  bool isDiffSaved(bool redo) const { return getFlags(redo ? kDiffRedoSaved : kDiffUndoSaved) != 0; }
  void setDiffSaved(bool redo, bool saved) {
    const KvUInt32 mask = redo ? kDiffRedoSaved : kDiffUndoSaved;
    setFlags(mask, saved ? mask : 0);
  }

  // --- leaving memory; see Paging/DbPager.h
  static bool canLeaveMemory(const KvDbStubExt* id); // nobody has the object open, and a page can contain it
  // What closing leaves unchanged and dwgOut does not write.
  KvUInt32 lastingFlags() const {
    return getFlags(~KvUInt32(kPerOpening)) | (m_isDiffUndoEnabled ? 1u << 30 : 0) |
           (m_hasSaveVersionOverride ? 1u << 31 : 0);
  }
  void restoreLastingFlags(KvUInt32 flags) {
    m_isDiffUndoEnabled = flags >> 30 & 1;
    m_hasSaveVersionOverride = flags >> 31;
    setFlags(~KvUInt32(0), flags & ~(3u << 30));
  }
  KvGsCache* exchangeGsNode(KvGsCache* node) { return std::exchange(m_pGsNode, node); }
  bool hasGsNode() const { return m_pGsNode != nullptr; }
  bool hasTransientReactors() const { return !extras().transientReactors.isEmpty(); }
  KvArray<KvSmartPtr<KvDbObjectReactor>> takeTransientReactors() { return takeExtra(&Extras::transientReactors); }
  void setTransientReactors(const KvArray<KvSmartPtr<KvDbObjectReactor>>& reactors) {
    setExtra(&Extras::transientReactors, reactors);
  }

  // --- place in the file that the object was read from
  KvUInt64 getStreamOffset() const { return extras().streamOffset; }
  void setStreamOffset(KvUInt64 offset) { setExtra(&Extras::streamOffset, offset); }
  KvUInt64 getStreamSize() const { return extras().streamSize; }
  void setStreamSize(KvUInt64 size) { setExtra(&Extras::streamSize, size); }

  // --- opening; see KvDbObjectId::openObject
  // Whether objects can be opened without further checks: there are no overrules, and no database in the process is
  // used by several threads or is restoring an earlier state.
  static bool canOpenDirectly() {
    return s_numSpecialStates.load(std::memory_order_relaxed) == 0 && !KvRxOverrule::isOverruling();
  }
  // Call it with 1 when a database enters one of these states, and with -1 when it leaves it.
  static void countSpecialStates(int change) { s_numSpecialStates.fetch_add(change, std::memory_order_relaxed); }
  static KvResult openForRead(KvDbObject* object, KvDbObjectPtr& empty); // only if canOpenDirectly()
  static KvResult openLoaded(KvDbObject* object, KvDbObjectPtr& result, KvDb::OpenMode mode, bool isErased);
  static KvResult openStub(KvDbStubExt* stub, KvDbObjectPtr& result, KvDb::OpenMode mode, bool openErased,
                           KvDb::OpenMode* previousMode = nullptr);
  static KvResult openStubLocked(KvDbDatabase* database, KvDbStubExt* stub, KvDbObjectPtr& result, KvDb::OpenMode mode,
                                 bool openErased);

  // --- copying between objects of matching classes; checks nothing. Copies the extended data too if the classes
  // differ.
  using WriteFields = void (*)(const KvDbObject* source, KvDbDwgFiler* filer);
  using ReadFields = KvResult (*)(KvDbObject* target, KvDbDwgFiler* filer);
  static void copyFields(const KvDbObject* source, KvDbObject* target, WriteFields write, ReadFields read);

  // --- replacing the object of an id; see KvDbObject::handOverTo
  static void handOverTo(KvDbObject* oldObject, KvDbObject* newObject, bool keepXData, bool keepExtDict,
                         bool updateOwnedIds);

// --- notifications: transient reactors in order, then persistent ones
#define KV_OBJECT_EVENT(name, parameters, arguments) static void fire_##name parameters;
#include "DbObjectEvents.def"
  static void fire_goodbye(const KvDbObject* object); // notifies transient reactors only
  static void fire_objectClosed(const KvDbObject* object);

  // Notifies reactors of an object's first change, as assertWriteEnabled does. Reactors may change anything in
  // response. So an operation that reads the object before it changes it must call this before it reads.
  static void announceChange(KvDbObject* object);
  static void announceFirstChange(KvDbObject* object); // called from Undo/ChangeGate.cpp

  // For callers outside the database: notify the KvDbEvalWatcherPE of the first object's class about the other object.
  static void modified(KvDbObject* object, const KvDbObject* associatedObject);
  static void openedForModify(KvDbObject* object, const KvDbObject* associatedObject);

  // --- partial undo records of the object base; replayed by KvDbObject::applyPartialUndo
  enum UndoCode : KvInt16 {
    kUndoErased = 0,
    kUndoUnerased = 1,
    kUndoAppended = 2,
    kUndoUnappended = 3,
    kUndoHandOver = 4,
    kUndoSwap = 5, // + 1 with extended data, + 2 with extension dictionaries
    kUndoXlateIds = 10,
    kUndoSubObjModified = 11,
    kUndoXData = 12,
    kUndoReactorAdded = 13,
    kUndoReactorRemoved = 14,
    kUndoAnnotation = 15,
    kUndoOwner = 16
  };
  // Writes a partial record even if undo has an image of the object already: for changes that reading the image back
  // would not reverse. Returns null if no record is due.
  static KvDbDwgFiler* beginForcedUndoRecord(KvDbObject* object, KvRxClass* cls, int code);
  static void wrEraseUndo(KvDbObject* object, bool erased);
  static void wrHandOverUndo(KvDbObject* oldObject);
  static void wrSwapUndo(KvDbObject* object, const KvDbObjectId& other, bool xData, bool extDict);
  static void wrXDataUndo(KvDbObject* object);
  // For an entity that leaves the list of its block when it is erased: undo puts it back at the same position.
  static void wrEraseUndoHistory(const KvDbObjectId& id, const KvDbObjectId& ownerId, bool erasing);
  void undoLeavingList(KvDbDwgFiler* filer);
  void undoErase(KvDbObject* object, bool erasing); // throws the error if the object refuses
  static void undoHandOver(KvDbObject* object, KvDbDwgFiler* filer);
  void undoXlateIds(KvDbObject* object, KvDbDwgFiler* filer);

  // --- extension dictionary
  // Returns the new dictionary, open for write: a caller that fills it keeps it open, so that reactors cannot refuse
  // the second half. Null if there is one already.
  static KvSmartPtr<KvDbDictionary> createExtensionDictionary(KvDbObject* object);
  // Sets the id without undo record and notifications.
  void restoreExtensionDictionary(const KvDbObjectId& id) { setExtra(&Extras::extDictionary, id); }
  // Returns the dictionary open for write, and corrects its owner. Null if there is none.
  KvSmartPtr<KvDbDictionary> safeXDictionary(KvDbAuditInfo* auditInfo = nullptr) const;
  // For an object that has joined a database: claims the dictionary that a list of values has given it before, or
  // forgets it if that is in another database or belongs to another object by now.
  void joinWithExtension();

  // --- fields of an object that is not in a database yet
  struct FieldContainer {
    KvString name;
    KvDbObjectId id;
    KvDbObjectPtr field; // set if the field has no id
    KvDbObjectPtr open(KvDb::OpenMode mode) const;
  };
  FieldContainer waitingField(const KvString& name) const;
  static void makeDBROFieldDictionary(KvDbObject* object); // call it when the object has joined a database

  // --- filing
  bool hasRefs() const { // whether it has persistent reactors or an extension dictionary
    return hasExtras() && (extras().extDictionary || !extras().persistentReactors.isEmpty());
  }
  void dwgOutRefs(KvDbDwgFiler* filer) const;
  KvResult dwgInRefs(KvDbDwgFiler* filer);
  void dxfInGroup(KvDbDxfFiler* filer, const KvString& name); // reads a group in braces (102)

  // --- extended data as lists of values. Layers appear by name, or by handle with treatLayerNameAsHandle.
  // Returns the data of all applications if the name is null or empty.
  virtual KvResBufPtr xData(const KvChar* appName, bool treatLayerNameAsHandle) const;
  // If an application's data exceeds maxSize bytes, throws KvError_XdataSizeExceeded; without throwOnOverflow, issues a
  // warning and keeps the application's old data. appsAsIds: the chain may specify applications by id (5006).
  virtual void setXData(const KvResBuf* chain, bool treatLayerNameAsHandle, KvUInt32 maxSize, bool appsAsIds,
                        bool throwOnOverflow);
  // Throws what KvDbObject::setXData would throw for the first application, before anything changes. `mayAddApp`: the
  // application need not be registered.
  virtual void checkXData(const KvResBuf* chain, bool mayAddApp) const;
  virtual bool refusesLargeXData() const { return true; } // otherwise they are ignored with a warning
  // KvDbObject::setXData for one application, which is registered if necessary, but not if the data are refused.
  static void setXDataAddingApp(KvDbObject* object, const KvResBuf* data);
  bool hasXData(const KvChar* appName) const;
  KvDbXData* xDataBytes() const { return m_pXData.get(); } // null if there is none
  bool isAnnotativeByXdata() const;
  void xDataTransformBy(const KvGeMatrix3d& matrix);
  void translateXData(const KvDbIdMapping& mapping); // see kvdbTranslateXData
  // The database whose table records identify the applications. Null for an object outside a database; with `filer`,
  // the filer's database is returned for it if the filer reads or writes a file.
  KvDbDatabase* appDatabase() const;
  KvDbDatabase* appDatabase(const KvDbFiler* filer) const;
  bool refersToApp(const KvDbObjectId& app) const; // whether there is data of this application
  // Identifies the applications by table records of `database`, which are created if missing; by name if it is null.
  void nameXDataAppsFor(KvDbDatabase* database);

  // --- extended data in filers, separate from the object's fields. If reading throws, the object keeps its old data.
  virtual bool hasXData(KvDb::DwgVersion version, int filerType) const; // whether such a filer receives any
  void dwgOutXData(KvDbDwgFiler* filer) const;
  void dwgInXData(KvDbDwgFiler* filer); // callable before or after the fields are read, and before the object has an id
  virtual void xDataReadFromDwg() {}    // for classes that store some of their fields in extended data
  void dwgOutXDataChain(KvDbDwgFiler* filer) const; // value by value, for filers that process the ids
  void dwgInXDataChain(KvDbDwgFiler* filer);
  // Reports the objects to which the data refers. `forPurge` includes all that keep an object from being purged.
  void addXDataReferences(KvDbDwgFiler* filer, bool forPurge) const;
  virtual void dxfOutXData(KvDbDxfFiler* filer) const;
  // With clearFirst, removes all old data; otherwise replaces only the data of the applications that are read.
  virtual void dxfInXData(KvDbDxfFiler* filer, bool clearFirst);

  // --- conversion (see Conversion.h) and audit. Overrides call the version of their base class. Before
  // decomposeForSave is called, the undo image of the object has been written.
  virtual void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version);
  virtual void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                              KvDbAuditInfo* auditInfo);
  // Called by the loading thread for an object that a worker thread has read: does what reading it requires of other
  // objects. Those cannot be opened by a worker, where KvDbFilerController::isMTMode returns true.
  virtual void endMTLoading(KvDbObject* /*object*/, KvDb::SaveType, KvDb::DwgVersion) {}
  virtual KvRxClass* saveAsClass(KvRxClass* cls) const { return cls; }
  // If it returns false, a save leaves the object out and issues a warning.
  virtual bool fitsFile(KvDb::SaveType, KvDb::DwgVersion) const { return true; }
  // Whether the object owns nothing and needs no conversion. A save then skips the undo image, which matters for files
  // with millions of objects.
  virtual bool isSavedAsItIs(const KvDbObject*, KvDb::SaveType, KvDb::DwgVersion) const { return false; }
  virtual void audit(KvObjectAudit& audit);
  virtual void auditXData(KvObjectAudit& audit);

  // --- overridden by the implementation objects of derived classes
  virtual KvUInt32 initialFlags() const { return kInitialFlags; } // the flag word of a new object
  virtual void setModified(bool modified);
  virtual int dxfHandleCode() const { return 5; }           // dimension styles use 105
  virtual KvProxyStuff* getProxyStuff() { return nullptr; } // the data of the object that a proxy replaces
  // Whether purge must keep objects that this application's extended data refers to.
  virtual bool keepsByXData(const KvString& /*appName*/) const { return true; }
  // True for a default object that this library has created and nobody has changed. A copied object of the same name
  // takes its place.
  virtual bool isUnchangedDefault() const { return false; }
  virtual KvEntityContainer* entContainer() { return nullptr; }
  virtual void forgetIds() {} // called if the object outlives its database, and with it those to which it refers
  // Called when the object has joined a database, or has got the extension dictionary of another object.
  virtual void extensionAttached(KvDbObject*) {}
  virtual void writingEnds(KvDbObject*) {} // called when the object is closed, while it is still open for write
  virtual KvDbObjectContextDataManager* contextDataManager() const { return nullptr; } // null if it has no contexts
  virtual void idsTranslated() {} // called for a copy when the ids of all copies have been translated
  // For checks, and for changes that undo must reverse in this object, not in the one that replaces it.
  virtual void beforeHandOver(KvDbObject* /*successor*/) {}
  virtual bool subErasePermanently() { return true; }
  virtual void adjustProxyForSave(KvDbDxfFiler*) {}
  // Always returns eOk: a group that no class reads is skipped.
  virtual KvResult dxfReadData(KvDbDxfFiler*, int /*groupCode*/, KvBinaryData*) { return eOk; }
  virtual void recvPropagateModify(KvDbObject*, const KvDbObject* /*subObject*/) {}
  virtual bool isEntity() const { return false; }
  virtual bool isAnnotative() const { return false; }

private:
  void auditExtensionDictionary(KvObjectAudit& audit);
  void auditReactors(KvObjectAudit& audit);
  void noteXDataChange();
  template<class Change> void changeXDataEntries(Change change);

  template<class Ask> static KvResult admit(KvDbObject* object, KvDbObjectPtr& result, KvUInt32 flagsBefore, Ask ask);
  static bool isLastMereReader(const KvDbObject* object);
  [[gnu::noinline]] static void releaseInAnyMode(KvDbObject* object);
  static void releaseObject(KvDbObject* object);
  [[gnu::noinline]] static void finishClosing(KvDbObject* object);
  static void downgrade(KvDbObject* object);
  [[gnu::noinline]] static void endWriting(KvDbObject* object);
  [[gnu::noinline]] static void destroyObject(KvDbObject* object);
  void removeForGood(KvDbObject* object);
  void leaveDatabase(); // drops all ids of the database
  void becomeNew();     // makes it an object without an id, for callers that still hold it
  // For an object that has joined another database, or got the fields of a new object: ids of a loaded xref become
  // those of its host drawing, and ids of other drawings become null.
  void replaceIdsOfFormerDrawings();
  static void exchangeIds(KvDbObject* a, KvDbObject* b, bool swapXData, bool swapExtDict);
  static void exchangeGraphics(KvDbObject* a, KvDbObject* b, KvDbStub* oldOwnerA, KvDbStub* oldOwnerB);
  static void changePersistentReactors(KvDbObject* object, const KvDbObjectId& id, bool add);
  template<class Tell> static void notifyTransient(const KvDbObject* object, Tell tell);
  template<class Tell> static void notifyPersistent(const KvDbObject* object, Tell tell);
  static void notifyUndone(const KvDbObject* object);
  static bool notifyErased(const KvDbObject* object); // only if the reactors have not been notified yet
  KvUInt32 getFlags(KvUInt32 mask) const { return m_pObject->getFlags(mask); }
  void setFlags(KvUInt32 mask, KvUInt32 value) { m_pObject->setFlags(mask, value); }
  void noteUndoState() {
    if (!getFlags(kHasUndoState)) setFlags(kHasUndoState, kHasUndoState);
  }

  struct Extras { // data that few objects have
    KV_BLOCK_OPERATORS();
    KvUInt64 streamOffset = 0;
    KvUInt64 streamSize = 0;
    KvDbStub* extDictionary = nullptr;
    KvDrawingIds::Holder extensionIds; // of the drawing with the extension dictionary that a new object is to get
    KvIndexedIds persistentReactors;
    KvArray<KvSmartPtr<KvDbObjectReactor>> transientReactors;
    KvArray<FieldContainer> waitingFields;
    KvArray<KvDrawingIds::Holder> formerDrawings; // databases whose ids it may still contain
  };
  bool hasExtras() const { return m_pExtras.load(std::memory_order_acquire) != nullptr; }
  const Extras& extras() const { return hasExtras() ? *m_pExtras.load(std::memory_order_relaxed) : noExtras(); }
  static const Extras& noExtras();
  Extras& ownExtras();                                                               // creates them if necessary
  template<class T> void setExtra(T Extras::*field, std::type_identity_t<T> value) { // creates none for an empty value
    if (hasExtras() || !isNothing(value)) ownExtras().*field = std::move(value);
  }
  template<class T> static bool isNothing(const T& value) { return !value; }
  template<class T, class A> static bool isNothing(const KvArray<T, A>& list) { return list.isEmpty(); }
  static bool isNothing(const KvIndexedIds& list) { return list.isEmpty(); }
  template<class T> T takeExtra(T Extras::*field) { return hasExtras() ? std::exchange(ownExtras().*field, T()) : T(); }

  static std::atomic<int> s_numSpecialStates;

  KvDbObject* m_pObject = nullptr; // the object that has this implementation object
  KvDbObjectId m_id;
  KvDrawingIds::Holder m_pIds;
  KvInt32 m_transSavedIn = 0;
  KvInt32 m_transModifiedIn = 0;
  KvInt32 m_undoStep = 0;
  std::atomic<KvUInt16> m_undoRecordingDisabled{0};
  bool m_isAProxy : 1 = false;
  bool m_isDiffUndoEnabled : 1 = true;
  bool m_hasSaveVersionOverride : 1 = false;
  std::atomic<Extras*> m_pExtras{nullptr}; // owned; a reader may add a reactor while others read
  std::unique_ptr<KvDbXData> m_pXData;     // null if there is none
  KvGsCache* m_pGsNode = nullptr;

  friend class KvDbObject;
  friend class KvDbDatabase;
  friend class KvDbDatabaseState;
  friend class KvDbDatabaseImpl;
  friend class KvDbTransactImpl;
  friend class KvDbStubExt;
  friend class KvDbObjectReactor;
};

// Informs the indexes of blocks (Indexes/DbBlockChanges.h). Called before the first change of an object since it was
// opened, and when a changed object closes.
void kvdbNoteChange(const KvDbObject* object);

// While one lives, changes of the object do not count as changes of its graphics.
class KvDbSameGraphics {
public:
  explicit KvDbSameGraphics(KvDbObjectImpl* impl) : m_pImpl(impl), m_wasModified(impl->isModifiedGraphics()) {}
  ~KvDbSameGraphics() { m_pImpl->setModifiedGraphics(m_wasModified); }
  KvDbSameGraphics(const KvDbSameGraphics&) = delete;
  KvDbSameGraphics& operator=(const KvDbSameGraphics&) = delete;

private:
  KvDbObjectImpl* m_pImpl;
  bool m_wasModified;
};

// While one lives, the object reports isUndoing().
class KvDbUndoingMark {
public:
  explicit KvDbUndoingMark(KvDbObjectImpl* impl) : m_pImpl(impl) { m_pImpl->setUndoing(true); }
  ~KvDbUndoingMark() { m_pImpl->setUndoing(false); }
  KvDbUndoingMark(const KvDbUndoingMark&) = delete;
  KvDbUndoingMark& operator=(const KvDbUndoingMark&) = delete;

private:
  KvDbObjectImpl* m_pImpl;
};

template<bool (KvDbObjectImpl::*isSet)() const, void (KvDbObjectImpl::*set)(bool)> class KvDbMarkWhile {
public:
  explicit KvDbMarkWhile(KvDbObjectImpl* impl) : m_pImpl(impl), m_before((impl->*isSet)()) { (impl->*set)(true); }
  ~KvDbMarkWhile() { (m_pImpl->*set)(m_before); }
  KvDbMarkWhile(const KvDbMarkWhile&) = delete;
  KvDbMarkWhile& operator=(const KvDbMarkWhile&) = delete;

private:
  KvDbObjectImpl* m_pImpl;
  bool m_before;
};
// While one lives, erasing does not remove the object from its database, and transactions that end do not notify its
// reactors.
using KvDbAnnouncingMark = KvDbMarkWhile<&KvDbObjectImpl::isAnnouncing, &KvDbObjectImpl::setAnnouncing>;

class KvDbSystemInternals {
public:
  static KvDbObjectImpl* getImpl(const KvDbObject* object) { return object->m_pImpl; }
};

// --- access to the implementation object. In the members of a class, Impl is the type that it was declared with:
//
//   double KvDbCircle::radius() const { return reading<Impl>(this)->m_radius; }
//   void KvDbCircle::setRadius(double radius) { writing<Impl>(this)->m_radius = radius; }

// Checks nothing. Use it if the object has been checked before, or if a partial undo record has been written.
template<class Impl> Impl* implOf(const KvDbObject* object) {
  return static_cast<Impl*>(KvDbSystemInternals::getImpl(object));
}
template<class Impl> const Impl* reading(const KvDbObject* object) { // throws eNotOpenForRead
  object->assertReadEnabled();
  return implOf<Impl>(object);
}
// Throws eNotOpenForWrite. Undo stores the whole object.
template<class Impl> Impl* writing(KvDbObject* object) {
  object->assertWriteEnabled();
  return implOf<Impl>(object);
}

// --- defines the members that KV_DB_DECLARE_OBJECT has declared; add the class to its module's table (ClassTable.h)

#define KV_DB_DEFINE_OBJECT(X, Parent)                                                                                 \
  KV_DEFINE_DESCRIPTOR(X);                                                                                             \
  KV_DB_DEFINE_OBJECT_KNOWN_TO_CORE(X, Parent)

// For a class of another module whose descriptor the core uses too: the core contains KV_DEFINE_DESCRIPTOR for it.
#define KV_DB_DEFINE_OBJECT_KNOWN_TO_CORE(X, Parent)                                                                   \
  KV_DB_DEFINE_CONSTRUCTORS(X, Parent)                                                                                 \
  KV_DEFINE_CLASS_MEMBERS(X, Parent, new X, X::pseudoConstructor)

#define KV_DB_DEFINE_ABSTRACT_OBJECT(X, Parent)                                                                        \
  KV_DB_DEFINE_CONSTRUCTORS(X, Parent)                                                                                 \
  KV_DEFINE_ABSTRACT_CLASS(X, Parent)

#define KV_DB_DEFINE_CONSTRUCTORS(X, Parent)                                                                           \
  X::X() : X(new Impl) {}                                                                                              \
  X::X(Impl* impl) : Parent(impl) {}
