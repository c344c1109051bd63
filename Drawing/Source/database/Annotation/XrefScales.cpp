/*
 * Relates an xref to the drawing that displays it: one function climbs to that drawing, the other
 * finds the xref's own scale data for one of its scales.
 */
#include "XrefScales.h"

#include "DbAnnotationScale.h"
#include "DbDatabase.h"
#include "DbObjectContextDataManager.h"
#include "Entities/DbEntityImpl.h"
#include <cmath>

const KvDbDatabase* kvdbDisplayingDrawing(const KvDbDatabase* drawing) {
  constexpr int kDeepest = 100; // drawings can be xrefs of each other
  for (int level = 0; level < kDeepest && drawing && !drawing->xrefBlockId().isNull(); ++level)
    drawing = drawing->xrefBlockId().originalDatabase();
  return drawing;
}

KvDbObjectContextDataPtr kvdbDataInXref(const KvDbEntityImpl* entity, const KvDbObjectContext& scale) {
  const KvDbAnnotationScalePtr wanted = KvDbAnnotationScale::cast(&scale);
  double ratio = 1;
  if (!entity->database() || entity->database()->xrefBlockId().isNull()) return nullptr;
  if (wanted.isNull() || wanted->getScale(ratio) != eOk) return nullptr;
  const KvString copied = wanted->getName() + L"_XREF"; // as loading names it, or "1:50_XREF(2)"
  KvDbObjectContextDataPtr found;
  for (KvDbObjectContextDataIterator it(entity->annotationScales()); !it.done(); it.next()) {
    const KvDbObjectContextDataPtr data = it.contextData();
    // The relative size is the inverse of the ratio, so equal scales give a product of 1, as 0.02
    // * 50 for 1:50. The tolerance is thus relative.
    if (std::abs(ratio * KvDbEntityImpl::relativeSize(data, nullptr) - 1) >= 1e-9) continue;
    const KvString name = data->context() ? data->context()->getName() : KvString();
    if (name == wanted->getName() || name.left(copied.getLength()) == copied) return data;
    // The first match by ratio serves if no name matches.
    if (found.isNull()) found = data;
  }
  return found;
}
