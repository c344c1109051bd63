// Writing and reading texts.
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "DbSymUtl.h"
#include "Files/IdsInFiles.h"
#include "Host/HostReports.h"
#include "DbTextImpl.h"

// --- DWG

void KvDbTextImpl::fileFields(KvDwgFields& file) {
  // The same calls write and read, so their order is the layout of the data. The style pointer
  // follows the values in both layouts.
  if (file.isPacked()) {
    filePacked(file);
  } else {
    file(m_elevation, m_place.position, m_alignmentPoint, m_normal, m_thickness, m_oblique, m_place.rotation);
    file(m_place.height, m_place.widthFactor, m_text, m_generation, m_horizontalMode, m_verticalMode);
  }
  // When writing, a null style is replaced by the standard one in the file only; m_styleId is left
  // alone.
  KvDbObjectId style = file.isReading() ? KvDbObjectId() : styleId();
  file.hardPointer(style);
  if (!file.isReading()) return;
  m_styleId = style;
  m_isHeightGiven = true;
}

// The first byte specifies which values are omitted.
void KvDbTextImpl::filePacked(KvDwgFields& file) {
  // These are bit numbers, and a set bit means that the value is omitted. If only the rotation
  // differs from its default, the byte is 255 - 8 = 247.
  enum { kElevation, kAlignment, kOblique, kRotation, kWidthFactor, kGeneration, kHorizontal, kVertical };
  const bool isAlignedAtOrigin = m_alignmentPoint.x == 0 && m_alignmentPoint.y == 0;
  const KvUInt8 missing =
      file.value(KvUInt8((m_elevation == 0) << kElevation | isAlignedAtOrigin << kAlignment |
                         (m_oblique == 0) << kOblique | (m_place.rotation == 0) << kRotation |
                         (m_place.widthFactor == 1) << kWidthFactor | (m_generation == 0) << kGeneration |
                         (m_horizontalMode == 0) << kHorizontal | (m_verticalMode == 0) << kVertical));
  const auto has = [=](int value) { return !(missing >> value & 1); };
  // Omitted values must get their defaults, not what the object held before. These defaults have
  // to agree with the conditions above, such as 1 for the width factor. The reset also clears the
  // style and m_isHeightGiven, which fileFields() sets afterwards.
  if (file.isReading()) static_cast<KvTextValues&>(*this) = KvTextValues();

  if (has(kElevation)) file.raw(m_elevation);
  file(m_place.position);
  // The alignment point is filed with reference to the position, which must therefore be known by
  // now.
  if (has(kAlignment)) file.near(m_alignmentPoint, m_place.position);
  file.extrusion(m_normal);
  file.thickness(m_thickness);
  if (has(kOblique)) file.raw(m_oblique);
  if (has(kRotation)) file.raw(m_place.rotation);
  // The height has no bit in the first byte and is present in each packed text.
  file.raw(m_place.height);
  if (has(kWidthFactor)) file.raw(m_place.widthFactor);
  file(m_text);
  if (has(kGeneration)) file(m_generation);
  if (has(kHorizontal)) file(m_horizontalMode);
  if (has(kVertical)) file(m_verticalMode);
}

// --- DXF

void KvDbTextImpl::dxfOutText(KvDbDxfFiler* filer) const {
  wrSubclass(filer, KvDbText::desc()->name());
  filer->wrDoubleOpt(39, m_thickness, 0);
  filer->wrPoint3d(10, {m_place.position, m_elevation});
  filer->wrDouble(40, m_place.height);
  filer->wrString(1, m_text);
  filer->wrAngleOpt(50, m_place.rotation, 0);
  filer->wrDoubleOpt(41, m_place.widthFactor, 1, filer->kAllDigits);
  filer->wrAngleOpt(51, m_oblique, 0);
  const KvString style = kvdbNameForFiler(filer, styleId());
  // The standard style can be left out, because a text read without a style gets it in repair().
  if (!style.isEmpty() && (style.iCompare(standardStr) != 0 || filer->includesDefaultValues())) filer->wrName(7, style);
  filer->wrInt16Opt(71, m_generation, 0);
  filer->wrInt16Opt(72, m_horizontalMode, 0);
  // For a left-justified text on the baseline, the alignment point has no effect on the placement.
  if (isJustified() || filer->includesDefaultValues()) filer->wrPoint3d(11, {m_alignmentPoint, m_elevation});
  wrNormal(filer, m_normal);
}

void KvDbTextImpl::dxfOutSubclasses(KvDbDxfFiler* filer) const {
  dxfOutText(filer);
  // The same subclass marker is written a second time, and the vertical mode belongs to this
  // second part.
  wrSubclass(filer, KvDbText::desc()->name());
  filer->wrInt16Opt(73, m_verticalMode, 0);
}

void KvDbTextImpl::dxfInSubclasses(KvDbDxfFiler* filer) {
  // One call for each of the two parts that dxfOutSubclasses() writes under the same name.
  rdSubclass(filer, KvDbText::desc()->name(), this);
  rdSubclass(filer, KvDbText::desc()->name(), this);
}

static KvDbObjectId rdTextStyle(KvDbDxfFiler* filer, const KvDbTextImpl* text) {
  // A text that is not yet in a database looks up its style in that of the filer.
  const KvDbDatabase* database = text->database() ? text->database() : filer->database();
  const KvDbObjectId id = database ? filer->rdRecordOf(database->getTextStyleTableId()) : KvDbObjectId();
  // An empty name passes without a report. An unknown name is reported, and the null returned here
  // later resolves to the standard style through styleId().
  if (!id.isNull() || filer->rdString().isEmpty()) return id;
  KvDbBaseHostAppServices& host = kvdbHostOf(database);
  kvdbReportUndefined(filer, text->getObject(), host.formatMessage(msgTextStyleName, filer->rdString()),
                      host.formatMessage(msgSetToText, standardStr));
  return id;
}

KvResult KvDbTextImpl::dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) {
  KvGePoint3d point;
  switch (groupCode) {
  case 1: filer->rdString(m_text); break;
  case 7: m_styleId = rdTextStyle(filer, this); break;
  case 10:
    filer->rdPoint3d(point);
    m_place.position = point.convert2d();
    m_elevation = point.z;
    break;
  case 11:
    filer->rdPoint3d(point);
    // The z coordinate is dropped, since the elevation comes from group 10.
    m_alignmentPoint = point.convert2d();
    break;
  case 40:
    m_place.height = filer->rdDouble();
    m_isHeightGiven = true;
    break;
  case 41: m_place.widthFactor = filer->rdDouble(); break;
  case 50: m_place.rotation = filer->rdAngle(); break;
  case 51: m_oblique = filer->rdAngle(); break;
  // The flags and both modes are stored as they come; repair() later resets modes outside their
  // ranges.
  case 71: m_generation = filer->rdInt16(); break;
  case 72: m_horizontalMode = filer->rdInt16(); break;
  case 73: m_verticalMode = filer->rdInt16(); break;
  default: return KvDbPlanarEntityImpl::dxfReadData(filer, groupCode, graphics);
  }
  return eOk;
}

void KvDbTextImpl::setMissingElevation(double elevation) {
  // Zero counts as missing: an elevation of 0 becomes the given 5, but 3 stays 3.
  if (m_elevation == 0) m_elevation = elevation;
}

void KvDbTextImpl::repair(const KvDbFiler* filer, const KvDbEntity* entity) {
  KvDbPlanarEntityImpl::repair(filer, entity);
  // The replacement for an invalid height is TEXTSIZE if that is positive, otherwise the initial
  // 0.2, which also serves texts without a database.
  const double usual = database() ? database()->getTEXTSIZE() : 0;
  kvdbRepairSize(m_place.height, usual > 0 ? usual : Placement().height, msgHeight, filer, entity);
  kvdbRepairSize(m_place.widthFactor, 1, msgWidth, filer, entity);
  // The modes select branches in placementOf() and are cast to enumerations by the accessors, so a
  // value outside the range falls back to left or baseline.
  if (m_horizontalMode < KvDb::kTextLeft || m_horizontalMode > KvDb::kTextFit) m_horizontalMode = KvDb::kTextLeft;
  if (m_verticalMode < KvDb::kTextBase || m_verticalMode > KvDb::kTextTop) m_verticalMode = KvDb::kTextBase;
  // Storing the style also keeps subSetDatabaseDefaults() from filling in the current one, as it
  // does for a null style.
  if (filer->isFile()) m_styleId = styleId(); // in a file, a missing style means "Standard", not the current style
}
