/*
 * Stores, reads back and removes whole Xrecords in an object's extension dictionary, each under
 * its own key. Reading removes a record once its reader accepts it.
 */
#include "ConversionRecords.h"

#include "DbDictionary.h"

void kvdbRemoveRecord(KvDbObject* owner, const KvString& key) {
  const KvDbDictionaryPtr records = KvDbDictionary::cast(owner->extensionDictionary().openObject(KvDb::kForWrite));
  if (records.isNull() || !records->has(key)) return;
  // The entry leaves the dictionary first, and the id that remove returns is then used to erase
  // the record itself.
  if (const KvDbObjectPtr record = records->remove(key).openObject(KvDb::kForWrite); !record.isNull()) record->erase();
  owner->releaseExtensionDictionary();
}

void kvdbWriteRecord(KvDbObject* owner, const KvString& key, const std::function<void(KvDbDxfFiler*)>& write) {
  const KvDbXrecordPtr record = owner->createXrecord(key, KvDb::kDrcIgnore);
  // Empties the record before writing, so that values from an earlier write do not stay in front
  // of the new ones.
  record->setFromRbChain(nullptr);
  KvDbXrecDxfFiler filer(record, owner->database());
  write(&filer);
  if (const KvResult failed = filer.push(); failed != eOk) throw KvError(failed);
}

void kvdbTakeRecord(KvDbObject* owner, const KvString& key, const std::function<bool(KvDbDxfFiler*)>& read) {
  const KvDbDictionaryPtr records = KvDbDictionary::cast(owner->extensionDictionary().openObject());
  const KvDbXrecordPtr record = records.isNull() ? nullptr : KvDbXrecord::cast(records->getAt(key, KvDb::kForRead));
  if (record.isNull()) return;
  bool isRead = false;
  try {
    KvDbXrecDxfFiler filer(record, owner->database());
    isRead = read(&filer);
  } catch (const KvError&) { // one damaged record must not cost the drawing
  }
  if (isRead)
    kvdbRemoveRecord(owner, key);
  else
    KV_FAIL();
}
