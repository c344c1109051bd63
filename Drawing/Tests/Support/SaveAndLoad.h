// Saves and loads an object in a file format: converts it, writes it, reads it into a new object that takes over its
// id, and composes that. Owned objects are converted and composed too, but not written and read.
//
//   const KvDbViewTableRecordPtr loaded = saveAndLoad(view, {Via::kDwg, KvDb::vAC14});
//   EXPECT_TRUE(sameObjects(view, loaded));             // `view` has left the database, in its converted state
//   EXPECT_TRUE(loaded->extensionDictionary().isNull());
#pragma once

#include "Database/DbDatabaseState.h"
#include "DbRoot/KvHandleTree.h"
#include "DbSymbolTable.h"
#include "Objects/Conversion.h"
#include "RoundTrip.h"

inline constexpr KvDb::DwgVersion kFileVersions[] = {KvDb::vAC12, KvDb::vAC13, KvDb::vAC14, KvDb::vAC15, KvDb::vAC18,
                                                     KvDb::vAC21, KvDb::vAC24, KvDb::vAC27, KvDb::vAC32};

// The separate steps, for tests that check or change something in between. `way` must be kDwg or kDxf.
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
    // The DXF format of a table does not contain the ids of its records.
    const bool isTable = saved->isKindOf(KvDbSymbolTable::desc());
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

// Saves and loads several objects of a drawing. Each step is completed for all objects before the next one begins.
inline void saveAndLoad(const ways::Ids& ids, const Way& way) {
  ways::convert(ids, way);
  ways::writeAndRead(ids, way);
  ways::compose(ids, way);
}

// Returns the loaded object, open for write.
template<class T> KvSmartPtr<T> saveAndLoad(const KvSmartPtr<T>& object, const Way& way) {
  const KvDbObjectId id = object->objectId();
  saveAndLoad(ways::Ids{id}, way);
  return id.safeOpenObject(KvDb::kForWrite);
}
