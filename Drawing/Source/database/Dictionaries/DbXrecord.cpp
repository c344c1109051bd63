/*
 * Stores the values of an xrecord as one byte array and converts it to and from chains of result
 * buffers. Writing goes through toItems(), which encodes a chain before the stored bytes are
 * touched; reading decodes one item after another, either as a whole chain or through an iterator.
 * The functions at the end find or create xrecords by name in the extension dictionary of an
 * object, if necessary through nested dictionaries.
 */
#include "DbXrecord.h"

#include "Module/ClassTable.h"
#include "DbDictionary.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbXrecordImpl.h"
#include "DbDatabase.h"

KV_DB_DEFINE_OBJECT(KvDbXrecord, KvDbObject);

// --- writing values

bool KvDbXrecordImpl::isValidCode(int code) {
  // Code 0 is refused because it begins a new object in DXF, and 5000 is refused because it is
  // above the limit. Codes in between still need a known value type.
  constexpr int kLastCode = 4999;
  return code >= 1 && code <= kLastCode && KvDxfCode::_getType(code) != KvDxfCode::Unknown;
}

// Encodes what it can: an item with a bad code or value is left out and the rest still follow. The
// result is eOk or the error of the last item that failed, so a failure can come with usable
// items.
KvResult KvDbXrecordImpl::toItems(const KvResBuf* chain, KvBinaryData& items) const {
  KvResult result = eOk;
  // The text form must be that of the xrecord, because the bytes are stored or appended without
  // another conversion.
  const KvXDataIteratorPtr it = kvdbNewXDataIterator(&items, 0, 0, formOf(m_isAnsi), false);
  for (const KvResBuf* item = chain; item; item = item->next()) {
    const int code = item->restype();
    if (code == KvResBuf::kRtNone) continue;
    if (!isValidCode(code)) {
      result = eBadTypedData;
      continue;
    }
    try {
      it->writeItem(item, nullptr);
    } catch (const KvError& error) {
      // Lack of memory is not the fault of a single item, so it ends the whole conversion.
      if (error.code() == eOutOfMemory) throw;
      result = error.code();
    }
  }
  return result;
}

KvResult KvDbXrecord::setFromRbChain(const KvResBuf* chain, KvDbDatabase*) {
  assertWriteEnabled(false, false);
  KvBinaryData items;
  const KvResult result = implOf<Impl>(this)->toItems(chain, items);
  // The old values are replaced even if some items were left out. The caller learns of that only
  // from the result.
  writing<Impl>(this)->m_items = items;
  return result;
}

KvResult KvDbXrecord::appendRbChain(const KvResBuf* chain, KvDbDatabase*) {
  assertWriteEnabled(false, false);
  KvBinaryData added;
  const KvResult result = implOf<Impl>(this)->toItems(chain, added);
  // If every item was refused, the xrecord is not opened for writing and stays unchanged.
  if (result == eOk || !added.isEmpty()) writing<Impl>(this)->m_items.append(added);
  return result;
}

// --- reading values

KV_DEFINE_ABSTRACT_CLASS(KvDbXrecordIterator, KvRxObject);

KvDbXrecordIterator::KvDbXrecordIterator(const KvDbXrecord* xrecord)
    : m_pXrecord(const_cast<KvDbXrecord*>(xrecord)), m_pItems(implOf<KvDbXrecordImpl>(xrecord)->newIterator()) {}
KvDbXrecordIterator::~KvDbXrecordIterator() = default;

void KvDbXrecordIterator::start() { m_pItems->start(); }
bool KvDbXrecordIterator::done() const { return m_pItems->done(); }
int KvDbXrecordIterator::curRestype() const { return m_pItems->curRestype(); }

// Returns whether there is a current item after the step, so it is already false when it moves
// past the last one.
bool KvDbXrecordIterator::next() {
  if (done()) return false;
  m_pItems->next();
  return !done();
}

KvResBufPtr KvDbXrecordIterator::getCurResbuf(KvDbDatabase*) const {
  if (done() || KvDxfCode::_getType(curRestype()) == KvDxfCode::Unknown) return nullptr;
  // Reading an item moves the iterator, so the position is put back. The same item can then be
  // read repeatedly, and only next() advances.
  const KvUInt32 position = m_pItems->position();
  const KvResBufPtr item = m_pItems->readItem(nullptr);
  m_pItems->setPosition(position);
  return item;
}

KvDbXrecordIteratorPtr KvDbXrecord::newIterator(KvDbDatabase*) const {
  assertReadEnabled();
  return KvRxObjectImpl<KvDbXrecordIterator>::createObject(this);
}

// With a status, damaged data give the items before the damage and an error code. Without one, the
// error is thrown and no items are returned.
KvResBufPtr KvDbXrecord::rbChain(KvDbDatabase*, KvResult* status) const {
  assertReadEnabled();
  KvResBufPtr first, last;
  try {
    for (const KvXDataIteratorPtr it = implOf<Impl>(this)->newIterator(); !it->done();) {
      // The check comes before readItem(), so an item of unknown type is never decoded.
      if (KvDxfCode::_getType(it->curRestype()) == KvDxfCode::Unknown) throw KvError(eBadTypedData);
      const KvResBufPtr item = it->readItem(nullptr);
      if (last.isNull())
        first = item;
      else
        last->setNext(item);
      last = item;
    }
  } catch (const KvError& error) {
    if (!status || error.code() == eOutOfMemory) throw;
    *status = error.code();
  }
  return first;
}

// --- copying

bool KvDbXrecord::isXlateReferences() const { return reading<Impl>(this)->m_translatesReferences; }
void KvDbXrecord::setXlateReferences(bool translate) { writing<Impl>(this)->m_translatesReferences = translate; }
KvDb::DuplicateRecordCloning KvDbXrecord::mergeStyle() const { return reading<Impl>(this)->m_mergeStyle; }
void KvDbXrecord::setMergeStyle(KvDb::DuplicateRecordCloning style) {
  // Only the lowest four bits are kept, so a value of 18 read from a file becomes 2.
  writing<Impl>(this)->m_mergeStyle = static_cast<KvDb::DuplicateRecordCloning>(style & 0xF);
}

// --- xrecords by name

namespace {

// Returns the entry if it has class X. If `create` is true, a missing one is created, and an object of another class is
// replaced.
template<class X>
KvSmartPtr<X> entryOf(const KvDbDictionaryPtr& dictionary, const KvString& key, KvDb::OpenMode mode, bool create) {
  KvSmartPtr<X> entry = X::cast(dictionary->getAt(key, mode));
  if (!entry.isNull() || !create) return entry;
  // Callers may have opened the dictionary only for reading. It is upgraded here, when an entry
  // really has to be added.
  if (const KvResult refused = dictionary->upgradeOpen(); refused != eOk)
    throw KvError_WithId(refused, dictionary->objectId(), dictionary->isA()->name());
  entry = X::createObject();
  if constexpr (std::is_same_v<X, KvDbDictionary>) entry->setTreatElementsAsHard(true); // copies need the entries
  dictionary->setAt(key, entry);
  return entry;
}

// An entry of another class counts as missing, in agreement with entryOf(), which replaces it.
bool holdsXrecord(const KvDbDictionaryPtr& dictionary, const KvString& key) {
  return !KvDbXrecord::cast(dictionary->getAt(key, KvDb::kForRead)).isNull();
}

} // namespace

// All keys but the last name nested dictionaries, and the last names the xrecord: with A, B and C,
// the xrecord C is in dictionary B, which is in A. Missing ones are created only if the mode
// includes writing; otherwise the result is null.
KvDbXrecordPtr KvDbXrecord::open(KvDbObject* owner, const KvArray<KvString>& keys, KvDb::OpenMode mode,
                                 KvDb::DuplicateRecordCloning style) {
  const bool create = mode & KvDb::kForWrite;
  const KvDbDatabasePtr kept(create ? owner->database() : nullptr);
  const KvDbDictionaryPtr created = create ? KvDbObjectImpl::createExtensionDictionary(owner) : nullptr;
  const KvDbObjectId extension = owner->extensionDictionary();
  KvDbDictionaryPtr dictionary = KvDbDictionary::cast(create ? extension.safeOpenObject() : extension.openObject());
  // Without keys there is no xrecord to return, but in write mode the extension dictionary has
  // been created by now.
  if (keys.isEmpty()) return nullptr;
  for (KvUInt32 i = 0; i + 1 < keys.length() && !dictionary.isNull(); ++i)
    dictionary = entryOf<KvDbDictionary>(dictionary, keys[i], KvDb::kForRead, create);
  if (dictionary.isNull()) return nullptr;
  // This must be asked before entryOf(), which may create the xrecord. One that was already there
  // keeps its merge style.
  const bool isOld = holdsXrecord(dictionary, keys.last());
  const KvDbXrecordPtr xrecord = entryOf<KvDbXrecord>(dictionary, keys.last(), KvDb::kForWrite, create);
  if (!isOld && !xrecord.isNull()) xrecord->setMergeStyle(style);
  return xrecord;
}

KvDbXrecordPtr KvDbXrecord::open(KvDbObject* owner, const KvString& key, KvDb::OpenMode mode,
                                 KvDb::DuplicateRecordCloning style) {
  KvArray<KvString> keys;
  keys.append(key);
  return open(owner, keys, mode, style);
}

KvDbXrecordPtr KvDbObject::createXrecord(const KvString& name, KvDb::DuplicateRecordCloning style) {
  const KvDbDatabasePtr kept(database());
  const KvDbDictionaryPtr created = KvDbObjectImpl::createExtensionDictionary(this);
  // The dictionary is opened for writing at once, because the entry may have to be created or
  // replaced.
  const KvDbDictionaryPtr dictionary = extensionDictionary().safeOpenObject(KvDb::kForWrite);
  const bool isOld = holdsXrecord(dictionary, name);
  const KvDbXrecordPtr xrecord = entryOf<KvDbXrecord>(dictionary, name, KvDb::kForWrite, true);
  if (isOld) xrecord->setMergeStyle(style);
  return xrecord;
}
