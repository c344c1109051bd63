// Copying one object into another.
#include "DbCopyFiler.h"
#include "DbObjectImpl.h"
#include "ResBuf.h"

void KvDbObject::copyFrom(const KvRxObject* source) {
  if (source && source->isA() != isA()) throw KvError(eWrongType);
  KvDbObject::copyMeFrom(source);
}

void KvDbObject::copyMeFrom(const KvRxObject* other) {
  if (!other) throw KvError(eNullObject);
  if (!other->isKindOf(isA())) throw KvError(eWrongType);
  const KvDbObject* source = static_cast<const KvDbObject*>(other);
  KvDbDatabase* const theirs = source->database();
  if (theirs && m_pImpl->database() && theirs != m_pImpl->database()) throw KvError(eDifferentDatabase);
  assertWriteEnabled();
  if (theirs) m_pImpl->setDatabase(theirs);

  KvStaticRxObject<KvDbDwgCopyFilerForClone> filer;
  filer.setDatabase(m_pImpl->database());
  const bool isSameClass = source->isA() == isA();
  isSameClass ? source->dwgOut(&filer) : source->dwgOutFields(&filer);
  filer.rewind();
  {
    const struct OwnTies { // who watches this object, and what others keep with it, is no part of a copy
      KvDbObjectImpl* impl;
      KvDbObjectIdArray reactors = impl->extras().persistentReactors.ids();
      KvDbStub* dictionary = impl->extras().extDictionary;
      ~OwnTies() {
        impl->setExtra(&KvDbObjectImpl::Extras::persistentReactors, reactors);
        impl->setExtra(&KvDbObjectImpl::Extras::extDictionary, dictionary);
      }
    } kept{m_pImpl};
    if (const KvResult failed = isSameClass ? dwgIn(&filer) : dwgInFields(&filer); failed != eOk) throw KvError(failed);
  }
  if (!isSameClass) setXData(source->xData());
  KvDbObjectImpl::fire_copied(source, this);
}
