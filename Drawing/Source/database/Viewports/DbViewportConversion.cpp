// Data of viewports that versions up to AC1018 do not support. It is stored in extended data and in the round-trip
// record.
#include "Annotation/OldAnnotations.h"
#include "Scales/DbAnnotationScaleImpl.h"
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbDxfFiler.h"
#include "DbHostAppServices.h"
#include "DbLayerTableRecord.h"
#include "DbSymbolTable.h"
#include "DbViewportImpl.h"
#include "Dictionaries/ObjectXrecords.h"
#include "Dictionaries/RoundTripRecord.h"

namespace {

using Converted = KvDbViewportImpl;

// The value of "NEWVIEWCONTROL". That of "GRIDDISPLAY" consists of the four bits for the grid in the status flags.
constexpr int kControlOff = 1, kControlLocked = 2, kControlTransparent = 4;
constexpr int kGridShift = 18;
constexpr KvUInt32 kGridBits = 0xF;
// Ties the shift to the flag of the lowest grid bit, so moving that flag stops the build instead
// of silently writing wrong bits.
static_assert(Converted::kGridBeyondLimits == 1 << kGridShift);

// Moves bits 18 to 21 down to 0 to 3: status flags of 0x140000 give 5.
KvUInt16 gridFlagsOf(const Converted& data) { return (data.m_statusFlags >> kGridShift) & kGridBits; }

// True for viewports in model space and in blocks that are not layouts. An owner that is not a
// block gives false.
bool isOutsidePaperSpace(const KvDbObject* viewport) {
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(viewport->ownerId().openObject());
  return !block.isNull() && (!block->isLayout() || block->objectId() == viewport->database()->getModelSpaceId());
}

bool namesObject(const KvResBuf* item) {
  const KvDxfCode::Type type = KvDxfCode::_getType(item->restype());
  return type == KvDxfCode::SoftPointerId || type == KvDxfCode::HardPointerId;
}

// For these versions, an annotative entity is split into one entity for each scale, on layers that refer to the scale.
void freezeLayersOfOtherScales(KvDbViewport* viewport, KvDb::SaveType type, KvDb::DwgVersion version) {
  KvDbDatabase* drawing = viewport->database();
  // The lower limit depends on the file type: DWG files are affected from the first version after
  // vAC12, others from the first after vAC14.
  const bool splits = version < KvDb::vAC24 && version > (type == KvDb::kDwg ? KvDb::vAC12 : KvDb::vAC14);
  if (!splits || !drawing || !drawing->appServices() || drawing->appServices()->getSAVEFIDELITY() == 0) return;
  // The overall viewport counts as having no scale of its own, so nothing is frozen in it.
  const KvDbAnnotationScalePtr own = Converted::isOverallVport(viewport) ? nullptr : viewport->annotationScale();
  if (own.isNull()) return;
  KvDbObjectIdArray others;
  for (const KvDbObjectId& id : KvDbSymbolTablePtr(drawing->getLayerTableId().safeOpenObject())->ids()) {
    const KvResBufPtr info = kvdbXrecordItems(id.safeOpenObject(), kvdbScaleOfLayer);
    // The scale is the second item of the record. Layers without such a record, or whose second
    // item is not an object pointer, are not tied to a scale and stay visible.
    if (info.isNull() || info->next().isNull() || !namesObject(info->next())) continue;
    const KvDbObjectId scale = info->next()->getObjectId(drawing);
    if (!scale.isNull() && scale != KvDbAnnotationScaleImpl::of(own).scaleId()) others.append(id);
  }
  // Without this, the viewport would show the copies of an annotative entity for every scale on
  // top of each other.
  writing<Converted>(viewport)->freezeLayers(others);
}

// The caller limits this to versions up to vAC14. The UCS group is added only above vAC13, and
// references to erased UCS records are left out of it.
void addGroupsOfAC14(KvRoundTripWriter& out, const Converted& data, KvDb::DwgVersion version) {
  if (version > KvDb::vAC13) {
    out.key(L"UCS").value(74, data.m_ucsAtOrigin).value(71, data.m_ucsPerViewport);
    data.roundTripOutAxes(out);
    if (!data.m_namedUcsId.isErased()) out.value(340, data.m_namedUcsId);
    if (!data.m_baseUcsId.isErased()) out.value(341, data.m_baseUcsId);
    out.value(79, data.m_orthoView);
  }
  out.group(L"VIEW", 281, data.m_renderMode);
  out.idGroup(L"NONRECTVIEWCLIP", 330, data.m_nonRectClipEntityId);
  // The three states are added up as bits: a viewport that is off and transparent but not locked
  // gives 1 + 4 = 5.
  out.group(L"NEWVIEWCONTROL", 280,
            data.has(Converted::kOff) * kControlOff + data.has(Converted::kLocked) * kControlLocked +
                data.has(Converted::kTransparent) * kControlTransparent);
}

void takeClipGroup(KvRoundTripReader& in, KvDbViewport* viewport) {
  if (!in.key(L"NONRECTVIEWCLIP")) return;
  KvDbObjectId id;
  in.value(330, id);
  // The rest of the group is passed over before the id is judged, so that a rejected id does not
  // leave the reader in the middle of the group.
  in.skipGroup();
  // A viewport cannot be its own clip boundary, and an id that does not open as an entity is
  // ignored. In both cases clipping stays as it was.
  if (id == viewport->objectId() || KvDbEntity::cast(id.openObject()).isNull()) return;
  viewport->setNonRectClipEntityId(id);
  viewport->setNonRectClipOn();
}

// Off and locked can only be switched on here, and transparency only switched off. A value of 3
// sets off and locked and clears transparency; without a 280 item nothing changes.
void takeControlGroup(KvRoundTripReader& in, Converted& data) {
  if (!in.key(L"NEWVIEWCONTROL")) return;
  for (int control = 0; in.nextCode() != 0;) {
    if (!in.value(280, control)) {
      // An item with another code has to be consumed, or the loop would meet the same code
      // forever.
      in.item(in.nextCode());
      continue;
    }
    if (control & kControlOff) data.set(Converted::kOff, true);
    if (control & kControlLocked) data.set(Converted::kLocked, true);
    if (!(control & kControlTransparent)) data.set(Converted::kTransparent, false);
  }
}

// Takes the groups in the order in which decomposeForSave writes them. Groups that only older
// versions get may be absent.
void takeViewportGroups(KvRoundTripReader& in, KvDbViewport* viewport) {
  Converted& data = *writing<Converted>(viewport);
  data.roundTripInUcs(in, data.m_ucsAtOrigin, data.m_ucsPerViewport);
  data.roundTripInRenderMode(in);
  takeClipGroup(in, viewport);
  takeControlGroup(in, data);
  in.group(L"SHADEPLOT", 70, data.m_shadePlot);
  // Starts from the present bits, so they survive if the record has no value for the grid.
  // Afterwards only these four bits of the status flags are replaced.
  KvUInt16 grid = gridFlagsOf(data);
  data.roundTripInDisplay(in, KvString(), grid, viewport->objectId());
  data.m_statusFlags = (data.m_statusFlags & ~(kGridBits << kGridShift)) | (grid & kGridBits) << kGridShift;
  in.group(L"SHADEPLOTID", 330, data.m_shadePlotId);
  in.finish();
  for (const KvDbObjectId& id : std::as_const(data.m_frozenLayers).ids())
    if (KvDbLayerTableRecord::cast(id.openObject()).isNull()) data.m_frozenLayers.remove(id);
}

} // namespace

// Runs on the object being saved and changes it: it may erase the viewport, freeze layers and
// attach the round-trip record.
void KvDbViewportImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  if (version <= kLastVersionWithoutViewports && isOutsidePaperSpace(object)) {
    (void)object->erase(); // an overrule may refuse this
    return;
  }
  KvDbEntityImpl::decomposeForSave(object, type, version);
  KvViInfo::decomposeForSave(object, version);
  kvdbConvertOwned(m_sunId, type, version);
  freezeLayersOfOtherScales(static_cast<KvDbViewport*>(object), type, version);
  if (version <= KvDb::vAC14) storeMview();
  // The record is written for versions up to vAC18, but not for files other than DWG up to vAC14.
  // storeMview comes before this exit, so it also runs for those.
  if (version > KvDb::vAC18 || (version <= KvDb::vAC14 && type != KvDb::kDwg) || !kvdbSavesRoundTrip(object)) return;
  KvRoundTripWriter out(object);
  if (version <= KvDb::vAC14) addGroupsOfAC14(out, *this, version);
  // The default shade plot is not written, so a missing group means that the setting is as
  // displayed.
  if (version <= KvDb::vAC15 && m_shadePlot != KvDbViewport::kAsDisplayed) out.group(L"SHADEPLOT", 70, m_shadePlot);
  roundTripOutDisplay(out, KvString(), gridFlagsOf(*this));
  out.idGroup(L"SHADEPLOTID", 330, m_shadePlotId);
  out.append();
}

void KvDbViewportImpl::composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                                      KvDbAuditInfo* auditInfo) {
  // These files have one UCS for all viewports. The overall viewport, which is not known yet, gets that of the paper in
  // kvAdjustLayouts.
  if (version <= KvDb::vAC14 && database()) ucs() = current(database(), KvUcsSpace::kModel);
  takeStoredMview(MviewSource::kFile);
  KvDbEntityImpl::composeForLoad(object, type, version, auditInfo);
  // This follows the assignment of the common UCS above, so a UCS kept in the record replaces it.
  if (KvRoundTripReader in(object); in.hasRecord()) takeViewportGroups(in, static_cast<KvDbViewport*>(object));
  kvdbComposeOwned(m_sunId, type, version);
  KvViInfo::composeForLoad(object, type, version);
}
