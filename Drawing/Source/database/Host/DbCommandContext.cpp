/*
 * Ties a command context to its drawing and finds it again from the drawing alone.
 * registerCommandContext puts the context into the system registry under a key made from the
 * drawing's address, and notes the key in the drawing's KvDbCommandBinding, whose destructor
 * removes the entry.
 */
#include "DbCommandContext.h"

#include "Module/ClassTable.h"
#include "DbCommandBinding.h"
#include "DbDatabase.h"
#include "KvRxDictionary.h"
#include "KvRxInit.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbUserIO, KvEdBaseUserIO);
KV_DEFINE_ABSTRACT_CLASS(KvDbCommandContext, KvEdCommandContext);

KvDbDatabase* KvDbCommandContext::database() {
  KvDbDatabase* const drawing = KvDbDatabase::cast(baseDatabase()).get();
  // A command cannot go on without a drawing, so this throws, whereas appServices returns null in
  // the same case.
  if (!drawing) throw KvError(eNoDatabase);
  return drawing;
}

KvDbHostAppServices* KvDbCommandContext::appServices() const {
  const KvDbDatabasePtr drawing = KvDbDatabase::cast(const_cast<KvDbCommandContext*>(this)->baseDatabase());
  return drawing.isNull() ? nullptr : drawing->appServices();
}

KvDbUserIO* KvDbCommandContext::dbUserIO() {
  KV_ASSERT(userIO() && userIO()->isKindOf(KvDbUserIO::desc()));
  return KvDbUserIO::cast(userIO()).get();
}

static KvString commandContextKey(const KvDbDatabase* database) {
  return KvString().format(L"KVDB_CMDCTX:%llX", reinterpret_cast<unsigned long long>(database));
}

KvResult KvDbCommandContext::registerCommandContext(KvDbDatabase* database, KvDbCommandContext* context) {
  if (!database) return eNoDatabase;
  const KvString& key = KvDbCommandBinding::of(database).key = commandContextKey(database);
  // A null context ends the registration, after which registredCommandContext finds nothing for
  // this drawing.
  context ? kvrxSysRegistry()->putAt(key, context) : kvrxSysRegistry()->remove(key);
  return eOk;
}

KvDbCommandContext* KvDbCommandContext::registredCommandContext(KvDbDatabase* database) {
  return database ? cast(kvrxSysRegistry()->getAt(commandContextKey(database))).get() : nullptr;
}

KvDbCommandBinding::~KvDbCommandBinding() {
  if (!key.isEmpty()) kvrxSysRegistry()->remove(key);
}
