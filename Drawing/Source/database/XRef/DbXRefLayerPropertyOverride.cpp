// The overrides of a layer are stored as extended data:   1001 "AcXRefLayerPropertyOverride"   1071 a bit for each
// property
#include "DbXRefLayerPropertyOverride.h"

#include "DbBlockReference.h"
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "Database/DbDatabaseState.h"
#include "DbHostAppServices.h"
#include "DbLayerTableRecord.h"
#include "DbSymbolTable.h"
#include "LayerOverrides.h"
#include "ResBuf.h"
#include "Tables/DbSymbolTableRecordImpl.h"
#include <algorithm>
#include <atomic>
#include <iterator>
#include <vector>

namespace {

using Layer = KvDbLayerTableRecord;

// --- properties

struct LayerProperty {
  bool (*differs)(const Layer& host, const Layer& source);
  void (*copy)(Layer& host, const Layer& source);
};

template<class T> bool differsIn(const Layer& host, const Layer& source, T (Layer::*get)() const) {
  return !((host.*get)() == (source.*get)());
}

// Every drawing has its own ByBlock, ByLayer and Continuous. The id of any other linetype leads to its copy in the host
// drawing.
KvDbObjectId linetypeIn(const KvDbDatabase* host, const Layer& source) {
  KvDbObjectId id = source.linetypeObjectId();
  const KvDbDatabase* own = source.database();
  if (id == own->getLinetypeByBlockId()) return host->getLinetypeByBlockId();
  if (id == own->getLinetypeByLayerId()) return host->getLinetypeByLayerId();
  if (id == own->getLinetypeContinuousId()) return host->getLinetypeContinuousId();
  id.convertToRedirectedId();
  return id;
}

#define KV_PROPERTY(get, set)                                                                                          \
  {                                                                                                                    \
    [](const Layer& host, const Layer& source) { return differsIn(host, source, &Layer::get); },                       \
        [](Layer& host, const Layer& source) { (void)host.set(source.get()); }                                         \
  }
constexpr LayerProperty kLayerProperties[] = { // by type of the override
    KV_PROPERTY(isOff, setIsOff),
    KV_PROPERTY(isFrozen, setIsFrozen),
    KV_PROPERTY(isLocked, setIsLocked),
    KV_PROPERTY(isPlottable, setIsPlottable),
    KV_PROPERTY(color, setColor),
    {[](const Layer& host, const Layer& source) {
       return host.linetypeObjectId() != linetypeIn(host.database(), source);
     },
     [](Layer& host, const Layer& source) { host.setLinetypeObjectId(linetypeIn(host.database(), source)); }},
    KV_PROPERTY(lineWeight, setLineWeight),
    KV_PROPERTY(transparency, setTransparency),
    KV_PROPERTY(plotStyleName, setPlotStyleName),
    KV_PROPERTY(VPDFLT, setVPDFLT),
    KV_PROPERTY(description, setDescription)};
#undef KV_PROPERTY

constexpr KvInt32 bitOfProperty(size_t type) { return static_cast<KvInt32>(1u << (type % 32)); }

KvInt32 differencesOf(const Layer& host, const Layer& source) {
  KvInt32 mask = 0;
  for (size_t type = 0; type < std::size(kLayerProperties); ++type)
    if (kLayerProperties[type].differs(host, source)) mask |= bitOfProperty(type);
  return mask;
}

// --- the stored list of overrides

constexpr const KvChar* kOverrideApp = L"AcXRefLayerPropertyOverride";
std::atomic<bool> g_recordsOverrides{true};

// A further bit, for a layer that another drawing has brought along: its own xref has not been loaded yet.
constexpr KvInt32 kIsProvisional = 1 << 30;

KvInt32 storedMask(const KvDbObject* layer) { // negative if there is none
  const KvResBufPtr data = layer->xData(kOverrideApp);
  const KvResBufPtr mask = data.isNull() ? nullptr : data->next();
  return !mask.isNull() && mask->restype() == 1071 ? mask->getInt32() : -1;
}

bool isProvisional(const KvDbObject* layer) {
  const KvInt32 mask = storedMask(layer);
  return mask >= 0 && mask & kIsProvisional;
}

KvInt32 getXrefLayerOverrideMask(const KvDbObject* layer) { // negative if there is none
  const KvInt32 mask = storedMask(layer);
  return mask < 0 ? mask : mask & ~kIsProvisional;
}

void storeMask(KvDbObject* layer, KvInt32 mask) {
  const KvInt32 old = storedMask(layer);
  if (old == mask) return;
  kvThrowIfFailed(layer->upgradeOpen());
  const KvResBufPtr data = old >= 0 ? layer->xData(kOverrideApp) : KvResBuf::newRb(1001, kOverrideApp);
  (old >= 0 ? data->next() : data->setNext(KvResBuf::newRb(1071)))->setInt32(mask);
  KvDbObjectImpl::setXDataAddingApp(layer, data);
}

void setXrefLayerOverrideMask(KvDbObject* layer, KvInt32 mask) {
  storeMask(layer, isProvisional(layer) ? mask | kIsProvisional : mask);
}

// --- layers

std::vector<KvDbObjectId> layersOf(const KvDbDatabase* database) {
  std::vector<KvDbObjectId> ids;
  const KvDbSymbolTablePtr table = database->getLayerTableId().safeOpenObject();
  for (const KvDbObjectId id : table->ids()) ids.push_back(id);
  return ids;
}

// the layer of the loaded drawing; null unless the id is redirected
KvDbLayerTableRecordPtr layerBehind(const KvDbObjectId& id) {
  KvDbObjectPtr layer;
  if (!id.isNull() && id->flags(kRedirected)) (void)id.openOwnObject(layer);
  return Layer::cast(layer);
}

// the loaded drawing of the xref to which the layer belongs; null if there is none
const KvDbDatabase* drawingOfXref(const Layer* layer) {
  const KvDbBlockTableRecordPtr block =
      KvDbBlockTableRecord::cast(KvDbSymbolTableRecordImpl::xRefBlockId(layer).openObject());
  return block.isNull() ? nullptr : block->xrefDatabase();
}

KvDbLayerTableRecordPtr getXrefSourceLayer(const Layer* layer) {
  if (!layer->isDependent()) return nullptr;
  const KvDbDatabase* reference = drawingOfXref(layer);
  if (!reference) return nullptr;
  const KvString name = layer->getName();
  const KvDbSymbolTablePtr table = reference->getLayerTableId().safeOpenObject();
  // when the table is sorted again, it gets the names in the host drawing through its redirected ids
  for (const KvString& known : {name, name.mid(name.find(L'|', 1) + 1)})
    if (const KvDbObjectId id = table->getAt(known); id == layer->objectId()) return layerBehind(id);
  return nullptr;
}

KvInt32 overridesOf(const KvDbObjectId& id) {
  const KvDbLayerTableRecordPtr layer = id.safeOpenObject();
  if (const KvInt32 mask = getXrefLayerOverrideMask(layer); mask >= 0) return mask;
  const KvDbLayerTableRecordPtr source = getXrefSourceLayer(layer);
  return source.isNull() ? 0 : differencesOf(*layer, *source);
}

} // namespace

// --- recording

void KvXRefLayerPropertyOverride::addXRefLayerOverride(KvDbObject* layer, XRefLayerPropertyOverrideType type) {
  const KvDbDatabaseState* drawing = KvDbDatabaseState::getImpl(layer->database());
  if (!g_recordsOverrides || !drawing || drawing->isDatabaseLoading() || drawing->isDatabaseConverting()) return;
  setXrefLayerOverrideMask(layer, std::max(getXrefLayerOverrideMask(layer), 0) | bitOfProperty(type));
}

void KvXRefLayerPropertyOverride::addXRefLayerOverride(KvDbObjectId layerId, XRefLayerPropertyOverrideType type) {
  addXRefLayerOverride(KvDbLayerTableRecordPtr(layerId.safeOpenObject(KvDb::kForWrite)).get(), type);
}

void KvXRefLayerPropertyOverride::enableXRefLayerPropertyOverrideRecording() { g_recordsOverrides = true; }
void KvXRefLayerPropertyOverride::disableXRefLayerPropertyOverrideRecording() { g_recordsOverrides = false; }
bool KvXRefLayerPropertyOverride::isXRefLayerPropertyOverrideRecordingEnabled() { return g_recordsOverrides; }

// --- queries

bool KvXRefLayerPropertyOverride::hasXRefLayerOverride(KvDbObjectId layerId, XRefLayerPropertyOverrideType type) {
  return (overridesOf(layerId) & bitOfProperty(type)) != 0;
}

bool KvXRefLayerPropertyOverride::hasAnyXRefLayerOverrides(KvDbObjectId layerId) { return overridesOf(layerId) != 0; }

bool KvXRefLayerPropertyOverride::hasAnyXRefLayerOverrides(KvDbDatabase* database) {
  const std::vector<KvDbObjectId> layers = layersOf(database);
  return std::any_of(layers.begin(), layers.end(), overridesOf);
}

// The layer ids of a loaded drawing lead to the layers of the host drawing.
bool KvXRefLayerPropertyOverride::hasXRefLayerOverride(KvDbBlockReference* reference) {
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(reference->blockTableRecord().openObject());
  KvDbDatabase* shown = block.isNull() ? nullptr : block->xrefDatabase();
  if (!shown) return false;
  const std::vector<KvDbObjectId> layers = layersOf(shown);
  return std::any_of(layers.begin(), layers.end(),
                     [](const KvDbObjectId& id) { return !id.openObject().isNull() && overridesOf(id); });
}

// --- removing overrides

void KvXRefLayerPropertyOverride::removeXRefLayerOverride(KvDbObjectId layerId, XRefLayerPropertyOverrideType type) {
  const KvDbLayerTableRecordPtr layer = layerId.safeOpenObject();
  if (const KvInt32 mask = getXrefLayerOverrideMask(layer); mask >= 0)
    setXrefLayerOverrideMask(layer, mask & ~bitOfProperty(type));
}

void KvXRefLayerPropertyOverride::removeXRefLayerOverride(KvDbDatabase* database, XRefLayerPropertyOverrideType type) {
  for (const KvDbObjectId& id : layersOf(database)) removeXRefLayerOverride(id, type);
}

void KvXRefLayerPropertyOverride::removeXRefLayerOverrides(KvDbObjectId layerId) {
  const KvDbLayerTableRecordPtr layer = layerId.safeOpenObject();
  if (layer->isDependent() || getXrefLayerOverrideMask(layer) >= 0) setXrefLayerOverrideMask(layer, 0);
}

void KvXRefLayerPropertyOverride::removeXRefLayerOverrides(KvDbDatabase* database) {
  for (const KvDbObjectId& id : layersOf(database)) removeXRefLayerOverrides(id);
}

// --- reloading

// The setters also record the properties that are copied here, so the old list is restored afterwards. Recording is not
// disabled instead, because changes by other threads would not be recorded meanwhile.
void refreshXrefLayerProperties(KvDbDatabase* reference, KvDbDatabase* host) {
  if (!host->getVISRETAIN()) return;
  const KvInt32 mode = host->version() < KvDb::vAC32 ? 0 : host->appServices()->getVISRETAINMODE();
  for (const KvDbObjectId& id : layersOf(reference)) {
    const KvDbLayerTableRecordPtr source = layerBehind(id), layer = Layer::cast(id.openObject());
    // Other layers are those of the host drawing itself, such as "0", or of an xref that the loaded drawing contains.
    if (source.isNull() || layer.isNull() || drawingOfXref(layer) != reference) continue;
    const KvInt32 taken = isProvisional(layer) ? ~0 : mode;
    if (taken == 0) continue;
    kvThrowIfFailed(layer->upgradeOpen());
    const KvInt32 overrides = overridesOf(id);
    for (size_t type = 0; type < std::size(kLayerProperties); ++type)
      if (taken & ~overrides & bitOfProperty(type) && kLayerProperties[type].differs(*layer, *source))
        kLayerProperties[type].copy(*layer, *source);
    if (g_recordsOverrides || isProvisional(layer)) storeMask(layer, overrides);
  }
}

void kvdbMarkLayerAsProvisional(KvDbObject* layer) { storeMask(layer, kIsProvisional); }
