/*
 * Turns a loaded drawing object into a small resolver that can bring it back later, by reading
 * either the drawing's file at an offset or a page under a key. What those sources do not hold,
 * such as the graphics cache node, moves from the object into the resolver and from there into the
 * object that is read. Both kinds of resolver keep themselves alive during the read and ask the
 * pager to make room only afterwards. A resolver that still has a cache node when it is destroyed
 * tells the node that the drawable is gone.
 */
#include "PageResolvers.h"

#include "Database/DbDatabaseState.h"
#include "DbPager.h"
#include "DbViewport.h"
#include "DbViewportTable.h"
#include "Gs/KvGsCache.h"
#include "Viewports/DbViewportImpl.h"
#include "Views/DbViewportTableRecordImpl.h"
#include "Entities/EntityChecks.h"

namespace {

template<class T> struct Pooled final : KvRxObjectImpl<T> { // from a pool, because there are millions
  KV_BLOCK_OPERATORS();
};

KvGsView** graphicsViewOf(KvDbObject* object) { // null for objects that are no viewports
  if (const auto onSheet = KvDbViewport::cast(object); !onSheet.isNull())
    return &implOf<KvDbViewportImpl>(onSheet)->m_gsView;
  const KvDbViewportTableRecordPtr tile = KvDbViewportTableRecord::cast(object);
  return tile.isNull() ? nullptr : &implOf<KvDbViewportTableRecordImpl>(tile)->m_pGsView;
}

KvEntityStub neighboursOf(const KvDbObject* object) {
  const KvDbEntityImpl* impl = kvdbEntityImplOf(object);
  return impl ? impl->entityStub() : KvEntityStub();
}

// If the file has been closed, the loader that has kept a copy is the filer controller while this object exists.
class ClosedFile {
public:
  ClosedFile(KvDbDatabaseState* drawing, KvDbFilerController* loader)
      : m_pClosed(loader && !drawing->filerController() ? drawing : nullptr) {
    // A drawing that has a controller keeps it: m_pClosed is then null, and the destructor changes
    // nothing either.
    if (m_pClosed) m_pClosed->setFilerController(loader);
  }
  // Runs also if the load throws, so the drawing does not keep the borrowed controller.
  ~ClosedFile() {
    if (m_pClosed) m_pClosed->setFilerController(nullptr);
  }

private:
  KvDbDatabaseState* m_pClosed; // null if the file is open, or was not kept
};

void releaseGsNode(KvGsCache* node) { // the object goes without having been back
  if (node) node->drawableGone();
}

} // namespace

// --- in the file of the drawing

KvRxObjectPtr KvObjUnloadResolver::createObject(KvDbObject* object, KvUInt32 offset) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  KvObjUnloadResolver* made;
  KvGsView** const view = graphicsViewOf(object);
  const KvEntityStub neighbours = neighboursOf(object);
  // `view` is the address of the member, so a viewport gets the larger resolver even if its view
  // is null. Other objects pay for the extra members only if they have neighbours.
  if (view || !neighbours.isEmpty()) {
    auto* withMore = new Pooled<KvObjUnloadResolverEx>;
    withMore->m_pGsView = view ? *view : nullptr;
    withMore->m_neighbours = neighbours;
    made = withMore;
  } else {
    made = new Pooled<KvObjUnloadResolver>;
  }
  made->init(impl->objectId(), offset);
  // Taken after the allocation: if that throws, the object still has its node.
  made->m_pGsNode = impl->exchangeGsNode(nullptr);
  return KvRxObjectPtr(made, kKvRxAttach);
}

KvObjUnloadResolver::~KvObjUnloadResolver() { releaseGsNode(m_pGsNode); }

KvRxObject* KvObjUnloadResolver::resultWithoutFile() const { throw KvError(eNotAvailable); }

KvRxObject* KvObjUnloadResolver::queryX(const KvRxClass* cls) const {
  // The load may drop the other references to this resolver, and its members are needed until the
  // end.
  const KvRxObjectPtr kept(this);
  KvDbDrawingPages& pages = KvDbDrawingPages::of(id().originalDatabase());
  // The lambda ends the life of `file`, so the controller is taken away again before the pager
  // makes room.
  KvRxObject* const object = [&] {
    const ClosedFile file(KvDbDatabaseState::getImpl(id().originalDatabase()), pages.keptLoader());
    return KvObjLoadResolver::queryX(cls);
  }();
  pages.makeRoom();
  return object;
}

KvDbObjectPtr KvObjUnloadResolver::load(KvDbFilerController& controller) const {
  KvDbObjectPtr object;
  kvThrowIfFailed(controller.loadObject(object, this, -1));
  // The exchange leaves null here, so the destructor does not report a node that is in use again.
  // If no object was read, the node stays and the destructor releases it.
  if (!object.isNull()) KvDbSystemInternals::getImpl(object)->exchangeGsNode(std::exchange(m_pGsNode, nullptr));
  return object;
}

KvDbObjectPtr KvObjUnloadResolverEx::load(KvDbFilerController& controller) const {
  KvDbObjectPtr object = KvObjUnloadResolver::load(controller);
  if (object.isNull()) return object;
  if (KvGsView** view = graphicsViewOf(object)) *view = m_pGsView;
  if (!m_neighbours.isEmpty()) kvdbEntityImplOf(object)->attachEntityStub(m_neighbours);
  return object;
}

// --- in a page

KvRxObjectPtr KvObjPageResolver::createObject(KvDbObject* object, KvInt64 key) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  KvObjPageResolver* made;
  if (impl->hasGsNode() || impl->hasTransientReactors()) {
    auto* withMore = new Pooled<KvObjPageResolver2>; // memory may run out, so the object keeps all until this exists
    withMore->m_reactors = impl->takeTransientReactors();
    withMore->m_pGsNode = impl->exchangeGsNode(nullptr);
    made = withMore;
  } else {
    made = new Pooled<KvObjPageResolver>;
  }
  made->m_id = impl->objectId();
  made->m_key = key;
  return KvRxObjectPtr(made, kKvRxAttach);
}

KvRxObject* KvObjPageResolver::queryX(const KvRxClass* cls) const {
  // Other classes, and null, are answered by the resolver itself without reading the page.
  if (cls != KvDbObject::desc() && !(cls && cls->isDerivedFrom(KvDbObject::desc()))) return KvRxObject::queryX(cls);
  const KvRxObjectPtr kept(this);
  KvDbDrawingPages& pages = KvDbDrawingPages::of(m_id.originalDatabase());
  // The callback lets the resolver return what it kept to the object read; in the base class it
  // does nothing.
  KvDbObjectPtr object = pages.pageIn(m_id, m_key, [this](KvDbObject* read) { giveBack(read); });
  pages.makeRoom();
  return object.detach();
}

KvObjPageResolver2::~KvObjPageResolver2() { releaseGsNode(m_pGsNode); }

void KvObjPageResolver2::giveBack(KvDbObject* object) const {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  impl->setTransientReactors(m_reactors); // first, since memory may run out
  // Emptied only after the object has the reactors: if the line above throws, the reactors and the
  // node are still here for the next try.
  m_reactors = {};
  impl->exchangeGsNode(std::exchange(m_pGsNode, nullptr));
}
