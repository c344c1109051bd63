/*
 * Reads, replaces and removes xrecords in the extension dictionary of an object. Reading goes from
 * finding the xrecord to its readable items, and damage only shortens the result. Writing instead
 * throws when an item cannot be stored. The functions with a filer wrap one xrecord, so that a
 * class can write and read its values as DXF groups.
 */
#include "ObjectXrecords.h"

#include "DbDictionaryImpl.h"
#include "DbXrecDxfFiler.h"
#include "ResBuf.h"

KvDbXrecordPtr kvdbFindXrecord(const KvDbObject* owner, const KvChar* key) {
  const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(owner->extensionDictionary().openObject());
  return dictionary.isNull() ? nullptr : KvDbXrecord::cast(dictionary->getAt(key, KvDb::kForRead));
}

KvResBufPtr kvdbReadableItems(const KvDbXrecord* xrecord) {
  KvResult damage = eOk;
  return xrecord ? xrecord->rbChain(nullptr, &damage) : nullptr;
}

KvResBufPtr kvdbXrecordItems(const KvDbObject* owner, const KvString& key) {
  return kvdbReadableItems(kvdbFindXrecord(owner, key.c_str()));
}

void kvdbCheckXrecordItems(const KvResBuf* items) {
  // The xrecord for the trial is in no dictionary and is dropped at once, so the drawing stays as
  // it is.
  kvThrowIfFailed(KvDbXrecord::createObject()->setFromRbChain(items));
}

void kvdbSetXrecordItems(KvDbObject* owner, const KvString& key, std::initializer_list<KvResBufPtr> items) {
  // The empty head spares the loop a special case for the first chain, and only what follows it is
  // stored.
  const KvResBufPtr head = KvResBuf::newRb();
  KvResBufPtr last = head;
  for (const KvResBufPtr& item : items) last = last->setNext(item)->last();
  kvThrowIfFailed(KvDbXrecord::open(owner, key, KvDb::kForWrite)->setFromRbChain(head->next()));
}

void kvdbRemoveRecord(KvDbObject* owner, const KvString& key) {
  const KvDbDictionaryPtr records = KvDbDictionary::cast(owner->extensionDictionary().openObject(KvDb::kForWrite));
  if (records.isNull() || !records->has(key)) return;
  KvDbDictionaryImpl::eraseEntry(records, key);
  owner->releaseExtensionDictionary();
}

void kvdbWriteRecord(KvDbObject* owner, const KvString& key, const std::function<void(KvDbDxfFiler*)>& write) {
  const KvDbXrecordPtr record = owner->createXrecord(key, KvDb::kDrcIgnore);
  // createXrecord() can return a record that already has items, so these are cleared before the
  // filer writes.
  kvThrowIfFailed(record->setFromRbChain(nullptr));
  KvDbXrecDxfFiler filer(record, owner->database());
  write(&filer);
  kvThrowIfFailed(filer.push());
}

void kvdbTakeRecord(KvDbObject* owner, const KvString& key, const std::function<bool(KvDbDxfFiler*)>& read) {
  const KvDbXrecordPtr record = kvdbFindXrecord(owner, key.c_str());
  if (record.isNull()) return;
  // Stays false if `read` throws, so an exception and a refusal both keep the record.
  bool isRead = false;
  try {
    KvDbXrecDxfFiler filer(record, owner->database());
    isRead = read(&filer);
  } catch (const KvError&) { // a damaged xrecord must not prevent loading the drawing
  }
  if (isRead)
    kvdbRemoveRecord(owner, key);
  else
    KV_FAIL();
}
