// The active view: the active model-space viewport if TILEMODE is on, otherwise the active viewport of the current
// layout.
#pragma once

#include "DbAbstractViewportData.h"
#include "DbDatabase.h"

// Opens the active view, and calls functions of the interface that both kinds of viewports share:
// view(&KvDbAbstractViewportData::setGridOn, true). Throws KvError_WithId if there is no active view. A viewport on a
// locked layer can be opened for write too.
struct KvActiveView {
  explicit KvActiveView(const KvDbDatabase* database, KvDb::OpenMode mode = KvDb::kForRead);
  template<class Operation, class... Values> auto operator()(Operation operation, Values&&... values) const {
    return (data.get()->*operation)(object.get(), values...);
  }

  // Calls a function for the camera as the user sees it. If a window shows the view, this is the camera of its graphics
  // view, which can differ from the stored one.
  template<class Operation> auto seen(Operation operation) const {
    return (KvAbstractViewPEPtr(source).get()->*operation)(source.get());
  }

  // Gives the drawing what has been set of the UCS. Otherwise it gets it only when the viewport closes, in a
  // transaction at the end.
  void applyUcs() const;

  const KvDbObjectPtr object;
  const KvDbAbstractViewportDataPtr data;

private:
  const KvRxObjectPtr source;
};

// Model-space viewports are numbered from 2, in the order of their handles. In a paper-space layout, 1 is the overall
// viewport; this is also the result if the layout has no viewports.
KvInt16 currentViewportNumber(const KvDbDatabase* database);
// Throws eInvalidIndex if no viewport has the number, and eInvalidInput if the number is below 2 in model space.
KvDbObjectId kvdbViewportOfNumber(const KvDbDatabase* database, KvInt16 number);
void activateViewportByNumber(KvDbDatabase* database, KvInt16 number);
bool isModelSpaceCurrent(const KvDbDatabase* database); // also true for a floating viewport
