// KvDbLayerTableRecordImpl: the data of a layer. Its transparency, its description, its mark "reconciled" and its
// overrides for single viewports are extended data and xrecords.
#pragma once

#include "DbLayerTableRecord.h"
#include "Tables/DbSymbolTableRecordImpl.h"
#include "Dictionaries/PlotStyleRef.h"

class KvDbFiler;
class ObjectAudit;

class KvDbLayerTableRecordImpl : public PlotStyleRef<KvDbSymbolTableRecordImpl> {
public:
  // --- state that the record's flags hold
  enum LayerFlags : KvUInt16 { kFrozen = 1, kFrozenInNewViewports = 2, kLocked = 4 };
  bool has(LayerFlags flag) const { return (flags() & flag) != 0; }
  void set(LayerFlags flag, bool on) { setFlags(static_cast<KvUInt16>(on ? flags() | flag : flags() & ~flag)); }
  bool isPlottable() const { return m_isPlottable && getName().iCompare(layerDefpointsNameStr) != 0; }

  // --- colour
  static bool isLayerColor(const KvCmColor& color);
  static bool isKnownMethod(int method) {
    return method >= KvCmEntityColor::kByLayer && method <= KvCmEntityColor::kNone;
  }
  static KvInt16 colorIndexOf(const KvCmColor& color); // of a true colour, the nearest
  KvInt16 getLayerColorIndex(bool forFile) const;      // negative in a file when the layer is off
  // An index read from a file: one that no layer can have becomes 7 and is reported.
  static void fixColorIndex(KvInt16& index, KvDbFiler* filer, KvDbLayerTableRecord* layer);

  void auditProperties(KvDbAuditInfo* auditInfo);

  KvDbObjectId linetypeId() const override;
  KvDbObjectId materialId() const override; // without one "Global", if the drawing has that
  KvDb::DuplicateRecordCloning mergeRule(const KvDbIdMapping& idMap) const override; // VISRETAIN keeps the host's
  void setName(const KvString& name) override;
  int verifyName(const KvString& name, bool allowLeadingAsterisk) const override;

  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  KvCmColor m_color{KvCmEntityColor::kForeground};
  KvDbHardPointerId m_UnknownHardPointerId; // filed, of unknown meaning
  KvInt8 m_lineWeightIndex = 31;            // of the default lineweight
  bool m_isPlottable = true;
  bool m_isOff = false;
  bool m_isInUse = true; // not filed

private:
  void writeRoundTrip(KvDbLayerTableRecord* layer, KvDb::DwgVersion version) const;
  void takeRoundTrip(KvDbLayerTableRecord* layer);
  void auditColor(ObjectAudit& audit);
  void auditLinetype(ObjectAudit& audit);
  void auditPlotStyle(ObjectAudit& audit);
};
