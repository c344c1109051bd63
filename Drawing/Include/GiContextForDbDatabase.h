// KvGiContextForDbDatabase: gives the graphics system access to a drawing. It opens the drawables, and returns display
// settings from the system variables of the drawing and of the application. Without a database, it returns the defaults
// of KvGiDefaultContext.
//
//   KvStaticRxObject<KvGiContextForDbDatabase> context;
//   context.setDatabase(drawing, false);
//   vectorizer.setContext(&context);
#pragma once

#include "DbDatabaseReactor.h"
#include "Gi/KvFont.h"
#include "Gi/KvGiContext.h"

class KvPsPlotStyleTable;
class KvStreamBuf;

class KvGiContextForDbDatabase : public KvGiDefaultContext {
  using Base = KvGiDefaultContext;

public:
  KV_DECLARE_MEMBERS(KvGiContextForDbDatabase);
  ~KvGiContextForDbDatabase() override;

  // The context does not keep the database alive. With addReactor, the context is notified when the database is
  // destroyed and then has none; otherwise, it must be destroyed before the database.
  void setDatabase(KvDbDatabase* database, bool addReactor = true);
  KvDbDatabase* getDatabase() const { return m_holder.database; }

  // --- objects. openDrawable also opens objects of other databases, and returns null if an object cannot be opened.
  KvRxObject* database() const override;
  KvSmartPtr<KvGiDrawable> openDrawable(KvDbStub* id) override;
  KvDbStub* getStubByID(const KvDbHandle& handle) const override;
  KvDbStub* getStubByMatName(KvRxObject* database, const KvString& name) const override;
  KvDbStub* getStubByMaterialId(KvRxObject* database, const KvDbHandle& handle) const override;

  // --- settings of the drawing and the application. None of these functions changes the drawing.
  int defaultLineWeight() const override;
  double commonLinetypeScale() const override;
  KvUInt32 numberOfIsolines() const override;
  KvUInt32 circleZoomPercent(KvDbStub* viewport) const override; // 100 if it cannot be opened
  KvUInt32 textQuality() const override;
  bool fillMode() const override;
  bool fillTtf() const override;
  bool quickTextMode() const override;
  ImageQuality imageQuality() const override;
  KvUInt32 imageSelectionBehavior() const override;
  KvUInt32 fadingIntensityPercentage(FadingType type) const override;
  KvUInt32 antiAliasingMode() const override;
  bool xrefPropertiesOverride() const override;
  bool linetypeGapsSelection() const override;
  KvUInt32 selectionStyle(KvUInt32 index, KvGiSelectionStyle& style) const override;
  KvUInt32 displaySilhouettes() const override;
  void getDefaultTextStyle(KvGiTextStyle& style) override;
  KvSmartPtr<KvFont> fontWithCharacter(KvChar ch, const KvFont& lacking) const override;

  // --- plot styles
  // Reads the table with the module "PlotStyleServices". Without this module, the current table remains.
  void loadPlotStyleTable(KvStreamBuf* stream);
  PStyleType plotStyleType() const override;
  void plotStyle(int penNumber, KvPsPlotStyleData& data) const override;
  void plotStyle(KvDbStub* plotStyleName, KvPsPlotStyleData& data) const override;

  // --- what is left out: objects of model documentation in blocks that have extended data of "AcSynergy"
  KvUInt32 drawableFilterFunctionId(KvDbStub* id) const override;
  KvUInt32 drawableFilterFunction(KvUInt32 filter, const KvGiPathNode* node, KvUInt32 flags) override;

  // --- views. With contextual colours, each view has colours that follow its kind.
  void fillGsClientViewInfo(KvDbStub* viewport, KvGsClientViewInfo& info) const override;
  void updateContextualColors(KvGsView* view) const override;
  void fillContextualColors(KvGiContextualColorsImpl* colors) const override;

  // --- options of the context itself, all off at first. The last five are for the layout helpers.
#define KV_CONTEXT_OPTION(isOn, ofBase, setOn, ofBaseToo)                                                              \
private:                                                                                                               \
  bool m_##isOn = false;                                                                                               \
                                                                                                                       \
public:                                                                                                                \
  bool isOn() const ofBase { return m_##isOn; }                                                                        \
  void setOn(bool on) ofBaseToo { m_##isOn = on; }
  KV_CONTEXT_OPTION(isPlotGeneration, override, setPlotGeneration, override)
  KV_CONTEXT_OPTION(useGsModel, override, enableGsModel, override)
  KV_CONTEXT_OPTION(ttfPolyDraw, override, setTtfPolyDrawMode, )
  KV_CONTEXT_OPTION(useTtfTriangleCache, override, setUseTtfTriangleCache, )
  KV_CONTEXT_OPTION(isZeroTextNormals, override, setZeroTextNormals, )
  KV_CONTEXT_OPTION(isForceDisplaySilhouettesEnabled, , setForceDisplaySilhouettes, )
  KV_CONTEXT_OPTION(isViewportGeomCSCompatible, , setViewportGeomCSCompatibility, ) // see customViewportGeometryCS
  KV_CONTEXT_OPTION(isContextualColorsManagementEnabled, , enableContextualColorsManagement, )
  KV_CONTEXT_OPTION(isConstantModelSpaceLineweightsEnabled, , enableConstantModelSpaceLineweights, )
  KV_CONTEXT_OPTION(isLayoutHelperLinkReactorsDisabled, , disableLayoutHelperLinkReactors, )
  KV_CONTEXT_OPTION(isKeepPSLayoutHelperViewEnabled, , enableKeepPSLayoutHelperView, )
  KV_CONTEXT_OPTION(erasePSLayoutHelperView, , setErasePSLayoutHelperView, )
#undef KV_CONTEXT_OPTION
  CoordinatesSystem customViewportGeometryCS(CoordinatesSystem requested) const override {
    return isViewportGeomCSCompatible() ? kCompatibleCS : Base::customViewportGeometryCS(requested);
  }
  SolidHatchAsPolygonMode hatchAsPolygon() const override { return m_hatchAsPolygon; }
  void setHatchAsPolygon(SolidHatchAsPolygonMode mode) override;              // an unknown mode is kHatchPolygonOff
  KvUInt32 paletteBackground() const override { return m_paletteBackground; } // 0xBBGGRR
  void setPaletteBackground(KvUInt32 color) override { m_paletteBackground = color; }

protected:
  KvGiContextForDbDatabase() = default;

private:
  struct DatabaseHolder : KvStaticRxObject<KvDbDatabaseReactor> {
    void goodbye(const KvDbDatabase*) override { database = nullptr; }
    KvDbDatabase* database = nullptr;
    bool isReactor = false;
  };
  KvDbDatabase* databaseOr(KvRxObject* other) const;

  DatabaseHolder m_holder;
  KvSmartPtr<KvPsPlotStyleTable> m_pPlotStyles;
  KvUInt32 m_paletteBackground = 0;
  SolidHatchAsPolygonMode m_hatchAsPolygon = kHatchPolygonOff;
};

using KvGiContextForDbDatabasePtr = KvSmartPtr<KvGiContextForDbDatabase>;
