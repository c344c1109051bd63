/*
 * Registers the abstract classes and implements what they can do without knowing the concrete
 * window. The layout of a saved state is looked up by a trial read of the stream. A viewport gets
 * its view through virtual calls only, so the derived window decides how that view is created,
 * stored and activated.
 */
#include "GsLayoutHelper.h"

#include "DbDatabase.h"
#include "DbViewport.h"
#include "GiContextForDbDatabase.h"
#include "Gs/KvGsClientViewInfo.h"
#include "KvStreamBuf.h"
#include "LayoutHelperState.h"
#include "Module/ClassTable.h"

KV_DEFINE_ABSTRACT_CLASS(KvGsLayoutHelper, KvGsDevice);
KV_DEFINE_ABSTRACT_CLASS(KvGsModelLayoutHelper, KvGsLayoutHelper);
KV_DEFINE_ABSTRACT_CLASS(KvGsPaperLayoutHelper, KvGsLayoutHelper);

bool KvGsLayoutHelper::extractLayoutIdForGsState(KvStreamBuf* stream, KvDbDatabase* database, KvDbObjectId& layout,
                                                 KvUInt32) {
  if (!stream || !database) return false;
  const KvUInt64 start = stream->tell();
  bool isFound = false;
  try {
    isFound = !kvdbOpenState(stream, database, layout).isNull();
  } catch (const KvError&) { // a damaged stream
  }
  // The position is restored on success and on failure alike, so the caller can go on to load the
  // state from the same stream.
  stream->seek(static_cast<KvInt64>(start), KvDb::kSeekFromStart);
  return isFound;
}

KvGsViewPtr KvGsPaperLayoutHelper::insertViewport(int index, const KvDbViewport* viewport) {
  if (!viewport) throw KvError(eNullPointer);
  const KvGiContextForDbDatabasePtr context = KvRxObjectPtr(userGiContext());
  if (context.isNull()) throw KvError(eNoDatabase);
  KvGsClientViewInfo info;
  context->fillGsClientViewInfo(viewport->objectId(), info);
  info.viewFlags |= KvGsClientViewInfo::kForViewport;
  const KvGsViewPtr view = createView(&info, false);
  view->setSheetView(false);
  view->add(KvDbObjectPtr(viewport->database()->getModelSpaceId().safeOpenObject()), gsModel());
  // The view has to be in the device before it is made active, because makeViewActive looks it up
  // there and throws otherwise. A negative index such as -1 appends.
  index < 0 ? addView(view) : insertView(index, view);
  syncViewportView(view, viewport);
  makeViewActive(view);
  return view;
}

void KvGsPaperLayoutHelper::setViewportFilter(ViewportFilter, ViewportFilterBranch, ViewportFilterMode, KvUInt32) {}
