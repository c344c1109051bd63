// Reading what a loader has left in the file, as far as that is the calling thread's work.
#include "Classes/DbDrawingClasses.h"
#include "Classes/RxClassesDictionaryImpl.h"
#include "DbClassList.h"
#include "DbDatabaseImpl.h"

// The list grows by what each object owns. One that cannot be read stays listed.
void KvDbFilerController::readListedObjects() {
  KvDb::ReferenceType type;
  for (KvDbObjectId id; !(id = m_idList.next(&type)).isNull();) {
    if (!id.objectLeftOnDisk()) continue;
    try {
      KvDbObject::cast(id->getObjectPtr());
    } catch (...) {
      m_idList.append(id, type);
      throw;
    }
  }
}

void KvDbFilerController::loadDrawingMT(KvDbObjectIterator*, KvMTLoadReactor*) {
  if (useMTEngine()) readClassMtAwareness();
  readListedObjects();
  if (!isPartiallyOpened()) pmStop();
  KvDbDatabaseImpl::getImpl(database())->auditDefaultObjects(getAuditInfo(), true);
}

namespace {
constexpr KvUInt32 kFirstListedType = KvRxClassesDictionaryImpl::kFirstNumber;

bool isMtAware(const KvRxClass* cls) {
  constexpr KvUInt32 kLoadsOnThreads = 0x80;
  return cls && cls->customFlags() & kLoadsOnThreads;
}
} // namespace

void KvDbFilerController::readClassMtAwareness() {
  const KvDbDrawingClasses& classes = KvDbDrawingClasses::of(database());
  m_classMtAware.assign(classes.classCount(), false);
  for (KvUInt32 i = 0; i < classes.classCount(); ++i)
    if (const KvRxClass* listed = classes.classAt(static_cast<int>(kFirstListedType + i)))
      m_classMtAware[i] = isMtAware(kvdbClassByName(listed->name()));
}

bool KvDbFilerController::isClassMTAware(KvUInt16 type) const {
  if (type < kFirstListedType) return isMtAware(&getObjectClass(type));
  if (type - kFirstListedType < m_classMtAware.size()) return m_classMtAware[type - kFirstListedType];
  KV_FAIL_ONCE();
  return false;
}
