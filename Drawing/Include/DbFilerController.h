// KvDbFilerController: frames the loading or saving of one drawing. Filers ask it for the database, the version and the
// audit context, and tell it of the references they meet. Loaders and savers of the file module derive from it.
//
//   reading: openR, startDbLoading, classes, header, objects, closeInput (a partly opened drawing: much later)
//   writing: openW, startDbSaving, header, objects, classes, endDbSaving
#pragma once

#include "DbObjectId.h"
#include "KvRxDefs.h"
#include "KvStreamBuf.h"
#include "KvThreads.h"
#include <deque>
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

// References that are still to be followed, first in first out.
class KvDbObjectIdRefList {
public:
  void append(const KvDbObjectId& id, KvDb::ReferenceType type);
  KvDbObjectId next(KvDb::ReferenceType* type = nullptr); // takes it off; null when there is none
  bool isEmpty() const { return m_entries.empty(); }
  void clear() { m_entries.clear(); }

private:
  std::deque<std::pair<KvDbObjectId, KvDb::ReferenceType>> m_entries;
};

class KvDbFilerController : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbFilerController);
  KvDbFilerController();
  ~KvDbFilerController() override; // takes its marks off the objects of its database
  // The loader for the stream's format, opened for reading. Throws for a format that the file module does not know.
  static KvSmartPtr<KvDbFilerController> createFilerController(KvStreamBuf* stream, bool partial);

  // --- what filers ask
  virtual KvDbDatabase* database() const { return m_pDatabase; }
  void setDatabase(KvDbDatabase* database) { m_pDatabase = database; }
  void clearDatabase() { m_pDatabase = nullptr; }
  virtual KvDb::DwgVersion getDwgVer(KvDb::MaintReleaseVer* maintRelease = nullptr) const;
  void setDwgVer(KvDb::DwgVersion version) { m_dwgVersion = version; }
  void setMaintVer(KvDb::MaintReleaseVer maintRelease) { m_maintVersion = maintRelease; }
  virtual KvDbAuditInfo* getAuditInfo() const { return m_pAuditInfo; } // null outside audit and recovery
  virtual void setAuditInfo(KvDbAuditInfo* auditInfo) { m_pAuditInfo = auditInfo; }
  virtual KvDbDxfLoader* castToDxfLoader() { return nullptr; } // null unless a DXF file is being read
  KvStreamBuf* getStreamBuf() const { return m_pStream.get(); }
  bool isPartiallyOpened() const { return m_isPartiallyOpened; }
  void setPartiallyOpened(bool partial) { m_isPartiallyOpened = partial; }
  bool allowCPConversion() const { return m_allowsCPConversion; }
  void setAllowCPConversion(bool allow) { m_allowsCPConversion = allow; }
  bool isXref() const { return m_isXref; }
  void setIsXref(bool isXref) { m_isXref = isXref; }
  bool oldInt64() const { return m_oldInt64; } // the file keeps 64-bit numbers in 7 bytes where newer ones have 8

  // --- references. An owned object gets kOwnedMark and enters the list once; one that a hard pointer names gets
  // kReferencedMark. Ids of other drawings are ignored.
  virtual void addReference(KvDbObjectId id, KvDb::ReferenceType type);
  KvDbObjectIdRefList& getIdList() { return m_idList; }
  void findOwner(const KvDbObjectId& id);                       // reads listed objects until it has one
  static void clearOwnershipCheckFlags(KvDbDatabase* database); // both marks, on all objects
  static void clearSameOnDiskFlagForNonOwnedObjects(KvDbDatabase* database);

  // --- reading. What only a loader can do asserts here.
  virtual void openR(KvStreamBuf* stream);
  virtual void setPassword(const KvString&) {}
  virtual bool supportsPartialLoading() const { return true; }
  virtual KvSmartPtr<KvDbDatabase> loadDbHeader(KvDbHostAppServices* host); // a new drawing without objects
  virtual void loadPreviewImg(KvThumbnailImage* image);
  virtual void getPreviewImg(KvThumbnailImage* image);
  virtual void startDbLoading(KvDbDatabase* database, KvDbHostAppProgressMeter* meter); // the database holds this
  // The object that begins at this place of the file; DXF: the next one, for 0. eNotImplemented here.
  virtual KvSmartPtr<KvDbObject> loadObjectAt(KvUInt64 offset);
  virtual KvResult loadObject(KvSmartPtr<KvDbObject>& object, const KvRxObject* resolver, int thread); // eNotHandled
  virtual KvResult turnToOriginalObject(KvDbObject* proxy); // throws eNotApplicable
  virtual void convertToSysCodePage();
  virtual void endDbLoading() {} // reads all that is still in the file
  // Ends the input and puts the blocks in order; the database lets the controller go. Nothing when it has none.
  // eUnknownObjectType for an entry of the block table that is no block, unless the drawing is being recovered.
  virtual void closeInput();

  // --- classes
  // Reads the class section of a DWG file up to the end position, in the filer's units; dwgOutClassesData writes it. A
  // section that is cut off or whose numbers are out of order throws a KvError, and the class list is as it was.
  void loadClasses(KvDbDwgFiler& filer, KvUInt64 endPosition);
  // To the drawing's list; a negative number stands for the next one. The host's DEMANDLOAD decides whether the
  // application of a class that nobody has registered is loaded first.
  virtual void addClass(KvProxyClass* cls, KvInt32 number);
  KvRxClass* getClass(KvUInt16 number) const; // of the drawing's list; null when it is not there, as the next
  KvRxClass* getClass(const KvString& name) const;
  virtual KvUInt32 getClassId(const KvRxClass* cls) const; // its number in the list, or KvError_InvalidKey
  KvRxClass& getObjectClass(KvUInt16 type) const;          // of a DWG record: eInvalidInput for 0, eUnknownObjectType

  // --- writing
  virtual void openW(KvStreamBuf* stream, KvThumbnailImage* thumbnail);
  virtual void startDbSaving(KvDbDatabase* database); // in the database's version; eNullPointer without a stream
  virtual void endDbSaving() { endProgressMeter(); }

  // --- the host's progress meter; nothing happens without one
  virtual void startProgressMeter(KvDbDatabase* database, const KvString& text); // asks the host for one
  virtual void endProgressMeter();                                               // gives it back
  void pmStart(const KvString& text);
  void pmSetLimit(int steps);
  void pmMeterProgress();
  void pmStop();
  KvMutex& pmMutex() { return m_pmMutex; } // for who meters from several threads

  // --- loading by several threads
  bool useMTEngine() const { return m_usesMTEngine; }
  void setUseMTEngine(int threads);
  int numThreads() const { return m_numThreads; }
  bool isMTMode() const { return m_isMTMode; } // they are loading now: addReference only marks
  void setMTMode(bool on);
  void addMTPendingReference(KvDbObjectId id);
  void addMTProxyReference(KvDbObjectId id); // an object that a thread could load only as a proxy
  virtual KvSmartPtr<KvApcAtom> beginMTLoading(int threads, KvDbObjectIterator* objects, KvMTLoadReactor* reactor);
  virtual void endMTLoading() {}
  // Reads all that is owned and still in the file, on the calling thread, and adds the default objects that are
  // missing.
  void loadDrawingMT(KvDbObjectIterator* objects, KvMTLoadReactor* reactor);
  void readClassMtAwareness();
  bool isClassMTAware(KvUInt16 type) const; // other threads may read its objects; listed classes: as found above

protected:
  void readListedObjects();

  KvSmartPtr<KvStreamBuf> m_pStream;
  KvThumbnailImage* m_pThumbnail = nullptr; // to be written; not owned
  KvDbObjectIdArray m_mtProxyRefs;
  bool m_oldInt64 = false;
  bool m_keepsBlockNumbers = false; // anonymous blocks are named in data that is kept unread

private:
  KvDbDatabase* m_pDatabase = nullptr; // not owned
  KvDb::DwgVersion m_dwgVersion = KvDb::kDHL_CURRENT;
  KvDb::MaintReleaseVer m_maintVersion = KvDb::kMReleaseCurrent;
  KvDbObjectIdRefList m_idList;
  KvDbAuditInfo* m_pAuditInfo = nullptr;
  KvDbHostAppProgressMeter* m_pProgressMeter = nullptr;
  KvMutex m_idListMutex, m_proxyRefMutex, m_pmMutex;
  std::vector<bool> m_classMtAware;
  int m_numThreads = 1;
  bool m_isPartiallyOpened = false, m_allowsCPConversion = false, m_isXref = false;
  bool m_usesMTEngine = false, m_isMTMode = false;
};

KvRxClass* getClassByName(const KvDbDatabase* database, const KvString& name); // in its list; null when it is not there
