/*
 * Stores a drawing variable as text together with a schema number. Numbers and points are
 * converted to text when they are set, and the valueAs functions parse that text again on each
 * call, so the type is chosen by the reader and is not stored. The filing functions write and read
 * just the schema and the text, after the data of the base class.
 */
#include "DbDictionaryVar.h"

#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbErrorInvalidSysvar.h"
#include "Objects/DbObjectImpl.h"
#include "KvNumText.h"
#include <cmath>
#include <cwchar>

class KvDbDictionaryVarImpl : public KvDbObjectImpl {
public:
  KvInt16 m_schema = 0;
  KvString m_value;
};

KV_DB_DEFINE_OBJECT(KvDbDictionaryVar, KvDbObject);

namespace {

constexpr KvChar kSubclass[] = L"DictionaryVariables";

// Finds the key of the variable by looking up its own id in the dictionary of variables; it is
// needed for the error message in textOf. The result is empty if that dictionary does not exist.
KvString nameOf(const KvDbDictionaryVar* variable) {
  const KvDbDatabase* database = variable->database();
  if (!database) throw KvError(eInvalidInput);
  const KvDbDictionaryPtr root = database->getNamedObjectsDictionaryId().safeOpenObject();
  const KvDbDictionaryPtr variables = root->getAt(L"AcDbVariableDictionary", KvDb::kForRead);
  return variables.isNull() ? KvString() : variables->nameAt(variable->objectId());
}

template<size_t N> KvString textOf(const KvDbDictionaryVar* variable, const double (&values)[N]) {
  constexpr double kLimit = 1e100;
  KvString text;
  for (const double& value : values) {
    // The comparison is negated so that NaN, for which every comparison is false, is refused along
    // with infinities and numbers of 1e100 or more.
    if (!(std::abs(value) < kLimit)) throw KvError_InvalidSysvarValue(nameOf(variable));
    // The address identifies the first element, so the loop variable has to be a reference. The
    // same test is used in readReals.
    if (&value != values) text += L";";
    text += kvDToStr(value, 'f', 6);
  }
  return text;
}

// The numbers are separated by any single character.
template<size_t N> bool readReals(const KvString& text, double (&values)[N]) {
  const KvChar* rest = text.c_str();
  for (double& value : values) {
    // Steps over one separator but never over the end of the text. "3;4" and "3,4" both give 3 and
    // 4; for "3" the second number is missing and the result is false.
    if (&value != values && *rest) ++rest;
    KvChar* end;
    value = kvStrToD(rest, &end);
    if (end == rest) return false;
    rest = end;
  }
  return true;
}

} // namespace

KvInt16 KvDbDictionaryVar::getSchema() const { return reading<Impl>(this)->m_schema; }
void KvDbDictionaryVar::setSchema(KvInt16 schema) { writing<Impl>(this)->m_schema = schema; }

// --- values

KvString KvDbDictionaryVar::value() const { return reading<Impl>(this)->m_value; }
void KvDbDictionaryVar::setValue(const KvString& value) { writing<Impl>(this)->m_value = value; }
void KvDbDictionaryVar::setValue(int value) { setValue(KvString().format(L"%d", value)); }
void KvDbDictionaryVar::setValue(bool value) { setValue(value ? L"1" : L"0"); }
void KvDbDictionaryVar::setValue(double value) { setValue(textOf(this, {value})); }
void KvDbDictionaryVar::setValue(const KvGePoint2d& value) { setValue(textOf(this, {value.x, value.y})); }
void KvDbDictionaryVar::setValue(const KvGePoint3d& value) { setValue(textOf(this, {value.x, value.y, value.z})); }

bool KvDbDictionaryVar::valueAs(KvString& value) const {
  value = this->value();
  return true;
}
// Empty text leaves value unchanged. Other text gives the whole number it begins with: "12.7"
// gives 12, and text without a number gives 0 and still true.
bool KvDbDictionaryVar::valueAs(int& value) const {
  const KvString text = this->value();
  if (text.isEmpty()) return false;
  value = static_cast<int>(std::wcstol(text.c_str(), nullptr, 10));
  return true;
}
// Unlike the int version, this sets value to false even if the text is empty and the result is
// false.
bool KvDbDictionaryVar::valueAs(bool& value) const {
  int number = 0;
  const bool found = valueAs(number);
  value = number != 0;
  return found;
}
bool KvDbDictionaryVar::valueAs(double& value) const {
  const KvString text = this->value();
  if (text.isEmpty()) return false;
  value = kvStrToD(text.c_str());
  return true;
}
bool KvDbDictionaryVar::valueAs(KvGePoint2d& value) const {
  // Parsed into a local array first, so the caller's point stays unchanged unless all coordinates
  // can be read.
  double c[2];
  if (!readReals(this->value(), c)) return false;
  value.set(c[0], c[1]);
  return true;
}
bool KvDbDictionaryVar::valueAs(KvGePoint3d& value) const {
  double c[3];
  if (!readReals(this->value(), c)) return false;
  value.set(c[0], c[1], c[2]);
  return true;
}

// --- filing

void KvDbDictionaryVar::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  // Files have one byte for the schema, other filers 16 bits. dwgInFields must make the same
  // distinction, or the string after it would be read from the wrong position.
  if (filer->isFile())
    filer->wrUInt8(static_cast<KvUInt8>(getSchema()));
  else
    filer->wrInt16(getSchema());
  filer->wrString(value());
}

KvResult KvDbDictionaryVar::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbObject::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  impl->m_schema = filer->isFile() ? filer->rdUInt8() : filer->rdInt16();
  impl->m_value = filer->rdString();
  return eOk;
}

void KvDbDictionaryVar::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  filer->wrSubclassMarker(kSubclass);
  filer->wrInt8(280, static_cast<KvInt8>(getSchema()));
  filer->wrString(1, value());
}

KvResult KvDbDictionaryVar::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  // Without this subclass section the schema and the value keep what they had.
  if (!filer->atSubclassData(kSubclass)) return eOk;
  Impl* impl = implOf<Impl>(this);
  while (!filer->atEOF()) {
    const int code = filer->nextItem();
    if (code == 1) impl->m_value = filer->rdString();
    // The group is signed, so the cast restores values above 127: a schema of 200 is written as
    // -56 and read as 200 again.
    if (code == 280) impl->m_schema = static_cast<KvUInt8>(filer->rdInt8());
  }
  return eOk;
}
