// Layer states and filters of drawings that other programs wrote.
#include "RealDrawings.h"

#include "DbDictionary.h"
#include "DbLayerStateManager.h"
#include "DbLayerTableRecord.h"
#include "DbSymbolTable.h"
#include "DbXrecord.h"
#include "LyLayerFilterManager.h"
#include "ResBuf.h"
#include "SameDrawings.h"

namespace {

// The xrecords and dictionaries below an object, by their paths.
using Stored = std::map<std::string, KvResBufPtr>;
// Walks down recursively and builds paths such as "/A/B". An entry that is no xrecord gets a null
// chain, so that its presence is still compared later.
void collect(const KvDbObject* owner, const std::string& path, Stored& found) {
  const auto visit = [&](const KvDbDictionary* dictionary) {
    for (const KvDbDictionaryIterator& entry : *dictionary) {
      const KvDbObjectPtr object = entry.getObject();
      const std::string itsPath = path + "/" + entry.name().toUtf8();
      const KvDbXrecordPtr xrecord = KvDbXrecord::cast(object);
      found[itsPath] = xrecord.isNull() ? KvResBufPtr() : xrecord->rbChain();
      if (!object.isNull()) collect(object, itsPath, found);
    }
  };
  if (const KvDbDictionaryPtr own = KvDbDictionary::cast(owner); !own.isNull()) visit(own);
  // An object of whatever class may have an extension dictionary, so this is looked at in addition
  // to the object's own entries.
  if (const KvDbDictionaryPtr extension = owner->extensionDictionary().openObject(); !extension.isNull())
    visit(extension);
}
Stored storedIn(const KvDbDatabase* drawing) {
  Stored found;
  collect(drawing->getLayerTableId().safeOpenObject(), "", found);
  return found;
}

// Runs the filter on each layer only to see that it copes; the answers are dropped. Returns the
// number of filters in the tree, so a root with two plain children gives 3.
int filterLayers(const KvDbDatabase* drawing, const KvLyLayerFilter* filter) {
  int number = 1;
  for (const KvDbLayerTableRecordPtr layer : KvDbSymbolTablePtr(drawing->getLayerTableId().safeOpenObject())->records())
    (void)filter->filter(layer);
  for (const KvLyLayerFilterPtr& each : filter->getNestedFilters()) number += filterLayers(drawing, each);
  return number;
}

TEST_F(RealDrawings, keepTheirLayerStatesAndFilters) {
  services.stepsKept = 10;
  int numStates = 0, numFilters = 0;
  for (const char* extension : {".dwg", ".dxf"})
    for (const RealDrawing& real : all(extension)) {
      SCOPED_TRACE(real.name);
      const KvDbDatabasePtr drawing = services.readFile(streamOf(real.bytes()).get());
      const Stored stored = storedIn(drawing);
      // Nothing is stored below the layer table, so there is nothing to compare.
      if (stored.empty()) continue;
      KvLyLayerFilterPtr root, current;
      EXPECT_EQ(kvlyGetLayerFilterManager(drawing)->load(root, current), eOk);
      numFilters += filterLayers(drawing, root);
      KvDbLayerStateManager* const states = drawing->getLayerStateManager();
      KvArray<KvString> names;
      (void)states->getLayerStateNames(names); // many drawings have none
      // Taken before the first restore; after the loop, undo must have led back to exactly this
      // image.
      const DrawingImage before(drawing, KvDbFiler::kPageFiler);
      for (const KvString& name : names) {
        ++numStates;
        // Either answer is fine here, as nobody knows whether the drawing still matches its state.
        states->compareLayerStateToDb(name);
        drawing->startUndoRecord();
        EXPECT_EQ(states->restoreLayerState(name), eOk) << name.toUtf8();
        // A restore that changed nothing may leave no step to undo.
        if (drawing->hasUndo()) drawing->undo();
      }
      EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing, KvDbFiler::kPageFiler)));
      // The file type stays, and so does the version unless it is older than vAC15, which is then
      // used instead.
      const KvDb::DwgVersion version = std::max(drawing->originalFileVersion(), KvDb::vAC15);
      const KvDbDatabasePtr saved = throughFile(drawing, {drawing->originalFileType(), version});
      const Stored again = storedIn(saved);
      // Equal sizes, together with the search for each old path below, also rule out added
      // entries.
      EXPECT_EQ(again.size(), stored.size());
      // The check with contains() comes first because at() throws for a missing path.
      for (const auto& [path, items] : stored)
        EXPECT_TRUE(again.contains(path) && kvdbCompareRbChains(items, again.at(path))) << path;
    }
  std::printf("%d states, %d filters\n", numStates, numFilters);
  // Without this the test would also pass on a set of drawings that has no states at all.
  EXPECT_GT(numStates, 0);
}

} // namespace
