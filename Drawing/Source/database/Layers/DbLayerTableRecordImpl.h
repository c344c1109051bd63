// KvDbLayerTableRecordImpl: the data of a layer. Its transparency, its description, the flag "reconciled" and its
// overrides for single viewports are stored as extended data and in xrecords.
#pragma once

#include "DbLayerTableRecord.h"
#include "Tables/DbSymbolTableRecordImpl.h"
#include "Dictionaries/PlotStyleRef.h"

class KvDbFiler;
class KvObjectAudit;

class KvDbLayerTableRecordImpl : public KvPlotStyleRef<KvDbSymbolTableRecordImpl> {
public:
  // --- state that is stored in the flags of the record
  enum LayerFlags : KvUInt16 { kFrozen = 1, kFrozenInNewViewports = 2, kLocked = 4 };
  bool has(LayerFlags flag) const { return (flags() & flag) != 0; }
  void set(LayerFlags flag, bool on) { setFlags(static_cast<KvUInt16>(on ? flags() | flag : flags() & ~flag)); }
  bool isPlottable() const { return m_isPlottable && getName().iCompare(layerDefpointsNameStr) != 0; }

  // --- colour
  static bool isLayerColor(const KvCmColor& color);
  static bool isKnownMethod(int method) {
    return method >= KvCmEntityColor::kByLayer && method <= KvCmEntityColor::kNone;
  }
  static KvInt16 colorIndexOf(const KvCmColor& color); // the nearest index for a true colour
  KvInt16 getLayerColorIndex(bool forFile) const;      // negative if the layer is off and `forFile` is true
  // Replaces an index that layers cannot have by 7, and reports that.
  static void fixColorIndex(KvInt16& index, KvDbFiler* filer, KvDbLayerTableRecord* layer);

  // Copies the properties that `source` has in a viewport to another viewport, which may belong to another drawing.
  // Linetypes that this drawing does not have are left out.
  static void copyOverrides(const KvDbLayerTableRecord* source, const KvDbObjectId& sourceViewport,
                            KvDbLayerTableRecord* target, const KvDbObjectId& targetViewport);

  void audit(KvObjectAudit& audit) override;

  KvDbObjectId linetypeId() const override;
  // false for a linetype of an xref, unless the layer is that of an xref, too
  bool acceptsLinetype(const KvDbObjectId& linetype) const;
  void becomeOrdinary() override; // the layer gets "Continuous" in place of a linetype that it cannot keep
  void idsTranslated() override;  // the same, for a linetype that has been copied with the layer
  // the material "Global" if none is set; null if the drawing does not have it
  KvDbObjectId materialId() const override;
  KvDbObjectId storedMaterialId() const { return m_materialId; }
  // with VISRETAIN, the layer of the host drawing is kept
  KvDb::DuplicateRecordCloning mergeRule(const KvDbIdMapping& idMap) const override;
  void checkNewName(const KvString& name) const override;
  int verifyName(const KvString& name, bool allowLeadingAsterisk) const override;

  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  KvCmColor m_color{KvCmEntityColor::kForeground};
  KvDbHardPointerId m_UnknownHardPointerId; // stored in files; its meaning is unknown
  KvInt8 m_lineWeightIndex = 31;            // the default lineweight
  bool m_isPlottable = true;
  bool m_isOff = false;
  bool m_isInUse = true; // not stored in files

private:
  void writeRoundTrip(KvDbLayerTableRecord* layer, KvDb::DwgVersion version) const;
  void takeRoundTrip(KvDbLayerTableRecord* layer);
  void auditColor(KvObjectAudit& audit);
  void auditLinetype(KvObjectAudit& audit);
  void auditPlotStyle(KvObjectAudit& audit);
  void auditMaterial(KvObjectAudit& audit);
};
