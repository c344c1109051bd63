/*
 * Tests layer filters from the parsing of their expressions to their storage in a drawing. A
 * manager loads a tree of filters together with the current one, the tests change that tree in
 * memory, and saving writes it back to the drawing. Most checks turn the results into text, either
 * the names of the layers that a filter picks or the nested names of a whole tree. The tests also
 * cover undo, files, copies between drawings, filters whose class is not loaded, the older form of
 * filters, and damaged records.
 */
#include "DbBlockTableRecord.h"
#include "DbLayerTable.h"
#include "DbLine.h"
#include "DbViewport.h"
#include "DbXrecDxfFiler.h"
#include "Dictionaries/DbXrecordImpl.h"
#include "Files.h"
#include "LayerStates/LyLayerFilterManagerImpl.h"
#include "TestLayerStates.h"

namespace {

// Adds nothing to its base class but a name of its own. It is known between rxInit and rxUninit,
// which lets a test read a drawing without it.
class FilterOfApplication : public KvLyLayerFilter { // its module is not always loaded
  KV_DECLARE_MEMBERS(FilterOfApplication);
};
KV_CONS_DEFINE_MEMBERS(FilterOfApplication, KvLyLayerFilter, KvRxObjectImpl<FilterOfApplication>);

struct Filters : LayerStates {
  Filters() : manager(kvlyGetLayerFilterManager(database)) {}

  // Lists the layers in the order of the table with a space after each name, so expected texts end
  // with a space and no match gives an empty text.
  std::string chosenBy(const KvLyLayerFilter* filter) const {
    std::string text;
    for (const KvDbLayerTableRecordPtr layer :
         KvDbSymbolTablePtr(database->getLayerTableId().safeOpenObject())->records())
      if (filter->filter(layer)) text += layer->getName().toUtf8() + " ";
    return text;
  }
  static KvLyLayerFilterPtr filterFor(const KvChar* name, const KvChar* expression) {
    const KvLyLayerFilterPtr filter = KvLyLayerFilter::createObject();
    EXPECT_TRUE(filter->setName(name));
    EXPECT_EQ(filter->setFilterExpression(expression), eOk);
    return filter;
  }
  // Writes a filter as its name, with an exclamation mark if it is current, and its nested filters
  // in parentheses. Each nested one is followed by a space, and the last space becomes the closing
  // parenthesis: "All(A B! " turns into "All(A B!)". Filters without nested ones return early, as
  // otherwise the opening parenthesis would be overwritten.
  static std::string describe(const KvLyLayerFilter* filter, const KvLyLayerFilter* current) {
    std::string text = filter->name().toUtf8() + (filter == current ? "!" : "");
    if (filter->getNestedFilters().isEmpty()) return text;
    text += "(";
    for (const KvLyLayerFilterPtr& each : filter->getNestedFilters()) text += describe(each, current) + " ";
    text.back() = ')';
    return text;
  }
  // Loads the tree anew, so it shows what is stored. Root and current come from the same load,
  // which is why describe() can compare pointers.
  static std::string treeOf(KvDbDatabase* drawing) {
    KvLyLayerFilterPtr root, current;
    EXPECT_EQ(kvlyGetLayerFilterManager(drawing)->load(root, current), eOk);
    return describe(root, current);
  }

  KvSmartPtr<KvLyLayerFilterManager> manager;
};

TEST_F(Filters, expressionsNameTheLayersThatTheyPick) {
  open(walls)->setColorIndex(1);
  open(walls)->setLineWeight(static_cast<KvDb::LineWeight>(30));
  open(pipes)->setIsFrozen(true);
  open(pipes)->setLinetypeObjectId(linetype(L"Dashed"));
  // An alpha of 128 out of 255 leaves a transparency of 49.8 percent, which the expression below
  // matches as 49.
  KvCmTransparency half;
  half.setAlpha(128);
  EXPECT_EQ(open(pipes)->setTransparency(half), eOk);
  // AND binds more strongly than OR: without brackets the frozen Pipes would also have to be off,
  // so just Walls is left, while the brackets let both through. The lineweight 30 is in hundredths
  // of a millimeter and matches 0.3. In model space the test for VPFROZEN restricts nothing.
  const struct {
    const KvChar* expression;
    const char* layers;
  } cases[] = {{L"", "0 Walls Pipes "},
               {L"NAME==\"*\"", "0 Walls Pipes "},
               {L"NAME == \" wAL* \"", "Walls "},
               {L"name==\"none\"", "0 Walls Pipes "},
               {L"COLOR==\"1\" OR FROZEN==\"true\" AND OFF==\"true\"", "Walls "},
               {L"(COLOR==\"1\" or(FROZEN==\"true\"))and OFF==\"false\"", "Walls Pipes "},
               {L"LINETYPE==\"dashed\"", "Pipes "},
               {L"LINEWEIGHT==\"0.3\"", "Walls "},
               {L"LINEWEIGHT==\"Default\"", "0 Pipes "},
               {L"TRANSPARENCY==\"49\"", "Pipes "},
               {L"(NAME==\"a)\" OR NAME==\"0\")", "0 "},
               {L"VPFROZEN==\"True\"", "0 Walls Pipes "}};
  for (const auto& [expression, layers] : cases)
    EXPECT_EQ(chosenBy(filterFor(L"A", expression)), layers) << KvString(expression).toUtf8();

  const KvLyLayerFilterPtr filter = filterFor(L"A", L"NAME==\"0\"");
  for (const KvChar* wrong :
       {L"NAME", L"NAME==\"0", L"NAME==\"0\" AND", L"()", L"(NAME==\"0\"", L"NAME==\"0\" NAME==\"1\""})
    EXPECT_EQ(filter->setFilterExpression(wrong), eInvalidInput) << KvString(wrong).toUtf8();
  // The refused expressions have left the earlier one in place.
  EXPECT_EQ(filter->filterExpression(), L"NAME==\"0\"");
  // Puts the given number of brackets around one test. The limit is 64 levels.
  const auto nested = [](int levels) {
    return KvString((std::wstring(levels, L'(') + L"A==\"\"" + std::wstring(levels, L')')).c_str());
  };
  EXPECT_EQ(filter->setFilterExpression(nested(64)), eOk);
  EXPECT_EQ(filter->setFilterExpression(nested(65)), eInvalidInput);
  // Each factor doubles the number of terms once the expression is resolved into alternatives of
  // AND terms. 16 factors give 2^16 = 65536, which is still accepted; a 17th would give 131072 and
  // is refused.
  KvString product = L"(A==\"\" OR A==\"\")";
  for (int i = 1; i < 16; ++i) product += L" AND (A==\"\" OR A==\"\")";
  EXPECT_EQ(filter->setFilterExpression(product), eOk);
  EXPECT_EQ(filter->filterExpressionTree()->andTerms().size(), 65536u);
  EXPECT_EQ(filter->setFilterExpression(product + L" AND (A==\"\" OR A==\"\")"), eInvalidInput);
}

TEST_F(Filters, testsOfTheActiveViewportApplyInLayouts) {
  const KvDbViewportPtr viewport = KvDbViewport::createObject();
  openAs<KvDbBlockTableRecord>(database->getPaperSpaceId())->appendKvDbEntity(viewport);
  viewport->downgradeOpen();
  // Leaves model space for the layout, where there is an active viewport whose frozen layers
  // count.
  database->setTILEMODE(false);
  const KvDbObjectId active = database->activeViewportId();
  ASSERT_FALSE(active.isNull());
  openAs<KvDbViewport>(active)->freezeLayersInViewport({walls});
  EXPECT_EQ(chosenBy(filterFor(L"A", L"VPFROZEN==\"True\"")), "Walls ");
  // In a layout a viewport test with an unknown property picks no layer.
  EXPECT_EQ(chosenBy(filterFor(L"A", L"VPUNKNOWN==\"?\"")), "");
}

TEST_F(Filters, nestedFiltersNarrowAndNeverFormACircle) {
  KvLyLayerFilterPtr outer = filterFor(L"outer", L"NAME==\"*a*\"");
  const KvLyLayerGroupPtr group = KvLyLayerGroup::createObject();
  group->addLayerId(pipes);
  group->addLayerId(walls);
  EXPECT_EQ(chosenBy(group), "Walls Pipes ");
  // From here on a layer has to pass the outer filter too. Pipes contains no "a", so Walls
  // remains.
  outer->addNested(group);
  EXPECT_EQ(chosenBy(group), "Walls ");
  // Neither an ancestor nor the filter itself may be nested in it, as parents hold their nested
  // filters and a circle would have no end.
  EXPECT_EQ(errorCodeOf([&] { group->addNested(outer); }), eInvalidInput);
  EXPECT_EQ(errorCodeOf([&] { group->addNested(group); }), eInvalidInput);
  // A nested filter does not keep its parent alive. When the last pointer to the parent goes,
  // parent() becomes null instead of dangling.
  outer.release();
  EXPECT_EQ(group->parent(), nullptr);
  EXPECT_FALSE(group->setName(L"a,b"));
}

TEST_F(Filters, theDrawingKeepsTheTreeWithItsCurrentFilter) {
  EXPECT_EQ(treeOf(database), "All!(All Used Layers)");
  // The standard tree is made up on loading, so a drawing without filters of its own stores
  // nothing.
  EXPECT_TRUE(database->getLayerTableId().safeOpenObject()->extensionDictionary().isNull());
  KvLyLayerFilterPtr root, current;
  EXPECT_EQ(manager->load(root, current), eOk);
  // Grows beyond 5000 characters, so that the comparison after loading would show a text that was
  // cut or put together wrongly.
  KvString expression = L"NAME==\"W*\"";
  while (expression.getLength() < 5000) expression += L" OR NAME==\"Wall*\"";
  const KvLyLayerFilterPtr building = filterFor(L"Building", expression.c_str());
  const KvLyLayerGroupPtr group = KvLyLayerGroup::createObject();
  group->setName(L"Chosen");
  group->addLayerId(walls);
  building->addNested(group);
  root->addNested(building);
  // Has to precede the save, which the undo below takes back.
  database->startUndoRecord();
  manager->save(root, group);
  const std::string tree = "All(All Used Layers Building(Chosen!))";
  EXPECT_EQ(treeOf(database), tree);
  for (const KvDbWriteOptions& form : {KvDbWriteOptions{KvDb::kDwg, KvDb::vAC32}, {KvDb::kDxf, KvDb::vAC32}}) {
    const KvDbDatabasePtr loaded = throughFile(database, form);
    EXPECT_EQ(treeOf(loaded), tree);
    KvLyLayerFilterPtr all, chosen;
    EXPECT_EQ(kvlyGetLayerFilterManager(loaded)->load(all, chosen), eOk);
    // The current filter is the group, so its parent is the filter with the long expression.
    EXPECT_EQ(chosen->parent()->filterExpression(), expression);
  }
  database->undo();
  EXPECT_EQ(treeOf(database), "All!(All Used Layers)");
  database->redo();
  EXPECT_EQ(treeOf(database), tree);
  EXPECT_EQ(manager->load(root, current), eOk);
  EXPECT_EQ(chosenBy(current), "Walls ");
  useLayers();
  const KvDbDatabasePtr copy = database->wblock();
  EXPECT_EQ(treeOf(copy), tree);
  // The group must refer to the layers of the copy now, which is tested by passing it a layer of
  // the copy.
  EXPECT_EQ(kvlyGetLayerFilterManager(copy)->load(root, current), eOk);
  EXPECT_TRUE(current->filter(KvDbLayerTableRecordPtr(KvDbSymUtil::getLayerId(L"Walls", copy.get()).safeOpenObject())));
  // Root and current belong to the copy at this point, so they are loaded again from the first
  // drawing before they are changed.
  EXPECT_EQ(manager->load(root, current), eOk);
  database->startUndoRecord();
  // Index 0 is the filter for used layers, so index 1 is Building. Without it nothing is left to
  // store, and saving erases the extension dictionary.
  root->removeNested(root->getNestedFilters()[1]);
  manager->save(root, root);
  EXPECT_TRUE(database->getLayerTableId().safeOpenObject()->extensionDictionary().isErased());
  database->undo();
  EXPECT_EQ(treeOf(database), tree);
  // An aborted transaction must bring back the stored tree just as undo does.
  database->startTransaction();
  manager->save(root, root);
  database->abortTransaction();
  EXPECT_EQ(treeOf(database), tree);
  EXPECT_EQ(treeOf(throughFile(database, {KvDb::kDwg, KvDb::vAC32})), tree);
}

TEST_F(Filters, groupsFromAnotherDrawingGetTheLayersOfTheSameNames) {
  const KvDbDatabasePtr other = services.createDatabase();
  const KvDbObjectId theirs = addRecord<KvDbLayerTableRecord>(other->getLayerTableId(), L"WALLS");
  KvLyLayerFilterPtr root, current;
  EXPECT_EQ(kvlyGetLayerFilterManager(other)->load(root, current), eOk);
  const KvLyLayerGroupPtr group = KvLyLayerGroup::createObject();
  group->setName(L"Chosen");
  // The group holds ids of the other drawing, one for a layer that exists there alone and one
  // whose name differs from Walls in case.
  group->addLayerId(addRecord<KvDbLayerTableRecord>(other->getLayerTableId(), L"Only there"));
  group->addLayerId(theirs);
  root->addNested(group);
  kvlyGetLayerFilterManager(other)->save(root, group);
  // First the whole tree of the other drawing is saved into this one, then its group is put into
  // this drawing's own tree.
  for (const bool isWholeTree : {true, false}) {
    if (!isWholeTree) {
      EXPECT_EQ(manager->load(root, current), eOk);
      // Index 1 is the group that the first round has stored. It makes way for the foreign one.
      root->removeNested(root->getNestedFilters()[1]);
      root->addNested(group);
    }
    manager->save(root, group);
    for (const KvDbDatabasePtr& drawing : {database, throughFile(database, {})}) {
      KvLyLayerFilterPtr all, chosen;
      EXPECT_EQ(kvlyGetLayerFilterManager(drawing)->load(all, chosen), eOk);
      EXPECT_EQ(chosen->name(), L"Chosen");
      const KvLyLayerGroupPtr own = KvLyLayerGroup::cast(chosen);
      // The layer without a counterpart is dropped, and the other id is replaced by that of the
      // layer with the same name here.
      ASSERT_EQ(own->layerIds().size(), 1u);
      EXPECT_EQ(own->layerIds()[0], KvDbSymUtil::getLayerId(L"Walls", drawing));
    }
    // Saving translates the ids in what it stores, not in the group in memory, which the second
    // round uses again.
    EXPECT_EQ(group->layerIds().size(), 2u);
    EXPECT_EQ(group->layerIds()[1], theirs);
  }
}

TEST_F(Filters, thoseOfUnknownClassesAreKept) {
  FilterOfApplication::rxInit();
  KvLyLayerFilterPtr root, current;
  EXPECT_EQ(manager->load(root, current), eOk);
  const KvLyLayerFilterPtr building = filterFor(L"Building", L"");
  root->addNested(building);
  // One filter sits directly below the root and one inside a filter of a known class, since both
  // places have to survive.
  for (const auto& [parent, name] : {std::pair(root, L"Outer"), {building, L"Inner"}}) {
    const KvLyLayerFilterPtr filter = FilterOfApplication::createObject().get();
    filter->setName(name);
    filter->addNested(filterFor(L"Nested", L"COLOR==\"1\""));
    parent->addNested(filter);
  }
  // Index 2 is Outer, after the used layers and Building, so the current filter is one that cannot
  // be read later.
  manager->save(root, root->getNestedFilters()[2]);
  const std::string file = fileOf(database, {});
  // Everything that may hold an object of the class has to go before the class is unregistered.
  for (KvLyLayerFilterPtr* filter : {&root, &current}) filter->release();
  manager.release();
  database.release();
  FilterOfApplication::rxUninit();

  database = services.readFile(streamOf(file).get());
  manager = kvlyGetLayerFilterManager(database);
  // Without the class its filters are left out of the tree, and as the current one is among them,
  // the root takes its place.
  EXPECT_EQ(treeOf(database), "All!(All Used Layers Building)");
  EXPECT_EQ(manager->load(root, current), eOk);
  root->addNested(filterFor(L"New", L""));
  database->startUndoRecord();
  // Saves twice, as the unread filters must be neither lost nor doubled by a repeated save. Index
  // 1 is Building, which becomes current.
  for (int i = 0; i < 2; ++i) manager->save(root, root->getNestedFilters()[1]);
  const std::string changed = fileOf(database, {});
  manager->save(root, root);
  const std::string withAll = fileOf(database, {});
  const KvDbDatabasePtr other = services.createDatabase();
  kvlyGetLayerFilterManager(other)->save(root, root); // leaves the unread ones where they are
  // Takes back all the saves since the record was started.
  database->undo();
  const std::string undone = fileOf(database, {});
  // With the class known again, the files show whether its filters were kept. The saved trees have
  // Outer ahead of Building, while the undone one has the first order again, with Outer as the
  // current filter.
  FilterOfApplication::rxInit();
  EXPECT_EQ(treeOf(services.readFile(streamOf(changed).get())),
            "All(All Used Layers Outer(Nested) Building!(Inner(Nested)) New)");
  EXPECT_EQ(treeOf(services.readFile(streamOf(withAll).get())),
            "All!(All Used Layers Outer(Nested) Building(Inner(Nested)) New)");
  EXPECT_EQ(treeOf(services.readFile(streamOf(undone).get())),
            "All(All Used Layers Building(Inner(Nested)) Outer!(Nested))");
  FilterOfApplication::rxUninit();
}

TEST_F(Filters, storedObjectsMayOutliveTheDrawing) {
  KvLyLayerFilterPtr root, current;
  EXPECT_EQ(manager->load(root, current), eOk);
  root->addNested(filterFor(L"A", L""));
  manager->save(root, root);
  // Keeps the stored dictionary open beyond the release of the manager and the drawing. The tree
  // in memory depends on neither, so its parent links still hold.
  KvDbObjectPtr stored = openAs<KvDbDictionary>(database->getLayerTableId().safeOpenObject()->extensionDictionary())
                             ->getAt(L"ACLYDICTIONARY", KvDb::kForRead);
  manager.release();
  database.release();
  stored.release();
  EXPECT_TRUE(root->getNestedFilters()[1]->parent() == root);
}

TEST_F(Filters, usedLayersAreKnownAfterACount) {
  const KvDbLinePtr line = KvDbLine::createObject();
  openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(line);
  EXPECT_EQ(line->setLayer(walls), eOk);
  // Index 0 of the tree is the filter for used layers, which relies on this count. Pipes has no
  // entity and is missing from the result.
  openAs<KvDbLayerTable>(database->getLayerTableId(), KvDb::kForRead)->generateUsageData();
  KvLyLayerFilterPtr root, current;
  EXPECT_EQ(manager->load(root, current), eOk);
  EXPECT_EQ(chosenBy(root->getNestedFilters()[0]), "0 Walls ");
}

TEST_F(Filters, oldFiltersBecomeExpressions) {
  // A "*" adds no test, nor does the empty linetype, a comma becomes an OR, and the unit is cut
  // from "0.30 mm". The state 5 has the bits 1 and 4 and gives OFF False and FROZEN True; 0xC03
  // has 1, 2, 0x400 and 0x800 and gives OFF True and PLOTTABLE False.
  const struct {
    const KvChar* values[5]; // layers, colours, linetypes, lineweights, plot styles
    KvInt16 state;
    const KvChar* expression;
  } cases[] = {{{L"A*,B", L"*", L"*", L"*", L"*"}, 0, L"(NAME==\"A*\" OR NAME==\"B\")"},
               {{L"*", L"1", L"", L"0.30 mm", L"*"},
                5,
                L"COLOR==\"1\" AND OFF==\"False\" AND FROZEN==\"True\" AND LINEWEIGHT==\"0.30\""},
               {{L"*", L"*", L"*", L"*", L"Thin"},
                0xC03,
                L"OFF==\"True\" AND PLOTTABLE==\"False\" AND PLOTSTYLENAME==\"Thin\""}};
  for (const auto& [values, state, expected] : cases) {
    const KvDbXrecordPtr xrecord = KvDbXrecord::createObject();
    // The texts all have code 1, so their position alone tells them apart. The state stands
    // between the linetypes and the lineweights.
    const KvResBufPtr items = KvResBuf::newRb(1, L"Old");
    for (const KvResBufPtr& item :
         {KvResBuf::newRb(1, values[0]), KvResBuf::newRb(1, values[1]), KvResBuf::newRb(1, values[2]),
          KvResBuf::newRb(70, state), KvResBuf::newRb(1, values[3]), KvResBuf::newRb(1, values[4])})
      items->last()->setNext(item);
    EXPECT_EQ(xrecord->setFromRbChain(items), eOk);
    KvDbXrecDxfFiler filer(xrecord, database);
    KvString name, expression;
    EXPECT_TRUE(kvlyReadOldFilter(&filer, name, expression));
    EXPECT_EQ(expression, expected);
  }
}

TEST_F(Filters, whatIsNoFilterOrDamagedIsPassedOver) {
  const KvDbObjectPtr table = database->getLayerTableId().safeOpenObject(KvDb::kForWrite);
  table->createExtensionDictionary();
  const KvDbDictionaryPtr stored = KvDbDictionary::createObject();
  openAs<KvDbDictionary>(table->extensionDictionary())->setAt(L"ACLYDICTIONARY", stored);
  // A dictionary where a record is expected.
  stored->setAt(L"*A", KvDbDictionary::createObject());
  for (const KvChar* cls : {L"Unknown", L"KvDbMatchProperties", L"AcLyLayerFilter", L"AcLyLayerGroup"}) {
    const KvDbXrecordPtr xrecord = KvDbXrecord::createObject();
    const KvResBufPtr items = KvResBuf::newRb(1, cls);
    items->setNext(KvResBuf::newRb(300, KvString(L"From ") + cls));
    EXPECT_EQ(xrecord->setFromRbChain(items), eOk);
    stored->setAt(L"*A", xrecord);
    // The dictionary and the first two records make three entries, so the fourth is
    // AcLyLayerFilter. The single byte appended to it begins a value that has no end.
    if (stored->numEntries() == 4) // an incomplete value
      const_cast<KvBinaryData&>(implOf<KvDbXrecordImpl>(xrecord)->items()).append(KvUInt8(80));
  }
  // The group is the one entry that is a known filter and intact, so it alone joins the standard
  // tree.
  EXPECT_EQ(treeOf(database), "All!(All Used Layers From AcLyLayerGroup)");
}

} // namespace
