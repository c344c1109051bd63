// KvDbObjectImpl: the data of a persistent object. Its counter and flag word lie in the object itself, so of the flags
// below the constructor of a record may touch only those of the class; for the others there is initialFlags().
#pragma once

#include "Module/ClassTable.h"
#include "DbObject.h"
#include "DbObjectReactor.h"
#include "KvBinaryData.h"
#include "KvRxOverrule.h"
#include "DrawingIds.h"
#include "IndexedIds.h"
#include <atomic>
#include <memory>

class KvDbDictionary;
class KvEntityContainer;
class ObjectAudit;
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

  // --- flag word. The bits of one opening are cleared by closing.
  enum Flags : KvUInt32 {
    kIdsInFlux = 0x00002,
    kReadExclusive = 0x00004,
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
    kAnnouncing = 0x80000, // reactors hear of a change: until they have, the object stays in its database
    kDiffRedoSaved = 0x100000,
    kHasUndoState = 0x200000, // the opening has left levels or a count in the record, for closing to reset
    kPerOpening = 0x7FF80 | kHasUndoState,
    kOpenMarks = kReadEnabled | kWriteEnabled | kNotifyEnabled,
    kInitialFlags = kModifiedItself | kWriteEnabled | kReadEnabled | kNewObject | kHasUndoState
  };
#define KV_OBJECT_FLAG(getter, setter, bit)                                                                            \
  bool getter() const { return getFlags(bit) != 0; }                                                                   \
  void setter(bool on) { setFlags(bit, on ? KvUInt32(bit) : 0u); }
  KV_OBJECT_FLAG(isKvDbObjectIdsInFlux, setKvDbObjectIdsInFlux, kIdsInFlux)
  KV_OBJECT_FLAG(isReadExclusive, setReadExclusive, kReadExclusive)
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

  void setOpenMode(KvDb::OpenMode mode) { // adds the mode's bits; kNotOpen clears all of the opening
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
  // An object that has left its drawing still knows it, as long as it lives.
  KvDbDatabase* database() const { return m_pIds ? m_pIds->drawing() : nullptr; }
  void setDatabase(KvDbDatabase* database);
  KvDbObjectId ownerId() const;
  void setOwnerId(const KvDbObjectId& owner); // without a record
  // With an undo record, but neither opening the object for write nor telling its reactors; the id is not null.
  static void changeOwner(const KvDbObjectId& id, const KvDbObjectId& owner);
  KvDbObject* getObject() const;
  bool isLoading() const;
  bool isReallyClosing() const { return m_pObject->m_nRefCounter == (isDBRO() ? 2 : 1); }
  bool isEraseStatusToggled() const;
  virtual void setErased(bool erased);

  // --- undo and transactions
  int transSavedIn() const { return m_transSavedIn; }
  void enterUndoStep(KvInt32 step) { // an image saved in another step does not count
    if (std::exchange(m_undoStep, step) != step) m_transSavedIn = -1;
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
  bool isUndoRecordingDisabled() const { return isKvDbObjectIdsInFlux() || m_undoRecordingDisabled != 0; }
  void disableUndoRecording(bool disable); // a nesting count that stops at both its ends
  // Whether the newest record of the object in the undo or redo history is a difference from the present state.
  bool isDiffSaved() const { return getFlags(kDiffUndoSaved | kDiffRedoSaved) != 0; }
  bool isDiffSaved(bool redo) const { return getFlags(redo ? kDiffRedoSaved : kDiffUndoSaved) != 0; }
  void setDiffSaved(bool redo, bool saved) {
    const KvUInt32 mask = redo ? kDiffRedoSaved : kDiffUndoSaved;
    setFlags(mask, saved ? mask : 0);
  }

  // --- place in the file that the object was read from
  KvUInt64 getStreamOffset() const { return extras().streamOffset; }
  void setStreamOffset(KvUInt64 offset) { setExtra(&Extras::streamOffset, offset); }
  KvUInt64 getStreamSize() const { return extras().streamSize; }
  void setStreamSize(KvUInt64 size) { setExtra(&Extras::streamSize, size); }

  // --- opening; see KvDbObjectId::openObject
  // Whether the short way is free: nothing is overruled, and no drawing is used by several threads or goes back.
  static bool isAllUsual() {
    return s_numUnusual.load(std::memory_order_relaxed) == 0 && !KvRxOverrule::isOverruling();
  }
  static void countUnusual(int change) { s_numUnusual.fetch_add(change, std::memory_order_relaxed); }
  static KvResult openForRead(KvDbObject* object, KvDbObjectPtr& empty); // the short way
  static KvResult openLoaded(KvDbObject* object, KvDbObjectPtr& result, KvDb::OpenMode mode, bool isErased);
  static KvResult openStub(KvDbStubExt* stub, KvDbObjectPtr& result, KvDb::OpenMode mode, bool openErased,
                           KvDb::OpenMode* previousMode = nullptr);
  static KvResult openStubLocked(KvDbDatabase* database, KvDbStubExt* stub, KvDbObjectPtr& result, KvDb::OpenMode mode,
                                 bool openErased);

  // --- copying, once the classes are found to fit. Between different classes the extended data follow the fields.
  using WriteFields = void (*)(const KvDbObject* source, KvDbDwgFiler* filer);
  using ReadFields = KvResult (*)(KvDbObject* target, KvDbDwgFiler* filer);
  static void copyFields(const KvDbObject* source, KvDbObject* target, WriteFields write, ReadFields read);

  // --- another object behind the id; see KvDbObject::handOverTo
  static void handOverTo(KvDbObject* oldObject, KvDbObject* newObject, bool keepXData, bool keepExtDict,
                         bool updateOwnedIds);

// --- notifications: transient reactors in order, then persistent ones
#define KV_OBJECT_EVENT(name, parameters, arguments) static void fire_##name parameters;
#include "DbObjectEvents.def"
  static void fire_goodbye(const KvDbObject* object); // to transient reactors only
  static void fire_objectClosed(const KvDbObject* object);

  // What assertWriteEnabled does first: reactors hear of a first change, and may change anything. An operation that
  // looks before it writes calls this before it looks.
  static void announceChange(KvDbObject* object);

  // For callers outside the database: tell the KvDbEvalWatcherPE of the first object's class about the other object.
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
  // Also when the object has its image at this level: for a change that an image does not take back.
  static KvDbDwgFiler* beginForcedUndoRecord(KvDbObject* object, KvRxClass* cls, int code);
  static void wrEraseUndo(KvDbObject* object, bool erased);
  static void wrHandOverUndo(KvDbObject* oldObject);
  static void wrSwapUndo(KvDbObject* object, const KvDbObjectId& other, bool xData, bool extDict);
  static void wrXDataUndo(KvDbObject* object);
  // Before erasing an entity that then leaves its list: undo puts it back at its place.
  static void wrEraseUndoHistory(const KvDbObjectId& id, const KvDbObjectId& ownerId, bool erasing);
  void undoLeavingList(KvDbDwgFiler* filer);
  void undoErase(KvDbObject* object, bool erasing); // throws when somebody refuses
  static void undoHandOver(KvDbObject* object, KvDbDwgFiler* filer);
  void undoXlateIds(KvDbObject* object, KvDbDwgFiler* filer);

  // --- extension dictionary
  static void createExtensionDictionary(KvDbObject* object);
  void restoreExtensionDictionary(const KvDbObjectId& id) { setExtra(&Extras::extDictionary, id); } // without a word
  // open for write, its owner put right
  KvSmartPtr<KvDbDictionary> safeXDictionary(KvDbAuditInfo* auditInfo = nullptr) const;

  // --- fields of an object that is in no drawing yet
  struct FieldContainer {
    KvString name;
    KvDbObjectId id;
    KvDbObjectPtr field; // one without an id
    KvDbObjectPtr open(KvDb::OpenMode mode) const;
  };
  FieldContainer waitingField(const KvString& name) const;
  static void makeDBROFieldDictionary(KvDbObject* object); // now it is

  // --- filing
  bool hasRefs() const { // persistent reactors, or an extension dictionary
    return hasExtras() && (extras().extDictionary || !extras().persistentReactors.isEmpty());
  }
  void dwgOutRefs(KvDbDwgFiler* filer) const;
  KvResult dwgInRefs(KvDbDwgFiler* filer);
  void dxfInGroup(KvDbDxfFiler* filer, const KvString& name); // the object's items in braces

  // --- extended data as lists of values. Layers are named, or with treatLayerNameAsHandle given by their handles.
  // null or empty name: all applications
  virtual KvResBufPtr xData(const KvChar* appName, bool treatLayerNameAsHandle) const;
  // An application's entries stay below maxSize bytes: otherwise KvError_XdataSizeExceeded, or a warning and it keeps
  // what it had. appsAsIds: applications may be given by their ids (5006).
  virtual void setXData(const KvResBuf* chain, bool treatLayerNameAsHandle, KvUInt32 maxSize, bool appsAsIds,
                        bool throwOnOverflow);
  bool hasXData(const KvChar* appName) const;
  KvDbXData* xDataBytes() const { return m_pXData.get(); } // null: there is none
  bool isAnnotativeByXdata() const;
  void xDataTransformBy(const KvGeMatrix3d& matrix);
  void translateXData(const KvDbIdMapping& mapping); // see kvdbTranslateXData
  KvDbDatabase* appDatabase() const; // whose records name the applications; null for an object outside a drawing
  KvDbDatabase* appDatabase(const KvDbFiler* filer) const; // outside a drawing: that of a file
  bool namesApp(const KvDbObjectId& app) const;
  // by the records of the drawing, made where missing; null: by their names
  void nameXDataAppsFor(KvDbDatabase* database);

  // --- extended data in filers, apart from the object's fields. The object keeps what it has when reading throws.
  virtual bool hasXData(KvDb::DwgVersion version, int filerType) const; // whether such a filer gets any
  void dwgOutXData(KvDbDwgFiler* filer) const;
  void dwgInXData(KvDbDwgFiler* filer); // from a file: before or after the fields, also before the object has an id
  virtual void xDataReadFromDwg() {}    // for classes whose files keep some of their fields there
  void dwgOutXDataChain(KvDbDwgFiler* filer) const; // value by value, for filers that look at the ids
  void dwgInXDataChain(KvDbDwgFiler* filer);
  void addXDataReferences(KvDbDwgFiler* filer) const; // tells the filer of the objects that the entries name
  virtual void dxfOutXData(KvDbDxfFiler* filer) const;
  void dxfInXData(KvDbDxfFiler* filer, bool clearFirst); // otherwise applications are added, or replaced

  // --- conversion (see Conversion.h) and audit; overrides call their base's version. The undo image of an object that
  // is decomposed has been taken.
  virtual void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version);
  virtual void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                              KvDbAuditInfo* auditInfo);
  virtual KvRxClass* saveAsClass(KvRxClass* cls) const { return cls; }
  virtual bool fitsFile(KvDb::SaveType, KvDb::DwgVersion) const { return true; } // else it is left out, with a warning
  // It owns nothing, and has nothing to convert: a save, which meets millions of such, need not take its image.
  virtual bool isSavedAsItIs(const KvDbObject*, KvDb::SaveType, KvDb::DwgVersion) const { return false; }
  virtual void audit(ObjectAudit& audit);
  virtual void auditXData(ObjectAudit& audit);

  // --- what records of derived classes answer
  virtual KvUInt32 initialFlags() const { return kInitialFlags; } // the flag word of a new object
  virtual void setModified(bool modified);
  virtual int dxfHandleCode() const { return 5; }           // dimension styles use another
  virtual KvProxyStuff* getProxyStuff() { return nullptr; } // what a proxy keeps of the object it stands for
  virtual bool keepsByXData(const KvString& /*appName*/) const { return true; } // objects named there are in use
  // True for a default object that this library has created and nobody has changed. A copied object of the same name
  // takes its place.
  virtual bool isUnchangedDefault() const { return false; }
  virtual KvEntityContainer* entContainer() { return nullptr; }
  virtual void forgetIds() {}      // the object outlives its drawing: it has no members any more
  virtual void idsTranslated() {}  // of a copy, when those of all copies are
  virtual void beforeHandOver() {} // changes that undo is to take back in this object, not in its successor
  virtual bool subErasePermanently() { return true; }
  virtual void adjustProxyForSave(KvDbDxfFiler*) {}
  // Always returns eOk: a group that no class reads is skipped.
  virtual KvResult dxfReadData(KvDbDxfFiler*, int /*groupCode*/, KvBinaryData*) { return eOk; }
  virtual void recvPropagateModify(KvDbObject*, const KvDbObject* /*subObject*/) {}
  virtual bool isEntity() const { return false; }
  virtual bool isAnnotative() const { return false; }

private:
  void auditExtensionDictionary(ObjectAudit& audit);
  void auditReactors(ObjectAudit& audit);
  void noteXDataChange();
  template<class Change> void changeXDataEntries(Change change);
  static void announceFirstChange(KvDbObject* object);
  template<class Ask> static KvResult admit(KvDbObject* object, KvDbObjectPtr& result, KvUInt32 flagsBefore, Ask ask);
  static bool isLastMereReader(const KvDbObject* object);
  [[gnu::noinline]] static void releaseInAnyMode(KvDbObject* object);
  static void releaseObject(KvDbObject* object);
  [[gnu::noinline]] static void finishClosing(KvDbObject* object);
  static void downgrade(KvDbObject* object);
  [[gnu::noinline]] static void endWriting(KvDbObject* object);
  [[gnu::noinline]] static void destroyObject(KvDbObject* object);
  void removeForGood(KvDbObject* object);
  void leaveDatabase();          // with all that names its objects
  void becomeNew();              // whoever holds the object keeps it as one without an id
  void dropIdsOfEndedDrawings(); // when it has joined another
  static void exchangeIds(KvDbObject* a, KvDbObject* b, bool swapXData, bool swapExtDict);
  static void exchangeGraphics(KvDbObject* a, KvDbObject* b, KvDbStub* oldOwnerA, KvDbStub* oldOwnerB);
  static void updateOwnedObjects(KvDbObject* owner, const KvDbObjectId& ownerId); // makes it the owner of all it owns
  static void changePersistentReactors(KvDbObject* object, const KvDbObjectId& id, bool add);
  template<class Tell> static void tellTransient(const KvDbObject* object, Tell tell);
  template<class Tell> static void tellPersistent(const KvDbObject* object, Tell tell);
  static void tellUndone(const KvDbObject* object);
  static bool tellErased(const KvDbObject* object); // when its reactors do not know yet
  KvUInt32 getFlags(KvUInt32 mask) const { return m_pObject->getFlags(mask); }
  void setFlags(KvUInt32 mask, KvUInt32 value) { m_pObject->setFlags(mask, value); }
  void noteUndoState() {
    if (!getFlags(kHasUndoState)) setFlags(kHasUndoState, kHasUndoState);
  }

  struct Extras { // what few objects have
    KV_BLOCK_OPERATORS();
    KvUInt64 streamOffset = 0;
    KvUInt64 streamSize = 0;
    KvDbStub* extDictionary = nullptr;
    KvIndexedIds persistentReactors;
    KvArray<KvSmartPtr<KvDbObjectReactor>> transientReactors;
    KvArray<FieldContainer> waitingFields;
    KvArray<KvDrawingIds::Holder> formerDrawings; // whose ids it may still name
  };
  bool hasExtras() const { return m_pExtras.load(std::memory_order_acquire) != nullptr; }
  const Extras& extras() const { return hasExtras() ? *m_pExtras.load(std::memory_order_relaxed) : noExtras(); }
  static const Extras& noExtras();
  Extras& ownExtras();                                                               // makes them
  template<class T> void setExtra(T Extras::*field, std::type_identity_t<T> value) { // makes none for an empty value
    if (hasExtras() || !isNothing(value)) ownExtras().*field = std::move(value);
  }
  template<class T> static bool isNothing(const T& value) { return !value; }
  template<class T, class A> static bool isNothing(const KvArray<T, A>& list) { return list.isEmpty(); }
  static bool isNothing(const KvIndexedIds& list) { return list.isEmpty(); }
  template<class T> T takeExtra(T Extras::*field) { return hasExtras() ? std::exchange(ownExtras().*field, T()) : T(); }

  static std::atomic<int> s_numUnusual;

  KvDbObject* m_pObject = nullptr; // whose record this is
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
  std::unique_ptr<KvDbXData> m_pXData;     // null: none
  KvGsCache* m_pGsNode = nullptr;

  friend class KvDbObject;
  friend class KvDbDatabase;
  friend class KvDbDatabaseState;
  friend class KvDbDatabaseImpl;
  friend class KvDbTransactImpl;
  friend class KvDbStubExt;
  friend class KvDbObjectReactor;
};

// What happens to the object while it lives is no change of its graphics.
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

// The object is being restored by undo while one lives.
class KvDbUndoingMark {
public:
  explicit KvDbUndoingMark(KvDbObjectImpl* impl) : m_pImpl(impl) { m_pImpl->setUndoing(true); }
  ~KvDbUndoingMark() { m_pImpl->setUndoing(false); }
  KvDbUndoingMark(const KvDbUndoingMark&) = delete;
  KvDbUndoingMark& operator=(const KvDbUndoingMark&) = delete;

private:
  KvDbObjectImpl* m_pImpl;
};

class KvDbSystemInternals {
public:
  static KvDbObjectImpl* getImpl(const KvDbObject* object) { return object->m_pImpl; }
};

// --- from an object to its record. In the members of a class, Impl names the record that it was declared with:
//
//   double KvDbCircle::radius() const { return reading<Impl>(this)->m_radius; }
//   void KvDbCircle::setRadius(double radius) { writing<Impl>(this)->m_radius = radius; }

// Checks nothing: for who has asked already, or writes a partial undo record.
template<class Impl> Impl* implOf(const KvDbObject* object) {
  return static_cast<Impl*>(KvDbSystemInternals::getImpl(object));
}
template<class Impl> const Impl* reading(const KvDbObject* object) { // eNotOpenForRead
  object->assertReadEnabled();
  return implOf<Impl>(object);
}
template<class Impl> Impl* writing(KvDbObject* object) { // eNotOpenForWrite; undo keeps the whole object
  object->assertWriteEnabled();
  return implOf<Impl>(object);
}

// --- all that KV_DB_DECLARE_OBJECT has declared; the class needs a row in its module's table (see ClassTable.h)

#define KV_DB_DEFINE_OBJECT(X, Parent)                                                                                 \
  KV_DEFINE_DESCRIPTOR(X);                                                                                             \
  KV_DB_DEFINE_OBJECT_KNOWN_TO_CORE(X, Parent)

// For a class of a sister module that the core names too: the core has its KV_DEFINE_DESCRIPTOR, and nothing else.
#define KV_DB_DEFINE_OBJECT_KNOWN_TO_CORE(X, Parent)                                                                   \
  KV_DB_DEFINE_CONSTRUCTORS(X, Parent)                                                                                 \
  KV_DEFINE_CLASS_MEMBERS(X, Parent, new X, X::pseudoConstructor)

#define KV_DB_DEFINE_ABSTRACT_OBJECT(X, Parent)                                                                        \
  KV_DB_DEFINE_CONSTRUCTORS(X, Parent)                                                                                 \
  KV_DEFINE_ABSTRACT_CLASS(X, Parent)

#define KV_DB_DEFINE_CONSTRUCTORS(X, Parent)                                                                           \
  X::X() : X(new Impl) {}                                                                                              \
  X::X(Impl* impl) : Parent(impl) {}
