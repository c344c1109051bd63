/*
 * Shares models among the windows of a drawing and counts the users of each. Windows get a model
 * from shareModel() and return it once with releaseModel(). In between, the reactor passes changes
 * of the drawing to all models through m_all.
 */
#include "GsLayoutHelperIntCache.h"

#include "DbDatabase.h"
#include "KvThreads.h"
#include <algorithm>

KvGsLayoutHelperIntCache::KvGsLayoutHelperIntCache(KvDbDatabase* drawing) : m_pDrawing(drawing) {
  drawing->setGsNode(this);
  drawing->addReactor(&m_reactor);
}

KvGsLayoutHelperIntCache::~KvGsLayoutHelperIntCache() {
  m_pDrawing->removeReactor(&m_reactor);
  // Another node may have been set since, which must not be removed.
  if (m_pDrawing->gsNode() == this) m_pDrawing->setGsNode(nullptr);
}

KvSmartPtr<KvGsModel> KvGsLayoutHelperIntCache::shareModel(KvGsDevice* device, KvGiContextForDbDatabase* context) {
  // All conditions must hold. Two windows with the same context, purpose and thread on compatible
  // devices share a model with numUsers 2; a plot gets its own.
  for (auto& [model, itsContext, isForPlot, thread, numUsers] : m_all.models)
    if (itsContext == context && isForPlot == context->isPlotGeneration() && thread == kvGetCurrentThreadId() &&
        device->isModelCompatible(model)) {
      ++numUsers;
      return model;
    }
  const KvSmartPtr<KvGsModel> model = device->createModel();
  if (model.isNull()) return model;
  model->setOpenDrawableFn(
      [kept = KvGiContextForDbDatabasePtr(context)](KvDbStub* id) { return kept->openDrawable(id); });
  m_all.models.push_back({model, context, context->isPlotGeneration(), kvGetCurrentThreadId(), 1});
  return model;
}

void KvGsLayoutHelperIntCache::releaseModel(const KvGsModel* model) {
  const auto shared = std::ranges::find(m_all.models, model, [](const auto& it) { return it.model.get(); });
  if (shared != m_all.models.end() && --shared->numUsers == 0) m_all.models.erase(shared);
}

KvGsModel* KvGsLayoutHelperIntCache::model() const {
  // A single model is returned directly; with none or several, m_all stands for them.
  return m_all.models.size() == 1 ? m_all.models.front().model.get() : &m_all;
}

// --- changes of the drawing

static KvDbStub* ownerOf(const KvDbObject* object) { return object->ownerId(); }

void KvGsLayoutHelperIntCache::Reactor::objectAppended(const KvDbDatabase*, const KvDbObject* object) {
  // ownerOf() yields a KvDbStub*, which selects that overload rather than the one for a drawable
  // parent.
  m_models.onAdded(object, ownerOf(object));
}
void KvGsLayoutHelperIntCache::Reactor::objectModified(const KvDbDatabase*, const KvDbObject* object) {
  if (!object->isNewObject()) m_models.onModified(object, ownerOf(object)); // otherwise it has just been added
}
void KvGsLayoutHelperIntCache::Reactor::objectErased(const KvDbDatabase*, const KvDbObject* object, bool erased) {
  erased ? m_models.onErased(object, ownerOf(object)) : m_models.onUnerased(object, ownerOf(object));
}
