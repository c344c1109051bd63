/*
 * Converts a layer state between the layers of a drawing, entries in memory, and the group codes
 * of an xrecord or file. capture() fills the entries from the layer table, read() and write()
 * exchange them with a filer, and matchesDrawing() and apply() compare them with the drawing or
 * bring them back to it. The bits in `values` tell which properties an entry has; the others are
 * passed over. Layers and linetypes are known by id or by name and looked up in their table when
 * needed.
 */
#include "LayerStateData.h"

#include "DbDatabase.h"
#include "DbLayerTableRecord.h"
#include "DbLinetypeTableRecord.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "DbViewport.h"
#include "DbXrecDxfFiler.h"
#include "Dictionaries/PlotStyleNames.h"
#include "Layers/DbLayerTableRecordImpl.h"
#include "DbDictionary.h"
#include "DbLayerStateManager.h"
#include <unordered_set>

using Manager = KvDbLayerStateManager;

// --- layers and linetypes

KvString KvRecordRef::name() const { return id.isNull() ? text : KvDbSymUtil::getSymbolName(id); }

KvDbObjectId KvRecordRef::findIn(const KvDbObjectId& tableId) const {
  // The id counts only while its record lives in this very table. Otherwise the name decides, for
  // instance after reading a file, where the id is null and `text` is "Walls".
  if (!id.isErased() && id->ownerId() == tableId) return id;
  return KvDbSymbolTablePtr(tableId.safeOpenObject())->getAt(name());
}

// --- one layer

namespace {

bool isNameOnly(const KvDbDxfFiler* filer) { return static_cast<int>(filer->filerType()) < 0; }

// The colour index 7 is the foreground colour. Only true colours are stored with their names.
bool isSameColor(const KvCmColor& a, const KvCmColor& b) {
  // With a true colour on either side, the whole values are compared. Otherwise names are left
  // out: write() does not store them, so a colour that was written and read back could differ from
  // that of its own layer.
  if (a.isByColor() || b.isByColor()) return a == b;
  return a.entityColor() == b.entityColor() || (a.isForeground() && b.isForeground());
}

// -1 is ByLayer, -2 is ByBlock, and 0 or more is an index. A number below -2 leaves the colour as
// it was.
void readIndex(KvCmColor& color, KvInt16 index) {
  if (index == -1) color.setColorMethod(KvCmEntityColor::kByLayer);
  if (index == -2) color.setColorMethod(KvCmEntityColor::kByBlock);
  if (index >= 0) color.setColorIndex(static_cast<KvUInt16>(index));
}

// The low 24 bits are 0xRRGGBB: 0x00FF8000 gives red 255, green 128 and blue 0. The top byte is
// not used.
void readTrueColor(KvCmColor& color, KvUInt32 word) {
  color.setRGB(static_cast<KvUInt8>(word >> 16), static_cast<KvUInt8>(word >> 8), static_cast<KvUInt8>(word));
}

// Entries keep plot styles by name, so an id is translated at once. Without a dictionary the name
// is empty.
KvString plotStyleWithId(const KvDbDatabase* database, const KvDbObjectId& id) {
  const KvDbDictionaryPtr names = KvDbDictionary::cast(database->getPlotStyleNameDictionaryId(false).openObject());
  return names.isNull() ? KvString() : names->nameAt(id);
}

} // namespace

KvLayerStateEntry::KvLayerStateEntry(const KvDbLayerTableRecord* record, const KvDbViewport* viewport)
    : layer{record->objectId(), {}}, values(kFlags | kColor | kLineWeight | kLinetype | kPlotStyle | kTransparency) {
  // For example, a layer that is on, thawed, locked and plottable, and not frozen in new
  // viewports, gets 4 | 8 = 12.
  flags = (record->isOff() ? kLayerOff : 0u) | (record->isFrozen() ? kLayerFrozen : 0u) |
          (record->isLocked() ? kLayerLocked : 0u) | (record->isPlottable() ? kLayerPlottable : 0u) |
          (record->VPDFLT() ? kLayerNewViewportFrozen : 0u);
  // A null id asks the layer for its own properties, the id of a viewport for those that apply
  // there.
  const KvDbObjectId where = viewport ? viewport->objectId() : KvDbObjectId();
  if (viewport && viewport->isLayerFrozenInViewport(layer.id)) flags |= kLayerViewportFrozen;
  color = record->color(where);
  lineWeight = record->lineWeight(where);
  linetype.id = record->linetypeObjectId(where);
  plotStyle = record->plotStyleName(where);
  transparency = record->transparency(where);
}

// Expects the item with the layer to come next, and reads on until the following layer or the end.
// Unknown codes are skipped.
bool KvLayerStateEntry::read(KvDbDxfFiler* filer) {
  constexpr KvUInt32 kOldViewportFrozen = 512;
  if (filer->nextItem() == 8)
    layer.text = filer->rdString();
  else
    layer.id = filer->rdObjectId();
  while (!filer->atEOF()) {
    const int code = filer->nextItem();
    if (KvLayerStateData::isLayer(code)) {
      // Leaves the code of the next layer for the next entry. If no value came in between, the
      // result is false and the caller drops this entry.
      filer->pushBackItem();
      return values != 0;
    }
    switch (code) {
    case 1:
    case 2:
      plotStyle = filer->rdString();
      values |= kPlotStyle;
      break;
    case 390:
      plotStyle = plotStyleWithId(filer->database(), filer->rdObjectId());
      values |= kPlotStyle;
      break;
    case 6:
      linetype = {KvDbObjectId(), filer->rdString()};
      values |= kLinetype;
      break;
    case 331:
      linetype = {filer->rdObjectId(), KvString()};
      values |= kLinetype;
      break;
    case 62:
      readIndex(color, filer->rdInt16());
      values |= kColor;
      break;
    case 92:
      readTrueColor(color, filer->rdUInt32());
      values |= kColor;
      break;
    case 300: color.setNamesFromDictionaryKey(filer->rdString()); break;
    case 90:
      flags = filer->rdUInt32();
      // Moves bit 512 to kLayerViewportFrozen, the only one that the rest of the code tests: 520
      // (512 + 8) becomes 40 (32 + 8).
      if (flags & kOldViewportFrozen) flags = (flags & ~kOldViewportFrozen) | kLayerViewportFrozen;
      values |= kFlags;
      break;
    case 370:
      lineWeight = static_cast<KvDb::LineWeight>(filer->rdInt16());
      values |= kLineWeight;
      break;
    case 440:
      transparency.serializeIn(filer->rdUInt32());
      values |= kTransparency;
      break;
    default: break;
    }
  }
  // The last entry is kept even without values. It still marks its layer as listed, so apply()
  // does not switch it off or freeze it along with the other layers.
  return true;
}

void KvLayerStateEntry::write(KvDbDxfFiler* filer) const {
  const bool isNamed = isNameOnly(filer);
  // A layer that the drawing lacks keeps its place by its name.
  const KvDbObjectId id = isNamed || !layer.id.isNull() ? layer.id : layer.findIn(filer->database()->getLayerTableId());
  isNamed || id.isNull() ? filer->wrString(8, layer.name()) : filer->wrObjectId(330, id);
  if (values & kFlags) filer->wrUInt32(90, flags);
  if (values & kColor) filer->wrInt16(62, color.indexToFile());
  if (values & kLineWeight) filer->wrInt16(370, static_cast<KvInt16>(lineWeight));
  if (values & kLinetype) {
    // An entry that was read by name gets its id here if the table has the linetype, so the
    // xrecord follows a later renaming.
    const KvDbObjectId linetypeId =
        isNamed || !linetype.id.isNull() ? linetype.id : linetype.findIn(filer->database()->getLinetypeTableId());
    isNamed || linetypeId.isNull() ? filer->wrString(6, linetype.name()) : filer->wrObjectId(331, linetypeId);
  }
  if (values & kPlotStyle) filer->wrString(isNamed ? 2 : 1, plotStyle);
  // The index alone cannot express a true colour. This item has to come after 62, because read()
  // lets the later one win.
  if (values & kColor && color.isByColor()) {
    filer->wrUInt32(92, color.color());
    if (const KvString key = color.getDictionaryKey(); !key.isEmpty()) filer->wrString(300, key);
  }
  if (values & kTransparency) filer->wrUInt32(440, transparency.serializeOut());
}

bool KvLayerStateEntry::matches(const KvLayerStateEntry& present) const {
  // A value that the entry lacks counts as equal. The flags are compared as a whole, whatever the
  // mask of the state, so a single differing bit is a mismatch.
  const auto lacks = [this](Value value) { return !(values & value); };
  return (lacks(kFlags) || flags == present.flags) && (lacks(kColor) || isSameColor(color, present.color)) &&
         (lacks(kLineWeight) || lineWeight == present.lineWeight) &&
         (lacks(kLinetype) || linetype.isSame(present.linetype)) &&
         (lacks(kPlotStyle) || plotStyle == present.plotStyle) &&
         (lacks(kTransparency) || transparency == present.transparency);
}

// --- a whole state

void KvLayerStateData::capture(const KvDbDatabase* database, int newMask, const KvDbViewport* viewport) {
  // Only remembered here: the entries get all their values whatever the mask, which takes effect
  // when the state is restored.
  mask = newMask;
  description.empty();
  hasViewportData = viewport != nullptr;
  currentLayer = KvDbSymUtil::getSymbolName(database->getCLAYER());
  layers.clear();
  const KvDbSymbolTablePtr table = database->getLayerTableId().safeOpenObject();
  for (const KvDbLayerTableRecordPtr layer : table->records())
    if (!layer.isNull()) layers.emplace_back(layer.get(), viewport);
}

// Meant for a new object: if their items are missing, `mask`, `hasViewportData` and `currentLayer`
// keep what they had, and only a new object has the defaults -1, false and empty. These items must
// precede the first layer, because KvLayerStateEntry::read takes everything after it up to the
// next layer.
void KvLayerStateData::read(KvDbDxfFiler* filer) {
  layers.clear();
  description.empty();
  while (!filer->atEOF()) {
    switch (const int code = filer->nextItem(); code) {
    case 91: mask = filer->rdInt32(); break;
    case 301: description += filer->rdString(); break; // DXF files contain a long one in pieces
    case 290: hasViewportData = filer->rdBool(); break;
    case 302: currentLayer = filer->rdString(); break;
    case 8:
    case 330: {
      filer->pushBackItem();
      KvLayerStateEntry entry;
      if (entry.read(filer) && !entry.layer.name().isEmpty()) layers.push_back(std::move(entry));
      break;
    }
    default: KV_FAIL_ONCE();
    }
  }
}

// Writes the common items before the layers, the order that read() depends on.
void KvLayerStateData::write(KvDbDxfFiler* filer) const {
  filer->wrInt32(91, mask);
  filer->wrString(301, description);
  filer->wrBool(290, hasViewportData);
  filer->wrString(302, currentLayer);
  for (const KvLayerStateEntry& entry : layers) entry.write(filer);
}

void KvLayerStateData::readFrom(const KvDbObjectId& id) {
  const KvDbXrecordPtr xrecord = id.safeOpenObject();
  KvDbXrecDxfFiler filer(xrecord, id.database());
  read(&filer);
}

void KvLayerStateData::writeTo(KvDbXrecord* xrecord) const {
  // Empties the xrecord first, so that the items of a state that is saved again do not stay beside
  // the new ones.
  kvThrowIfFailed(xrecord->setFromRbChain(nullptr));
  KvDbXrecDxfFiler filer(xrecord, xrecord->database());
  write(&filer);
  kvThrowIfFailed(filer.push());
}

// Checks in one direction: a listed layer that the drawing lacks is a mismatch, while additional
// layers in the drawing do not matter. A current layer that is not stored is not compared.
bool KvLayerStateData::matchesDrawing(const KvDbDatabase* database, const KvDbViewport* viewport) const {
  if (!currentLayer.isEmpty() && currentLayer != KvDbSymUtil::getSymbolName(database->getCLAYER())) return false;
  for (const KvLayerStateEntry& entry : layers) {
    const KvDbLayerTableRecordPtr layer = entry.layer.findIn(database->getLayerTableId()).openObject();
    if (layer.isNull() || !entry.matches({layer.get(), viewport})) return false;
  }
  return true;
}

// The order of arguments matters: getLayerId(database, name) adds a layer that is missing, while
// getLayerId(name, database) in apply() looks it up. "Site|Walls" has its bar at index 4 and is
// passed over; for "Walls" the index is negative.
void KvLayerStateData::addMissingLayers(KvDbDatabase* database) const {
  for (const KvLayerStateEntry& entry : layers)
    if (const KvString name = entry.layer.name(); name.find(L'|') < 0) KvDbSymUtil::getLayerId(database, name);
}

// --- restoring

namespace {

class LayerChange { // opens the layer for write at the first difference
public:
  explicit LayerChange(const KvDbObjectId& id) : layer(id.safeOpenObject()) {}
  template<class Set> void when(bool differs, Set set) {
    if (!differs) return;
    // At most one upgrade succeeds for a layer, however many properties differ. If it fails, the
    // exception leaves before `set` runs.
    if (!m_isWritable) kvThrowIfFailed(layer->upgradeOpen());
    m_isWritable = true;
    set();
  }
  void setOff(bool off) {
    when(layer->isOff() != off, [&] { layer->setIsOff(off); });
  }
  void setFrozen(bool frozen) {
    when(layer->isFrozen() != frozen, [&] { layer->setIsFrozen(frozen); });
  }
  const KvDbLayerTableRecordPtr layer;

private:
  bool m_isWritable = false;
};

// Brings entries to their layers one at a time. apply() changes the layer at once, but only
// collects the ids to freeze or thaw in the viewport. finish() must follow after the last entry to
// carry that out.
class Restore {
public:
  Restore(KvDbDatabase* database, int mask, KvDbViewport* viewport, int flags)
      : m_pDatabase(database), m_mask(mask), m_pViewport(viewport),
        m_asOverrides(viewport && (flags & Manager::kRestoreAsViewportOverrides)) {}

  void apply(const KvLayerStateEntry& entry, const KvDbObjectId& id) {
    LayerChange change(id);
    if (entry.values & KvLayerStateEntry::kFlags) applyFlags(entry.flags, change);
    const KvDbObjectId where = m_asOverrides ? m_pViewport->objectId() : KvDbObjectId();
    const KvDbLayerTableRecordPtr& layer = change.layer;
    // Both tests are needed: without the second, a value that the entry lacks would overwrite the
    // layer with a default such as kLineWeightDefault.
    const auto wants = [&](int bit, KvLayerStateEntry::Value value) { return m_mask & bit && entry.values & value; };
    if (wants(Manager::kMaskColor, KvLayerStateEntry::kColor) && KvDbLayerTableRecordImpl::isLayerColor(entry.color))
      change.when(!isSameColor(entry.color, layer->color(where)),
                  [&] { m_asOverrides ? layer->setColor(entry.color, where) : layer->setColor(entry.color); });
    if (wants(Manager::kMaskLineWeight, KvLayerStateEntry::kLineWeight))
      change.when(entry.lineWeight != layer->lineWeight(where), [&] {
        m_asOverrides ? layer->setLineWeight(entry.lineWeight, where) : layer->setLineWeight(entry.lineWeight);
      });
    if (wants(Manager::kMaskLinetype, KvLayerStateEntry::kLinetype)) {
      KvDbObjectId linetype = entry.linetype.findIn(m_pDatabase->getLinetypeTableId());
      if (linetype.isNull()) {
        linetype = m_pDatabase->getLinetypeContinuousId();
        missingLinetypes.insert(entry.linetype.name());
      }
      // Whether the layer accepts the linetype is asked only if its own linetype is to change, not
      // for an override.
      const bool isAccepted = m_asOverrides || implOf<KvDbLayerTableRecordImpl>(layer)->acceptsLinetype(linetype);
      change.when(isAccepted && linetype != layer->linetypeObjectId(where), [&] {
        m_asOverrides ? layer->setLinetypeObjectId(linetype, where) : layer->setLinetypeObjectId(linetype);
      });
    }
    if (wants(Manager::kMaskPlotStyle, KvLayerStateEntry::kPlotStyle))
      change.when(entry.plotStyle != layer->plotStyleName(where),
                  [&] { applyPlotStyle(entry.plotStyle, layer, where); });
    if (wants(Manager::kMaskTransparency, KvLayerStateEntry::kTransparency))
      change.when(entry.transparency != layer->transparency(where), [&] {
        if (m_asOverrides)
          layer->setTransparency(entry.transparency, where);
        else
          kvThrowIfFailed(layer->setTransparency(entry.transparency));
      });
  }

  void finish() {
    // The two lists are filled only if there is a viewport, so the pointer is not null when one of
    // them has content.
    if (!m_frozen.isEmpty()) m_pViewport->freezeLayersInViewport(m_frozen);
    if (!m_thawed.isEmpty()) m_pViewport->thawLayersInViewport(m_thawed);
  }

  std::set<KvString> missingLinetypes;

private:
  void applyFlags(KvUInt32 flags, LayerChange& change) {
    using Entry = KvLayerStateEntry;
    const KvDbLayerTableRecordPtr& layer = change.layer;
    // With a viewport, off and frozen are not copied to the layer, where they would affect other
    // viewports too. The end of this method turns them into a freeze in the viewport.
    if (!m_pViewport && m_mask & Manager::kMaskOnOff) change.setOff(flags & Entry::kLayerOff);
    if (!m_pViewport && m_mask & Manager::kMaskFrozen) change.setFrozen(flags & Entry::kLayerFrozen);
    if (const bool locked = flags & Entry::kLayerLocked; m_mask & Manager::kMaskLocked)
      change.when(layer->isLocked() != locked, [&] { layer->setIsLocked(locked); });
    if (const bool plottable = flags & Entry::kLayerPlottable; m_mask & Manager::kMaskPlottable)
      change.when(layer->isPlottable() != plottable, [&] { layer->setIsPlottable(plottable); });
    if (const bool frozen = flags & Entry::kLayerNewViewportFrozen; m_mask & Manager::kMaskNewViewportFrozen)
      change.when(layer->VPDFLT() != frozen, [&] { layer->setVPDFLT(frozen); });
    if (!(m_mask & Manager::kMaskViewportFrozen)) return;
    if (!m_pViewport) {
      // Runs after kLayerFrozen and wins over it: without a viewport, flags 40 (32 + 8) first thaw
      // the layer and then freeze it, if the mask has both bits.
      if (flags & Entry::kLayerViewportFrozen) change.setFrozen(true);
    } else if (flags & (Entry::kLayerViewportFrozen | Entry::kLayerFrozen | Entry::kLayerOff)) {
      // Off and frozen lead here too: flags 10 (2 + 8) freeze the layer in this viewport, and its
      // own on and frozen settings stay.
      m_frozen.append(layer->objectId());
    } else {
      m_thawed.append(layer->objectId());
      // Thawing in the viewport is not enough to show a layer that is off or frozen as a whole.
      // With flags 8 both are therefore reset, which other viewports see as well.
      change.setOff(false);
      change.setFrozen(false);
    }
  }

  // Has no effect if plot styles depend on colours.
  void applyPlotStyle(const KvString& name, KvDbLayerTableRecord* layer, const KvDbObjectId& where) const {
    KvResult result = eOk;
    if (!m_asOverrides)
      result = layer->setPlotStyleName(name);
    else if (KvDbObjectId style; (result = kvdbGetPlotStyleNameId(m_pDatabase, name, style)) == eOk)
      layer->setPlotStyleName(style, where);
    // A plot style that the drawing lacks leaves the layer as it is; other failures end the
    // restore.
    if (result != eKeyNotFound && result != eColorDependentMode) kvThrowIfFailed(result);
  }

  KvDbDatabase* const m_pDatabase;
  const int m_mask;
  KvDbViewport* const m_pViewport;
  const bool m_asOverrides;
  KvDbObjectIdArray m_frozen, m_thawed;
};

} // namespace

std::set<KvString> KvLayerStateData::apply(KvDbDatabase* database, int wantedMask, KvDbViewport* viewport,
                                           int restoreFlags) const {
  const KvDbObjectId table = database->getLayerTableId();
  // The current layer is set whatever the mask says. It stays as it is if the drawing lacks the
  // stored one.
  if (const KvDbObjectId current = KvDbSymUtil::getLayerId(currentLayer, database);
      !current.isErased() && current != database->getCLAYER())
    database->setCLAYER(current);
  Restore restore(database, wantedMask == -1 ? mask : wantedMask, viewport, restoreFlags);
  std::unordered_set<KvDbStub*> listed;
  for (const KvLayerStateEntry& entry : layers)
    if (const KvDbObjectId id = entry.layer.findIn(table); !id.isNull()) {
      restore.apply(entry, id);
      listed.insert(id);
    }
  restore.finish();
  if (!(restoreFlags & (Manager::kRestoreOthersOff | Manager::kRestoreOthersFrozen))) return restore.missingLinetypes;
  KvDbObjectIdArray others;
  // Collects the ids first, so that no layer is changed while the table is walked.
  for (const KvDbObjectId& id : KvDbSymbolTablePtr(table.safeOpenObject())->ids())
    if (!listed.contains(id)) others.append(id);
  for (const KvDbObjectId& id : others) {
    LayerChange change(id);
    // Acts on the layers themselves, even if the state is restored for a viewport.
    if (restoreFlags & Manager::kRestoreOthersOff) change.setOff(true);
    if (restoreFlags & Manager::kRestoreOthersFrozen) change.setFrozen(true);
  }
  return restore.missingLinetypes;
}
