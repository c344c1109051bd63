// KvDbField: a computed text. It belongs to the object that displays it (KvDbObject::setField). The entity module
// implements the class; an application derives its own class, registers it like any other (DbObject.h) and computes the
// text in evaluate(). A field created in memory cannot be saved in files: it is left out with a warning. A field read
// from a file is kept as it is and written back unchanged (DbProxyObject.h).
#pragma once

#include "DbObject.h"

class KvDbField : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbField, KvDbFieldImpl);

  // For a field read from a file both texts are empty, and the setters throw eNotApplicable.
  KvString text() const; // the last computed text
  void setText(const KvString& text);
  KvString format() const;
  void setFormat(const KvString& format);

  // Computes the text. KvDbBaseDatabasePE::evaluateFields calls this for all fields; `text` is the current text on
  // entry. The default implementation leaves it unchanged.
  virtual KvResult evaluate(int context, KvString& text) const;

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
};
using KvDbFieldPtr = KvSmartPtr<KvDbField>;

// The list of all fields in a drawing, stored as "ACAD_FIELDLIST" in the named-object dictionary. The entity module
// implements the class.
class KvDbFieldList : public KvDbObject {
public:
  using KvDbObject::KvDbObject;
  virtual void addField(const KvDbObjectId& id) = 0; // no effect if it is listed already; removeField removes it
  virtual KvDbObjectIdArray fieldIds() const = 0;    // without erased fields and fields of erased owners
};

KvDbObjectIdArray kvdbGetFieldIds(const KvDbDatabase* database);
// Creates the list if the drawing has none. Throws eNoDatabase if `database` is null. Also throws if the entity
// module is not loaded.
void kvdbAddToFieldList(KvDbDatabase* database, const KvDbObjectId& id);
void kvdbRemoveFromFieldList(KvDbDatabase* database, const KvDbObjectId& id);
