// KvEntityContainer: the entities of a block, with iteration and filing. KvEntitySeqEndContainer: the attributes or
// vertices of an entity, followed by a sequence end. KvDbComplexEntityImpl: the implementation object of such an
// entity.
#pragma once

#include "DbBlockBegin.h"
#include "DbObjectIterator.h"
#include "Entities/DbEntityImpl.h"
#include "Objects/ObjectContainer.h"

class KvEntityContainer : public KvObjectContainer {
public:
  virtual bool isValidSubentityClass(const KvRxClass* cls) const = 0;

  // --- adding. These functions return the id of the (last) entity, or null while the owner is not in a database. An
  // entity that is in the list keeps its position. They throw the same errors as
  // KvDbBlockTableRecord::appendKvDbEntity, and the list is then unchanged.
  void checkEntity(const KvDbEntity* entity) const;
  KvDbObjectId append(KvDbEntity* entity);
  // Inserts at the beginning if `after` is null, and at the end if it is not in the list. Also throws eNotInDatabase if
  // the owner is in a database but `after` is not, and eAlreadyInDb in the opposite case.
  KvDbObjectId insertAt(const KvDbEntity* after, KvDbEntity* entity);
  KvDbObjectId insertAt(const KvDbEntity* after, const KvArray<KvDbEntityPtr>& entities);
  // Replaces the entries by clones of the entities of `source` that are not erased. Writes no undo.
  void copyFrom(const KvEntityContainer* source);
  // The same with undo: erases the present entities and appends the clones.
  void replaceByCopiesOf(const KvEntityContainer* source);
  void eraseEntities(); // with undo, even on locked layers
  // Takes over the ids of the entities of `source` that are not erased. Their owner does not change.
  void setIdsFrom(const KvEntityContainer* source);

  // --- iteration
  KvDbObjectIteratorPtr newIterator(bool atBeginning = true, bool skipErased = true) const;
  // Ignores erased entities, except while the list of an old file is incomplete.
  KvDbObjectId firstSubEntId() const;
  // Whether the entity is not erased, belongs to this owner and has a valid class. Lists from damaged files can contain
  // anything.
  bool isValidEntry(KvDbStub* entry) const;
  // Returns the next such entity, the first one if `id` is null, and null at the end or if `id` is not in the list.
  // Throws eNotImplemented if the entities have no ids yet.
  virtual KvDbObjectId entNext(const KvDbObjectId& id) const;
  // Visits all entities of valid classes, including erased ones, open for write even on locked layers.
  virtual void forEachEntity(const std::function<void(KvDbEntity*)>& change);

  // --- filing. Files up to AC1015 store only the first and the last entity of a list, and with each entity its
  // neighbours. Such a list is complete after verifyContent has followed these links; all functions that need the
  // entries call it. If the links are broken, the application gets a warning. If there is an audit, it gets a report
  // instead, and the entities after the break are recovered.
  void dwgInFields(KvDbDwgFiler* filer);
  void dwgOutFields(KvDbDwgFiler* filer) const;
  // Writes whole entities; does nothing unless `filer` writes a file.
  virtual void dxfOutFields(KvDbDxfFiler* filer) const;
  bool isFullyLoaded() const { return m_firstAc15Id.isNull(); }
  const KvDbObjectId& firstAc15SubEntId() const { return m_firstAc15Id; }
  void verifyContent(KvDbAuditInfo* audit = nullptr) const;
  // Called when the whole file has been read. Reports to the audit or, if that is null, warns the application.
  void dropNonEntities(KvDbAuditInfo* audit);

  void forgetOwned() override;

  // Entries must differ, belong to the owner and have valid classes.
  virtual void auditEntries(KvObjectAudit& audit);
  // Call this before an entry is removed from the list of an owner that is in a database.
  virtual void recordListForUndo();
  void replayListUndo(KvDbDwgFiler* filer);

protected:
  virtual void loadAc15Content(KvDbDwgFiler* filer); // completes the list immediately
  KvDbEntityPtr openIfOwned(const KvDbObjectId& id) const;
  // Until its ids are translated, a copy lists the parts of its original, and must not change them.
  bool isPartOfOriginal(const KvDbObjectId& part) const;

private:
  bool mayStay(KvObjectAudit& audit, const KvDbObjectId& id) const;
  size_t indexAfter(const KvDbEntity* after) const;
  Entries unerasedIds() const;
  // Visits the entities of valid classes that are not erased. The list of a damaged file can even contain the owner,
  // which would lead to endless recursion.
  void forEachUnerased(const std::function<void(KvDbEntity*)>& visit) const;
  KvArray<KvDbEntityPtr> cloneUnerased() const;
  Entries linkedIds() const;
  void removeDuplicates(const KvDbDwgFiler* filer);
  // Entries are nearly always in the order of their handles. Then none is null or there twice.
  bool isInHandleOrder() const;
  void saveAc15List(KvDbDwgFiler* filer) const;
  void closeInput(KvDbAuditInfo* audit);
  void clearAc15List();

  KvDbObjectId m_firstAc15Id, m_lastAc15Id;
};

class KvEntitySeqEndContainer : public KvEntityContainer {
public:
  const KvDbObjectId& getSeqEndId() const { return m_seqEndId; }
  KvDbObjectId& seqEndId() { return m_seqEndId; }
  KvDbSequenceEndPtr openSequenceEnd(KvDb::OpenMode mode) const; // null if there is none
  virtual bool seqendShouldPresent() const { return true; }
  virtual void addSeqEndIfNotPresent(); // with the properties of the owner, which must be open for write
  virtual void sequenceEndRead() {}     // called when a bag filer has read it, after the entities

  // --- as in the base class, with the sequence end as the last entity
  KvDbObjectId entNext(const KvDbObjectId& id) const override;
  void forEachEntity(const std::function<void(KvDbEntity*)>& change) override;
  void dwgInFields(KvDbDwgFiler* filer);
  void dwgOutFields(KvDbDwgFiler* filer) const;
  void dxfOut(KvDbDxfFiler* filer) const;
  // Reads the entities with this DXF name that follow the owner in a file, and the sequence end. Any other entity ends
  // the list and is not consumed. Throws eBadDxfSequence if the next group does not begin an entity.
  void dxfIn(KvDbDxfFiler* filer, const KvChar* dxfName);
  void forgetOwned() override;
  void auditEntries(KvObjectAudit& audit) override; // also the sequence end

protected:
  void forSequenceEnd(const std::function<void(KvDbEntity*)>& change) const; // does nothing if there is none

private:
  KvDbHardOwnershipId m_seqEndId;
};

// Returns false if the open undo step has no record yet. An owned entity that closes was changed before the step, or
// its change was refused: a record of its owner would be a step without a change.
bool kvdbHasStepChanged(const KvDbObject* object);

// Base for implementation objects of entities that own other entities. The derived class defines isValidSubentityClass,
// and the entity's class files the list among its fields.
template<class EntityImpl> class KvDbWithSubentities : public EntityImpl, public KvEntitySeqEndContainer {
public:
  const KvDbObjectImpl* dbObjectImpl() const override { return this; }
  KvEntityContainer* entContainer() override { return this; }
  void forEachSubent(const std::function<void(KvDbEntity*)>& change) override { forEachEntity(change); }
  void audit(KvObjectAudit& audit) override {
    EntityImpl::audit(audit);
    auditEntries(audit);
  }
  // A change of an owned entity is also recorded as a change of the owner.
  void recvPropagateModify(KvDbObject* owner, const KvDbObject* subObject) override {
    if (this->isModified() || !isValidSubentityClass(subObject->isA())) return;
    if (kvdbHasStepChanged(owner))
      owner->beginUndoRecord(KvDbObject::desc(), KvDbObjectImpl::kUndoSubObjModified);
    else
      KvDbObjectImpl::announceChange(owner);
    KvDbObjectImpl::fire_subObjModified(owner, subObject);
  }
};
using KvDbComplexEntityImpl = KvDbWithSubentities<KvDbEntityImpl>;

// Called after reading: applies to an entity of a custom class the transformations that were recorded while it was a
// proxy.
void restoreSubentFromProxyData(KvDbEntity* entity);
