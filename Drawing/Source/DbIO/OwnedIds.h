// KvOwnedIds: collects the ids of the objects that other objects own. Sets no marks on them.
#pragma once

#include "DbDxfFiler.h"
#include "DbXrecord.h"
#include "Dictionaries/ObjectXrecords.h"
#include "Filers/IdFiler.h"
#include "ResBuf.h"
#include <deque>

class KvOwnedIds : public KvStaticRxObject<KvIdFiler> {
public:
  explicit KvOwnedIds(KvDbDatabase* database) : m_pDatabase(database) {}
  void addFrom(const KvDbObject* owner) {
    owner->dwgOutFields(this);
    const KvDbXrecordPtr record = KvDbXrecord::cast(owner);
    if (!record.isNull() && !record->isXlateReferences()) addFromBytes(record);
  }
  void add(const KvDbObjectId& id) { m_ids.push_back(id); }
  KvDbObjectId next() { // removes the first id; null if there is none left
    if (m_ids.empty()) return KvDbObjectId();
    const KvDbObjectId id = m_ids.front();
    m_ids.pop_front();
    return id;
  }

  KvDbDatabase* database() const override { return m_pDatabase; }
  void addReference(KvDbObjectId id, KvDb::ReferenceType kind) override { wrId(kind, id); }

private:
  void addFromBytes(const KvDbXrecord* record) { // which shows such filers no ids
    for (KvResBufPtr item = kvdbReadableItems(record); !item.isNull(); item = item->next()) {
      const KvDxfCode::Type type = KvDxfCode::_getType(item->restype());
      if (type == KvDxfCode::SoftOwnershipId || type == KvDxfCode::HardOwnershipId)
        wrId(KvDb::kHardOwnershipRef, item->getObjectId(m_pDatabase));
    }
  }
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
    const bool isOwned = kind == KvDb::kSoftOwnershipRef || kind == KvDb::kHardOwnershipRef;
    if (isOwned && id.originalDatabase() == m_pDatabase && id.database() == m_pDatabase) m_ids.push_back(id);
  }

  KvDbDatabase* m_pDatabase;
  std::deque<KvDbObjectId> m_ids;
};
