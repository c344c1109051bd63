// Xrefs whose files have valid CRCs, but invalid contents.
#include "Blocks/EntityContainer.h"
#include "DwgFiles.h"
#include "TestXrefs.h"
#include <fstream>

namespace {

struct DamagedXrefs : TestXrefs {
  // Puts a copy of the impostor's record under the victim's handle, so whatever points at the
  // victim now reaches another kind of object. A failed assertion leaves only this helper, and the
  // test goes on.
  void loadSiteWith(const KvDbObjectId& impostor, const KvDbObjectId& victim) {
    FileParts parts(fileOf(site, {}));
    ASSERT_TRUE(parts.putCopy(parts.recordOf(impostor), victim.getHandle()));
    // The temporary stream closes at the end of the statement, so the whole file is on disk before
    // it is loaded.
    std::ofstream(folder / "Site.dwg", std::ios::binary) << parts.file();
    attachAndLoad("Site");
  }
  // Binds the damaged reference, then clears the history so that only the bound state is left to
  // be written as DWG and DXF.
  void expectBoundAndSaved(bool asInserted = false) {
    expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefMan::bind(block("Site"), asInserted), eOk); }});
    database->clearUndo();
    for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
      EXPECT_EQ(failureOf([&] { throughFile(database, {type}); }), "") << type;
  }

  // The two ids below are read from this drawing, so it has to be declared first.
  const KvDbDatabasePtr site = newSite();
  const KvDbObjectId door = KvDbSymUtil::getBlockId(L"Door", site);
  const KvDbObjectId line = *openAs<KvDbBlockTableRecord>(site->getModelSpaceId(), KvDb::kForRead)->ids().begin();
};

TEST_F(DamagedXrefs, whatIsNoEntityIsNotShown) {
  loadSiteWith(site->getLayerZeroId(), line);
  EXPECT_EQ(services.warnings.size(), 1u);
  EXPECT_EQ(shownBy(block("Site")), "Site|Door ");
  expectBoundAndSaved();
}

TEST_F(DamagedXrefs, anInsertWithoutABlockIsBoundWithAnEmptyOne) {
  openAs<KvDbBlockTableRecord>(site->getModelSpaceId())->appendKvDbEntity(KvDbBlockReference::createObject());
  write("Site", site);
  attachAndLoad("Site");
  expectBoundAndSaved();
  EXPECT_TRUE(shownBy(block("Site")).starts_with("Site$0$Walls Site$0$Door *U")) << shownBy(block("Site"));
}

TEST_F(DamagedXrefs, twoBlocksWithOneNameAndOneEntityLeaveNoLooseId) {
  // The handle of the ByLayer linetype now leads to a second block record named Door, which claims
  // the same entity as the first.
  loadSiteWith(door, site->getLinetypeByLayerId());
  expectBoundAndSaved(true);
}

TEST_F(DamagedXrefs, aFalseSequenceEndIsReplacedInFiles) {
  KvDb2dPolylinePtr outline = KvDb2dPolyline::createObject();
  outline->appendVertex(KvDb2dVertex::createObject());
  const KvDbObjectId id = openAs<KvDbBlockTableRecord>(site->getModelSpaceId())->appendKvDbEntity(outline);
  outline.release(); // creates the end of the sequence
  outline = id.safeOpenObject();
  // What follows the only vertex is the end of the sequence; a line takes its place there.
  loadSiteWith(line, implOf<KvDbEntityImpl>(outline)->entContainer()->entNext(outline->vertexIterator()->objectId()));
  expectBoundAndSaved();
}

TEST_F(DamagedXrefs, aLayerThatPointsAtModelSpaceDoesNotBringItAlong) {
  // Group code 340 is a hard pointer, the kind that cloning a layer follows to its target.
  EXPECT_EQ(openAs(KvDbSymUtil::getLayerId(site.get(), L"Walls"))
                ->createXrecord(L"SPACE")
                ->setFromRbChain(KvResBuf::newRb(340, site->getModelSpaceId())),
            eOk);
  write("Site", site);
  attachAndLoad("Site");
  // Model space must still be an object of the reference and not one that was moved to the host.
  EXPECT_EQ(block("Site")->xrefDatabase()->getModelSpaceId().safeOpenObject()->objectId().originalDatabase(),
            block("Site")->xrefDatabase());
  EXPECT_EQ(shownBy(block("Site")), "Site|Walls Site|Door ");
  expectBoundAndSaved();
}

TEST_F(DamagedXrefs, aNestedReferenceThatALayerPointsAtIsLoaded) {
  EXPECT_EQ(openAs(KvDbSymUtil::getLayerId(site.get(), L"Walls"))
                ->createXrecord(L"NESTED")
                ->setFromRbChain(KvResBuf::newRb(340, attach(site, "Inner"))),
            eOk);
  write("Inner", newSite());
  write("Site", site);
  attach(database, "Site");
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  // The nested block itself belongs to the host, while its layers and blocks carry its prefix.
  EXPECT_FALSE(block("Inner")->isDependent());
  EXPECT_EQ(shownBy(block("Inner")), "Inner|Walls Inner|Door ");
}

} // namespace
