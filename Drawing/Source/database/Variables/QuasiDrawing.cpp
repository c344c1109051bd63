// The quasi-variables of the file, the user and the clock, of the current layout, and for the properties of new
// objects.
#include "DbAnnotationScale.h"
#include "DbDictionaryWithDefault.h"
#include "DbDimUtil.h"
#include "DbLayout.h"
#include "DbPlaceHolder.h"
#include "KvPath.h"
#include "KvToolKit.h"
#include "KvRxSystemServices.h"
#include "QuasiVariable.h"

namespace KvByName {
namespace {

// --- file, user and clock

KvString fileNameOf(const KvDbDatabase* database) {
  // Splits the path at the same position as folderOf, so the text of folderOf followed by this
  // name gives the whole path again.
  const KvString path = database->getFilename();
  return path.mid(kvFileNameStart(path));
}
KvString folderOf(const KvDbDatabase* database) {
  const KvString path = database->getFilename();
  return path.left(kvFileNameStart(path));
}
bool isTitled(const KvDbDatabase* database) { return !database->getFilename().isEmpty(); }

KvString loginName(const KvDbDatabase*) {
  // Without system services there is no user to ask, and the variable reads as an empty string
  // instead of failing.
  return kvSystemServices() ? kvSystemServices()->userDisplayName() : KvString();
}
KvCodePageId codePageOfSystem(const KvDbDatabase*) { return kvSystemCodePage(); }
KvDbDate localNow(const KvDbDatabase*) { return KvDbDate(KvTimeStamp::kInitLocalTime); }

double calendarNumber(const KvDbDatabase* database) { // yyyymmdd.hhmmssmmm
  // The clock is read once. Separate readings for the date and the time could fall on both sides
  // of midnight and give a moment that is off by a day.
  const KvDbDate now = localNow(database);
  short month, day, year;
  now.getDate(month, day, year);
  // The whole part holds the date and the fraction the time, with two digits each for hour, minute
  // and second. For example, 5 March 2024 at 14:07:09.250 gives 20240000 + 300 + 5 + 0.14070925 =
  // 20240305.14070925.
  return year * 10000 + month * 100 + day +
         (now.hour() * 1e-2 + now.minute() * 1e-4 + now.second() * 1e-6 + now.millisecond() * 1e-9);
}

// --- the current layout

struct CurrentTab : Member<&KvDbDatabase::currentLayoutId> {
  static void check(KvDbDatabase* database, const KvChar* name, const KvDbObjectId& layout) {
    KvSysVarValidator<KvDbObjectId>(database, name, layout).validateLayout();
  }
  static void set(KvDbDatabase* database, const KvDbObjectId& layout) { database->setCurrentLayout(layout); }
};

// The flag is kept in the database while TILEMODE is on, and otherwise in the current layout. Both
// functions must choose the place in the same way, because Quasi::set compares with the result of
// get to decide whether there is anything to change.
struct AllAnnotationsVisible {
  static bool get(const KvDbDatabase* database) {
    if (database->getTILEMODE()) return database->getANNOALLVISIBLE();
    return KvDbLayoutPtr(database->currentLayoutId().safeOpenObject())->annoAllVisible();
  }
  static void set(KvDbDatabase* database, bool on) {
    if (database->getTILEMODE()) return database->setANNOALLVISIBLE(on);
    KvDbLayoutPtr(database->currentLayoutId().safeOpenObject(KvDb::kForWrite))->setAnnoAllVisible(on);
  }
};

double ratioOfCurrentScale(const KvDbDatabase* database) {
  const KvDbAnnotationScalePtr scale = database->getCANNOSCALE();
  double ratio = 1;
  // The literal 1 is returned after a failed getScale, not `ratio`, so the result does not depend
  // on what a failed call has left there.
  return !scale.isNull() && scale->getScale(ratio) == eOk ? ratio : 1;
}

// --- properties of new objects

struct CurrentPlotStyle {
  // In colour-dependent mode the stored type and id are ignored. Otherwise the type decides, and
  // the dictionary is only needed to turn the default entry or the stored id into a name.
  static KvString get(const KvDbDatabase* database) {
    if (database->getPSTYLEMODE()) return L"ByColor";
    switch (database->getCEPSNTYPE()) {
    case KvDb::kPlotStyleByLayer: return byLayerNameStr;
    case KvDb::kPlotStyleByBlock: return byBlockNameStr;
    case KvDb::kPlotStyleDefault: return names(database)->nameAt(names(database)->defaultId());
    case KvDb::kPlotStyleById: return names(database)->nameAt(database->getCEPSNID());
    }
    // Reached only if the stored type is none of the values above.
    throw KvError(eNotImplemented);
  }
  static KvResBufPtr buffer(const KvDbDatabase* database) {
    const KvResBufPtr name = Text::buffer(get(database));
    // In colour-dependent mode, a second buffer without a value follows the name in the chain.
    if (database->getPSTYLEMODE()) name->setNext(KvResBuf::newRb());
    return name;
  }
  static void check(KvDbDatabase* database, const KvChar* variable, const KvString& name) {
    // "ByColor" in any case is accepted only in colour-dependent mode, and in that mode nothing
    // else is. With PSTYLEMODE on, "Normal" is refused; with it off, "bycolor" is.
    if (database->getPSTYLEMODE() != (name.iCompare(L"ByColor") == 0)) throw KvError(eNotImplemented);
    // the dictionary would create an entry with a generated name for these
    if ((name.isEmpty() || name.c_str()[0] == L'*') && !names(database)->has(name))
      throw KvError_InvalidSysvarValue(variable);
  }
  static void set(KvDbDatabase* database, const KvString& typed) {
    // Here check has let only "ByColor" pass. Since get returns exactly this text, set is only
    // called for another spelling such as "BYCOLOR", and there is nothing to store.
    if (database->getPSTYLEMODE()) return;
    // The capitals make the two comparisons below independent of case, and a new entry gets its
    // name in capitals too.
    const KvString name = KvString(typed).makeUpper();
    if (name == L"BYLAYER") return choose(database, KvDb::kPlotStyleByLayer);
    if (name == L"BYBLOCK") return choose(database, KvDb::kPlotStyleByBlock);
    KvDbObjectId id = names(database)->getAt(name);
    // The default entry is stored as a type without an id. As get asks for defaultId() each time,
    // the variable follows the dictionary if another entry becomes its default.
    if (id == names(database)->defaultId()) return choose(database, KvDb::kPlotStyleDefault);
    // An unknown name gets a new placeholder entry. Only this case opens the dictionary for
    // writing; the pointers from the calls above were temporaries and no longer exist.
    if (id.isNull()) id = names(database, KvDb::kForWrite)->setAt(name, KvDbPlaceHolder::createObject());
    choose(database, KvDb::kPlotStyleById, id);
  }

private:
  static KvDbDictionaryWithDefaultPtr names(const KvDbDatabase* database, KvDb::OpenMode mode = KvDb::kForRead) {
    return database->getPlotStyleNameDictionaryId(true).safeOpenObject(mode);
  }
  // Type and id are set together. Without an argument the id becomes null, so that changing from a
  // named style to BYLAYER leaves no id of the old style behind.
  static void choose(KvDbDatabase* database, KvDb::PlotStyleNameType type, const KvDbObjectId& id = {}) {
    database->setCEPSNTYPE(type);
    database->setCEPSNID(id);
  }
};

struct CurrentTextStyle : Member<&KvDbDatabase::getTEXTSTYLE, &KvDbDatabase::setTEXTSTYLE> {
  static void check(KvDbDatabase* database, const KvChar* name, const KvDbObjectId& style) {
    KvSysVarValidator<KvDbObjectId>(database, name, style).validateTextStyle(false);
  }
};

struct CurrentTextSize : Member<&KvDbDatabase::getTEXTSIZE, &KvDbDatabase::setTEXTSIZE> {
  static void check(KvDbDatabase* database, const KvChar* name, double size) {
    KvSysVarValidator<double>(database, name, size).validatePositive();
  }
};

struct DimensionUnit { // uses the setters of DIMLUNIT and DIMFRAC, which setDimunit does not call
  static KvInt16 get(const KvDbDatabase* database) { return static_cast<KvInt16>(database->dimunit()); }
  // Splits one number into the two variables from which dimunit() forms it again. Both parts are
  // computed from the argument, so neither depends on the other having been stored.
  static void set(KvDbDatabase* database, KvInt16 unit) {
    database->setDimfrac(static_cast<KvInt16>(KvDmUtil::dimfrac(unit)));
    database->setDimlunit(static_cast<KvInt16>(KvDmUtil::dimlunit(unit)));
  }
};

} // namespace

void registerDrawingVars() {
  // The variables added with `enter` have a source with a getter only. Those added with enterQuasi
  // can be set, and their changes go through changeQuasi.
  enter<L"DWGNAME", Text, Computed<fileNameOf>>();
  enter<L"DWGPREFIX", Text, Computed<folderOf>>();
  enter<L"DWGTITLED", Int, Computed<isTitled>>();
  enter<L"STUDENTDRAWING", Int, Member<&KvDbDatabase::isEMR>>();
  enter<L"CGEOCS", Text, Member<&KvDbDatabase::getCGEOCS>>();
  enter<L"LOGINNAME", Text, Computed<loginName>>();
  enter<L"SYSCODEPAGE", CodePage, Computed<codePageOfSystem>>();
  enter<L"DATE", Date, Computed<localNow>>();
  enter<L"CDATE", Real, Computed<calendarNumber>>();
  enterQuasi<L"CTAB", Object<map_type_LAYOUT>, CurrentTab>();
  enterQuasi<L"ANNOALLVISIBLE", Int, AllAnnotationsVisible>();
  enter<L"CANNOSCALEVALUE", Real, Computed<ratioOfCurrentScale>>();
  enterQuasi<L"CPLOTSTYLE", Text, CurrentPlotStyle>();
  enterQuasi<L"TEXTSTYLE", TextStyle, CurrentTextStyle>();
  enterQuasi<L"TEXTSIZE", Real, CurrentTextSize>();
  // InRange must enclose DimensionUnit: it adds the check that Quasi looks for, and so KvDmUtil
  // only receives units from 0 to 8 from here.
  enterQuasi<L"DIMUNIT", Int, InRange<0, 8, DimensionUnit>>();
  enter<L"DIMANNO", Int, Member<&KvDbDatabase::getDIMANNO>>();
}

} // namespace KvByName
