// KvDbStub: what an object id points to. A database has one stub for every handle it knows, whose address never changes
// while the database exists. The database module derives KvDbStubExt from it, which adds the pointer to the object.
#pragma once

#include "KvAuxDataBitList.h"
#include "KvDbHandle.h"
#include "KvRefCounter.h"
#include <atomic>

class KvRxObject;

enum KvDbStubFlags : KvUInt32 {
  kObjectModified = 0x00000001, // the object itself was modified since it was opened
  kErased = 0x00000002,         // can be unerased
  kAuditVisited = 0x00000004,
  kObjectLoading = 0x00000008, // is being read from the file
  kXrefNameTruncated = 0x00000010,
  // The mark of whichever pass over the whole drawing is running. Only one may run at a time, and leaves no mark.
  //   loading:              an object that owns it has been read
  //   converting to a file: it has been converted (KvDbConversion)
  //   writing a file:       it has been written or listed for writing; at the end, the others are missing in the file
  //   finding unused ones:  it has been examined (KvDbDatabase::purge)
  kOwnedMark = 0x00000020,
  kReferencedMark = 0x00000040,
  kUnrecorded = 0x00000080,     // its undo recording has been disabled, and may still be
  kRedirected = 0x00000100,     // another stub replaces this one: its value kRedirectionData
  kNoMutex = 0x00000200,        // opened and released without the pool mutex while rendering
  kHoldsReference = 0x00000400, // pinned: the stub holds an extra reference to its object
  kComposedMark = 0x00000800,
  kReferredToByXData = 0x00001000, // a registered application that extended data has referred to at some time
  kReferencedOnDisk = 0x00004000,  // some file record has had a hard pointer to the object; never cleared
  kRefersToNoXref = 0x00008000,    // checked since its last change: refers to no object of an xref
  kDatabaseStub = 0x00080000,      // the stub of the database itself
  kXrefForwarded = 0x02000000,
  kErasedPermanently = 0x10000000,
  kObjectLeftOnDisk = 0x20000000, // not read yet: the object pointer holds its resolver
  // Equals its file record in the DWG file that was last read or written. A pager can read the object again only while
  // the drawing has a filer controller.
  kObjectSameOnDisk = 0x40000000,
  kObjectPageOnDisk = 0x80000000, // paged out: the object pointer holds its page resolver

  kErasedMask = kErased | kErasedPermanently,
  kResolverMask = kObjectLeftOnDisk | kObjectPageOnDisk
};

enum KvDbStubData : KvUInt32 { kIndexUpdateData = 0x10000, kRedirectionData = 0x20000, kPagingData = 0x40000 };

class KvDbStub : public KvAuxDataBitList<KvDbStub> {
public:
  KvDbStub(const KvDbStub&) = delete;
  KvDbStub& operator=(const KvDbStub&) = delete;

  KvUInt32 flags(KvUInt32 mask = 0xFFFFFFFFu) const { return m_flags.load(std::memory_order_acquire) & mask; }
  void setFlags(KvUInt32 value, KvUInt32 mask) { // changes only the bits in the mask
    KvUInt32 old = m_flags.load(std::memory_order_relaxed);
    if (kvIsOnlyThread()) return m_flags.store((old & ~mask) | (value & mask), std::memory_order_relaxed);
    while (!m_flags.compare_exchange_weak(old, (old & ~mask) | (value & mask), std::memory_order_acq_rel)) {
    }
  }
  const KvDbHandle& handle() const { return m_handle; }
  KvRxObject* baseDatabase() const { return m_pDatabase; }
  KvDbStub* owner() const { return m_pOwner; }
  void setOwner(KvDbStub* owner) { m_pOwner = owner; }
  void detachFromDatabase() { // marks it permanently erased; its object must be released first
    clearData();
    m_flags = kErasedPermanently;
    m_pOwner = nullptr;
    m_pDatabase = nullptr;
  }

protected:
  KvDbStub(KvRxObject* database, const KvDbHandle& handle) : m_handle(handle), m_pDatabase(database) {}
  ~KvDbStub() { clearData(); }

private:
  friend class KvAuxDataBitList<KvDbStub>;
  void*& dataWord() { return m_pData; }

  // What is read when an object is opened comes last, next to the object pointer that KvDbStubExt adds.
  void* m_pData = nullptr;
  KvDbStub* m_pOwner = nullptr;
  KvDbHandle m_handle;
  KvRxObject* m_pDatabase;
  std::atomic<KvUInt32> m_flags{0};
};

inline KvRxObject* baseDatabaseBy(const KvDbStub* stub) { return stub ? stub->baseDatabase() : nullptr; }

// Creates and frees the stubs of one database.
class KvDbStubFactory {
public:
  virtual ~KvDbStubFactory();
  virtual KvDbStub* createStub(KvRxObject* database, const KvDbHandle& handle) = 0; // null if out of memory
  virtual void freeStub(KvDbStub* stub) = 0;
  // Releases the object that the stub holds. Called for every stub of a database before the first one is freed, so that
  // the destructor of an object can still use the stubs that it refers to.
  virtual void releaseObject(KvDbStub* stub);
};
