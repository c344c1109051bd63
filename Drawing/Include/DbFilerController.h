// KvDbFilerController: controls the loading or saving of one drawing. Filers get the database, the version and the
// audit context from it, and pass it the object references that they read or write. The loaders and savers of the file
// module derive from it. Order of calls:
//
//   loading: openR, startDbLoading, classes, header, objects, closeInput
//   saving:  openW, startDbSaving, header, objects, classes, endDbSaving
//
// A partially opened drawing keeps its controller until KvDbDatabase::closeInput is called.
#pragma once

#include "DbObjectId.h"
#include "KvRxDefs.h"
#include "KvStreamBuf.h"
#include "KvThreads.h"
#include <deque>
#include <exception>
#include <set>
#include <vector>

class KvApcAtom;
class KvDbAuditInfo;
class KvDbDwgFiler;
class KvDbDxfLoader;
class KvDbHostAppProgressMeter;
class KvDbHostAppServices;
class KvDbObject;
class KvDbObjectIterator;
class KvMTLoadReactor;
class KvProxyClass;
class KvThumbnailImage;

// Queue of references whose objects must still be read or written.
class KvDbObjectIdRefList {
public:
  void append(const KvDbObjectId& id, KvDb::ReferenceType type);
  KvDbObjectId next(KvDb::ReferenceType* type = nullptr); // removes the first one; null if the queue is empty
  bool isEmpty() const { return m_entries.empty(); }
  void clear() { m_entries.clear(); }

private:
  std::deque<std::pair<KvDbObjectId, KvDb::ReferenceType>> m_entries;
};

class KvDbFilerController : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbFilerController);
  KvDbFilerController();
  ~KvDbFilerController() override; // clears the marks that it set on the objects of its database
  // Returns the loader for the stream's format, opened for reading. Throws if the format is not supported.
  static KvSmartPtr<KvDbFilerController> createFilerController(KvStreamBuf* stream, bool partial);
  // Returns what loads the drawing; null if it is not being loaded and is not partially opened.
  static KvDbFilerController* of(const KvDbDatabase* database);

  // --- information for filers
  virtual KvDbDatabase* database() const { return m_pDatabase; }
  void setDatabase(KvDbDatabase* database) { m_pDatabase = database; }
  void clearDatabase() { m_pDatabase = nullptr; }
  virtual KvDb::DwgVersion getDwgVer(KvDb::MaintReleaseVer* maintRelease = nullptr) const;
  void setDwgVer(KvDb::DwgVersion version) { m_dwgVersion = version; }
  void setMaintVer(KvDb::MaintReleaseVer maintRelease) { m_maintVersion = maintRelease; }
  virtual KvDbAuditInfo* getAuditInfo() const { return m_pAuditInfo; } // null except during audit and recovery
  virtual void setAuditInfo(KvDbAuditInfo* auditInfo) { m_pAuditInfo = auditInfo; }
  virtual KvDbDxfLoader* castToDxfLoader() { return nullptr; } // null unless a DXF file is being read
  KvStreamBuf* getStreamBuf() const { return m_pStream.get(); }
  bool isPartiallyOpened() const { return m_isPartiallyOpened; }
  void setPartiallyOpened(bool partial) { m_isPartiallyOpened = partial; }
  bool allowCPConversion() const { return m_allowsCPConversion; }
  void setAllowCPConversion(bool allow) { m_allowsCPConversion = allow; }
  bool isXref() const { return m_isXref; }
  void setIsXref(bool isXref) { m_isXref = isXref; }
  bool oldInt64() const { return m_oldInt64; } // the file stores 64-bit integers in 7 bytes instead of 8

  // --- references. An owned object is marked with kOwnedMark and added to the list once; the target of a hard pointer
  // is marked with kReferencedMark. Soft pointers and ids of other drawings are ignored.
  virtual void addReference(KvDbObjectId id, KvDb::ReferenceType type);
  KvDbObjectIdRefList& getIdList() { return m_idList; }
  void findOwner(const KvDbObjectId& id);                       // reads objects from the list until `id` has an owner
  static void clearOwnershipCheckFlags(KvDbDatabase* database); // clears both marks on all objects
  static void clearSameOnDiskFlagForNonOwnedObjects(KvDbDatabase* database);
  static void clearMarksOfLoading(KvDbDatabase* database); // does both in one pass

  // --- loading. Functions that only loaders implement fail an assertion here.
  virtual void openR(KvStreamBuf* stream);
  virtual void setPassword(const KvString&) {}
  virtual bool supportsPartialLoading() const { return true; }
  // Returns a new database with a header but no objects.
  virtual KvSmartPtr<KvDbDatabase> loadDbHeader(KvDbHostAppServices* host);
  virtual void loadPreviewImg(KvThumbnailImage* image);
  virtual void getPreviewImg(KvThumbnailImage* image);
  // The database holds this controller.
  virtual void startDbLoading(KvDbDatabase* database, KvDbHostAppProgressMeter* meter);
  // Returns the object at this offset in the file; for DXF files pass 0 to read the next object. Throws eNotImplemented
  // by default.
  virtual KvSmartPtr<KvDbObject> loadObjectAt(KvUInt64 offset);
  // Returns eNotHandled by default.
  virtual KvResult loadObject(KvSmartPtr<KvDbObject>& object, const KvRxObject* resolver, int thread);
  virtual KvResult turnToOriginalObject(KvDbObject* proxy); // throws eNotApplicable by default
  virtual void convertToSysCodePage();
  virtual void endDbLoading() {} // reads all objects that are still in the file
  // Ends loading: reads the remaining objects, completes the block table records and detaches the controller from the
  // database. Does nothing if the database has no controller. Throws eUnknownObjectType if the block table contains an
  // object that is not a block table record, unless the drawing is being recovered.
  virtual void closeInput();

  // --- classes
  // Reads the class section of a DWG file up to `endPosition`, which is in the units of the filer's tell().
  // dwgOutClassesData writes it. Throws KvError if the section is truncated or its numbers are not in ascending order;
  // the class list is then unchanged.
  void loadClasses(KvDbDwgFiler& filer, KvUInt64 endPosition);
  // Adds a class to the drawing's class list; a negative number stands for the next free one. If the class is not
  // registered and the drawing has objects of it, the application's DEMANDLOAD setting decides whether the module of
  // the class is loaded first.
  virtual void addClass(KvProxyClass* cls, KvInt32 number);
  KvRxClass* getClass(KvUInt16 number) const;      // from the drawing's class list; null if it is not listed
  KvRxClass* getClass(const KvString& name) const; // the same by name
  // Returns the number of the class in the list. Throws KvError_InvalidKey if it is not listed.
  virtual KvUInt32 getClassId(const KvRxClass* cls) const;
  // Returns the class for the type number of an object in a DWG file. Throws eInvalidInput for 0 and eUnknownObjectType
  // for an unknown number.
  KvRxClass& getObjectClass(KvUInt16 type) const;

  // --- writing
  virtual void openW(KvStreamBuf* stream, KvThumbnailImage* thumbnail);
  // The file gets the version of the database. Throws eNullPointer if no stream is open.
  virtual void startDbSaving(KvDbDatabase* database);
  virtual void endDbSaving() { endProgressMeter(); }

  // --- progress meter of the application; these do nothing if it has none. It cancels the load or save by throwing.
  virtual void startProgressMeter(KvDbDatabase* database, const KvString& text); // gets a meter from the application
  virtual void endProgressMeter();                                               // returns it to the application
  void pmStart(const KvString& text);
  void pmSetLimit(int steps);
  void pmMeterProgress(); // at most as often as the limit says
  // After success: the steps that are left, since not every object is read or written. Throws if the work was
  // cancelled.
  void pmComplete();
  void pmStop();
  KvMutex& pmMutex() { return m_pmMutex; } // lock it to report progress from several threads

  // Returns true on the first call with this number. The application gets one message for each kind of loss.
  bool isFirstLoss(KvUInt32 message) { return m_losses.insert(message).second; }

  // --- loading with several threads
  bool useMTEngine() const { return m_usesMTEngine; }
  void setUseMTEngine(int threads);
  int numThreads() const { return m_numThreads; }
  bool isMTMode() const { return m_isMTMode; } // true while the threads are loading; addReference then only sets marks
  void setMTMode(bool on);
  void addMTPendingReference(KvDbObjectId id);
  void addMTProxyReference(KvDbObjectId id); // an object that a thread could load only as a proxy
  virtual KvSmartPtr<KvApcAtom> beginMTLoading(int threads, KvDbObjectIterator* objects, KvMTLoadReactor* reactor);
  virtual void endMTLoading() {}
  // Reads all owned objects that are still in the file, with numThreads() worker threads if useMTEngine(), and creates
  // missing default objects.
  void loadDrawingMT(KvDbObjectIterator* objects, KvMTLoadReactor* reactor);
  void readClassMtAwareness(); // stores the result of isClassMTAware for the drawing's class list
  // Returns true if worker threads may read objects of this type. Call readClassMtAwareness first.
  bool isClassMTAware(KvUInt16 type) const;

protected:
  // Rethrows what the meter has thrown to cancel the work. Some functions pass over errors, such as those of damaged
  // objects: call this before an error is taken for damage.
  void throwIfCancelled() const;
  void readListedObjects();
  void readWithThreads(KvDbObjectIterator* objects, KvMTLoadReactor* reactor); // without the rest of loadDrawingMT

  KvSmartPtr<KvStreamBuf> m_pStream;
  KvThumbnailImage* m_pThumbnail = nullptr; // preview image to write; not owned
  KvDbObjectIdArray m_mtProxyRefs;
  bool m_oldInt64 = false;
  bool m_keepsBlockNumbers = false; // data that is kept unread contains names of anonymous blocks

private:
  void loadApplicationOf(const KvProxyClass& cls);
  void respell(KvProxyClass& cls);

  KvDbDatabase* m_pDatabase = nullptr; // not owned
  KvDb::DwgVersion m_dwgVersion = KvDb::kDHL_CURRENT;
  KvDb::MaintReleaseVer m_maintVersion = KvDb::kMReleaseCurrent;
  KvDbObjectIdRefList m_idList;
  KvDbAuditInfo* m_pAuditInfo = nullptr;
  KvDbHostAppProgressMeter* m_pProgressMeter = nullptr;
  int m_stepsLeft = -1; // until the limit; -1 if there is none
  std::exception_ptr m_cancellation;
  KvMutex m_idListMutex, m_proxyRefMutex, m_pmMutex;
  std::vector<bool> m_classMtAware;
  std::set<KvUInt32> m_losses;
  // for addClass: the names in the class dictionary when it had this size, and the applications that were looked for
  std::set<KvString, KvString::lessnocase> m_registeredClasses;
  KvUInt32 m_numRegistered = 0;
  std::set<KvString> m_requestedApps;
  int m_numThreads = 1;
  bool m_isPartiallyOpened = false, m_allowsCPConversion = false, m_isXref = false;
  bool m_usesMTEngine = false, m_isMTMode = false;
};

// Returns the class from the drawing's class list; null if it is not listed.
KvRxClass* getClassByName(const KvDbDatabase* database, const KvString& name);
