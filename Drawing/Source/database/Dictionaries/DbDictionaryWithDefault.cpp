#include "DbDictionaryWithDefault.h"

#include "ClassTable.h"
#include "DbDictionaryImpl.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"

KV_DEFINE_CLASS(KvDbDictionaryWithDefault, KvDbDictionary, KvDbNewObject<KvDbDictionaryWithDefault>);

namespace {

class KvDbDictionaryWithDefaultImpl : public KvDbDictionaryImpl {
public:
  KvDbDictionaryWithDefaultImpl() { setHasSaveVersionOverride(true); }
  KvDbHardPointerId m_defaultId;
};

KvDbHardPointerId& defaultOf(const KvDbDictionary* dictionary) {
  return static_cast<KvDbDictionaryWithDefaultImpl*>(KvDbDictionaryImpl::getImpl(dictionary))->m_defaultId;
}

} // namespace

KvDbDictionaryWithDefault::KvDbDictionaryWithDefault() : KvDbDictionary(new KvDbDictionaryWithDefaultImpl) {}

KvDbObjectId KvDbDictionaryWithDefault::defaultId() const { return defaultOf(this); }
void KvDbDictionaryWithDefault::setDefaultId(const KvDbObjectId& id) { defaultOf(this) = id; }

void KvDbDictionaryWithDefault::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbDictionary::dwgOutFields(filer);
  filer->wrHardPointerId(defaultId());
}

KvResult KvDbDictionaryWithDefault::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbDictionary::dwgInFields(filer); failed != eOk) return failed;
  setDefaultId(filer->rdHardPointerId());
  return eOk;
}

void KvDbDictionaryWithDefault::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbDictionary::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
  filer->wrObjectId(340, defaultId());
}

KvResult KvDbDictionaryWithDefault::dxfInFields(KvDbDxfFiler* pFiler) {
  if (const KvResult failed = KvDbDictionary::dxfInFields(pFiler); failed != eOk) return failed;
  if (!pFiler->enterSubclass(desc()->name())) return eOk;
  while (!pFiler->atEOF()) {
    if (pFiler->nextItem() == 340)
      setDefaultId(pFiler->rdObjectId());
    else
      pFiler->reportUnknownGroup();
  }
  return eOk;
}
