// The name, block and paper of a layout.
#include "DbLayoutImpl.h"

#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbHostAppServices.h"
#include "DbViewport.h"
#include "Ge/KvGeExtents3d.h"
#include "Gi/KvGiRasterImage.h"
#include "Host/HostReports.h"
#include "KvMessages.h"
#include "Objects/ReferenceCheck.h"
#include "ResBuf.h"
#include <utility>

KV_DB_DEFINE_OBJECT(KvDbLayout, KvDbPlotSettings);
KV_DEFINE_ABSTRACT_CLASS(KvDbLayoutPaperPE, KvRxObject);

// Gives access to the data without opening the layout for write, so it goes past the usual steps
// of a change. For a layout in the database, it clears the flag that says the object is the same
// as on disk, as the caller is about to change it.
KvDbLayoutImpl* KvDbLayoutImpl::changeSilently(const KvDbLayout* layout) {
  if (layout->isDBRO()) layout->objectId()->setFlags(0, kObjectSameOnDisk);
  return implOf<KvDbLayoutImpl>(layout);
}

// --- name and tab

KvString KvDbLayout::getLayoutName() const { return reading<Impl>(this)->m_layoutName; }
int KvDbLayout::getTabOrder() const { return reading<Impl>(this)->m_tabOrder; }
// Stored in 16 bits, so the order must fit into that range. Other layouts are not renumbered; a
// caller that moves or removes a tab has to do that.
void KvDbLayout::setTabOrder(int order) { writing<Impl>(this)->m_tabOrder = static_cast<KvInt16>(order); }
bool KvDbLayout::getTabSelected() const { return reading<Impl>(this)->m_isTabSelected; }
void KvDbLayout::setTabSelected(bool selected) { writing<Impl>(this)->m_isTabSelected = selected; }

// An empty name passes, as it has none of these characters. checkNewName and
// kvdbAddLayoutToDictionary deal with that case.
bool KvDbLayoutImpl::isValidLayoutName(const KvString& name) { return name.findOneOf(L"<>/\\\":;?*|,=`") < 0; }

// The dictionary of layouts, open for write, if it has an entry for this one; otherwise null.
static KvDbDictionaryPtr openListWith(const KvDbLayout* layout) {
  const KvDbObjectId owner = layout->ownerId();
  // A layout without an owner is not in a dictionary. This is tested first, before its database is
  // used.
  if (owner.isNull() || owner != layout->database()->getLayoutDictionaryId(false)) return nullptr;
  const KvDbDictionaryPtr layouts = owner.safeOpenObject(KvDb::kForWrite);
  return layouts->nameAt(layout->objectId()).isEmpty() ? nullptr : layouts;
}

void KvDbLayoutImpl::checkNewName(KvDbLayout* layout, const KvString& name) {
  if (reading<KvDbLayoutImpl>(layout)->isModelLayout()) throw KvError(eModelLayoutName);
  // A layout outside the database can take any name here. It is made unique when
  // kvdbAddLayoutToDictionary enters it.
  if (!layout->isDBRO()) return;
  // undo restores any name that was read from a file
  if (!isValidLayoutName(name) && !layout->database()->isUndoing()) throw KvError(eBadLayoutName, name);
  layout->assertWriteEnabled(false, false);
  const KvDbDictionaryPtr layouts = openListWith(layout);
  // Without an entry in the dictionary, the layout counts as the holder of the name, so there is
  // no conflict. With one, it may take a name that it holds itself, as when just the case changes.
  // An empty name is refused only for a layout that has an entry.
  const KvDbObjectId holder = layouts.isNull() ? layout->objectId() : layouts->getAt(name);
  if (name.isEmpty() ? !layouts.isNull() : !holder.isNull() && holder != layout->objectId())
    throw KvError(eLayoutNameInUse, name);
}

void KvDbLayout::setLayoutName(const KvString& name) {
  Impl::checkNewName(this, name);
  Impl* impl = writing<Impl>(this); // any error of a reactor is thrown here, before the entry is renamed
  if (const KvDbDictionaryPtr layouts = isDBRO() ? openListWith(this) : nullptr; !layouts.isNull())
    if (!layouts->setName(layouts->nameAt(objectId()), name)) throw KvError(eLayoutNameInUse, name);
  // Set last, so that the layout keeps its old name if the dictionary refuses the new one.
  impl->m_layoutName = name;
}

KvString kvdbNumberedLayoutName(const KvDbDatabase* database, int number) {
  const KvString name = kvdbHostOf(database).formatMessage(msgLayoutName, number);
  // The text comes from the host and may contain characters that are not allowed. Number 3 then
  // gives "Layout3".
  return KvDbLayoutImpl::isValidLayoutName(name) ? name : KvString().format(L"Layout%d", number);
}

void kvdbAddLayoutToDictionary(KvDbLayout* layout, KvDbDictionary* dictionary) {
  KvString name = layout->getLayoutName();
  // A name is also free if the entry that has it is this layout itself, so adding a layout again
  // does not rename it.
  const auto isFree = [&] {
    return !name.isEmpty() &&
           (!dictionary->has(name) || (layout->isDBRO() && dictionary->getAt(name) == layout->objectId()));
  };
  // With the two entries "Model" and "Layout1", a second "Layout1" is tried with number 2 first.
  // For n entries, the host's text is tried with n + 1 numbers. If these are n + 1 different
  // names, one of them must be free.
  const int numLayouts = static_cast<int>(dictionary->numEntries());
  for (int i = 0; !isFree(); ++i) // more names than layouts are in use only if the application's text lacks the number
    name = i <= numLayouts ? kvdbNumberedLayoutName(dictionary->database(), numLayouts + i)
                           : KvString().format(L"Layout%d", i);
  writing<KvDbLayoutImpl>(layout)->m_layoutName = name; // setLayoutName would throw for the layout of model space
  dictionary->setAt(name, layout);
  // Puts the tab last: as the third entry, the layout gets tab order 2.
  layout->setTabOrder(static_cast<int>(dictionary->numEntries()) - 1);
}

// --- block

KvDbObjectId KvDbLayout::getBlockTableRecordId() const { return reading<Impl>(this)->m_PaperSpaceId; }

void KvDbLayout::setBlockTableRecordId(const KvDbObjectId& block) {
  // Checks the reference before anything is changed. This method sets just one direction; the
  // block's reference to its layout is up to the caller.
  const KvDbObjectId own = kvdbCheckedReference(this, block, KvDbBlockTableRecord::desc());
  Impl* impl = writing<Impl>(this);
  impl->m_PaperSpaceId = own;
  // The lists of viewports were made for the former block and have to be built again for the new
  // one.
  impl->setListsStale(impl->lastActiveViewport());
}

void KvDbLayout::addToLayoutDict(KvDbDatabase* database, KvDbObjectId blockId) {
  assertWriteEnabled(false, false);
  if (!database) throw KvError(eNoDatabase);
  const KvDbDatabasePtr kept(database);
  const KvDbBlockTableRecordPtr block = blockId.safeOpenObject(KvDb::kForWrite);
  if (block->database() != database) throw KvError(eDifferentDatabase);
  const KvDbDictionaryPtr layouts = database->getLayoutDictionaryId(true).safeOpenObject(KvDb::kForWrite);
  const bool isSpace = blockId == database->getModelSpaceId() || blockId == database->getPaperSpaceId() ||
                       kvdbIsPaperSpaceName(block->getName());
  // The checks end here, before the first change. The block must be a space that can have a
  // layout, and must not be in use by another layout of the dictionary.
  if (!isSpace || !kvdbIsBlockFor(blockId, objectId(), layouts)) throw KvError(eBlockConflict);
  kvdbAddLayoutToDictionary(this, layouts);
  Impl* impl = writing<Impl>(this);
  impl->m_PaperSpaceId = blockId;
  impl->setListsStale(); // the block may already have viewports
  // Comes after the dictionary has been changed, since a new layout gets its id by being added
  // there.
  block->setLayoutId(objectId());
}

bool KvDbLayoutImpl::isModelLayout() const {
  const KvDbDatabase* ofBlock = m_PaperSpaceId.database();
  // Without a block, or while the drawing has no model space yet, the stored plot settings decide.
  // Otherwise the block does, compared with the model space of its own database.
  if (!ofBlock || !database() || database()->getModelSpaceId().isNull()) return KvDbPlotSettingsImpl::isModelLayout();
  return m_PaperSpaceId == ofBlock->getModelSpaceId();
}

bool KvDbLayoutImpl::isOfSpace(KvDbObjectId (KvDbDatabase::*space)() const) const {
  // The test for null matters in an incomplete drawing, where a layout without a block would
  // otherwise match a space that is null, too.
  return database() && !m_PaperSpaceId.isNull() && m_PaperSpaceId == (database()->*space)();
}

KvDbObjectId KvDbBlocksOfLayouts::find(const KvDbLayout* layout) {
  // The first call goes through the block table once and groups the blocks by the layout they
  // name. Later calls use this index, so a search for many layouts does not read the table again
  // each time.
  if (!std::exchange(m_isFilled, true))
    if (const KvDbBlockTablePtr blocks = KvDbBlockTable::cast(layout->database()->getBlockTableId().openObject());
        !blocks.isNull())
      for (const KvDbObjectId& id : blocks->ids())
        if (const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject()); !block.isNull())
          m_blocks[block->getLayoutId()].push_back(id);
  // The index can be out of date, as linkLayoutsAndBlocks changes the references while it uses it.
  // Each candidate is therefore opened and compared again. If several blocks name the layout, the
  // first one in the table is taken.
  for (const KvDbObjectId& id : m_blocks[layout->objectId()])
    if (const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject());
        !block.isNull() && block->getLayoutId() == layout->objectId()) // it may refer to another one now
      return id;
  return KvDbObjectId();
}

bool kvdbIsBlockFor(const KvDbObjectId& blockId, const KvDbObjectId& layout, const KvDbDictionary* layouts) {
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(blockId.openObject());
  if (block.isNull()) return false;
  const KvDbLayoutPtr known = KvDbLayout::cast(block->getLayoutId().openObject());
  // The block is free unless another layout of the dictionary is linked with it in both
  // directions. If layouts A and B both refer to block P, and P names A, then P is for A and not
  // for B.
  return known.isNull() || known->objectId() == layout || known->getBlockTableRecordId() != blockId ||
         !layouts->has(known->objectId());
}

KvDbObjectId kvdbGetBlockLayoutId(const KvDbObjectId& block) {
  // Throws if the block cannot be opened. The result is null for a block without a layout.
  return KvDbBlockTableRecordPtr(block.safeOpenObject())->getLayoutId();
}

// Counts the entities of the block that are not erased, up to `most`.
static int countLayoutEntities(const KvDbObjectId& blockId, int most) {
  const KvDbBlockTableRecordPtr block = blockId.openObject();
  if (block.isNull()) return 0;
  int count = 0;
  // Stops at `most`, as callers need to know just whether there are more than none or one, and a
  // block can have very many entities.
  for (const KvDbObjectIteratorPtr it = block->newIterator(); !it->done() && count < most; it->step()) ++count;
  return count;
}

bool KvDbLayout::isInitialized() const {
  const Impl* impl = reading<Impl>(this);
  // A paper-space layout counts as initialized when its block has at least one entity; that of
  // model space needs none.
  return !impl->m_PaperSpaceId.isNull() && (impl->isModelLayout() || countLayoutEntities(impl->m_PaperSpaceId, 1) > 0);
}

bool KvDbLayout::isEmpty() const {
  const int ownViewports = overallVportId().isErased() ? 0 : 1;
  // The overall viewport does not count as content. If it is the one entity, 1 <= 1 makes the
  // layout empty; a second entity gives 2 and ends that. Counting beyond 2 would not change the
  // result.
  return countLayoutEntities(getBlockTableRecordId(), 2) <= ownViewports;
}

KvResult KvDbLayout::getGeomExtents(KvGeExtents3d& extents) const {
  const KvDbDatabase* drawing = getBlockTableRecordId().database();
  extents = KvGeExtents3d();
  if (!drawing) return eInvalidExtents;
  const auto flat = [](const KvGePoint2d& min, const KvGePoint2d& max) {
    return KvGeExtents3d(KvGePoint3d(min.x, min.y, 0), KvGePoint3d(max.x, max.y, 0));
  };
  // A copy, so the loop below does not depend on the lists staying as they are while viewports are
  // opened.
  const KvDbObjectIdArray viewports = Impl::validateLists(this)->m_viewports;
  if (viewports.size() <= 1)
    extents = modelType() ? flat(drawing->getLIMMIN(), drawing->getLIMMAX()) : flat(getLIMMIN(), getLIMMAX());
  // Entry 0 is left out; a list with no more than that one uses the limits instead. Viewports that
  // are off or have no extents add nothing.
  for (KvUInt32 i = 1; i < viewports.size(); ++i) {
    const KvDbViewportPtr viewport = KvDbViewport::cast(viewports[i].openObject());
    if (KvGeExtents3d own; !viewport.isNull() && viewport->isOn() && viewport->getGeomExtents(own) == eOk)
      extents.addExt(own);
  }
  // Reached with invalid limits, or if no viewport has added anything. The result is then a
  // landscape sheet in the usual size, 297 x 210 or 11 x 8.5, so the caller still gets valid
  // extents.
  if (!extents.isValidExtents())
    extents = flat({0, 0}, drawing->getMEASUREMENT() == KvDb::kMetric ? KvGePoint2d(297, 210) : KvGePoint2d(11, 8.5));
  return eOk;
}

// --- preview image

const void* KvDbLayout::thumbnailBitmap(unsigned long& size) const {
  const KvBinaryData& bmp = reading<Impl>(this)->m_thumbnail.bmp;
  size = bmp.size();
  // The pointer refers to data of the layout. The caller must not free it, or use it after the
  // thumbnail has been replaced.
  return bmp.isEmpty() ? nullptr : bmp.getPtr();
}

void KvDbLayout::setThumbnailBitmap(const void* data, unsigned long size) {
  writing<Impl>(this)->m_thumbnail.setImageData(data, size);
}

KvGiRasterImagePtr KvDbLayout::getPreviewImage() const { return reading<Impl>(this)->m_thumbnail.getRasterImage(); }

void KvDbLayout::setPreviewImage(const KvGiRasterImage* image) {
  assertWriteEnabled(false, false);
  // The image is converted into a local object first, so the layout keeps its preview if the
  // conversion fails.
  KvThumbnailImage thumbnail;
  if (!thumbnail.setRasterImage(image)) throw KvError(eInvalidInput);
  writing<Impl>(this)->m_thumbnail = thumbnail;
}

// --- annotative objects

static constexpr const KvChar* kAllAnnotationsApp = L"AcadAnnoAV";

bool KvDbLayout::annoAllVisible() const { return kvdbIsXDataSwitchOn(this, kAllAnnotationsApp); }

void KvDbLayout::setAnnoAllVisible(bool on) {
  assertWriteEnabled(false, false);
  // Nothing to do: switching on needs a database, and switching off needs existing data.
  if (on ? !database() : !hasXData(kAllAnnotationsApp)) return;
  const KvResBufPtr list = KvResBuf::newRb(1001, kAllAnnotationsApp);
  // Without this value, the list has just the name of the application, which removes its extended
  // data. Off is thus stored as the absence of data.
  if (on) list->setNext(KvResBuf::newRb(1070, KvInt16(1)));
  Impl::setXDataAddingApp(this, list);
}

// --- the rectangles of the paper

static void setPaperRectangle(KvGePoint3d* corners, double left, double bottom, double right, double top) {
  // The corners run clockwise from the lower left: lower left, upper left, upper right, lower
  // right. The z coordinates are left alone.
  corners[0].x = corners[1].x = left;
  corners[2].x = corners[3].x = right;
  corners[0].y = corners[3].y = bottom;
  corners[1].y = corners[2].y = top;
}

void KvDbLayoutImpl::getBorderMarginRotatedRects(KvGePoint3d* border, KvGePoint3d* margin) const {
  const double unit = millimetersPerPaperUnit();
  KvPlotPaper paper;
  KvGePoint2d origin;
  // Lengths in millimetres are divided by scale and unit to get paper units. A scale of almost 0
  // cannot be used for that, so the paper and the origin then keep their initial values.
  if (const double scale = plotScale(); std::abs(scale) > 1e-10) {
    paper = m_paper.turned(m_plotRotation) / scale / unit;
    origin = KvGePoint2d(m_plotOrigin.x / scale / unit, m_plotOrigin.y / scale / unit);
    if (isSideways()) std::swap(origin.x, origin.y);
  }
  // Without offsets, the origin of the layout is the lower left corner of the printable area. A
  // sheet of 297 x 210 mm with margins of 5, at scale 1 in millimetres and not rotated, has its
  // border from (-5, -5) to (292, 205) and its margin from (0, 0) to (287, 200).
  const double left = -(m_paperImageOrigin.x / unit + origin.x) - paper.left, right = left + paper.width;
  const double bottom = -(m_paperImageOrigin.y / unit + origin.y) - paper.bottom, top = bottom + paper.height;
  setPaperRectangle(border, left, bottom, right, top);
  setPaperRectangle(margin, left + paper.left, bottom + paper.bottom, right - paper.right, top - paper.top);
}

void KvDbLayoutImpl::getLayoutPaperExtents(const KvDbLayout* layout, KvGeExtents2d& extents) {
  KvGePoint3d border[4], margin[4];
  reading<KvDbLayoutImpl>(layout)->getBorderMarginRotatedRects(border, margin);
  // Adds to what `extents` already contains, so a caller that wants just the paper must pass empty
  // ones.
  for (const KvGePoint3d& corner : border) extents.addPoint(KvGePoint2d(corner.x, corner.y));
}

double KvDbLayoutImpl::psUnitToMM() const {
  const double height = m_limMax.y - m_limMin.y;
  // Divides the height of the rotated paper by the height of the limits: 215.9 mm for limits of
  // 8.5 gives 25.4 mm per unit. If the limits have no height, the plot scale and the paper unit
  // decide.
  if (std::abs(height) > 1e-10) return m_paper.turned(m_plotRotation).height / height;
  return plotScale() * millimetersPerPaperUnit();
}
