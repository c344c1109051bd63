// Moving the whole model of a drawing, with all that shows it or says where it lies.
#include "CloneSteps.h"
#include "DbBlockTableRecord.h"
#include "DbUCSTable.h"
#include "DbViewportTable.h"
#include "DbViewTable.h"
#include "Ge/KvGeExtents3d.h"
#include "GeoData/DbGeoDataImpl.h"
#include "Viewports/DbViewportImpl.h"
#include "Views/DbViewTableRecordImpl.h"

namespace {

KvDbRecordIdCollectionView recordsOf(const KvDbObjectId& table) {
  return KvDbSymbolTablePtr(table.safeOpenObject())->ids();
}

void moveViewportsOfSheet(const KvDbObjectId& block, const KvGeMatrix3d& move) {
  for (const KvDbObjectId& id : kvdbEntityIds(block)) {
    const KvDbViewportPtr viewport = KvDbViewport::cast(id.openObject());
    // The overall viewport shows the sheet itself, not the model, so its camera stays.
    if (viewport.isNull() || KvDbViewportImpl::isOverallVport(viewport)) continue;
    KvDbViewportImpl* impl = writing<KvDbViewportImpl>(KvDbViewportPtr(KvDbEntityImpl::openDespiteLock(id)));
    impl->moveCamera(move);
    impl->moveUcs(move);
  }
}

void moveView(const KvDbObjectId& id, const KvGeMatrix3d& move) {
  const KvDbAbstractViewTableRecordPtr view = id.safeOpenObject(KvDb::kForWrite);
  // Views of paper space do not look at the model and remain as they are.
  if (!implOf<KvDbAbstractViewTableRecordImpl>(view)->isModelSpaceView()) return;
  KvDbAbstractViewTableRecordImpl* impl = writing<KvDbAbstractViewTableRecordImpl>(view);
  impl->moveCamera(move);
  // a new drawing starts with the UCS of the world in its window
  if (!view->isKindOf(KvDbViewportTableRecord::desc())) impl->moveUcs(move);
}

void moveExtents(KvDbDatabase* drawing, const KvGeMatrix3d& move) {
  KvGeExtents3d box(drawing->getEXTMIN(), drawing->getEXTMAX());
  // Without valid extents there is no box to transform, and the stored values stay. A valid box
  // from (0,0,0) to (10,5,0), moved by 100 along x, becomes (100,0,0) to (110,5,0).
  if (!box.isValidExtents()) return;
  box.transformBy(move);
  drawing->setEXTMIN(box.minPoint());
  drawing->setEXTMAX(box.maxPoint());
}

} // namespace

void kvdbMoveModel(KvDbDatabase* drawing, const KvGeMatrix3d& move) {
  const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
  // The entities already belong to the model. One that cannot be transformed changes owner to an
  // anonymous block, whose reference carries the move. Passing them in draw order lets the placer
  // restore that order afterwards.
  placeTransformedClones(kvdbEntitiesInDrawOrder(model->objectId()), model, move);
  kvdbTransformAssocNetCloneCtx(drawing, move);
  // Entities on the sheets stay in place; only the viewports through which they show the model
  // follow it. Model space is a layout too, and is left out because its contents have just been
  // moved.
  for (const KvDbObjectId& id : recordsOf(drawing->getBlockTableId()))
    if (id != model->objectId() && KvDbBlockTableRecordPtr(id.safeOpenObject())->isLayout())
      moveViewportsOfSheet(id, move);
  for (const KvDbObjectId& table : {drawing->getViewportTableId(), drawing->getViewTableId()})
    for (const KvDbObjectId& id : recordsOf(table)) moveView(id, move);
  for (const KvDbObjectId& id : recordsOf(drawing->getUCSTableId()))
    if (id != drawing->getPUCSNAME())
      kvdbMoveUcsRecord(KvDbUCSTableRecordPtr(id.safeOpenObject(KvDb::kForWrite)), move);
  moveExtents(drawing, move);
  kvdbMoveLocation(drawing, move);
}
