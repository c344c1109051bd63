// KvDbField: a text that is computed, kept by the object that shows it (KvDbObject::setField). The class belongs to the
// entity module; a host derives its own, a registered class as any (DbObject.h), and says how the text comes about. One
// that was made here has no form in files: a save leaves it out and warns. One out of a file is kept unread
// (DbProxyObject.h).
#pragma once

#include "DbObject.h"

class KvDbField : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbField, KvDbFieldImpl);

  // Both are empty for a field out of a file, and cannot be set there: eNotApplicable.
  KvString text() const; // as it was last computed
  void setText(const KvString& text);
  KvString format() const;
  void setFormat(const KvString& format);

  // Called for all fields by KvDbBaseDatabasePE::evaluateFields, with the text so far. Here it stays.
  virtual KvResult evaluate(int context, KvString& text) const;

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
};
using KvDbFieldPtr = KvSmartPtr<KvDbField>;

// All fields of a drawing, under "ACAD_FIELDLIST" among its named objects. The entity module has the class.
class KvDbFieldList : public KvDbObject {
public:
  using KvDbObject::KvDbObject;
  virtual void addField(const KvDbObjectId& id) = 0; // once; removeField takes it off
  virtual KvDbObjectIdArray fieldIds() const = 0;    // but those that are erased, by themselves or with an owner
};

KvDbObjectIdArray kvdbGetFieldIds(const KvDbDatabase* database);
void kvdbAddToFieldList(KvDbDatabase* database, const KvDbObjectId& id); // makes the list; throws without its class
void kvdbRemoveFromFieldList(KvDbDatabase* database, const KvDbObjectId& id);
