/*
 * Gives access to the state and properties of a layer, guards its name and erasure, and passes its
 * appearance to the graphics system. Setters with restricted input test it before they write, so a
 * refused value leaves the layer as it was. After the write, noteOverride records the change for
 * layers of xrefs. Transparency and description are not members but extended data, which is
 * searched again on each call. Null ids for linetype and material stand for defaults, which are
 * filled in on reading.
 */
#include "DbLayerTableRecord.h"

#include "DbDatabase.h"
#include "DbLayerTableRecordImpl.h"
#include "DbLinetypeTableRecord.h"
#include "DbMaterial.h"
#include "DbPlaceHolder.h"
#include "DbUtils.h"
#include "DbXRefLayerPropertyOverride.h"
#include "Gi/KvGiLayerTraits.h"
#include "Gi/KvGiSubEntityTraits.h"
#include "Gi/KvGiViewportDraw.h"
#include "Objects/ReferenceCheck.h"
#include "ResBuf.h"
#include "Visuals/DefaultMaterials.h"

KV_DB_DEFINE_OBJECT(KvDbLayerTableRecord, KvDbSymbolTableRecord);

namespace {

KvDbLayerTableRecordPtr open(const KvDbObjectId& id) { return id.safeOpenObject(); }

using Override = KvXRefLayerPropertyOverride;

// Changes that are made in the host drawing to a layer of an xref are recorded, so that reloading the xref keeps them.
void noteOverride(KvDbLayerTableRecord* layer, Override::XRefLayerPropertyOverrideType type) {
  if (layer->isDependent()) Override::addXRefLayerOverride(layer, type);
}

} // namespace

// --- state

using Impl = KvDbLayerTableRecordImpl;

bool KvDbLayerTableRecord::isFrozen() const { return reading<Impl>(this)->has(Impl::kFrozen); }
void KvDbLayerTableRecord::setIsFrozen(bool frozen) {
  writing<Impl>(this)->set(Impl::kFrozen, frozen);
  noteOverride(this, Override::kFrozen);
}
bool KvDbLayerTableRecord::isOff() const { return reading<Impl>(this)->m_isOff; }
void KvDbLayerTableRecord::setIsOff(bool off) {
  writing<Impl>(this)->m_isOff = off;
  noteOverride(this, Override::kOff);
}
bool KvDbLayerTableRecord::VPDFLT() const { return reading<Impl>(this)->has(Impl::kFrozenInNewViewports); }
void KvDbLayerTableRecord::setVPDFLT(bool frozen) {
  writing<Impl>(this)->set(Impl::kFrozenInNewViewports, frozen);
  noteOverride(this, Override::kNewViewportFrozen);
}
bool KvDbLayerTableRecord::isLocked() const { return reading<Impl>(this)->has(Impl::kLocked); }
void KvDbLayerTableRecord::setIsLocked(bool locked) {
  writing<Impl>(this)->set(Impl::kLocked, locked);
  noteOverride(this, Override::kLocked);
}
// The result can be false after setIsPlottable(true): the flag is stored as given, but has no
// effect while the layer is called "Defpoints".
bool KvDbLayerTableRecord::isPlottable() const { return reading<Impl>(this)->isPlottable(); }
void KvDbLayerTableRecord::setIsPlottable(bool plottable) {
  writing<Impl>(this)->m_isPlottable = plottable;
  noteOverride(this, Override::kPlot);
}

bool KvDbLayerTableRecord::isHidden() const { return getName().find(L'*') == 0; }
bool KvDbLayerTableRecord::isHidden(const KvDbObjectId& id) { return open(id)->isHidden(); }

// Hiding is no flag but part of the name, so this renames the layer, "Walls" to "*Walls" or back,
// and setName can refuse it. The early return keeps a second asterisk from being added.
void KvDbLayerTableRecord::setIsHidden(bool hidden) {
  if (hidden == isHidden()) return;
  const KvString name = getName();
  setName(hidden ? L"*" + name : name.mid(1));
}

// --- properties

KvCmColor KvDbLayerTableRecord::color() const { return reading<Impl>(this)->m_color; }

void KvDbLayerTableRecord::setColor(const KvCmColor& color) {
  if (!Impl::isLayerColor(color)) throw KvError(eInvalidInput);
  writing<Impl>(this)->m_color = color;
  noteOverride(this, Override::kColor);
}

KvInt16 KvDbLayerTableRecord::colorIndex() const { return reading<Impl>(this)->getLayerColorIndex(false); }

void KvDbLayerTableRecord::setColorIndex(KvInt16 index) {
  // Refuses 0 and 256, which mean ByBlock and ByLayer, and negative numbers, which mark layers as
  // off only in files.
  if (index < 1 || index > 255) throw KvError(eInvalidInput);
  KvCmColor color;
  color.setColorIndex(static_cast<KvUInt16>(index));
  setColor(color);
}

KvDb::LineWeight KvDbLayerTableRecord::lineWeight() const {
  return KvDbUtils::lineWeightByIndex(reading<Impl>(this)->m_lineWeightIndex);
}
void KvDbLayerTableRecord::setLineWeight(KvDb::LineWeight weight) {
  writing<Impl>(this)->m_lineWeightIndex = KvDbUtils::lineWeightIndex(weight);
  noteOverride(this, Override::kLineweight);
}

KvDbObjectId KvDbLayerTableRecordImpl::linetypeId() const {
  // A null id counts as Continuous. Without a database there is no such linetype to name, and the
  // id stays null.
  const KvDbObjectId id = KvPlotStyleRef::linetypeId();
  return id.isNull() && database() ? database()->getLinetypeContinuousId() : id;
}
KvDbObjectId KvDbLayerTableRecord::linetypeObjectId() const { return reading<Impl>(this)->linetypeId(); }
// A layer of the drawing itself must not use a linetype that belongs to an xref, since that goes
// away with the xref. Layers of xrefs are exempt. An id that is null or cannot be opened is
// accepted as well, so callers that need an existing linetype have to check that themselves.
bool KvDbLayerTableRecordImpl::acceptsLinetype(const KvDbObjectId& id) const {
  const KvDbSymbolTableRecordPtr linetype =
      isDependentOnXref() ? nullptr : KvDbSymbolTableRecord::cast(id.openObject());
  return linetype.isNull() || !linetype->isDependent();
}
void KvDbLayerTableRecordImpl::becomeOrdinary() {
  KvPlotStyleRef::becomeOrdinary();
  // a copy from another drawing still has the linetype there, which is going to be copied, too
  if (m_linetypeId.originalDatabase() == database() && !acceptsLinetype(m_linetypeId))
    m_linetypeId = database()->getLinetypeContinuousId();
}

void KvDbLayerTableRecordImpl::idsTranslated() {
  KvPlotStyleRef::idsTranslated();
  if (!acceptsLinetype(m_linetypeId)) m_linetypeId = database()->getLinetypeContinuousId();
}

void KvDbLayerTableRecord::setLinetypeObjectId(const KvDbObjectId& id) {
  const KvDbObjectId own = kvdbCheckedReference(this, id, KvDbLinetypeTableRecord::desc());
  // Undo must be able to restore whatever the layer had before, so the test is skipped then.
  if (!isUndoing() && !implOf<Impl>(this)->acceptsLinetype(own)) throw KvError(eInvalidInput);
  writing<Impl>(this)->setLinetype(own);
  noteOverride(this, Override::kLinetype);
}
// A null id stands for the global material, which is looked up on each call rather than stored in
// the layer.
KvDbObjectId KvDbLayerTableRecordImpl::materialId() const {
  if (!m_materialId.isNull() || !database()) return m_materialId;
  return KvDbDefaultMaterials::of(database()).find(KvDbDefaultMaterials::kGlobal);
}
KvDbObjectId KvDbLayerTableRecord::materialId() const {
  const KvDbObjectId id = reading<Impl>(this)->materialId();
  return id.isNull() && database() ? database()->globalMaterialId() : id;
}
void KvDbLayerTableRecord::setMaterialId(const KvDbObjectId& id) {
  const KvDbObjectId own = kvdbCheckedReference(this, id, KvDbMaterial::desc());
  writing<Impl>(this)->setMaterialId(own);
}

KvString KvDbLayerTableRecord::plotStyleName() const {
  const Impl* impl = reading<Impl>(this);
  return impl->plotStyleName(impl->getLayerColorIndex(false));
}
KvDbObjectId KvDbLayerTableRecord::plotStyleNameId() const { return reading<Impl>(this)->plotStyleId(); }
KvResult KvDbLayerTableRecord::setPlotStyleName(const KvString& name) {
  assertWriteEnabled(false, false);
  KvDbObjectId id;
  const KvResult result = kvdbGetPlotStyleNameId(database(), name, id);
  // With eKeyNotFound, the id is set as the lookup left it, and the caller still gets that result.
  // Other failures leave the plot style alone.
  if (result == eOk || result == eKeyNotFound) setPlotStyleName(id);
  return result;
}
void KvDbLayerTableRecord::setPlotStyleName(const KvDbObjectId& id) {
  const KvDbObjectId own = kvdbCheckedReference(this, id, KvDbPlaceHolder::desc());
  writing<Impl>(this)->setPlotStyleId(own);
  noteOverride(this, Override::kPlotStyle);
}

// --- colours of layers

bool KvDbLayerTableRecordImpl::isLayerColor(const KvCmColor& color) {
  // ByLayer and ByBlock take the colour from something else, which a layer cannot do. An index
  // must be from 1 to 255, so 7 passes while 0 and 256 fail. Methods that are not listed, such as
  // true colours, pass.
  switch (static_cast<int>(color.colorMethod())) {
  case KvCmEntityColor::kByLayer:
  case KvCmEntityColor::kByBlock:
  case 196:
  case 199: return false;
  case KvCmEntityColor::kByACI: return color.colorIndex() >= 1 && color.colorIndex() <= 255;
  default: return true;
  }
}

// True colours are turned into the closest index, for example pure red (255, 0, 0) into 1, for
// uses that know only indices.
KvInt16 KvDbLayerTableRecordImpl::colorIndexOf(const KvCmColor& color) {
  return static_cast<KvInt16>(color.isByColor() ? KvCmEntityColor::lookUpACI(color.red(), color.green(), color.blue())
                                                : color.colorIndex());
}

// Files mark a layer as off by a negative index: colour 3 gives -3 if `forFile` is set and the
// layer is off, otherwise 3.
KvInt16 KvDbLayerTableRecordImpl::getLayerColorIndex(bool forFile) const {
  const KvInt16 index = colorIndexOf(m_color);
  return static_cast<KvInt16>(forFile && m_isOff ? -index : index);
}

// --- the name

KvDb::DuplicateRecordCloning KvDbLayerTableRecordImpl::mergeRule(const KvDbIdMapping& idMap) const {
  // With VISRETAIN on, the layer already in the host drawing keeps its settings; otherwise the
  // layer of the xref replaces it.
  return idMap.destDb()->getVISRETAIN() ? KvDb::kDrcIgnore : KvDb::kDrcReplace;
}

void KvDbLayerTableRecordImpl::checkNewName(const KvString& name) const {
  // Only the record that the database itself holds as layer "0" is protected. Another record with
  // that name can still be renamed.
  const bool isZero = isDBRO() && getName() == layerZeroNameStr && objectId() == database()->getLayerZeroId();
  if (isZero && name != layerZeroNameStr) throw KvError(eInvalidInput);
  KvPlotStyleRef::checkNewName(name);
}

int KvDbLayerTableRecordImpl::verifyName(const KvString& name, bool) const {
  return KvPlotStyleRef::verifyName(name, true);
}

KvResult KvDbLayerTableRecord::subErase(bool erasing) {
  // Layer "0" and the current layer have to stay. Unerasing and undo pass, as they only restore an
  // earlier state.
  if (erasing && isDBRO() && !isUndoing() && (getName() == layerZeroNameStr || objectId() == database()->getCLAYER()))
    return eCannotBeErased;
  return KvDbSymbolTableRecord::subErase(erasing);
}

// --- properties that are stored as extended data

namespace {

constexpr const KvChar* kTransparencyApp = L"AcCmTransparency";
// with two strings, of which the second is the description
constexpr const KvChar* kDescriptionApp = L"AcAecLayerStandard";

KvResBufPtr findItem(const KvResBufPtr& list, int code) {
  // The search includes the first item, so callers that look for a second match start at the
  // next() of the first.
  KvResBufPtr item = list;
  while (!item.isNull() && item->restype() != code) item = item->next();
  return item;
}

// Returns a copy of the application's data, or a new list if there is none.
KvResBufPtr dataOf(const KvDbLayerTableRecord* layer, const KvChar* app) {
  const KvResBufPtr data = layer->xData(app);
  return data.isNull() ? KvResBuf::newRb(1001, app) : data;
}

} // namespace

KvCmTransparency KvDbLayerTableRecord::transparency() const {
  KvCmTransparency transparency;
  if (const KvResBufPtr item = findItem(xData(kTransparencyApp), 1071); !item.isNull())
    transparency.serializeIn(static_cast<KvUInt32>(item->getInt32()));
  return transparency;
}

KvResult KvDbLayerTableRecord::setTransparency(const KvCmTransparency& transparency) {
  // Extended data needs its application registered in a database, so nothing can be stored without
  // one.
  if (!database()) return eNoDatabase;
  assertWriteEnabled(false, false);
  const KvResBufPtr data = dataOf(this, kTransparencyApp);
  KvResBufPtr item = findItem(data, 1071);
  if (item.isNull()) item = data->last()->setNext(KvResBuf::newRb(1071));
  item->setInt32(static_cast<KvInt32>(transparency.serializeOut()));
  Impl::setXDataAddingApp(this, data);
  noteOverride(this, Override::kTransparency);
  return eOk;
}

KvString KvDbLayerTableRecord::description() const {
  // The text is the second string (1000). A list with just one string has no description, and the
  // result is empty.
  const KvResBufPtr standard = findItem(xData(kDescriptionApp), 1000);
  const KvResBufPtr text = standard.isNull() ? nullptr : findItem(standard->next(), 1000);
  return text.isNull() ? KvString() : text->getString();
}

void KvDbLayerTableRecord::setDescription(const KvString& text) {
  if (!database()) throw KvError(eNoDatabase);
  assertWriteEnabled(false, false);
  const KvResBufPtr data = dataOf(this, kDescriptionApp);
  KvResBufPtr standard = findItem(data, 1000);
  // The first string must exist before the description is added, or the description would itself
  // become the first and not be found again. A list with just the 1001 item grows to 1001, 1000,
  // 1000, with the text in the last.
  if (standard.isNull()) standard = data->last()->setNext(KvResBuf::newRb(1000));
  KvResBufPtr item = findItem(standard->next(), 1000);
  if (item.isNull()) item = standard->insert(KvResBuf::newRb(1000));
  item->setString(text);
  Impl::setXDataAddingApp(this, data);
  noteOverride(this, Override::kDescription);
}

// --- graphics

KvUInt32 KvDbLayerTableRecord::subSetAttributes(KvGiDrawableTraits* traits) const {
  KvUInt32 flags = KvDbSymbolTableRecord::subSetAttributes(traits);
  const KvSmartPtr<KvGiLayerTraits> layer = KvGiLayerTraits::cast(traits);
  // Other kinds of traits have no place for the properties of a layer and get just the attributes
  // of the base class.
  if (layer.isNull()) return flags;
  const Impl* impl = reading<Impl>(this);
  if (impl->getName().iCompare(layerZeroNameStr) == 0) flags |= KvGiLayerTraits::kLayerZero;
  if (impl->has(Impl::kFrozen)) flags |= KvGiLayerTraits::kLayerFrozen;
  if (impl->m_isOff) flags |= KvGiLayerTraits::kLayerOff;
  if (impl->isPlottable()) flags |= KvGiLayerTraits::kLayerPlottable;
  if (impl->has(Impl::kLocked)) flags |= KvGiLayerTraits::kLayerLocked;
  layer->setColor(impl->m_color.entityColor());
  layer->setPlotStyleName(KvDb::kPlotStyleById, impl->plotStyleId());
  layer->setLinetype(impl->linetypeId());
  layer->setLineWeight(lineWeight());
  layer->setMaterial(impl->materialId());
  layer->setTransparency(transparency());
  return flags;
}

// False makes the graphics system call subViewportDraw for each viewport, which is needed once
// viewports override properties of the layer. Otherwise the attributes set above serve everywhere.
bool KvDbLayerTableRecord::subWorldDraw(KvGiWorldDraw*) const { return !hasAnyOverrides(); }

void KvDbLayerTableRecord::subViewportDraw(KvGiViewportDraw* draw) const {
  const KvDbObjectId viewport = draw->viewportObjectId();
  KvGiSubEntityTraits& traits = draw->subEntityTraits();
  traits.setTrueColor(color(viewport).entityColor());
  traits.setPlotStyleName(KvDb::kPlotStyleById, plotStyleNameId(viewport));
  traits.setLineType(linetypeObjectId(viewport));
  traits.setLineWeight(lineWeight(viewport));
  traits.setTransparency(transparency(viewport));
}
