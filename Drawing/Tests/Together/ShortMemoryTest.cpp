// Memory is short for a moment, at each allocation of a command in turn. The command works or changes nothing, and the
// application can go on working with the drawing.
#include "DbIdMapping.h"
#include "DbLayerStateManager.h"
#include "DbRoot/KvAuditInfo.h"
#include "DrawingWithEverything.h"
#include "Files.h"
#include "KvFirstException.h"
#include "SameDrawings.h"
#include "ShortMemory.h"
#include "TestDrawing.h"
#include "Windows/OpenWindow.h"

namespace {

// One row of the table below. The name also becomes the test's name with blanks turned into '_',
// so it must be unique and hold just letters, digits and blanks. `run` may throw, but in either
// case it must end the transactions it starts, because the test counts the active ones afterwards.
struct Command {
  const char* name;
  std::function<void(KvDbDatabase* drawing, KvDbDatabase* other)> run; // `other` has everything
};

// The ids are collected into an array of their own, so callers can append entities to the same
// model space while they work through the list.
KvDbObjectIdArray entitiesOf(const KvDbDatabase* drawing) {
  KvDbObjectIdArray ids;
  const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject();
  for (const KvDbObjectId& id : model->ids()) ids.append(id);
  return ids;
}

// `format` needs one %d, which takes the numbers from 0: "Made %d" with 3 adds Made 0, Made 1 and
// Made 2.
void addLayers(KvDbDatabase* drawing, const KvChar* format, int number) {
  const KvDbSymbolTablePtr layers = drawing->getLayerTableId().safeOpenObject(KvDb::kForWrite);
  for (int i = 0; i < number; ++i) {
    const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
    layer->setName(KvString().format(format, i));
    layers->add(layer);
  }
}

const Command kCommands[] = {
    {"layers", [](KvDbDatabase* drawing, KvDbDatabase*) { addLayers(drawing, L"Made %d", 300); }},
    {"changes that are aborted",
     [](KvDbDatabase* drawing, KvDbDatabase*) {
       drawing->startTransaction();
       // A failure among the changes is kept here until the transaction is aborted, and only then
       // goes on to the caller. If it left at once, the transaction would stay active and the
       // test's check for 0 would fail.
       KvFirstException failed;
       failed.attempt([&] {
         drawing->setPROJECTNAME(L"a project whose name is longer than any short text");
         const KvDbDictionaryPtr names = drawing->getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite);
         names->setAt(L"a name that is longer than any short text", KvDbXrecord::createObject());
         names->setName(L"a name that is longer than any short text", L"another name that is longer");
         addLayers(drawing, L"Made %d", 3);
       });
       drawing->abortTransaction();
       failed.rethrow();
     }},
    {"wblock", [](KvDbDatabase* drawing, KvDbDatabase*) { drawing->wblock(); }},
    {"wblock of model space",
     [](KvDbDatabase* drawing, KvDbDatabase*) { drawing->wblock(drawing->getModelSpaceId()); }},
    {"insert as a block", [](KvDbDatabase* drawing, KvDbDatabase* other) { drawing->insert(L"Site", other); }},
    {"insert",
     [](KvDbDatabase* drawing, KvDbDatabase* other) {
       drawing->insert(KvGeMatrix3d::translation({1, 2, 3}), other);
     }},
    {"wblockCloneObjects",
     [](KvDbDatabase* drawing, KvDbDatabase* other) {
       const KvDbIdMappingPtr map = KvDbIdMapping::createObject();
       // Both drawings are made by the same function, so names that come along with the entities
       // can exist in the target already. The last argument chooses how such duplicates are
       // treated.
       drawing->wblockCloneObjects(entitiesOf(other), drawing->getModelSpaceId(), *map, KvDb::kDrcMangleName);
     }},
    {"deepCloneObjects",
     [](KvDbDatabase* drawing, KvDbDatabase*) {
       const KvDbIdMappingPtr map = KvDbIdMapping::createObject();
       drawing->deepCloneObjects(entitiesOf(drawing), drawing->getModelSpaceId(), *map);
     }},
    {"layer state",
     [](KvDbDatabase* drawing, KvDbDatabase*) {
       KvDbLayerStateManager* const states = drawing->getLayerStateManager();
       // Both calls return a status. It is turned into an exception, as otherwise a failed save
       // would be followed by the restore and the command would count as done.
       kvThrowIfFailed(states->saveLayerState(L"Night", KvDbLayerStateManager::kMaskAll));
       kvThrowIfFailed(states->restoreLayerState(L"Night"));
     }},
    {"audit",
     [](KvDbDatabase* drawing, KvDbDatabase*) {
       KvDbAuditInfo info;
       info.setFixErrors(true);
       drawing->auditDatabase(&info);
     }},
    {"window",
     [](KvDbDatabase* drawing, KvDbDatabase*) {
       OpenWindow window(drawing->currentLayoutId(), OpenWindow::kScreen);
       window.update();
     }},
    {"DWG",
     [](KvDbDatabase* drawing, KvDbDatabase*) {
       fileOf(drawing, {KvDb::kDwg, KvDb::vAC18});
     }},
    {"DXF", [](KvDbDatabase* drawing, KvDbDatabase*) { fileOf(drawing, {KvDb::kDxf}); }},
};

class ShortMemory : public TestDrawing, public testing::WithParamInterface<Command> {
protected:
  // All its changes are made in a transaction that is aborted at the end, so the undo and the
  // comparison that follow in the test see just what the command did. The checks are EXPECT and
  // not ASSERT, so a failed one does not skip the abort.
  void expectUsable(KvDbDatabase* drawing) {
    drawing->startTransaction();
    addLayers(drawing, L"After %d", 3);
    for (const KvDbObjectId& id : entitiesOf(drawing)) EXPECT_EQ(openAs<KvDbEntity>(id)->setColorIndex(3), eOk);
    KvDbAuditInfo info;
    drawing->auditDatabase(&info);
    EXPECT_EQ(info.numErrors(), 0);
    drawing->abortTransaction();
  }
};

// Each attempt is followed by the second function, which checks the drawing and takes the command
// back, so the next attempt starts from the same state. The fixed seed of `random` makes a failing
// run repeatable.
TEST_P(ShortMemory, leavesTheDrawingUsable) {
  const KvDbDatabasePtr drawing = drawingWithEverything(services), other = drawingWithEverything(services);
  const DrawingImage before(drawing);
  std::mt19937 random(1);
  // The double negative switches recording on. Without it there would be nothing to undo after a
  // command that works.
  drawing->disableUndoRecording(false);
  drawing->startUndoRecord();
  withShortMemory(
      random, [&] { GetParam().run(drawing, other); },
      [&](bool hasFailed) {
        // This comes first because expectUsable starts and aborts a transaction of its own.
        EXPECT_EQ(drawing->numActiveTransactions(), 0);
        SCOPED_TRACE(hasFailed ? "failed" : "done");
        expectUsable(drawing);
        // A command such as wblock may leave nothing to undo. After the undo the drawing must
        // equal `before` in both cases, whether the command failed or worked.
        if (drawing->hasUndo()) drawing->undo();
        EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing), isTimeOfSave));
        drawing->startUndoRecord();
      });
  // After all attempts, the drawing must also survive being written and read again.
  EXPECT_TRUE(sameDrawings(drawing, throughFile(drawing, {})));
}

INSTANTIATE_TEST_SUITE_P(Commands, ShortMemory, testing::ValuesIn(kCommands), [](const auto& info) {
  std::string name = info.param.name;
  // GoogleTest allows no blanks in names: "wblock of model space" becomes wblock_of_model_space.
  std::ranges::replace(name, ' ', '_');
  return name;
});

// The clones are not undone between attempts and pile up in model space, but each attempt copies
// just the first line, by its id.
TEST_F(TestDrawing, aCopyHasAllValuesOfItsXrecordUnlessCopyingFails) {
  const KvDbLinePtr line = KvDbLine::createObject();
  const KvDbObjectId id = openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(line);
  KvBinaryData bytes;
  bytes.resize(250);
  const KvResBufPtr values = KvResBuf::newRb(1, L"bytes");
  // last() walks to the end of the chain, so the values keep their order: one text, then 20 chunks
  // of 250 bytes, 5000 bytes in all.
  for (int i = 0; i < 20; ++i) values->last()->setNext(KvResBuf::newRb(310))->setBinaryChunk(bytes);
  EXPECT_EQ(line->createXrecord(L"NOTE")->setFromRbChain(values), eOk);
  std::mt19937 random(1);
  // The pair holds the original's id as its key, and lookup fills in the copy's id. It stands
  // outside both functions because the first sets it and the second reads it.
  KvDbIdPair copy(id);
  withShortMemory(
      random,
      [&] {
        const KvDbIdMappingPtr map = KvDbIdMapping::createObject();
        database->deepCloneObjects({id}, database->getModelSpaceId(), *map);
        map->lookup(copy);
      },
      [&](bool hasFailed) {
        // After a failure the pair may still hold the copy of an earlier attempt, so there is
        // nothing to compare.
        if (hasFailed) return;
        EXPECT_TRUE(kvdbCompareRbChains(openAs(copy.value())->createXrecord(L"NOTE")->rbChain(), values));
      },
      10000);
}

} // namespace
