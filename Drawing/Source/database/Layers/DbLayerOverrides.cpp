// What a layer stores in xrecords of its extension dictionary: the flag "reconciled", and the properties that it has in
// single viewports. There is one xrecord for each property, with a group of four items for each viewport:
//
//   102 key of the property   335 viewport   the value   102 "}"
#include "DbDatabase.h"
#include "DbLinetypeTableRecord.h"
#include "DbPlaceHolder.h"
#include "DbViewport.h"
#include "Objects/ReferenceCheck.h"
#include "DbLayerTableRecordImpl.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "DbUtils.h"
#include "Dictionaries/DbXrecordImpl.h"
#include "Dictionaries/ObjectXrecords.h"
#include <algorithm>
#include <iterator>

namespace {

// Tells where a property is stored: the name of its xrecord, the text of the 102 item that opens a
// group, and the code that the value must have.
struct Property {
  const KvChar* xrecord;
  const KvChar* key;
  int valueCode;
};
constexpr Property kColor = {L"ADSK_XREC_LAYER_COLOR_OVR", L"{ADSK_LYR_COLOR_OVERRIDE", 420};
constexpr Property kLinetype = {L"ADSK_XREC_LAYER_LINETYPE_OVR", L"{ADSK_LYR_LINETYPE_OVERRIDE", 343};
constexpr Property kLineWeight = {L"ADSK_XREC_LAYER_LINEWT_OVR", L"{ADSK_LYR_LINEWT_OVERRIDE", 91};
constexpr Property kPlotStyle = {L"ADSK_XREC_LAYER_PLOTSTYLE_OVR", L"{ADSK_LYR_PLOTSTYLE_OVERRIDE", 344};
constexpr Property kTransparency = {L"ADSK_XREC_LAYER_ALPHA_OVR", L"{ADSK_LYR_ALPHA_OVERRIDE", 440};
// The functions for all properties go through this list, so a property missing here would be
// neither removed nor reported by them. copyOverrides() names each property itself.
constexpr Property kProperties[] = {kColor, kLinetype, kLineWeight, kPlotStyle, kTransparency};

// Moves the iterator to the value in the group of the viewport, or to the end if there is none. Returns the position at
// which the group begins.
KvUInt32 seekViewportOverride(KvXDataIterator& it, const KvDbObjectId& viewport, const Property& property) {
  // With two complete groups and the second viewport wanted, the result is the position of the
  // fifth item, and the iterator ends on the seventh. If nothing is found, the result is of no
  // use, so callers must test isReadable() first.
  KvUInt32 start = it.position();
  while (it.isReadable()) {
    start = it.position();
    const bool isKey = it.curRestype() == 102 && it.getString() == property.key;
    it.next();
    // On a mismatch the next round tests the present item as a possible key, so the search finds
    // its way again after an incomplete group.
    if (!isKey || !it.isReadable() || it.curRestype() != 335 || it.getHandle() != viewport.getHandle()) continue;
    it.next();
    if (it.isReadable() && it.curRestype() == property.valueCode) break;
  }
  return start;
}

// Null means that the viewport has no value of its own: it is erased, the xrecord is absent or no
// group fits. The getters below then fall back to the value of the layer.
KvResBufPtr findViewportOverride(const KvDbLayerTableRecord* layer, const KvDbObjectId& viewport,
                                 const Property& property, bool* isOverridden = nullptr) {
  layer->assertReadEnabled();
  KvResBufPtr value;
  if (const KvDbXrecordPtr xrecord = viewport.isErased() ? nullptr : kvdbFindXrecord(layer, property.xrecord);
      !xrecord.isNull()) {
    const KvXDataIteratorPtr it = implOf<KvDbXrecordImpl>(xrecord)->newIterator();
    seekViewportOverride(*it, viewport, property);
    if (it->isReadable()) value = it->readItem(nullptr);
  }
  if (isOverridden) *isOverridden = !value.isNull();
  return value;
}

// Replaces the value in the group of the viewport or appends a new group; the groups of other
// viewports are left alone. An erased viewport is refused with eInvalidInput.
void setViewportOverride(KvDbLayerTableRecord* layer, const KvDbObjectId& viewport, const Property& property,
                         const KvResBufPtr& value) {
  if (viewport.isErased()) throw KvError(eInvalidInput);
  const KvDbObjectId own = kvdbCheckedReference(layer, viewport, KvDbViewport::desc());
  const KvResBufPtr old = findViewportOverride(layer, viewport, property);
  // Returns before anything is opened for writing, so setting the same value again does not count
  // as a change to the layer.
  if (!old.isNull() && *old == *value) return;
  layer->assertWriteEnabled(true, true);
  // kDrcIgnore keeps an xrecord that exists already, with the groups of the other viewports in it.
  const KvDbXrecordPtr xrecord = layer->createXrecord(property.xrecord, KvDb::kDrcIgnore);
  xrecord->assertWriteEnabled(true, true);
  if (!old.isNull()) {
    const KvXDataIteratorPtr it = implOf<KvDbXrecordImpl>(xrecord)->newIterator();
    seekViewportOverride(*it, viewport, property);
    return it->writeItem(value, nullptr);
  }
  const KvResBufPtr group = KvResBuf::newRb(102, property.key);
  // seekViewportOverride() needs key, viewport and value directly after one another, and removal
  // needs the closing "}".
  group->setNext(KvResBuf::newRb(335, own))->setNext(value)->setNext(KvResBuf::newRb(102, L"}"));
  kvThrowIfFailed(xrecord->appendRbChain(group, layer->database()));
}

// Finds the group, walks from its value to the closing item and cuts all of it out. If the
// viewport has no group, the iterator is already at the end, and neither layer nor xrecord is
// changed.
void removeViewportOverride(KvDbLayerTableRecord* layer, const KvDbObjectId& viewport, const Property& property) {
  const KvDbXrecordPtr xrecord = kvdbFindXrecord(layer, property.xrecord);
  if (xrecord.isNull()) return;
  const KvXDataIteratorPtr it = implOf<KvDbXrecordImpl>(xrecord)->newIterator();
  const KvUInt32 start = seekViewportOverride(*it, viewport, property);
  while (it->isReadable() && it->curRestype() != 102) it->next();
  if (!it->isReadable() || it->getString() != L"}") return; // damaged: the next "}" belongs to another group
  it->next();
  layer->assertWriteEnabled(true, true);
  kvThrowIfFailed(xrecord->upgradeOpen());
  // True if this group is the only content. The xrecord must then go as a whole, because
  // hasAnyOverrides() looks only for its existence. With two groups, removing the first gives
  // start 0 but not done(), and removing the second gives done() but a later start, so either is
  // just cut out.
  if (start == 0 && it->done()) {
    kvThrowIfFailed(xrecord->erase());
  } else {
    xrecord->assertWriteEnabled(true, true);
    it->cut(start, it->position());
  }
}

} // namespace

// --- properties in one viewport

KvCmColor KvDbLayerTableRecord::color(const KvDbObjectId& viewport, bool* isOverridden) const {
  const KvResBufPtr value = findViewportOverride(this, viewport, kColor, isOverridden);
  if (value.isNull()) return color();
  KvCmColor found;
  // The item holds a signed number; the cast brings back the same 32 bits even if it is negative.
  found.setColor(static_cast<KvUInt32>(value->getInt32()));
  return found;
}
void KvDbLayerTableRecord::setColor(const KvCmColor& color, const KvDbObjectId& viewport) {
  if (!KvDbLayerTableRecordImpl::isLayerColor(color)) throw KvError(eInvalidInput);
  setViewportOverride(this, viewport, kColor, KvResBuf::newRb(kColor.valueCode, color.color()));
}
void KvDbLayerTableRecord::removeColorOverride(const KvDbObjectId& viewport) {
  removeViewportOverride(this, viewport, kColor);
}

KvDbObjectId KvDbLayerTableRecord::linetypeObjectId(const KvDbObjectId& viewport, bool* isOverridden) const {
  const KvResBufPtr value = findViewportOverride(this, viewport, kLinetype, isOverridden);
  return value.isNull() ? linetypeObjectId() : value->getObjectId(database());
}
void KvDbLayerTableRecord::setLinetypeObjectId(const KvDbObjectId& id, const KvDbObjectId& viewport) {
  const KvDbObjectId own = kvdbCheckedReference(this, id, KvDbLinetypeTableRecord::desc());
  setViewportOverride(this, viewport, kLinetype, KvResBuf::newRb(kLinetype.valueCode, own));
}
void KvDbLayerTableRecord::removeLinetypeOverride(const KvDbObjectId& viewport) {
  removeViewportOverride(this, viewport, kLinetype);
}

KvDb::LineWeight KvDbLayerTableRecord::lineWeight(const KvDbObjectId& viewport, bool* isOverridden) const {
  const KvResBufPtr value = findViewportOverride(this, viewport, kLineWeight, isOverridden);
  return value.isNull() ? lineWeight() : KvDb::LineWeight(value->getInt32());
}
void KvDbLayerTableRecord::setLineWeight(KvDb::LineWeight weight, const KvDbObjectId& viewport) {
  // The way through the index ensures that only a weight which lineWeightByIndex() can return is
  // stored.
  const KvDb::LineWeight valid = KvDbUtils::lineWeightByIndex(KvDbUtils::lineWeightIndex(weight));
  setViewportOverride(this, viewport, kLineWeight, KvResBuf::newRb(kLineWeight.valueCode, KvInt32(valid)));
}
void KvDbLayerTableRecord::removeLineWeightOverride(const KvDbObjectId& viewport) {
  removeViewportOverride(this, viewport, kLineWeight);
}

KvDbObjectId KvDbLayerTableRecord::plotStyleNameId(const KvDbObjectId& viewport, bool* isOverridden) const {
  const KvResBufPtr value = findViewportOverride(this, viewport, kPlotStyle, isOverridden);
  return value.isNull() ? plotStyleNameId() : value->getObjectId(database());
}
KvString KvDbLayerTableRecord::plotStyleName(const KvDbObjectId& viewport, bool* isOverridden) const {
  const KvDbObjectId id = plotStyleNameId(viewport, isOverridden);
  // The name can depend on the colour, so the colour is taken for the same viewport, with its
  // override if it has one. `isOverridden` refers to the plot style alone.
  return kvdbGetPlotStyleNameById(database(), id, KvDbLayerTableRecordImpl::colorIndexOf(color(viewport)));
}
void KvDbLayerTableRecord::setPlotStyleName(const KvDbObjectId& id, const KvDbObjectId& viewport) {
  const KvDbObjectId own = kvdbCheckedReference(this, id, KvDbPlaceHolder::desc());
  setViewportOverride(this, viewport, kPlotStyle, KvResBuf::newRb(kPlotStyle.valueCode, own));
}
void KvDbLayerTableRecord::setPlotStyleName(const KvString& name, const KvDbObjectId& viewport) {
  KvDbObjectId id;
  // Unlike in the other setters, an erased viewport is no error here: the plot style of the layer
  // itself is set.
  const bool isForLayer = viewport.isErased();
  const KvResult found = isForLayer ? setPlotStyleName(name) : kvdbGetPlotStyleNameId(database(), name, id);
  if (found != eOk && found != eKeyNotFound) throw KvError(found); // eKeyNotFound: the name was new and has been added
  if (!isForLayer) setPlotStyleName(id, viewport);
}
void KvDbLayerTableRecord::removePlotStyleOverride(const KvDbObjectId& viewport) {
  removeViewportOverride(this, viewport, kPlotStyle);
}

KvCmTransparency KvDbLayerTableRecord::transparency(const KvDbObjectId& viewport, bool* isOverridden) const {
  const KvResBufPtr value = findViewportOverride(this, viewport, kTransparency, isOverridden);
  if (value.isNull()) return transparency();
  KvCmTransparency found;
  // Reads back the number that setTransparency() gets from serializeOut(), so the two calls must
  // stay a pair.
  found.serializeIn(static_cast<KvUInt32>(value->getInt32()));
  return found;
}
void KvDbLayerTableRecord::setTransparency(const KvCmTransparency& transparency, const KvDbObjectId& viewport) {
  setViewportOverride(this, viewport, kTransparency,
                      KvResBuf::newRb(kTransparency.valueCode, transparency.serializeOut()));
}
void KvDbLayerTableRecord::removeTransparencyOverride(const KvDbObjectId& viewport) {
  removeViewportOverride(this, viewport, kTransparency);
}

// --- all properties

void KvDbLayerTableRecord::removeViewportOverrides(const KvDbObjectId& viewport) {
  for (const Property& property : kProperties) removeViewportOverride(this, viewport, property);
}

// Erases the xrecords whole instead of group by group, which also clears damaged groups that
// removeViewportOverride() leaves alone.
void KvDbLayerTableRecord::removeAllOverrides() {
  for (const Property& property : kProperties)
    if (const KvDbXrecordPtr xrecord = kvdbFindXrecord(this, property.xrecord); !xrecord.isNull()) {
      assertWriteEnabled(true, true);
      kvThrowIfFailed(xrecord->upgradeOpen());
      kvThrowIfFailed(xrecord->erase());
    }
}

bool KvDbLayerTableRecord::hasOverrides(const KvDbObjectId& viewport) const {
  return std::any_of(std::begin(kProperties), std::end(kProperties), [&](const Property& property) {
    return !findViewportOverride(this, viewport, property).isNull();
  });
}

// The groups are not examined, so an xrecord that has only groups of erased viewports counts, too.
bool KvDbLayerTableRecord::hasAnyOverrides() const {
  return std::any_of(std::begin(kProperties), std::end(kProperties),
                     [&](const Property& property) { return !kvdbFindXrecord(this, property.xrecord).isNull(); });
}

// Copies only what the source viewport overrides; other overrides that the target viewport already
// has are kept. The layers may be in different drawings, so plot style and linetype are carried
// over by name instead of by id.
void KvDbLayerTableRecordImpl::copyOverrides(const KvDbLayerTableRecord* source, const KvDbObjectId& sourceViewport,
                                             KvDbLayerTableRecord* target, const KvDbObjectId& targetViewport) {
  bool isSet = false;
  if (const KvCmColor color = source->color(sourceViewport, &isSet); isSet) target->setColor(color, targetViewport);
  if (const KvDb::LineWeight weight = source->lineWeight(sourceViewport, &isSet); isSet)
    target->setLineWeight(weight, targetViewport);
  if (const KvCmTransparency transparency = source->transparency(sourceViewport, &isSet); isSet)
    target->setTransparency(transparency, targetViewport);
  if (const KvString style = source->plotStyleName(sourceViewport, &isSet); isSet)
    target->setPlotStyleName(style, targetViewport);
  const KvDbObjectId linetype = source->linetypeObjectId(sourceViewport, &isSet);
  if (!isSet || linetype.isErased()) return;
  const KvDbSymbolTablePtr linetypes = target->database()->getLinetypeTableId().safeOpenObject();
  // A linetype whose name the target drawing lacks is passed over, and the target keeps what it
  // had.
  if (const KvDbObjectId own = linetypes->getAt(KvDbSymUtil::getSymbolName(linetype)); !own.isNull())
    target->setLinetypeObjectId(own, targetViewport);
}

// --- reconciled layers

namespace {
constexpr const KvChar* kReconciled = L"ADSK_XREC_LAYER_RECONCILED";
}

bool KvDbLayerTableRecord::isReconciled(const KvDbObjectId& id) {
  return KvDbLayerTableRecordPtr(id.safeOpenObject())->isReconciled();
}

// A layer without the xrecord, or with one that begins with another kind of item, counts as not
// reconciled.
bool KvDbLayerTableRecord::isReconciled() const {
  const KvResBufPtr mark = kvdbXrecordItems(this, kReconciled);
  return !mark.isNull() && mark->restype() == 290 && mark->getBool();
}

// False is stored, too, instead of erasing the xrecord. A first item with code 290 is changed in
// place and the items after it are kept; otherwise one new item replaces the whole content.
void KvDbLayerTableRecord::setIsReconciled(bool reconciled) {
  const KvDbXrecordPtr xrecord = createXrecord(kReconciled, KvDb::kDrcIgnore);
  KvResBufPtr mark = kvdbReadableItems(xrecord);
  if (mark.isNull() || mark->restype() != 290) mark = KvResBuf::newRb(290);
  mark->setBool(reconciled);
  kvThrowIfFailed(xrecord->setFromRbChain(mark, database()));
}
