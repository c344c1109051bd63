// The variables that the header of a file does not support, stored as texts.
#include "DbDictionary.h"
#include "DbDictionaryVar.h"
#include "KvNumText.h"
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
    if (KvInt64 index; (*this)(index) && index >= 0 && index <= KvCmColor::MaxColorIndex)
      return color.setColorIndex(static_cast<KvUInt16>(index)), true;
    KvUInt8 red, green, blue;
    if (std::swscanf(text.c_str(), L"RGB:%3hhu,%3hhu,%3hhu", &red, &green, &blue) != 3) return false;
    color.setRGB(red, green, blue);
    if (const int name = text.find(L';'); name >= 0) color.setNamesFromDictionaryKey(text.mid(name + 1));
    return true;
  }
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
  explicit VariableEntries(KvDbDatabase* database)
      : m_pDatabase(database), m_pRoot(database->getNamedObjectsDictionaryId().safeOpenObject()),
        m_pEntries(KvDbDictionary::cast(m_pRoot->getAt(kVariableDictionary, KvDb::kForWrite))) {
    m_defaults.setDefaultVar(database->getMEASUREMENT());
  }
  KvStoredValue defaultOf(const KvStoredVariable& variable) const { return variable.get(m_defaults); }

  // An entry that cannot be read belongs to another program, and is kept.
  std::optional<KvStoredValue> take(const KvStoredVariable& variable) {
    const std::optional<KvString> text = textOf(variable.name);
    KvStoredValue value = defaultOf(variable);
    if (!text || !std::visit(ValueFromText{m_pDatabase, variable, *text}, value)) return std::nullopt;
    drop(variable.name);
    return value;
  }
  std::optional<KvString> textOf(const KvString& name) const {
    const KvDbDictionaryVarPtr entry =
        m_pEntries.isNull() ? nullptr : KvDbDictionaryVar::cast(m_pEntries->getAt(name, KvDb::kForRead));
    return entry.isNull() ? std::nullopt : std::optional(entry->value());
  }
  void drop(const KvString& name) { m_pEntries->remove(name).safeOpenObject(KvDb::kForWrite)->erase(); }
  void put(const KvString& name, const KvString& text) {
    if (m_pEntries.isNull()) root()->setAt(kVariableDictionary, m_pEntries = KvDbDictionary::createObject());
    const KvDbDictionaryVarPtr entry = KvDbDictionaryVar::createObject();
    entry->setValue(text);
    m_pEntries->setAt(name, entry);
  }
  void dropIfEmpty() {
    if (m_pEntries.isNull() || m_pEntries->numEntries() > 0) return;
    root()->remove(kVariableDictionary);
    m_pEntries->erase();
  }

private:
  KvDbDictionaryPtr root() const { return m_pRoot->objectId().safeOpenObject(KvDb::kForWrite); }
  KvDbDatabase* m_pDatabase;
  KvDbDictionaryPtr m_pRoot, m_pEntries;
  KvDbDrawingSettings m_defaults;
};

bool isCutColor(const KvStoredValue& value, const KvHeaderCapacity& header) {
  return !header.holdsTrueColors && std::holds_alternative<KvCmColor>(value);
}

// The header contains the nearest colour index. If it has another one, a program that does not know the dictionary has
// changed the colour.
bool isStandIn(const KvCmColor& filed, const KvCmColor& color) {
  return color.isByColor() &&
         filed.colorIndex() == KvCmEntityColor::lookUpACI(color.red(), color.green(), color.blue());
}

} // namespace

void kvdbStoreVariableDictionary(KvDbDatabase* database, const KvHeaderCapacity& header) {
  const KvDbAnnotationScalePtr scale = database->cannoscale();
  VariableEntries entries(database);
  for (const KvStoredVariable& variable : kvdbStoredVariables()) {
    const KvStoredValue value = variable.get(KvDbDrawingSettings::of(database));
    const bool isHeld = header.holds(variable);
    if (isHeld && !isCutColor(value, header)) continue;
    entries.take(variable);
    const KvString text = std::visit(ValueToText(), value);
    if (isHeld ? std::get<KvCmColor>(value).isByColor()
               : text != std::visit(ValueToText(), entries.defaultOf(variable)))
      entries.put(variable.name, text);
  }
  if (!scale.isNull() && (scale->getName() != kDefaultScale || entries.textOf(kCurrentScale)))
    entries.put(kCurrentScale, scale->getName());
}

void kvdbTakeVariableDictionary(KvDbDatabase* database, const KvHeaderCapacity& header) {
  VariableEntries entries(database);
  KvDbDrawingSettings& settings = KvDbDrawingSettings::of(database);
  for (const KvStoredVariable& variable : kvdbStoredVariables()) {
    const KvStoredValue filed = variable.get(settings);
    if (!header.holds(variable))
      variable.set(settings, entries.take(variable).value_or(entries.defaultOf(variable)));
    else if (const auto whole = isCutColor(filed, header) ? entries.take(variable) : std::nullopt;
             whole && isStandIn(std::get<KvCmColor>(filed), std::get<KvCmColor>(*whole)))
      variable.set(settings, *whole);
  }
  KvDbDrawingScales& scales = KvDbDrawingScales::of(database);
  const std::optional<KvString> name = entries.textOf(kCurrentScale);
  if (const KvDbAnnotationScalePtr scale = name ? scales.findScale(KvDbDrawingScales::kPlainScale, *name) : nullptr;
      scale.get()) {
    scales.storeDrawingScale(scale);
    entries.drop(kCurrentScale);
  }
  entries.dropIfEmpty();
}
