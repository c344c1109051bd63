/*
 * Answers what a filer knows about its database, version and audit by asking its controller. The
 * default controller() is null, which yields no database, no audit and the current version, so
 * overriding controller() changes all three answers. The calls for status and for setting a
 * controller throw unless overridden.
 */
#include "DbFiler.h"

#include "Module/ClassTable.h"
#include "DbFilerController.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbFiler, KvRxObject);

KvError_DwgObjectImproperlyRead::KvError_DwgObjectImproperlyRead() : KvError(eDwgObjectImproperlyRead) {}
KvError_DwgObjectImproperlyRead::~KvError_DwgObjectImproperlyRead() = default;

KvResult KvDbFiler::filerStatus() const {
  KV_FAIL();
  throw KvError(eNotImplemented);
}
void KvDbFiler::resetFilerStatus() {
  KV_FAIL();
  throw KvError(eNotImplemented);
}
void KvDbFiler::setController(KvDbFilerController*) {
  KV_FAIL();
  throw KvError(eNotImplemented);
}

KvDbFilerController* KvDbFiler::controller() const { return nullptr; }

KvDbDatabase* KvDbFiler::database() const {
  const KvDbFilerController* own = controller();
  return own ? own->database() : nullptr;
}

// `maintRelease` may be null. It is filled on both paths.
KvDb::DwgVersion KvDbFiler::dwgVersion(KvDb::MaintReleaseVer* maintRelease) const {
  if (const KvDbFilerController* own = controller()) return own->getDwgVer(maintRelease);
  if (maintRelease) *maintRelease = KvDb::kMReleaseCurrent;
  return KvDb::kDHL_CURRENT;
}

KvDbAuditInfo* KvDbFiler::getAuditInfo() const {
  const KvDbFilerController* own = controller();
  return own ? own->getAuditInfo() : nullptr;
}
