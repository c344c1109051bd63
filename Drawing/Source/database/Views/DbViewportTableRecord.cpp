// Model-space viewports: position, snap and grid, and how the drawing follows the active one.
#include "Module/ClassTable.h"
#include "Database/DbDatabaseState.h"
#include "DbSymUtl.h"
#include "DbViewportTableRecordImpl.h"
#include "SceneClasses.h"
#include "Tables/DbSymbolTableImpl.h"

KV_DB_DEFINE_OBJECT(KvDbViewportTableRecord, KvDbAbstractViewTableRecord);

using Tile = KvDbViewportTableRecord;
using TileImpl = KvDbViewportTableRecordImpl;

// --- defaults

TileImpl::KvDbViewportTableRecordImpl() {
  // A new record starts with a UCS of its own and English extents; setDefaultVar replaces the
  // extents by those of the given measurement.
  m_ucsFlag = true;
  setExtentOf(KvDb::kEnglish);
}

void TileImpl::setExtentOf(KvDb::MeasurementValue measurement) {
  constexpr double kHeightByWidth = 0.5068493151;
  const bool isMetric = measurement == KvDb::kMetric;
  m_centerPoint = isMetric ? KvGePoint2d(344.1869158878504, 148.5) : KvGePoint2d(10.42990654205607, 4.5);
  m_viewHeight = isMetric ? 297 : 9;
  // The width follows from the height: 9 / 0.5068493151 is about 17.757, and 297 / 0.5068493151
  // about 585.97. The centre's y is half the height, so the view starts at y = 0.
  m_viewWidth = m_viewHeight / kHeightByWidth;
  m_snapIncrements = m_gridIncrements = KvGePoint2d(spacingOf(measurement), spacingOf(measurement));
}

void TileImpl::setDefaultVar(KvDb::MeasurementValue measurement) {
  setExtentOf(measurement);
  m_ambientColor.setColorIndex(kDefaultAmbientColor);
}

// --- name. All viewports of a configuration have the same name.

int TileImpl::verifyName(const KvString& name, bool) const {
  // An active name returns -1 without reaching the base check. Other names are passed on with
  // false, whatever the caller's second argument was.
  return KvDbSymUtil::isViewportActiveName(name) ? -1 : KvDbAbstractViewTableRecordImpl::verifyName(name, false);
}

void TileImpl::checkNewName(const KvString& name) const {
  // A record without an owner may still be nameless; KvDbViewportTable::add refuses it then. Once
  // it has an owner, its name cannot be emptied.
  if (name.isEmpty() && ownerId().isValid()) throw KvError(eEmptyName);
}

void TileImpl::storeName(const KvString& name) {
  // Both names are compared before restoreName overwrites the old one.
  const bool wasActive = KvDbSymUtil::isViewportActiveName(getName()),
             isActive = KvDbSymUtil::isViewportActiveName(name);
  // The marks add up until subClose collects them, since a record may be renamed more than once
  // while open. Going from the active name to another and back sets both.
  m_hasLostActiveName |= wasActive && !isActive;
  m_hasGotActiveName |= isActive && !wasActive;
  if (KvDbSymbolTableImpl* table = KvDbSymbolTableImpl::inMemory(ownerId())) table->noteRenamed();
  restoreName(name);
}

// --- position

bool TileImpl::isInWindow(const KvGePoint2d& corner) {
  // The borders count as inside: (0, 0) and (1, 1) pass, (1.2, 0.5) does not. A NaN fails the
  // comparisons and is rejected as well.
  return corner.x >= 0 && corner.x <= 1 && corner.y >= 0 && corner.y <= 1;
}

KvGePoint2d Tile::lowerLeftCorner() const { return reading<Impl>(this)->m_lowerLeft; }
KvGePoint2d Tile::upperRightCorner() const { return reading<Impl>(this)->m_upperRight; }

void Tile::setLowerLeftCorner(const KvGePoint2d& corner) {
  if (!Impl::isInWindow(corner)) throw KvError(eInvalidInput);
  writing<Impl>(this)->m_lowerLeft = corner;
}

void Tile::setUpperRightCorner(const KvGePoint2d& corner) {
  if (!Impl::isInWindow(corner)) throw KvError(eInvalidInput);
  writing<Impl>(this)->m_upperRight = corner;
}

// --- snap

bool Tile::snapEnabled() const { return reading<Impl>(this)->m_isSnapOn; }
void Tile::setSnapEnabled(bool on) { writing<Impl>(this)->m_isSnapOn = on; }
KvGePoint2d Tile::snapBase() const { return reading<Impl>(this)->m_snapBase; }
void Tile::setSnapBase(const KvGePoint2d& base) { writing<Impl>(this)->m_snapBase = base; }
KvGePoint2d Tile::snapIncrements() const { return reading<Impl>(this)->m_snapIncrements; }
void Tile::setSnapIncrements(const KvGePoint2d& spacing) { writing<Impl>(this)->m_snapIncrements = spacing; }
double Tile::snapAngle() const { return reading<Impl>(this)->m_snapAngle; }
void Tile::setSnapAngle(double angle) { writing<Impl>(this)->m_snapAngle = angle; }
bool Tile::isometricSnapEnabled() const { return reading<Impl>(this)->m_isSnapIsometric; }
void Tile::setIsometricSnapEnabled(bool on) { writing<Impl>(this)->m_isSnapIsometric = on; }
KvInt16 Tile::snapPair() const { return reading<Impl>(this)->m_snapPair; }
void Tile::setSnapPair(KvInt16 plane) { writing<Impl>(this)->m_snapPair = plane; }

// --- grid

bool Tile::gridEnabled() const { return reading<Impl>(this)->m_isGridOn; }
void Tile::setGridEnabled(bool on) { writing<Impl>(this)->m_isGridOn = on; }
KvGePoint2d Tile::gridIncrements() const { return reading<Impl>(this)->m_gridIncrements; }
void Tile::setGridIncrements(const KvGePoint2d& spacing) { writing<Impl>(this)->m_gridIncrements = spacing; }
KvInt16 Tile::gridMajor() const { return reading<Impl>(this)->m_gridMajor; }
void Tile::setGridMajor(KvInt16 lines) { writing<Impl>(this)->m_gridMajor = lines; }
// The stored bit has the opposite sense: binding the grid to the limits clears kBeyondLimits. The
// same holds for kSubdivides and the restricted subdivision below.
bool Tile::isGridBoundToLimits() const { return !reading<Impl>(this)->hasGridFlag(Impl::kBeyondLimits); }
void Tile::setGridBoundToLimits(bool on) { writing<Impl>(this)->setGridFlag(Impl::kBeyondLimits, !on); }
bool Tile::isGridAdaptive() const { return reading<Impl>(this)->hasGridFlag(Impl::kAdaptive); }
void Tile::setGridAdaptive(bool on) { writing<Impl>(this)->setGridFlag(Impl::kAdaptive, on); }
bool Tile::isGridSubdivisionRestricted() const { return !reading<Impl>(this)->hasGridFlag(Impl::kSubdivides); }
void Tile::setGridSubdivisionRestricted(bool on) { writing<Impl>(this)->setGridFlag(Impl::kSubdivides, !on); }
bool Tile::isGridFollow() const { return reading<Impl>(this)->hasGridFlag(Impl::kFollows); }
void Tile::setGridFollow(bool on) { writing<Impl>(this)->setGridFlag(Impl::kFollows, on); }

// --- UCS and display

bool Tile::isUcsSavedWithViewport() const { return reading<Impl>(this)->m_ucsFlag; }
void Tile::setUcsPerViewport(bool on) { writing<Impl>(this)->m_ucsFlag = on; }
bool Tile::ucsFollowMode() const { return reading<Impl>(this)->hasMode(Impl::kUcsFollow); }
void Tile::setUcsFollowMode(bool on) { writing<Impl>(this)->setMode(Impl::kUcsFollow, on); }
bool Tile::iconEnabled() const { return reading<Impl>(this)->m_isIconOn; }
void Tile::setIconEnabled(bool on) { writing<Impl>(this)->m_isIconOn = on; }
bool Tile::iconAtOrigin() const { return reading<Impl>(this)->m_isIconAtOrigin; }
void Tile::setIconAtOrigin(bool on) { writing<Impl>(this)->m_isIconAtOrigin = on; }
KvUInt16 Tile::circleSides() const { return reading<Impl>(this)->m_circleSides; }
void Tile::setCircleSides(KvUInt16 sides) { writing<Impl>(this)->m_circleSides = sides; }
bool Tile::fastZoomsEnabled() const { return reading<Impl>(this)->m_hasFastZooms; }
void Tile::setFastZoomsEnabled(bool on) { writing<Impl>(this)->m_hasFastZooms = on; }
KvGsView* Tile::gsView() const { return reading<Impl>(this)->m_pGsView; }

void Tile::setGsView(KvGsView* view) {
  // Read access is enough here, unlike in the setters that go through writing, so a view can be
  // attached to a record that is open for read.
  assertReadEnabled();
  implOf<Impl>(this)->m_pGsView = view;
}

// --- applying the active viewport to the drawing

void Tile::subClose() {
  KvDbAbstractViewTableRecord::subClose();
  Impl* impl = implOf<Impl>(this);
  // The marks are taken and reset before the first return, so that none survives into the next
  // close.
  const KvUcsParts newParts = std::exchange(impl->m_newParts, {});
  const bool hasLostName = std::exchange(impl->m_hasLostActiveName, false),
             hasGotName = std::exchange(impl->m_hasGotActiveName, false),
             hasBecomeActive = hasGotName || isNewObject() || isEraseStatusToggled();
  // While m_isGettingSun is set nothing more happens, so a close during that time does not lead
  // into applyUcs again.
  if (!isWriteEnabled() || impl->m_isGettingSun || !kvdbIsOrdinaryChange(this)) return;
  // When the active record is renamed or erased, the next record with the active name takes over,
  // and its UCS has to be applied instead.
  const bool mayHaveResigned = hasLostName || (isErased() && KvDbSymUtil::isViewportActiveName(getName()));
  const KvDbViewportTablePtr table = KvDbViewportTable::cast(ownerId().openObject());
  if (database()->getTILEMODE() && !table.isNull() && isModified()) {
    // A record that has just become active, which includes being new or brought back from erasure,
    // applies its whole UCS if it saves one. Otherwise only what m_newParts has collected is
    // passed on.
    if (table->getActiveViewportId() == objectId())
      Impl::applyUcs(this, hasBecomeActive && isUcsSavedWithViewport() ? KvUcsParts{true, true} : newParts, false);
    else if (mayHaveResigned)
      kvdbApplyUcsOfActiveViewport(table);
  }
  // Applies to a new record whether or not it is active or TILEMODE is on.
  if (isNewObject() && !isErased()) impl->setDefaultVisualStyle(this);
}

void kvdbApplyUcsOfActiveViewport(const KvDbViewportTable* table) {
  const KvDbViewportTableRecordPtr active = Tile::cast(table->getActiveViewportId().openObject());
  if (!active.isNull()) TileImpl::activated(active, false);
}

namespace {

// Changes viewports with UCSFOLLOW to the plan view of the new UCS.
void showPlanInFollowingViewports(const KvDbViewportTable* table, const KvUCSInfo& ucs) {
  for (const KvDbObjectId& id : table->ids()) {
    const KvDbViewportTableRecordPtr tile = Tile::cast(id.openObject());
    // A viewport that refuses to be opened for write is passed over, and the others still follow.
    if (tile.isNull() || !tile->ucsFollowMode() || tile->upgradeOpen() != eOk) continue;
    writing<TileImpl>(tile)->lookAtPlanOf(ucs);
    // Zooming comes after the change of direction, because the extents of a view depend on it.
    tile->zoomExtents();
  }
}

} // namespace

static void ensureSun(Tile* tile) {
  // Does nothing if the viewport already has a sun or the sun class is not available.
  if (tile->sunId().isNull() && kvdbHasSceneClass(kSunClassName)) kvdbSetupDefaultSun(tile);
}

void TileImpl::applyUcs(Tile* tile, KvUcsParts parts, bool keepOtherViews) {
  KvDbDatabase* database = tile->database();
  const KvUCSInfo ucs = reading<TileImpl>(tile)->ucs();
  // The result decides whether viewports with UCSFOLLOW need a new plan view; keepOtherViews
  // suppresses that. The sun is ensured in either case.
  const bool isOther = ucs.makeCurrent(database, KvUcsSpace::kModel, parts);
  if (isOther && !keepOtherViews)
    showPlanInFollowingViewports(KvDbViewportTablePtr(tile->ownerId().safeOpenObject()), ucs);
  ensureSun(tile);
}

void TileImpl::activated(Tile* tile, bool keepOtherViews) {
  const bool hasOwn = tile->isUcsSavedWithViewport();
  // Without a UCS of its own the viewport passes {false, false}, so neither part is requested, but
  // applyUcs still ensures the sun.
  applyUcs(tile, {hasOwn, hasOwn}, keepOtherViews);
}
