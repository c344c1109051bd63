#include "ActiveView.h"

#include "DbLayout.h"
#include "DbSymUtl.h"
#include "DbViewport.h"
#include "DbViewportTable.h"
#include "Gs/KvGsView.h"
#include "Viewports/DbViewportImpl.h"
#include "Views/DbViewportTableRecordImpl.h"
#include "Windows/DrawingWindows.h"
#include <algorithm>
#include <vector>

namespace {

constexpr KvInt16 kPaperNumber = 1, kFirstTileNumber = 2;

KvDbObjectPtr openActiveViewObject(const KvDbDatabase* database, KvDb::OpenMode mode) {
  const KvDbObjectId id = database->activeViewportId();
  if (mode == KvDb::kForWrite && !database->getTILEMODE()) return KvDbEntityImpl::openDespiteLock(id);
  return id.safeOpenObject(mode);
}

const KvRxObject* viewParameterSource(const KvDbObjectPtr& view) {
  const KvGsView* const live = KvDbDrawingWindows::linkedViewOf(view);
  return live ? live : static_cast<const KvRxObject*>(view.get());
}

std::vector<KvDbObjectId> tilesByHandle(const KvDbDatabase* database) {
  std::vector<KvDbObjectId> tiles;
  const KvDbViewportTablePtr table = database->getViewportTableId().safeOpenObject();
  for (const KvDbObjectId& id : table->ids())
    if (KvDbSymUtil::isViewportActiveName(KvDbSymUtil::getSymbolName(id))) tiles.push_back(id);
  std::sort(tiles.begin(), tiles.end(),
            [](const KvDbObjectId& a, const KvDbObjectId& b) { return a.getHandle() < b.getHandle(); });
  return tiles;
}

} // namespace

KvActiveView::KvActiveView(const KvDbDatabase* database, KvDb::OpenMode mode)
    : object(openActiveViewObject(database, mode)), data(object), source(viewParameterSource(object)) {}

void KvActiveView::applyUcs() const {
  if (const KvDbViewportPtr viewport = KvDbViewport::cast(object); !viewport.isNull())
    return KvDbViewportImpl::updateFromViewport(viewport,
                                                std::exchange(implOf<KvDbViewportImpl>(viewport)->m_newParts, {}));
  const KvDbViewportTableRecordPtr tile(object);
  KvDbViewportTableRecordImpl::applyUcs(tile, std::exchange(implOf<KvDbViewportTableRecordImpl>(tile)->m_newParts, {}),
                                        false);
}

KvInt16 currentViewportNumber(const KvDbDatabase* database) {
  if (!database->getTILEMODE()) {
    const KvDbViewportPtr viewport = database->activeViewportId().openObject();
    return viewport.isNull() ? kPaperNumber : viewport->number();
  }
  const KvDbObjectId active = KvActiveView(database).object->objectId();
  const std::vector<KvDbObjectId> tiles = tilesByHandle(database);
  return static_cast<KvInt16>(kFirstTileNumber + (std::find(tiles.begin(), tiles.end(), active) - tiles.begin()));
}

KvDbObjectId kvdbViewportOfNumber(const KvDbDatabase* database, KvInt16 number) {
  if (database->getTILEMODE()) {
    if (number < kFirstTileNumber) throw KvError(eInvalidInput);
    const std::vector<KvDbObjectId> tiles = tilesByHandle(database);
    const auto index = static_cast<size_t>(number - kFirstTileNumber);
    if (index >= tiles.size()) throw KvError_InvalidIndex();
    return tiles[index];
  }
  const KvDbLayoutPtr layout = database->currentLayoutId().safeOpenObject();
  if (number >= kPaperNumber) // viewports without a number return -1
    for (const KvDbObjectId& id : layout->getViewportArray())
      if (KvDbViewportPtr(id.safeOpenObject())->number() == number) return id;
  throw KvError(eInvalidIndex);
}

void activateViewportByNumber(KvDbDatabase* database, KvInt16 number) {
  const KvDbObjectId id = kvdbViewportOfNumber(database, number);
  if (database->getTILEMODE())
    KvDbViewportTablePtr(database->getViewportTableId().safeOpenObject(KvDb::kForWrite))->SetActiveViewport(id);
  else
    KvDbLayoutPtr(database->currentLayoutId().safeOpenObject(KvDb::kForWrite))->setActiveViewportId(id);
}

bool isModelSpaceCurrent(const KvDbDatabase* database) {
  return database->getTILEMODE() || currentViewportNumber(database) > kPaperNumber;
}
