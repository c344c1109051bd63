/*
 * Gives access to the values and the mesh of a geographic location, and files the location in the
 * extension dictionary of the model space. Getters go through reading<Impl>() and setters through
 * writing<Impl>(), mostly by way of store() or storeUnits(). A new location first needs
 * setBlockTableRecordId(), since postToDb() uses that block to find the dictionary.
 * kvdbGetGeoDataObjId() then finds the location under the same key, and eraseFromDb() takes it out
 * again.
 */
#include "DbGeoData.h"

#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbGeoDataImpl.h"
#include "DbUnits.h"
#include "KvError.h"
#include "Objects/JoiningDrawings.h"
#include "Undo/AllOrNothing.h"
#include <cmath>

KV_DB_DEFINE_OBJECT(KvDbGeoData, KvDbObject);

using Impl = KvDbGeoDataImpl;

namespace {

// postToDb() and kvdbGetGeoDataObjId() must use the same key, or a stored location would not be
// found.
constexpr KvConstString kLocationKey = L"ACAD_GEOGRAPHICDATA";

// The cast allows a field to have another type than the value in the interface, for example an
// integer for an enumeration.
template<class T, class Value> KvResult store(KvDbGeoData* location, T Impl::*field, const Value& value) {
  writing<Impl>(location)->*field = static_cast<T>(value);
  return eOk;
}

// Unit and scale are set together so that they cannot contradict each other: a unit brings its own
// length in metres, while a scale given directly sets the unit to kUnitsNone.
KvResult storeUnits(KvDbGeoData* location, KvDb::UnitsValue Impl::*units, double Impl::*scale, KvDb::UnitsValue value,
                    double metres) {
  Impl* impl = writing<Impl>(location);
  impl->*units = value;
  impl->*scale = metres;
  return eOk;
}

// The length of one unit in metres, for example 0.001 for millimetres.
double metresIn(KvDb::UnitsValue units) { return kvdbGetUnitsConversion(units, KvDb::kUnitsMeters); }

} // namespace

// --- values

#define KV_VALUE(T, getter, setter)                                                                                    \
  T KvDbGeoData::getter() const { return static_cast<T>(reading<Impl>(this)->m_##getter); }                            \
  KvResult KvDbGeoData::setter(T value) { return store(this, &Impl::m_##getter, value); }
// The same for classes, which are passed by reference and need no cast.
#define KV_CLASS_VALUE(T, getter, setter)                                                                              \
  T KvDbGeoData::getter() const { return reading<Impl>(this)->m_##getter; }                                            \
  KvResult KvDbGeoData::setter(const T& value) { return store(this, &Impl::m_##getter, value); }

// The getter's name also selects the field: this line reads and writes m_coordinateType. Renaming
// one therefore means renaming the other.
KV_VALUE(KvDbGeoData::TypeOfCoordinates, coordinateType, setCoordinateType)
KV_CLASS_VALUE(KvGePoint3d, designPoint, setDesignPoint)
KV_CLASS_VALUE(KvGePoint3d, referencePoint, setReferencePoint)
KV_VALUE(KvDbGeoData::ScaleEstimationMethod, scaleEstimationMethod, setScaleEstimationMethod)
KV_VALUE(double, scaleFactor, setScaleFactor)
KV_VALUE(bool, doSeaLevelCorrection, setDoSeaLevelCorrection)
KV_VALUE(double, seaLevelElevation, setSeaLevelElevation)
KV_VALUE(double, coordinateProjectionRadius, setCoordinateProjectionRadius)
KV_CLASS_VALUE(KvString, geoRSSTag, setGeoRSSTag)
KV_CLASS_VALUE(KvString, observationFrom, setObservationFrom)
KV_CLASS_VALUE(KvString, observationTo, setObservationTo)
KV_CLASS_VALUE(KvString, observationCoverage, setObservationCoverage)
#undef KV_VALUE
#undef KV_CLASS_VALUE

KvString KvDbGeoData::coordinateSystem() const { return reading<Impl>(this)->m_coordinateSystem; }

KvGeVector3d KvDbGeoData::upDirection() const { return reading<Impl>(this)->m_upDirection; }
KvResult KvDbGeoData::setUpDirection(const KvGeVector3d& up) {
  // A vector without length has no direction and cannot be normalized. Others are stored with
  // length 1, so (0, 0, 5) becomes (0, 0, 1).
  return up.isZeroLength() ? eInvalidInput : store(this, &Impl::m_upDirection, up.normal());
}

KvGeVector2d KvDbGeoData::northDirectionVector() const { return reading<Impl>(this)->m_northDirection; }
double KvDbGeoData::northDirection() const {
  const KvGeVector2d north = northDirectionVector();
  // With x before y, the angle is measured clockwise from the Y axis: (0, 1) gives 0 and (1, 0)
  // gives half of pi.
  return std::atan2(north.x, north.y);
}
KvResult KvDbGeoData::setNorthDirectionVector(const KvGeVector2d& north) {
  // Comes before the check of the vector, so an object that is not open for writing is noticed
  // even if the input is invalid too.
  assertWriteEnabled(false, false);
  return north.isZeroLength() ? eInvalidInput : store(this, &Impl::m_northDirection, north.normal());
}

KvDb::UnitsValue KvDbGeoData::horizontalUnits() const { return reading<Impl>(this)->m_horizontalUnits; }
double KvDbGeoData::horizontalUnitScale() const { return reading<Impl>(this)->m_horizontalUnitScale; }
KvDb::UnitsValue KvDbGeoData::verticalUnits() const { return reading<Impl>(this)->m_verticalUnits; }
double KvDbGeoData::verticalUnitScale() const { return reading<Impl>(this)->m_verticalUnitScale; }
KvResult KvDbGeoData::setHorizontalUnits(KvDb::UnitsValue units) {
  return storeUnits(this, &Impl::m_horizontalUnits, &Impl::m_horizontalUnitScale, units, metresIn(units));
}
KvResult KvDbGeoData::setHorizontalUnitScale(double scale) {
  return storeUnits(this, &Impl::m_horizontalUnits, &Impl::m_horizontalUnitScale, KvDb::kUnitsNone, scale);
}
KvResult KvDbGeoData::setVerticalUnits(KvDb::UnitsValue units) {
  return storeUnits(this, &Impl::m_verticalUnits, &Impl::m_verticalUnitScale, units, metresIn(units));
}
KvResult KvDbGeoData::setVerticalUnitScale(double scale) {
  return storeUnits(this, &Impl::m_verticalUnits, &Impl::m_verticalUnitScale, KvDb::kUnitsNone, scale);
}

// --- the mesh

int KvDbGeoData::numMeshPoints() const { return static_cast<int>(reading<Impl>(this)->m_mesh.sources.size()); }
int KvDbGeoData::numMeshFaces() const { return static_cast<int>(reading<Impl>(this)->m_mesh.faces.size()); }

KvResult KvDbGeoData::getMeshPointMap(int index, KvGePoint2d& source, KvGePoint2d& destination) const {
  if (index < 0 || index >= numMeshPoints()) return eInvalidInput;
  // numMeshPoints() has already gone through reading<Impl>(), so plain access is enough here.
  const KvGeoMesh& mesh = implOf<Impl>(this)->m_mesh;
  source = mesh.sources[static_cast<KvUInt32>(index)];
  destination = mesh.destinations[static_cast<KvUInt32>(index)];
  return eOk;
}

KvResult KvDbGeoData::getMeshPointMaps(Points& sources, Points& destinations) const {
  sources = reading<Impl>(this)->m_mesh.sources;
  destinations = implOf<Impl>(this)->m_mesh.destinations;
  return eOk;
}

KvResult KvDbGeoData::addMeshPointMap(int index, const KvGePoint2d& source, const KvGePoint2d& destination) {
  assertWriteEnabled(false, false);
  // The index may equal the number of points, which appends: with three points, 0 to 3 are valid.
  // Unlike the getters, this throws for a wrong index.
  if (index < 0 || index > numMeshPoints()) throw KvError(eInvalidIndex);
  KvGeoMesh& mesh = writing<Impl>(this)->m_mesh;
  // Both arrays get their point at the same index, because a source and its destination are
  // matched only by position.
  mesh.sources.insertAt(static_cast<KvUInt32>(index), source);
  mesh.destinations.insertAt(static_cast<KvUInt32>(index), destination);
  return eOk;
}

KvResult KvDbGeoData::setMeshPointMaps(const Points& sources, const Points& destinations) {
  assertWriteEnabled(false, false);
  // An empty list is refused; resetMeshPointMaps() is the way to remove the points.
  if (sources.isEmpty() || sources.size() != destinations.size()) return eInvalidInput;
  KvGeoMesh& mesh = writing<Impl>(this)->m_mesh;
  mesh.sources = sources;
  mesh.destinations = destinations;
  return eOk;
}

// Replaces the whole mesh, so the faces go as well.
KvResult KvDbGeoData::resetMeshPointMaps() { return store(this, &Impl::m_mesh, KvGeoMesh()); }

KvResult KvDbGeoData::getMeshFace(int index, int& a, int& b, int& c) const {
  if (index < 0 || index >= numMeshFaces()) return eInvalidInput;
  const KvGeoMesh::Face& face = std::as_const(implOf<Impl>(this)->m_mesh.faces)[static_cast<KvUInt32>(index)];
  a = face[0];
  b = face[1];
  c = face[2];
  return eOk;
}

KvResult KvDbGeoData::addMeshFace(int index, int a, int b, int c) {
  assertWriteEnabled(false, false);
  if (index < 0) return eOutOfRange;
  KvArray<KvGeoMesh::Face>& faces = writing<Impl>(this)->m_mesh.faces;
  // An index past the end appends: with two faces, index 9 is reduced to 2.
  faces.insertAt(std::min(static_cast<KvUInt32>(index), faces.size()), {a, b, c});
  return eOk;
}

// --- where the location is stored

KvDbObjectId KvDbGeoData::blockTableRecordId() const { return reading<Impl>(this)->m_blockTableRecordId; }

KvResult KvDbGeoData::setBlockTableRecordId(const KvDbObjectId& id) {
  assertWriteEnabled(false, false);
  if (id.isNull()) return eNoDatabase;
  // Only the model space of a drawing can carry a location.
  if (!id.database() || id != id.database()->getModelSpaceId()) return eInvalidInput;
  // Once the location is in a database, its block must come from the same one.
  if (isDBRO() && id.originalDatabase() != database()) return eDifferentDatabase;
  return store(this, &Impl::m_blockTableRecordId, id);
}

KvResult KvDbGeoData::postToDb(KvDbObjectId& objId) {
  assertWriteEnabled(false, false);
  // Cleared first, so that the caller has a null id after any failure.
  objId = KvDbObjectId();
  const KvDbObjectId blockId = reading<Impl>(this)->m_blockTableRecordId;
  if (blockId.isNull()) return eNullObjectId;
  if (!kvdbCanJoin(this, blockId.originalDatabase())) return eDifferentDatabase;
  KvDbObjectPtr block, entries;
  if (const KvResult failed = blockId.openObject(block, KvDb::kForWrite); failed != eOk) return failed;
  const KvDbObjectId existing = block->extensionDictionary();
  // A missing extension dictionary is no failure, as it is created below. One that exists must
  // open for writing, and this is tested before anything is changed.
  if (const KvResult failed = existing.openObject(entries, KvDb::kForWrite); !existing.isNull() && failed != eOk)
    return failed;
  // Creating the dictionary and adding the entry belong together, since a dictionary without the
  // entry would be of no use.
  kvdbAllOrNothing(block->database(), [&] {
    block->createExtensionDictionary();
    assertWriteEnabled();
    objId = KvDbDictionaryPtr(block->extensionDictionary().safeOpenObject(KvDb::kForWrite))->setAt(kLocationKey, this);
  });
  return eOk;
}

KvResult KvDbGeoData::eraseFromDb() {
  assertWriteEnabled(false, false);
  const KvDbObjectId blockId = implOf<Impl>(this)->m_blockTableRecordId;
  if (blockId.isNull()) return eInvalidInput;
  KvDbObjectPtr block;
  if (const KvResult failed = blockId.openObject(block, KvDb::kForWrite); failed != eOk) return failed;
  KvDbDictionaryPtr entries = KvDbDictionary::cast(block->extensionDictionary().openObject(KvDb::kForWrite));
  if (entries.isNull()) return eInvalidInput;
  assertWriteEnabled();
  entries->remove(objectId());
  // Lets go of the dictionary, which is open for writing, before the block is asked to release it.
  entries.release();
  block->releaseExtensionDictionary();
  return eOk;
}

KvResult kvdbGetGeoDataObjId(const KvDbDatabase* database, KvDbObjectId& id) {
  if (!database) return eNoDatabase;
  id = KvDbObjectId();
  const KvDbObjectPtr space = database->getModelSpaceId().openObject();
  const KvDbObjectPtr entries = space.isNull() ? KvDbObjectPtr() : space->extensionDictionary().openObject();
  // Without a model space or an extension dictionary the answer is the same as for a dictionary
  // without the key.
  if (entries.isNull()) return eKeyNotFound;
  KvResult status = eOk;
  id = KvDbDictionaryPtr(entries)->getAt(kLocationKey, &status);
  return status;
}
