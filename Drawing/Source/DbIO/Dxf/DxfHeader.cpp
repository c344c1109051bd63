/*
 * Writes and reads the variables of the HEADER section by one table of fields, which gives each
 * name its group code, its range of versions and the setting behind it. Writing goes through the
 * table in order, and ValueWriter picks the form by the type of the value. Reading collects values
 * and names in KvDxfHeaderReader and leaves the settings alone. storeValues then sets defaults and
 * values, and storeNames has to follow it, once the named objects exist.
 */
#include "DxfHeader.h"

#include "DbVersions.h"
#include "KvNumText.h"
#include "DbSummaryInfo.h"
#include "Files/IdsInFiles.h"
#include <algorithm>
#include <set>

namespace {
namespace dxfHeader {

constexpr KvDb::DwgVersion kAll = KvDb::vAC12, k13 = KvDb::vAC13, k15 = KvDb::vAC15, k18 = KvDb::vAC18,
                           k21 = KvDb::vAC21, k24 = KvDb::vAC24, k27 = KvDb::vAC27, k32 = KvDb::vAC32,
                           kNow = KvDb::kDHL_CURRENT;

// One header variable. Both ends of the version range belong to it. The variable may be null, and
// then valueOf has to know the value by the name.
struct Field {
  KvDb::DwgVersion first, last;
  int code;
  KvString name;
  const KvStoredVariable* variable = nullptr;
  bool isIn(KvDb::DwgVersion version) const { return version >= first && version <= last; }
  bool isLocalTime() const { return name == L"TDCREATE" || name == L"TDUPDATE"; }
};

const std::vector<Field>& fields() {
  static const std::vector<Field> all = [] {
    const Field rows[] = {
#include "DxfHeaderVariables.def"
    };
    std::vector<Field> single;
    for (const Field& row : rows)
      for (const KvString& names : kvSplitWords(row.name)) {
        // A row can hold several words. A word A=B appears in the file as A and is kept in the
        // variable B. Without the sign, mark is -1, so mid(0) takes the whole word for the
        // variable too.
        const int mark = names.find(L'=');
        single.push_back({row.first, row.last, row.code, mark < 0 ? names : names.left(mark),
                          kvdbFindStoredVariable(names.mid(mark + 1))});
      }
    return single;
  }();
  return all;
}

bool goesByHandle(int code) { return KvDxfCode::_getType(code) >= KvDxfCode::ObjectId; }

struct ValueWriter {
  void operator()(KvInt64 number) const { filer.wrInt64(field.code, number); }
  void operator()(double real) const {
    // These factors multiply lengths, so a rounded factor would change the measured values.
    const bool isFactor = field.name == L"DIMLFAC" || field.name == L"DIMALTF";
    KvDxfCode::_getType(field.code) == KvDxfCode::Angle
        ? filer.wrAngle(field.code, real)
        : filer.wrDouble(field.code, real, isFactor ? filer.kAllDigits : -1);
  }
  void operator()(const KvString& text) const { filer.wrString(field.code, text); }
  void operator()(const KvGePoint2d& point) const { filer.wrPoint2d(field.code, point); }
  void operator()(const KvGePoint3d& point) const { filer.wrPoint3d(field.code, point); }
  void operator()(const KvDbObjectId& id) const {
    goesByHandle(field.code) ? filer.wrObjectId(field.code, id)
                             : filer.wrName(field.code, kvdbNameOfNamedObject(kvdbIdInFile(&filer, id, true)));
  }
  // The group holds only a colour index, so a colour given by red, green and blue is replaced by
  // an index looked up for it.
  void operator()(const KvCmColor& color) const {
    (*this)(KvInt64{color.isByColor() ? KvCmEntityColor::lookUpACI(color.red(), color.green(), color.blue())
                                      : color.colorIndex()});
  }
  // The value counts days, and one second is only about 0.0000116 of a day, so all digits are
  // needed.
  void operator()(const KvDbDate& date) const { filer.wrDouble(field.code, date.julianFraction(), filer.kAllDigits); }

  KvDxfTextFiler& filer;
  const Field& field;
};

// Replaces the value inside the variant. The type that it already holds decides how the group is
// read, so the caller must start with the current value of the setting.
struct ValueReader {
  void operator()(KvInt64& number) const { number = filer.rdInt64(); }
  void operator()(double& real) const {
    real = KvDxfCode::_getType(field.code) == KvDxfCode::Angle ? filer.rdAngle() : filer.rdDouble();
  }
  void operator()(KvString& text) const { text = filer.rdString(); }
  void operator()(KvGePoint2d& point) const { filer.rdPoint2d(point); }
  void operator()(KvGePoint3d& point) const { filer.rdPoint3d(point); }
  void operator()(KvDbObjectId& id) const { id = filer.rdObjectId(); }
  void operator()(KvCmColor& color) const {
    KvInt16 index = filer.rdInt16();
    fixColorIndex(index, &filer, nullptr);
    color = KvCmColor();
    color.setColorIndex(static_cast<KvUInt16>(index));
  }
  void operator()(KvDbDate& date) const {
    const double days = filer.rdDouble();
    try {
      date.setJulianFraction(days);
      if (field.isLocalTime()) date.localToUniversal();
    } catch (const KvError&) { // not a valid date: keeps the part that has been read
    }
  }

  KvDxfTextFiler& filer;
  const Field& field;
};

// The first seven texts of the summary; the eighth is HYPERLINKBASE.
constexpr const KvChar* kSummaryNames[] = {L"TITLE",    L"SUBJECT",     L"AUTHOR",        L"KEYWORDS",
                                           L"COMMENTS", L"LASTSAVEDBY", L"REVISIONNUMBER"};
constexpr KvChar kPropertyKey[] = L"CUSTOMPROPERTYTAG", kPropertyValue[] = L"CUSTOMPROPERTY";

void writeSummary(KvDxfTextFiler& filer) {
  const auto write = [&](const KvString& name, const KvString& text) {
    filer.wrString(9, L"$" + name);
    filer.wrString(1, text);
  };
  const KvDbDatabaseSummaryInfoPtr summary = kvdbGetSummaryInfo(filer.database());
  for (size_t i = 0; i < std::size(kSummaryNames); ++i)
    if (!summary->texts()[i].isEmpty()) write(kSummaryNames[i], summary->texts()[i]);
  // Each property becomes two variables, the key before the value; readSummary depends on this
  // order.
  for (int i = 0; i < summary->numCustomProperties(); ++i) {
    KvString key, value;
    summary->getCustomPropertyAt(i, key, value);
    write(kPropertyKey, key);
    write(kPropertyValue, value);
  }
}

KvStoredValue valueOf(const Field& field, const KvDxfTextFiler& filer) {
  const KvDbDatabase* database = filer.database();
  KvDb::MaintReleaseVer maintRelease;
  const KvDb::DwgVersion version = filer.dwgVersion(&maintRelease);
  if (field.name == L"ACADVER") return KvString::fromUtf8(KvDb::DwgVersionToStr(version));
  if (field.name == L"ACADMAINTVER") return KvInt64{maintRelease};
  if (field.name == L"DWGCODEPAGE") return KvString(getCodePageStr(kvCodePageForFiles(database->getDWGCODEPAGE())));
  if (field.name == L"HANDLING") return KvInt64{1};
  if (field.name == L"HANDSEED") return database->handseed().ascii();
  if (field.name == L"TDCREATE") return database->getTDCREATE();
  if (field.name == L"TDUPDATE") return database->getTDUPDATE();
  // A field that is not named above must have a variable, since the pointer is used without a
  // test.
  return field.variable->get(KvDbDrawingSettings::of(database));
}

} // namespace dxfHeader
} // namespace

using dxfHeader::Field;

KvSupportedHeaderVariables kvDxfHeaderCapacity(KvDb::DwgVersion version) {
  std::set<const KvStoredVariable*> held;
  for (const Field& field : dxfHeader::fields())
    if (field.isIn(version)) held.insert(field.variable);
  // The set is copied into the function object, which outlives this call. A null pointer in the
  // set does no harm, since it never equals the address of a variable.
  return {[held](const KvStoredVariable& variable) { return held.contains(&variable); }, false};
}

// Viewers show a blank page if the extents are there, but were never set.
static bool isLeftOut(const Field& field, const KvDbDatabase* database) {
  if (field.name == L"CEPSNID") return database->getCEPSNTYPE() != KvDb::kPlotStyleById;
  const bool isExtent = field.name == L"EXTMIN" || field.name == L"EXTMAX";
  // Extents that were never set have their minimum above their maximum, and comparing x is enough
  // to tell.
  return isExtent && database->getEXTMIN().x > database->getEXTMAX().x;
}

void kvDxfWriteHeader(KvDxfTextFiler& filer) {
  for (const Field& field : dxfHeader::fields()) {
    if (!field.isIn(filer.dwgVersion())) continue;
    if (isLeftOut(field, filer.database())) continue;
    filer.wrString(9, L"$" + field.name);
    std::visit(dxfHeader::ValueWriter{filer, field}, dxfHeader::valueOf(field, filer));
    // The summary follows directly behind the code page, and only in versions after vAC15.
    if (field.name == L"DWGCODEPAGE" && filer.dwgVersion() > KvDb::vAC15) dxfHeader::writeSummary(filer);
  }
}

// --- reading. Version, code page and HANDSEED have already been read by KvDxfOutline.

void KvDxfHeaderReader::readVariable(KvDxfTextFiler& filer) {
  // If the first group is not a 9, the name stays empty and matches no field, so the groups up to
  // the next variable are passed over.
  const KvString name = filer.nextItem() == 9 ? filer.rdName().mid(1).makeUpper() : KvString();
  const auto isAtNext = [&] { return filer.peek().code == 9 || filer.atEndOfStretch(); };
  // A variable without a value is followed at once by the next group 9. Reading on would take that
  // group for the value.
  if (isAtNext()) return;
  filer.nextItem();
  readValue(filer, name);
  readSummary(filer, name);
  while (!isAtNext()) filer.nextItem();
}

void KvDxfHeaderReader::readValue(KvDxfTextFiler& filer, const KvString& name) {
  const auto& all = dxfHeader::fields();
  const auto field = std::find_if(all.begin(), all.end(), [&](const Field& each) { return each.name == name; });
  if (field == all.end() || !field->variable || name == L"DWGCODEPAGE") return;
  KvStoredValue value = field->variable->get(KvDbDrawingSettings::of(filer.database()));
  // The drawing may not have the named object yet, so only the name is kept, until storeNames
  // looks it up.
  if (!dxfHeader::goesByHandle(filer.item().code) && std::holds_alternative<KvDbObjectId>(value)) {
    m_names[field->variable] = filer.rdName();
    return;
  }
  std::visit(dxfHeader::ValueReader{filer, *field}, value);
  // A local time is kept only if nothing has been read for the same variable, while other fields
  // overwrite what is there. So a universal time for that variable wins, whichever of the two
  // comes first.
  field->isLocalTime() ? m_values.try_emplace(field->variable, value)
                       : m_values.insert_or_assign(field->variable, value);
}

void KvDxfHeaderReader::readSummary(KvDxfTextFiler& filer, const KvString& name) {
  for (size_t i = 0; i < std::size(dxfHeader::kSummaryNames); ++i)
    if (name == dxfHeader::kSummaryNames[i]) m_texts[i] = filer.rdString();
  // A key opens a new property with an empty value, and a value goes to the latest key. A value
  // before the first key is dropped.
  if (name == dxfHeader::kPropertyKey) m_properties.emplace_back(filer.rdString(), KvString());
  if (name == dxfHeader::kPropertyValue && !m_properties.empty()) m_properties.back().second = filer.rdString();
}

void KvDxfHeaderReader::storeValues(KvDbDatabase* database) const {
  KvDbDrawingSettings& settings = KvDbDrawingSettings::of(database);
  // The measurement is needed first, because it chooses the defaults; without it they are English.
  // The values of the file are set after the defaults, which would otherwise overwrite them.
  const auto measurement = m_values.find(kvdbFindStoredVariable(L"MEASUREMENT"));
  const bool isMetric = measurement != m_values.end() && std::get<KvInt64>(measurement->second) != 0;
  settings.setDefaultsOfFile(isMetric ? KvDb::kMetric : KvDb::kEnglish);
  // Has to come before the values, which may contain the times from the file.
  database->resetTimes();
  for (const auto& [variable, value] : m_values) variable->set(settings, value);
  const KvDbDatabaseSummaryInfoPtr summary = kvdbGetSummaryInfo(database);
  summary->texts() = m_texts;
  // HYPERLINKBASE was set with the other values above, so the settings already have it.
  summary->setText8(settings.getHYPERLINKBASE());
  for (const auto& [key, value] : m_properties) summary->addCustomProperty(key, value);
  kvdbPutSummaryInfo(summary);
}

void KvDxfHeaderReader::storeNames(KvDbDatabase* database) const {
  // A name for which no object is found leaves the setting as it is.
  for (const auto& [variable, name] : m_names)
    if (const KvDbObjectId id = kvdbFindValueNamed(database, *variable, name); !id.isNull())
      variable->set(KvDbDrawingSettings::of(database), id);
}
