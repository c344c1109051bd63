// An office's project: sheets and plans in several folders, whose files have equal names.
#include "ApLongTransactions.h"
#include "DbDimStyleTable.h"
#include "DbIdMapping.h"
#include "DbViewport.h"
#include "Pictures.h"
#include "Purging.h"
#include "TestXrefs.h"

namespace {

// Each folder has a plan that contains the xref "base", which contains the xref "grid".
class Project : public TestXrefs {
protected:
  // Writes files of equal names into three folders and makes "sheets/sheet" the host drawing.
  // Within a folder, plan contains base and base contains grid, so they are written from the
  // inside out. The tests attach plans from the other folders, change, purge, save or bind the
  // sheet, and compare pictures before and after. Since equal names stand for different files, a
  // picture shows at once if an xref was resolved in the wrong folder. The sheet has "base" and
  // "grid" beside it, but no plan.
  Project() {
    int number = 0;
    for (const std::string place : {"survey", "house", "sheets"}) {
      std::filesystem::create_directories(folder / place);
      // The numbers run from 1 to 9: survey has 1 to 3, house 4 to 6 and sheets 7 to 9, each in
      // the order grid, base, plan. A line that ends at x = 5 therefore comes from house/base.
      writeDrawing(place, "grid", ++number, "");
      writeDrawing(place, "base", ++number, "grid");
      writeDrawing(place, "plan", ++number, "base");
    }
    std::filesystem::remove(folder / "sheets" / "plan.dwg");
    database->setFilename(pathOf("sheets/sheet"));
  }

  // The line ends at (number, 10), so that each drawing can be recognised in the picture. It is on the layer "Walls",
  // and others are on the layers of the same name of all xrefs that the drawing contains.
  void writeDrawing(const std::string& place, const std::string& name, int number, const std::string& inner,
                    const std::string& innerFile = "") {
    const KvDbDatabasePtr drawing = newSite(static_cast<KvInt16>(number));
    // The drawing needs its name before the inner xref is attached, so that "grid" or "base" is
    // taken from its own folder and not from that of another plan.
    drawing->setFilename(pathOf(place + "/" + name));
    if (!inner.empty()) {
      attach(drawing, inner, false, innerFile);
      EXPECT_EQ(KvDbXRefMan::loadAll(drawing), eOk);
    }
    // The names are read after loading, so they include those of nested xrefs. The plan of survey
    // gets lines on "base|Walls" and "grid|Walls" besides its own "Walls".
    for (const std::string& layer : namesIn(drawing->getLayerTableId())) {
      const KvDbLinePtr line = KvDbLine::createObject();
      line->setEndPoint({double(number), 10, 0});
      openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())->appendKvDbEntity(line);
      EXPECT_EQ(line->setLayer(wide(layer)), eOk);
    }
    write(place + "/" + name, drawing);
  }

  // Counts the blocks that were inserted, so that each gets a name of its own: "part1", "part2"
  // and so on.
  int numParts = 0;

  // Loads all xrefs. Follows the advice in the warnings, so that each plan shows what is beside it.
  void loadAll() {
    EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
    // One xref is renamed in each round, since a new name can settle several warnings. The limit
    // of eight rounds keeps the test from running forever; warnings that are left then fail the
    // check at the end.
    for (int n = 1; n < 9 && !services.warnings.empty(); ++n) {
      // Takes the first warning and empties the list, so that the next round sees only what the
      // new attempt reports.
      const KvString text = std::exchange(services.warnings, {})[0].second;
      const int start = KvString(L"Reference ").getLength();
      // The block's name is the text between "Reference " and " shows ". If that is "base" in the
      // first round, the block becomes "other 1" and the name "base" is free for the xref of
      // another plan.
      block(text.mid(start, text.find(L" shows ") - start).toUtf8())->setName(KvString().format(L"other %d", n));
      // The xrefs have to be loaded afresh, because nested ones are matched to blocks by name
      // during loading.
      KvDbXRefMan::unloadAll(database);
      EXPECT_EQ(KvDbXRefMan::loadAll(database, false), eOk);
    }
    EXPECT_TRUE(services.warnings.empty());
  }

  void attachPlans() {
    // The sheet's own base comes first. The plans of house and survey bring a "base" and a "grid"
    // of their own, so the three compete for the same names until loadAll() has renamed some.
    attach(database, "base");
    for (const std::string place : {"house", "survey"}) attach(database, place, false, "../" + place + "/plan");
    loadAll();
  }

  // Without colours, which the sheet can change.
  static Picture linesOf(KvDbDatabase* drawing) {
    EXPECT_EQ(KvDbXRefMan::loadAll(drawing), eOk);
    Picture lines = pictureOf(drawing);
    for (DrawnLine& line : lines) line.stroke = {};
    return lines;
  }
  Picture linesOf(const std::vector<std::string>& files) { // one after the other
    Picture all;
    for (const std::string& name : files) {
      const Picture lines = linesOf(services.readFile(pathOf(name)));
      all.insert(all.end(), lines.begin(), lines.end());
    }
    return all;
  }

  std::vector<Picture> views() const { // what each viewport that was added shows
    std::vector<Picture> pictures;
    // A width of 1 is the mark that addViewport() sets. It leaves out other viewports of the paper
    // space.
    for (const KvDbEntityPtr entity : openAs<KvDbBlockTableRecord>(database->getPaperSpaceId())->entities())
      if (const KvDbViewportPtr viewport = KvDbViewport::cast(entity); !viewport.isNull() && viewport->width() == 1)
        pictures.push_back(pictureOf(database, viewport->objectId()));
    return pictures;
  }
  void addViewport(const KvDbObjectIdArray& frozen) const {
    const KvDbViewportPtr viewport = KvDbViewport::createObject();
    openAs<KvDbBlockTableRecord>(database->getPaperSpaceId())->appendKvDbEntity(viewport);
    viewport->setWidth(1);
    viewport->setHeight(1);
    viewport->freezeLayersInViewport(frozen);
  }

  // Checks the whole content of an xref out and in again without a change between the two.
  // Whatever differs afterwards was caused by the edit itself.
  void editInPlace(const std::string& name) const {
    KvApLongTransactionManager* const edits = kvapLongTransactionManager();
    KvDbObjectIdArray ids;
    for (const KvDbObjectId& id : block(name)->ids()) ids.append(id);
    KvDbObjectId edit;
    EXPECT_EQ(edits->checkOut(edit, ids, database->getModelSpaceId(), *KvDbIdMapping::createObject()), eOk) << name;
    EXPECT_EQ(edits->checkIn(edit, *KvDbIdMapping::createObject()), eOk) << name;
  }

  // The drawing that was read gets the former name back, because relative paths of xrefs start
  // from its folder. The xrefs are not loaded in it, and ids and pointers from before belong to
  // the old database.
  void reopen(const KvDbWriteOptions& options = {}) {
    const KvString name = database->getFilename();
    database = throughFile(database, options);
    database->setFilename(name);
  }
};

TEST_F(Project, looksTheSameWhateverIsDoneToTheSheet) {
  attachPlans();
  EXPECT_TRUE(samePictures(linesOf({"sheets/base", "house/plan", "survey/plan"}), linesOf(database)));
  KvDbObjectIdArray frozen;
  // Each layer gets a colour of its own, beginning with 31. Those with an odd number are frozen in
  // the first viewport, which is every second layer, so a lost or exchanged layer setting changes
  // one of the views.
  KvInt16 color = 30;
  for (const std::string& name : layers()) {
    layer(wide(name).c_str())->setColorIndex(++color);
    if (color % 2) frozen.append(layer(wide(name).c_str())->objectId());
  }
  addViewport(frozen);
  addViewport({});
  const std::vector<Picture> before = views();
  // Makes sure that the freezing has an effect. Otherwise the comparisons below would pass without
  // testing it.
  EXPECT_LT(before[0].size(), before[1].size());
  Names names = layers();
  // Refers to "names" and "database" as they are at the time of the call. The test replaces both
  // later, and the check then applies to the new ones.
  const auto expectSame = [&](const std::string& when) {
    const std::vector<Picture> now = views();
    // The loop below uses the same index for both lists, so a different number of views must end
    // the check here.
    ASSERT_EQ(now.size(), before.size()) << when;
    for (size_t i = 0; i < now.size(); ++i) EXPECT_TRUE(samePictures(before[i], now[i])) << when << " view " << i;
    EXPECT_EQ(layers(), names) << when;
    expectSound(database);
  };

  for (const bool usesGraph : {false, true})
    for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
      purgeAll(database, usesGraph);
      expectSame("purged");
      reopen({type});
      // After reopening, the xrefs are not loaded. The purge has to keep their layers, whose
      // colours and freezing exist only in the sheet, although nothing visible uses them at the
      // moment.
      purgeAll(database, usesGraph);
      reopen({type});
      EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
      expectSame("purged without the plans");
    }
  // Keeps the original sheet alive, since "database" is replaced by the copy for a while so that
  // views() and layers() look at that one.
  const KvDbDatabasePtr sheet = database;
  for (const bool isLoaded : {true, false}) {
    if (!isLoaded) reopen();
    const KvDbDatabasePtr copy = database->wblock(), other = services.createDatabase();
    // This drawing lies in another folder than the sheet. The relative paths of the xrefs must be
    // adapted on insertion, or they would lead to the files of equal names in "house".
    other->setFilename(pathOf("house/other"));
    other->insert(KvGeMatrix3d(), database);
    database = copy;
    database->setFilename(sheet->getFilename());
    EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
    expectSame("written out");
    EXPECT_EQ(KvDbXRefMan::loadAll(other), eOk);
    // Compared with the second view, in which no layer is frozen.
    EXPECT_TRUE(samePictures(before[1], pictureOf(other))) << "inserted";
    database = sheet;
  }
  for (const std::string name : {"survey", "base"}) {
    editInPlace(name);
    expectSame("edited " + name);
    const KvDbDatabasePtr xref(block(name)->xrefDatabase());
    // Writes the edited xref over its own file and opens the sheet anew, so that the result is
    // read from the disk and not from memory.
    xref->save(xref->getFilename(), true);
    reopen();
    EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
    expectSame("saved " + name);
  }
  for (const std::string name : {"house", "survey"}) EXPECT_EQ(KvDbXRefMan::bind(block(name)), eOk);
  EXPECT_EQ(KvDbXRefMan::bind(block("other 1")), eOk);
  // The exchange empties the set while its former content is walked through. Each name must
  // contain a bar, which becomes "$0$": "base|Walls" is expected as "base$0$Walls". This covers
  // the nested xrefs as well, as they are bound with their plans.
  for (const std::string& name : std::exchange(names, {}))
    names.insert(std::string(name).replace(name.find('|'), 1, "$0$"));
  expectSame("bound");
  purgeAll(database);
  reopen();
  expectSame("bound and opened");
}

TEST_F(Project, losesAPlanThatNothingInserts) {
  attach(database, "survey", false, "../survey/plan");
  for (const bool isLoaded : {true, false})
    for (const bool usesGraph : {false, true}) {
      EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
      // A reopened sheet has the same xrefs, but unloaded. The purge has to remove them in both
      // states.
      if (!isLoaded) reopen();
      expectStepsUndone({[&] {
        // The reference to the plan is the first entity of the model space. Once it is erased,
        // nothing refers to the plan or to the xrefs in it.
        EXPECT_EQ(openAs(openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->newIterator()->objectId())->erase(),
                  eOk);
        purgeAll(database, usesGraph);
      }});
      EXPECT_EQ(picture(), "") << isLoaded << usesGraph;
      database->undo();
    }
}

TEST_F(Project, keepsAPlanWhoseLayerTheSheetUses) {
  attach(database, "survey", false, "../survey/plan");
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  const KvDbBlockTableRecordPtr space = openAs<KvDbBlockTableRecord>(database->getModelSpaceId());
  // No reference shows the plan any more. The line's layer alone has to keep it.
  EXPECT_EQ(openAs(space->newIterator()->objectId())->erase(), eOk);
  const KvDbLinePtr line = KvDbLine::createObject();
  space->appendKvDbEntity(line);
  EXPECT_EQ(line->setLayer(L"survey|Walls"), eOk);
  for (const bool isLoaded : {true, false}) {
    // In the second pass the layer is known only from the sheet. The purges must come to the same
    // result without the xref's drawing.
    if (!isLoaded) KvDbXRefMan::unloadAll(database);
    for (const bool usesGraph : {false, true}) {
      purgeAll(database, usesGraph);
      EXPECT_EQ(line->layer(), L"survey|Walls") << isLoaded << usesGraph;
    }
    KvDbXRefManExt::purgeUnreferencedXrefs(database);
    EXPECT_EQ(line->layer(), L"survey|Walls") << isLoaded;
  }
  // The counter-check: without the line, the layer has no user and the purge removes it.
  EXPECT_EQ(line->erase(), eOk);
  purgeAll(database);
  EXPECT_EQ(layers().count("survey|Walls"), 0u);
}

TEST_F(Project, keepsANestedXrefWhoseLayerTheSheetUses) {
  attach(database, "survey", false, "../survey/plan");
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  const KvDbLinePtr line = KvDbLine::createObject();
  openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(line);
  EXPECT_EQ(line->setLayer(L"base|Walls"), eOk);
  // "base" came into the sheet through the plan that is detached here. It has to stay as an xref
  // of its own, because the line uses one of its layers.
  expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefMan::detach(block("survey")), eOk); }});
  EXPECT_EQ(line->layer(), L"base|Walls");
  expectSound(database);
  expectNoLooseIds();
  // The nested xref must still be loadable without its plan, so its path has to be valid from the
  // sheet.
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  EXPECT_EQ(line->layer(), L"base|Walls");
  EXPECT_EQ(line->erase(), eOk);
  KvDbXRefManExt::purgeUnreferencedXrefs(database);
  EXPECT_EQ(blocks(), Names{});
}

// Files of this version do not say which xrefs an xref contains.
TEST_F(Project, keepsItsColoursWhenAnOldFileIsPurged) {
  attach(database, "survey", false, "../survey/plan");
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  // This colour is set in the sheet and is in none of the files. If a purge removed a layer,
  // loading would bring it back with another colour and change the picture.
  for (const std::string& name : layers()) layer(wide(name).c_str())->setColorIndex(5);
  const Picture before = pictureOf(database);
  const std::function<void()> ways[] = {[&] { purgeAll(database); }, [&] { purgeAll(database, true); },
                                        [&] { KvDbXRefManExt::purgeUnreferencedXrefs(database); }};
  for (const auto& purge : ways) {
    // Each way begins with unloaded xrefs, so the purge has to decide without knowing which blocks
    // belong to the plan.
    reopen({KvDb::kDxf, KvDb::vAC12});
    purge();
    EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
    EXPECT_TRUE(samePictures(before, pictureOf(database)));
  }
}

TEST_F(Project, findsADrawingAgainThatIsMissingForADay) {
  const auto rename = [&](const char* from, const char* to) {
    std::filesystem::rename(folder / "survey" / from, folder / "survey" / to);
  };
  const auto newSheet = [&] {
    database = services.createDatabase();
    database->setFilename(pathOf("sheets/sheet"));
    database->setVISRETAIN(false); // else it keeps the colours of the namesake
    attach(database, "survey", false, "../survey/plan");
  };
  newSheet();
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  const Picture whole = pictureOf(database);
  // In the first pass the sheet's folder has another "base" that can be found in place of the
  // missing one. In the second there is none, and loading has to report the missing file.
  for (const bool hasNamesake : {true, false}) { // beside the sheet
    if (!hasNamesake) std::filesystem::remove(folder / "sheets" / "base.dwg");
    for (const bool isNew : {false, true}) {
      SCOPED_TRACE(testing::Message() << hasNamesake << isNew);
      newSheet();
      // A sheet that is not new has been loaded and saved while the files were complete. A new one
      // meets the missing file at its first load.
      if (!isNew) {
        EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
        reopen();
      }
      rename("base.dwg", "away.dwg");
      // With the namesake, loading succeeds but shows the wrong drawing for that day. This must
      // not be recorded as the place of the xref.
      EXPECT_EQ(KvDbXRefMan::loadAll(database), hasNamesake ? eOk : eFileNotFound);
      if (!hasNamesake) {
        // The plan is bound while its nested xref is missing. "base" must remain an xref that can
        // be loaded later.
        EXPECT_EQ(KvDbXRefMan::bind(block("survey")), eOk);
      }
      rename("away.dwg", "base.dwg");
      reopen();
      // The path must lead to the survey's folder, seen from that of the sheet, even though the
      // file was not there or another one was shown.
      EXPECT_EQ(block("base")->pathName(), L"..\\survey\\base.dwg");
      EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
      EXPECT_TRUE(samePictures(whole, pictureOf(database)));
    }
  }
}

TEST_F(Project, isWholeOnTheDayAfterAPlanCouldNotBeReloaded) {
  const std::filesystem::path plan = folder / "survey" / "plan.dwg", kept = folder / "kept.dwg";
  std::filesystem::copy_file(plan, kept);
  events.raise = [] { throw std::runtime_error("out of time"); };
  // The plan is missing, is cut off in the middle, or its loading is interrupted by an exception.
  // The counter makes the first event throw what "raise" contains.
  const std::function<void()> problems[] = {
      [&] { std::filesystem::remove(plan); },
      [&] { std::filesystem::resize_file(plan, std::filesystem::file_size(plan) / 2); },
      [&] { events.untilThrow = 1; },
  };
  attach(database, "survey", false, "../survey/plan");
  const Picture whole = linesOf(database);
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
    for (const auto& fail : problems) {
      SCOPED_TRACE(testing::Message() << type << " " << &fail - problems);
      expectStepsUndone({[&] { KvDbXRefMan::unloadAll(database); },
                         [&] {
                           fail();
                           // The first two problems give an error code and the third an exception.
                           // Either is accepted here; what counts is the state of the sheet
                           // afterwards.
                           try {
                             EXPECT_NE(KvDbXRefMan::loadAll(database, false), eOk);
                           } catch (const std::runtime_error&) {
                           }
                         }});
      std::filesystem::copy_file(kept, plan, std::filesystem::copy_options::overwrite_existing);
      // The sheet is saved in its state after the failure. Read again with the plan back in place,
      // it must show everything.
      reopen({type});
      EXPECT_TRUE(samePictures(whole, linesOf(database)));
    }
}

TEST_F(Project, showsTheNewSurveyAsSoonAsItsPlansDo) {
  // The year serves as the number in the drawing, so lines of the survey end at x = 23 or 24 and
  // the picture tells which file is shown.
  for (const int year : {23, 24}) writeDrawing("survey", std::to_string(year), year, "");
  const auto writePlans = [&](const std::string& year) {
    for (const std::string name : {"north", "south"})
      writeDrawing("house", name, name == "north" ? 1 : 2, "ground", "../survey/" + year);
  };
  writePlans("23");
  for (const std::string name : {"north", "south"}) attach(database, name, false, "../house/" + name);
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  layer(L"ground|Walls")->setColorIndex(5);
  for (const bool staysOpen : {false, true}) {
    // The first pass changes the plans from 23 to 24 and opens the sheet anew; the second changes
    // them back and only unloads the xrefs. Both plans change together, so no warning is due, and
    // the path that the sheet remembers for "ground" must give way.
    writePlans(staysOpen ? "23" : "24");
    staysOpen ? KvDbXRefMan::unloadAll(database) : reopen();
    EXPECT_EQ(KvDbXRefMan::loadAll(database, false), eOk);
    EXPECT_TRUE(services.warnings.empty());
    EXPECT_TRUE(samePictures(linesOf({"house/north", "house/south"}), linesOf(database))) << staysOpen;
    EXPECT_EQ(layer(L"ground|Walls")->colorIndex(), 5);
  }
  writePlans("24"); // and they are reloaded one after the other
  // North now wants survey 24 while South, still loaded from before, wants 23. One block cannot
  // show both, hence the one warning.
  reload("north");
  EXPECT_EQ(std::exchange(services.warnings, {}).size(), 1u); // the other one still refers to the old survey
  const Picture before = linesOf(database);
  // With this reload both plans agree again, and "ground" has to change to 24. Its colour from the
  // sheet must survive, and an undo must bring back the mixed state.
  expectStepsUndone({[&] { reload("south"); }});
  EXPECT_TRUE(services.warnings.empty());
  EXPECT_TRUE(samePictures(linesOf({"house/north", "house/south"}), linesOf(database)));
  EXPECT_EQ(layer(L"ground|Walls")->colorIndex(), 5);
  database->undo();
  EXPECT_TRUE(samePictures(before, linesOf(database)));
}

TEST_F(Project, looksForNestedXrefsWhereTheirPlansHaveThemNow) {
  writeDrawing("house", "south", 1, "ground", "../survey/grid");
  // The block is called "north", but it shows the file of south. This brings "ground" into the
  // block table before the block "south" is added.
  attach(database, "north", false, "../house/south");
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  attach(database, "south", false, "../house/south"); // after "ground" in the block table
  EXPECT_EQ(KvDbXRefMan::loadAll(database), eOk);
  EXPECT_EQ(KvDbXRefMan::detach(block("north")), eOk);
  // The file that "ground" refers to in the sheet is gone, and only the new south says where it is
  // now. South therefore has to be read before "ground" is looked for, although it comes later in
  // the table.
  std::filesystem::rename(folder / "survey" / "grid.dwg", folder / "survey" / "new.dwg");
  writeDrawing("house", "south", 1, "ground", "../survey/new");
  KvDbXRefMan::unloadAll(database);
  EXPECT_EQ(KvDbXRefMan::loadAll(database, false), eOk);
  EXPECT_TRUE(services.warnings.empty());
  EXPECT_TRUE(samePictures(linesOf({"house/south"}), linesOf(database)));
}

TEST_F(Project, copiesOfXrefsShowTheFilesBesideTheirDrawing) {
  const std::function<void(KvDbDatabase*)> ways[] = {
      [&](KvDbDatabase* plan) { database->insert(KvGeMatrix3d(), plan); },
      [&](KvDbDatabase* plan) { insert(database->insert(wide("part" + std::to_string(++numParts)), plan)); },
      [&](KvDbDatabase* plan) {
        const KvDbDatabasePtr part = plan->wblock();
        // The drawing that was written out gets the name of the plan, because its relative paths
        // start from the plan's folder.
        part->setFilename(plan->getFilename());
        database->insert(KvGeMatrix3d(), part);
      },
      [&](KvDbDatabase* plan) {
        KvDbObjectIdArray ids;
        for (const KvDbObjectId& id : openAs<KvDbBlockTableRecord>(plan->getModelSpaceId())->ids()) ids.append(id);
        // Existing records of the sheet win over equal names in the plan. For xrefs this would
        // show the wrong file, which is why a warning is expected below.
        plan->wblockCloneObjects(ids, database->getModelSpaceId(), *KvDbIdMapping::createObject(), KvDb::kDrcIgnore);
      }};
  const Picture house = linesOf({"house/plan"}), both = linesOf({"house/plan", "survey/plan"});
  for (const auto& way : ways) {
    SCOPED_TRACE(&way - ways);
    database = services.createDatabase();
    database->setFilename(pathOf("sheets/sheet"));
    way(services.readFile(pathOf("house/plan")));
    EXPECT_TRUE(services.warnings.empty());
    EXPECT_TRUE(samePictures(house, linesOf(database)));
    // Opens an undo record, so that the insertion with the conflicting names can be taken back as
    // a whole.
    database->startUndoRecord();
    way(services.readFile(pathOf("survey/plan")));
    ASSERT_EQ(std::exchange(services.warnings, {}).size(), 2u); // about "base" and "grid"
    database->undo();
    // Once the xrefs from house have other names, "base" and "grid" are free. The same insertion
    // must then succeed without a warning and show both plans.
    for (const std::string name : {"base", "grid"}) block(name)->setName(wide("other " + name));
    way(services.readFile(pathOf("survey/plan")));
    EXPECT_TRUE(services.warnings.empty());
    EXPECT_TRUE(samePictures(both, linesOf(database)));
  }
}

} // namespace
