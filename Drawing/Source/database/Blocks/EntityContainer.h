// KvEntityContainer: the entities of a block, and how such a list is walked and filed. KvEntitySeqEndContainer: those
// of an entity, attributes or vertices, closed by a sequence end. KvDbComplexEntityImpl: the record of such an entity.
#pragma once

#include "DbBlockBegin.h"
#include "DbObjectIterator.h"
#include "Entities/DbEntityImpl.h"
#include "Objects/ObjectContainer.h"

class KvEntityContainer : public KvObjectContainer {
public:
  virtual bool isValidSubentityClass(const KvRxClass* cls) const = 0;

  // --- adding. The answer is the id of the (last) entity, null while the owner has none; one that is listed keeps its
  // place. Nothing has changed when they throw what KvDbBlockTableRecord::appendKvDbEntity tells.
  void checkEntity(const KvDbEntity* entity) const;
  KvDbObjectId append(KvDbEntity* entity);
  // In front for null, at the end when `after` is not in the list; eNotInDatabase or eAlreadyInDb when only one of it
  // and the owner has an id.
  KvDbObjectId insertAt(const KvDbEntity* after, KvDbEntity* entity);
  KvDbObjectId insertAt(const KvDbEntity* after, const KvArray<KvDbEntityPtr>& entities);
  void copyFrom(const KvEntityContainer* source); // the entries become clones of its living entities
  // The same where undo must be able to follow: its entities are erased, and the clones appended.
  void replaceByCopiesOf(const KvEntityContainer* source);
  // the ids of its living entities, whose owner stays; nothing for null
  void setIdsFrom(const KvEntityContainer* source);

  // --- walking
  KvDbObjectIteratorPtr newIterator(bool atBeginning = true, bool skipErased = true) const;
  KvDbObjectId firstSubEntId() const; // that is not erased
  // It lives, has this owner, and is of a class that it takes. A damaged file can list anything.
  bool isRightlyListed(KvDbStub* entry) const;
  // Of those. The first for null; null at the end and for one that is not here. eNotImplemented for a list without ids.
  virtual KvDbObjectId entNext(const KvDbObjectId& id) const;
  // Each that it may own, erased ones too, open for write whatever its layer.
  virtual void forEachEntity(const std::function<void(KvDbEntity*)>& change);

  // --- filing. Files up to AC1015 name the first and the last entity, and each entity its neighbours: such a list is
  // complete once verifyContent has followed these links, as all does that needs the entries. Where they break, the
  // host is warned; an audit is told, and gets the entities behind the break too.
  void dwgInFields(KvDbDwgFiler* filer);
  void dwgOutFields(KvDbDwgFiler* filer) const;
  virtual void dxfOutFields(KvDbDxfFiler* filer) const; // to a file: each entity, whole
  bool isFullyLoaded() const { return m_firstAc15Id.isNull(); }
  const KvDbObjectId& firstAc15SubEntId() const { return m_firstAc15Id; }
  void verifyContent(KvDbAuditInfo* audit = nullptr) const;
  void dropNonEntities(KvDbAuditInfo* audit); // once all of a file is read; the audit is told, or else the host

  void forgetIds() override;

protected:
  virtual void loadAc15Content(KvDbDwgFiler* filer); // completes the list at once
  KvDbEntityPtr openIfOwned(const KvDbObjectId& id) const;

private:
  size_t indexAfter(const KvDbEntity* after) const;
  Entries livingIds() const;
  // Those that it may own. A damaged file can list anything, even the owner, which would then be followed for ever.
  void forEachLiving(const std::function<void(KvDbEntity*)>& visit) const;
  KvArray<KvDbEntityPtr> clonesOfLiving() const;
  Entries linkedIds() const;
  void dropDoubles(const KvDbDwgFiler* filer);
  void saveAc15List(KvDbDwgFiler* filer) const;
  void closeInput(KvDbAuditInfo* audit);
  void clearAc15List();

  KvDbObjectId m_firstAc15Id, m_lastAc15Id;
};

class KvEntitySeqEndContainer : public KvEntityContainer {
public:
  const KvDbObjectId& getSeqEndId() const { return m_seqEndId; }
  KvDbObjectId& seqEndId() { return m_seqEndId; }
  KvDbSequenceEndPtr openSequenceEnd(KvDb::OpenMode mode) const; // null when there is none
  virtual bool seqendShouldPresent() const { return true; }
  virtual void addSeqEndIfNotPresent(); // with the properties of the owner, which is open for write
  virtual void sequenceEndRead() {}     // through a bag filer, which has brought the entities before it

  // --- as in the base, with the sequence end behind the others
  KvDbObjectId entNext(const KvDbObjectId& id) const override;
  void forEachEntity(const std::function<void(KvDbEntity*)>& change) override;
  void dwgInFields(KvDbDwgFiler* filer);
  void dwgOutFields(KvDbDwgFiler* filer) const;
  void dxfOut(KvDbDxfFiler* filer) const;
  // From a file: the records of that name which follow the owner, and the sequence end. Any other ends the list and is
  // left unread. eBadDxfSequence when no record begins here.
  void dxfIn(KvDbDxfFiler* filer, const KvChar* dxfName);
  void forgetIds() override;

protected:
  void forSequenceEnd(const std::function<void(KvDbEntity*)>& change) const; // if it has one, open for write

private:
  KvDbHardOwnershipId m_seqEndId;
};

// A derived record says which classes it takes (isValidSubentityClass); its class files the list among its fields.
template<class EntityImpl> class KvDbWithSubentities : public EntityImpl, public KvEntitySeqEndContainer {
public:
  const KvDbObjectImpl* dbObjectImpl() const override { return this; }
  KvEntityContainer* entContainer() override { return this; }
  void forgetIds() override { KvEntitySeqEndContainer::forgetIds(); }
  void forEachSubent(const std::function<void(KvDbEntity*)>& change) override { forEachEntity(change); }
  // The change of one of its entities is a change of the owner.
  void recvPropagateModify(KvDbObject* owner, const KvDbObject* subObject) override {
    if (this->isModified() || !isValidSubentityClass(subObject->isA())) return;
    owner->beginUndoRecord(KvDbObject::desc(), KvDbObjectImpl::kUndoSubObjModified);
    KvDbObjectImpl::fire_subObjModified(owner, subObject);
  }
};
using KvDbComplexEntityImpl = KvDbWithSubentities<KvDbEntityImpl>;

// After reading: one of an application's class takes the moves that it has missed as a proxy.
void restoreSubentFromProxyData(KvDbEntity* entity);
