// Drawings that several threads use.
#include "DbDatabaseImpl.h"
#include "DbMutexPool.h"
#include "DbRasterVariables.h"
#include "DbRoot/KvHandleTree.h"
#include "DbXrefGraph.h"
#include "LyLayerFilterManager.h"
#include "Views/DbViewportTableRecordImpl.h"
#include "Visuals/VisualStyleUse.h"

KvDb::MultiThreadedMode KvDbDatabase::multiThreadedMode() const { return m_pDatabaseImpl->multiThreadedMode(); }

// Several threads may call getters afterwards. This creates and marks what getters would otherwise create and mark.
static void prepareGetters(KvDbDatabase* drawing) {
  drawing->getLayerStateManager();
  kvlyGetLayerFilterManager(drawing);
  if (drawing->getNamedObjectsDictionaryId().isErased()) return;
  const auto attempt = [](auto get) {
    try {
      get();
    } catch (const KvError&) { // the getter will fail in the same way: a module is missing, or a reactor refuses
    }
  };
  for (KvDbObjectId (KvDbDatabase::*getDictionary)(bool) const :
       {&KvDbDatabase::getLayoutDictionaryId, &KvDbDatabase::getMLStyleDictionaryId,
        &KvDbDatabase::getPlotStyleNameDictionaryId, &KvDbDatabase::getScaleListDictionaryId,
        &KvDbDatabase::getDetailViewStyleDictionaryId, &KvDbDatabase::getSectionViewStyleDictionaryId,
        &KvDbDatabase::getPointCloudDictionaryId})
    attempt([&] {
      const bool isListed = !(drawing->*getDictionary)(false).isNull(); // then undo may restore an erased one
      const KvDbDerivedWrite derived(isListed ? nullptr : drawing);
      (drawing->*getDictionary)(true);
    });
  attempt([&] { drawing->byLayerMaterialId(); });
  attempt([&] { drawing->byBlockMaterialId(); });
  attempt([&] { drawing->globalMaterialId(); });
  attempt([&] { drawing->tablestyle(); });
  attempt([&] { drawing->mleaderstyle(); });
  attempt([&] { drawing->cannoscale(); });
  attempt([&] { openRasterVariables(drawing, KvDb::kForRead); });
  for (const KvChar* name : {L"2dWireframe", L"Wireframe"}) attempt([&] { kvdbDefaultVisualStyle(drawing, name); });
  attempt([&] { kvdbEnsureActiveViewport(drawing); });
  attempt([&] {
    KvDbXrefGraph graph;
    KvDbXrefGraph::getFrom(drawing, graph, true);
  });
}

void KvDbDatabase::setMultiThreadedMode(KvDb::MultiThreadedMode mode) {
  KvDbDatabaseImpl* impl = m_pDatabaseImpl;
  if (mode < KvDb::kSTMode || mode > KvDb::kMTRendering) throw KvError(eInvalidInput);
  const KvMutexAutoLock lock(impl->m_threadModeMutex); // each thread may call this for itself
  const KvDb::MultiThreadedMode before = impl->multiThreadedMode();
  if (mode == before) {
    if (mode == KvDb::kMTRendering) ++impl->m_nRefsMTRendering;
    return;
  }
  if (mode == KvDb::kMTRendering) { // threads must not read from files
    closeInput();
    impl->bringBack();
    prepareGetters(this);
  }
  if (before == KvDb::kMTRendering) {
    if (mode == KvDb::kSTMode && impl->m_nRefsMTRendering > 1) { // others still render
      --impl->m_nRefsMTRendering;
      return;
    }
    impl->m_nRefsMTRendering = 0;
  }
  if (mode != KvDb::kSTMode) impl->mutexPool().setSize(KvMutexPool::kBuckets);
  if (mode == KvDb::kMTRendering) impl->m_nRefsMTRendering = 1;
  impl->exchangeThreadMode(mode);
  impl->m_isMTLoading = false;
  if (mode == KvDb::kSTMode) impl->unpinObjects();
  impl->propagateRenderingMode();
}

KvDb::MultiThreadedMode KvDbDatabaseState::exchangeThreadMode(KvDb::MultiThreadedMode mode) {
  const KvDb::MultiThreadedMode before = m_threadMode.exchange(mode);
  countSpecialStates(int(mode != KvDb::kSTMode) - int(before != KvDb::kSTMode));
  return before;
}

void KvDbDatabaseState::setMTLoading(bool loading) {
  if (m_isMTLoading.exchange(loading, std::memory_order_acq_rel) && !loading) unpinObjects();
}

void KvDbDatabaseState::unpinObjects() {
  for (KvHandleTreeIterator it(handleTree()); !it.done(); it.next()) {
    KvDbStubExt* stub = static_cast<KvDbStubExt*>(it.getCurrentObjectId());
    if (stub->flags(kHoldsReference)) stub->releaseObjectRef();
    if (stub->flags(kNoMutex)) stub->setFlags(0, kNoMutex);
  }
}
