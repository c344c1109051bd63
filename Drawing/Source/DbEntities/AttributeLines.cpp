/*
 * Carries the unread data of the form with several lines from one file to the next. Reading fills
 * m_pKept from DWG fields or DXF groups, and rememberTextValues then records how the single line
 * looked at that time. Saving compares that record with the current text, and writes the data back
 * only if both agree. Filers in memory take another path: for DWG the record travels with the
 * data, and for DXF nothing is written.
 */
#include "AttributeLines.h"

#include "Classes/UnreadData.h"
#include "DbObjectName.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "Host/HostReports.h"
#include <algorithm>
#include <cmath>

KvAttributeLines::Look::Look(const KvDbTextImpl& text) : content(text.m_text), style(text.styleId()) {
  const KvTextValues::Placement& place = text.m_place;
  // Values that follow from others are replaced by zeros, so that recalculating them does not look
  // like a change. The position only counts if the text is fitted between two points or has no
  // justification.
  const bool isFitted = text.isBetweenPoints(), hasPosition = isFitted || !text.isJustified();
  const KvGePoint2d position = hasPosition ? place.position : KvGePoint2d(),
                    alignment = text.isJustified() ? text.m_alignmentPoint : KvGePoint2d();
  // A vector is compared instead of the angle, so that rotations of 0 and a full turn are alike.
  // Between two points, the direction follows from the points.
  const KvGeVector2d direction = isFitted ? KvGeVector2d() : KvGeVector2d(1, 0).rotateBy(place.rotation);
  values = {position.x,
            position.y,
            alignment.x,
            alignment.y,
            direction.x,
            direction.y,
            text.m_horizontalMode == KvDb::kTextAligned ? 0 : place.height,
            text.m_horizontalMode == KvDb::kTextFit ? 0 : place.widthFactor,
            text.m_elevation,
            text.m_oblique,
            text.m_normal.x,
            text.m_normal.y,
            text.m_normal.z,
            double(text.m_generation),
            double(text.m_horizontalMode),
            double(text.m_verticalMode)};
}

bool KvAttributeLines::Look::isLike(const Look& other) const {
  constexpr double kRounding = 0x1p-20;
  // The limit is absolute, about 0.00000095. A NaN is never close to anything, so a text with one
  // counts as changed.
  const auto isClose = [](double a, double b) { return std::abs(a - b) < kRounding; };
  return content == other.content && style == other.style && std::ranges::equal(values, other.values, isClose);
}

void KvAttributeLines::rememberTextValues(const KvDbTextImpl& text) {
  // Without this call, the look would still have its initial empty values, and the data would be
  // rejected when saving.
  if (m_pKept) m_pKept->look = Look(text);
}

bool KvAttributeLines::canBeSavedTo(const KvDbFiler* file, KvDb::SaveType type, const KvDbTextImpl& text) const {
  if (!m_pKept) return false;
  if (m_pKept->look.isLike(Look(text)) && kvdbUnreadFitsFile(m_pKept->stuff, type, file->dwgVersion())) return true;
  KvDbBaseHostAppServices& host = kvdbHostOf(text.database());
  host.warning(host.formatMessage(msgWrittenAsOneLine, kvDbGetObjectIdName(text.objectId())));
  return false;
}

// --- DWG

void KvAttributeLines::fileFields(KvDwgFields& file, const KvDbTextImpl& text, unsigned lastBits, unsigned lastTexts) {
  if (!file.filer()->isFile()) return fileInMemory(file);
  // With nothing kept, canBeSavedTo returns false without a warning, so reading passes through the
  // same lines as writing.
  if (file.isReading()) m_pKept.reset();
  // This comes before the version test because files before AC1032 have no byte for the form, but
  // losing the lines still needs the warning.
  const bool isWritten = canBeSavedTo(file.filer(), KvDb::kDwg, text);
  if (!file.isFrom(KvDb::vAC32)) return;
  const KvUInt8 form = file.value(isWritten ? m_pKept->form : kSingleLine);
  if (form <= kSingleLine) return;
  if (isWritten) return file.bits().wrUnknownData(m_pKept->stuff);
  m_pKept = std::make_unique<Kept>();
  m_pKept->form = form;
  // The data does not state its own length here. Its end is found from the bits and texts that
  // follow it, so the caller's counts must match the fields it reads afterwards.
  file.bits().rdUnknownDataBefore(m_pKept->stuff, lastBits, lastTexts);
}

void KvAttributeLines::fileInMemory(KvDwgFields& file) {
  // The flag comes first and tells the reader whether anything follows. The look is filed too, so
  // that a copy can still recognise changes.
  if (!file.value(m_pKept != nullptr)) {
    if (file.isReading()) m_pKept.reset();
    return;
  }
  if (!m_pKept) m_pKept = std::make_unique<Kept>();
  KvDbDwgFiler* const filer = file.filer();
  file(m_pKept->form, m_pKept->look.content);
  for (double& value : m_pKept->look.values) file(value);
  file.hardPointer(m_pKept->look.style);
  file.isReading() ? kvdbDwgInUnread(filer, m_pKept->stuff) : kvdbDwgOutUnread(filer, m_pKept->stuff);
}

// --- DXF. Filers in memory do not get these groups, and reading from them keeps the existing ones.

void KvAttributeLines::dxfInGroup(KvDbDxfFiler* filer, int code) {
  if (!filer->isFile()) return;
  // The first group starts the data, and later ones are added to it, whether they come from the
  // tag or from the separate part.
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
  // The group that starts the part is kept as well, so that dxfOut writes it back in front of the
  // others.
  dxfInGroup(filer, marker);
  while (!filer->atEndOfObject() && !filer->atExtendedData()) dxfInGroup(filer, filer->nextItem());
}

void KvAttributeLines::dxfOut(KvDbDxfFiler* filer, const KvDbTextImpl& text) const {
  if (filer->isFile() && canBeSavedTo(filer, KvDb::kDxf, text))
    for (const KvUnreadGroup& group : kvdbUnreadGroups(m_pKept->stuff)) group.dxfOut(filer);
}
