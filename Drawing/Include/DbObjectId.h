// KvDbObjectId: identifies a persistent object of a drawing. It is a pointer to the stub (KvDbStubExt) that the
// database keeps for the object's handle, so copying it is cheap, and it remains valid until the database is destroyed,
// whether the object is loaded or not. Ids stored in an object remain valid as long as that object exists.
//
// An id may be forwarded to an object of another drawing. This is how the symbol table records that depend on an
// external reference lead to the originals in the drawing of the reference.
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

  // --- opening; the object is closed when the last smart pointer to it is released
  // On failure, sets `result` to null and returns an error, such as eNullObjectId for a null id, eWasErased if the
  // object is erased or no longer exists, eWasNotifying if it is notifying its reactors and `mode` is not kForRead, or
  // the error of its subOpen() or of an overrule. If openErased is true, erased objects are opened, and for an object
  // that no longer exists, the error is ePermanentlyErased.
  KvResult openObject(KvSmartPtr<KvDbObject>& result, KvDb::OpenMode mode = KvDb::kForRead,
                      bool openErased = false) const;
  // The same, but returns null on failure.
  KvSmartPtr<KvDbObject> openObject(KvDb::OpenMode mode = KvDb::kForRead, bool openErased = false) const {
    KvSmartPtr<KvDbObject> object;
    (void)openObject(object, mode, openErased);
    return object;
  }
  // The same, but throws KvError_WithId on failure.
  KvSmartPtr<KvDbObject> safeOpenObject(KvDb::OpenMode mode = KvDb::kForRead, bool openErased = false) const;
  // Like openObject(), but opens the object in the id's own drawing even if the id is forwarded.
  KvResult openOwnObject(KvSmartPtr<KvDbObject>& result, KvDb::OpenMode mode = KvDb::kForRead,
                         bool openErased = false) const;

  // --- state; a null id counts as erased and not valid
  bool isValid() const { return m_pStub && ((*this)->getObjectPtr() || (*this)->isBeingLoaded()); }
  bool isErased() const { return !isValid() || m_pStub->flags(kErasedMask); }
  bool isEffectivelyErased() const; // true if the object or one of its owners is erased; loads them if necessary
  bool objectLeftOnDisk() const { return m_pStub && m_pStub->flags(kObjectLeftOnDisk); }
  KvRxClass* objectClass() const; // KvRxObject::desc() if there is no object

  // --- database and handle; null for a null id. If the id is forwarded, database() and getHandle() return those of the
  // target, originalDatabase() and getNonForwardedHandle() those of the id itself.
  KvDbDatabase* database() const;
  KvDbDatabase* originalDatabase() const;
  const KvDbHandle& getHandle() const;
  const KvDbHandle& getNonForwardedHandle() const;
  void convertToRedirectedId() { *this = redirected(); }

  void bindObject(KvDbObject* object) { (*this)->bindObject(object); }

  // Ids of the same database are compared directly, ids of different databases by their forwarding targets. The order
  // is therefore inconsistent for ids of several databases: sort those by their stub pointers.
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
  KvDbObjectId redirected() const { // follows one step only; null if a forwarded stub has no target
    if (!m_pStub || !m_pStub->flags(kRedirected)) return *this;
    return static_cast<KvDbStub*>(m_pStub->getData(kRedirectionData));
  }
  KvDbStub* m_pStub = nullptr;
};

// Ids whose type states the kind of the reference (pointer or ownership, hard or soft). Filers have a function for
// each.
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

// Removes the object from the database permanently. This cannot be undone, and reactors are not notified. Does nothing
// for a null id.
void forseErasing(KvDbObjectId id);
