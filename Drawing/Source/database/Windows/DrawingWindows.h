// KvDbDrawingWindows: the windows that are open on a drawing, and the graphics models that they share.
#pragma once

#include "DbDatabase.h"
#include "Database/DbMutexPool.h"
#include "Database/DrawingPart.h"
#include <memory>
#include <vector>

class KvDbObject;
class KvDbObjectId;
class KvGiContext;
class KvGiContextForDbDatabase;
class KvGsDevice;
class KvGsLayoutHelperInt;
class KvGsLayoutHelperIntCache;
class KvGsModel;
class KvGsView;
template<class T> class KvSmartPtr;

class KvDbDrawingWindows : public KvDrawingPart<KvDbDrawingWindows> {
public:
  KvDbDrawingWindows();
  ~KvDbDrawingWindows();

  void add(KvGsLayoutHelperInt* window);
  void remove(KvGsLayoutHelperInt* window);
  KvGsView* viewOf(const KvDbObjectId& viewport) const; // of the first window that shows it; null if there is none
  // Of the window that was opened last with this context; null if there is none.
  KvDbObjectId layoutShownWith(const KvGiContext* context) const;
  // The view with which the viewport is linked. Null while several threads use the drawing, since the window may belong
  // to another thread, which can close it at any moment.
  static KvGsView* linkedViewOf(const KvDbObject* viewport);

  // Returns a model in which the device can cache what is drawn with the context. Each call must be balanced by one of
  // releaseModel. Returns null if the device caches nothing, or if the drawing already has a graphics node of the
  // application.
  KvSmartPtr<KvGsModel> shareModel(KvGsDevice* device, KvGiContextForDbDatabase* context);
  void releaseModel(const KvGsModel* model);

  // Guards the windows, their views and the links with the viewports, while several threads use the drawing.
  // Keeps the drawing, which objects of the application may release.
  class Lock {
  public:
    explicit Lock(const KvDbDatabase* drawing) : m_pDrawing(drawing), m_lock(&of(drawing), drawing) {}

  private:
    const KvDbDatabasePtr m_pDrawing;
    const KvDbMTMutexAutoLock m_lock;
  };

private:
  std::vector<KvGsLayoutHelperInt*> m_windows;
  std::unique_ptr<KvGsLayoutHelperIntCache> m_pModels; // null if there are none
};
