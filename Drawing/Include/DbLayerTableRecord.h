// KvDbLayerTableRecord: a layer, a named set of properties for all that lies on it: what an entity has "by layer" comes
// from here. A viewport may show a layer in its own way; such overrides are kept with the layer.
//
//   KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
//   layer->setName(L"Walls");
//   layer->setColorIndex(1);
//   KvDbSymbolTablePtr(database->getLayerTableId().safeOpenObject(KvDb::kForWrite))->add(layer);
//
// The layer "0" keeps its name and cannot be erased, and neither can the current layer.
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
  bool VPDFLT() const; // frozen in viewports that are created from now on
  void setVPDFLT(bool frozen);
  bool isLocked() const;
  void setIsLocked(bool locked);
  bool isInUse() const;     // when KvDbLayerTable::generateUsageData last ran; true until then
  bool isPlottable() const; // never true for the layer "Defpoints"
  void setIsPlottable(bool plottable);
  bool isHidden() const; // its name begins with '*'; the next one throws when the layer cannot be opened
  static bool isHidden(const KvDbObjectId& id);
  void setIsHidden(bool hidden); // renames it; throws as setName
  bool isReconciled() const; // somebody has agreed to this layer of an external reference; the next one throws as above
  static bool isReconciled(const KvDbObjectId& id);
  void setIsReconciled(bool reconciled);

  // --- properties. A layer has a colour of its own: by layer, by block and indexes outside 1 to 255 are eInvalidInput.
  KvCmColor color() const; // foreground in a new layer
  void setColor(const KvCmColor& color);
  KvInt16 colorIndex() const; // of a true colour, the nearest
  void setColorIndex(KvInt16 index);
  KvDb::LineWeight lineWeight() const;
  void setLineWeight(KvDb::LineWeight weight); // one that is not in the list becomes "by layer"
  KvDbObjectId linetypeObjectId() const;       // "Continuous" while none is set
  void setLinetypeObjectId(const KvDbObjectId& id);
  KvDbObjectId materialId() const; // the drawing's global material while none is set
  void setMaterialId(const KvDbObjectId& id);
  KvCmTransparency transparency() const;
  KvResult setTransparency(const KvCmTransparency& transparency); // eNoDatabase outside a drawing
  KvString description() const;
  void setDescription(const KvString& text); // eNoDatabase outside a drawing

  // --- plot style, by name. In drawings with colour-dependent ones the name tells the colour and cannot be set.
  KvString plotStyleName() const;
  KvDbObjectId plotStyleNameId() const; // the drawing's default while none is set
  // eOk, or eKeyNotFound: the drawing had no such name, but now it has. eNoDatabase and eColorDependentMode change
  // nothing.
  KvResult setPlotStyleName(const KvString& name);
  void setPlotStyleName(const KvDbObjectId& id);

  // --- the same in one viewport: its override, or what the layer has for all. Setting throws eInvalidInput for a
  // viewport that is null or erased; a plot style given by its name is then set for the whole layer.
  KvCmColor color(const KvDbObjectId& viewport, bool* isOverridden = nullptr) const;
  KvDbObjectId linetypeObjectId(const KvDbObjectId& viewport, bool* isOverridden = nullptr) const;
  KvDb::LineWeight lineWeight(const KvDbObjectId& viewport, bool* isOverridden = nullptr) const;
  KvString plotStyleName(const KvDbObjectId& viewport, bool* isOverridden = nullptr) const;
  KvDbObjectId plotStyleNameId(const KvDbObjectId& viewport, bool* isOverridden = nullptr) const;
  KvCmTransparency transparency(const KvDbObjectId& viewport, bool* isOverridden = nullptr) const;
  void setColor(const KvCmColor& color, const KvDbObjectId& viewport); // without its names
  void setLinetypeObjectId(const KvDbObjectId& id, const KvDbObjectId& viewport);
  void setLineWeight(KvDb::LineWeight weight, const KvDbObjectId& viewport);
  void setPlotStyleName(const KvString& name, const KvDbObjectId& viewport); // also a new name; eColorDependentMode
  void setPlotStyleName(const KvDbObjectId& id, const KvDbObjectId& viewport);
  void setTransparency(const KvCmTransparency& transparency, const KvDbObjectId& viewport);
  void removeColorOverride(const KvDbObjectId& viewport);
  void removeLinetypeOverride(const KvDbObjectId& viewport);
  void removeLineWeightOverride(const KvDbObjectId& viewport);
  void removePlotStyleOverride(const KvDbObjectId& viewport);
  void removeTransparencyOverride(const KvDbObjectId& viewport);
  void removeViewportOverrides(const KvDbObjectId& viewport); // all of this viewport
  void removeAllOverrides();                                  // of all viewports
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
  bool subWorldDraw(KvGiWorldDraw* draw) const override; // false: overrides make it differ from viewport to viewport
  void subViewportDraw(KvGiViewportDraw* draw) const override;
  KvResult subErase(bool erasing) override;
};

using KvDbLayerTableRecordPtr = KvSmartPtr<KvDbLayerTableRecord>;
