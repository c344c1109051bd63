// KvDbObject: base class of all persistent objects of a drawing. Open an object through its id, change it through its
// setters, and close it by releasing the pointer:
//
//   KvDbObjectPtr line = id.safeOpenObject(KvDb::kForWrite);   // throws if it cannot be opened
//   ...
//   line.release();                                            // closes it and notifies reactors of the changes
//
// To write a class, derive from this one. In every setter, check the value first, then call assertWriteEnabled, then
// store the value. Write and read the fields in dwgOutFields and dwgInFields, and for DXF files also in dxfOutFields
// and dxfInFields. Declare the class with KV_DECLARE_MEMBERS, define its members with
// KV_DB_DEFINE_CLASS, and call X::rxInit before the first use.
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

  // --- reference counting. The object closes when the last pointer from opening it is released.
  void addRef() override;
  void release() override;
  long numRefs() const override;

  // --- identity. These throw eNotOpenForRead if the object is not open.
  KvDbObjectId objectId() const;
  KvDbStub* id() const override;
  KvDbHandle getDbHandle() const;
  KvDbHandle handle() const { return getDbHandle(); }
  KvDbDatabase* database() const;
  KvDbObjectId ownerId() const;
  virtual void setOwnerId(const KvDbObjectId& owner); // throws eNotInDatabase for an object without an id
  bool isDBRO() const;                                // whether it is resident in a database
  bool isPersistent() const override;

  // --- open state
  // Opens an object that is open for read for write as well. Returns an error code if that is refused.
  KvResult upgradeOpen();
  void downgradeOpen(); // notifies reactors of the changes; the object stays open for read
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
  void assertReadEnabled() const;   // throws eNotOpenForRead
  void assertNotifyEnabled() const; // throws eNotOpenForNotify
  // Every setter must call this before it changes a field. With fullImage, undo records the whole object; otherwise the
  // caller must write the old values to undoFiler(). Without recordChange, this only checks that the object is open for
  // write. Throws eNotOpenForWrite (as KvError_WithId) if it is not, and eNoDatabase if a reactor released the drawing
  // when notified.
  void assertWriteEnabled(bool fullImage = true, bool recordChange = true);

  // --- erasing and replacing. Without an undo history, an erased object is gone at once, with its attributes or
  // vertices, and has no id any more; assumeOwnershipOf of a block moves entities. erase() returns eOk if there is
  // nothing to do, eNoDatabase outside a drawing, or the error code of the class or overrule that refused.
  KvResult erase(bool erasing = true);
  // Puts newObject in the place of this one: it gets the id, the owner and the reactors. Attributes, vertices and the
  // extension dictionary are erased unless newObject has them, too. Throws eBadPairing unless this object is in a
  // drawing and newObject is not, and eWrongClass if newObject does not belong there.
  void handOverTo(KvDbObject* newObject, bool keepXData = true, bool keepExtDict = true);
  // Throws eNoDatabase, eDifferentDatabase, eWrongClass if one object does not belong in the place of the other,
  // eInvalidInput if a record such as layer "0" would get another name, and KvError_DuplicateRecordName.
  void swapIdWith(const KvDbObjectId& otherId, bool swapXData = false, bool swapExtDict = false);

  // --- copying. clone() returns a new object for the same drawing, without an id. The other two copy fields and
  // extended data into this object, which keeps its id, owner, reactors and extension dictionary. They throw eWrongType
  // if the class of the source does not match, and eDifferentDatabase if the source is in another drawing.
  void copyFrom(const KvRxObject* source) override;  // from an object of the same class
  virtual void copyMeFrom(const KvRxObject* source); // also from an object of a derived class

  // --- copying with new ids. Usually called through KvDbDatabase::deepCloneObjects or
  // wblockCloneObjects. Both functions return null if the mapping already contains the object. The ids in a copy refer
  // to the originals ("in flux") until kvdbTranslateClonedIds is called. A primary copy belongs to `owner`, any other
  // to the copy of its original's owner.

  // Copies the object and everything that it owns within its drawing. Throws eNoDatabase if the mapping has no
  // destination, and eDifferentDatabase if that is another drawing.
  virtual KvDbObjectPtr deepClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary = true) const;
  // Copies the object and everything that it needs into the mapping's destination. Throws eNoDatabase if there is none,
  // and eInvalidOwner if `owner` is in another drawing.
  virtual KvDbObjectPtr wblockClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary = true) const;
  // Adds this copy to its new owner. If the owner already has an entry of that name, the copy either replaces it or is
  // dropped in its favour; `pair` is updated accordingly. The default implementation supports dictionaries and throws
  // eInvalidOwner for other owners.
  virtual void appendToOwner(KvDbIdPair& pair, KvDbObject* owner, KvDbIdMapping& idMap);
  void setKvDbObjectIdsInFlux();

  // --- reactors. Transient reactors exist only in memory; persistent reactors are objects of the drawing.
  void addReactor(KvDbObjectReactor* reactor) const;
  void removeReactor(KvDbObjectReactor* reactor) const;
  KvArray<KvSmartPtr<KvDbObjectReactor>> getTransientReactors() const;
  virtual void addPersistentReactor(const KvDbObjectId& id);
  virtual void removePersistentReactor(const KvDbObjectId& id);
  bool hasPersistentReactor(const KvDbObjectId& id) const;
  KvDbObjectIdArray getPersistentReactors() const;

  // --- extension dictionary: named data that applications store with the object
  // Has no effect if there is one. Throws eNoDatabase if the object is not in a drawing, and eNotOpenForWrite.
  void createExtensionDictionary();
  KvDbObjectId extensionDictionary() const;
  bool releaseExtensionDictionary(); // erases it if it is empty; returns false if it has entries
  // Returns the xrecord with that name in the extension dictionary and creates it if there is none. An existing xrecord
  // gets the merge style too.
  KvSmartPtr<KvDbXrecord> createXrecord(const KvString& name, KvDb::DuplicateRecordCloning style = KvDb::kDrcIgnore);
  // Binary data in such an xrecord. Return eInvalidInput if `name` is empty. setBinaryData returns eNoDatabase if the
  // object is not in a drawing. getBinaryData returns eOk and empty data if none were stored.
  KvResult setBinaryData(const KvString& name, const KvBinaryData& data);
  KvResult getBinaryData(const KvString& name, KvBinaryData& data) const;

  // --- fields (DbField.h), by name. An object outside a drawing keeps its fields until it is added to one; new fields
  // have no id before that.
  bool hasFields() const;
  KvDbObjectId getField(const KvString& name) const;                       // null if there is none
  KvDbObjectPtr getField(const KvString& name, KvDb::OpenMode mode) const; // null if there is none
  KvDbObjectId getFieldDictionary() const;                                 // null if there is none
  KvDbObjectPtr getFieldDictionary(KvDb::OpenMode mode) const;             // null if there is none
  // Erases the previous field of that name. Throws eInvalidInput if `name` is empty or `field` is null.
  virtual KvDbObjectId setField(const KvString& name, KvDbField* field);
  virtual KvResult removeField(const KvDbObjectId& id);   // returns eInvalidInput if `id` is null
  virtual KvDbObjectId removeField(const KvString& name); // returns the id of the removed field

  // --- reading and writing: the whole object, or only its fields. Overrides of the functions for fields must call the
  // base class first.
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
  // The version of the object's data in the filer's output. This is the filer's version, but for objects with a save
  // version override at least the version in which their class was introduced. `release` is set only if it is the
  // filer's version.
  virtual KvDb::DwgVersion getObjectSaveVersion(const KvDbFiler* filer, KvDb::MaintReleaseVer* release = nullptr) const;

  bool hasSaveVersionOverride() const;
  void setHasSaveVersionOverride(bool on);
  virtual KvRxClass* saveAsClass(KvRxClass* cls) const; // class whose name is written for an object of class `cls`

  // --- conversion before saving and after loading. The code that saves or loads a drawing calls these for every
  // object, open for write. Repeated calls within one save or load, and calls for objects outside a drawing, have no
  // effect.
  void convertForSave(KvDb::DwgVersion version);
  virtual void composeForLoad(KvDb::SaveType type, KvDb::DwgVersion version, KvDbAuditInfo* auditInfo);
  // Override this if a file version does not support the class. Return a new object, or set replaceId to an object of
  // the drawing, that is to be saved instead. It gets the id of this object, and its extended data unless exchangeXData
  // is set to false. Returns null by default. The first overload calls the second.
  virtual KvDbObjectPtr decomposeForSave(KvDb::SaveType type, KvDb::DwgVersion version, KvDbObjectId& replaceId,
                                         bool& exchangeXData);
  virtual KvDbObjectPtr decomposeForSave(KvDb::DwgVersion version, KvDbObjectId& replaceId, bool& exchangeXData);

  // --- audit. Checks the object, reports and counts errors, and repairs them if auditInfo->fixErrors() is set. Does
  // not modify an object without errors. Throws eNoDatabase if the object is not in a drawing, and eNotOpenForWrite if
  // errors are to be repaired and it is not open for write.
  virtual void audit(KvDbAuditInfo* auditInfo);

  // --- extended data (see DbXData.h), as lists of result buffers
  // The data of one application, or of all if appName is null. Returns null if there are none.
  virtual KvResBufPtr xData(const KvChar* appName = nullptr) const;
  // Replaces the extended data of every application in the list. The data of each application start with an item 1001,
  // its name; if no values follow, its data are removed. Throws KvError_InvalidResBuf if the list does not start with
  // 1001, eRegAppNotFound if an application is not registered, and KvError_XdataSizeExceeded if the size reaches 16384
  // bytes. The data of applications before the one that failed have been replaced then. A viewport ignores data that
  // are too large, with a warning.
  virtual void setXData(const KvResBuf* list);
  bool hasXData(const KvChar* appName = nullptr) const;
  void xDataTransformBy(const KvGeMatrix3d& matrix); // transforms the points and distances in the data

  // --- undo
  void disableUndoRecording(bool disable); // calls can be nested; prefer KvDbUndoRecordingOff
  // For setters that record their old values instead of the whole object; call it in place of assertWriteEnabled. Write
  // the old values to the returned filer, unless it is null because nothing is to be recorded. For undo,
  // applyPartialUndo is called with `cls`; it must read the code (16 bits) and then the values.
  KvDbDwgFiler* beginUndoRecord(KvRxClass* cls, int code);
  KvDbDwgFiler* undoFiler(); // call assertWriteEnabled(false, true) first; null if nothing is to be recorded
  virtual void applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls);

// --- notifications that this object receives as a persistent reactor of other objects
#define KV_OBJECT_EVENT(name, parameters, arguments) virtual void name parameters;
#include "DbObjectEvents.def"
  virtual void objectClosed(const KvDbObjectId&) {}
  virtual void goodbye(const KvDbObject*) {}

  // --- notifying the owner of changes
  virtual void recvPropagateModify(const KvDbObject* subObject);
  virtual void xmitPropagateModify() const;

  // --- graphics
  void setGsNode(KvGsCache* node) override;
  KvGsCache* gsNode() const override;
  // Writes the 16 bytes of a GUID for the type of object. Returns eNotApplicable if the class is not registered.
  KvResult getClassID(void* classId) const;

protected:
  KvDbObject();
  explicit KvDbObject(KvDbObjectImpl* impl);

  // --- functions for derived classes to override. Any result except eOk refuses the operation.
  virtual KvResult subOpen(KvDb::OpenMode mode);
  virtual void subClose();
  // Also called during undo and redo, and when a transaction is aborted. What it erases or unerases there is left as it
  // is: parts of the object come back, or go, by themselves. Not called for a copy whose ids are still in flux.
  virtual KvResult subErase(bool erasing);
  virtual void subHandOverTo(KvDbObject* newObject);
  virtual void subSwapIdWith(const KvDbObjectId& otherId, bool swapXData, bool swapExtDict);
  virtual KvResult subGetClassID(void* classId) const;
  virtual KvDbObjectPtr subDeepClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const;
  virtual KvDbObjectPtr subWblockClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const;

  KvDbObjectImpl* m_pImpl; // owned

private:
  // Everything that is used when opening for read and closing is stored here, not in m_pImpl, to avoid a cache miss.
  KvUInt32 getFlags(KvUInt32 mask) const { return m_flags.load(std::memory_order_relaxed) & mask; }
  void setFlags(KvUInt32 mask, KvUInt32 value) {
    m_flags.store(getFlags(~mask) | (value & mask), std::memory_order_relaxed);
  }
  KvRefCounter m_nRefCounter{1};
  std::atomic<KvUInt32> m_flags; // written by one thread at a time, read by all that have the object open

  friend class KvDbDatabase;
  friend class KvDbObjectImpl;
  friend class KvDbObjectOverrule;
  friend class KvDbPropertiesOverrule;
  friend class KvDbSystemInternals;
};

// Creates reference-counted objects.
template<class X> struct KvDbNewObject {
  static KvSmartPtr<X> createObject() { return KvSmartPtr<X>(new X, kKvRxAttach); }
};

// Defines the members of a persistent class of an application, in a source file. Other programs cannot erase or move
// its objects; KV_DEFINE_MEMBERS takes proxyFlags that permit this (ProxyClass.h).
//   KV_DB_DEFINE_CLASS(Bolt, KvDbEntity, "WORKSHOP_BOLT", "Workshop");
//
// X        the class. Drawing files store its name without the namespace, so it must be unique among all applications.
// Parent   its base class
// dxfName  the type of its objects in DXF files, in capital letters and just as unique. Without one (as with
//          KV_CONS_DEFINE_MEMBERS), DXF files do not contain the objects.
// appName  the application, which other programs name to users whose drawings contain such objects
#define KV_DB_DEFINE_CLASS(X, Parent, dxfName, appName)                                                                \
  KvRxObjectPtr X::pseudoConstructor() {                                                                               \
    return KvRxObjectPtr(KvDbNewObject<X>::createObject().detach(), kKvRxAttach);                                      \
  }                                                                                                                    \
  KV_DEFINE_MEMBERS_BODY(X, Parent, X::pseudoConstructor, 0, 0, 0, L"" #X, L"" dxfName, L"" appName, 0)

// Declares a persistent class of the library's own modules whose data are in the implementation class Record, which
// applications do not see. Declares the members of every runtime class, a default constructor, and a protected
// constructor for derived classes with an implementation class of their own.
#define KV_DB_DECLARE_OBJECT(X, Record)                                                                                \
protected:                                                                                                             \
  using Impl = class Record;                                                                                           \
  explicit X(Impl* impl);                                                                                              \
                                                                                                                       \
public:                                                                                                                \
  X();                                                                                                                 \
  KV_DECLARE_MEMBERS(X)

// Disables undo recording for one object during its lifetime.
class KvDbUndoRecordingOff {
public:
  explicit KvDbUndoRecordingOff(KvDbObject* object) : m_pObject(object) { m_pObject->disableUndoRecording(true); }
  ~KvDbUndoRecordingOff() { m_pObject->disableUndoRecording(false); }
  KvDbUndoRecordingOff(const KvDbUndoRecordingOff&) = delete;
  KvDbUndoRecordingOff& operator=(const KvDbUndoRecordingOff&) = delete;

private:
  KvDbObjectPtr m_pObject;
};
