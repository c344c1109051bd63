// The fields of an object are stored in a dictionary within its extension dictionary. While the object is not in a
// database, it stores them itself.
#include "DbField.h"

#include "DbClassList.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "Objects/DbObjectImpl.h"
#include "Objects/ReferenceCheck.h"
#include "Undo/AllOrNothing.h"

namespace {

constexpr KvChar kFieldsKey[] = L"ACAD_FIELD", kFieldListKey[] = L"ACAD_FIELDLIST";
using WaitingField = KvDbObjectImpl::FieldContainer;

// The result is null if there is no database, no named-object dictionary or no list in it. Nothing
// is created here.
KvDbObjectId fieldListId(const KvDbDatabase* database) {
  const KvDbDictionaryPtr root = database ? database->getNamedObjectsDictionaryId().openObject() : KvDbObjectPtr();
  return root.isNull() ? KvDbObjectId() : root->getAt(kFieldListKey);
}

// Opens the named-object dictionary for writing only if the list is missing.
KvDbObjectId ensureFieldList(KvDbDatabase* database) {
  if (const KvDbObjectId found = fieldListId(database); !found.isNull()) return found;
  const KvDbObjectPtr list = kvdbCreateByClassName(L"AcDbFieldList");
  const KvDbDictionaryPtr root = database->getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite);
  return root->setAt(kFieldListKey, list);
}

// Puts the field into the object's field dictionary, creating the dictionaries on the way if
// necessary, and keeps the field list of the database in step. The object must already be in a
// database.
KvDbObjectId storeField(KvDbObject* object, const KvString& name, KvDbObject* field) {
  KvDbDatabase* const database = object->database();
  ensureFieldList(database);
  object->createExtensionDictionary();
  const KvDbDictionaryPtr extension = object->extensionDictionary().safeOpenObject(KvDb::kForWrite);
  KvDbDictionaryPtr fields = extension->getAt(kFieldsKey, KvDb::kForWrite);
  if (fields.isNull()) {
    fields = KvDbDictionary::createObject();
    fields->setTreatElementsAsHard(true);
    extension->setAt(kFieldsKey, fields);
  }
  // The old id must be read before setAt() replaces the entry. If the same field is set again
  // under its name, both ids are equal and it must stay in the list.
  const KvDbObjectId replaced = fields->getAt(name), id = fields->setAt(name, field);
  if (!replaced.isNull() && replaced != id) kvdbRemoveFromFieldList(database, replaced);
  kvdbAddToFieldList(database, id);
  return id;
}

} // namespace

// --- the field list of the database

KvDbObjectIdArray kvdbGetFieldIds(const KvDbDatabase* database) {
  // The smart pointer keeps the list open while the plain pointer from the cast is in use.
  const KvDbObjectPtr open = fieldListId(database).openObject();
  const auto* list = dynamic_cast<const KvDbFieldList*>(open.get());
  return list ? list->fieldIds() : KvDbObjectIdArray();
}

// Creates the list if the database has none, whereas kvdbRemoveFromFieldList() then does nothing.
void kvdbAddToFieldList(KvDbDatabase* database, const KvDbObjectId& id) {
  if (!database) throw KvError(eNoDatabase);
  const KvDbObjectPtr open = ensureFieldList(database).safeOpenObject(KvDb::kForWrite);
  if (auto* list = dynamic_cast<KvDbFieldList*>(open.get())) list->addField(id);
}

void kvdbRemoveFromFieldList(KvDbDatabase* database, const KvDbObjectId& id) {
  const KvDbObjectPtr open = fieldListId(database).openObject(KvDb::kForWrite);
  if (dynamic_cast<KvDbFieldList*>(open.get())) kvThrowIfFailed(open->removeField(id));
}

// --- objects that are not in a database

KvDbObjectPtr WaitingField::open(KvDb::OpenMode mode) const { return id.isNull() ? field : id.openObject(mode); }

// Names are compared without regard to case. If none matches, the result has neither an id nor a
// field, so callers can use its members without a test.
WaitingField KvDbObjectImpl::waitingField(const KvString& name) const {
  for (const WaitingField& each : extras().waitingFields)
    if (each.name.iCompare(name) == 0) return each;
  return {};
}

// Moves the waiting fields into dictionaries once the object is in a database. They are taken out
// of the object first, and one that cannot be opened is dropped.
void KvDbObjectImpl::makeDBROFieldDictionary(KvDbObject* object) {
  for (const WaitingField& each : object->m_pImpl->takeExtra(&Extras::waitingFields))
    if (const KvDbObjectPtr field = each.open(KvDb::kForWrite); !field.isNull()) storeField(object, each.name, field);
}

// --- functions of KvDbObject

KvDbObjectId KvDbObject::getFieldDictionary() const {
  const KvDbDictionaryPtr extension = KvDbDictionary::cast(extensionDictionary().openObject());
  return extension.isNull() ? KvDbObjectId() : extension->getAt(kFieldsKey);
}

KvDbObjectPtr KvDbObject::getFieldDictionary(KvDb::OpenMode mode) const {
  const KvDbObjectId id = getFieldDictionary();
  return id.isNull() ? KvDbObjectPtr() : id.safeOpenObject(mode);
}

bool KvDbObject::hasFields() const {
  return !getFieldDictionary().isNull() || !m_pImpl->extras().waitingFields.isEmpty();
}

// A null id does not prove that there is no field: one that waits in an object outside a database
// may have no id yet.
KvDbObjectId KvDbObject::getField(const KvString& name) const {
  const KvDbDictionaryPtr fields = getFieldDictionary(KvDb::kForRead);
  return fields.isNull() ? m_pImpl->waitingField(name).id : fields->getAt(name);
}

KvDbObjectPtr KvDbObject::getField(const KvString& name, KvDb::OpenMode mode) const {
  const KvDbObjectId id = getField(name);
  // A waiting field without an id can be reached only through its stored pointer, so this must
  // come before the test for a null id.
  if (!isDBRO()) return m_pImpl->waitingField(name).open(mode);
  return id.isNull() ? KvDbObjectPtr() : id.safeOpenObject(mode);
}

// Replaces a field that already has this name. In a database the field goes into the field
// dictionary; otherwise it waits in the object until makeDBROFieldDictionary() stores it.
KvDbObjectId KvDbObject::setField(const KvString& name, KvDbField* pField) {
  assertWriteEnabled(false, false);
  KvDbObject* const field = pField;
  if (!field || field == this || name.isEmpty()) throw KvError(eInvalidInput);
  KvDbObjectId id = field->objectId();
  if (isDBRO()) {
    kvdbUnlessRefused(database(), [&] {
      assertWriteEnabled();
      id = storeField(this, name, field);
    });
    return id;
  }
  // Without this, the list would have two entries of that name, and waitingField() would find the
  // older one.
  KvDbObject::removeField(name);
  // The pointer is kept only for a field without an id; any other field is opened by its id when
  // needed.
  m_pImpl->ownExtras().waitingFields.append({name, id, id.isNull() ? field : nullptr});
  return id;
}

// An id that is not among the fields of this object is no error and changes nothing.
KvResult KvDbObject::removeField(const KvDbObjectId& id) {
  if (id.isNull()) return eInvalidInput;
  assertWriteEnabled(false, false);
  const KvDbDictionaryPtr fields = getFieldDictionary(KvDb::kForWrite);
  if (fields.isNull() || !fields->has(id)) return eOk;
  kvdbUnlessRefused(database(), [&] {
    assertWriteEnabled();
    fields->remove(id);
    // The last field takes the dictionary with it: after one of two fields is removed the
    // dictionary stays, and after the second its entry is removed and it is erased. hasFields()
    // depends on this, because it tests only whether the dictionary exists.
    if (fields->numEntries() == 0) {
      KvDbDictionaryPtr(extensionDictionary().safeOpenObject(KvDb::kForWrite))->remove(kFieldsKey);
      (void)kvdbEraseOwned(extensionDictionary(), fields->objectId()); // an overrule may refuse this
    }
    kvdbRemoveFromFieldList(database(), id);
  });
  return eOk;
}

// Returns the id that the field had. For a waiting field without an id this is null even though
// the field has been removed.
KvDbObjectId KvDbObject::removeField(const KvString& name) {
  assertWriteEnabled(false, false);
  const KvDbObjectId id = getField(name);
  if (isDBRO()) {
    if (!id.isNull()) kvThrowIfFailed(removeField(id));
    return id;
  }
  // Takes the whole list out of the object and puts back the fields with other names, in their old
  // order.
  for (const WaitingField& each : m_pImpl->takeExtra(&KvDbObjectImpl::Extras::waitingFields))
    if (each.name.iCompare(name) != 0) m_pImpl->ownExtras().waitingFields.append(each);
  return id;
}
