/*
 * Implements a database object that holds one colour, which its implementation object stores and
 * the filing methods read and write. DWG filing hands the colour straight to the filer, while DXF
 * filing also writes a subclass marker around it. For old DWG versions, decomposeForSave packs the
 * full colour into extended data just before saving, and composeForLoad unpacks and removes it
 * after loading.
 */
#include "DbColor.h"

#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "Objects/DbObjectImpl.h"
#include "XData/AcadGroups.h"

class KvDbColorImpl : public KvDbObjectImpl {
public:
  // DWG files up to AC1015 store only a colour index, so the true colour is saved in extended data.
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override {
    KvDbObjectImpl::decomposeForSave(object, type, version);
    // AC1015 itself still passes this test; DXF saves of every version return here.
    if (type != KvDb::kDwg || version > KvDb::vAC15) return;
    const KvInt16 nearest = KvCmEntityColor::lookUpACI(m_color.red(), m_color.green(), m_color.blue());
    KvAcadGroups groups(object);
    groups.add(kRoundTripKey, {KvResBuf::newRb(1070, nearest), KvResBuf::newRb(1071, m_color.color()),
                               KvResBuf::newRb(1000, m_color.getDictionaryKey())});
    groups.storeOrThrow();
  }

  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override {
    KvDbObjectImpl::composeForLoad(object, type, version, auditInfo);
    KvAcadGroups groups(object);
    // The values come in the order of the requested codes: 0 is the nearest index, 1 the colour, 2
    // the key. The index is not needed again, because the full colour replaces it.
    const KvAcadGroups::Values values = groups.take(kRoundTripKey, {1070, 1071, 1000});
    if (values.empty()) return;
    m_color.setColor(static_cast<KvUInt32>(values[1]->getInt32()));
    m_color.setNamesFromDictionaryKey(values[2]->getString());
    groups.store();
  }

  KvCmColor m_color;

private:
  static constexpr const KvChar* kRoundTripKey = L"DBColXD";
};

KV_DB_DEFINE_OBJECT(KvDbColor, KvDbObject);

const KvCmColor& KvDbColor::cmColor() const { return reading<Impl>(this)->m_color; }
void KvDbColor::setColor(const KvCmColor& color) { writing<Impl>(this)->m_color = color; }

KvResult KvDbColor::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbObject::dwgInFields(filer); failed != eOk) return failed;
  implOf<Impl>(this)->m_color.dwgIn(filer);
  return eOk;
}

void KvDbColor::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  cmColor().dwgOut(filer);
}

KvResult KvDbColor::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  // Without the marker the object keeps the colour it has, and reading still succeeds.
  if (!filer->enterSubclass(desc()->name())) return eOk;
  KvCmColor& color = implOf<Impl>(this)->m_color;
  // Starting from a default colour keeps parts of an earlier value from surviving when the file
  // omits their groups.
  color = KvCmColor();
  color.dxfIn(filer);
  return eOk;
}

void KvDbColor::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
  if (filer->dwgVersion() > KvDb::vAC15) cmColor().dxfOut(filer);
}
