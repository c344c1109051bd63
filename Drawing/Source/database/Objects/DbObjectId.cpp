#include "DbObjectId.h"

const KvDbObjectId KvDbObjectId::kNull;

namespace {

const KvDbHandle kNoHandle;

// The database is a runtime object, which is always its first base.
KvDbDatabase* databaseOf(KvDbStub* stub) { return reinterpret_cast<KvDbDatabase*>(baseDatabaseBy(stub)); }

} // namespace

KvDbDatabase* KvDbObjectId::database() const { return databaseOf(redirected()); }
KvDbDatabase* KvDbObjectId::originalDatabase() const { return databaseOf(m_pStub); }

const KvDbHandle& KvDbObjectId::getHandle() const { return redirected().getNonForwardedHandle(); }
const KvDbHandle& KvDbObjectId::getNonForwardedHandle() const { return m_pStub ? m_pStub->handle() : kNoHandle; }
