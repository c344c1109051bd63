/*
 * Extends the dictionary with one hard pointer to a default entry and carries it through binary
 * and DXF filing. In all four filing methods the base class handles its own data first and the id
 * follows, so reading and writing must keep the same order. In DXF the id stands under group code
 * 340, after a subclass marker of its own.
 */
#include "DbDictionaryWithDefault.h"

#include "DbDictionaryImpl.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"

class KvDbDictionaryWithDefaultImpl : public KvDbDictionaryImpl {
public:
  KvDbDictionaryWithDefaultImpl() { setHasSaveVersionOverride(true); }
  void forgetIds() override {
    KvDbDictionaryImpl::forgetIds();
    m_defaultId.setNull();
  }
  KvDbHardPointerId m_defaultId;
};

KV_DB_DEFINE_OBJECT(KvDbDictionaryWithDefault, KvDbDictionary);

KvDbObjectId KvDbDictionaryWithDefault::defaultId() const { return implOf<Impl>(this)->m_defaultId; }
void KvDbDictionaryWithDefault::setDefaultId(const KvDbObjectId& id) { implOf<Impl>(this)->m_defaultId = id; }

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
  // Data without this marker leave the default id as it was, and reading still succeeds.
  if (!pFiler->enterSubclass(desc()->name())) return eOk;
  while (!pFiler->atEOF()) {
    if (pFiler->nextItem() == 340)
      setDefaultId(pFiler->rdObjectId());
    else
      pFiler->reportUnknownGroup();
  }
  return eOk;
}
