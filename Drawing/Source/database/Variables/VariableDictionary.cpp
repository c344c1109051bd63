// The variables that the header of a file does not support, stored as texts.
#include "DbDictionary.h"
#include "DbDictionaryVar.h"
#include "DbXrecord.h"
#include "Dictionaries/ObjectXrecords.h"
#include "KvNumText.h"
#include "ResBuf.h"
#include "StoredVariables.h"
#include "DbAnnotationScale.h"
#include "Scales/DbDrawingScales.h"
#include <charconv>
#include <cwchar>
#include <optional>

namespace {

constexpr KvChar kVariableDictionary[] = L"AcDbVariableDictionary", kCurrentScale[] = L"CANNOSCALE",
                 kDefaultScale[] = L"1:1";

// --- texts. A true colour is "RGB:red,green,blue", optionally followed by ";" and its name in a colour book.

struct ValueToText {
  template<class Number> KvString operator()(Number number) const { // reading it gives exactly the same number
    // The shortest text that restores a number has at most 24 characters for a double and 20 for a
    // 64-bit integer. to_chars writes no terminator, so the end pointer gives the length.
    char text[32];
    return KvString::fromUtf8({text, std::to_chars(text, std::end(text), number).ptr});
  }
  KvString operator()(const KvString& text) const { return text; }
  KvString operator()(const KvGePoint2d& p) const { return (*this)(p.x) + L";" + (*this)(p.y); }
  KvString operator()(const KvGePoint3d& p) const { return (*this)(KvGePoint2d(p.x, p.y)) + L";" + (*this)(p.z); }
  KvString operator()(const KvDbObjectId& id) const { return kvdbNameOfNamedObject(id); }
  KvString operator()(const KvDbDate& date) const { return (*this)(date.julianFraction()); }
  KvString operator()(const KvCmColor& color) const {
    if (!color.isByColor()) return (*this)(color.colorIndex());
    const KvString rgb = KvString().format(L"RGB:%d,%d,%d", color.red(), color.green(), color.blue());
    return color.hasColorName() ? rgb + L";" + color.getDictionaryKey() : rgb;
  }
};

// Each function returns whether the text is a value of the type.
struct ValueFromText {
  bool operator()(KvInt64& number) const {
    const std::string digits = text.toUtf8();
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    // The whole text must be a number, so "12x" is refused. After the last digit, `end` points to
    // the terminator of `digits`, which may be read.
    return error == std::errc() && *end == 0;
  }
  bool operator()(double& real) const { return reals({&real}); }
  bool operator()(KvString& value) const { return value = text, true; }
  bool operator()(KvGePoint2d& p) const { return reals({&p.x, &p.y}); }
  bool operator()(KvGePoint3d& p) const { return reals({&p.x, &p.y, &p.z}); }
  bool operator()(KvDbObjectId& id) const { return !(id = kvdbFindValueNamed(database, variable, text)).isNull(); }
  bool operator()(KvDbDate&) const { return false; } // all headers support dates
  bool operator()(KvCmColor& color) const {
    color = KvCmColor();
    // The range is checked before the cast to 16 bits, which would turn 65537 into index 1.
    if (KvInt64 index; (*this)(index) && index >= 0 && index <= KvCmColor::MaxColorIndex)
      return color.setColorIndex(static_cast<KvUInt16>(index)), true;
    KvUInt8 red, green, blue;
    if (std::swscanf(text.c_str(), L"RGB:%3hhu,%3hhu,%3hhu", &red, &green, &blue) != 3) return false;
    color.setRGB(red, green, blue);
    if (const int name = text.find(L';'); name >= 0) color.setNamesFromDictionaryKey(text.mid(name + 1));
    return true;
  }
  // Reads "1.5;2" by stepping over the one character after each number. At the end of the text
  // `rest` stays on the terminator, so a missing number makes the next round fail instead of
  // reading beyond it. Targets may already be changed when this returns false.
  bool reals(std::initializer_list<double*> targets) const { // separated by any single character
    const KvChar* rest = text.c_str();
    for (double* target : targets) {
      KvChar* end;
      *target = kvStrToD(rest, &end);
      if (end == rest) return false;
      rest = *end ? end + 1 : end;
    }
    return true;
  }

  KvDbDatabase* database;
  const KvStoredVariable& variable;
  KvString text;
};

// --- dictionary

class VariableEntries {
public:
  // Opens the dictionary, if there is one, for reading only; put() opens objects for writing when
  // it must.
  explicit VariableEntries(KvDbDatabase* database)
      : m_pDatabase(database), m_pRoot(database->getNamedObjectsDictionaryId().safeOpenObject()),
        m_pEntries(KvDbDictionary::cast(m_pRoot->getAt(kVariableDictionary, KvDb::kForRead))) {
    // Defaults can differ between imperial and metric drawings, so they follow the units of this
    // one.
    m_defaults.setDefaultVar(database->getMEASUREMENT());
  }
  KvStoredValue defaultOf(const KvStoredVariable& variable) const { return variable.get(m_defaults); }
  // AC1012 and AC1014 store the units in an xrecord. Without it, the drawing has none.
  KvStoredValue oldUnits() const {
    const auto records = KvDbDictionary::cast(m_pRoot->getAt(L"ACDBHEADERROUNDTRIPXREC", KvDb::kForRead));
    const auto record = records.isNull() ? nullptr : KvDbXrecord::cast(records->getAt(L"INSUNITS", KvDb::kForRead));
    KvResBufPtr units = kvdbReadableItems(record);
    while (!units.isNull() && units->restype() != 90) units = units->next();
    return KvInt64{units.isNull() ? KvDb::kUnitsNone : units->getInt32()};
  }

  // Returns nothing if there is no such entry, or if it cannot be read: then it belongs to another program.
  std::optional<KvStoredValue> valueOf(const KvStoredVariable& variable) const {
    const KvDbDictionaryVarPtr entry = open(variable.name);
    // The default is only a starting value: the type it holds in the variant decides which
    // ValueFromText operator reads the text.
    KvStoredValue value = defaultOf(variable);
    return !entry.isNull() && std::visit(ValueFromText{m_pDatabase, variable, entry->value()}, value)
               ? std::optional(value)
               : std::nullopt;
  }
  KvDbDictionaryVarPtr open(const KvString& name) const {
    return m_pEntries.isNull() ? nullptr : KvDbDictionaryVar::cast(m_pEntries->getAt(name, KvDb::kForRead));
  }
  // Touches nothing if the text is unchanged, so storing the same settings again opens no object
  // for writing. A new entry needs the root opened first, since the dictionary itself may have to
  // be created in it.
  void put(const KvString& name, const KvString& text) {
    KvDbDictionaryVarPtr entry = open(name);
    if (entry.isNull()) {
      entry = KvDbDictionaryVar::createObject();
      openForWrite(m_pRoot);
      if (m_pEntries.isNull()) m_pRoot->setAt(kVariableDictionary, m_pEntries = KvDbDictionary::createObject());
      openForWrite(m_pEntries);
      m_pEntries->setAt(name, entry);
    } else if (entry->value() != text) {
      openForWrite(entry);
    } else {
      return;
    }
    entry->setValue(text);
  }

private:
  static void openForWrite(KvDbObject* object) {
    if (const KvResult refused = object->upgradeOpen(); refused != eOk) throw KvError(refused);
  }
  KvDbDatabase* m_pDatabase;
  // The order matters: the constructor uses m_pRoot to initialize m_pEntries. The latter is null
  // until the drawing has the dictionary.
  KvDbDictionaryPtr m_pRoot, m_pEntries;
  KvDbDrawingSettings m_defaults;
};

bool isCutColor(const KvStoredValue& value, const KvSupportedHeaderVariables& header) {
  return !header.holdsTrueColors && std::holds_alternative<KvCmColor>(value);
}

// The header contains the nearest colour index. If it has another one, a program that does not know the dictionary has
// changed the colour.
bool isNearestIndexOf(const KvCmColor& filed, const KvCmColor& color) {
  return color.isByColor() &&
         filed.colorIndex() == KvCmEntityColor::lookUpACI(color.red(), color.green(), color.blue());
}

} // namespace

// A variable that the header cannot hold gets an entry if its text differs from the default; a
// colour that the header cuts to an index gets one if it is a true colour. Readable entries that
// already exist are kept up to date even if the header holds the value, so that the two agree.
void kvdbStoreVariableDictionary(KvDbDatabase* database, const KvSupportedHeaderVariables& header) {
  const KvDbAnnotationScalePtr scale = database->cannoscale();
  VariableEntries entries(database);
  for (const KvStoredVariable& variable : kvdbStoredVariables()) {
    const KvStoredValue value = variable.get(KvDbDrawingSettings::of(database));
    const std::optional<KvStoredValue> filed = entries.valueOf(variable);
    const bool isHeld = header.holds(variable), isCut = isHeld && isCutColor(value, header);
    if (isHeld && !isCut && !filed) continue;
    const KvString text = std::visit(ValueToText(), value);
    const auto isNeeded = [&] {
      // std::get is valid here: a held variable without a filed value gets this far only if it is
      // cut, and only colours are cut.
      return isHeld ? std::get<KvCmColor>(value).isByColor()
                    : text != std::visit(ValueToText(), entries.defaultOf(variable));
    };
    // Both sides are texts made by ValueToText, so an entry "1.50" equals the value 1.5 and is
    // left alone.
    if (filed ? text != std::visit(ValueToText(), *filed) : isNeeded()) entries.put(variable.name, text);
  }
  // An existing entry is rewritten even for 1:1, because an old "1:50" would otherwise become
  // current again on loading.
  if (!scale.isNull() && (scale->getName() != kDefaultScale || !entries.open(kCurrentScale).isNull()))
    entries.put(kCurrentScale, scale->getName());
}

void kvdbTakeVariableDictionary(KvDbDatabase* database, const KvSupportedHeaderVariables& header) {
  VariableEntries entries(database);
  KvDbDrawingSettings& settings = KvDbDrawingSettings::of(database);
  for (const KvStoredVariable& variable : kvdbStoredVariables()) {
    const KvStoredValue filed = variable.get(settings);
    // Without support in the header, the entry counts, then for INSUNITS the old xrecord, and for
    // the others the default. With support, the header's value stays unless it is a colour index
    // that is still the nearest one to the true colour in the entry.
    if (!header.holds(variable))
      variable.set(settings, entries.valueOf(variable).value_or(
                                 variable.name == L"INSUNITS" ? entries.oldUnits() : entries.defaultOf(variable)));
    else if (const auto whole = isCutColor(filed, header) ? entries.valueOf(variable) : std::nullopt;
             whole && isNearestIndexOf(std::get<KvCmColor>(filed), std::get<KvCmColor>(*whole)))
      variable.set(settings, *whole);
  }
  KvDbDrawingScales& scales = KvDbDrawingScales::of(database);
  const KvDbDictionaryVarPtr name = entries.open(kCurrentScale);
  // Without an entry, or if no scale of this name is found, the current scale stays as it is.
  if (const KvDbAnnotationScalePtr scale =
          name.isNull() ? nullptr : scales.findScale(KvDbDrawingScales::kPlainScale, name->value());
      scale.get())
    scales.storeDrawingScale(scale);
}
