// KvMemoryGsView: a graphics view without a device that shows what a viewport shows.
#pragma once

#include "DbViewport.h"
#include "GiContextForDbDatabase.h"
#include "Gs/KvGsViewImpl.h"
#include "KvRxModule.h"

class KvMemoryGsView {
public:
  // `viewport` is a KvDbViewport or a KvDbViewportTableRecord. Throws eNoDatabase if `database` is null.
  KvMemoryGsView(KvDbDatabase* database, const KvDbObject* viewport);
  KvGsView* view() const { return m_pView; }

private: // destroyed in reverse order
  KvSmartPtr<KvRxModule> m_pModule;
  KvStaticRxObject<KvGiContextForDbDatabase> m_context;
  KvGsViewImplPtr m_pView;
};

// Places a view where the viewport lies on the paper, and clips it like the viewport. So both can be picked with the
// same device coordinates.
void kvdbPlaceOnPaper(KvGsView& view, const KvDbViewport* viewport, const KvGeMatrix3d& paperToDevice);
// Returns the id of the block that a viewport shows: its own layout for an overall viewport, otherwise model space.
KvDbObjectId kvdbSpaceShownIn(const KvDbObject* viewport);
