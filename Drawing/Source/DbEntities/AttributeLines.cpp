#include "AttributeLines.h"

#include "Classes/UnreadData.h"
#include "DbObjectName.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "Host/HostReports.h"
#include <string_view>

static KvInt64 lookOf(const KvDbTextImpl& text) {
  const KvTextValues::Placement& place = text.m_place;
  size_t hash = std::hash<std::wstring_view>()(text.m_text.c_str());
  for (const double value :
       {place.position.x, place.position.y, place.rotation, place.height, place.widthFactor, text.m_alignmentPoint.x,
        text.m_alignmentPoint.y, text.m_elevation, text.m_oblique, text.m_normal.x, text.m_normal.y, text.m_normal.z,
        double(text.m_generation), double(text.m_horizontalMode), double(text.m_verticalMode)})
    hash = hash * 31 + std::hash<double>()(value);
  return static_cast<KvInt64>(hash);
}

void KvAttributeLines::rememberTextValues(const KvDbTextImpl& text) {
  if (!m_pKept) return;
  m_pKept->look = lookOf(text);
  m_pKept->style = text.styleId();
}

bool KvAttributeLines::canBeSavedTo(const KvDbFiler* file, KvDb::SaveType type, const KvDbTextImpl& text) const {
  if (!m_pKept) return false;
  const bool isUnchanged = m_pKept->look == lookOf(text) && m_pKept->style == text.styleId();
  if (isUnchanged && kvdbUnreadFitsFile(m_pKept->stuff, type, file->dwgVersion())) return true;
  KvDbBaseHostAppServices& host = kvdbHostOf(text.database());
  host.warning(host.formatMessage(msgWrittenAsOneLine, kvDbGetObjectIdName(text.objectId())));
  return false;
}

// --- DWG

void KvAttributeLines::fileFields(KvDwgFields& file, const KvDbTextImpl& text, unsigned lastBits, unsigned lastTexts) {
  if (!file.filer()->isFile()) return fileInMemory(file);
  if (file.isReading()) m_pKept.reset();
  const bool isWritten = canBeSavedTo(file.filer(), KvDb::kDwg, text);
  if (!file.isFrom(KvDb::vAC32)) return;
  const KvUInt8 form = file.value(isWritten ? m_pKept->form : kSingleLine);
  if (form <= kSingleLine) return;
  if (isWritten) return file.bits().wrUnknownData(m_pKept->stuff);
  m_pKept = std::make_unique<Kept>();
  m_pKept->form = form;
  file.bits().rdUnknownDataBefore(m_pKept->stuff, lastBits, lastTexts);
}

void KvAttributeLines::fileInMemory(KvDwgFields& file) {
  if (!file.value(m_pKept != nullptr)) {
    if (file.isReading()) m_pKept.reset();
    return;
  }
  if (!m_pKept) m_pKept = std::make_unique<Kept>();
  KvDbDwgFiler* const filer = file.filer();
  file(m_pKept->form, m_pKept->look);
  file.hardPointer(m_pKept->style);
  file.isReading() ? kvdbDwgInUnread(filer, m_pKept->stuff) : kvdbDwgOutUnread(filer, m_pKept->stuff);
}

// --- DXF. Filers in memory do not get these groups, and reading from them keeps the existing ones.

void KvAttributeLines::dxfInGroup(KvDbDxfFiler* filer, int code) {
  if (!filer->isFile()) return;
  if (!m_pKept) {
    m_pKept = std::make_unique<Kept>();
    kvdbBeginUnreadGroups(filer, m_pKept->stuff);
  }
  kvdbKeepUnreadGroup(filer, code, m_pKept->stuff);
}

void KvAttributeLines::dxfInPart(KvDbDxfFiler* filer) {
  const int marker = filer->atEmbeddedObjectStart() ? 101 : filer->atSubclassData(L"AcDbXrecord") ? 100 : 0;
  if (!marker) {
    if (filer->isFile()) m_pKept.reset(); // the previous groups only mean that there is one line
    return;
  }
  dxfInGroup(filer, marker);
  while (!filer->atEndOfObject() && !filer->atExtendedData()) dxfInGroup(filer, filer->nextItem());
}

void KvAttributeLines::dxfOut(KvDbDxfFiler* filer, const KvDbTextImpl& text) const {
  if (filer->isFile() && canBeSavedTo(filer, KvDb::kDxf, text))
    for (const KvUnreadGroup& group : kvdbUnreadGroups(m_pKept->stuff)) group.dxfOut(filer);
}
