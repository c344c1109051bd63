#include "ObjectXrecords.h"

#include "DbDictionary.h"
#include "DbXrecord.h"
#include "ResBuf.h"

KvResBufPtr kvdbXrecordItems(const KvDbObject* owner, const KvString& key) {
  const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(owner->extensionDictionary().openObject());
  const KvDbXrecordPtr xrecord =
      dictionary.isNull() ? nullptr : KvDbXrecord::cast(dictionary->getAt(key, KvDb::kForRead));
  KvResult damage = eOk;
  return xrecord.isNull() ? nullptr : xrecord->rbChain(nullptr, &damage);
}

void kvdbSetXrecordItems(KvDbObject* owner, const KvString& key, std::initializer_list<KvResBufPtr> items) {
  const KvResBufPtr head = KvResBuf::newRb();
  KvResBufPtr last = head;
  for (const KvResBufPtr& item : items) last = last->setNext(item)->last();
  const KvResult stored = KvDbXrecord::open(owner, key, KvDb::kForWrite)->setFromRbChain(head->next());
  if (stored != eOk) throw KvError(stored);
}
