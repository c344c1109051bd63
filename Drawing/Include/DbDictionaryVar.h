// KvDbDictionaryVar: a named setting of the drawing. It is an entry of the dictionary "AcDbVariableDictionary", whose
// key is its name, and keeps its value as text:
//
//   KvGePoint2d origin;
//   variable->setValue(KvGePoint2d(1, 2));      // "1.000000;2.000000"
//   if (variable->valueAs(origin)) use(origin);
#pragma once

#include "DbObject.h"
#include "Ge/KvGePoint2d.h"
#include "Ge/KvGePoint3d.h"

class KvDbDictionaryVar : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbDictionaryVar, KvDbDictionaryVarImpl);

  KvInt16 getSchema() const; // a number that goes with the value; files hold its low byte
  void setSchema(KvInt16 schema);
  KvString value() const;

  // Reals of 1e100 and more are refused with KvError_InvalidSysvarValue (eInvalidInput for a variable outside a
  // drawing), and the value stays.
  void setValue(const KvString& value);
  void setValue(const KvChar* value) { setValue(KvString(value)); }
  void setValue(int value);
  void setValue(bool value);
  void setValue(double value);
  void setValue(const KvGePoint2d& value);
  void setValue(const KvGePoint3d& value);

  // False when the text holds no such value; the argument is then as it was, but a bool is false.
  bool valueAs(KvString& value) const;
  bool valueAs(int& value) const;
  bool valueAs(bool& value) const;
  bool valueAs(double& value) const;
  bool valueAs(KvGePoint2d& value) const;
  bool valueAs(KvGePoint3d& value) const;

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbDictionaryVarPtr = KvSmartPtr<KvDbDictionaryVar>;

// The drawing's variable of that name. One that is missing is null, or is made when it is asked for write.
KvDbDictionaryVarPtr kvDbGetDictionaryVar(const KvDbDatabase* database, const KvString& name, KvDb::OpenMode mode);
