// Selecting in drawings that other programs wrote.
#include "DbBlockTableRecord.h"
#include "DbSelectionSet.h"
#include "DbViewportTable.h"
#include "DrawnLines.h"
#include "GiContextForDbDatabase.h"
#include "RealDrawings.h"
#include <map>

namespace {

// Replaces the wildcard characters of a name.
KvString quoted(const KvString& name) {
  // A backquote makes the next character stand for itself, so the name *U12 is no longer a pattern
  // once it has one in front. The backquote is in the list too, since a bare one would act on the
  // character after it.
  std::wstring text;
  for (const KvChar* ch = name.c_str(); *ch; ++ch) {
    if (std::wcschr(L"#@.*?~[]-,`", *ch)) text += L'`';
    text += *ch;
  }
  return text.c_str();
}

// Each name must find exactly its ids in the same order, since whole arrays are compared. The
// budget is a reference and is used up across the names; once it is zero, only the short filter is
// tried.
void expectFound(const KvDbDatabase* drawing, int code, const std::map<KvString, KvDbObjectIdArray>& expected,
                 size_t& budget) {
  for (const auto& [name, ids] : expected) {
    const KvResBufPtr filter = KvResBuf::newRb(code, quoted(name));
    EXPECT_EQ(KvDbSelectionSet::select(drawing, filter)->objectIdArray(), ids) << code << " " << name.toUtf8();
    if (budget == 0) continue;
    --budget;
    // An empty group sets no further condition, so the result must not change.
    filter->setNext(KvResBuf::newRb(-4, L"<AND"))->setNext(KvResBuf::newRb(-4, L"AND>")); // the general way
    EXPECT_EQ(KvDbSelectionSet::select(drawing, filter)->objectIdArray(), ids) << code << " " << name.toUtf8();
  }
}

// The expected lists are filled in the order of an unfiltered selection, so a filtered one has to
// keep that order.
void selectByTypeAndLayer(const KvDbDatabase* drawing) {
  std::map<KvString, KvDbObjectIdArray> types, layers;
  const KvDbObjectIdArray all = KvDbSelectionSet::select(drawing)->objectIdArray();
  for (const KvDbObjectId& id : all) {
    const KvDbEntityPtr entity = id.safeOpenObject();
    types[entity->isA()->dxfName()].append(id);
    layers[entity->layer()].append(id);
  }
  types.erase(L"DIMENSION"); // also stands for dimensions with names of their own
  // Large drawings get fewer second searches: 999 entities allow 201 of them, 200000 or more just
  // one. Adding one to the size avoids a division by zero in an empty drawing. Layers get their
  // own copy, because the types use up the first.
  size_t budget = 1 + 200000 / (all.size() + 1), forLayers = budget;
  expectFound(drawing, 0, types, budget);
  expectFound(drawing, 8, layers, forLayers);
}

// Every visible entity in model space.
KvDbObjectIdArray drawnEntities(KvDbDatabase* drawing) {
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(drawing, false);
  const KvGiViewport plan;
  KvDbObjectIdArray drawn;
  const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject();
  for (const KvDbObjectIteratorPtr it = model->newIterator(true, true, true); !it->done(); it->step()) {
    // Made anew for each entity, so that its lines are not mixed with those of the one before.
    DrawnLines lines(context);
    lines.vectorizer.setView(plan, drawing->activeViewportId());
    lines.draw(it->entity());
    if (!lines.all.empty()) drawn.append(it->objectId());
  }
  return drawn;
}

TEST_F(RealDrawings, areSearchedByTypeAndLayer) {
  for (const char* extension : {".dwg", ".dxf"})
    for (const RealDrawing& file : all(extension)) {
      SCOPED_TRACE(file.name);
      selectByTypeAndLayer(services.readFile(streamOf(file.bytes()).get()));
    }
}

TEST_F(RealDrawings, areCaughtByAWindowAroundThem) {
  for (const RealDrawing& file : all(".dwg")) {
    SCOPED_TRACE(file.name);
    const KvDbDatabasePtr drawing = services.readFile(streamOf(file.bytes()).get());
    const KvGePoint3d corners[] = {{-1e12, -1e12, 0}, {1e12, -1e12, 0}, {1e12, 1e12, 0}, {-1e12, 1e12, 0}};
    const KvDbViewportTablePtr tiles = drawing->getViewportTableId().safeOpenObject();
    const auto caught = KvDbSelectionSet::select(tiles->getActiveViewportId(), 4, corners, KvDbVisualSelection::kCPoly);
    const KvDbObjectIdArray ids = caught->objectIdArray(), drawn = drawnEntities(drawing);
    // Compared in both directions and without regard to order. ADD_FAILURE goes on, so one run
    // names the type of each entity that differs.
    for (const KvDbObjectId& id : ids)
      if (!drawn.contains(id)) ADD_FAILURE() << "caught " << id.safeOpenObject()->isA()->dxfName().toUtf8();
    for (const KvDbObjectId& id : drawn)
      if (!ids.contains(id)) ADD_FAILURE() << "missed " << id.safeOpenObject()->isA()->dxfName().toUtf8();
  }
}

} // namespace
