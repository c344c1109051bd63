#include "Gi/KvGiContext.h"

#include "Gi/KvGiDrawable.h"
#include "KvDbStub.h"

KvSmartPtr<KvGiDrawable> KvGiContext::openDrawable(KvDbStub*) { return {}; }
KvDbHandle KvGiContext::getIDByStub(KvDbStub* id) const { return id ? id->handle() : KvDbHandle(); }
KvRxObject* KvGiContext::getDatabaseByStub(KvDbStub* id) const { return baseDatabaseBy(id); }
KvDbStub* KvGiContext::getOwnerIDByStub(KvDbStub* id) const { return id ? id->owner() : nullptr; }
