// The audit of blocks, with their markers, names, flags, draw order and lists of references.
#include "DbBlockBeginImpl.h"
#include "DbBlockReferenceImpl.h"
#include "DbBlockTableImpl.h"
#include "DbBlockTableRecordImpl.h"
#include "DbDictionary.h"
#include "DbDwgClassMap.h"
#include "DbNames.h"
#include "DbObjectName.h"
#include "DbSortentsTableImpl.h"
#include "Objects/ObjectAudit.h"
#include <algorithm>
#include <unordered_set>

namespace {

// The initialisers in KvDbBlockTableRecordImpl::audit rely on this order of members; a changed
// order would report the wrong message.
struct MarkerMessages {
  KvMessage missing, erased, owner;
};

// A null id is valid: a marker is created when it is needed.
template<class Marker> void auditMarker(KvObjectAudit& audit, KvDbObjectId& id, const MarkerMessages& messages) {
  if (id.isNull()) return;
  const KvDbObjectId block = audit.object()->objectId();
  // The new marker is stored through the reference to the member of the block. The marker found
  // before is not changed, since it may belong to another block.
  const auto replace = [&] { id = block.database()->addKvDbObject(Marker::createObject(), block); };
  // This test has to be first, because the next one reads the owner and needs an existing object.
  // An object of another class counts as missing.
  if (kvdbIsMissing(id) || !id.objectClass()->isDerivedFrom(Marker::desc())) {
    audit.repairInvalid(audit.text(messages.missing), msgCreated, replace);
  } else if (id->ownerId() != block) {
    audit.repairInvalid(audit.text(messages.owner, kvDbGetObjectIdName(id->ownerId())), msgCreated, replace);
  } else if (id.isErased()) {
    // Passing false to erase restores the marker. A failure becomes an exception, so it cannot go
    // unnoticed by the repair.
    audit.repairInvalid(audit.text(messages.erased), msgRestored,
                        [&] { kvThrowIfFailed(id.safeOpenObject(KvDb::kForWrite, true)->erase(false)); });
  }
}

void auditDrawOrder(KvObjectAudit& audit) {
  const KvDbDictionaryPtr extension = KvDbDictionary::cast(audit.object()->extensionDictionary().openObject());
  const KvDbObjectId order = extension.isNull() ? KvDbObjectId() : extension->getAt(ACAD_SORTENTS);
  // There is nothing to repair without an extension dictionary or an entry, since the id is then
  // null and counts as erased, nor if the entry is erased or really is a sort table.
  if (order.isErased() || kvdbRefersTo(order, KvDbSortentsTable::desc())) return;
  audit.repairInvalid(audit.text(msgSortTable, kvDbGetObjectIdName(order)), msgRemoved,
                      [&] { KvDbDictionaryPtr(extension->objectId().safeOpenObject(KvDb::kForWrite))->remove(order); });
}

} // namespace

// The markers are passed as references to the members, so that a repair can replace them. The
// flags come after the entries because auditFlags searches the list that auditEntries has gone
// through.
void KvDbBlockTableRecordImpl::audit(KvObjectAudit& audit) {
  KvDbSymbolTableRecordImpl::audit(audit);
  auditMarker<KvDbBlockBegin>(audit, m_BlockBeginId, {msgBlockBeginMissing, msgBlockBeginErased, msgBlockBeginOwner});
  auditMarker<KvDbBlockEnd>(audit, m_BlockEndId, {msgBlockEndMissing, msgBlockEndErased, msgBlockEndOwner});
  auditEntries(audit);
  auditFlags(audit);
  auditDrawOrder(audit);
  auditReferences(audit);
}

// A flag for attribute definitions on a block without any is common and harmless.
void KvDbBlockTableRecordImpl::auditFlags(KvObjectAudit& audit) {
  // The class is taken from the id, so no entity has to be opened for the search.
  const auto isDefinition = [](const KvDbObjectId& id) {
    return !id.isErased() && kvdbIsOfDwgClass(id.objectClass(), kAttributeDefinitionClass);
  };
  // Blocks of layouts are left out. The cheap tests come before the search, which ends at the
  // first attribute definition. The flag is set only if reportInvalid says that the fault is to be
  // repaired.
  if (m_layoutId.isNull() && !hasFlag(kHasAttributeDefinitions) && std::ranges::any_of(entries(), isDefinition) &&
      audit.reportInvalid(audit.text(msgNameIs, KvString(L"<Invalid Attribute Definition Flag>"), getName()),
                          msgSetToYes))
    setFlag(kHasAttributeDefinitions, true);

  const KvString name = getName();
  // A name of a single character is not taken as anonymous, whatever it is.
  const bool isAnonymous = name.getLength() > 1 && kvdbIsAnonymousName(name);
  // Unlike the flag above, this one is corrected in both directions, with the name deciding.
  if (hasFlag(kAnonymous) != isAnonymous &&
      audit.reportInvalid(audit.text(msgNameIs, KvString(L"<Invalid Anonymous Flag>"), name),
                          isAnonymous ? msgSetToYes : msgSetToNo))
    setFlag(kAnonymous, isAnonymous);
}

// Each reference checks that it is in the list. Erased ones stay, since undo can restore them.
void KvDbBlockTableRecordImpl::auditReferences(KvObjectAudit& audit) {
  // This holds the references accepted so far. In a list a, b, a the third entry belongs to the
  // block but is already in the set, so it is reported.
  std::unordered_set<KvDbStub*> met;
  // The checks go from the class to the object. An id of another class is accepted only if its
  // object is a proxy. A block reference must name this block, but one that cannot be opened is
  // given the benefit of the doubt.
  const auto refersHere = [&](const KvDbObjectId& id) {
    if (!kvdbRefersTo(id, KvDbBlockReference::desc())) {
      const KvDbObjectPtr user = id.openObject();
      return !user.isNull() && user->isAProxy(); // its missing class may be derived from block references
    }
    const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(id.openObject());
    return reference.isNull() || implOf<KvDbBlockReferenceImpl>(reference)->getBlockRecordId() == objectId();
  };
  for (KvUInt32 i = 0; i < m_references.size(); ++i) {
    const KvDbObjectId id = m_references.getAt(i);
    // An erased id is passed over before it can enter the set, so it is not taken for a duplicate.
    // An id that does not refer here is not entered either.
    if (id.isErased() || (refersHere(id) && met.insert(id).second)) continue;
    audit.repairEntry(audit.text(msgDoesNotBelongHere, kvDbGetObjectIdName(id)), msgRemoved,
                      [&] { removeReferenceId(static_cast<KvDbBlockTableRecord*>(audit.object()), id); });
  }
}

// The base name of an anonymous block has two characters; its number is not part of it.
void KvDbBlockTableRecordImpl::verifyName(KvObjectAudit& audit) {
  KvDbSymbolTableRecordImpl::verifyName(audit);
  const KvString name = m_baseName;
  // Ordinary names and the names of the spaces are not checked any further.
  if (name.getLength() < 2 || !isStarName(name) || KvDbBlockTableImpl::spaceNamed(name) != KvDbBlockTableImpl::kNoSpace)
    return;
  // The remaining names with one of these letters after the star could be mistaken for a space, so
  // they get the neutral base name *N.
  const bool looksLikeSpace = KvString(L"MmPp").find(name[1]) >= 0;
  // *U is valid, and so is a name with a bar in third place. *U12 is not, because the number does
  // not belong to the base name, and it is cut to its first two characters, *U.
  if (!looksLikeSpace && (name.getLength() == 2 || name[2] == L'|')) return;
  const KvString repaired = looksLikeSpace ? KvString(L"*N") : name.left(2);
  audit.repairInvalid(audit.text(msgNameInvalid), msgCorrected, [&] { setName(repaired); });
}

// The owner creates another marker if it needs one.
void KvDbBlockBeginImpl::audit(KvObjectAudit& audit) {
  KvDbEntityImpl::audit(audit);
  // This only asks whether the owner is a block. Whether that block also names this marker is
  // checked from the side of the block, in auditMarker.
  if (kvdbRefersTo(ownerId(), KvDbBlockTableRecord::desc())) return;
  audit.repairInvalid(audit.text(msgBlockBeginOwner, kvDbGetObjectIdName(ownerId())), msgRemoved,
                      [&] { kvThrowIfFailed(audit.object()->erase()); });
}

void KvDbSortentsTableImpl::audit(KvObjectAudit& audit) {
  KvDbObjectImpl::audit(audit);
  const KvDbObjectId block = findBlockId();
  if (kvdbRefersTo(block, KvDbBlockTableRecord::desc())) return auditSortHandles(audit);
  // The table of an erased block is kept, since the block can be restored. The repair below is for
  // a block that does not exist and for an id that leads to some other object.
  if (!kvdbIsMissing(block) && block.isErased()) return;
  audit.repairInvalid(audit.text(msgBlockMissing, kvDbGetObjectIdName(block)), msgRemoved,
                      [&] { kvThrowIfFailed(audit.object()->erase()); });
}

// Entities that share a sort handle get consecutive ones, in the order in which they are drawn.
void KvDbSortentsTableImpl::auditSortHandles(KvObjectAudit& audit) {
  // The shared pointer keeps this order alive while setSortHandle changes the table below, so the
  // loop goes on reading the old handles and ids.
  const std::shared_ptr<const KvDrawOrder> found = order();
  std::vector<KvUInt64> unique = found->sortHandles;
  std::vector<KvObjectAudit::Fault> faults; // one for all entities with the same sort handle
  for (size_t i = 1; i < unique.size(); ++i) {
    // Each handle is raised to at least one more than the handle before it. The handles 5, 5, 5,
    // 6, 9 become 5, 6, 7, 8, 9: the 6 has to move as well, although only one entity had it, and
    // the 9 can stay.
    unique[i] = std::max(unique[i], unique[i - 1] + 1);
    const auto isShared = [&](size_t with) { return found->sortHandles[with] == found->sortHandles[i]; };
    // A fault is added only at the second entity of a group. With 5, 5, 5 this is at index 1; at
    // index 2 the entity two places before has the same handle, so no further fault is added. The
    // message names the handle that the first entity of the group gets.
    if (isShared(i - 1) && (i == 1 || !isShared(i - 2)))
      faults.push_back({audit.text(msgValue, kvDbGetHandleName(found->sortHandles[i])), audit.text(msgSortHandleOrder),
                        audit.text(msgValue, kvDbGetHandleName(unique[i - 1]))});
  }
  // Ascending handles without duplicates come out of the loop unchanged, so there is nothing to
  // write.
  if (faults.empty()) return;
  // All faults go into one repair, because the new handles depend on each other and raising one
  // group can push the next. Only entities whose handle has changed are written.
  audit.repair(faults, [&] {
    for (size_t i = 0; i < unique.size(); ++i)
      if (unique[i] != found->sortHandles[i]) setSortHandle(unique[i], found->ids[i]);
  });
}
