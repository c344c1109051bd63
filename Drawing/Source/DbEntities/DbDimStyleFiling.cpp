// Dimension styles in files. The variables are identified by their group codes.
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbDimUtil.h"
#include "DbDxfFiler.h"
#include "DbDxfLoader.h"
#include "DbFilerController.h"
#include "DbLinetypeTableRecord.h"
#include "DbSymUtl.h"
#include "DbTextStyleTableRecord.h"
#include "Dictionaries/RoundTripRecord.h"
#include "Filers/DwgFields.h"
#include "Files/IdsInFiles.h"
#include "Objects/ReferenceCheck.h"
#include "Styles/DbDimStyleTableRecordImpl.h"

namespace {

// Also true for KvDbObjectId itself, since is_base_of holds for a class and itself. Typed ids
// derived from it take the same branches below.
template<class T> constexpr bool kIsDimId = std::is_base_of_v<KvDbObjectId, T>;

// Tells whether a file of this type and version has a place for the variable with this group code.
// Up to AC12 the permitted groups are listed, later the newer ones are excluded: code 290 is not
// filed in AC18 but is in AC21, while code 41 is filed in both. Saving and loading both rely on
// this answer to decide what belongs in the round trip record.
bool isDimCodeFiled(int code, KvDb::SaveType type, KvDb::DwgVersion version) {
  const auto within = [code](int first, int last) { return code >= first && code <= last; };
  if (version <= KvDb::vAC12)
    return within(3, 4) || within(40, 48) || within(71, 78) || within(140, 147) || within(170, 178);
  // DXF files do not get these groups in any version, so there the values travel only in the round
  // trip record.
  if (within(295, 298)) return type == KvDb::kDwg && version >= KvDb::vAC24; // none of these groups is a real or a text
  if (code == 294) return version >= KvDb::vAC24;
  const bool isNewer = within(49, 50) || within(69, 70) || code == 90 || code == 290 || within(345, 347);
  return !isNewer || version >= KvDb::vAC21;
}

} // namespace

// --- DWG

namespace {

// Integers and enumerations are filed as 16 bits whatever their size in memory. Ids become hard
// pointers, and the other types choose their own form.
template<class T> void fileDimValue(KvDwgFields& file, T& value) {
  if constexpr (kIsDimId<T>)
    file.hardPointer(value);
  else if constexpr (std::is_class_v<T> || std::is_same_v<T, bool> || std::is_same_v<T, double>)
    file(value);
  else
    file.as<KvInt16>(value);
}

} // namespace

void KvDbDimStyleTableRecordImpl::fileFields(KvDwgFields file) {
  // The fold over the comma operator runs from left to right, so the order of the arguments is the
  // order in the file. The same lists serve the reader and the writer.
  const auto all = [&file](auto&... values) { (fileDimValue(file, values), ...); };
  // These version limits must agree with isDimCodeFiled. A value skipped here but reported there
  // as filed would be in neither the fields nor the round trip record, and would be lost.
  const bool fromAC21 = file.isFrom(KvDb::vAC21);
  all(m_dimpost, m_dimapost, m_dimscale, m_dimasz, m_dimexo, m_dimdli, m_dimexe, m_dimrnd, m_dimdle, m_dimtp, m_dimtm);
  if (fromAC21) all(m_dimfxl, m_dimjogang, m_dimtfill, m_dimtfillclr);
  all(m_dimtol, m_dimlim, m_dimtih, m_dimtoh, m_dimse1, m_dimse2, m_dimtad, m_dimzin, m_dimazin);
  if (fromAC21) all(m_dimarcsym);
  all(m_dimtxt, m_dimcen, m_dimtsz, m_dimaltf, m_dimlfac, m_dimtvp, m_dimtfac, m_dimgap, m_dimaltrnd);
  all(m_dimalt, m_dimaltd, m_dimtofl, m_dimsah, m_dimtix, m_dimsoxd, m_dimclrd, m_dimclre, m_dimclrt);
  all(m_dimadec, m_dimdec, m_dimtdec, m_dimaltu, m_dimalttd, m_dimaunit, m_dimfrac, m_dimlunit, m_dimdsep, m_dimtmove);
  all(m_dimjust, m_dimsd1, m_dimsd2, m_dimtolj, m_dimtzin, m_dimaltz, m_dimalttz, m_dimupt, m_dimatfit);
  if (fromAC21) all(m_dimfxlon);
  if (file.isFrom(KvDb::vAC24)) all(m_dimtxtdirection, m_dimaltmzf, m_dimaltmzs, m_dimmzf, m_dimmzs);
  all(m_dimlwd, m_dimlwe);
  // No variable stands behind this value, but it has its place in the order of the fields, and a
  // reader must consume it as well.
  file.value(false);
  all(m_dimtxsty, m_dimldrblk, m_dimblk, m_dimblk1, m_dimblk2);
  if (fromAC21) all(m_dimltype, m_dimltex1, m_dimltex2);
}

void KvDbDimStyleTableRecord::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbSymbolTableRecord::dwgOutFields(filer);
  implOf<Impl>(this)->fileFields(KvDwgFields::writer(filer));
}

KvResult KvDbDimStyleTableRecord::dwgInFields(KvDbDwgFiler* filer) {
  const KvResult result = KvDbSymbolTableRecord::dwgInFields(filer);
  // The fields follow those of the base class, so they are read only if those were read
  // successfully.
  if (result == eOk) implOf<Impl>(this)->fileFields(KvDwgFields::reader(filer));
  return result;
}

// --- DXF. The group code determines how a number is stored.

namespace {

// The type of the group code decides the width, not the type of the variable. Numbers are narrowed
// to it, and for a Bool group everything except 0 becomes true. The cases must match those of
// rdDimNumber, or a value would be read in another width than it was written.
void wrDimNumber(KvDbDxfFiler* filer, int code, int number) {
  switch (KvDxfCode::_getType(code)) {
  case KvDxfCode::Bool: return filer->wrBool(code, number != 0);
  case KvDxfCode::Integer8: return filer->wrInt8(code, static_cast<KvInt8>(number));
  case KvDxfCode::Integer32: return filer->wrInt32(code, number);
  default: return filer->wrInt16(code, static_cast<KvInt16>(number));
  }
}

int rdDimNumber(KvDbDxfFiler* filer, int code) {
  switch (KvDxfCode::_getType(code)) {
  case KvDxfCode::Bool: return filer->rdBool();
  case KvDxfCode::Integer8: return filer->rdInt8();
  case KvDxfCode::Integer32: return filer->rdInt32();
  default: return filer->rdInt16();
  }
}

// Reals with these two codes are written with all digits, unlike the other reals.
constexpr int kDimaltf = 143, kDimlfac = 144;

template<class T> void wrDimGroup(KvDbDxfFiler* filer, int code, const T& value) {
  if constexpr (kIsDimId<T>) {
    // If the record is erased, the whole group is left out, so that no reference to it gets into
    // the output.
    if (const KvDbObjectId record = kvdbRecordForFiler(filer, value); !record.isErased())
      filer->wrObjectId(code, record);
  } else if constexpr (std::is_same_v<T, KvCmColor>)
    wrDimNumber(filer, code, value.indexToFile());
  else if constexpr (std::is_same_v<T, KvString>)
    filer->wrString(code, value);
  else if constexpr (std::is_same_v<T, double>)
    KvDxfCode::_getType(code) == KvDxfCode::Angle
        ? filer->wrAngle(code, value)
        : filer->wrDouble(code, value, code == kDimaltf || code == kDimlfac ? filer->kAllDigits : -1);
  else
    wrDimNumber(filer, code, static_cast<int>(value));
}

// Meant for the codes of ids only: 340 is a text style, other codes below 345 are blocks, such as
// 342, and the rest are linetypes, such as 346.
const KvRxClass* classForDimGroup(int code) {
  return code == 340  ? KvDbTextStyleTableRecord::desc()
         : code < 345 ? KvDbBlockTableRecord::desc()
                      : KvDbLinetypeTableRecord::desc();
}

template<class T> void rdDimGroup(KvDbDxfFiler* filer, int code, T& value) {
  if constexpr (kIsDimId<T>) {
    const KvDbObjectId id = filer->rdObjectId();
    // A null id or one that does not fit the expected class leaves the previous value in place.
    if (!id.isNull() && kvdbFitsReference(filer, id, classForDimGroup(code))) value = id;
  } else if constexpr (std::is_same_v<T, KvCmColor>) {
    // If a true color has 12 as its nearest index, a list with 12 leaves it unchanged, while a
    // list with 5 replaces it by index 5.
    const int index = rdDimNumber(filer, code);
    // Lists of values contain the index that is nearest to a true colour.
    if (filer->filerType() == KvDbFiler::kBagFiler && value.isByColor() && index == value.indexToFile()) return;
    // An index outside the permitted range becomes 0, for example -3. The check must precede the
    // cast, which would turn -3 into 65533.
    value.setColorIndex(static_cast<KvUInt16>(index < 0 || index > KvCmColor::MaxColorIndex ? 0 : index));
  } else if constexpr (std::is_same_v<T, KvString>)
    filer->rdString(value);
  else if constexpr (std::is_same_v<T, double>)
    value = KvDxfCode::_getType(code) == KvDxfCode::Angle ? filer->rdAngle() : filer->rdDouble();
  else
    value = static_cast<T>(rdDimNumber(filer, code));
}

// Old files contain the names of arrowhead blocks, which are read after the tables.
class ArrowNameResolver : public DxfLoadResolver {
public:
  ArrowNameResolver(const KvDbObjectId& style, int code, const KvString& name)
      : m_styleId(style), m_code(code), m_name(name) {}
  // The style is opened by its id only now, since it may have been erased between reading and
  // resolving. In that case the name is dropped.
  void resolve() override {
    const auto style = KvDbDimStyleTableRecord::cast(m_styleId.openObject(KvDb::kForWrite));
    if (style.isNull()) return;
    writing<KvDbDimStyleTableRecordImpl>(style)->setByDxfCode(m_code, KvResBuf::newRb(1, m_name), style->database());
  }

private:
  KvDbObjectId m_styleId;
  int m_code;
  KvString m_name;
};

void rdArrowName(KvDbDxfFiler* filer, int code, const KvDbObjectId& style) {
  const KvString name = filer->rdString();
  const KvSmartPtr<DxfLoadResolver> resolver = KvRxObjectImpl<ArrowNameResolver>::createObject(style, code, name);
  KvDbDxfLoader* const loader = filer->controller() ? filer->controller()->castToDxfLoader() : nullptr;
  // With a loader, the name waits until the blocks exist. Without one nothing would call the
  // resolver later, so it is resolved at once.
  loader ? loader->addResolver(resolver) : resolver->resolve();
}

} // namespace

void KvDbDimStyleTableRecordImpl::dxfOutValues(KvDbDxfFiler* filer) const {
  const KvDb::DwgVersion version = filer->dwgVersion();
// Expands to one statement for each variable in the list, so the list also determines the order of
// the groups in the file.
#define KV_DIM(N, T, Dxf, ...)                                                                                         \
  if (isDimCodeFiled(Dxf, KvDb::kDxf, version)) wrDimGroup(filer, Dxf, m_dim##N);
#include "Variables/DimensionVariables.def"
}

bool KvDbDimStyleTableRecordImpl::dxfInValue(KvDbDxfFiler* filer, int code) {
  // These groups are accepted but their values are not used, because isDimCodeFiled treats them as
  // not filed in DXF. This must come before the switch.
  if (code >= 295 && code <= 298) return true;
  // In newer files groups 270 and 287 are claimed as well, so that they are not reported as
  // unknown, but their values are not used.
  const bool isOld = filer->dwgVersion() <= KvDb::vAC14; // newer files may also contain these two in their parts
  switch (code) {
#define KV_DIM(N, T, Dxf, ...)                                                                                         \
  case Dxf:                                                                                                            \
    rdDimGroup(filer, Dxf, m_dim##N);                                                                                  \
    return true;
#include "Variables/DimensionVariables.def"
  case 5:
  case 6:
  case 7: rdArrowName(filer, code, objectId()); return true;
  case 270:
    if (isOld) setDimunit(rdDimNumber(filer, code));
    return true;
  case 287:
    if (isOld) setDimfit(rdDimNumber(filer, code));
    return true;
  default: return false;
  }
}

void KvDbDimStyleTableRecord::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbSymbolTableRecord::dxfOutFields(filer);
  implOf<Impl>(this)->dxfOutValues(filer);
}

KvResult KvDbDimStyleTableRecord::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbSymbolTableRecord::dxfInFields(filer); failed != eOk) return failed;
  // Without the subclass marker, the style keeps the values it has.
  if (!filer->enterSubclass(desc()->name())) return eOk;
  Impl* impl = implOf<Impl>(this);
  if (!isDBRO() && filer->database()) // a list of values can be from another drawing
    impl->keepIds(KvDbSystemInternals::getImpl(filer->database())->drawingIds());
  // The first group 70 finds hasFlags false and goes to dxfInNameOrFlags. The exchange sets it to
  // true, so a second 70 skips that function and reaches dxfInValue as the fill color. Other codes
  // do not touch hasFlags, because the condition stops before the exchange.
  for (bool hasFlags = false; !filer->atEOF();) {
    const int code = filer->nextItem();
    // has the same code as the flags, but follows them
    const bool isFillColor = code == 70 && std::exchange(hasFlags, true);
    if ((isFillColor || !impl->dxfInNameOrFlags(filer, code)) && !impl->dxfInValue(filer, code))
      filer->reportUnknownGroup();
  }
  return eOk;
}

void KvDbDimStyleTableRecord::dxfOutFields_R12(KvDbDxfFiler* filer) const {
  const Impl* impl = reading<Impl>(this);
  KvDbSymbolTableRecord::dxfOutFields_R12(filer);
  // The three arrowheads are written as names under codes 5, 6 and 7, in this order. In reading,
  // dxfInValue passes the same codes to rdArrowName.
  int code = 5;
  for (const KvDbObjectId arrow : {impl->dimblk(), impl->dimblk1(), impl->dimblk2()})
    filer->wrString(code++, kvdbNameForFiler(filer, arrow));
  impl->dxfOutValues(filer);
}

KvResult KvDbDimStyleTableRecord::dxfInFields_R12(KvDbDxfFiler* filer) {
  Impl* impl = writing<Impl>(this);
  impl->setDimtxsty(KvDbSymUtil::textStyleStandardId(database())); // these files do not contain a text style
  // Here each group 70 is offered to the flags first, since the fill color is not filed in this
  // version. Groups that neither function knows are passed over without a report.
  while (!filer->atEndOfObject() && !filer->atExtendedData())
    if (const int code = filer->nextItem(); !impl->dxfInNameOrFlags(filer, code)) impl->dxfInValue(filer, code);
  return eOk;
}

// --- round trip: one group for each value that the file does not support, with the name of its variable

namespace {

// In the round trip record the group code follows from the C++ type, not from the variable, which
// is identified by its name. Writer and reader share this constant. Colors do not use it, because
// they need two groups.
template<class T>
constexpr int kDimRoundTripCode = kIsDimId<T>                   ? 340
                                  : std::is_same_v<T, KvString> ? 1
                                  : std::is_same_v<T, double>   ? 40
                                                                : 90;

template<class T> void keepDimValue(KvRoundTripWriter& out, const KvChar* name, const T& value) {
  if constexpr (kIsDimId<T>)
    out.idGroup(name, kDimRoundTripCode<T>, value);
  else if constexpr (std::is_same_v<T, KvCmColor>)
    out.key(name).value(90, static_cast<KvInt32>(value.color())).value(1, value.getDictionaryKey());
  else
    out.group(name, kDimRoundTripCode<T>, value);
}

// If `isFiled` is true, the file also contains the variable, and another program may have changed it there.
template<class T> void takeDimValue(KvRoundTripReader& in, const KvChar* name, T& value, bool isFiled) {
  if constexpr (std::is_same_v<T, KvCmColor>) {
    KvUInt32 word = 0;
    KvString names;
    if (!in.group(name, 90, word) || !in.value(1, names)) return;
    KvCmColor kept;
    kept.setColor(word);
    if (!names.isEmpty()) kept.setNamesFromDictionaryKey(names);
    // If the file has the color as an index, the kept color returns only while the indexes still
    // agree. A kept true color with index 12 replaces 12, but if the file now says 30, the newer
    // 30 stays.
    if (!isFiled || kept.indexToFile() == value.indexToFile()) value = kept;
  } else if (std::conditional_t<kIsDimId<T>, KvDbObjectId, T> kept{};
             in.group(name, kDimRoundTripCode<T>, kept) && !isFiled)
    value = kept;
}

// For a color the compiler prefers the ordinary function to the template. The template exists so
// that the expression in decomposeForSave compiles for variables of every type.
template<class T> bool isTrueDimColor(const T&) { return false; }
bool isTrueDimColor(const KvCmColor& color) { return color.isByColor(); }

} // namespace

void KvDbDimStyleTableRecordImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  KvDbSymbolTableRecordImpl::decomposeForSave(object, type, version);
  if (version <= KvDb::vAC12 || !kvdbSavesRoundTrip(object)) return;
  // DXF, and DWG before AC18, reduce a color to its index, so a true color must be kept in
  // addition.
  const bool hasOnlyIndexes = type != KvDb::kDwg || version < KvDb::vAC18;
  KvRoundTripWriter out(object);
// A filed variable needs the record only if it is a true color that the file reduces to an index.
// One that is not filed is kept if it differs from its English default. A variable with code 290
// thus gets an entry in AC18 if changed, but none in AC21.
#define KV_DIM(N, T, Dxf, ...)                                                                                         \
  if (isDimCodeFiled(Dxf, type, version) ? hasOnlyIndexes && isTrueDimColor(m_dim##N)                                  \
                                         : !(m_dim##N == defValDim##N(KvDb::kEnglish)))                                \
    keepDimValue(out, L"dim" #N, m_dim##N);
#include "Variables/DimensionVariables.def"
  out.append();
}

void KvDbDimStyleTableRecordImpl::composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                                                 KvDbAuditInfo* auditInfo) {
  KvDbSymbolTableRecordImpl::composeForLoad(object, type, version, auditInfo);
  // A style from DXF may have no text style, and gets the standard one here.
  if (type != KvDb::kDwg && m_dimtxsty.isNull()) m_dimtxsty = KvDbSymUtil::textStyleStandardId(database());
  KvRoundTripReader in(object);
  if (!in.hasRecord()) return;
// Type and version must be those of the file, so that isDimCodeFiled gives the same answer as in
// saving.
#define KV_DIM(N, T, Dxf, ...) takeDimValue(in, L"dim" #N, m_dim##N, isDimCodeFiled(Dxf, type, version));
#include "Variables/DimensionVariables.def"
  in.finish();
}
