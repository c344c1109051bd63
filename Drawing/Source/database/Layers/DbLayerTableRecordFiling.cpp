/*
 * Writes layers to DWG and DXF and reads them back, in the forms that the file versions need, and
 * serves undo, copying and paging with the same methods. DWG fields carry no names, so dwgInFields
 * must read them in the same order and under the same version tests as dwgOutFields writes them.
 * DXF groups are told apart by codes: dxfInFields tries the groups shared with Release 12 first
 * and then the newer ones. Some unsuitable values are replaced while reading, and a linetype that
 * cannot be looked up yet is left to a resolver.
 */
#include "DbDatabase.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbDxfLoader.h"
#include "DbFilerController.h"
#include "DbHostAppServices.h"
#include "DbLayerTableRecordImpl.h"
#include "DbMaterial.h"
#include "DbObjectName.h"
#include "DbPlaceHolder.h"
#include "DbSymbolTable.h"
#include "DbUtils.h"
#include "Files/IdsInFiles.h"
#include "Host/HostReports.h"
#include "Objects/ReferenceCheck.h"
#include "Visuals/DefaultMaterials.h"

using Impl = KvDbLayerTableRecordImpl;

// --- DWG

namespace {

// In files after AC1014, the state of a layer is one number, with 5 bits for the index of the lineweight. Undo and
// copies store the members unchanged: also an invalid index of the lineweight, and the flag "plottable", which has no
// effect while the layer is called "Defpoints".
enum StateBits : int { kFrozen = 1, kOff = 2, kFrozenInNewViewports = 4, kLocked = 8, kPlottable = 16 };
constexpr int kLineWeightShift = 5, kLineWeightMask = 31;

void dwgOutState(const Impl* impl, KvDbDwgFiler* filer) {
  // Multiplied rather than shifted, because the index can be negative outside files. Index 31 on a
  // locked, plottable layer gives 31 * 32 + 16 + 8 = 1016.
  int state = impl->m_lineWeightIndex * (1 << kLineWeightShift);
  if (filer->isFile() ? impl->isPlottable() : impl->m_isPlottable) state |= kPlottable;
  if (impl->has(Impl::kLocked)) state |= kLocked;
  if (impl->has(Impl::kFrozenInNewViewports)) state |= kFrozenInNewViewports;
  if (impl->m_isOff) state |= kOff;
  if (impl->has(Impl::kFrozen)) state |= kFrozen;
  filer->wrInt16(static_cast<KvInt16>(state));
}

void dwgInState(Impl* impl, KvDbDwgFiler* filer) {
  const KvInt16 state = filer->rdInt16();
  // The shift keeps the sign, so an index of -1, stored as -32 plus the flags, comes back from
  // undo as -1. In files just 5 bits count: 1016 >> 5 is 31.
  const int lineWeight = state >> kLineWeightShift;
  impl->m_lineWeightIndex = static_cast<KvInt8>(filer->isFile() ? lineWeight & kLineWeightMask : lineWeight);
  impl->m_isPlottable = state & kPlottable;
  impl->set(Impl::kLocked, state & kLocked);
  impl->set(Impl::kFrozenInNewViewports, state & kFrozenInNewViewports);
  impl->m_isOff = state & kOff;
  impl->set(Impl::kFrozen, state & kFrozen);
}

void dwgInColor(KvDbLayerTableRecord* layer, KvDbDwgFiler* filer) {
  KvCmColor& color = implOf<Impl>(layer)->m_color;
  color.dwgIn(filer);
  const int method = color.colorMethod();
  // A layer cannot take its colour from a block, so it gets the foreground colour without a
  // message.
  if (method == KvCmEntityColor::kByBlock) {
    color.setColorIndex(KvCmEntityColor::kACIforeground);
  } else if (!Impl::isKnownMethod(method) && filer->isFile() && !filer->getAuditInfo()) {
    // During an audit, the unknown method is left in place for auditColor to report. Undo and
    // copies keep it as well.
    KvDbBaseHostAppServices& host = kvdbHostOf(filer->database());
    host.warning(kvDbGetObjectName(layer) + L": " + host.formatMessage(msgColorMethod, method));
    color = KvCmColor(KvCmEntityColor::kForeground);
  }
}

void dwgInLinetype(KvDbLayerTableRecord* layer, KvDbDwgFiler* filer) {
  KvDbObjectId linetype = filer->rdHardPointerId();
  if (linetype.isNull() && filer->isFile()) {
    KvDbBaseHostAppServices& host = kvdbHostOf(filer->database());
    if (filer->getAuditInfo())
      kvdbReportRepair(filer, layer, host.formatMessage(msgLinetype, kvDbGetObjectIdName(linetype)),
                       host.formatMessage(msgIsInvalid), host.formatMessage(msgSetToLinetype, byLayerNameStr));
    else if (KvDbHostAppServices* services = filer->database()->appServices())
      services->warning(eNoLinetype, layer->objectId());
    linetype = filer->database()->getLinetypeByLayerId();
  }
  implOf<Impl>(layer)->setLinetype(linetype);
}

} // namespace

void KvDbLayerTableRecord::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbSymbolTableRecord::dwgOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  const KvDb::DwgVersion version = filer->dwgVersion();
  // Versions up to AC1014 have separate flags, and no fields for lineweight, plot style and
  // plottability; writeRoundTrip stores those.
  if (version > KvDb::vAC14) {
    dwgOutState(impl, filer);
    filer->wrHardPointerId(impl->plotStyleId());
  } else {
    filer->wrBool(impl->has(Impl::kFrozen));
    filer->wrBool(impl->m_isOff);
    filer->wrBool(impl->has(Impl::kFrozenInNewViewports));
    filer->wrBool(impl->has(Impl::kLocked));
  }
  impl->m_color.dwgOut(filer);
  // A filer that restores the object gets the stored id, so that null stays null and goes on
  // standing for the global material. Others get the resolved id.
  if (version > KvDb::vAC18)
    filer->wrHardPointerId(filer->restoresObject() ? impl->storedMaterialId() : impl->materialId());
  filer->wrHardPointerId(impl->linetypeId());
  if (version > KvDb::vAC24) filer->wrHardPointerId(impl->m_UnknownHardPointerId);
  // Paging takes the object out of memory and later rebuilds it, so the mark of generateUsageData
  // would be lost without this.
  if (filer->filerType() == KvDbFiler::kPageFiler) filer->wrBool(impl->m_isInUse);
}

KvResult KvDbLayerTableRecord::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbSymbolTableRecord::dwgInFields(filer); failed != eOk) return failed;
  Impl* pImpl = implOf<Impl>(this);
  const KvDb::DwgVersion version = filer->dwgVersion();
  if (version > KvDb::vAC14) {
    dwgInState(pImpl, filer);
    pImpl->setPlotStyleId(filer->rdHardPointerId());
  } else {
    pImpl->set(Impl::kFrozen, filer->rdBool());
    pImpl->m_isOff = filer->rdBool();
    pImpl->set(Impl::kFrozenInNewViewports, filer->rdBool());
    pImpl->set(Impl::kLocked, filer->rdBool());
  }
  dwgInColor(this, filer);
  if (version > KvDb::vAC18) pImpl->setMaterialId(filer->rdHardPointerId());
  // Kept because a copy onto a layer that is already in a database may bring a linetype of an
  // xref. The layer then goes back to the one it had.
  const KvDbObjectId formerLinetype = pImpl->linetypeId();
  dwgInLinetype(this, filer);
  if (filer->filerType() == KvDbFiler::kCopyFiler && isDBRO() && !pImpl->acceptsLinetype(pImpl->linetypeId()))
    pImpl->setLinetype(formerLinetype);
  if (version > KvDb::vAC24) {
    pImpl->m_UnknownHardPointerId = filer->rdHardPointerId();
    KV_ASSERT_ONCE(pImpl->m_UnknownHardPointerId.isNull());
  }
  if (filer->filerType() == KvDbFiler::kPageFiler) pImpl->m_isInUse = filer->rdBool();
  return eOk;
}

// --- DXF

void KvDbLayerTableRecordImpl::fixColorIndex(KvInt16& index, KvDbFiler* filer, KvDbLayerTableRecord* layer) {
  // Corrects the index in place and reports it: 0, 256 or a negative number becomes 7. Callers
  // therefore have to strip the sign that means "off" beforehand.
  if (index >= 1 && index <= 255) return;
  KvDbBaseHostAppServices& host = kvdbHostOf(filer->database());
  kvdbReportRepair(filer, layer, host.formatMessage(msgColorIndex, index), host.formatMessage(msgNotALayerColor),
                   host.formatMessage(msgSetToColor, 7));
  index = KvCmEntityColor::kACIforeground;
}

namespace {

// Layers without a linetype are continuous. Reports a missing linetype, except "Continuous", which is created later,
// and linetypes of xrefs, which are loaded with their drawings.
void setFoundLinetype(KvDbLayerTableRecord* layer, const KvDbObjectId& id, const KvString& name,
                      const KvDbFiler* filer) {
  implOf<KvDbLayerTableRecordImpl>(layer)->setLinetype(id); // also one that audits would report
  // A null id is already stored, and linetypeId() turns it into Continuous, so what follows only
  // decides whether to report this.
  if (!id.isNull() || name.isEmpty() || name.iCompare(linetypeContinuousNameStr) == 0 || name.find(L'|') >= 0) return;
  KvDbBaseHostAppServices& host = kvdbHostOf(filer->database());
  kvdbReportUndefined(filer, layer, host.formatMessage(msgLinetypeName, name),
                      host.formatMessage(msgSetToLinetype, linetypeContinuousNameStr));
}

// Sets the linetype after loading, for layers that precede the linetype table in the file.
class LinetypeDxfLoadResolver : public DxfLoadResolver {
public:
  LinetypeDxfLoadResolver(const KvDbObjectId& layer, const KvString& linetype)
      : m_layerId(layer), m_linetype(linetype) {}
  void resolve() override {
    // The layer may have been erased between reading and resolving.
    if (m_layerId.isErased()) return;
    const KvDbLayerTableRecordPtr layer = m_layerId.safeOpenObject(KvDb::kForWrite);
    setFoundLinetype(layer, KvDbSymUtil::getLinetypeId(m_linetype, m_layerId.database()), m_linetype, filer);
  }

private:
  KvDbObjectId m_layerId;
  KvString m_linetype;
};

// If the linetype table can be opened, the id comes from the filer at once and the name serves
// only for the report. Otherwise the name is kept until the loader runs its resolvers. Without a
// loader, the linetype stays unchanged.
void setLinetypeByName(KvDbLayerTableRecord* layer, const KvString& name, KvDbDxfFiler* filer) {
  KvDbFilerController* controller = filer->controller();
  const KvDbSymbolTablePtr linetypes = KvDbSymbolTable::cast(filer->database()->getLinetypeTableId().openObject());
  if (!linetypes.isNull())
    setFoundLinetype(layer, filer->rdRecordOf(linetypes->objectId()), name, filer);
  else if (KvDbDxfLoader* loader = controller ? controller->castToDxfLoader() : nullptr)
    loader->addResolver(KvRxObjectImpl<LinetypeDxfLoadResolver>::createObject(layer->objectId(), name));
}

// Reads the groups that already existed in Release 12. Returns false for other groups.
bool dxfInBasicGroup(KvDbLayerTableRecord* layer, int code, KvDbDxfFiler* filer) {
  Impl* impl = implOf<Impl>(layer);
  switch (code) {
  case 62: {
    KvInt16 index = filer->rdInt16();
    // The sign carries the off state: -3 means colour 3, off. It is removed before the call of
    // fixColorIndex, which would otherwise turn the colour of a layer that is off into 7.
    impl->m_isOff = index < 0;
    if (index < 0) index = static_cast<KvInt16>(-index);
    Impl::fixColorIndex(index, filer, layer);
    impl->m_color.setColorIndex(static_cast<KvUInt16>(index));
    return true;
  }
  case 6: setLinetypeByName(layer, filer->rdString(), filer); return true;
  default: return impl->dxfInNameOrFlags(filer, code);
  }
}

void dxfInTrueColor(KvCmColor& color, KvDbDxfFiler* filer) {
  KvCmColor read;
  // The group code has been taken already, and dxfIn needs to read the group from its start.
  filer->pushBackItem();
  read.dxfIn(filer, 0, false);
  if (read.colorMethod() != 0) return; // not a plain RGB value: the colour index is used
  // The file holds just red, green and blue, so the method is put into the top byte: 0x00FF8000
  // keeps its lower three bytes.
  read.setColor(KvUInt32{KvCmEntityColor::kByColor} << 24 | read.color());
  color = read;
}

} // namespace

void KvDbLayerTableRecord::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbSymbolTableRecord::dxfOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  const KvDb::DwgVersion version = filer->dwgVersion();
  // Also written for true colours, as the closest index, so that programs without them still get a
  // colour.
  filer->wrInt16(62, impl->getLayerColorIndex(true));
  if (version > KvDb::vAC15 && impl->m_color.isByColor()) {
    filer->wrInt32(420, static_cast<KvInt32>(impl->m_color.color() & 0xFFFFFF));
    if (const KvString key = impl->m_color.getDictionaryKey(); !key.isEmpty()) filer->wrString(430, key);
  } else if (impl->m_color.isByColor()) {
    kvdbWarnOfLoss(filer, msgTrueColorsLost);
  }
  filer->wrName(6, kvdbNameForFiler(filer, impl->linetypeId()));
  if (version <= KvDb::vAC14) return;
  // The reader changes the flag only if group 290 is there. Other filers may leave the group out
  // when it is true, but a bag has it in either case, so that it can also make an existing layer
  // plottable again.
  if (filer->filerType() == KvDbFiler::kBagFiler)
    filer->wrBool(290, impl->isPlottable());
  else
    filer->wrBoolOpt(290, impl->isPlottable(), true);
  filer->wrInt16(370, static_cast<KvInt16>(lineWeight()));
  filer->wrObjectId(390, impl->plotStyleId());
  // Older versions have no group for the material. The warning is left out for the global
  // material, as nothing is lost then.
  if (version > KvDb::vAC18)
    filer->wrObjectId(347, impl->materialId());
  else if (isDBRO() && impl->materialId() != KvDbDefaultMaterials::of(database()).find(KvDbDefaultMaterials::kGlobal))
    kvdbWarnOfLoss(filer, msgMaterialsLost);
  if (version > KvDb::vAC24) filer->wrObjectId(348, impl->m_UnknownHardPointerId);
}

KvResult KvDbLayerTableRecord::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbSymbolTableRecord::dxfInFields(filer); failed != eOk) return failed;
  if (!filer->enterSubclass(desc()->name())) return eOk;
  Impl* pImpl = implOf<Impl>(this);
  // Group 62 may be missing, and the layer may have had another colour before, so reading starts
  // from the foreground colour.
  pImpl->m_color.setColorIndex(KvCmEntityColor::kACIforeground);
  while (!filer->atEOF()) {
    const int code = filer->nextItem();
    if (dxfInBasicGroup(this, code, filer)) continue;
    switch (code) {
    case 290: pImpl->m_isPlottable = filer->rdBool(); break;
    case 370: pImpl->m_lineWeightIndex = KvDbUtils::lineWeightIndex(KvDb::LineWeight(filer->rdInt16())); break;
    case 390:
      if (const KvDbObjectId id = filer->rdObjectId(); kvdbFitsReference(filer, id, KvDbPlaceHolder::desc()))
        pImpl->setPlotStyleId(id);
      break;
    case 420: dxfInTrueColor(pImpl->m_color, filer); break;
    case 347:
      if (const KvDbObjectId id = filer->rdObjectId(); kvdbFitsReference(filer, id, KvDbMaterial::desc()))
        pImpl->setMaterialId(id);
      break;
    case 348:
      pImpl->m_UnknownHardPointerId = filer->rdObjectId();
      KV_ASSERT_ONCE(pImpl->m_UnknownHardPointerId.isNull());
      break;
    default: filer->reportUnknownGroup();
    }
  }
  // A file may name an unsuitable linetype, which is left for audits. For other data the rule of
  // setLinetypeObjectId applies, but with Continuous as a replacement instead of an error.
  if (!filer->isFile() && !pImpl->acceptsLinetype(pImpl->linetypeId()))
    pImpl->setLinetype(filer->database()->getLinetypeContinuousId());
  return eOk;
}

void KvDbLayerTableRecord::dxfOutFields_R12(KvDbDxfFiler* filer) const {
  KvDbSymbolTableRecord::dxfOutFields_R12(filer);
  const Impl* impl = implOf<Impl>(this);
  filer->wrInt16(62, impl->getLayerColorIndex(true));
  filer->wrName(6, kvdbNameForFiler(filer, impl->linetypeId()));
  // Release 12 has no groups for these, so they are lost with a warning; a true colour survives as
  // the index written above.
  if (lineWeight() != KvDb::kLineWeightDefault) kvdbWarnOfLoss(filer, msgLineweightLost);
  if (impl->m_color.isByColor()) kvdbWarnOfLoss(filer, msgTrueColorsLost);
}

KvResult KvDbLayerTableRecord::dxfInFields_R12(KvDbDxfFiler* filer) {
  // The members are set directly below, so the record is made writable here. The loop also ends at
  // extended data, which is not read here.
  assertWriteEnabled(true, true);
  while (!filer->atEndOfObject() && !filer->atExtendedData()) dxfInBasicGroup(this, filer->nextItem(), filer);
  return eOk;
}
