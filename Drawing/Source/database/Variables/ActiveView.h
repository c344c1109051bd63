// Where the user works: the active tile while TILEMODE is on, else the active viewport of the current sheet.
#pragma once

#include "DbAbstractViewportData.h"
#include "DbDatabase.h"

// Open, with the interface that tiles and viewports share: view(&KvDbAbstractViewportData::setGridOn, true).
// KvError_WithId where there is none. A viewport opens for write also on a locked layer.
struct KvActiveView {
  explicit KvActiveView(const KvDbDatabase* database, KvDb::OpenMode mode = KvDb::kForRead);
  template<class Operation, class... Values> auto operator()(Operation operation, Values&&... values) const {
    return (data.get()->*operation)(object.get(), values...);
  }

  const KvDbObjectPtr object;
  const KvDbAbstractViewportDataPtr data;
};

// Tiles count from 2 in the order of their handles. On a sheet 1 is the paper, also where it has no viewports.
KvInt16 currentViewportNumber(const KvDbDatabase* database);
// In the model eInvalidInput below 2; eInvalidIndex for a number that none has.
KvDbObjectId viewportOfNumber(const KvDbDatabase* database, KvInt16 number);
void activateViewportByNumber(KvDbDatabase* database, KvInt16 number);
bool isModelSpaceCurrent(const KvDbDatabase* database); // also through a floating viewport
