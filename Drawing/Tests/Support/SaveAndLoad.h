// The whole way of an object through a file of some version: converted, written, read by a new object that takes over
// the id, and composed. What it owns is converted and composed with it, but stays in memory.
//
//   const KvDbViewTableRecordPtr loaded = saveAndLoad(view, {Via::kDwg, KvDb::vAC14});
//   EXPECT_TRUE(sameObjects(view, loaded));             // `view` is outside the drawing now, as conversion left it
//   EXPECT_TRUE(loaded->extensionDictionary().isNull());
#pragma once

#include "Database/DbDatabaseState.h"
#include "DbRoot/KvHandleTree.h"
#include "DbSymbolTable.h"
#include "Objects/Conversion.h"
#include "RoundTrip.h"

inline constexpr KvDb::DwgVersion kFileVersions[] = {KvDb::vAC12, KvDb::vAC13, KvDb::vAC14, KvDb::vAC15, KvDb::vAC18,
                                                     KvDb::vAC21, KvDb::vAC24, KvDb::vAC27, KvDb::vAC32};

// The three steps, for tests that look or meddle in between. The way is kDwg or kDxf.
namespace ways {

using Ids = std::vector<KvDbObjectId>;
inline KvDb::SaveType typeOf(const Way& way) { return way.via == Via::kDxf ? KvDb::kDxf : KvDb::kDwg; }

class Loading {
public:
  explicit Loading(KvDbDatabase* database) : m_pState(KvDbDatabaseState::getImpl(database)) {
    m_pState->setDatabaseLoading(true);
  }
  ~Loading() { m_pState->setDatabaseLoading(false); }

private:
  KvDbDatabaseState* m_pState;
};

inline void convert(const Ids& ids, const Way& way) {
  const KvDbConversion pass(ids.front().database(), typeOf(way));
  for (const KvDbObjectId& id : ids) id.safeOpenObject(KvDb::kForWrite)->convertForSave(way.version);
}

inline void writeAndRead(const Ids& ids, const Way& way) {
  const Loading loading(ids.front().database());
  for (const KvDbObjectId& id : ids) {
    const KvDbObjectPtr saved = id.safeOpenObject(KvDb::kForWrite), read = saved->isA()->create();
    const Step takeOver = [&] { KvDbObjectImpl::handOverTo(saved, read, false, false, false); };
    const bool isTable = saved->isKindOf(KvDbSymbolTable::desc()); // whose DXF form does not list its records
    (way.via == Via::kDxf && !isTable ? throughDxf : throughDwg)(saved, read, way.version, takeOver);
  }
}

inline void compose(const Ids& ids, const Way& way, KvDbAuditInfo* audit = nullptr) {
  KvDbDatabase* database = ids.front().database();
  const Loading loading(database);
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database)->handleTree()); !it.done(); it.next())
    it.getCurrentObjectId()->setFlags(0, kComposedMark);
  for (const KvDbObjectId& id : ids)
    id.safeOpenObject(KvDb::kForWrite)->composeForLoad(typeOf(way), way.version, audit);
}

} // namespace ways

// Objects of one drawing together: each step for all of them, in this order, before the next.
inline void saveAndLoad(const ways::Ids& ids, const Way& way) {
  ways::convert(ids, way);
  ways::writeAndRead(ids, way);
  ways::compose(ids, way);
}

// Answers the object that was read, open for write.
template<class T> KvSmartPtr<T> saveAndLoad(const KvSmartPtr<T>& object, const Way& way) {
  const KvDbObjectId id = object->objectId();
  saveAndLoad(ways::Ids{id}, way);
  return id.safeOpenObject(KvDb::kForWrite);
}
