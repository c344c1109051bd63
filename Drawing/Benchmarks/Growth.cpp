// Operations in growing drawings: the time for sixteen times as many objects, divided by the time for the first
// number. 16 is linear, 256 quadratic.
#include "DbAnnotationScale.h"
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbDatabase.h"
#include "DbDatabaseReactor.h"
#include "DbDictionary.h"
#include "DbEntityExtensions.h"
#include "DbEntitySequence.h"
#include "DbHostAppServices.h"
#include "DbLine.h"
#include "DbObjectContextInterface.h"
#include "DbObjectReactor.h"
#include "DbSortentsTable.h"
#include "DbSymUtl.h"
#include "DbText.h"
#include "DbTextStyleTable.h"
#include "DbTextStyleTableRecord.h"
#include "DbViewport.h"
#include "DbXrecord.h"
#include "KvMemoryStream.h"
#include "KvRxClass.h"
#include "KvRxDictionary.h"
#include "KvToolKit.h"
#include "ResBuf.h"
#include "Timing.h"
#include "XRefMan.h"
#include <filesystem>

namespace {

// Opens for writing unless told otherwise, so callers that just read pass kForRead. Where the
// result is used within one statement, the pointer is released when that statement ends, and the
// next operation opens the object anew.
template<class T = KvDbObject> KvSmartPtr<T> openAs(const KvDbObjectId& id, KvDb::OpenMode mode = KvDb::kForWrite) {
  return id.safeOpenObject(mode);
}

KvString pathOf(const char* name) {
  return KvString::fromUtf8((std::filesystem::temp_directory_path() / name).string());
}

// Ties the library to the lifetime of a Growing, so every measurement starts and ends with its own
// initialization.
struct Library {
  Library() { kvInitializeDbCore(nullptr); }
  ~Library() { kvUninitializeDbCore(); }
};

struct Growing { // a drawing, and the number of objects that the operation works with
  explicit Growing(int size) : count(size) {}
  // The same number gives the same name, so the prepared objects can be found again by number in
  // the measured part.
  KvString name(int i) const { return KvString().format(L"Name %d", i); }
  KvDbBlockTableRecordPtr addBlock(int i) {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
    // The name must be set before the block goes into the table, where it is looked up by this
    // name.
    block->setName(name(i));
    openAs<KvDbBlockTable>(drawing->getBlockTableId())->add(block);
    return block;
  }
  // The ids come back in the order of appending, so ids[i] belongs to the entity of turn i. The
  // block is opened once for all of them.
  template<class Entity> KvDbObjectIdArray addTo(const KvDbObjectId& blockId) {
    KvDbObjectIdArray ids;
    const auto block = openAs<KvDbBlockTableRecord>(blockId);
    for (int i = 0; i < count; ++i) ids.append(block->appendKvDbEntity(Entity::createObject()));
    return ids;
  }
  KvDbObjectIdArray addLines() { return addTo<KvDbLine>(drawing->getModelSpaceId()); }
  KvDbObjectIdArray addLayers() {
    KvDbObjectIdArray ids;
    // Callers rely on this lookup to add the layer, as a new drawing has none of these names.
    for (int i = 0; i < count; ++i) ids.append(KvDbSymUtil::getLayerId(drawing, name(i)));
    return ids;
  }

  // The order of these members matters. The library is constructed first and destroyed last,
  // services must exist before they create the drawing, and the drawing is released before the
  // reactors that it may still notify.
  const Library library;
  const int count;
  KvStaticRxObject<KvDbHostAppServices> services;
  std::vector<KvRxObjectPtr> reactors;
  KvDbDatabasePtr drawing = services.createDatabase();
};

// Calls prepare outside the measured time and measures just the function that it returns. That
// function is declared after the drawing, so whatever pointers it has captured are released before
// the drawing and the library go.
template<class Prepare> void growth(benchmark::State& state, int size, Prepare prepare) {
  const auto secondsFor = [&](int count) {
    Growing growing(count);
    auto work = prepare(growing);
    const std::clock_t start = std::clock(); // unlike elapsed time, it hardly depends on other programs
    work();
    // At least one tick is counted, so that work too short for the clock cannot lead to a division
    // by zero in the growth.
    return static_cast<double>(std::max<std::clock_t>(std::clock() - start, 1)) / CLOCKS_PER_SEC;
  };
  for (auto _ : state) {
    // Each number gets a new drawing. If sized leaves 500 unchanged, the two runs have 500 and
    // 8000 objects; 10 ms and then 160 ms would give a growth of 16, while 2560 ms would give 256.
    const double few = secondsFor(sized(size)), many = secondsFor(16 * sized(size));
    state.SetIterationTime(many);
    state.counters["growth"] = many / few;
  }
}

// --- names

auto lookUpAfterSwaps(Growing& in) {
  KvDbObjectIdArray blocks;
  for (int i = 0; i < in.count; ++i) blocks.append(in.addBlock(i)->objectId());
  return [&in, blocks] {
    for (int i = 1; i < in.count; ++i) {
      // The id of the first block is opened again in each turn, because a swap puts another block
      // behind it: after the turn with i = 1 it leads to "Name 1", which the next turn swaps with
      // "Name 2". If a swap made the following lookup read the whole table, the time would be
      // quadratic.
      openAs(blocks[0])->swapIdWith(blocks[i]);
      benchmark::DoNotOptimize(KvDbSymUtil::getBlockId(in.name(i), in.drawing));
    }
  };
}

auto lookUpAfterInserts(Growing& in) {
  const KvDbDatabasePtr other = in.services.createDatabase();
  for (int i = 0; i < in.count; ++i) in.addBlock(i);
  // The copied pointer keeps the source drawing alive until the work is done. The same source is
  // inserted in every turn, under a name that a block of the drawing already has.
  return [&in, other] {
    for (int i = 0; i < in.count; ++i) {
      in.drawing->insert(in.name(i), other, true);
      benchmark::DoNotOptimize(KvDbSymUtil::getBlockId(in.name(i), in.drawing));
    }
  };
}

auto lookUpAfterLayoutSwitches(Growing& in) {
  for (int i = 0; i < in.count; ++i) in.addBlock(i);
  return [&in] {
    for (int i = 0; i < in.count; ++i) {
      // Even turns go to the paper layout and odd ones to model space, so no turn asks for the
      // layout that the turn before has set.
      in.drawing->setCurrentLayout(i % 2 ? L"Model" : L"Layout1");
      benchmark::DoNotOptimize(KvDbSymUtil::getBlockId(in.name(i), in.drawing));
    }
  };
}

// Each suggestion is stored at once, so the next one for the same file finds one more name taken.
// With two files in turn, remembering just the last file would not spare a search that begins at
// the first number.
auto suggestNames(Growing& in) {
  const auto images = openAs<KvDbDictionary>(in.drawing->getNamedObjectsDictionaryId());
  return [&in, images] {
    for (int i = 0; i < in.count; ++i)
      images->setAt(images->suggestName(i % 2 ? L"image.png" : L"plan.png", 100), KvDbXrecord::createObject());
  };
}

auto findEntries(Growing& in) {
  const auto all = openAs<KvDbDictionary>(in.drawing->getNamedObjectsDictionaryId());
  KvDbObjectIdArray ids;
  for (int i = 0; i < in.count; ++i) ids.append(all->setAt(in.name(i), KvDbXrecord::createObject()));
  // One iterator serves all ids. If setPosition went through the entries from the start, it would
  // take about count / 2 steps on average, which makes the whole quadratic.
  return [all, ids] {
    const KvDbDictionaryIteratorPtr it = all->newIterator();
    for (const KvDbObjectId& id : ids) it->setPosition(id);
  };
}

auto takeFirstEntry(Growing& in) {
  // The entries get a dictionary of their own, so that the first one found is sure to be one of
  // them and not an entry that a new drawing brings along.
  const KvDbObjectId id =
      openAs<KvDbDictionary>(in.drawing->getNamedObjectsDictionaryId())->setAt(L"All", KvDbDictionary::createObject());
  for (int i = 0; i < in.count; ++i) openAs<KvDbDictionary>(id)->setAt(in.name(i), KvDbXrecord::createObject());
  // A new iterator in each turn has to find the first entry that is left. If it stepped over the
  // erased ones, turn i would pass i of them.
  return [&in, id] {
    for (int i = 0; i < in.count; ++i)
      kvThrowIfFailed(openAs(openAs<KvDbDictionary>(id, KvDb::kForRead)->newIterator()->objectId())->erase());
  };
}

auto takeFirstLayer(Growing& in) {
  in.addLayers();
  return [&in] {
    for (int i = 0; i < in.count; ++i) {
      // The iterator is made anew in each turn, so the cost of reaching the first remaining layer
      // counts count times.
      const auto it = openAs<KvDbSymbolTable>(in.drawing->getLayerTableId(), KvDb::kForRead)->newIterator();
      it->step(); // the layer "0" remains
      kvThrowIfFailed(it->getRecord(KvDb::kForWrite)->erase());
    }
  };
}

// --- entities

auto takeFirstAndLast(Growing& in) {
  in.addLines();
  return [&in] {
    for (int i = 0; i < in.count; ++i) {
      const auto model = openAs<KvDbBlockTableRecord>(in.drawing->getModelSpaceId(), KvDb::kForRead);
      // The argument alternates between 0 and 1, so the turns take entities from the two ends of
      // the block by turns, and both directions have to get past what has been erased.
      kvThrowIfFailed(openAs(model->newIterator(i % 2)->objectId())->erase());
    }
  };
}

auto takeFirstOfSequence(Growing& in) {
  in.addLines();
  return [&in] {
    // A null id asks for the first entity of the drawing, so each turn starts at the beginning
    // again after the erasures before it.
    for (int i = 0; i < in.count; ++i) kvThrowIfFailed(openAs(kvdbEntNext({}, in.drawing))->erase());
  };
}

auto changeDrawOrder(Growing& in) {
  const KvDbObjectIdArray ids = in.addLines();
  return [&in, ids] {
    // The number of turns is fixed, unlike in the other operations, so a growth of 16 here means
    // that one turn takes time in proportion to the number of lines. There must be at least 20
    // lines, because ids[i] is used without a check.
    for (int i = 0; i < 20; ++i) {
      // Gives each move an undo step of its own, so that undo takes back this move alone. Redo
      // then leaves it in place for the next turn.
      in.drawing->startUndoRecord();
      openAs<KvDbBlockTableRecord>(in.drawing->getModelSpaceId())->getSortentsTable()->moveToTop({ids[i]});
      in.drawing->undo();
      in.drawing->redo();
    }
  };
}

// Each block contains an entity that cannot be transformed, and goes into another block with a reference.
auto explodeReferences(Growing& in) {
  const auto door = in.addBlock(0);
  door->appendKvDbEntity(KvDbLine::createObject());
  // The class is found by its name at run time, so the spline can be created without its header.
  const KvSmartPtr<KvRxClass> spline = kvrxClassDictionary()->getAt(L"AcDbSpline");
  door->appendKvDbEntity(KvDbEntityPtr(spline->create()));
  // With a line before and one after the spline, exploding has to carry on past the entity that
  // cannot be transformed.
  door->appendKvDbEntity(KvDbLine::createObject());
  const auto model = openAs<KvDbBlockTableRecord>(in.drawing->getModelSpaceId());
  // Moving a single line gives model space a draw order, which then exists when the references are
  // exploded into it.
  model->getSortentsTable()->moveToTop({in.addLines()[0]});
  KvDbObjectIdArray references;
  for (int i = 0; i < in.count; ++i) {
    const KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
    reference->setBlockTableRecord(door->objectId());
    reference->setPosition({1, 2, 3});
    references.append(model->appendKvDbEntity(reference));
  }
  return [&in, references] {
    // The undo record starts within the measured part, so recording the changes counts as well.
    in.drawing->startUndoRecord();
    for (const KvDbObjectId& id : references) kvThrowIfFailed(openAs<KvDbBlockReference>(id)->explodeToOwnerSpace());
  };
}

// --- reactors

template<class Reactor, class Target> void addReactors(Growing& in, const Target& target) {
  for (int i = 0; i < in.count; ++i) {
    const KvSmartPtr<Reactor> reactor = KvRxObjectImpl<Reactor>::createObject();
    // Keeps a reference to the reactor until after the drawing is released, whether or not the
    // target holds one itself.
    in.reactors.push_back(reactor);
    target->addReactor(reactor);
  }
}

auto notifyOfObject(Growing& in) {
  const KvDbObjectId line =
      openAs<KvDbBlockTableRecord>(in.drawing->getModelSpaceId())->appendKvDbEntity(KvDbLine::createObject());
  addReactors<KvDbObjectReactor>(in, openAs(line));
  // A single change is measured, so the time is mainly that of telling the reactors, and linear
  // growth is the expected result. Adding them is not measured.
  return [line] { openAs<KvDbLine>(line)->setEndPoint({1, 2, 3}); };
}

auto notifyOfDrawing(Growing& in) {
  const KvDbObjectId line =
      openAs<KvDbBlockTableRecord>(in.drawing->getModelSpaceId())->appendKvDbEntity(KvDbLine::createObject());
  addReactors<KvDbDatabaseReactor>(in, in.drawing);
  return [line] { openAs<KvDbLine>(line)->setEndPoint({1, 2, 3}); };
}

// --- layers and viewports

auto freezeLayers(Growing& in) {
  const KvDbObjectIdArray layers = in.addLayers();
  const KvDbObjectId viewport =
      openAs<KvDbBlockTableRecord>(in.drawing->getPaperSpaceId())->appendKvDbEntity(KvDbViewport::createObject());
  return [layers, viewport] {
    // One layer is passed per call, so the list of frozen layers grows to count and then shrinks
    // again in the same order. Searching or copying the whole list in each call would be
    // quadratic.
    for (const KvDbObjectId& layer : layers) openAs<KvDbViewport>(viewport)->freezeLayersInViewport({layer});
    for (const KvDbObjectId& layer : layers) openAs<KvDbViewport>(viewport)->thawLayersInViewport({layer});
  };
}

auto addViewports(Growing& in) {
  in.drawing->setCurrentLayout(L"Layout1");
  return [&in] {
    for (int i = 0; i < in.count; ++i) {
      const KvDbViewportPtr viewport = KvDbViewport::createObject();
      openAs<KvDbBlockTableRecord>(in.drawing->getPaperSpaceId())->appendKvDbEntity(viewport);
      // The viewport is switched on after it has been appended, when it already belongs to the
      // paper space of the current layout.
      viewport->setOn();
    }
  };
}

auto changeVisualStyle(Growing& in) {
  in.addLines();
  return [&in] {
    // The values run from 1 to 25 and start again, as in 25 for i = 24 and 1 for i = 25, so each
    // turn differs from the one before and really changes the style.
    for (int i = 0; i < in.count; ++i)
      in.drawing->setSysVar(L"VSSILHWIDTH", KvResBuf::newRb(KvResBuf::kRtInt16, static_cast<KvInt16>(1 + i % 25)));
  };
}

auto saveScalesForOldVersions(Growing& in) { // as objects of their own
  const KvDbTextPtr text = KvDbText::createObject();
  openAs<KvDbBlockTableRecord>(in.drawing->getModelSpaceId())->appendKvDbEntity(text);
  // The text has to be annotative before it can be given scales in the loop below.
  kvThrowIfFailed(KvDbAnnotativeObjectPE::cast(text)->setAnnotativeState(text, true));
  for (int i = 0; i < in.count; ++i) {
    const KvDbAnnotationScalePtr scale = KvDbAnnotationScale::createObject();
    kvThrowIfFailed(scale->setName(in.name(i)));
    // Starts at 2 and rises, so no two of the added scales have the same drawing units.
    kvThrowIfFailed(scale->setDrawingUnits(i + 2));
    kvThrowIfFailed(
        in.drawing->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION)->addContext(scale));
    kvThrowIfFailed(KvDbObjectContextInterface::cast(text)->addContext(text, scale));
  }
  // Writes to memory, so the disk has no part in the time.
  return [&in] { in.drawing->writeFile(KvMemoryStream::createNew(), {KvDb::kDwg, KvDb::vAC18}); };
}

// --- fonts

auto measureInMissingFonts(Growing& in) {
  const auto styles = openAs<KvDbTextStyleTable>(in.drawing->getTextStyleTableId());
  const auto model = openAs<KvDbBlockTableRecord>(in.drawing->getModelSpaceId());
  for (int i = 0; i < in.count; ++i) {
    const KvDbTextStyleTableRecordPtr style = KvDbTextStyleTableRecord::createObject();
    style->setName(in.name(i));
    // All styles name the same missing file. If a failed search were not remembered, each style
    // would search again.
    style->setFileName(L"missing.shx");
    const KvDbObjectId id = styles->add(style);
    const KvDbTextPtr text = KvDbText::createObject();
    text->setTextString(L"Text");
    model->appendKvDbEntity(text);
    text->setTextStyle(id);
  }
  return [&in] { in.drawing->updateExt(); };
}

// --- xrefs

auto unloadXref(Growing& in) {
  const KvDbDatabasePtr site = in.services.createDatabase();
  for (int i = 0; i < in.count; ++i) KvDbSymUtil::getLayerId(site, in.name(i));
  const KvString path = pathOf("growth-site.dwg");
  // The drawing must be a file before it can be attached, since the xref is found by its path.
  site->writeFile(path);
  const KvDbObjectId block = KvDbXRefManExt::addNewXRefDefBlock(in.drawing, path, L"Site")->objectId();
  kvThrowIfFailed(KvDbXRefMan::load(openAs<KvDbBlockTableRecord>(block)));
  const KvDbObjectIdArray lines = in.addLines();
  // The names with "Site|" exist only after the xref has been loaded. Each line uses a different
  // one of its layers, so unloading and detaching meet count references from the drawing.
  for (int i = 0; i < in.count; ++i) kvThrowIfFailed(openAs<KvDbLine>(lines[i])->setLayer(L"Site|" + in.name(i)));
  return [block] {
    KvDbXRefMan::unload(openAs<KvDbBlockTableRecord>(block));
    kvThrowIfFailed(KvDbXRefMan::detach(openAs<KvDbBlockTableRecord>(block)));
  };
}

} // namespace

// One iteration, because the operations use up or change the drawing that was prepared. The
// operations have deduced return types, so their definitions must come before these lines.
#define KV_GROWTH(operation, size)                                                                                     \
  BENCHMARK_CAPTURE(growth, operation, size, operation)->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond)
KV_GROWTH(lookUpAfterSwaps, 500);
KV_GROWTH(lookUpAfterInserts, 500);
KV_GROWTH(lookUpAfterLayoutSwitches, 500);
KV_GROWTH(suggestNames, 500);
KV_GROWTH(findEntries, 1000);
KV_GROWTH(takeFirstEntry, 1000);
KV_GROWTH(takeFirstLayer, 1000);
KV_GROWTH(takeFirstAndLast, 1000);
KV_GROWTH(takeFirstOfSequence, 1000);
KV_GROWTH(changeDrawOrder, 5000);
KV_GROWTH(explodeReferences, 500);
KV_GROWTH(notifyOfObject, 1000);
KV_GROWTH(notifyOfDrawing, 1000);
KV_GROWTH(freezeLayers, 100);
KV_GROWTH(addViewports, 100);
KV_GROWTH(changeVisualStyle, 500);
KV_GROWTH(saveScalesForOldVersions, 100);
KV_GROWTH(measureInMissingFonts, 100);
KV_GROWTH(unloadXref, 500);
