// Locations in files up to AC1024, which have another notation of coordinate systems. Only the module that knows
// coordinate systems can convert it.
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbGeoDataImpl.h"
#include "Dictionaries/ObjectXrecords.h"
#include "Dictionaries/RoundTripRecord.h"
#include "KvRxDynamicLinker.h"
#include <cmath>

using Impl = KvDbGeoDataImpl;

namespace {

constexpr double kTolerance = 1e-6; // degrees and radians

bool isNear(double a, double b) { return std::abs(a - b) < kTolerance; }

bool loadGeoModule() { return !kvrxDynamicLinker()->loadModule(L"KvGeoData", true).isNull(); }

KvSmartPtr<KvDbGeoCoordinateSystem> systemOf(const KvString& text) { // null if there is none
  KvSmartPtr<KvDbGeoCoordinateSystem> system;
  return !text.isEmpty() && KvDbGeoCoordinateSystem::create(text, system) == eOk ? system : nullptr;
}

using Definition = KvResult (KvDbGeoCoordinateSystem::*)(KvString&) const;
void translate(KvString& text, Definition getDefinition) {
  const KvSmartPtr<KvDbGeoCoordinateSystem> system = systemOf(text);
  if (KvString other; !system.isNull() && (system->*getDefinition)(other) == eOk) text = other;
}

// Reads the type that files up to AC1021 have beside the location. The record remains as it is. Returns false if it is
// damaged.
bool readCoordinateType(const KvDbGeoData* location, KvInt16& type) {
  const KvDbDictionaryPtr entries = KvDbDictionary::cast(location->extensionDictionary().openObject());
  const KvDbObjectPtr entry = entries.isNull() ? KvDbObjectPtr() : entries->getAt(kRoundTripRecordName, KvDb::kForRead);
  if (entry.isNull()) return true;
  const KvDbXrecordPtr record = KvDbXrecord::cast(entry);
  const KvResBufPtr key = kvdbReadableItems(record);
  const KvResBufPtr value = key.isNull() ? KvResBufPtr() : key->next();
  if (value.isNull() || key->restype() != 102 || key->getString() != L"COORDINATE_TYPE" || value->restype() != 90)
    return false;
  type = static_cast<KvInt16>(value->getInt32());
  return true;
}

// Files of some programs store the reference point of a local grid in longitude and latitude. Returns false if the
// point lies where the header of the drawing says, so that it must not be replaced by that.
bool repairLocalGrid(Impl* impl, const KvDbDatabase* drawing, bool isOldRelease) {
  const KvSmartPtr<KvDbGeoCoordinateSystem> system = systemOf(impl->m_coordinateSystem);
  if (impl->m_coordinateType != KvDbGeoData::kCoordTypLocal || system.isNull()) return true;
  KvString id;
  (void)system->getId(id);
  const auto toEarth = [&](const KvGePoint3d& point, KvGePoint3d& place) {
    return KvDbGeoCoordinateSystemTransformer::transformPoint(id, kLongitudeLatitude, point, place) == eOk;
  };
  const KvGePoint3d& reference = impl->m_referencePoint;
  KvGePoint3d place;
  if (toEarth(impl->m_designPoint, place) && reference.isEqualTo(place, KvGeTol(kTolerance))) {
    impl->m_coordinateType = KvDbGeoData::kCoordTypGrid;
  } else if (isNear(drawing->getLATITUDE(), reference.y) && isNear(drawing->getLONGITUDE(), reference.x)) {
    impl->m_coordinateSystem = KvString();
  } else if (isOldRelease && toEarth(reference, place)) {
    if (place.isEqualTo({drawing->getLONGITUDE(), drawing->getLATITUDE(), place.z}, KvGeTol(kTolerance))) return false;
    impl->m_coordinateSystem = KvString();
  }
  return true;
}

} // namespace

void Impl::decomposeForSave(KvDbObject* location, KvDb::SaveType type, KvDb::DwgVersion version) {
  KvDbObjectImpl::decomposeForSave(location, type, version);
  if (version <= KvDb::vAC24 && !m_coordinateSystem.isEmpty() && loadGeoModule())
    translate(m_coordinateSystem, &KvDbGeoCoordinateSystem::getLegacyDefinition);
}

void Impl::composeForLoad(KvDbObject* location, KvDb::SaveType type, KvDb::DwgVersion version,
                          KvDbAuditInfo* auditInfo) {
  KvDbObjectImpl::composeForLoad(location, type, version, auditInfo);
  if (m_unread) return;
  if (loadGeoModule()) composeWithModule(static_cast<KvDbGeoData*>(location), version);
  (void)buildGeoTransformations(); // an unknown coordinate system has no transformers
}

void Impl::composeWithModule(KvDbGeoData* location, KvDb::DwgVersion version) {
  location->assertWriteEnabled();
  if (version <= KvDb::vAC24) translate(m_coordinateSystem, &KvDbGeoCoordinateSystem::getDefinition);
  if (version <= KvDb::vAC21 && !readCoordinateType(location, m_coordinateType)) return; // what to repair is unknown
  const KvDbDatabase* drawing = location->database();
  constexpr int kFirstGoodRelease = 45;
  const bool isOldRelease = version == KvDb::vAC21 && m_maintReleaseVer < kFirstGoodRelease;
  const bool isOutdated = repairLocalGrid(this, drawing, isOldRelease);
  if (!isOldRelease) return;
  if (isOutdated) {
    if (!isNear(drawing->getLATITUDE(), m_referencePoint.y)) m_referencePoint.y = drawing->getLATITUDE();
    if (!isNear(drawing->getLONGITUDE(), m_referencePoint.x)) m_referencePoint.x = drawing->getLONGITUDE();
  }
  if (const double north = drawing->getNORTHDIRECTION(); !isNear(north, location->northDirection()))
    m_northDirection = {std::sin(north), std::cos(north)};
}
