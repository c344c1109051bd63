// KvDbDictionaryVar: a named setting of the drawing. It is an entry of the dictionary "AcDbVariableDictionary", where
// its key is the name of the setting. The value is stored as text:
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

  KvInt16 getSchema() const; // a number stored with the value; files contain its low byte only
  void setSchema(KvInt16 schema);
  KvString value() const;

  // If a real number is NaN or not below 1e100 in magnitude, these throw KvError_InvalidSysvarValue, or eInvalidInput
  // if the variable is not in a database; the value is unchanged.
  void setValue(const KvString& value);
  void setValue(const KvChar* value) { setValue(KvString(value)); }
  void setValue(int value);
  void setValue(bool value);
  void setValue(double value);
  void setValue(const KvGePoint2d& value);
  void setValue(const KvGePoint3d& value);

  // The first one always returns true. The others return false only if the text is empty, or if a coordinate of a point
  // is missing or not a number; a single value that is not a number is read as 0. If they return false, `value` is
  // unchanged, except that a bool is set to false.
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

// Returns the setting with this name. If it does not exist, it is created if `mode` is kForWrite; otherwise returns
// null.
KvDbDictionaryVarPtr kvDbGetDictionaryVar(const KvDbDatabase* database, const KvString& name, KvDb::OpenMode mode);
