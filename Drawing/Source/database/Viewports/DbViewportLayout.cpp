// The position of a viewport in the lists of its layout.
#include "DbBlockTableRecord.h"
#include "Layouts/DbLayoutImpl.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbViewportImpl.h"
#include "ViewportNumbers.h"
#include <algorithm>

namespace {
// Null as long as no KvDbKnownViewportNumbers has registered on this thread. The static numberIn
// then searches the list of the layout at each call.
thread_local KvDbKnownViewportNumbers* t_pKnownNumbers = nullptr;
}

KvDbKnownViewportNumbers::KvDbKnownViewportNumbers() : m_current(t_pKnownNumbers, this) {}

// The first question about a layout numbers its whole list, and later ones only look the viewport
// up. Changes to the list after that are not noticed, so such an object must not outlive a change
// of the lists. Erased viewports get no number, and the result for them is 0.
int KvDbKnownViewportNumbers::numberIn(const KvDbLayout* layout, const KvDbObjectId& viewport) {
  const auto [known, isNew] = m_numbers.try_emplace(layout->objectId());
  if (int number = 0; isNew)
    for (const KvDbObjectId& id : std::as_const(KvDbLayoutImpl::validateLists(layout)->m_viewports))
      if (!id.isErased()) known->second.try_emplace(id, ++number);
  const auto found = known->second.find(viewport);
  return found == known->second.end() ? 0 : found->second;
}

// Returns 0 if the layout does not list the viewport.
static int numberIn(const KvDbLayout* layout, const KvDbObjectId& viewport) {
  if (t_pKnownNumbers) return t_pKnownNumbers->numberIn(layout, viewport);
  const KvDbObjectIdArray& listed = KvDbLayoutImpl::validateLists(layout)->m_viewports;
  const auto found = std::find(listed.begin(), listed.end(), viewport);
  if (found == listed.end()) return 0;
  // Counts the viewports in front that are not erased. In the list A, B, C with B erased, C has
  // one before it and gets the number 2. B itself would get 2 as well, which is why viewportNumber
  // sorts out erased viewports beforehand.
  return 1 + static_cast<int>(std::count_if(listed.begin(), found, [](auto& id) { return !id.isErased(); }));
}

KvDbObjectId KvDbViewportImpl::getLayoutId(const KvDbViewport* viewport) {
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(viewport->ownerId().openObject());
  return block.isNull() ? KvDbObjectId() : block->getLayoutId();
}

// Also returns null for a copy of a block that still refers to the layout of the original.
static KvDbLayoutPtr openLayoutOf(const KvDbViewport* viewport) {
  const KvDbLayoutPtr layout = KvDbLayout::cast(KvDbViewportImpl::getLayoutId(viewport).openObject());
  // The block and the layout must refer to each other. The layout of the model space is ruled out
  // too, so the callers treat viewports there as having no layout.
  const bool isIts = !layout.isNull() && layout->getBlockTableRecordId() == viewport->ownerId() && !layout->modelType();
  return isIts ? layout : nullptr;
}

bool KvDbViewportImpl::isOverallVport(const KvDbViewport* viewport) {
  const KvDbLayoutPtr sheet = openLayoutOf(viewport);
  return !sheet.isNull() && sheet->overallVportId() == viewport->objectId();
}

KvInt16 KvDbViewportImpl::viewportNumber(const KvDbViewport* viewport) {
  const KvDbLayoutPtr sheet = openLayoutOf(viewport);
  if (sheet.isNull() || viewport->isErased()) return -1;
  const int number = numberIn(sheet, viewport->objectId());
  // The first viewport keeps its number 1 even when it is off, while a third one that is off gets
  // -1. The upper limit keeps the cast to 16 bits from overflowing.
  const bool hasNumber = number == 1 || (number > 1 && number <= INT16_MAX && viewport->isOn());
  return hasNumber ? static_cast<KvInt16>(number) : -1;
}

KvInt16 KvDbViewportImpl::statusField(const KvDbViewport* viewport) {
  const KvDbLayoutPtr sheet = viewport->isOn() ? openLayoutOf(viewport) : nullptr;
  // A layout without a last active viewport has not been activated, so none of its viewports has a
  // rank.
  if (sheet.isNull() || KvDbLayoutImpl::validateLists(sheet)->lastActiveViewport().isNull()) return 0;
  KvInt16 rank = 1;
  // The stack begins with the viewport that was active last. If it is A, B, C and B is off, A has
  // the rank 1 and C the rank 2.
  for (const KvDbObjectId& id : std::as_const(implOf<KvDbLayoutImpl>(sheet)->m_viewportStack)) {
    // With MAXACTVP at 2, the search ends once two viewports that are on have been passed, and the
    // result is -1.
    if (rank > sheet->database()->getMAXACTVP()) break;
    if (id.isErased() || !KvDbViewportPtr(id.safeOpenObject())->isOn()) continue;
    if (id == viewport->objectId()) return rank;
    ++rank;
  }
  return -1;
}

// Returns whether UCSFOLLOW is on in the floating viewport that was active last.
static bool doFloatingViewportsFollow(const KvDbLayoutImpl& sheet, const KvDbObjectId& newcomer) {
  // The overall viewport and the new one do not count. The first other viewport that can be opened
  // decides alone, whatever the ones behind it have set.
  for (const KvDbObjectId& id : sheet.m_viewportStack) {
    if (id == sheet.m_viewports[0] || id == newcomer) continue;
    const KvDbViewportPtr viewport = KvDbViewport::cast(id.openObject(KvDb::kForRead, true));
    if (!viewport.isNull()) return viewport->isUcsFollowModeOn();
  }
  return false;
}

void KvDbLayoutImpl::onViewportAdded(const KvDbViewport* viewport) {
  const KvDbLayoutPtr sheet = openLayoutOf(viewport);
  const KvDbObjectId id = viewport->objectId();
  // A viewport that is already listed, or that has no layout of its own, needs nothing, and the
  // layout is not opened for writing.
  if (sheet.isNull() || implOf<KvDbLayoutImpl>(sheet)->m_viewports.contains(id)) return;
  // undo restores the lists from this image, which does not contain the viewport yet
  if (const KvDbObjectPtr writable = sheet->objectId().openObject(KvDb::kForWrite); !writable.isNull())
    writable->assertWriteEnabled();
  KvDbLayoutImpl* impl = validateLists(sheet);
  // The new viewport takes over UCSFOLLOW from the floating one used last. The flag is only
  // switched on here, never off.
  if (doFloatingViewportsFollow(*impl, id))
    implOf<KvDbViewportImpl>(viewport)->set(KvDbViewportImpl::kUcsFollowOn, true);
  KvDbObjectIdArray viewports = impl->m_viewports;
  // The test keeps the viewport from being listed twice in case validateLists has already added
  // it.
  if (!viewports.contains(id)) viewports.append(id);
  // The last active viewport is passed on unchanged, so adding a viewport does not activate it.
  changeSilently(sheet)->setLists(viewports, impl->lastActiveViewport());
  // Files and copies do not contain erased viewports, so the new one would become the overall viewport there.
  if (const KvDbObjectId overall = viewports[0]; overall.isValid() && overall.isErased())
    if (const KvResult refused = KvDbEntityImpl::openDespiteLock(overall, true)->erase(false); refused != eOk)
      throw KvError_WithId(refused, overall);
}
