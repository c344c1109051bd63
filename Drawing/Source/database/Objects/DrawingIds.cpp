/*
 * Sets up the stubs of a drawing and takes them down in two stages: endDrawing releases the
 * objects, while the stubs stay until the last holder is gone.
 */
#include "DrawingIds.h"

#include "DbDatabase.h"
#include "DbRoot/KvHandleTree.h"
#include "DbStubFactory.h"

KvDrawingIds::KvDrawingIds(KvDbDatabase* drawing)
    : m_pDrawing(drawing), m_pFactory(kvdbNewStubFactory()), m_pTree(std::make_unique<KvHandleTree>(m_pFactory)),
      m_pOwnStub(m_pFactory->createStub(drawing, KvDbHandle())) {
  if (!m_pOwnStub) throw KvError(eOutOfMemory);
}

// The factory belongs to the tree, which is destroyed only after this body, so it can still free
// the stub.
KvDrawingIds::~KvDrawingIds() { m_pFactory->freeStub(m_pOwnStub); }

KvDrawingIds::Holder KvDrawingIds::create(KvDbDatabase* drawing) {
  Holder holder;
  holder.m_pIds = new KvDrawingIds(drawing);
  return holder;
}

void KvDrawingIds::destroy(KvDrawingIds* ids) { delete ids; }

void KvDrawingIds::endDrawing() {
  m_pTree->releaseObjects();
  m_pFactory->releaseObject(m_pOwnStub);
  m_pDrawing = nullptr;
  if (m_holders == 1) return; // only the database itself is left
  for (KvHandleTreeIterator it(*m_pTree); !it.done(); it.next()) it.getCurrentObjectId()->detachFromDatabase();
  m_pOwnStub->detachFromDatabase();
}
