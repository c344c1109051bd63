// The styles of tables, multileaders, detail views and section views. The library has no such entities, so it only
// needs the names of the styles.
#include "NamedStyles.h"

#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbDwgFiler.h"
#include "DbMLeaderStyle.h"
#include "DbNames.h"
#include "DbTableStyle.h"
#include "Dictionaries/DbDictionaryImpl.h"
#include "Dictionaries/DbDrawingDictionaries.h"
#include "Objects/DbObjectImpl.h"
#include "Unread.h"

static KvString keyOfStyle(const KvDbObject* style) {
  const KvDbDictionaryPtr owner = KvDbDictionary::cast(style->ownerId().openObject());
  return owner.isNull() ? KvString() : owner->nameAt(style->objectId());
}

// Files contain more data for these styles, which is kept but not interpreted. Styles that were created here do not
// have it, and cannot be saved.
class KvDbNamedStyleImpl : public KvDbUnreadImpl<KvDbObjectImpl> {
public:
  // The default style is removed without a warning, because it is created again when it is needed.
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override {
    KvDbObjectImpl::decomposeForSave(object, type, version);
    if (isUnchangedDefault() && keyOfStyle(object) == standardStr) (void)object->erase(); // an overrule may refuse this
  }
  bool isUnchangedDefault() const override { return !m_stuff; }
};

// --- tables

class KvDbTableStyleImpl : public KvDbNamedStyleImpl {
public:
  bool isUnchangedDefault() const override {
    return KvDbNamedStyleImpl::isUnchangedDefault() && m_description.isEmpty();
  }

  KvString m_description;
};

KV_DB_DEFINE_UNREAD_OBJECT(KvDbTableStyle, KvDbObject);

KvString KvDbTableStyle::name() const { return keyOfStyle(this); }
KvString KvDbTableStyle::description() const { return reading<Impl>(this)->m_description; }

void KvDbTableStyle::setDescription(const KvString& description) {
  if (reading<Impl>(this)->m_stuff) throw KvError(eNotApplicable); // files would not contain the change
  writing<Impl>(this)->m_description = description;
}

void KvDbTableStyle::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  if (!filer->isFile()) filer->wrString(implOf<Impl>(this)->m_description);
}

KvResult KvDbTableStyle::dwgInFields(KvDbDwgFiler* filer) {
  const KvResult result = KvDbObject::dwgInFields(filer);
  if (result == eOk && !filer->isFile()) implOf<Impl>(this)->m_description = filer->rdString();
  return result;
}

// --- multileaders

class KvDbPlainMLeaderStyle : public KvDbMLeaderStyle {
public:
  KV_DB_DECLARE_OBJECT(KvDbPlainMLeaderStyle, KvDbNamedStyleImpl);

  bool isAnnotative() const override { return false; }
  double scale() const override { return 1; }
};

KV_DB_DEFINE_UNREAD_OBJECT(KvDbPlainMLeaderStyle, KvDbMLeaderStyle);

// --- detail views and section views

class KvDbDetailViewStyle : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbDetailViewStyle, KvDbNamedStyleImpl);
};
KV_DB_DEFINE_UNREAD_OBJECT(KvDbDetailViewStyle, KvDbObject);

class KvDbSectionViewStyle : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbSectionViewStyle, KvDbNamedStyleImpl);
};
KV_DB_DEFINE_UNREAD_OBJECT(KvDbSectionViewStyle, KvDbObject);

// --- default styles

template<class Style> static KvDbObjectId standardStyleIn(const KvDbObjectId& dictionary) {
  const KvDbObjectId found = KvDbDictionaryImpl::listedAt(KvDbDictionaryPtr(dictionary.safeOpenObject()), standardStr);
  if (!found.isErased()) return found;
  // if an erased style is listed, an aborted transaction must restore its entry
  const KvDbDerivedWrite derived(found.isNull() ? dictionary.database() : nullptr);
  return KvDbDictionaryPtr(dictionary.safeOpenObject(KvDb::kForWrite))->setAt(standardStr, Style::createObject());
}

void kvdbEnsureDefaultTableStyle(KvDbDatabase* database) {
  const KvDbObjectId standard = standardStyleIn<KvDbTableStyle>(database->getTableStyleDictionaryId(true));
  KvDbDrawingDictionaries::of(database).useStandardIfErased(KvDbDrawingDictionaries::kCurrentTableStyle, standard);
}

void kvdbEnsureDefaultMLeaderStyle(KvDbDatabase* database) {
  const KvDbObjectId standard = standardStyleIn<KvDbPlainMLeaderStyle>(database->getMLeaderStyleDictionaryId(true));
  KvDbDrawingDictionaries::of(database).useStandardIfErased(KvDbDrawingDictionaries::kCurrentMLeaderStyle, standard);
}
