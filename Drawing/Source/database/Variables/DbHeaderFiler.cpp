/*
 * Writes and reads the header of a drawing through a DWG filer. Walk serves both directions: for a
 * file it follows the rows of kDwgRows that apply to the filer's version, for other filers it goes
 * through all table ids, standard objects and stored variables. Each name is sorted by field() and
 * its value is transferred by an overload of file(). Nothing here writes the names, so a value is
 * known only by its position, and both directions must take the same path. The database enters
 * through the header filer of its application services, or through a temporary one.
 */
#include "DbHeaderFiler.h"

#include "Blocks/DbDrawingSpaces.h"
#include "Database/DbDatabaseState.h"
#include "DbDictionary.h"
#include "DbDwgFiler.h"
#include "DbErrorInvalidSysvar.h"
#include "DbHostAppServices.h"
#include "DbUtils.h"
#include "Dictionaries/DbDrawingDictionaries.h"
#include "KvNumText.h"
#include "StoredVariables.h"
#include "Tables/DbDrawingTables.h"
#include <set>

namespace {
namespace header {

// Bit, byte, 16, 32 and 64 bits, real, text and handle; then values that are written like their type, and four special
// fields.
enum Form { kB, kU8, kBS, kBL, kBLL, kBD, kT, kH, kTyped, kSeed, kFlagWord, kPlotStyle, kVxRecord };
constexpr KvDb::DwgVersion kAll = KvDb::vAC12, k15 = KvDb::vAC15, k18 = KvDb::vAC18, k21 = KvDb::vAC21,
                           k24 = KvDb::vAC24, k27 = KvDb::vAC27, kNow = KvDb::kDHL_CURRENT;

// One step of the file layout: the fields that stand at this position in the versions from first
// to last.
struct Row {
  KvDb::DwgVersion first, last;
  Form form;
  // Words in file order, whose first character tells Walk::field what they are. For kSeed,
  // kFlagWord and kVxRecord the walk ignores them, but kvdbDwgHeaderCapacity still takes them as
  // names of variables that the version can hold.
  const KvChar* fields;
  // Both limits are included: a row from k15 to k18 applies to k18, but no longer to k21.
  bool isIn(KvDb::DwgVersion version) const { return version >= first && version <= last; }
  std::vector<KvString> names() const { return kvSplitWords(fields); }
};
constexpr Row kDwgRows[] = {
#include "DwgHeaderFields.def"
};

// Both writes and reads the fields, so that their order is defined only once.
class Walk {
public:
  Walk(KvDbDatabase* database, KvDbDwgFiler& filer, bool isReading)
      : m_pDatabase(database), m_settings(KvDbDrawingSettings::of(database)), m_filer(filer), m_isReading(isReading) {}

  void inFileOrder() {
    for (const Row& row : kDwgRows) {
      if (!row.isIn(m_filer.dwgVersion())) continue;
      // The special forms handle their own data. A kPlotStyle row depends on CEPSNTYPE, which is
      // taken from the settings even while reading, so the row with CEPSNTYPE has to come earlier
      // in the table. Otherwise the handle would be expected or skipped wrongly and all later
      // fields would shift.
      if (row.form == kSeed)
        handseed();
      else if (row.form == kFlagWord)
        flagWord();
      else if (row.form == kVxRecord)
        file(KvDbDrawingTables::of(m_pDatabase).currentVxRecordId, kH);
      else if (row.form != kPlotStyle || m_settings.getCEPSNTYPE() == KvDb::kPlotStyleById)
        for (const KvString& name : row.names()) field(name, row.form);
    }
  }

  void everything() {
    for (const KvDbDrawingTables::Slot& slot : KvDbDrawingTables::of(m_pDatabase).slots()) owned(*slot.id);
    for (const KvString& name : kvSplitWords(L"/ /ACAD_GROUP /ACAD_MLINESTYLE /ACAD_LAYOUT /ACAD_PLOTSETTINGS "
                                             L"/ACAD_PLOTSTYLENAME /ACAD_MATERIAL /ACAD_COLOR /ACAD_VISUALSTYLE "
                                             L"*Paper_Space *Model_Space *ByLayer *ByBlock *Continuous"))
      field(name, kH);
    // Integers go in the widest form here, so none is cut. The other types ignore the form.
    for (const KvStoredVariable& each : kvdbStoredVariables()) variable(each, kBLL);
  }

private:
  // The order of the tests matters: a lone "/" is the root dictionary and must be caught before
  // the names that merely begin with a slash. A word that is neither marked nor a stored variable
  // has to be the name of a table.
  void field(const KvString& name, Form form) {
    if (name[0] == L'=') return constant(name.mid(1), form);
    if (name == L"/") return owned(KvDbDrawingDictionaries::of(m_pDatabase).namedObjectsDictionaryId());
    if (name[0] == L'/' || name[0] == L'*') return standardObject(name);
    if (const KvStoredVariable* found = kvdbFindStoredVariable(name)) return variable(*found, form);
    owned(*KvDbDrawingTables::of(m_pDatabase).tableId(name));
  }

  void variable(const KvStoredVariable& variable, Form form) {
    // Needed for reading too: the current value gives the variant its type, and that type selects
    // the overload of file().
    KvStoredValue value = variable.get(m_settings);
    try {
      std::visit([&](auto& typed) { file(typed, form); }, value);
    } catch (const KvError& error) {
      // Only this error during writing is replaced by one that names the variable; all others pass
      // on unchanged.
      if (m_isReading || error.code() != eInvalidInput) throw;
      throw KvError_InvalidSysvarValue(variable.name); // the text is too long
    }
    // Reached only after a successful read, so a failed one leaves the variable as it was.
    if (m_isReading) variable.set(m_settings, value);
  }

  // Fills a position that has no variable. Writing puts out the fixed value; reading takes the
  // value into a local and drops it, which keeps the next fields aligned. For example, "=1.5" is
  // 1.5 as kBD, 1 as an integer and the text itself as kT, while kH gives a null id whatever the
  // text.
  void constant(KvString text, Form form) {
    double real = kvStrToD(text);
    auto number = static_cast<KvInt64>(real);
    KvDbObjectId null;
    form == kT ? file(text, form) : form == kBD ? file(real, form) : form == kH ? file(null, form) : file(number, form);
  }

  // Takes a reference because reading replaces the id in the drawing's own tables or dictionaries.
  void owned(KvDbHardOwnershipId& id) {
    if (m_isReading)
      id = m_filer.rdHardOwnershipId();
    else
      m_filer.wrHardOwnershipId(id);
  }

  // The drawing finds these objects by their names. Only the ids of model space and paper space are needed before the
  // block table has been read.
  void standardObject(const KvString& name) {
    if (!m_isReading) return m_filer.wrHardPointerId(findStandardObject(name));
    // The id is read even when it is then ignored, or the next field would start at the wrong
    // place.
    const KvDbObjectId id = m_filer.rdHardPointerId();
    if (name == L"*Paper_Space") KvDbDrawingSpaces::of(m_pDatabase).paperSpaceId = id;
    if (name == L"*Model_Space") KvDbDrawingSpaces::of(m_pDatabase).modelSpaceId = id;
  }

  KvDbObjectId findStandardObject(const KvString& name) const {
    if (name == L"*Paper_Space") return m_pDatabase->getPaperSpaceId();
    if (name == L"*Model_Space") return m_pDatabase->getModelSpaceId();
    // The two spaces are handled above, so what is left are linetypes: "*ByLayer" is looked up as
    // "ByLayer" among the values that CELTYPE can have.
    if (name[0] == L'*') return kvdbFindValueNamed(m_pDatabase, *kvdbFindStoredVariable(L"CELTYPE"), name.mid(1));
    const KvDbDictionaryPtr root = KvDbDictionary::cast(m_pDatabase->getNamedObjectsDictionaryId().openObject());
    return root.isNull() ? KvDbObjectId() : root->getAt(name.mid(1));
  }

  void handseed() {
    if (!m_isReading) return m_filer.wrDbHandle(m_pDatabase->handseed());
    KvDbDatabaseState::getImpl(m_pDatabase)->raiseHandseed(m_filer.rdDbHandle());
  }

  // Packs eight settings into one word. kEndCaps and kJoinStyle are the lowest bits of two-bit
  // fields, so multiplying and dividing by them shifts the value. LWDISPLAY and XEDIT are stored
  // inverted: a set bit means off.
  void flagWord() {
    enum : KvInt32 {
      kWeight = 0x1F,
      kEndCaps = 0x20,
      kJoinStyle = 0x80,
      kNoLwDisplay = 0x200,
      kNoXEdit = 0x400,
      kExtNames = 0x800,
      kPStyleMode = 0x2000,
      kOleStartup = 0x4000
    };
    KvDbDrawingSettings& s = m_settings;
    // With line weight index 0, ENDCAPS 1, JOINSTYLE 2, LWDISPLAY and XEDIT on and the rest off,
    // the word is 0x20 + 0x100 = 0x120. Reading gives 0x120 / 0x20 = 9, and 9 & 3 = 1; then 0x120
    // / 0x80 = 2.
    if (!m_isReading)
      return m_filer.wrInt32((KvDbUtils::lineWeightIndex(s.getCELWEIGHT()) & kWeight) |
                             (s.getENDCAPS() & 3) * kEndCaps | (s.getJOINSTYLE() & 3) * kJoinStyle |
                             (s.getLWDISPLAY() ? 0 : kNoLwDisplay) | (s.getXEDIT() ? 0 : kNoXEdit) |
                             (s.getEXTNAMES() ? kExtNames : 0) | (s.getPSTYLEMODE() ? kPStyleMode : 0) |
                             (s.getOLESTARTUP() ? kOleStartup : 0));
    // Dropping the upper half also keeps the word from being negative, which the divisions below
    // rely on.
    const KvInt32 word = m_filer.rdInt32() & 0xFFFF;
    s.setCELWEIGHT(KvDbUtils::lineWeightByIndex(static_cast<KvInt8>(word & kWeight)));
    s.setENDCAPS(KvDb::EndCaps(word / kEndCaps & 3));
    s.setJOINSTYLE(KvDb::JoinStyle(word / kJoinStyle & 3));
    s.setLWDISPLAY(!(word & kNoLwDisplay));
    s.setXEDIT(!(word & kNoXEdit));
    s.setEXTNAMES(word & kExtNames);
    s.setPSTYLEMODE(word & kPStyleMode);
    s.setOLESTARTUP(word & kOleStartup);
  }

  // The compiler deduces the filer's type from the two member pointers, so the cast narrows a
  // number to exactly what is written.
  template<class T, class Read, class Written>
  void by(T& value, Read (KvDbDwgFiler::*read)(), void (KvDbDwgFiler::*write)(Written)) {
    if (m_isReading)
      value = (m_filer.*read)();
    else
      (m_filer.*write)(static_cast<Written>(value));
  }
  // The only overload that looks at the form. Signedness matters: -1 comes back as -1 from kBS,
  // but as 255 from kU8.
  void file(KvInt64& number, Form form) {
    switch (form) {
    case kB: return by(number, &KvDbDwgFiler::rdBool, &KvDbDwgFiler::wrBool);
    case kU8: return by(number, &KvDbDwgFiler::rdUInt8, &KvDbDwgFiler::wrUInt8);
    case kBS: return by(number, &KvDbDwgFiler::rdInt16, &KvDbDwgFiler::wrInt16);
    case kBL: return by(number, &KvDbDwgFiler::rdInt32, &KvDbDwgFiler::wrInt32);
    default: return by(number, &KvDbDwgFiler::rdInt64, &KvDbDwgFiler::wrInt64);
    }
  }
  void file(double& real, Form) { by(real, &KvDbDwgFiler::rdDouble, &KvDbDwgFiler::wrDouble); }
  void file(KvString& text, Form) { by(text, &KvDbDwgFiler::rdString, &KvDbDwgFiler::wrString); }
  void file(KvGePoint2d& point, Form) { by(point, &KvDbDwgFiler::rdPoint2d, &KvDbDwgFiler::wrPoint2d); }
  void file(KvGePoint3d& point, Form) { by(point, &KvDbDwgFiler::rdPoint3d, &KvDbDwgFiler::wrPoint3d); }
  void file(KvDbObjectId& id, Form) { by(id, &KvDbDwgFiler::rdHardPointerId, &KvDbDwgFiler::wrHardPointerId); }
  // Catches the types without an overload above; they must have dwgIn and dwgOut themselves.
  template<class T> void file(T& value, Form) { m_isReading ? value.dwgIn(&m_filer) : value.dwgOut(&m_filer); }

  KvDbDatabase* m_pDatabase;
  KvDbDrawingSettings& m_settings;
  KvDbDwgFiler& m_filer;
  bool m_isReading;
};

} // namespace header
} // namespace

KvResult KvDbHeaderFiler::dwgInFields(KvDbDatabase* database, KvDbDwgFiler& filer, KvDbHeaderLoadInfo&) const {
  // Both are forgotten before the walk replaces the ids of the tables and of the root dictionary.
  KvDbDrawingTables::of(database).forgetStandardRecords();
  KvDbDrawingDictionaries::of(database).forgetStandardDictionaries();
  header::Walk walk(database, filer, true);
  filer.isFile() ? walk.inFileOrder() : walk.everything();
  return eOk;
}

void KvDbHeaderFiler::dwgOutFields(const KvDbDatabase* database, KvDbDwgFiler& filer) const {
  // Walk needs a non-const database for reading; with isReading false it stores nothing in it.
  header::Walk walk(const_cast<KvDbDatabase*>(database), filer, false);
  filer.isFile() ? walk.inFileOrder() : walk.everything();
}

KvSupportedHeaderVariables kvdbDwgHeaderCapacity(KvDb::DwgVersion version) {
  // These two count as supported whatever the rows of the version contain.
  std::set<KvString> names{L"MEASUREMENT", L"DWGCODEPAGE"};
  for (const header::Row& row : header::kDwgRows)
    for (const KvString& name : row.isIn(version) ? row.names() : std::vector<KvString>()) names.insert(name);
  // The lambda holds its own copy of the set, which is local to this function.
  return {[names](const KvStoredVariable& variable) { return names.contains(variable.name); }, version > KvDb::vAC15};
}

// --- functions of the database. Undo has a record for each variable, so the undo image of a drawing contains no
// header.

KvDbHeaderFiler* KvDbHostAppServices::headerFiler() {
  // One object is shared by all callers and lives until the program ends, so nobody may delete it.
  static KvDbHeaderFiler own;
  return &own;
}

void KvDbDatabase::dwgOutFields(KvDbDwgFiler* filer) const {
  if (filer->filerType() == KvDbFiler::kUndoFiler) return KvDbObject::dwgOutFields(filer);
  appServices() ? appServices()->headerFiler()->dwgOutFields(this, *filer)
                : KvDbHeaderFiler().dwgOutFields(this, *filer);
}

KvResult KvDbDatabase::dwgInFields(KvDbDwgFiler* filer) {
  if (filer->filerType() == KvDbFiler::kUndoFiler) return KvDbObject::dwgInFields(filer);
  KvDbHeaderLoadInfo info;
  return appServices() ? appServices()->headerFiler()->dwgInFields(this, *filer, info)
                       : KvDbHeaderFiler().dwgInFields(this, *filer, info);
}
