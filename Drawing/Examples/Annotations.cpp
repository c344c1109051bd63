// A tag that has its own place and size at each annotation scale.
#include "Chapters.h"
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbEntityExtensions.h"
#include "DbLine.h"
#include "DbObjectContextPE.h"

void showAnnotations(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = services.createDatabase(true, KvDb::kMetric);
  const KvDbBlockTableRecordPtr arrow = KvDbBlockTableRecord::createObject();
  arrow->setName(L"North");
  KvDbBlockTablePtr(drawing->getBlockTableId().safeOpenObject(KvDb::kForWrite))->add(arrow);
  const KvDbLinePtr line = KvDbLine::createObject();
  line->setEndPoint({0, 10, 0});
  arrow->appendKvDbEntity(line);
  kvThrowIfFailed(KvDbAnnotativeObjectPE::cast(arrow)->setAnnotativeState(arrow, true)); // and so all its references

  const KvDbBlockReferencePtr tag = KvDbBlockReference::createObject();
  tag->setBlockTableRecord(arrow->objectId());
  tag->setPosition({20, 0, 0});
  KvDbBlockTableRecordPtr(drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(tag);
  // The arrow has the current scale now, which is 1:1. Views of other scales do not show it until it has those too.

  const auto scale = [&](const KvChar* name) -> KvDbAnnotationScalePtr {
    return drawing->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION)->getContext(name);
  };
  kvThrowIfFailed(KvDbObjectContextInterface::cast(tag)->addContext(tag, scale(L"1:50")));
  drawing->setCANNOSCALE(scale(L"1:50"));
  tag->setPosition({900, 0, 0}); // only at this scale
  for (const KvChar* name : {L"1:1", L"1:50"}) {
    drawing->setCANNOSCALE(scale(name));
    double paperPerUnit = 1;
    kvThrowIfFailed(scale(name)->getScale(paperPerUnit));
    const double length = 10 * tag->scaleFactors().sy;
    std::printf("At %s: the arrow is at x = %g, and %g long: %g mm on paper\n", KvString(name).toUtf8().c_str(),
                tag->position().x, length, length * paperPerUnit);
  }
}
