#include "Fields.h"

#include "DbDatabase.h"
#include "DbDwgFiler.h"
#include "DbField.h"
#include "Objects/IndexedIds.h"
#include "Unread.h"
#include <algorithm>
#include <unordered_set>

// --- field

class KvDbFieldImpl : public KvDbUnreadImpl<KvDbObjectImpl> {
public:
  // A copy is added to its drawing without calling setField.
  void idsTranslated() override {
    KvDbObjectImpl::idsTranslated();
    kvdbAddToFieldList(database(), objectId());
  }

  KvString m_text, m_format;
};

KV_DB_DEFINE_UNREAD_OBJECT(KvDbField, KvDbObject);

static KvDbFieldImpl* writingOwnField(KvDbField* field) {
  if (reading<KvDbFieldImpl>(field)->m_stuff) throw KvError(eNotApplicable); // files would not contain the change
  return writing<KvDbFieldImpl>(field);
}

KvString KvDbField::text() const { return reading<Impl>(this)->m_text; }
void KvDbField::setText(const KvString& text) { writingOwnField(this)->m_text = text; }
KvString KvDbField::format() const { return reading<Impl>(this)->m_format; }
void KvDbField::setFormat(const KvString& format) { writingOwnField(this)->m_format = format; }
KvResult KvDbField::evaluate(int, KvString&) const { return eOk; }

void KvDbField::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  if (filer->isFile()) return;
  filer->wrString(text());
  filer->wrString(format());
}

KvResult KvDbField::dwgInFields(KvDbDwgFiler* filer) {
  const KvResult result = KvDbObject::dwgInFields(filer);
  if (result != eOk || filer->isFile()) return result;
  for (KvString* value : {&implOf<Impl>(this)->m_text, &implOf<Impl>(this)->m_format}) *value = filer->rdString();
  return eOk;
}

// --- field list

class KvDbFieldListImpl : public KvDbUnreadImpl<KvDbObjectImpl> {
public:
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* audit) override {
    KvDbObjectImpl::composeForLoad(object, type, version, audit);
    if (!m_stuff) return;
    for (const auto& reference : m_stuff->ids)
      if (!reference.id.isNull() && !m_ids.contains(reference.id)) m_ids.append(reference.id);
  }
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override {
    KvDbObjectImpl::decomposeForSave(object, type, version);
    KvDbObjectIdArray saved; // the others are left out of the file, with a warning
    for (const KvDbObjectId& id : m_ids.ids())
      if (const KvDbObjectPtr field = id.openObject();
          !field.isNull() && KvDbSystemInternals::getImpl(field)->fitsFile(type, version))
        saved.append(id);
    if (saved.isEmpty() && !m_stuff) return void(object->erase());
    if (fitsFile(type, version) && hasStored(saved)) return;
    type == KvDb::kDwg ? storeForDwg(saved, version) : storeForDxf(saved, version);
  }

  KvIndexedIds m_ids;

private:
  bool hasStored(const KvDbObjectIdArray& ids) const {
    std::unordered_set<KvDbStub*> stored;
    for (const KvDbTypedId& reference : m_stuff->ids) stored.insert(reference.id);
    return std::ranges::all_of(ids, [&](const KvDbObjectId& id) { return stored.contains(id); });
  }

  KvProxyStuff& newStuff(KvDb::SaveType format, KvDb::DwgVersion version) {
    KvProxyStuff& stuff = m_stuff.emplace();
    stuff.format = format;
    stuff.dwgVersion = static_cast<KvInt16>(version);
    return stuff;
  }

  void storeForDwg(const KvDbObjectIdArray& ids, KvDb::DwgVersion version) {
    KvProxyStuff& stuff = newStuff(KvDb::kDwg, version);
    KvDwgProxyFiler filer(database(), &stuff);
    filer.openW(&stuff.data, version > KvDb::vAC18 ? &stuff.strings : nullptr);
    filer.wrInt32(static_cast<KvInt32>(ids.size()));
    filer.wrBool(false);
    for (const KvDbObjectId& id : ids) filer.wrSoftPointerId(id);
    stuff.ids = filer.getIds();
    filer.close();
  }

  void storeForDxf(const KvDbObjectIdArray& ids, KvDb::DwgVersion version) {
    KvProxyStuff& stuff = newStuff(KvDb::kDxf, version);
    kvdbAppendUnreadGroup({100, L"AcDbIdSet", {}}, stuff);
    kvdbAppendUnreadGroup({90, KvString().format(L"%u", ids.size()), {}}, stuff);
    for (const KvDbObjectId& id : ids) kvdbAppendUnreadGroup({330, {}, id}, stuff);
    kvdbAppendUnreadGroup({100, L"AcDbFieldList", {}}, stuff);
  }
};

class KvDbPlainFieldList : public KvDbFieldList {
public:
  KV_DB_DECLARE_OBJECT(KvDbPlainFieldList, KvDbFieldListImpl);

  void addField(const KvDbObjectId& id) override { setListed(id, true); }
  using KvDbFieldList::removeField;
  KvResult removeField(const KvDbObjectId& id) override {
    setListed(id, false);
    return id.isNull() ? eInvalidInput : eOk;
  }
  KvDbObjectIdArray fieldIds() const override {
    KvDbObjectIdArray living;
    for (const KvDbObjectId& id : reading<Impl>(this)->m_ids.ids())
      if (!id.isEffectivelyErased()) living.append(id);
    return living;
  }

  void applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) override {
    if (cls != desc()) return KvDbFieldList::applyPartialUndo(filer, cls);
    const bool wasAdded = filer->rdInt16() != 0;
    setListed(filer->rdSoftPointerId(), !wasAdded);
  }

  void dwgOutFields(KvDbDwgFiler* filer) const override {
    KvDbFieldList::dwgOutFields(filer);
    if (filer->isFile()) return;
    const KvDbObjectIdArray& ids = implOf<Impl>(this)->m_ids.ids();
    filer->wrInt32(static_cast<KvInt32>(ids.size()));
    for (const KvDbObjectId& id : ids) filer->wrSoftPointerId(id);
  }
  KvResult dwgInFields(KvDbDwgFiler* filer) override {
    const KvResult result = KvDbFieldList::dwgInFields(filer);
    if (result != eOk || filer->isFile()) return result;
    KvDbObjectIdArray ids;
    for (KvInt32 count = filer->rdInt32(); count > 0; --count) ids.append(filer->rdSoftPointerId());
    implOf<Impl>(this)->m_ids = std::move(ids);
    return eOk;
  }

private:
  void setListed(const KvDbObjectId& id, bool isListed) { // undo stores only this id, not the list
    KvIndexedIds& ids = implOf<Impl>(this)->m_ids;
    if (id.isNull() || ids.contains(id) == isListed) return;
    if (const KvPartialRecord undo = beginUndoRecord(desc(), isListed)) undo->wrSoftPointerId(id);
    isListed ? ids.append(id) : ids.remove(id);
  }
};

KV_DB_DEFINE_UNREAD_OBJECT(KvDbPlainFieldList, KvDbFieldList);

KvResult kvdbEvaluateFields(KvDbDatabase* database, int context) {
  KvResult firstFailure = eOk;
  for (const KvDbObjectId& id : kvdbGetFieldIds(database)) {
    const KvDbFieldPtr field = KvDbField::cast(id.openObject());
    if (field.isNull()) continue;
    KvString text = field->text();
    KvResult result = field->evaluate(context, text);
    if (result == eOk && text != field->text() && (result = field->upgradeOpen()) == eOk) field->setText(text);
    if (firstFailure == eOk) firstFailure = result;
  }
  return firstFailure;
}
