/*
 * Answers the questions that drawing code asks about its surroundings: it opens objects by id,
 * reads display settings, looks up plot styles, decides which drawables to skip, and loads raster
 * images. Nearly all of this depends on the drawing given to setDatabase; without one, the methods
 * fall back to the base class or to a neutral value. Plot styles also need a table from
 * loadPlotStyleTable. Filtering has two steps: drawableFilterFunctionId computes flags for an id,
 * and drawableFilterFunction later uses them to judge single drawables.
 */
#include "GiContextForDbDatabase.h"

#include "DbAbstractViewportData.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbHostAppServices.h"
#include "DbMaterial.h"
#include "DbNames.h"
#include "DbRasterVariables.h"
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DbTextStyleTableRecord.h"
#include "DbDrawingFonts.h"
#include "Gi/KvGiContextualColors.h"
#include "Gi/KvGiPathNode.h"
#include "Gi/KvGiRasterImageLoader.h"
#include "Gi/KvGiSelectionStyle.h"
#include "Gi/KvGiTextStyle.h"
#include "Gs/KvGsClientViewInfo.h"
#include "Gs/KvGsView.h"
#include "Host/HostReports.h"
#include "KvRxDynamicLinker.h"
#include "KvRxInit.h"
#include "Module/ClassTable.h"
#include "PsPlotStyleServices.h"
#include <algorithm>

using Context = KvGiContextForDbDatabase;
using Base = KvGiDefaultContext;

KV_DEFINE_CLASS(KvGiContextForDbDatabase, KvGiDefaultContext, KvRxObjectImpl<KvGiContextForDbDatabase>);

// Detaches m_holder from the drawing, which could otherwise notify a reactor inside a destroyed
// context.
Context::~KvGiContextForDbDatabase() { setDatabase(nullptr); }

void Context::setDatabase(KvDbDatabase* database, bool addReactor) {
  // The old drawing must let go of the reactor before the pointer to it is overwritten. isReactor
  // remembers whether the holder was registered, so a drawing set without a reactor is not asked
  // to remove one.
  if (m_holder.database && m_holder.isReactor) m_holder.database->removeReactor(&m_holder);
  m_holder.database = database;
  m_holder.isReactor = addReactor;
  if (database && addReactor) database->addReactor(&m_holder);
}

// --- objects

KvRxObject* Context::database() const { return getDatabase(); }

KvSmartPtr<KvGiDrawable> Context::openDrawable(KvDbStub* id) {
  KvRxObject* const owner = baseDatabaseBy(id);
  // Objects of the context's own drawing are opened directly. detach gives up the reference of the
  // temporary smart pointer and kKvRxAttach takes it over, so the reference count stays balanced.
  if (owner && owner == getDatabase())
    return KvSmartPtr<KvGiDrawable>(KvDbObjectId(id).openObject().detach(), kKvRxAttach);
  // A null id quietly gives null; only an id that is not null and yet has no owner is reported.
  KV_ASSERT_TEXT_ONCE(owner || !id, "!objectId");
  if (!owner) return nullptr;
  // Another kind of database, or another drawing, opens its objects through its protocol
  // extension, so this code needs no knowledge of its class.
  const KvSmartPtr<KvDbBaseDatabasePE> pDbPe = KvDbBaseDatabasePE::cast(owner);
  KV_ASSERT_ONCE(pDbPe);
  return pDbPe.isNull() ? KvRxObjectPtr() : pDbPe->openObject(id);
}

KvDbStub* Context::getStubByID(const KvDbHandle& handle) const {
  return getDatabase() ? getDatabase()->getKvDbObjectId(handle) : KvDbObjectId();
}

KvDbDatabase* Context::databaseOr(KvRxObject* other) const {
  // An object that is not a KvDbDatabase gives null, not the context's drawing, so a handle or
  // name from a foreign database is never looked up in the wrong place. The result is a plain
  // pointer: the caller must keep the drawing alive.
  return other ? KvDbDatabase::cast(other).get() : getDatabase();
}

KvDbStub* Context::getStubByMatName(KvRxObject* database, const KvString& name) const {
  const KvDbDatabase* drawing = databaseOr(database);
  const KvDbDictionaryPtr materials =
      drawing ? KvDbDictionary::cast(drawing->getMaterialDictionaryId(false).openObject()) : nullptr;
  return materials.isNull() ? KvDbObjectId() : materials->getAt(name);
}

KvDbStub* Context::getStubByMaterialId(KvRxObject* database, const KvDbHandle& handle) const {
  KvDbDatabase* drawing = databaseOr(database);
  const KvDbObjectId id = drawing && !handle.isNull() ? drawing->getKvDbObjectId(handle) : KvDbObjectId();
  // A handle can belong to an object of another class, so the id is returned only if its object
  // opens as a material.
  return KvDbMaterial::cast(id.openObject()).isNull() ? KvDbObjectId() : id;
}

// --- settings

#define KV_FROM_HEADER(T, name, VARIABLE)                                                                              \
  T Context::name() const { return getDatabase() ? getDatabase()->get##VARIABLE() : Base::name(); }
// These values are stored in the drawing. The first line, for example, defines
// commonLinetypeScale() to return getLTSCALE() of the drawing, or the value of the base class if
// there is no drawing.
KV_FROM_HEADER(double, commonLinetypeScale, LTSCALE)
KV_FROM_HEADER(KvUInt32, numberOfIsolines, ISOLINES)
KV_FROM_HEADER(KvUInt32, textQuality, TEXTQLTY)
KV_FROM_HEADER(bool, fillMode, FILLMODE)
KV_FROM_HEADER(bool, quickTextMode, QTEXTMODE)

static const KvDbHostAppServices* applicationOf(const Context& context) {
  // The application is reached only through the drawing, so a context without a drawing sees no
  // application settings either.
  return context.getDatabase() ? context.getDatabase()->appServices() : nullptr;
}

#define KV_FROM_APPLICATION(T, name, VARIABLE)                                                                         \
  T Context::name() const {                                                                                            \
    const KvDbHostAppServices* host = applicationOf(*this);                                                            \
    return host ? static_cast<T>(host->get##VARIABLE()) : Base::name();                                                \
  }
KV_FROM_APPLICATION(int, defaultLineWeight, LWDEFAULT)
KV_FROM_APPLICATION(bool, fillTtf, TEXTFILL)
KV_FROM_APPLICATION(KvUInt32, imageSelectionBehavior, IMAGEHLT)
KV_FROM_APPLICATION(bool, linetypeGapsSelection, LTGAPSELECTION)

bool Context::xrefPropertiesOverride() const { return getDatabase() && getDatabase()->getXREFOVERRIDE() > 0; }

KvUInt32 Context::antiAliasingMode() const {
  const KvDbHostAppServices* host = applicationOf(*this);
  // Only the lowest bit counts: a value of 3 gives 1, and a value of 2 gives 0.
  return host ? host->getLINESMOOTHING() & 1 : 0;
}

KvUInt32 Context::fadingIntensityPercentage(FadingType type) const {
  const KvDbHostAppServices* host = applicationOf(*this);
  if (!host) return 0;
  const int percentage = type == kLockedLayerFading        ? host->getLAYLOCKFADECTL()
                         : type == kXrefFading             ? host->getXDWGFADECTL()
                         : type == kReferenceEditingFading ? host->getXFADECTL()
                                                           : 0;
  // A negative setting means no fading. Without the limit, the conversion to unsigned would turn
  // -50 into a huge percentage.
  return static_cast<KvUInt32>(std::max(percentage, 0));
}

KvUInt32 Context::circleZoomPercent(KvDbStub* viewport) const {
  const KvDbObjectPtr view = KvDbObjectId(viewport).openObject();
  // The protocol extension reads the value from whichever class of viewport the id refers to. If
  // nothing can be opened, 100 is used.
  return view.isNull() ? 100 : KvDbAbstractViewportDataPtr(view)->circleSides(view);
}

// openRasterVariables would create the object.
Context::ImageQuality Context::imageQuality() const {
  const KvDbDictionaryPtr named =
      getDatabase() ? KvDbDictionary::cast(getDatabase()->getNamedObjectsDictionaryId().openObject()) : nullptr;
  const KvDbObjectId id = named.isNull() ? KvDbObjectId() : named->getAt(ACAD_IMAGE_VARS);
  // The id is tested first, so that openRasterVariables runs only if the entry is there. Only the
  // draft setting is taken from the drawing; otherwise the base class decides.
  const bool isDraft = !id.isErased() && openRasterVariables(getDatabase(), KvDb::kForRead)->imageQuality() ==
                                             KvDbRasterVariables::kDraft;
  return isDraft ? kImageQualityDraft : Base::imageQuality();
}

KvUInt32 Context::displaySilhouettes() const {
  // DISPSILH has the last word: if it is off, forcing silhouettes or plotting has no effect.
  if (!getDatabase() || !getDatabase()->getDISPSILH()) return 0;
  return isForceDisplaySilhouettesEnabled() || isPlotGeneration() ? kSilhouettesWanted | kModelerSilhouettes
                                                                  : KvUInt32{kSilhouettesWanted};
}

KvSmartPtr<KvFont> Context::fontWithCharacter(KvChar ch, const KvFont& lacking) const {
  return getDatabase() ? KvDbDrawingFonts::of(getDatabase()).fontWith(ch, lacking) : nullptr;
}

void Context::getDefaultTextStyle(KvGiTextStyle& style) {
  const KvDbObjectId standard = getDatabase() ? getDatabase()->getTextStyleStandardId() : KvDbObjectId();
  // If there is no standard style, the caller's style stays as it was, so it should hold usable
  // values before the call.
  if (!standard.isNull()) giFromDbTextStyle(standard, style);
}

// Without the selection effect, selected lines are dashed; with it, they glow, in a colour that the user may choose.
KvUInt32 Context::selectionStyle(KvUInt32 index, KvGiSelectionStyle& style) const {
  const KvDbHostAppServices* host = applicationOf(*this);
  if (!host) return Base::selectionStyle(index, style);
  if (host->getSELECTIONEFFECT() == 0) {
    constexpr KvUInt32 kModes[] = {0, 3, 1, 0x13};
    // Entry i uses the same mode for its edge and its face. An edge is a face with one more
    // member, hence the inner braces and the 0. The entries must number at least four.
    for (size_t i = 0; i < std::size(kModes); ++i)
      style.entries[i] = {{{kModes[i], KvCmEntityColor(), 255}, 0}, {kModes[i], KvCmEntityColor(), 255}};
    return 1;
  }
  // Starts from the default style, so that nothing the caller left in it survives.
  style = KvGiSelectionStyle();
  // 0 keeps the default colours. Otherwise the chosen index replaces the colour of those edges and
  // faces whose mode contains bit 4, and the others stay as they are. The cast lets one loop treat
  // both as faces.
  if (const KvInt16 chosen = host->getSELECTIONEFFECTCOLOR(); chosen != 0)
    for (KvGiSelectionStyle::Entry& entry : style.entries)
      for (KvGiSelectionStyle::Face* part : {static_cast<KvGiSelectionStyle::Face*>(&entry.edge), &entry.face})
        if (part->mode & 4) part->color.setColorIndex(chosen);
  return 1;
}

void Context::setHatchAsPolygon(SolidHatchAsPolygonMode mode) {
  // Values other than the two accepted modes become kHatchPolygonOff, so later code has to deal
  // with three modes only.
  m_hatchAsPolygon = mode == kHatchPolygonOn || mode == kHatchPolygonDC ? mode : kHatchPolygonOff;
}

// --- plot styles

void Context::loadPlotStyleTable(KvStreamBuf* stream) {
  // The module is optional: if it cannot be loaded, the method returns without an error and the
  // previous table stays in use. A module of the wrong class is an error and throws.
  const KvSmartPtr<KvRxModule> module = kvrxDynamicLinker()->loadModule(L"PlotStyleServices");
  if (module.isNull()) return;
  auto* services = dynamic_cast<KvPsPlotStyleServices*>(module.get());
  if (!services) throw KvError_NotThatKindOfClass(module->isA(), nullptr);
  m_pPlotStyles = services->loadPlotStyleTable(stream);
}

Context::PStyleType Context::plotStyleType() const {
  if (m_pPlotStyles.isNull()) return kNoPlotStyles;
  // The drawing's PSTYLEMODE decides here, not the table; plotStyle for a pen number asks the
  // table itself.
  return !getDatabase() || getDatabase()->getPSTYLEMODE() ? kPlotStylesByColor : kPlotStylesByName;
}

// A plot style refers to a lineweight by its position in the table, starting at 1.
static KvPsPlotStyleData withLineWeight(const KvPsPlotStyleTable& table, std::optional<KvPsPlotStyleData> style) {
  if (!style) return KvPsPlotStyleData::kDefault;
  // A lineWeight of 3 refers to the entry at index 2. A lineWeight of 0 becomes -1, which is
  // stored as it is, because there is no such entry to look up.
  const int index = static_cast<int>(style->lineWeight) - 1;
  style->lineWeight = index >= 0 ? table.lineweightAt(index) : index;
  return *style;
}

void Context::plotStyle(int nPenNumber, KvPsPlotStyleData& data) const {
  KV_ASSERT_ONCE(nPenNumber != 0);
  // Pens count from 1 but the styles of the table from 0, so pen 7 takes style 6. Pen 0, a missing
  // table and a table of named styles give the default.
  data = nPenNumber != 0 && !m_pPlotStyles.isNull() && m_pPlotStyles->isColorDependent()
             ? withLineWeight(*m_pPlotStyles, m_pPlotStyles->plotStyleAt(nPenNumber - 1))
             : KvPsPlotStyleData::kDefault;
}

void Context::plotStyle(KvDbStub* plotStyleName, KvPsPlotStyleData& data) const {
  // Set first, so that the caller has valid data however the search ends.
  data = KvPsPlotStyleData::kDefault;
  if (m_pPlotStyles.isNull() || !getDatabase()) return;
  // The table knows styles by name, while the caller has an id, so the drawing's dictionary
  // translates one into the other. If it gives no name, the default stays.
  const KvDbDictionaryPtr names = KvDbDictionary::cast(getDatabase()->getPlotStyleNameDictionaryId(false).openObject());
  const KvString name = names.isNull() ? KvString() : names->nameAt(plotStyleName);
  if (!name.isEmpty()) data = withLineWeight(*m_pPlotStyles, m_pPlotStyles->plotStyleAt(name));
}

// --- what is left out

static constexpr KvUInt32 kWithoutModelDocumentation = 1;

KvUInt32 Context::drawableFilterFunctionId(KvDbStub* id) const {
  // Derived contexts combine this flag with their own, as KvGiFilteredContextForDbDatabase does
  // with its highest bit, so a new flag here must not use a bit that they use.
  const KvDbObjectPtr object = KvDbObjectId(id).openObject();
  return !object.isNull() && object->hasXData(L"AcSynergy") ? kWithoutModelDocumentation : 0;
}

KvUInt32 Context::drawableFilterFunction(KvUInt32 filter, const KvGiPathNode* node, KvUInt32 flags) {
  constexpr KvUInt32 kShownAnyway = 0x1000000;
  // These tests come first because they are cheap: the drawable is opened only if the filter asks
  // for it.
  if (!(filter & kWithoutModelDocumentation) || flags & kShownAnyway) return 0;
  const KvSmartPtr<KvGiDrawable> drawable = openDrawable(node->persistentDrawableId());
  // Comparing the application name of the class avoids a dependency on the module that defines it.
  return !drawable.isNull() && drawable->isA()->appName() == L"AcModelDocObj" ? KvUInt32{kSkipDrawable} : 0;
}

// --- views

void Context::fillGsClientViewInfo(KvDbStub* viewport, KvGsClientViewInfo& info) const {
  info.viewportObjectId = viewport;
  info.windowId = 0;
  // The colours are not chosen yet, because they depend on the kind of view;
  // updateContextualColors does that once there is a view.
  if (isContextualColorsManagementEnabled()) info.contextualColors = KvGiContextualColorsImpl::createObject();
}

void Context::updateContextualColors(KvGsView* view) const {
  if (!view) return;
  KvGsClientViewInfo info;
  view->clientViewInfo(info);
  // There is no such object if the management of contextual colours was off in
  // fillGsClientViewInfo.
  if (info.contextualColors.isNull()) return;
  using Colors = KvGiContextualColorsImpl;
  // The order matters: a whole layout counts as kLayout even if its mode is 2D, and perspective is
  // considered only for views that are neither.
  const Colors::VisualType type = info.viewFlags & KvGsClientViewInfo::kWholeLayout ? Colors::kLayout
                                  : view->mode() == KvDb::k2DOptimized              ? Colors::k2dModel
                                  : view->isPerspective()                           ? Colors::k3dPerspective
                                                                                    : Colors::k3dParallel;
  // While the kind of view stays the same, the colours are left alone. When it changes, the new
  // type is set before fillContextualColors, which can then rely on it.
  if (info.contextualColors->visualType() == type) return;
  info.contextualColors->setVisualType(type);
  fillContextualColors(info.contextualColors);
}

void Context::fillContextualColors(KvGiContextualColorsImpl* pCtxColors) const {
  KV_ASSERT_ONCE(pCtxColors != NULL);
  if (pCtxColors) pCtxColors->setDefaults();
}

// --- image files

namespace {
class KvGiRasterImageLoaderForDbDatabase : public KvGiRasterImageLoaderPE {
  KvGiRasterImagePtr loadRasterImage(const KvString& fileName, KvRxObject* database, int hint) override {
    const KvDbDatabasePtr drawing = KvDbDatabase::cast(database);
    // Without a drawing there is no host to search with, so the name itself serves as the path.
    const KvString path =
        drawing.isNull() ? fileName
                         : kvdbHostOf(drawing).findFile(fileName, drawing, KvDbBaseHostAppServices::FindFileHint(hint));
    // The module is not loaded for a file that was not found. A missing file and a missing module
    // both give a null image.
    const KvSmartPtr<KvRxModule> module =
        path.isEmpty() ? nullptr : kvrxDynamicLinker()->loadModule(L"RxRasterServices");
    if (module.isNull()) return nullptr;
    auto* services = dynamic_cast<KvRxRasterServices*>(module.get());
    if (!services) throw KvError_NotThatKindOfClass(module->isA(), nullptr);
    return services->loadRasterImage(path);
  }
};
} // namespace

KV_DEFINE_EXTENSION(ImagesOfDrawings, KvGiContextForDbDatabase, KvGiRasterImageLoaderPE,
                    KvGiRasterImageLoaderForDbDatabase);
