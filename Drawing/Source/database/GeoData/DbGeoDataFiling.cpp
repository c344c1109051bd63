// Reading and writing locations. Files up to AC1021 have the first version of the record, which has one unit for both
// directions and an angle for north. The second and third version only differ in their number.
#include "DbDxfFiler.h"
#include "DbGeoDataImpl.h"
#include "Filers/DwgFields.h"

using Impl = KvDbGeoDataImpl;

namespace {

// For example, vAC18 gets 1, vAC24 gets 2 and vAC27 gets 3. DWG and DXF both use this choice.
KvInt32 recordVersionFor(const KvDbFiler* filer) {
  const KvDb::DwgVersion version = filer->dwgVersion();
  return version <= KvDb::vAC21 ? 1 : version <= KvDb::vAC24 ? 2 : 3;
}

// Data with any other number are kept unread instead of being interpreted.
bool isKnown(KvInt32 recordVersion) { return 1 <= recordVersion && recordVersion <= 3; }

double degreesOf(double radians) { return radians / std::numbers::pi * 180; }

// --- DWG

void writeTexts(KvDbDwgFiler* filer, std::initializer_list<const KvString*> texts) {
  for (const KvString* text : texts) filer->wrString(*text);
}
void readTexts(KvDbDwgFiler* filer, std::initializer_list<KvString*> texts) {
  for (KvString* text : texts) *text = filer->rdString();
}

// One count serves both point arrays, and the points alternate between source and destination. The
// arrays must therefore have the same length.
void writeMesh(KvDbDwgFiler* filer, const KvGeoMesh& mesh) {
  filer->wrInt32(static_cast<KvInt32>(mesh.sources.size()));
  for (KvUInt32 i = 0; i < mesh.sources.size(); ++i) {
    filer->wrPoint2d(mesh.sources[i]);
    filer->wrPoint2d(mesh.destinations[i]);
  }
  filer->wrInt32(static_cast<KvInt32>(mesh.faces.size()));
  for (const KvGeoMesh::Face& face : mesh.faces)
    for (const KvInt32 corner : face) filer->wrInt32(corner);
}

// Grows with what is read, so a damaged count ends at the end of the data.
KvGeoMesh readMesh(KvDbDwgFiler* filer) {
  // A negative count is an error and not an empty list. Each loop below calls this once, in its
  // initialization, so the count is read just before its items.
  const auto count = [filer] {
    const KvInt32 number = filer->rdInt32();
    if (number < 0) throw KvError(eInvalidInput);
    return number;
  };
  KvGeoMesh mesh;
  for (KvInt32 left = count(); left > 0; --left) {
    mesh.sources.append(filer->rdPoint2d());
    mesh.destinations.append(filer->rdPoint2d());
  }
  for (KvInt32 left = count(); left > 0; --left) {
    KvGeoMesh::Face face;
    for (KvInt32& corner : face) corner = filer->rdInt32();
    mesh.faces.append(face);
  }
  return mesh;
}

// Used for reading and writing alike, so the order of the fields is the same in both directions.
// The old record ends with these fields, while the new one has them before the texts.
void fileEstimation(KvDwgFields file, Impl* impl) {
  file(impl->m_scaleEstimationMethod, impl->m_scaleFactor, impl->m_doSeaLevelCorrection, impl->m_seaLevelElevation,
       impl->m_coordinateProjectionRadius);
}

// Also serves both directions: the KvDwgFields object decides whether the fields are filled or
// written. Moving a field here changes the format for both and makes existing files unreadable.
void fileNew(KvDwgFields file, Impl* impl) {
  file(impl->m_designPoint, impl->m_referencePoint, impl->m_horizontalUnitScale);
  // The unit is filed as a 32-bit integer, whatever type the enumeration has in memory.
  file.as<KvInt32>(impl->m_horizontalUnits);
  file(impl->m_verticalUnitScale);
  file.as<KvInt32>(impl->m_verticalUnits);
  file(impl->m_upDirection, impl->m_northDirection);
  fileEstimation(file, impl);
  file(impl->m_coordinateSystem, impl->m_geoRSSTag, impl->m_observationFrom, impl->m_observationTo,
       impl->m_observationCoverage);
  // The mesh has a variable length, so reading and writing need separate loops.
  if (file.isReading())
    impl->m_mesh = readMesh(file.filer());
  else
    writeMesh(file.filer(), impl->m_mesh);
}

// Other programs expect the values that are written as constants.
void writeOld(KvDbDwgFiler* filer, Impl* impl) {
  const double north = impl->northAngle();
  const KvString empty;
  filer->wrPoint3d(impl->m_referencePoint);
  // Only the horizontal unit is written. A drawing with different units for height gets the
  // horizontal one for both when it is read back.
  filer->wrInt32(impl->m_horizontalUnits);
  filer->wrPoint3d(impl->m_designPoint);
  filer->wrPoint3d({});
  filer->wrVector3d(impl->m_upDirection);
  filer->wrDouble(north);
  filer->wrPoint3d({1, 1, 1});
  writeTexts(filer, {&impl->m_coordinateSystem, &impl->m_geoRSSTag});
  filer->wrDouble(impl->m_horizontalUnitScale);
  writeTexts(filer, {&empty, &empty, &impl->m_observationFrom, &impl->m_observationTo, &impl->m_observationCoverage});
  writeMesh(filer, impl->m_mesh);
  filer->wrBool(true); // the rest follows
  filer->wrBool(false);
  // Both points have the coordinates swapped: a reference point with x = 10 and y = 20 is written
  // as (20, 10), twice.
  for (int i = 0; i < 2; ++i) filer->wrPoint2d({impl->m_referencePoint.y, impl->m_referencePoint.x});
  for (int i = 0; i < 2; ++i) filer->wrInt32(0);
  for (int i = 0; i < 2; ++i) filer->wrPoint2d({});
  filer->wrBool(false);
  // The same angle twice, first in degrees and then in radians: a quarter turn gives 90 and then
  // about 1.5708.
  filer->wrDouble(degreesOf(north));
  filer->wrDouble(north);
  fileEstimation(KvDwgFields::writer(filer), impl);
}
// Follows writeOld() value by value. DWG data carry no marks for single fields, so even values
// that are not needed must be read, or all later ones would be taken from the wrong place.
void readOld(KvDbDwgFiler* filer, Impl* impl) {
  KvString ignored;
  impl->m_referencePoint = filer->rdPoint3d();
  impl->m_horizontalUnits = impl->m_verticalUnits = static_cast<KvDb::UnitsValue>(filer->rdInt32());
  impl->m_designPoint = filer->rdPoint3d();
  filer->rdPoint3d();
  impl->m_upDirection = filer->rdVector3d();
  // The record has an angle where the object has a vector, so this also sets m_northDirection.
  impl->setNorthAngle(filer->rdDouble());
  filer->rdPoint3d();
  readTexts(filer, {&impl->m_coordinateSystem, &impl->m_geoRSSTag});
  impl->m_horizontalUnitScale = impl->m_verticalUnitScale = filer->rdDouble();
  readTexts(filer,
            {&ignored, &ignored, &impl->m_observationFrom, &impl->m_observationTo, &impl->m_observationCoverage});
  impl->m_mesh = readMesh(filer);
  // A record may end here. The fields for the scale estimation then keep the values they had.
  if (!filer->rdBool()) return;
  filer->rdBool();
  for (int i = 0; i < 2; ++i) filer->rdPoint2d();
  for (int i = 0; i < 2; ++i) filer->rdInt32();
  for (int i = 0; i < 2; ++i) filer->rdPoint2d();
  filer->rdBool();
  for (int i = 0; i < 2; ++i) filer->rdDouble();
  fileEstimation(KvDwgFields::reader(filer), impl);
}

// Used only for targets that are not files. The flag in front tells readUnread() whether a record
// version and data follow.
void writeUnread(KvDbDwgFiler* filer, const std::optional<Impl::Unread>& unread) {
  filer->wrBool(unread.has_value());
  if (!unread) return;
  filer->wrInt32(unread->recordVersion);
  kvdbDwgOutUnread(filer, unread->data);
}
void readUnread(KvDbDwgFiler* filer, std::optional<Impl::Unread>& unread) {
  // Leaves the value empty, since dwgInFields() has reset it just before.
  if (!filer->rdBool()) return;
  unread.emplace().recordVersion = filer->rdInt32();
  kvdbDwgInUnread(filer, unread->data);
}

} // namespace

void KvDbGeoData::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  Impl* impl = implOf<Impl>(this);
  // A copy outside a file has the unread data first and then the ordinary fields too, so
  // dwgInFields() can read both without a special case.
  if (!filer->isFile()) writeUnread(filer, impl->m_unread);
  const bool isUnread = filer->isFile() && impl->m_unread;
  // Unread data keep the number with which they were read, since it describes their format and not
  // that of the file being written.
  const KvInt32 recordVersion = isUnread ? impl->m_unread->recordVersion : recordVersionFor(filer);
  filer->wrInt32(recordVersion);
  if (isUnread) return; // the writer of the file adds the rest
  filer->wrSoftPointerId(impl->m_blockTableRecordId);
  filer->wrInt16(impl->m_coordinateType);
  recordVersion == 1 ? writeOld(filer, impl) : fileNew(KvDwgFields::writer(filer), impl);
}

KvResult KvDbGeoData::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbObject::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  filer->dwgVersion(&impl->m_maintReleaseVer);
  // Otherwise data from an earlier reading would survive and be written instead of the new values.
  impl->m_unread.reset();
  if (!filer->isFile()) readUnread(filer, impl->m_unread);
  const KvInt32 recordVersion = filer->rdInt32();
  // Outside files this does not discard what readUnread() has just restored, because
  // dwgOutFields() writes a number from 1 to 3 there.
  if (!isKnown(recordVersion)) { // the reader of the file adds the rest
    impl->m_unread.emplace().recordVersion = recordVersion;
    return eOk;
  }
  impl->m_blockTableRecordId = filer->rdSoftPointerId();
  impl->m_coordinateType = filer->rdInt16();
  recordVersion == 1 ? readOld(filer, impl) : fileNew(KvDwgFields::reader(filer), impl);
  if (!filer->isFile()) (void)impl->buildGeoTransformations(); // objects out of files are composed later
  return eOk;
}

// --- DXF

namespace {

// Splits the text into pieces of 250 characters. With 600 characters, two pieces go to group 303
// and the last 100 to group 301. The last piece is written even if the text is empty, and exactly
// 250 characters need only group 301.
void writeCoordinateSystem(KvDbDxfFiler* filer, const KvString& text) {
  constexpr int kLongest = 250;
  int start = 0;
  for (; text.getLength() - start > kLongest; start += kLongest) filer->wrString(303, text.mid(start, kLongest));
  filer->wrString(301, text.mid(start));
}

// The destination has the code after that of the source: 13 and 14 in new records, 12 and 13 in
// old ones. Group 13 thus means opposite things in the two, which is why Reader handles it
// separately for each.
void writeMesh(KvDbDxfFiler* filer, const KvGeoMesh& mesh, int sourceCode) {
  filer->wrInt32(93, static_cast<KvInt32>(mesh.sources.size()));
  for (KvUInt32 i = 0; i < mesh.sources.size(); ++i) {
    filer->wrPoint2d(sourceCode, mesh.sources[i]);
    filer->wrPoint2d(sourceCode + 1, mesh.destinations[i], filer->kAllDigits);
  }
  filer->wrInt32(96, static_cast<KvInt32>(mesh.faces.size()));
  for (const KvGeoMesh::Face& face : mesh.faces)
    for (size_t i = 0; i < face.size(); ++i) filer->wrInt32(97 + static_cast<int>(i), face[i]);
}

// In old records these groups stand inside the extra block, in new ones among the others.
void writeEstimation(KvDbDxfFiler* filer, const Impl* impl) {
  filer->wrInt32(95, impl->m_scaleEstimationMethod);
  filer->wrDouble(141, impl->m_scaleFactor, filer->kAllDigits);
  filer->wrBool(294, impl->m_doSeaLevelCorrection);
  filer->wrDouble(142, impl->m_seaLevelElevation);
  filer->wrDouble(143, impl->m_coordinateProjectionRadius);
}

void writeNew(KvDbDxfFiler* filer, const Impl* impl) {
  filer->wrObjectId(330, impl->m_blockTableRecordId);
  filer->wrInt16(70, impl->m_coordinateType);
  filer->wrPoint3d(10, impl->m_designPoint);
  filer->wrPoint3d(11, impl->m_referencePoint, filer->kAllDigits);
  filer->wrDouble(40, impl->m_horizontalUnitScale, filer->kAllDigits);
  filer->wrInt32(91, impl->m_horizontalUnits);
  filer->wrDouble(41, impl->m_verticalUnitScale, filer->kAllDigits);
  filer->wrInt32(92, impl->m_verticalUnits);
  filer->wrVector3d(210, impl->m_upDirection);
  filer->wrVector2d(12, impl->m_northDirection, filer->kAllDigits);
  writeEstimation(filer, impl);
  writeCoordinateSystem(filer, impl->m_coordinateSystem);
  filer->wrString(302, impl->m_geoRSSTag);
  filer->wrString(305, impl->m_observationFrom);
  filer->wrString(306, impl->m_observationTo);
  filer->wrString(307, impl->m_observationCoverage);
  writeMesh(filer, impl->m_mesh, 13);
}

void writeOld(KvDbDxfFiler* filer, const Impl* impl) {
  const double north = impl->northAngle();
  const KvGePoint3d& reference = impl->m_referencePoint;
  filer->wrInt16(70, impl->m_coordinateType);
  filer->wrObjectId(330, impl->m_blockTableRecordId);
  // The coordinates go to the groups 40, 41 and 42, since group 11 has a constant point in this
  // version. In new records, 40 and 41 are the scales of the units.
  for (unsigned i = 0; i < 3; ++i) filer->wrDouble(40 + static_cast<int>(i), reference[i], filer->kAllDigits);
  filer->wrInt32(91, impl->m_horizontalUnits);
  filer->wrPoint3d(10, impl->m_designPoint);
  filer->wrPoint3d(11, {});
  filer->wrVector3d(210, impl->m_upDirection);
  filer->wrAngle(52, north, filer->kAllDigits);
  for (const int code : {43, 44, 45}) filer->wrDouble(code, 1);
  writeCoordinateSystem(filer, impl->m_coordinateSystem);
  filer->wrString(302, impl->m_geoRSSTag);
  filer->wrDouble(46, impl->m_horizontalUnitScale, filer->kAllDigits);
  for (const int code : {303, 304}) filer->wrString(code, KvString());
  filer->wrString(305, impl->m_observationFrom);
  filer->wrString(306, impl->m_observationTo);
  filer->wrString(307, impl->m_observationCoverage);
  writeMesh(filer, impl->m_mesh, 12);
  // From here to group 4, some codes have a second meaning: 93 is no longer the number of mesh
  // points, nor 14 a destination. Reader needs the two markers to tell them apart.
  filer->wrString(3, L"CIVIL3D_DATA_BEGIN");
  filer->wrBool(292, false);
  for (const int code : {14, 15}) filer->wrPoint2d(code, {reference.y, reference.x}, filer->kAllDigits);
  for (const int code : {93, 94}) filer->wrInt32(code, 0);
  filer->wrBool(293, false);
  for (const int code : {16, 17}) filer->wrPoint2d(code, {});
  filer->wrAngle(54, north, filer->kAllDigits);
  filer->wrDouble(140, north, filer->kAllDigits);
  writeEstimation(filer, impl);
  filer->wrString(4, L"CIVIL3D_DATA_END");
}

// The groups may have any order.
class Reader {
public:
  Reader(KvDbDxfFiler* filer, Impl* impl, bool isOld) : m_pFiler(filer), m_pImpl(impl), m_isOld(isOld) {}

  // Sends each group to the functions for its place and version. Inside the extra block only the
  // scale estimation is taken and known constants are skipped; elsewhere the groups common to both
  // versions are tried first. The functions return true if they know the code, and the first that
  // does ends the search.
  void read() {
    while (!m_pFiler->atEOF()) {
      const int code = m_pFiler->nextItem();
      if (code == 4 && m_isOld)
        m_isInExtraBlock = false;
      else if (!(m_isInExtraBlock ? estimation(code) || isIgnoredInExtraBlock(code)
                                  : common(code) || (m_isOld ? onlyOld(code) : onlyNew(code) || estimation(code))))
        m_pFiler->reportUnknownGroup();
    }
    KvGeoMesh& mesh = m_pImpl->m_mesh;
    // Sources and destinations arrive as separate groups, so one may be missing. From a file, the
    // whole mesh is then dropped, faces included, and the rest of the location is kept; a list of
    // values is refused.
    if (mesh.sources.size() == mesh.destinations.size()) return;
    if (!m_pFiler->isFile()) throw KvError(eInvalidInput);
    mesh = {};
  }

private:
  // Each case reads its value and then returns true through the comma operator. A code that is not
  // listed must return false without reading, so that the next function can try it.
  bool common(int code) {
    switch (code) {
    case 330: return m_pImpl->m_blockTableRecordId = m_pFiler->rdObjectId(), true;
    case 70: return m_pImpl->m_coordinateType = m_pFiler->rdInt16(), true;
    case 10: return m_pFiler->rdPoint3d(m_pImpl->m_designPoint), true;
    case 210: return m_pFiler->rdVector3d(m_pImpl->m_upDirection), true;
    // Pieces before group 301 collect in m_begun: "AB" here and "C" in 301 give "ABC". In an old
    // record, pieces after 301 are appended to the finished text. The empty group 303 that
    // writeOld() adds there changes nothing.
    case 303: return (m_isOld && m_hasSystem ? m_pImpl->m_coordinateSystem : m_begun) += m_pFiler->rdString(), true;
    // The assignment to m_hasSystem is also the return value.
    case 301: return m_pImpl->m_coordinateSystem = m_begun + m_pFiler->rdString(), m_hasSystem = true;
    case 302: return m_pImpl->m_geoRSSTag = m_pFiler->rdString(), true;
    case 305: return m_pImpl->m_observationFrom = m_pFiler->rdString(), true;
    case 306: return m_pImpl->m_observationTo = m_pFiler->rdString(), true;
    case 307: return m_pImpl->m_observationCoverage = m_pFiler->rdString(), true;
    case 93:
    case 96: return true; // the number of pairs and faces that follow
    // Group 97 starts a new face, whose other two corners stay 0 until 98 and 99 arrive.
    case 97: return m_pImpl->m_mesh.faces.append({m_pFiler->rdInt32(), 0, 0}), true;
    case 98:
    case 99:
      // The code gives the corner: 98 sets index 1 and 99 sets index 2 of the latest face. Without
      // a face there is nothing to fill.
      if (KvArray<KvGeoMesh::Face>& faces = m_pImpl->m_mesh.faces; !faces.isEmpty())
        faces.last()[static_cast<size_t>(code) - 97] = m_pFiler->rdInt32();
      return true;
    default: return false;
    }
  }

  bool onlyNew(int code) {
    switch (code) {
    case 11: return m_pFiler->rdPoint3d(m_pImpl->m_referencePoint), true;
    // Sets only the height of the reference point. writeNew() does not write this group.
    case 42: return m_pImpl->m_referencePoint.z = m_pFiler->rdDouble(), true;
    case 40: return m_pImpl->m_horizontalUnitScale = m_pFiler->rdDouble(), true;
    case 41: return m_pImpl->m_verticalUnitScale = m_pFiler->rdDouble(), true;
    case 91: return m_pImpl->m_horizontalUnits = units(), true;
    case 92: return m_pImpl->m_verticalUnits = units(), true;
    case 12: return m_pFiler->rdVector2d(m_pImpl->m_northDirection), true;
    case 13: return m_pImpl->m_mesh.sources.append(point()), true;
    case 14: return m_pImpl->m_mesh.destinations.append(point()), true;
    default: return false;
    }
  }

  bool onlyOld(int code) {
    switch (code) {
    case 40:
    case 41:
    // The code minus 40 is the axis, so 41 sets y.
    case 42: return m_pImpl->m_referencePoint[static_cast<unsigned>(code) - 40] = m_pFiler->rdDouble(), true;
    // The single unit of the old record applies to both directions, as does the scale in group 46.
    case 91: return m_pImpl->m_horizontalUnits = m_pImpl->m_verticalUnits = units(), true;
    case 52: return m_pImpl->setNorthAngle(m_pFiler->rdAngle()), true;
    case 46: return m_pImpl->m_horizontalUnitScale = m_pImpl->m_verticalUnitScale = m_pFiler->rdDouble(), true;
    case 12: return m_pImpl->m_mesh.sources.append(point()), true;
    case 13: return m_pImpl->m_mesh.destinations.append(point()), true;
    // Any group 3 opens the extra block; its text is not compared. The assignment is also the
    // return value.
    case 3: return m_isInExtraBlock = true;
    // Known constants without a counterpart in the object. They are listed so that they are not
    // reported as unknown.
    case 11:
    case 43:
    case 44:
    case 45:
    case 304: return true;
    default: return false;
    }
  }

  bool estimation(int code) {
    switch (code) {
    case 95: return m_pImpl->m_scaleEstimationMethod = m_pFiler->rdInt32(), true;
    case 141: return m_pImpl->m_scaleFactor = m_pFiler->rdDouble(), true;
    case 294: return m_pImpl->m_doSeaLevelCorrection = m_pFiler->rdBool(), true;
    case 142: return m_pImpl->m_seaLevelElevation = m_pFiler->rdDouble(), true;
    case 143: return m_pImpl->m_coordinateProjectionRadius = m_pFiler->rdDouble(), true;
    default: return false;
    }
  }
  // The groups that writeOld() puts into the block besides the estimation. 24 to 27 are the second
  // coordinates of the points 14 to 17, as DXF numbers them.
  static bool isIgnoredInExtraBlock(int code) {
    return (14 <= code && code <= 17) || (24 <= code && code <= 27) || code == 54 || code == 93 || code == 94 ||
           code == 140 || code == 292 || code == 293;
  }

  KvDb::UnitsValue units() { return static_cast<KvDb::UnitsValue>(m_pFiler->rdInt32()); }
  // Returns the point by value, so that it can be appended directly.
  KvGePoint2d point() {
    KvGePoint2d result;
    m_pFiler->rdPoint2d(result);
    return result;
  }

  KvDbDxfFiler* m_pFiler;
  Impl* m_pImpl;
  const bool m_isOld;
  bool m_isInExtraBlock = false;
  KvString m_begun; // the coordinate system, in several pieces. In the old version, more may follow.
  // Tells a group 303 that precedes 301 from one that follows it.
  bool m_hasSystem = false;
};

} // namespace

void KvDbGeoData::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
  // Unread data replace all other output. A list of values gets only the record version, which is
  // what dxfInFields() accepts back for such an object.
  if (const auto& unread = implOf<Impl>(this)->m_unread) {
    filer->wrInt32(90, unread->recordVersion);
    if (filer->isFile())
      for (const KvUnreadGroup& group : kvdbUnreadGroups(unread->data)) group.dxfOut(filer);
    return;
  }
  const KvInt32 recordVersion = recordVersionFor(filer);
  filer->wrInt32(90, recordVersion);
  recordVersion == 1 ? writeOld(filer, reading<Impl>(this)) : writeNew(filer, reading<Impl>(this));
}

KvResult KvDbGeoData::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  if (!filer->enterSubclass(desc()->name())) return eInvalidInput;
  Impl* impl = implOf<Impl>(this);
  filer->dwgVersion(&impl->m_maintReleaseVer);
  // The record version must come first, because the meaning of the later groups depends on it.
  if (filer->atEOF() || filer->nextItem() != 90) return eBadTypedData;
  const KvInt32 recordVersion = filer->rdInt32();
  if (!isKnown(recordVersion) && !filer->isFile()) { // a list of values can only leave unread data as they are
    // The object must still have unread data of the same version, and nothing may follow the
    // number. They then stay as they are.
    const bool isSame = impl->m_unread && impl->m_unread->recordVersion == recordVersion && filer->atEOF();
    return isSame ? eOk : eInvalidInput;
  }
  impl->m_unread.reset();
  // Reader appends points and faces, so those of an earlier reading would remain in front of the
  // new ones. Other fields keep their value if their group is absent.
  impl->m_mesh = {};
  if (!isKnown(recordVersion)) {
    // Keeps the groups of an unknown version in their order, so that dxfOutFields() can write them
    // to a file again.
    KvProxyStuff& data = impl->m_unread.emplace(Impl::Unread{recordVersion, {}}).data;
    kvdbBeginUnreadGroups(filer, data);
    while (!filer->atEOF()) kvdbKeepUnreadGroup(filer, filer->nextItem(), data);
    return eOk;
  }
  Reader(filer, impl, recordVersion == 1).read();
  return eOk;
}
