// The named-object dictionary of a drawing and the standard dictionaries in it.
#include "DbDrawingDictionaries.h"
#include "DbDatabase.h"
#include "DbDictionaryImpl.h"
#include "DbDictionaryWithDefault.h"
#include "DbEntitiesModule.h"
#include "DbMaterial.h"
#include "DbMlineStyle.h"
#include "DbNames.h"
#include "DbPlaceHolder.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbUtils.h"
#include "DbVisualStyle.h"

namespace {

enum Options : int {
  kUndoable = 1,          // undo removes the dictionary; creating the others is not recorded as a change by the user
  kNullIfUnavailable = 2, // returns a null id instead of throwing if the named-object dictionary is erased
};

KvDbObjectId createDictionary(KvDbDictionary* parent, const KvString& key) {
  return parent->setAt(key, KvDbDictionary::createObject());
}

// The dictionary is added before fill runs, because fill receives only the database and has to
// find the new dictionary through it.
template<void fill(KvDbDatabase*)> KvDbObjectId createFilled(KvDbDictionary* parent, const KvString& key) {
  const KvDbObjectId id = createDictionary(parent, key);
  fill(parent->database());
  return id;
}

KvDbObjectId createPlotStyleNames(KvDbDictionary* parent, const KvString& key) {
  const KvDbDictionaryWithDefaultPtr names = KvDbDictionaryWithDefault::createObject();
  // The dictionary must be in the database before the placeholder is added, since setAt throws
  // eNotInDatabase when neither the dictionary nor the new object has a database.
  const KvDbObjectId id = parent->setAt(key, names);
  // The inner setAt returns the id of the new placeholder, which becomes the default entry.
  names->setDefaultId(names->setAt(plotStyleNormalNameStr, KvDbPlaceHolder::createObject()));
  return id;
}

KvDbObjectId createMlineStyles(KvDbDictionary* parent, const KvString& key) {
  if (!parent->database()->usingCoreOnly()) kvdbEntitiesModule();
  // The style is made before the dictionary is added, so an exception here leaves no empty
  // dictionary in the drawing.
  const KvDbMlineStylePtr standard = KvDbUtils::createDefaultMlineStyle(parent->database()->getLinetypeByLayerId());
  const KvDbDictionaryPtr styles = KvDbDictionary::createObject();
  const KvDbObjectId id = parent->setAt(key, styles);
  styles->setAt(standardStr, standard);
  return id;
}

constexpr struct StandardDictionary {
  const KvConstString* key;
  KvDbObjectId (*create)(KvDbDictionary* parent, const KvString& key);
  int options;
} kDictionaries[] = {
#define KV_STANDARD_DICTIONARY(Name, key, create, options) {&key, create, options},
#include "StandardDictionaries.def"
};

} // namespace

// Defines one getter for each line of the .def file. The slot in m_standardDictionaryIds receives
// the search as a callback. When the getter may create, kept holds a reference to the database for
// the whole call; a mere lookup takes none.
#define KV_STANDARD_DICTIONARY(Name, ...)                                                                              \
  KvDbObjectId KvDbDatabase::get##Name##DictionaryId(bool createIfNotFound) const {                                    \
    const KvDbDatabasePtr kept(createIfNotFound ? const_cast<KvDbDatabase*>(this) : nullptr);                          \
    constexpr auto kWhich = KvDbDrawingDictionaries::k##Name##Dictionary;                                              \
    return KvDbDrawingDictionaries::of(this).m_standardDictionaryIds[kWhich].get(                                      \
        [&] { return KvDbDrawingDictionaries::of(this).findStandardDictionary(kWhich, createIfNotFound); });           \
  }
#include "StandardDictionaries.def"
KvDbObjectId KvDbDatabase::getPointCloudDictionaryId() const { return getPointCloudDictionaryId(true); }

KvDbObjectId KvDbDatabase::getNamedObjectsDictionaryId() const {
  return KvDbDrawingDictionaries::of(this).m_namedObjectsDictionaryId;
}

// Must run before a standard dictionary is asked for, because findStandardDictionary opens the id
// that is stored here.
void KvDbDrawingDictionaries::createNamedObjectsDictionary() {
  m_namedObjectsDictionaryId = drawing()->addKvDbObject(KvDbDictionary::createObject());
}

// Looks the key up in the named-object dictionary and, if allowed, creates the missing dictionary
// with the function from its table row. Without createIfNotFound the result may be null or the id
// of an erased dictionary, so callers have to check it.
KvDbObjectId KvDbDrawingDictionaries::findStandardDictionary(StandardDictionaries which, bool createIfNotFound) {
  const auto& [key, create, options] = kDictionaries[which];
  if (options & kNullIfUnavailable && m_namedObjectsDictionaryId.isErased()) return KvDbObjectId();
  const KvDbDictionaryPtr parent = KvDbObjectPtr(m_namedObjectsDictionaryId.safeOpenObject());
  // Unlike getAt, listedAt also reports an entry whose object is erased, and the choice of
  // recording below depends on that difference.
  const KvDbObjectId id = KvDbDictionaryImpl::listedAt(parent, *key);
  if (!id.isErased() || !createIfNotFound) return id;
  // An erased dictionary that is still listed may be restored by an abort, which must then find the entry.
  const KvDbDerivedWrite derived(options & kUndoable || !id.isNull() ? nullptr : drawing());
  // The parent was opened for read and is upgraded only now, so a lookup that finds its entry
  // needs no write access.
  if (const KvResult refused = parent->upgradeOpen(); refused != eOk)
    throw KvError_WithId(refused, m_namedObjectsDictionaryId, parent->isA()->name());
  return create(parent, *key);
}

static constexpr KvChar kDataLinksKey[] = L"ACAD_DATALINK";

// The id is looked up anew on each call and is null if the entry is missing or erased, as getAt
// passes over erased entries.
KvDbObjectId KvDbDatabase::dataLinkDictionaryId() const {
  return KvDbDictionaryPtr(getNamedObjectsDictionaryId().safeOpenObject())->getAt(kDataLinksKey);
}

// Only kForWrite creates a missing dictionary; with another mode the caller gets a null pointer
// and must test for it.
KvDbDictionaryPtr KvDbDatabase::dataLinkDictionary(KvDb::OpenMode mode) {
  KvDbObjectId id = dataLinkDictionaryId();
  if (id.isNull() && mode == KvDb::kForWrite) {
    const KvDbDictionaryPtr links = KvDbDictionary::createObject();
    links->setTreatElementsAsHard(true);
    // The named-object dictionary is held by a temporary only, so this reference to it ends with
    // the statement, before the new dictionary is opened below.
    id = KvDbDictionaryPtr(getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite))->setAt(kDataLinksKey, links);
  }
  return id.isNull() ? KvDbDictionaryPtr() : KvDbDictionaryPtr(id.safeOpenObject(mode));
}
