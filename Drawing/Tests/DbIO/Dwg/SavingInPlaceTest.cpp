// Saving in place: only the changes of a drawing are added to its file.
#include "Damage.h"
#include "DbRoot/KvAuditInfo.h"
#include "DrawingWithEverything.h"
#include "DbIO/Dwg/DwgPages.h"
#include "DwgFiles.h"
#include "PagesInMemory.h"
#include "Files/DbFileFacts.h"
#include "RealDrawings.h"
#include "RxEvent.h"
#include "SameDrawings.h"
#include "UnreliableDisk.h"
#include "Variables/DbDrawingSettings.h"
#include "XRefMan.h"
#include <random>

namespace {

struct InPlace : Host {
  using Disk = KvStaticRxObject<UnreliableDisk>;

  // A system of its own can be passed on to Host, as InOneFile does to replace the files.
  explicit InPlace(KvRxSystemServices* system = nullptr) : Host(system) { services.stepsKept = 1000; }

  KvDbDatabasePtr read(const std::string& bytes) { return services.readFile(streamOf(bytes).get()); }

  // Returns true if only the changes were written.
  static bool saveInPlace(KvDbDatabase* drawing, Disk& disk) {
    // A save in place appends its pages to the old content and then waits for the disk. If the
    // content is longer at that moment than before, the old part was kept.
    const size_t before = disk.content.size();
    bool isInPlace = false;
    disk.beforeWaiting = [&] { isInPlace = disk.content.size() > before; };
    drawing->save(&disk);
    // The function refers to local variables, so it must be gone before they are.
    disk.beforeWaiting = {};
    return isInPlace;
  }

  // What a full save of the drawing would write. The next save can be in place nevertheless.
  static std::string fullFile(KvDbDatabase* drawing) {
    // A full save changes what the drawing knows about its file, the number of saves, the time and
    // the GUID. They are read first and put back afterwards, because the next save compares them
    // to decide whether it can be in place.
    KvDbFileFacts& facts = KvDbFileFacts::of(drawing);
    KvDbDrawingSettings& settings = KvDbDrawingSettings::of(drawing);
    const auto saved = facts.savedFile;
    const auto saves = facts.saves();
    const KvDbDate time = settings.getTDUUPDATE();
    const KvString guid = settings.getVERSIONGUID();
    const std::string bytes = fileOf(drawing, {KvDb::kDwg});
    facts.savedFile = saved;
    facts.restoreSaves(saves);
    settings.setTDUUPDATE(time);
    settings.setVERSIONGUID(guid);
    return bytes;
  }

  // The file must load like a full save, with the same warnings.
  void expectLikeFullSave(const std::string& file, KvDbDatabase* drawing) {
    const std::string full = fullFile(drawing);
    // Drops what writing has reported, so that the two lists compared below hold the warnings of
    // reading alone.
    services.warnings.clear();
    const KvDbDatabasePtr expected = read(full);
    const auto usual = std::exchange(services.warnings, {});
    const KvDbDatabasePtr loaded = read(file);
    EXPECT_EQ(services.warnings, usual);
    // The two files are written at different times and may use different numbers of handles, so
    // the time and the hand seed are let through. Any other difference counts.
    EXPECT_TRUE(sameDrawings(DrawingImage(expected), DrawingImage(loaded), [](const auto& difference) {
      return isTimeOfSave(difference) || difference.name == "$HANDSEED";
    }));
  }
};

// A null block means the model space. The line is appended to the drawing of that block, and its
// id is returned so that callers can change or erase it later.
KvDbObjectId drawLine(KvDbDatabase* drawing, double end, KvDbObjectId block = {}) {
  const KvDbLinePtr line = KvDbLine::createObject();
  line->setDatabaseDefaults(drawing);
  line->setEndPoint({1, end, 0});
  if (block.isNull()) block = drawing->getModelSpaceId();
  return KvDbBlockTableRecordPtr(block.safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(line);
}

KvDbObjectId addLayer(KvDbDatabase* drawing, const KvString& name) {
  const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
  layer->setName(name);
  return KvDbSymbolTablePtr(drawing->getLayerTableId().safeOpenObject(KvDb::kForWrite))->add(layer);
}

void insertXref(KvDbDatabase* drawing, const KvString& path) {
  const KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
  // The block is called Site, which is the name that RandomWork::loadOrUnload looks for.
  reference->setBlockTableRecord(KvDbXRefManExt::addNewXRefDefBlock(drawing, path, L"Site", false)->objectId());
  KvDbBlockTableRecordPtr(drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(reference);
}

// Returns a copy of the ids, so callers can draw and erase while they go through it.
std::vector<KvDbObjectId> entitiesOf(KvDbDatabase* drawing, KvDbObjectId block = {}) {
  const KvDbBlockTableRecordPtr opened = (block.isNull() ? drawing->getModelSpaceId() : block).safeOpenObject();
  std::vector<KvDbObjectId> ids;
  for (const KvDbObjectId& id : opened->ids()) ids.push_back(id);
  return ids;
}

// The lines end at (1, 0, 0), (1, 1, 0) and so on, and thus can be told apart.
KvDbDatabasePtr drawingWithLines(HostServices& services, int count) {
  const KvDbDatabasePtr drawing = services.createDatabase();
  for (int i = 0; i < count; ++i) drawLine(drawing, i);
  return drawing;
}

TEST_F(InPlace, addsOnlyTheChanges) {
  KvDbDatabasePtr drawing = drawingWithLines(services, 5000);
  Disk disk;
  // The drawing has no file yet, so the first save has to be a full one. Its size is the measure
  // for the others.
  EXPECT_FALSE(saveInPlace(drawing, disk));
  const size_t full = disk.content.size();
  // The first round goes on with the drawing in memory, the other two with one that was read from
  // the file that the round before has left.
  for (const bool isReadAnew : {false, true, true}) {
    if (isReadAnew) drawing = read(disk.content);
    const std::vector<KvDbObjectId> lines = entitiesOf(drawing);
    // Unchanged objects must be known as such both after a save and after a load. Without this
    // flag they would be written again and the save would not be small.
    EXPECT_TRUE(std::ranges::all_of(lines, [](const auto& id) { return id->flags(kObjectSameOnDisk) != 0; }));
    const KvDbObjectId last = lines.back();
    KvDbLinePtr(last.safeOpenObject(KvDb::kForWrite))->setEndPoint({9, isReadAnew * 9.0, 9});
    disk.bytesWritten = 0;
    EXPECT_TRUE(saveInPlace(drawing, disk));
    EXPECT_LT(disk.bytesWritten, full / 5);
    // The pages that were replaced stay in the file as gaps until a full save.
    EXPECT_GT(getGapsAmount(drawing), 0u);
    expectLikeFullSave(disk.content, drawing);
  }
}

// --- random work

class RandomWork {
public:
  // All choices come from one generator with this seed, so the same seed and drawing repeat the
  // same steps.
  RandomWork(unsigned seed, KvDbDatabase* drawing) : m_random(seed) { work(drawing); }

  // Must be called again when the caller has replaced the drawing, as the pointer and the ids
  // belong to the old one. Layer 0 is left out, because it must not be renamed or erased, and so
  // are dependent layers, which come from the xref.
  void work(KvDbDatabase* drawing) {
    m_pDrawing = drawing;
    m_lines.clear();
    m_layers.clear();
    const KvDbSymbolTablePtr layers = drawing->getLayerTableId().safeOpenObject();
    for (const KvDbObjectId& id : layers->ids())
      if (!KvDbLayerTableRecordPtr(id.safeOpenObject())->isDependent() && id != drawing->getLayerZeroId())
        m_layers.push_back(id);
    for (const KvDbObjectId& space : {drawing->getModelSpaceId(), drawing->getPaperSpaceId()})
      for (const KvDbObjectId& id : entitiesOf(drawing, space))
        if (!KvDbLine::cast(id.openObject()).isNull()) m_lines.push_back(id);
  }

  // Gives 0 to n - 1. An n of 0 is not allowed, so any() tests for an empty list before it calls
  // this.
  unsigned below(size_t n) { return static_cast<unsigned>(m_random() % n); }

  // Does one random change as an undo step of its own and returns its name for the message of a
  // failure. The kinds 14 and 15 move a line, and so do 0 and 1 if there is nothing to undo or
  // redo.
  std::string step() {
    KvDbDatabase* const drawing = m_pDrawing;
    const unsigned kind = below(16);
    // Undo and redo return before startUndoRecord, so they do not begin a step themselves.
    if (kind == 0 && drawing->hasUndo()) return drawing->undo(), "undo";
    if (kind == 1 && drawing->hasRedo()) return drawing->redo(), "redo";
    drawing->startUndoRecord();
    switch (kind) {
    case 2: m_layers.push_back(addLayer(drawing, KvString().format(L"Layer %u", ++m_names))); return "new layer";
    case 3:
      return change<KvDbLayerTableRecord>(
          m_layers, "rename layer", [&](auto& layer) { layer->setName(KvString().format(L"Renamed %u", ++m_names)); });
    // The result is ignored, because a layer may refuse to be erased. Lines are different: there
    // the result must be eOk.
    case 4: return change<KvDbLayerTableRecord>(m_layers, "erase layer", [](auto& layer) { (void)layer->erase(); });
    case 5: return switchLayout();
    case 6: m_lines.push_back(drawLine(drawing, below(99), drawing->getPaperSpaceId())); return "draw on paper";
    case 7: return change<KvDbLine>(m_lines, "erase", [](auto& line) { EXPECT_EQ(line->erase(), eOk); });
    case 8:
      // The list may grow here although change was called with it, because change has picked its
      // id before and does not look at the list again.
      return change<KvDbLine>(m_lines, "copy", [&](auto& line) {
        const KvDbObjectPtr copy = line->clone();
        m_lines.push_back(KvDbBlockTableRecordPtr(drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite))
                              ->appendKvDbEntity(KvDbEntityPtr(copy)));
      });
    case 9:
      return change<KvDbLine>(m_lines, "change layer", [&](auto& line) {
        // The layer may have been erased or undone by an earlier step, and then layer 0 takes its
        // place.
        const KvDbObjectId layer = any(m_layers);
        EXPECT_EQ(line->setLayer(layer.isErased() ? drawing->getLayerZeroId() : layer), eOk);
      });
    case 10:
      return change<KvDbLine>(m_lines, "note", [&](auto& line) {
        const KvDbXrecordPtr note = KvDbXrecord::createObject();
        // 340 is the group code of a hard pointer and 330 that of a soft one. Both may lead to
        // objects that earlier steps have erased, which the save must cope with.
        const KvResBufPtr first = KvResBuf::newRb(340, any(m_lines)), second = KvResBuf::newRb(330, any(m_layers));
        first->setNext(second);
        EXPECT_EQ(note->setFromRbChain(first), eOk);
        const KvDbObjectId id =
            KvDbDictionaryPtr(drawing->getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite))
                ->setAt(KvString().format(L"Note %u", ++m_names), note);
        // The line now names the xrecord in its own record, so undoing the note concerns the
        // record of the line too.
        line->addPersistentReactor(id);
      });
    case 11: drawing->setLTSCALE(1 + below(5)); return "variable";
    case 13: return loadOrUnload();
    default: break;
    }
    if (kind == 12) return m_lines.push_back(drawLine(drawing, below(99))), "draw";
    return change<KvDbLine>(m_lines, "move", [&](auto& line) { line->setStartPoint({double(below(9)), 2, 3}); });
  }

private:
  // An empty list gives a null id, which change answers with "nothing".
  KvDbObjectId any(const std::vector<KvDbObjectId>& ids) {
    return ids.empty() ? KvDbObjectId() : ids[below(ids.size())];
  }
  template<class T, class Change>
  std::string change(const std::vector<KvDbObjectId>& ids, const char* name, Change make) {
    // The list keeps the ids of objects that were erased or undone. openObject and cast give null
    // for what cannot be used, so such a choice becomes a step that does nothing and not an error.
    KvSmartPtr<T> object = T::cast(any(ids).openObject(KvDb::kForWrite));
    if (object.isNull()) return "nothing";
    make(object);
    return name;
  }
  // The xref has a layer, which a line of the drawing may use.
  std::string loadOrUnload() {
    const KvDbSymbolTablePtr blocks = m_pDrawing->getBlockTableId().safeOpenObject();
    const KvDbBlockTableRecordPtr site = KvDbBlockTableRecord::cast(blocks->getAt(L"Site").openObject(KvDb::kForWrite));
    if (site.isNull()) return "nothing";
    // This is the state before the step, so the name returned at the end says what was done.
    const bool isLoaded = site->xrefStatus() == KvDb::kXrfResolved;
    if (isLoaded) {
      // Before the xref is unloaded, a line is put on one of its layers. The drawing then refers
      // to a layer whose definition goes away. The name consists of the block name, a bar and the
      // name of the layer in the other file.
      const KvDbSymbolTablePtr layers = m_pDrawing->getLayerTableId().safeOpenObject();
      if (KvDbLinePtr line = KvDbLine::cast(any(m_lines).openObject(KvDb::kForWrite)); !line.isNull())
        (void)line->setLayer(layers->getAt(L"Site|Layer 1"));
      KvDbXRefMan::unload(site);
    } else {
      EXPECT_EQ(KvDbXRefMan::load(site), eOk);
    }
    return isLoaded ? "unload" : "load";
  }
  std::string switchLayout() {
    const KvString name = below(2) ? L"Second" : L"Layout1";
    // The layout is created at its first use, so this step sometimes adds objects and sometimes
    // only changes the current one.
    if (m_pDrawing->findLayoutNamed(name).isNull()) m_pDrawing->createLayout(name);
    m_pDrawing->setCurrentLayout(name);
    return "switch layout";
  }

  std::minstd_rand m_random;
  // This is not owned, and it is valid only as long as the caller keeps the drawing.
  KvDbDatabase* m_pDrawing = nullptr;
  std::vector<KvDbObjectId> m_lines, m_layers;
  // It is not reset when the drawing is read again, so new names do not meet those already in the
  // file.
  unsigned m_names = 0;
};

// A text that does not start with a number gives 0, not the other value.
unsigned setting(const char* name, unsigned otherwise) {
  const char* const text = std::getenv(name);
  return text ? static_cast<unsigned>(std::strtoul(text, nullptr, 10)) : otherwise;
}

// KV_IN_PLACE_FIRST and KV_IN_PLACE_COUNT choose the seeds of a longer run.
TEST_F(InPlace, randomWorkLoadsLikeAFullSave) {
  const unsigned first = setting("KV_IN_PLACE_FIRST", 0), count = setting("KV_IN_PLACE_COUNT", 6);
  unsigned numSaves = 0, numInPlace = 0;
  // The xref has to be a real file, since loading looks it up by its path. The GUID keeps test
  // runs at the same time apart.
  const std::filesystem::path site = testing::TempDir() + kvSystemServices()->generateGuid().toUtf8() + ".dwg";
  const KvString sitePath = KvString::fromUtf8(site.string());
  const KvDbDatabasePtr siteDrawing = drawingWithLines(services, 3);
  addLayer(siteDrawing, L"Layer 1");
  siteDrawing->writeFile(sitePath);
  // Stops after a failure, so the steps in the message end with the save that went wrong.
  for (unsigned seed = first; seed < first + count && !HasFailure(); ++seed) {
    // Odd seeds use a drawing with many kinds of objects, even ones many lines, where a change is
    // small beside the file.
    KvDbDatabasePtr drawing = seed % 2 ? drawingWithEverything(services) : drawingWithLines(services, 500);
    insertXref(drawing, sitePath);
    Disk disk;
    drawing->save(&disk);
    RandomWork work(seed, drawing);
    std::string steps;
    for (int i = 0; i < 80 && !HasFailure(); ++i) {
      steps += work.step() + ", ";
      // With 80 steps and a chance of 1 in 8 there are about ten compared saves for a seed.
      if (work.below(8) == 0) {
        ++numSaves;
        numInPlace += saveInPlace(drawing, disk);
        SCOPED_TRACE(testing::Message() << "seed " << seed << ": " << steps << "save");
        expectLikeFullSave(disk.content, drawing);
        steps += "SAVE, ";
      }
      if (work.below(20) == 0) {
        // Saved first, so that the file has the steps since the last save. Then the drawing is
        // read again, at random whole or partially, and the work gets the new one, because the old
        // one is released by the assignment.
        drawing->save(&disk);
        drawing = services.readFile(streamOf(disk.content).get(), false, work.below(2));
        work.work(drawing);
        steps += "OPEN, ";
      }
    }
  }
  std::filesystem::remove(site);
  // More than half must be in place: of 60 saves, 31 are enough and 30 are not.
  EXPECT_GT(2 * numInPlace, numSaves);
}

TEST_F(InPlace, changesOfATransactionAreSavedAndTakenBack) {
  const KvDbDatabasePtr drawing = drawingWithLines(services, 500);
  Disk disk;
  drawing->save(&disk);
  // The transaction stays open during the first save, whose file must nevertheless have the moved
  // line.
  drawing->startTransaction();
  KvDbLinePtr(entitiesOf(drawing)[3].safeOpenObject(KvDb::kForWrite))->setStartPoint({5, 5, 5});
  EXPECT_TRUE(saveInPlace(drawing, disk));
  expectLikeFullSave(disk.content, drawing);
  drawing->abortTransaction();
  // The file already has the change that was aborted. Taking it back must therefore count as a new
  // change, or the line would seem to be the same as on disk and stay moved in the file.
  EXPECT_TRUE(saveInPlace(drawing, disk));
  expectLikeFullSave(disk.content, drawing);
}

TEST_F(InPlace, changesOfAnObjectThatStaysOpenAreSaved) {
  Disk disk;
  drawingWithLines(services, 500)->save(&disk);
  const KvDbDatabasePtr drawing = read(disk.content);
  // The pointer is kept through all three saves, so there is no closing that could tell the
  // drawing about the change. Each save has to find it by itself.
  const KvDbLinePtr line = entitiesOf(drawing)[3].safeOpenObject(KvDb::kForWrite);
  for (const double x : {1, 2, 3}) {
    line->setStartPoint({x, 5, 5});
    EXPECT_TRUE(saveInPlace(drawing, disk));
    const KvDbDatabasePtr saved = read(disk.content);
    // The saved drawing has ids of its own, so the line is found by its handle.
    const KvDbObjectId id = saved->getKvDbObjectId(line->objectId().getHandle());
    EXPECT_EQ(KvDbLinePtr(id.safeOpenObject())->startPoint().x, x);
  }
}

// --- what happens while a save begins

struct WhenSaving : KvStaticRxObject<KvRxEventReactor> {
  // Registers itself for its lifetime, so the scope of the variable decides which saves call the
  // function.
  explicit WhenSaving(std::function<void()> work) : once(std::move(work)) { kvrxEvent()->addReactor(this); }
  ~WhenSaving() { kvrxEvent()->removeReactor(this); }
  void beginSave(KvDbDatabase*, const KvString&) override {
    // The function is taken out before it is called. It may save the drawing itself, which calls
    // beginSave again, and that call finds nothing to do instead of recursing without end.
    if (const auto work = std::exchange(once, {})) work();
  }
  std::function<void()> once;
};

TEST_F(InPlace, unchangedObjectsDoNotNameErasedReactors) {
  for (const bool isErasedItself : {true, false}) { // or with its owner
    const KvDbDatabasePtr drawing = drawingWithLines(services, 500);
    const std::vector<KvDbObjectId> lines = entitiesOf(drawing);
    const KvDbObjectPtr owner = lines[0].safeOpenObject(KvDb::kForWrite);
    owner->createExtensionDictionary();
    const KvDbObjectId reactor = KvDbDictionaryPtr(owner->extensionDictionary().safeOpenObject(KvDb::kForWrite))
                                     ->setAt(L"WATCHER", KvDbXrecord::createObject());
    // The record of the second line names the xrecord in the extension dictionary of the first
    // line. When this is erased, the second line itself does not change, but its record in the
    // file would still name what is gone.
    lines[1].safeOpenObject(KvDb::kForWrite)->addPersistentReactor(reactor);
    drawLine(drawing, 500); // handles behind the last one of a file are not read
    Disk disk;
    drawing->save(&disk);
    // Erasing the first line takes its extension dictionary and the xrecord with it, so the
    // reactor disappears without being erased directly.
    EXPECT_EQ((isErasedItself ? reactor : lines[0]).safeOpenObject(KvDb::kForWrite)->erase(), eOk);
    EXPECT_TRUE(saveInPlace(drawing, disk));
    KvDbAuditInfo audit;
    // The audit looks at a drawing that was read from the file, because in memory the reference
    // may be resolved while the stored record still has it.
    read(disk.content)->auditDatabase(&audit);
    EXPECT_EQ(audit.numErrors(), 0) << isErasedItself;
  }
}

TEST_F(InPlace, aReactorMayWriteACopyFirst) {
  const KvDbDatabasePtr drawing = drawingWithLines(services, 500);
  Disk disk;
  drawing->save(&disk);
  KvDbLinePtr(entitiesOf(drawing)[3].safeOpenObject(KvDb::kForWrite))->setStartPoint({5, 5, 5});
  std::string copy;
  // The copy is a full save in the middle of the beginning save, and it stores its own facts about
  // a saved file. The save in place must go on with those of its own file all the same.
  const WhenSaving backup([&] { copy = fileOf(drawing, {KvDb::kDwg}); });
  EXPECT_TRUE(saveInPlace(drawing, disk));
  expectLikeFullSave(disk.content, drawing);
  expectLikeFullSave(copy, drawing);
}

TEST_F(InPlace, aFileThatIsChangedDuringTheSaveIsWrittenAnew) {
  const KvDbDatabasePtr drawing = drawingWithLines(services, 500);
  // Another drawing of the same version, so the version alone does not give the change away.
  const std::string other = fileOf(drawingWithLines(services, 100), {KvDb::kDwg});
  Disk disk;
  drawing->save(&disk);
  drawLine(drawing, 7);
  // This runs after save was called, so a check of the file made before the reactors would come
  // too early.
  const WhenSaving change([&] { disk.content = other; });
  EXPECT_FALSE(saveInPlace(drawing, disk));
  expectLikeFullSave(disk.content, drawing);
}

TEST_F(InPlace, aFileThatIsReplacedDuringTheSaveIsReplacedAgainUnlessItHasOtherWork) {
  const std::string path = testing::TempDir() + kvSystemServices()->generateGuid().toUtf8() + ".dwg";
  const KvString name = KvString::fromUtf8(path);
  const KvDbDatabasePtr drawing = drawingWithLines(services, 500);
  const auto hasInFile = [&](const KvDbObjectId& line) {
    return !KvDbLine::cast(services.readFile(name)->getKvDbObjectId(line.getHandle()).openObject()).isNull();
  };
  // With 50 the save can add its changes to the file, with 0 it writes the whole file. Both ways
  // must notice the replacement.
  for (const KvInt32 percent : {50, 0}) { // in place, and the whole file
    services.setISAVEPERCENT(percent);
    drawing->writeFile(name);
    const KvDbObjectId added = drawLine(drawing, 7);
    // Copied before the save, so the replacement has the same content but is another file, as a
    // program that synchronises folders would leave it.
    std::filesystem::copy(path, path + ".other");
    const auto replace = [&] { std::filesystem::rename(path + ".other", path); };
    {
      // The inner block ends the life of this reactor, so that it does not take part in the saves
      // further down.
      const WhenSaving synchronised(replace);
      drawing->save(name);
    }
    EXPECT_TRUE(hasInFile(added));
    const KvDbObjectId later = drawLine(drawing, 8);
    // Now the replacement is the work of another drawing, which must not be overwritten.
    drawingWithLines(services, 5)->writeFile(name + L".other");
    const WhenSaving somebodyElse(replace);
    // The replacement happens in the first save only. The second one finds the foreign file
    // already there and must refuse it as well, so a repeated attempt does not get through.
    for (int i = 0; i < 2; ++i) EXPECT_THROW(drawing->save(name), KvError);
    EXPECT_EQ(asserted("false"), 1);
    // The line drawn last must not be in the file, which still has the content of the other
    // drawing.
    EXPECT_FALSE(hasInFile(later));
  }
  std::filesystem::remove(path);
}

// --- failures

TEST_F(InPlace, aCrashLeavesTheOldDrawingOrTheNewOne) {
  const KvDbDatabasePtr drawing = drawingWithLines(services, 200);
  Disk disk;
  drawing->save(&disk);
  std::minstd_rand random(1);
  services.setISAVEPERCENT(100);
  for (int save = 0; save < 3; ++save) {
    const DrawingImage old(read(disk.content));
    for (int i = 0; i < 30; ++i) drawLine(drawing, save * 100 + i);
    std::vector<std::string> crashed;
    // Makes everything written so far certain, so the unsure writes below come from the next save.
    disk.waitForDisk();
    disk.beforeWaiting = [&] {
      // With 3 unsure writes there are 4 values of lost and thus 8 files: one write is missing or
      // none, or only the first 0, 1, 2 or 3 have arrived. Missing a single one covers a disk that
      // changes the order of the writes.
      for (size_t lost = 0; lost <= disk.unsure.size(); ++lost)
        for (const bool losesOne : {true, false}) { // this write, or all from this one on
          std::string file = disk.onDisk;
          for (size_t i = 0; i < disk.unsure.size(); ++i)
            if (losesOne ? i != lost : i < lost) disk.unsure[i].applyTo(file);
          crashed.push_back(std::move(file));
        }
    };
    drawing->save(&disk);
    // Called once more after the save, because writes behind the last wait may still be lost.
    disk.beforeWaiting(); // and then the machine crashes
    disk.beforeWaiting = {};
    const DrawingImage now(read(disk.content));
    EXPECT_GT(crashed.size(), 20u);
    int numOld = 0, numNew = 0;
    for (const std::string& file : crashed) {
      if (random() % 3) continue; // comparing takes long
      const DrawingImage left(read(file));
      // A mixture of both states would differ from either drawing, and that is what must not
      // occur.
      const bool isOld = left.differencesTo(old).empty(), isNew = left.differencesTo(now).empty();
      EXPECT_TRUE(isOld || isNew);
      numOld += isOld;
      numNew += isNew;
    }
    // Both outcomes must turn up. If only one did, the crashes would not have covered the moment
    // when the new state becomes valid.
    EXPECT_TRUE(numOld > 0 && numNew > 0);
  }
}

TEST_F(InPlace, afterAWriteThatFailsTheNextSaveSucceeds) {
  services.setISAVEPERCENT(100); // a full save, which overwrites the stream, could not be taken back
  const KvDbDatabasePtr drawing = drawingWithLines(services, 200);
  Disk disk;
  drawing->save(&disk);
  int numFailed = 0;
  // The first round fails at write 0, the next at write 1 and so on, until a save needs fewer
  // writes than that and succeeds. Thus each write of a save has failed once.
  for (int writes = 0;; ++writes) {
    SCOPED_TRACE(writes);
    const KvUInt32 gaps = getGapsAmount(drawing);
    const DrawingImage old(read(disk.content));
    drawLine(drawing, writes);
    disk.failsAt = writes;
    const bool hasFailed = [&] {
      try {
        drawing->save(&disk);
        return false;
      } catch (const KvError& error) {
        EXPECT_EQ(error.code(), eWriteFailed);
        return true;
      }
    }();
    // The disk works again from here on, for the comparison and for the second attempt.
    disk.failsAt = -1;
    if (hasFailed) {
      ++numFailed;
      const bool isOld = DrawingImage(read(disk.content)).differencesTo(old).empty();
      if (!isOld) expectLikeFullSave(disk.content, drawing); // only waiting for the disk has failed
      // The pages of the failed save must not be counted as part of the file, or the counts would
      // drift with each failure.
      EXPECT_EQ(getGapsAmount(drawing), gaps);
      drawing->save(&disk);
    }
    expectLikeFullSave(disk.content, drawing);
    if (!hasFailed) break;
  }
  EXPECT_GT(numFailed, 10);
  EXPECT_GT(asserted("false"), 0);
}

struct OneFile : KvRxStdServices { // of the application's own class, so it is written over
  // Returns the one stream in memory for whatever path is asked for. With failsAt at 0 the opening
  // itself fails, before anything is written.
  KvSmartPtr<KvStreamBuf> openFile(const KvString&, Kvg::FileAccessMode, Kvg::FileShareMode,
                                   Kvg::FileCreationDisposition) override {
    if (disk.failsAt == 0) throw KvError(eWriteFailed); // the link to it is down
    disk.rewind();
    return KvSmartPtr<KvStreamBuf>(&disk);
  }
  // The stamp stays the same, so the drawing cannot learn from it whether somebody has changed the
  // file.
  KvUInt64 fileStamp(const KvString&) override { return 1; }
  InPlace::Disk disk;
};
// The order of the base classes matters: OneFile must be constructed before InPlace, which gets it
// as its system services.
struct InOneFile : OneFile, InPlace {
  InOneFile() : InPlace(this) {}
};

TEST_F(InOneFile, aDrawingKnowsItsFileAfterAWriteThatFails) {
  const KvString path = L"plan.dwg";
  const KvDbDatabasePtr drawing = drawingWithLines(services, 200);
  drawing->writeFile(path);
  for (const KvInt32 percent : {100, 0}) { // in place, and the whole file
    services.setISAVEPERCENT(percent);
    // The trace increments this at the start of each round, so the first write that fails is 0.
    int writes = -1;
    for (bool hasFailed = true; hasFailed;) {
      SCOPED_TRACE(testing::Message() << percent << ", " << ++writes);
      drawLine(drawing, writes);
      // Kept so that some rounds can put it back after the failure, as if a backup had been
      // restored.
      const std::string old = disk.content;
      disk.failsAt = writes;
      hasFailed = errorCodeOf([&] { drawing->save(path); }) == eWriteFailed;
      disk.failsAt = -1;
      // This holds for the failures 3, 7, 11 and so on. The drawing must accept both the file that
      // its failed save left and the one from before it.
      if (hasFailed && writes % 4 == 3) disk.content = old; // somebody has restored it
      EXPECT_NO_THROW(drawing->save(path));
      expectLikeFullSave(disk.content, drawing);
    }
    EXPECT_GT(writes, 10);
  }
  // Another drawing has been written to the same path. The drawing must still refuse to overwrite
  // that, however tolerant it is after its own failures.
  drawingWithLines(services, 5)->writeFile(path);
  EXPECT_THROW(drawing->save(path), KvError);

  // Without its last 0x200 bytes the file can only be recovered, so the next save has no sound
  // file to build on.
  disk.content.resize(disk.content.size() - 0x200);
  const KvDbDatabasePtr recovered = services.recoverFile(streamOf(disk.content).get());
  recovered->setFilename(path);
  // The save gets past the opening and its first write, so the file has been changed already when
  // it fails. The second attempt must still recognise it as the file of this drawing.
  disk.failsAt = 1;
  EXPECT_EQ(errorCodeOf([&] { recovered->save(path); }), eWriteFailed);
  disk.failsAt = -1;
  EXPECT_NO_THROW(recovered->save(path));
  EXPECT_GT(asserted("false"), 0);
}

TEST_F(InPlace, aDamagedFileIsWrittenAnew) {
  const KvDbDatabasePtr drawing = drawingWithLines(services, 500);
  for (const char* section : {"AcDb:AcDbObjects", "AcDb:Header"}) {
    SCOPED_TRACE(section);
    Disk disk;
    drawing->save(&disk);
    const auto file = KvDwgContainer::open(&disk);
    // Goes from the name of the section to the number of its first page, and from there through
    // the page map to the place in the file.
    const auto first =
        std::ranges::find(file->maps()->sections, section, &KvDwgPages::SectionEntry::name)->pages[0].number;
    const auto page = std::ranges::find(file->maps()->pages, KvInt32(first), &KvDwgPages::PagesMapEntry::number);
    // The length of the file and its maps stay as they were, so the damage shows only when the
    // page itself is looked at.
    disk.content.replace(page->place + 100, 100, 100, '\x0F');
    EXPECT_FALSE(saveInPlace(drawing, disk));
    expectLikeFullSave(disk.content, drawing);
  }
}

// The maps of these files may lead anywhere. KV_DAMAGE_ROUNDS sets the number of files for a longer run.
TEST_F(InPlace, whatWasReadFromADamagedFileCanBeSaved) {
  const KvDbDatabasePtr drawing = drawingWithLines(services, 20);
  Disk sound;
  drawing->save(&sound);
  services.setISAVEPERCENT(100);
  // The two more saves leave gaps and replaced pages in the file, so the random damage can hit
  // these as well.
  for (int i = 0; i < 2; ++i) drawLine(drawing, i), drawing->save(&sound);
  std::mt19937 random(7);
  int numLoaded = 0, numInPlace = 0;
  for (int round = 0; round < damageRounds(300); ++round) {
    SCOPED_TRACE(round);
    Disk disk;
    disk.content = sound.content;
    // One to three bytes get random values. The generator has a fixed seed, so the files are the
    // same in each run.
    for (auto n = 1 + random() % 3; n > 0; --n) disk.content[random() % disk.content.size()] = char(random());
    KvDbDatabasePtr read;
    try {
      read = services.readFile(&disk);
    } catch (const KvError&) {
      continue;
    }
    ++numLoaded;
    drawLine(read, 99);
    numInPlace += saveInPlace(read, disk);
    // What was read from a damaged file may lack something, but the save must produce a file that
    // opens.
    EXPECT_NO_THROW(services.readFile(&disk));
  }
  // These limits keep the test from passing without doing its work. With 300 rounds more than 30
  // files must load, and more than a quarter of these must be saved in place.
  EXPECT_GT(numLoaded, damageRounds(300) / 10);
  EXPECT_GT(numInPlace, numLoaded / 4);
  asserted(""); // readers assert on what no writer writes
}

// --- full saves

TEST_F(InPlace, someSavesWriteTheWholeFile) {
  const struct Case {
    const char* reason;
    // The drawing is passed as a reference to its pointer, because some cases replace it by one
    // that they read.
    void (*prepare)(KvDbDatabasePtr& drawing, Disk& disk, HostServices& services);
    bool isInPlace = false;
  } cases[] = {
      {"none", [](KvDbDatabasePtr&, Disk&, HostServices&) {}, true},
      {"a full save to another file in the same millisecond",
       [](KvDbDatabasePtr& drawing, Disk&, HostServices&) {
         KvDbDrawingSettings& settings = KvDbDrawingSettings::of(drawing);
         const KvDbDate time = settings.getTDUUPDATE();
         // This makes another file the one that the drawing was saved to last. With the old time
         // put back, the time cannot tell the two files apart.
         fileOf(drawing, {KvDb::kDwg});
         settings.setTDUUPDATE(time);
       }},
      {"saved in an older version",
       [](KvDbDatabasePtr& drawing, Disk&, HostServices&) {
         fileOf(drawing, {KvDb::kDwg, KvDb::vAC27});
       }},
      {"read from an older version",
       [](KvDbDatabasePtr& drawing, Disk& disk, HostServices& services) {
         disk.content = fileOf(drawing, {KvDb::kDwg, KvDb::vAC27});
         drawing = services.readFile(&disk);
       }},
      {"recovered",
       [](KvDbDatabasePtr& drawing, Disk& disk, HostServices& services) { drawing = services.recoverFile(&disk); }},
      {"changed by somebody who has kept the time",
       [](KvDbDatabasePtr&, Disk& disk, HostServices&) { disk.content[0xF0] ^= 1; }},
      {"longer than before", [](KvDbDatabasePtr&, Disk& disk, HostServices&) { disk.content += '\0'; }},
      {"another time",
       [](KvDbDatabasePtr& drawing, Disk&, HostServices&) {
         KvDbDrawingSettings::of(drawing).setTDUUPDATE(KvDbDate(KvTimeStamp::kInitZero));
       }},
      {"an empty stream", [](KvDbDatabasePtr&, Disk& disk, HostServices&) { disk.content.clear(); }},
      {"switched off", [](KvDbDatabasePtr&, Disk&, HostServices& services) { services.setISAVEPERCENT(0); }},
      {"too many gaps",
       [](KvDbDatabasePtr& drawing, Disk&, HostServices&) {
         KvDbSavedFile& file = *KvDbFileFacts::of(drawing).savedFile;
         // Just above the half: with a length of 1000 the gaps are 501. Setting the number spares
         // the many saves that would be needed to get there.
         file.gaps = file.length / 2 + 1;
       }},
      {"too many erased objects",
       [](KvDbDatabasePtr& drawing, Disk&, HostServices&) {
         KvDbSavedFile& file = *KvDbFileFacts::of(drawing).savedFile;
         // The same for the records, whose unused part counts separately from the gaps.
         file.unused = file.records / 2 + 1;
       }},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.reason);
    KvDbDatabasePtr drawing = drawingWithLines(services, 100);
    Disk disk;
    drawing->save(&disk);
    each.prepare(drawing, disk, services);
    // Drawn after the preparation, so that there is a change to save in whichever drawing the case
    // has left.
    drawLine(drawing, 7);
    EXPECT_EQ(saveInPlace(drawing, disk), each.isInPlace);
    // Undoes the case that switches saving in place off, which would otherwise hold for the next
    // save and for the cases that follow.
    services.setISAVEPERCENT(50);
    expectLikeFullSave(disk.content, drawing);
    // A full save must leave the drawing with correct facts about its file, so the reason for it
    // does not last.
    EXPECT_TRUE(saveInPlace(drawing, disk)); // the next one
  }
}

TEST_F(InPlace, knowsHowManyBytesErasedObjectsHadAlsoAfterALoad) {
  KvDbDatabasePtr drawing = drawingWithLines(services, 1000);
  Disk disk;
  drawing->save(&disk);
  // A function and not a value, since the saved file and the drawing are replaced in between.
  const auto unused = [&] { return KvDbFileFacts::of(drawing).savedFile->unused; };
  EXPECT_EQ(unused(), 0u);
  int i = 0;
  for (const KvDbObjectId& id : entitiesOf(drawing))
    if (++i % 4 == 0) kvThrowIfFailed(id.safeOpenObject(KvDb::kForWrite)->erase());
  EXPECT_TRUE(saveInPlace(drawing, disk));
  const KvUInt64 afterSave = unused();
  // Counts at least 30 bytes for the record of each erased line.
  EXPECT_GT(afterSave, 250u * 30);
  drawing = services.readFile(&disk);
  // After a load the number has to be derived from the file alone, and it must be the same as the
  // one that was kept up during the save.
  EXPECT_EQ(unused(), afterSave);
  KvStaticRxObject<WithPages<HostServices>> paged;
  paged.pages = PagesInMemory::create(KvDb::kUnload);
  // Opened partially and with paging, so that objects are read from the file when they are needed
  // and can be dropped again.
  drawing = paged.readFile(&disk, false, true);
  for (int turn = 0; turn < 3; ++turn) { // objects are read again, but their records are still the same
    for (const KvDbObjectId& id : entitiesOf(drawing)) id.safeOpenObject();
    drawing->pageObjects();
  }
  // Ends the partial loading, after which the number must be the same as for a drawing that was
  // read at once. Records that were read more than once must not count twice.
  drawing->closeInput();
  EXPECT_EQ(unused(), afterSave);
}

TEST_F(InPlace, aThousandSavesLeaveNoLargeFile) {
  const KvDbDatabasePtr drawing = drawingWithLines(services, 300);
  Disk disk;
  drawing->save(&disk);
  std::minstd_rand random(1);
  std::vector<KvDbObjectId> lines = entitiesOf(drawing);
  size_t largest = 0;
  int numInPlace = 0;
  for (int i = 0; i < 1000; ++i) {
    for (unsigned n = random() % 40; n > 0; --n) {
      // A reference into the list: the id of the new line replaces that of the erased one. The
      // list keeps its 300 lines, and no erased line is chosen again.
      KvDbObjectId& line = lines[random() % lines.size()];
      EXPECT_EQ(line.safeOpenObject(KvDb::kForWrite)->erase(), eOk);
      line = drawLine(drawing, random() % 1000);
    }
    numInPlace += saveInPlace(drawing, disk);
    largest = std::max(largest, disk.content.size());
  }
  // Both kinds of save must take part: those in place let the file grow, and the full ones in
  // between bring it back to its size.
  EXPECT_GT(numInPlace, 300);
  EXPECT_LT(largest, 5 * fullFile(drawing).size());
  expectLikeFullSave(disk.content, drawing);
}

// --- other files

TEST_F(InPlace, aFileWithoutItsMapsHasTheLastStateOfEachLine) {
  const KvDbDatabasePtr drawing = drawingWithLines(services, 3000);
  Disk disk;
  drawing->save(&disk);
  const std::vector<KvDbObjectId> lines = entitiesOf(drawing);
  for (int save = 1; save <= 10; ++save) {
    for (size_t i = 0; i < lines.size(); i += 10 * save)
      KvDbLinePtr(lines[i].safeOpenObject(KvDb::kForWrite))->setStartPoint({0, 0, double(save)});
    EXPECT_TRUE(saveInPlace(drawing, disk)) << save;
  }
  // Without the maps at the end, the recovery finds old and new pages with the same objects and
  // has to tell by itself which are the latest.
  const std::string file = disk.content.substr(0, disk.content.size() - 0x200);
  KvDbAuditInfo audit;
  const KvDbDatabasePtr recovered = services.recoverFile(streamOf(file).get(), &audit);
  EXPECT_GT(audit.numErrors(), 0);
  // The drawing in memory has the last state of each line. The recovered one has other ids, so the
  // lines are matched by their handles.
  for (const KvDbObjectId& id : lines)
    EXPECT_EQ(KvDbLinePtr(recovered->getKvDbObjectId(id.getHandle()).safeOpenObject())->startPoint(),
              KvDbLinePtr(id.safeOpenObject())->startPoint());
}

// Compares what the drawings write after they were loaded, so data that are not interpreted count too. Objects that
// exist only in files have new handles in each, and the dictionaries contain these.
void expectSameObjects(const FileParts& first, const FileParts& second, KvUInt64 firstNewHandle) {
  // Goes through both files, because one pass would miss objects that only the other file has.
  for (const auto* each : {&first, &second})
    for (const auto& [handle, record] : each->records) {
      const FileParts& other = each == &first ? second : first;
      const auto found = other.records.find(handle);
      // The records are in the order of their handles, so the first new handle ends the pass.
      if (handle >= firstNewHandle) break;
      // 42 is the type number of dictionaries. They may contain new handles, so only the size of
      // their records is compared.
      const bool isDictionary = each->headOf(record).type == 42;
      EXPECT_TRUE(found != other.records.end() &&
                  (isDictionary ? found->second.size() == record.size() : found->second == record))
          << KvDbHandle(handle).ascii().toUtf8() << " of type " << each->headOf(record).type;
    }
  for (const KvDwgSection section : {KvDwgSection::kBulkData, KvDwgSection::kVbaProject}) {
    // A section that is missing counts as an empty one.
    const auto contentOf = [section](const FileParts& file) {
      const auto found = file.sections.find(section);
      return found == file.sections.end() ? KvDwgBytes() : found->second;
    };
    EXPECT_TRUE(contentOf(first) == contentOf(second));
  }
}

TEST_F(InPlace, realDrawingsGetALineThreeTimes) {
  if (!folderOfRealDrawings()) GTEST_SKIP() << "KV_REAL_DRAWINGS names no folder with real drawings";
  int numInPlace = 0;
  for (const RealDrawing& each : realDrawings(".dwg")) {
    SCOPED_TRACE(each.name);
    Disk disk;
    disk.content = each.bytes();
    // Files of other versions would be written as a whole at the first save, so they are left out
    // here.
    if (!disk.content.starts_with("AC1032")) continue;
    KvDbDatabasePtr drawing;
    // The first two rounds read the file anew, the second one after a save of ours. The third goes
    // on with the drawing in memory.
    for (const bool isReadAnew : {true, true, false}) {
      if (isReadAnew) drawing = services.readFile(&disk);
      drawLine(drawing, 5);
      // Taken after the line is drawn and before the save, so the line is still compared, while
      // objects that the saves create are not.
      const KvUInt64 firstNewHandle = drawing->handseed();
      numInPlace += saveInPlace(drawing, disk);
      services.warnings.clear();
      // Both files are loaded and written again in full. Thus the same writer has produced the two
      // results, and what differs comes from the loaded content.
      const std::string full = fileOf(read(fullFile(drawing)), {KvDb::kDwg});
      // Reading and writing the full save may warn about a real drawing. The same steps with the
      // file saved in place must give the same warnings.
      const auto usual = std::exchange(services.warnings, {});
      const std::string own = fileOf(read(disk.content), {KvDb::kDwg});
      EXPECT_EQ(services.warnings, usual);
      expectSameObjects(FileParts(full), FileParts(own), firstNewHandle);
    }
  }
  EXPECT_GT(numInPlace, 20);
}

} // namespace
