#include "DbRoot/KvErrorWithId.h"

#include "KvDbStub.h"

KV_NO_CONS_DEFINE_MEMBERS(KvErrorContextWithId, KvErrorContext);

KvErrorContextWithId* KvErrorContextWithId::create(KvResult code, KvDbStub* id, const KvString& className) {
  KV_ASSERT(code != eOk); // callers return the code as a result, and 0 would mean success
  KvSmartPtr<KvErrorContextWithId> context = KvRxObjectImpl<KvErrorContextWithId>::createObject();
  if (code != eOk) context->m_code = code;
  context->m_pId = id;
  if (id) context->m_handle = id->handle();
  context->m_className = className;
  return context.detach();
}

KvString KvErrorContextWithId::description() const {
  return KvError(m_code).description() + L": <" + (m_className.isEmpty() ? KvString(L"object") : m_className) + L"> (" +
         m_handle.ascii() + L")";
}

KvError_WithId::KvError_WithId(KvResult code, KvDbStub* id, const KvString& className)
    : KvError(KvErrorContextWithId::create(code, id, className)) {}
KvError_WithId::~KvError_WithId() = default;
KvDbStub* KvError_WithId::id() const { return static_cast<KvErrorContextWithId*>(context())->id(); }
