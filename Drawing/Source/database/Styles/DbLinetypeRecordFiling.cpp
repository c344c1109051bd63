// Writing and reading linetypes.
#include "DbDatabase.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbHostAppServices.h"
#include "DbLinetypeTableRecordImpl.h"
#include "DbObjectName.h"
#include "DbRoot/KvAuditInfo.h"
#include "Host/HostReports.h"
#include <algorithm>
#include <cstring>
#include <utility>

using Impl = KvDbLinetypeTableRecordImpl;
using Dash = KvGiLinetypeDash;

// --- the texts of a linetype in DWG files. They are stored one after another in an area of fixed size, and each ends
// with a zero. A dash contains the position of its text, in characters.

namespace {

class DashTexts {
public:
  explicit DashTexts(const KvDbFiler* filer)
      : m_pFiler(filer), m_isUtf16(filer->dwgVersion() > KvDb::vAC18), m_unit(m_isUtf16 ? 2 : 1),
        m_size(m_isUtf16 ? 512 : 256), m_codePage(pageOf(filer->database())) {}

  void read(KvDbDwgFiler* filer) { filer->rdBytes(m_area, m_size); }
  void write(KvDbDwgFiler* filer) const { filer->wrBytes(m_area, m_size); }

  // The last character of the area is always zero. A text that does not fit gets this position, so that an empty text
  // is read.
  KvUInt16 add(const KvString& text) {
    const std::u16string units = m_isUtf16 ? text.toUtf16() : std::u16string();
    const KvAnsiString bytes = m_isUtf16 ? KvAnsiString() : KvAnsiString(text, m_codePage);
    const size_t length = m_isUtf16 ? units.size() * 2 : static_cast<size_t>(bytes.getLength()), len = length + m_unit;
    KvUInt8 *const pbuff = m_area + m_end, *const pbuffEnd = m_area + m_size;
    KV_ASSERT(pbuff + len < pbuffEnd);
    if (len >= m_size - m_end) {
      kvdbWarnOfLoss(m_pFiler, msgDashTextLost);
      return static_cast<KvUInt16>(m_size / m_unit - 1);
    }
    std::memcpy(pbuff, m_isUtf16 ? static_cast<const void*>(units.data()) : bytes.c_str(), length);
    const size_t start = std::exchange(m_end, m_end + len);
    return static_cast<KvUInt16>(start / m_unit);
  }

  // Returns the text at a position. It ends at the end of the area at the latest, and is empty if the position is not
  // in the area.
  KvString at(KvUInt16 place) const {
    const size_t start = std::min(place * m_unit, m_size);
    size_t end = start;
    while (end < m_size && (m_area[end] || (m_isUtf16 && m_area[end + 1]))) end += m_unit;
    if (m_isUtf16) return KvString::fromUtf16(m_area + start, (end - start) / 2);
    const KvString text(reinterpret_cast<const char*>(m_area) + start, static_cast<int>(end - start), m_codePage);
    return KvCharMapper::convertCIFcoding(text); // "\U+XXXX" is a character that is not in the code page
  }

private:
  static KvCodePageId pageOf(const KvDbDatabase* database) { // a code page in which texts end with a zero byte
    const KvCodePageId page = database ? database->getDWGCODEPAGE() : kCpUndefined;
    return page == kCpUtf16 ? kCpAnsi1252 : kvCodePageForFiles(page);
  }

  const KvDbFiler* const m_pFiler;
  const bool m_isUtf16;
  const size_t m_unit, m_size;
  const KvCodePageId m_codePage;
  size_t m_end = 0;
  KvUInt8 m_area[512] = {};
};

bool hasText(const Dash& dash) { return dash.has(Dash::kHasText); }

void writeDash(KvDbDwgFiler* filer, const Dash& dash, KvUInt16 shapeCode) {
  filer->wrDouble(dash.length);
  filer->wrInt16(static_cast<KvInt16>(shapeCode));
  filer->wrVector2d(dash.shapeOffset);
  filer->wrDouble(dash.shapeScale);
  filer->wrDouble(dash.shapeRotation);
  filer->wrInt16(static_cast<KvInt16>(dash.flags));
  filer->wrHardPointerId(dash.styleId);
}

Dash readDash(KvDbDwgFiler* filer) {
  Dash dash;
  dash.length = filer->rdDouble();
  dash.shapeNumber = static_cast<KvUInt16>(filer->rdInt16());
  dash.shapeOffset = filer->rdVector2d();
  dash.shapeScale = filer->rdDouble();
  dash.shapeRotation = filer->rdDouble();
  dash.flags = static_cast<KvUInt16>(filer->rdInt16());
  dash.styleId = filer->rdHardPointerId();
  return dash;
}

// Filers in memory get each text with its dash, and all values of a dash, so that undo restores everything.
void writeDashes(KvDbDwgFiler* filer, const KvGiLinetype::Dashes& dashes) {
  if (!filer->isFile()) {
    for (const Dash& dash : dashes) {
      writeDash(filer, dash, dash.shapeNumber);
      filer->wrString(dash.text);
    }
    return;
  }
  DashTexts texts(filer);
  for (const Dash& dash : dashes) writeDash(filer, dash, hasText(dash) ? texts.add(dash.text) : dash.shapeNumber);
  if (filer->dwgVersion() <= KvDb::vAC18 || std::any_of(dashes.begin(), dashes.end(), hasText)) texts.write(filer);
}

KvGiLinetype::Dashes readDashes(KvDbDwgFiler* filer, KvUInt32 count) {
  const bool isFile = filer->isFile();
  KvGiLinetype::Dashes dashes;
  for (; count > 0; --count) {
    dashes.append(readDash(filer));
    if (!isFile) dashes.last().text = filer->rdString();
  }
  const bool hasTexts = std::any_of(dashes.begin(), dashes.end(), hasText);
  if (!isFile || (!hasTexts && filer->dwgVersion() > KvDb::vAC18)) return dashes;
  DashTexts texts(filer);
  texts.read(filer);
  for (Dash& dash : dashes)
    if (hasText(dash)) dash.text = texts.at(std::exchange(dash.shapeNumber, KvUInt16(0)));
  return dashes;
}

// A linetype of an xref cannot be used if text styles of its dashes are missing. Erases it and returns eWasErased. An
// audit that fixes errors removes its dashes instead.
KvResult checkStyles(KvDbLinetypeTableRecord* record, KvDbDwgFiler* filer) {
  Impl* impl = implOf<Impl>(record);
  const KvGiLinetype::Dashes& dashes = impl->dashes();
  const auto lacksStyle = [](const Dash& dash) { return hasText(dash) && !dash.styleId; };
  if (!record->isDependent() || std::none_of(dashes.begin(), dashes.end(), lacksStyle)) return eOk;
  KvDbAuditInfo* audit = filer->getAuditInfo();
  if (audit) audit->errorsFound(1);
  if (!audit || !audit->fixErrors()) {
    (void)record->erase(true);
    return eWasErased;
  }
  impl->restoreName(kvDbGenerateName(record->objectId(), &kvdbHostOf(record->database())));
  impl->setDashes({});
  audit->errorsFixed(1);
  return eOk;
}

} // namespace

// --- DWG

void KvDbLinetypeTableRecord::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbSymbolTableRecord::dwgOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  filer->wrString(impl->m_comments);
  filer->wrDouble(filer->isFile() ? impl->patternLength() : impl->storedPatternLength());
  filer->wrUInt8(static_cast<KvUInt8>(impl->m_alignment));
  filer->wrUInt8(static_cast<KvUInt8>(impl->dashes().size()));
  writeDashes(filer, impl->dashes());
}

KvResult KvDbLinetypeTableRecord::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbSymbolTableRecord::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  impl->m_comments = filer->rdString();
  impl->setPatternLength(filer->rdDouble());
  impl->m_alignment = static_cast<char>(filer->rdUInt8());
  const KvUInt8 count = filer->rdUInt8();
  impl->setDashes(readDashes(filer, count));
  return filer->isFile() ? checkStyles(this, filer) : eOk;
}

// --- DXF

namespace {

constexpr KvUInt32 kMostInDwg = 255;

KvUInt32 writeHead(KvDbDxfFiler* filer, const Impl& impl) { // returns the number of dashes that follow
  const KvUInt32 count = std::min(impl.dashes().size(), Impl::kMostInDxf);
  filer->wrString(3, impl.m_comments);
  filer->wrInt16(72, impl.m_alignment);
  filer->wrInt16(73, static_cast<KvInt16>(count));
  if (count < impl.dashes().size()) kvdbWarnOfLoss(filer, msgDashesLost);
  filer->wrDouble(40, impl.patternLength());
  return count;
}

void writeDash(KvDbDxfFiler* filer, const Dash& dash) {
  filer->wrDouble(49, dash.length);
  filer->wrInt16(74, static_cast<KvInt16>(dash.flags));
  if (dash.flags == 0) return;
  filer->wrInt16(75, static_cast<KvInt16>(hasText(dash) ? 0 : dash.shapeNumber));
  filer->wrObjectId(340, dash.styleId);
  filer->wrDouble(46, dash.shapeScale, filer->kAllDigits);
  filer->wrAngle(50, dash.shapeRotation);
  filer->wrDouble(44, dash.shapeOffset.x);
  filer->wrDouble(45, dash.shapeOffset.y);
  if (hasText(dash)) filer->wrString(9, dash.text);
}

bool readHead(KvDbDxfFiler* filer, int code, Impl& impl) { // returns false for other groups
  switch (code) {
  case 3: impl.m_comments = filer->rdString(); return true;
  case 72: impl.m_alignment = static_cast<char>(filer->rdInt16()); return true;
  case 40: impl.setPatternLength(filer->rdDouble()); return true;
  case 73: return true; // the dashes are counted when they are read
  default: return impl.dxfInNameOrFlags(filer, code);
  }
}

bool readDash(KvDbDxfFiler* filer, int code, Dash& dash) {
  switch (code) {
  case 74: dash.flags = static_cast<KvUInt16>(filer->rdInt16()); return true;
  case 75: dash.shapeNumber = static_cast<KvUInt16>(filer->rdInt16()); return true;
  case 340: dash.styleId = filer->rdObjectId(); return true;
  case 46: dash.shapeScale = filer->rdDouble(); return true;
  case 50: dash.shapeRotation = filer->rdAngle(); return true;
  case 44: dash.shapeOffset.x = filer->rdDouble(); return true;
  case 45: dash.shapeOffset.y = filer->rdDouble(); return true;
  case 9: dash.text = filer->rdString(); return true;
  default: return false;
  }
}

} // namespace

void KvDbLinetypeTableRecord::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbSymbolTableRecord::dxfOutFields(filer);
  const Impl& impl = *implOf<Impl>(this);
  const KvUInt32 count = writeHead(filer, impl);
  for (KvUInt32 i = 0; i < count; ++i) writeDash(filer, impl.dashes()[i]);
}

void KvDbLinetypeTableRecord::dxfOutFields_R12(KvDbDxfFiler* filer) const {
  KvDbSymbolTableRecord::dxfOutFields_R12(filer);
  const Impl& impl = *implOf<Impl>(this);
  const KvUInt32 count = writeHead(filer, impl);
  for (KvUInt32 i = 0; i < count; ++i) filer->wrDouble(49, impl.dashes()[i].length);
}

KvResult KvDbLinetypeTableRecord::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbSymbolTableRecord::dxfInFields(filer); failed != eOk) return failed;
  if (!filer->enterSubclass(desc()->name())) return eOk;
  Impl* impl = implOf<Impl>(this);
  KvGiLinetype::Dashes dashes;
  Dash beforeFirst;
  while (!filer->atEOF()) {
    const int code = filer->nextItem();
    if (code == 49) {
      if (dashes.size() == kMostInDwg) return eInvalidInput;
      dashes.append(Dash());
      dashes.last().length = filer->rdDouble();
    } else if (!readHead(filer, code, *impl) &&
               !readDash(filer, code, dashes.isEmpty() ? beforeFirst : dashes.last())) {
      filer->reportUnknownGroup();
    }
  }
  if (filer->isFile()) impl->verifyXrefDepFlagFromDXF();
  impl->setDashes(dashes);
  return eOk;
}

KvResult KvDbLinetypeTableRecord::dxfInFields_R12(KvDbDxfFiler* filer) {
  Impl* impl = writing<Impl>(this);
  KvGiLinetype::Dashes dashes;
  KvUInt32 count = 0;
  while (!filer->atEndOfObject() && !filer->atExtendedData()) {
    const int code = filer->nextItem();
    if (code == 73)
      dashes.resize(std::min<KvUInt32>(static_cast<KvUInt16>(filer->rdInt16()), Impl::kMostDashes));
    else if (code == 49 && count < Impl::kMostDashes)
      // Throws KvError_InvalidIndex if there are more dashes than group 73 has announced.
      dashes[count++].length = filer->rdDouble();
    else
      readHead(filer, code, *impl);
  }
  dashes.resize(count);
  if (count > 0) impl->setPatternLength(0); // calculates it as the sum of the dashes
  impl->setDashes(dashes);
  if (filer->isFile()) impl->verifyXrefDepFlagFromDXF();
  return eOk;
}
