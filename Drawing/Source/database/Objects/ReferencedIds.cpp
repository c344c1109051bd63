/*
 * Finds references by letting an object write its fields to a filer that keeps nothing but the ids
 * its filter wants. Ids arrive through wrId or addReference, which forwards to it, so both pass
 * the same filter. kvdbOwnedIds is this collection with a filter for ownership.
 */
#include "ReferencedIds.h"

#include "DbObject.h"
#include "Filers/IdFiler.h"

KvDbObjectIdArray kvdbReferencedIds(const KvDbObject* object, const KvDbIsWanted& isWanted) {
  struct Collector : KvStaticRxObject<KvIdFiler> {
    KvDbDatabase* database() const override { return drawing; }
    void addReference(KvDbObjectId id, KvDb::ReferenceType kind) override { wrId(kind, id); }
    void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
      // Nothing is merged: an id that is written twice is listed twice.
      if ((*isWanted)(kind, id)) ids.append(id);
    }
    KvDbDatabase* drawing = nullptr;
    const KvDbIsWanted* isWanted = nullptr;
    KvDbObjectIdArray ids;
  } filer;
  filer.drawing = object->database();
  filer.isWanted = &isWanted;
  object->dwgOutFields(&filer);
  return filer.ids;
}

KvDbObjectIdArray kvdbOwnedIds(const KvDbObject* object) {
  return kvdbReferencedIds(object, [drawing = object->database()](KvDb::ReferenceType kind, const KvDbObjectId& id) {
    const bool isOwned = kind == KvDb::kSoftOwnershipRef || kind == KvDb::kHardOwnershipRef;
    return isOwned && !id.isErased() && id.originalDatabase() == drawing;
  });
}
