// The extension dictionary of an object, in which applications and the library store named data. The object keeps the
// id of an erased dictionary, so that the same one can be used again.
#include "DbDatabase.h"
#include "Objects/DbObjectImpl.h"
#include "DbDictionaryImpl.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbRoot/KvAuditInfo.h"
#include "KvMessages.h"
#include "Objects/ReferenceCheck.h"
#include "Tables/OwnerListing.h"

void KvDbObject::createExtensionDictionary() {
  assertReadEnabled();
  KvDbObjectImpl::createExtensionDictionary(this);
}

KvDbDictionaryPtr KvDbObjectImpl::createExtensionDictionary(KvDbObject* object) {
  KvDbObjectImpl* impl = object->m_pImpl;
  if (!impl->isDBRO()) throw KvError(eNoDatabase);
  const KvDbObjectId id = impl->extras().extDictionary;
  if (kvdbRefersTo(id, KvDbDictionary::desc())) return nullptr; // damaged files can have any object in its place
  const KvDbDatabasePtr kept(impl->database());
  KvDbDictionaryPtr dictionary = KvDbDictionary::cast(id.openObject(KvDb::kForWrite, true));
  if (!dictionary.isNull()) {
    // the object has got another id since then
    if (dictionary->ownerId() != impl->m_id) dictionary->setOwnerId(impl->m_id);
    dictionary->assertWriteEnabled();
    kvThrowIfFailed(dictionary->erase(false));
    KvDbDictionaryImpl::clearItems(dictionary);
  } else {
    if (!impl->isWriteEnabled()) throw KvError(eNotOpenForWrite);
    const KvDbSameGraphics same(impl);
    object->assertWriteEnabled(false, true); // undo erases the dictionary, but the object may keep the id
    // a reactor has changed the object
    if (!impl->isDBRO() || impl->extras().extDictionary != static_cast<KvDbStub*>(id))
      return createExtensionDictionary(object);
    dictionary = KvDbDictionary::createObject();
    impl->setExtra(&Extras::extDictionary, impl->database()->addKvDbObject(dictionary, impl->m_id));
  }
  dictionary->setTreatElementsAsHard(true);
  return dictionary;
}

KvDbObjectId KvDbObject::extensionDictionary() const {
  assertReadEnabled();
  const KvDbObjectId id = m_pImpl->isDBRO() ? m_pImpl->extras().extDictionary : nullptr;
  return id.isErased() ? KvDbObjectId() : id;
}

bool KvDbObject::releaseExtensionDictionary() {
  const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(extensionDictionary().openObject());
  if (dictionary.isNull()) return true;
  if (!dictionary->newIterator()->done() || dictionary->ownerId() != objectId()) return false;
  const KvDbDatabasePtr kept(database());
  return dictionary->upgradeOpen() == eOk && dictionary->erase() == eOk;
}

KvDbDictionaryPtr KvDbObjectImpl::safeXDictionary(KvDbAuditInfo* auditInfo) const {
  const KvDbObjectId id = isDBRO() ? extras().extDictionary : nullptr;
  KvDbDictionaryPtr dictionary = KvDbDictionary::cast(id.openObject(KvDb::kForWrite));
  if (dictionary.isNull() || dictionary->ownerId() == m_id) return dictionary;
  if (kvdbIsListedByOwner(id)) return nullptr; // it belongs to another object
  KvDbHostAppServices* host = database()->appServices();
  if (auditInfo && host) {
    auditInfo->errorsFound(1);
    auditInfo->errorsFixed(1);
    auditInfo->reportError(dictionary, host->formatMessage(msgOwnerIs, kvDbGetObjectIdName(dictionary->ownerId())),
                           host->formatMessage(msgIsInvalid),
                           host->formatMessage(msgSetToText, kvDbGetObjectIdName(m_id)));
  } else if (host) {
    host->warning(eInvalidOwner, id);
  }
  dictionary->setOwnerId(m_id);
  return dictionary;
}
