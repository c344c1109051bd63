// KvDbObjectId: names a persistent object of a drawing. It points to the record that the database keeps for the
// object's handle, so it is copied freely and stays good as long as the database lives, whether the object is loaded or
// not; within an object, as long as that lives. An id may be forwarded: it then stands for an object of another drawing
// (names of external references).
#pragma once

#include "DbStubExt.h"
#include "DbTypes.h"
#include "KvArray.h"

class KvDbDatabase;

class KvDbObjectId {
public:
  static const KvDbObjectId kNull;

  constexpr KvDbObjectId() = default;
  constexpr KvDbObjectId(KvDbStub* stub) : m_pStub(stub) {}
  constexpr operator KvDbStub*() const { return m_pStub; }
  KvDbStubExt* operator->() const { return static_cast<KvDbStubExt*>(m_pStub); }
  bool isNull() const { return !m_pStub; }
  bool operator!() const { return !m_pStub; }
  void setNull() { m_pStub = nullptr; }

  // --- opening; the object closes when the pointer lets it go
  KvResult openObject(KvSmartPtr<KvDbObject>& result, KvDb::OpenMode mode = KvDb::kForRead,
                      bool openErased = false) const;
  // null on failure
  KvSmartPtr<KvDbObject> openObject(KvDb::OpenMode mode = KvDb::kForRead, bool openErased = false) const {
    KvSmartPtr<KvDbObject> object;
    openObject(object, mode, openErased);
    return object;
  }
  // or throws KvError_WithId
  KvSmartPtr<KvDbObject> safeOpenObject(KvDb::OpenMode mode = KvDb::kForRead, bool openErased = false) const;
  // The object of the id's own drawing, also where the id is forwarded.
  KvResult openOwnObject(KvSmartPtr<KvDbObject>& result, KvDb::OpenMode mode = KvDb::kForRead,
                         bool openErased = false) const;

  // --- state; a null id is erased and not valid
  bool isValid() const { return m_pStub && ((*this)->getObjectPtr() || (*this)->isArriving()); }
  bool isErased() const { return !isValid() || m_pStub->flags(kErasedMask); }
  bool isEffectivelyErased() const; // itself or one of its owners; loads them as needed
  bool objectLeftOnDisk() const { return m_pStub && m_pStub->flags(kObjectLeftOnDisk); }
  KvRxClass* objectClass() const; // that of KvRxObject when there is no object

  // --- names; null and zero for a null id. The plain forms follow a forwarded id, the others never do.
  KvDbDatabase* database() const;
  KvDbDatabase* originalDatabase() const;
  const KvDbHandle& getHandle() const;
  const KvDbHandle& getNonForwardedHandle() const;
  void convertToRedirectedId() { *this = redirected(); }

  void bindObject(KvDbObject* object) { (*this)->bindObject(object); }

  // Ids of one database compare as they stand, ids of different databases by what they are forwarded to. So these do
  // not order a list of several databases' ids consistently: sort such a list by the stub pointers.
  bool operator==(const KvDbObjectId& other) const {
    return m_pStub == other.m_pStub || (isForeignTo(other) && redirected().m_pStub == other.redirected().m_pStub);
  }
  bool operator==(KvDbStub* stub) const { return *this == KvDbObjectId(stub); }
  bool operator<(const KvDbObjectId& other) const {
    return isForeignTo(other) ? redirected().m_pStub < other.redirected().m_pStub : m_pStub < other.m_pStub;
  }
  bool operator>(const KvDbObjectId& other) const { return other < *this; }
  bool operator>=(const KvDbObjectId& other) const { return !(*this < other); }
  bool operator<=(const KvDbObjectId& other) const { return !(other < *this); }

private:
  bool isForeignTo(const KvDbObjectId& other) const {
    return m_pStub && other.m_pStub && m_pStub->baseDatabase() != other.m_pStub->baseDatabase();
  }
  KvResult openSpecial(KvSmartPtr<KvDbObject>& result, KvDb::OpenMode mode, bool openErased) const;
  KvDbObjectId forwardedForOpening() const;
  KvDbObjectId redirected() const { // one step; null when a forwarded stub has no target
    if (!m_pStub || !m_pStub->flags(kRedirected)) return *this;
    return static_cast<KvDbStub*>(m_pStub->getData(kRedirectionData));
  }
  KvDbStub* m_pStub = nullptr;
};

// The same id with the kind of reference in its type, by which filers write and read it.
#define KV_DB_REFERENCE_ID(X)                                                                                          \
  class X : public KvDbObjectId {                                                                                      \
  public:                                                                                                              \
    constexpr X() = default;                                                                                           \
    constexpr X(KvDbStub* stub) : KvDbObjectId(stub) {}                                                                \
    constexpr X(const KvDbObjectId& id) : KvDbObjectId(id) {}                                                          \
  }
KV_DB_REFERENCE_ID(KvDbHardPointerId);
KV_DB_REFERENCE_ID(KvDbSoftPointerId);
KV_DB_REFERENCE_ID(KvDbHardOwnershipId);
KV_DB_REFERENCE_ID(KvDbSoftOwnershipId);
#undef KV_DB_REFERENCE_ID

using KvDbObjectIdArray = KvArray<KvDbObjectId, KvClrMemAllocator<KvDbObjectId>>;

void forseErasing(KvDbObjectId id); // erases for good
