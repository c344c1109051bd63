#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbLayoutImpl.h"
#include "DbViewportTable.h"

namespace {

enum LayoutFlag : KvUInt16 { kLayoutPsLtScale = 1, kLayoutLimCheck = 2 };

KvInt16 layoutFlagsOf(const KvDbLayoutImpl& it) {
  return static_cast<KvInt16>(it.m_otherLayoutFlags | (it.m_psLtScale ? kLayoutPsLtScale : 0) |
                              (it.m_limCheck ? kLayoutLimCheck : 0));
}

void setLayoutFlags(KvDbLayoutImpl& it, KvInt16 flags) {
  it.m_psLtScale = (flags & kLayoutPsLtScale) != 0;
  it.m_limCheck = (flags & kLayoutLimCheck) != 0;
  it.m_otherLayoutFlags = static_cast<KvUInt16>(flags & ~(kLayoutPsLtScale | kLayoutLimCheck));
}

// The layout of model space does not store an active viewport. The one that files specify is a model-space viewport,
// and comes from and is passed to the viewport table.
KvDbObjectId takeActiveViewport(const KvDbLayoutImpl& it, const KvDbFiler* filer, const KvDbObjectId& id) {
  const KvDbDatabase* database = filer->database();
  if (id.isNull() || !database || it.m_PaperSpaceId != database->getModelSpaceId()) return id;
  const KvDbViewportTablePtr tiles = database->getViewportTableId().openObject();
  if (filer->dwgVersion() > KvDb::vAC18 && !tiles.isNull() && !id.isErased() && tiles->has(id) &&
      tiles->upgradeOpen() == eOk)
    tiles->SetActiveViewport(id);
  return KvDbObjectId();
}

// Undo and paging restore exactly what was written. When a file is read, the viewports may not have been loaded yet.
KvDbObjectIdArray readViewportList(KvDbDwgFiler* filer) {
  KvDbObjectIdArray read, kept;
  kvdbDwgInSoftPointerIds(filer, read, true);
  if (filer->restoresObject()) return read;
  for (const KvDbObjectId& id : read)
    if (filer->isFile() ? !id.isNull() && !id->flags(kErasedMask) : !id.isErased()) kept.append(id);
  return kept;
}

} // namespace

// --- DWG

void KvDbLayout::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbPlotSettings::dwgOutFields(filer);
  // These two filers get the lists unchanged: while ids are translated, the lists refer to the viewports of another
  // layout, and during undo the block may be restored only in part.
  const bool isAsStored = filer->filerType() == KvDbFiler::kXlateFiler || filer->restoresObject();
  const Impl& it = isAsStored ? *reading<Impl>(this) : *Impl::validateLists(this);
  filer->wrString(it.m_layoutName);
  if (filer->filerType() == KvDbFiler::kPurgeFiler)
    filer->wrHardPointerId(it.m_PaperSpaceId);
  else
    filer->wrSoftPointerId(it.m_PaperSpaceId);
  filer->wrInt32(it.m_tabOrder);
  filer->wrInt16(layoutFlagsOf(it));
  if (filer->isFile()) filer->wrSoftPointerId(activeViewportId());
  filer->wrPoint3d(it.m_insBase);
  filer->wrPoint2d(it.m_limMin);
  filer->wrPoint2d(it.m_limMax);
  filer->wrPoint3d(it.m_ucsOrigin);
  filer->wrVector3d(it.m_ucsXAxis);
  filer->wrVector3d(it.m_ucsYAxis);
  filer->wrDouble(it.m_elevation);
  filer->wrInt16(static_cast<KvInt16>(it.m_orthoView));
  filer->wrPoint3d(it.m_extMin);
  filer->wrPoint3d(it.m_extMax);
  filer->wrHardPointerId(it.m_baseUcsId);
  filer->wrHardPointerId(it.m_namedUcsId);
  if (filer->dwgVersion() <= KvDb::vAC15) return;
  kvdbDwgOutSoftPointerIds(filer, it.m_viewports);
  if (filer->isFile()) return; // in files, the image is in an xrecord
  kvdbDwgOutSoftPointerIds(filer, it.m_viewportStack);
  kvdbDwgOutBytes(filer, it.m_thumbnail.bmp);
}

KvResult KvDbLayout::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbPlotSettings::dwgInFields(filer); failed != eOk) return failed;
  Impl& it = *writing<Impl>(this);
  it.m_layoutName = filer->rdString();
  it.m_PaperSpaceId = filer->rdSoftPointerId();
  it.m_tabOrder = filer->rdInt32();
  setLayoutFlags(it, filer->rdInt16());
  const KvDbObjectId active =
      filer->isFile() ? takeActiveViewport(it, filer, filer->rdSoftPointerId()) : KvDbObjectId();
  it.setListsStale(active);
  it.m_insBase = filer->rdPoint3d();
  it.m_limMin = filer->rdPoint2d();
  it.m_limMax = filer->rdPoint2d();
  it.m_ucsOrigin = filer->rdPoint3d();
  it.m_ucsXAxis = filer->rdVector3d();
  it.m_ucsYAxis = filer->rdVector3d();
  it.m_elevation = filer->rdDouble();
  it.m_orthoView = static_cast<KvDb::OrthographicView>(filer->rdInt16());
  it.m_extMin = filer->rdPoint3d();
  it.m_extMax = filer->rdPoint3d();
  it.m_baseUcsId = filer->rdHardPointerId();
  it.m_namedUcsId = filer->rdHardPointerId();
  if (filer->dwgVersion() <= KvDb::vAC15) return eOk;
  const KvDbObjectIdArray viewports = readViewportList(filer);
  if (!filer->isFile()) {
    it.m_viewportStack = readViewportList(filer);
    it.m_viewports = viewports;
    if (it.m_viewportStack.isEmpty()) it.setListsStale(); // a window may have added the overall viewport since
    const KvBinaryData picture = kvdbDwgInBytes(filer);
    it.m_thumbnail.setImageData(picture.getPtr(), picture.size());
  } else if (!viewports.isEmpty()) { // otherwise the lists are built from the block
    it.setLists(viewports, active);
  }
  return eOk;
}

// --- DXF

void KvDbLayout::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbPlotSettings::dxfOutFields(filer);
  const Impl& it = *reading<Impl>(this);
  filer->wrSubclassMarker(desc()->name());
  filer->wrString(1, it.m_layoutName);
  filer->wrInt16(70, layoutFlagsOf(it));
  filer->wrInt16(71, static_cast<KvInt16>(it.m_tabOrder));
  filer->wrPoint2d(10, it.m_limMin);
  filer->wrPoint2d(11, it.m_limMax);
  filer->wrPoint3d(12, it.m_insBase);
  filer->wrPoint3d(14, it.m_extMin);
  filer->wrPoint3d(15, it.m_extMax);
  filer->wrDouble(146, it.m_elevation);
  filer->wrPoint3d(13, it.m_ucsOrigin);
  filer->wrVector3d(16, it.m_ucsXAxis);
  filer->wrVector3d(17, it.m_ucsYAxis);
  filer->wrInt16(76, static_cast<KvInt16>(it.m_orthoView));
  filer->wrObjectId(330, it.m_PaperSpaceId);
  if (const KvDbObjectId active = activeViewportId(); !active.isNull()) filer->wrObjectId(331, active);
  if (!it.m_namedUcsId.isNull()) filer->wrObjectId(345, it.m_namedUcsId);
  if (!it.m_baseUcsId.isNull()) filer->wrObjectId(346, it.m_baseUcsId);
}

// Files may contain any name, and a new layout may get the list of the model layout. That one only changes its case.
static void takeName(KvDbLayout* layout, const KvString& name, const KvDbDxfFiler* filer) {
  KvDbLayoutImpl* impl = writing<KvDbLayoutImpl>(layout);
  const bool isModel = impl->isModelLayout() && name.iCompare(impl->m_layoutName) == 0;
  if (filer->isFile() || !layout->isDBRO() || isModel)
    impl->m_layoutName = name;
  else if (name != impl->m_layoutName)
    layout->setLayoutName(name);
}

// --- lists of values, which may come from another layout

// A layout of the drawing keeps its block, unless that is erased.
static void takeListedBlock(KvDbLayout* layout, const KvDbObjectId& block) {
  if (block == layout->getBlockTableRecordId()) return;
  const KvDbDictionaryPtr layouts =
      layout->isDBRO() ? layout->database()->getLayoutDictionaryId(false).openObject() : nullptr;
  const bool isListed = !layouts.isNull() && layouts->has(layout->objectId());
  if (!isListed || (layout->getBlockTableRecordId().isErased() && kvdbIsBlockFor(block, layout->objectId(), layouts)))
    layout->setBlockTableRecordId(block);
}

// Also sets the variables of the drawing that the layout shares, as its functions do.
static void shareListed(KvDbLayout* layout, const KvLayoutValues& before) {
  const KvLayoutValues listed = *reading<KvDbLayoutImpl>(layout);
#define KV_LAYOUT_VARIABLE(N, field)                                                                                   \
  if (listed.field != before.field) layout->set##N(listed.field);
#include "LayoutVariables.def"
  if (listed.m_psLtScale != before.m_psLtScale) layout->setPSLTSCALE(listed.m_psLtScale);
}

KvResult KvDbLayout::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbPlotSettings::dxfInFields(filer); failed != eOk) return failed;
  if (!filer->enterSubclass(desc()->name())) return eOk;
  Impl& it = *writing<Impl>(this);
  const KvLayoutValues before = it;
  KvDbObjectId active;
  while (!filer->atEOF()) {
    switch (filer->nextItem()) {
    case 1: takeName(this, filer->rdString(), filer); break;
    case 70: setLayoutFlags(it, filer->rdInt16()); break;
    case 71: it.m_tabOrder = filer->rdInt16(); break;
    case 72: it.m_plotPaperUnits = static_cast<PlotPaperUnits>(filer->rdInt16()); break;
    case 10: filer->rdPoint2d(it.m_limMin); break;
    case 11: filer->rdPoint2d(it.m_limMax); break;
    case 12: filer->rdPoint3d(it.m_insBase); break;
    case 13: filer->rdPoint3d(it.m_ucsOrigin); break;
    case 14: filer->rdPoint3d(it.m_extMin); break;
    case 15: filer->rdPoint3d(it.m_extMax); break;
    case 16: filer->rdVector3d(it.m_ucsXAxis); break;
    case 17: filer->rdVector3d(it.m_ucsYAxis); break;
    case 76: it.m_orthoView = static_cast<KvDb::OrthographicView>(filer->rdInt16()); break;
    case 146: it.m_elevation = filer->rdDouble(); break;
    case 330:
      if (const KvDbObjectId block = filer->rdObjectId(); filer->isFile())
        it.m_PaperSpaceId = block;
      else
        takeListedBlock(this, block);
      break;
    case 331: active = filer->rdObjectId(); break;
    case 345: it.m_namedUcsId = filer->rdObjectId(); break;
    case 346: it.m_baseUcsId = filer->rdObjectId(); break;
    default: filer->reportUnknownGroup();
    }
  }
  active = takeActiveViewport(it, filer, active);
  if (filer->isFile()) {
    it.setListsStale(active);
    it.buildListsFromDXF();
  } else {
    it.m_plotLayoutFlags = it.effectivePlotFlags(); // the list may be that of the model layout
    if (active != activeViewportId() && getViewportArray().contains(active)) setActiveViewportId(active);
    shareListed(this, before);
  }
  return eOk;
}
