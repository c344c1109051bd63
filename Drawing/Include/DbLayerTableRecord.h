// KvDbLayerTableRecord: a layer, a named set of properties. Entities on the layer use them for every property that is
// set to "by layer". The properties can be overridden for single viewports; the overrides are stored with the layer.
//
//   KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
//   layer->setName(L"Walls");
//   layer->setColorIndex(1);
//   KvDbSymbolTablePtr(database->getLayerTableId().safeOpenObject(KvDb::kForWrite))->add(layer);
//
// Layer "0" cannot be renamed (eInvalidInput). Layer "0" and the current layer cannot be erased (eCannotBeErased).
#pragma once

#include "CmColor.h"
#include "DbSymbolTableRecord.h"

class KvDbLayerTableRecord : public KvDbSymbolTableRecord {
public:
  KV_DB_DECLARE_OBJECT(KvDbLayerTableRecord, KvDbLayerTableRecordImpl);

  // --- state
  bool isFrozen() const;
  void setIsFrozen(bool frozen);
  bool isOff() const;
  void setIsOff(bool off);
  bool VPDFLT() const; // whether it is frozen in new viewports
  void setVPDFLT(bool frozen);
  bool isLocked() const;
  void setIsLocked(bool locked);
  bool isInUse() const;     // as determined by KvDbLayerTable::generateUsageData; true before that
  bool isPlottable() const; // always false for the layer "Defpoints"
  void setIsPlottable(bool plottable);
  bool isHidden() const;                            // true if the name begins with '*'
  static bool isHidden(const KvDbObjectId& id);     // throws if the layer cannot be opened
  void setIsHidden(bool hidden);                    // adds or removes the '*'; throws the same errors as setName
  bool isReconciled() const;                        // whether the user has accepted this new layer
  static bool isReconciled(const KvDbObjectId& id); // throws if the layer cannot be opened
  void setIsReconciled(bool reconciled);

  // --- properties. The colour must be a true colour or an index from 1 to 255; setColor and setColorIndex throw
  // eInvalidInput for others, including "by layer" and "by block".
  KvCmColor color() const; // foreground for a new layer
  void setColor(const KvCmColor& color);
  KvInt16 colorIndex() const; // the nearest index for a true colour
  void setColorIndex(KvInt16 index);
  KvDb::LineWeight lineWeight() const;
  // A value for which KvDbDatabase::isValidLineWeight is false becomes "by layer".
  void setLineWeight(KvDb::LineWeight weight);
  KvDbObjectId linetypeObjectId() const;            // "Continuous" until one is set
  void setLinetypeObjectId(const KvDbObjectId& id); // eInvalidInput for some of xrefs, see XRefMan.h
  KvDbObjectId materialId() const;                  // the drawing's global material until one is set
  void setMaterialId(const KvDbObjectId& id);
  KvCmTransparency transparency() const;
  // Returns eNoDatabase if the layer is not in a drawing.
  KvResult setTransparency(const KvCmTransparency& transparency);
  KvString description() const;
  void setDescription(const KvString& text); // throws eNoDatabase if the layer is not in a drawing

  // --- plot style. If the drawing uses colour-dependent plot styles (PSTYLEMODE), the name follows from the colour and
  // cannot be set.
  KvString plotStyleName() const;
  KvDbObjectId plotStyleNameId() const; // the drawing's default until one is set
  // Returns eOk, or eKeyNotFound if the name was new and has been added to the drawing; the plot style is set in both
  // cases. Returns eNoDatabase or eColorDependentMode without setting it.
  KvResult setPlotStyleName(const KvString& name);
  void setPlotStyleName(const KvDbObjectId& id);

  // --- properties in one viewport: the override if there is one, otherwise the property of the layer. The setters
  // throw eInvalidInput if the viewport is null or erased, except that setPlotStyleName with a name then changes the
  // layer itself.
  KvCmColor color(const KvDbObjectId& viewport, bool* isOverridden = nullptr) const;
  KvDbObjectId linetypeObjectId(const KvDbObjectId& viewport, bool* isOverridden = nullptr) const;
  KvDb::LineWeight lineWeight(const KvDbObjectId& viewport, bool* isOverridden = nullptr) const;
  KvString plotStyleName(const KvDbObjectId& viewport, bool* isOverridden = nullptr) const;
  KvDbObjectId plotStyleNameId(const KvDbObjectId& viewport, bool* isOverridden = nullptr) const;
  KvCmTransparency transparency(const KvDbObjectId& viewport, bool* isOverridden = nullptr) const;
  void setColor(const KvCmColor& color, const KvDbObjectId& viewport); // does not store the names of the colour
  void setLinetypeObjectId(const KvDbObjectId& id, const KvDbObjectId& viewport);
  void setLineWeight(KvDb::LineWeight weight, const KvDbObjectId& viewport);
  // Adds the name to the drawing if it is new. Throws eColorDependentMode if plot styles depend on colours.
  void setPlotStyleName(const KvString& name, const KvDbObjectId& viewport);
  void setPlotStyleName(const KvDbObjectId& id, const KvDbObjectId& viewport);
  void setTransparency(const KvCmTransparency& transparency, const KvDbObjectId& viewport);
  void removeColorOverride(const KvDbObjectId& viewport);
  void removeLinetypeOverride(const KvDbObjectId& viewport);
  void removeLineWeightOverride(const KvDbObjectId& viewport);
  void removePlotStyleOverride(const KvDbObjectId& viewport);
  void removeTransparencyOverride(const KvDbObjectId& viewport);
  void removeViewportOverrides(const KvDbObjectId& viewport); // all overrides in this viewport
  void removeAllOverrides();                                  // all overrides in all viewports
  bool hasOverrides(const KvDbObjectId& viewport) const;
  bool hasAnyOverrides() const;

  KvGiDrawable* drawable() { return this; }

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;

protected:
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override;
  bool subWorldDraw(KvGiWorldDraw* draw) const override; // false if there are overrides: draw it for each viewport
  void subViewportDraw(KvGiViewportDraw* draw) const override;
  KvResult subErase(bool erasing) override;
};

using KvDbLayerTableRecordPtr = KvSmartPtr<KvDbLayerTableRecord>;
