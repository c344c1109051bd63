// Damage that an audit finds, reports and repairs, and that undo brings back.
#include "Blocks/DbBlockReferenceImpl.h"
#include "Blocks/DbBlockTableImpl.h"
#include "Blocks/DbBlockTableRecordImpl.h"
#include "Blocks/DbSortentsTableImpl.h"
#include "Database/DbDatabaseImpl.h"
#include "DbObjectOverrule.h"
#include "DbPlaceHolder.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbRoot/KvHandleTree.h"
#include "DbVXTable.h"
#include "Dictionaries/DbDictionaryImpl.h"
#include "Dictionaries/DbXrecordImpl.h"
#include "DrawingWithEverything.h"
#include "Files.h"
#include "Layers/DbLayerTableRecordImpl.h"
#include "SameDrawings.h"
#include "Styles/DbLinetypeTableRecordImpl.h"
#include "Styles/DbTextStyleTableRecordImpl.h"
#include "Tables/DbSymbolTableImpl.h"
#include "TestDrawing.h"
#include "Unchecked.h"
#include "Viewports/DbViewportImpl.h"
#include <functional>
#include <set>

namespace {

// Each test gets a new drawing and leaves the result of its latest audit in info, which the
// failure messages and later checks read. A test damages the drawing, then lets audit() or
// expectRepaired() work on it.
struct AuditedDrawing : KvTestHost {
  AuditedDrawing() {
    services.stepsKept = 1000;
    drawing = drawingWithEverything(services);
  }

  // Opens for write even where a test only reads, so one helper serves both. Without a type
  // argument the result is a plain object, which is enough to erase it or add a reactor.
  template<class T = KvDbObject> static KvSmartPtr<T> openAs(const KvDbObjectId& id) {
    return id.safeOpenObject(KvDb::kForWrite);
  }
  // The cast is unchecked, so the caller must name the implementation class that belongs to the
  // object. Writing through the result goes past the checks of the public setters, which is how
  // the tests produce values that those might refuse.
  template<class Impl> static Impl* implAt(const KvDbObjectId& id) {
    return static_cast<Impl*>(KvDbSystemInternals::getImpl(id.safeOpenObject(KvDb::kForWrite)));
  }
  KvDbObjectId layer(const KvChar* name) const { return KvDbSymUtil::getLayerId(name, drawing); }
  KvDbObjectId block(const KvChar* name) const { return KvDbSymUtil::getBlockId(name, drawing); }
  KvDbObjectId named(const KvChar* key) const {
    return KvDbDictionaryPtr(drawing->getNamedObjectsDictionaryId().safeOpenObject())->getAt(key);
  }
  // Compares the exact class, so an entity of a derived class is passed over. With no match it
  // throws, and no test goes on with a null id.
  template<class Entity> KvDbObjectId first() const { // in model space
    for (const KvDbEntityPtr entity : KvDbBlockTableRecordPtr(drawing->getModelSpaceId().safeOpenObject())->entities())
      if (entity->isA() == Entity::desc()) return entity->objectId();
    throw KvError(eKeyNotFound);
  }

  // Every run gets a new info, so its counts start at zero. The next call destroys the object that
  // the returned reference points to; whoever needs the reports for longer must copy them with
  // reportsOf() first.
  KvDbAuditInfo& audit(bool fix) {
    info = std::make_unique<KvDbAuditInfo>();
    info->setFixErrors(fix);
    drawing->auditDatabase(info.get());
    return *info;
  }
  // "name: value - repair" of each error
  static std::vector<std::string> reportsOf(const KvAuditInfo& info) {
    std::vector<std::string> texts;
    // Reports that are not errors are skipped, so the number of texts can be smaller than the
    // number of reports.
    for (const KvAuditInfo::Report& each : info.reports())
      if (each.isError)
        texts.push_back(each.name.toUtf8() + ": " + each.value.toUtf8() + " - " + each.defaultValue.toUtf8());
    return texts;
  }

  // Looking changes nothing, repairing mends everything at once, and undo brings the damage back.
  std::vector<std::string> expectRepaired() {
    // Taken after the damage, so this is the state that looking must preserve and undo must bring
    // back.
    const DrawingImage harmed(drawing);
    // The texts are copied here because the audits below replace info.
    const std::vector<std::string> reports = reportsOf(audit(false));
    EXPECT_TRUE(sameDrawings(harmed, DrawingImage(drawing)));
    // The record begins after the damage, so the undo below takes back the repair alone.
    drawing->startUndoRecord();
    // One repair can mend what several objects have reported, and restore others that have errors themselves.
    EXPECT_GT(audit(true).numErrors(), 0);
    // info now belongs to the repairing run, in which every error counted must also have been
    // counted as fixed.
    EXPECT_EQ(info->numFixes(), info->numErrors());
    // A single repairing run has to be enough: nothing may be left for a second one to find.
    EXPECT_EQ(audit(false).numErrors(), 0) << testing::PrintToString(reportsOf(*info));
    drawing->undo();
    EXPECT_TRUE(sameDrawings(harmed, DrawingImage(drawing)));
    // The same texts must come back in the same order, so undo has to restore what the audit sees
    // as well as what the image compares.
    EXPECT_EQ(reportsOf(audit(false)), reports);
    // Redo leaves the drawing repaired, so a test that calls this repeatedly starts its next
    // damage from a sound drawing.
    drawing->redo();
    EXPECT_EQ(audit(false).numErrors(), 0);
    return reports;
  }

  // Declared before the drawing because members are destroyed in reverse order, and the drawing
  // was created with these services.
  KvStaticRxObject<HostServices> services;
  KvDbDatabasePtr drawing;
  std::unique_ptr<KvDbAuditInfo> info;
};

// Gives the class name followed by the handle in parentheses, the form in which reports about an
// object begin. Tests compare it with the start of a text.
std::string nameOf(const KvDbObjectId& id) {
  return (id.objectClass()->name() + L"(" + id.getHandle().ascii() + L")").toUtf8();
}

} // namespace

// --- through the public interface

TEST_F(AuditedDrawing, repairsWhatAnApplicationHasBroken) {
  // Moves the contents of the block to the layer that is erased next, so the bad layer is also met
  // inside a block that is itself erased.
  for (const KvDbEntityPtr entity : openAs<KvDbBlockTableRecord>(block(L"Door"))->entities())
    EXPECT_EQ(openAs<KvDbEntity>(entity->objectId())->setLayer(layer(everything::kRoof)), eOk);
  const KvDbObjectId wall = first<KvDbLine>(), arc = first<KvDbArc>(), reference = first<KvDbBlockReference>();
  EXPECT_EQ(openAs(layer(everything::kRoof))->erase(), eOk);                      // under the arc
  EXPECT_EQ(openAs(KvDbSymUtil::getLinetypeId(L"Fence", drawing))->erase(), eOk); // of the wall
  EXPECT_EQ(openAs(block(L"Door"))->erase(), eOk);                                // under references
  KvDbDrawingSettings::of(drawing).setMEASUREMENT(KvDb::kMetric); // its standard dimension style is not the first one
  // A line is no dimension style, so the repair has to choose one. With metric units that must be
  // ISO-25, as checked at the end.
  KvDbDrawingSettings::of(drawing).setDIMSTYLE(wall);
  const KvDbObjectId survey = named(L"SURVEY");
  // Enters the same object under a second key of the same dictionary. The repair must drop one of
  // the two entries, which leaves the single one expected below.
  openAs<KvDbDictionary>(survey)->setAt(L"Twice", openAs(openAs<KvDbDictionary>(survey)->getAt(everything::kRoof)));
  const KvDbObjectId sheet = drawing->findLayoutNamed(L"Layout2");
  // Breaks the link in one direction only: the layout still names its block, but the block no
  // longer names the layout.
  openAs<KvDbBlockTableRecord>(openAs<KvDbLayout>(sheet)->getBlockTableRecordId())->setLayoutId(KvDbObjectId());

  const std::vector<std::string> reports = expectRepaired();
  // Only the presence of these four is checked, since the other damaged objects report errors too
  // and their order does not matter here.
  for (const KvDbObjectId& id : {wall, arc, reference, survey})
    EXPECT_TRUE(std::ranges::any_of(reports, [&](const std::string& text) { return text.starts_with(nameOf(id)); }))
        << nameOf(id) << testing::PrintToString(reports);
  // The two erased records are treated differently from the block: the arc moves to a substitute
  // layer and the wall falls back to ByLayer, while the block is brought back.
  EXPECT_EQ(openAs<KvDbEntity>(arc)->layer(), L"$AUDIT-BAD-LAYER");
  EXPECT_EQ(openAs<KvDbEntity>(wall)->linetype(), L"ByLayer");
  EXPECT_FALSE(block(L"Door").isErased());
  EXPECT_EQ(openAs<KvDbDictionary>(survey)->numEntries(), 1u);
  EXPECT_EQ(openAs<KvDbSymbolTableRecord>(drawing->getDIMSTYLE())->getName(), L"ISO-25");
}

TEST_F(AuditedDrawing, isSoundAfterAReactorOfAnEntityWasErasedForGood) {
  // setAt returns the id of the new entry, so the placeholder in the group dictionary is what the
  // line gets as its reactor.
  const KvDbObjectId group =
      openAs<KvDbDictionary>(drawing->getGroupDictionaryId(true))->setAt(L"G", KvDbPlaceHolder::createObject());
  openAs(first<KvDbLine>())->addPersistentReactor(group);
  // Must come before the erasing, so that no undo record is made of it.
  drawing->disableUndoRecording(true);
  EXPECT_EQ(openAs(group)->erase(), eOk);
  // The line still lists the erased reactor, and that alone must not count as an error.
  EXPECT_EQ(audit(false).numErrors(), 0) << testing::PrintToString(reportsOf(*info));
}

TEST_F(AuditedDrawing, countsWhatObjectsOfAnApplicationRepairBeforeTheyReportIt) {
  // Counts its fix before its error, the reverse of finding first and mending afterwards. The
  // totals must still come out as one error and one fix.
  struct Gauge : KvDbPlaceHolder {
    void audit(KvDbAuditInfo* auditInfo) override {
      // Once mended it reports nothing, so a further visit in the same run would not count the
      // damage twice.
      if (!isDamaged) return;
      if (auditInfo->fixErrors()) {
        isDamaged = false;
        auditInfo->errorsFixed(1);
      }
      auditInfo->errorsFound(1);
    }
    bool isDamaged = true;
  };
  drawing->addKvDbObject(KvDbNewObject<Gauge>::createObject());
  EXPECT_EQ(audit(true).numErrors(), 1);
  EXPECT_EQ(info->numFixes(), 1);
}

// --- each kind of report

TEST_F(AuditedDrawing, reportsEachKindOfDamageWithItsValues) {
  // All ids are fetched before the first case runs. Later they could not be found by name: the
  // first case already ends with the layer of the walls renamed to a generated name.
  const KvDbObjectId line = first<KvDbLine>(), door = first<KvDbBlockReference>(), walls = layer(everything::kWalls);
  const KvDbObjectId notes = openAs<KvDbDictionary>(named(L"SURVEY"))->getAt(everything::kRoof);
  const KvDbObjectId titles = KvDbSymUtil::getTextStyleId(L"Titles", drawing), doorBlock = block(L"Door");
  const KvDbObjectId table = drawing->getBlockTableId(), model = drawing->getModelSpaceId();
  // Renames the layer in its implementation, past the checks on names, and then tells the table
  // that its order has to be made anew. The layer becomes a real twin only when the name given is
  // that of the roof layer.
  const auto addTwin = [&](const KvChar* name) {
    implAt<KvDbSymbolTableRecordImpl>(walls)->setKeyName(name);
    implAt<KvDbSymbolTableImpl>(drawing->getLayerTableId())->needSorting();
  };
  const KvDbObjectId roof = layer(everything::kRoof), sheet = drawing->findLayoutNamed(L"Layout2");
  const KvDbObjectId begin = implAt<KvDbBlockTableRecordImpl>(doorBlock)->m_BlockBeginId;
  const KvDbObjectId fence = KvDbSymUtil::getLinetypeId(L"Fence", drawing);
  const KvDbObjectId window = openAs<KvDbLayout>(sheet)->getViewportArray().last();
  // The parentheses belong to the result, so a handle 1F gives (1F) and the generated name
  // $AUDIT_GENERATED_(1F).
  const auto handle = [](const KvDbObjectId& id) { return "(" + id.getHandle().ascii().toUtf8() + ")"; };
  const std::string wallsName = nameOf(walls), lineName = nameOf(line), doorName = nameOf(door),
                    blockName = nameOf(doorBlock), generated = "$AUDIT_GENERATED_" + handle(walls);
  // Pairs a damage with the beginnings of the texts it must cause, in order. An empty list asks
  // only for at least one report, whatever it says.
  struct Case {
    std::function<void()> harm;
    std::vector<std::string> reports;
  };
  // The expected texts are built here, before any harm is done, whereas the lambdas run later and
  // see the drawing as the earlier repairs left it. The order of the cases therefore matters: a
  // new case inherits renamed layers and replaced objects from those above it.
  const Case cases[] = {
      // names of records
      {[&] { addTwin(L""); }, {wallsName + ": Name is empty - " + generated}},
      {[&] { addTwin(L"a/b"); }, {wallsName + ": Name is invalid - " + generated}},
      {[&] { addTwin(everything::kRoof); },
       {nameOf(roof) + ": Name " + KvString(everything::kRoof).toUtf8() + " is in use - $AUDIT_GENERATED_" +
        handle(roof)}},
      {[&] { addTwin(L"XR|Walls"); }, {wallsName + ": Name has a reference prefix - " + generated}},
      {[&] { implAt<KvDbSymbolTableRecordImpl>(walls)->setDependence(doorBlock); },
       {wallsName + ": Reference block " + handle(doorBlock) + " - Made independent"}},
      // layers and text styles
      {[&] { implAt<KvDbLayerTableRecordImpl>(walls)->m_color.setColor(0xC3000100); },
       {wallsName + ": Colour index 256 - Set to colour 7"}},
      {[&] { implAt<KvDbLayerTableRecordImpl>(walls)->setMaterialId(line); },
       {wallsName + ": Material " + handle(line) + " - Set to default"}},
      {[&] { implAt<KvDbTextStyleTableRecordImpl>(titles)->m_priorSize = 0; },
       {nameOf(titles) + ": Prior size 0 - Set to 2.5"}},
      {[&] { implAt<KvDbTextStyleTableRecordImpl>(titles)->setXScale(0.001); },
       {nameOf(titles) + ": Width factor 0.001 - Set to 1"}},
      {[&] { implAt<KvDbTextStyleTableRecordImpl>(titles)->setTextSize(-1); },
       {nameOf(titles) + ": Text size -1 - Set to 0"}},
      // dictionaries and xrecords
      {[&] { openAs<KvDbDictionary>(named(L"SURVEY"))->setMergeStyle(KvDb::DuplicateRecordCloning(9)); },
       {nameOf(named(L"SURVEY")) + ": Merge style 9 - Set to 1"}},
      {[&] { openAs<KvDbXrecord>(notes)->setMergeStyle(KvDb::DuplicateRecordCloning(9)); },
       {nameOf(notes) + ": Merge style 9 - Set to 1"}},
      {[&] {
         // Puts an object of the wrong class under a name that the audit knows; the expected text
         // names the class found there.
         openAs<KvDbDictionary>(drawing->getNamedObjectsDictionaryId())
             ->setAt(L"AcDbVariableDictionary", KvDbXrecord::createObject());
       },
       {"Dictionary AcDbVariableDictionary: AcDbXrecord"}},
      // owners
      {[&] { KvDbObjectImpl::changeOwner(notes, notes); },
       {nameOf(named(L"SURVEY")) + ": " + handle(notes) + " does not belong here - Corrected"}},
      {[&] { openAs<KvDbDictionary>(drawing->getGroupDictionaryId(true))->setAt(L"X", openAs(notes)); },
       {nameOf(named(L"SURVEY")) + ": " + handle(notes) + " does not belong here - Removed"}},
      {[&] { openAs<KvDbDictionary>(named(L"SURVEY"))->setAt(L"X", openAs(walls)); },
       {nameOf(drawing->getLayerTableId()) + ": " + handle(walls) + " does not belong here - Corrected"}},
      {[&] { openAs<KvDbDictionary>(named(L"SURVEY"))->setAt(L"X", openAs(line)); },
       {nameOf(model) + ": " + handle(line) + " does not belong here - Corrected"}},
      {[&] { KvDbObjectImpl::changeOwner(table, table); },
       {"Default symbol tables: " + handle(table) + ": Owner is " + handle(table) + " - Set to null"}},
      // entities
      {[&] { EXPECT_EQ(openAs<KvDbEntity>(line)->setLinetypeScale(-0.5), eOk); },
       {lineName + ": LinetypeScale = -0.5 - Set to 1"}},
      {[&] { implAt<KvDbEntityImpl>(line)->setMaterial(walls, false); },
       {lineName + ": Material " + handle(walls) + " - Material by layer"}},
      {[&] { implAt<KvDbEntityImpl>(line)->setLayerId(titles); },
       {lineName + ": Layer " + handle(titles) + " - Set to $AUDIT-BAD-LAYER"}},
      // blocks and references
      {[&] {
         // One zero among the three scale factors is enough to be reported.
         implAt<KvDbBlockReferenceImpl>(door)->setPlacement({{}, {1, 0, 1}, 0});
       },
       {doorName + ": Scale 1,0,1 - 1.0"}},
      {[&] {
         // Only the last value is infinite. Since exactly one report is expected, the defaults for
         // the other two must pass as they are.
         implAt<KvDbBlockReferenceImpl>(door)->setPlacement({{}, {}, INFINITY});
       },
       {doorName + ": A number is infinite or undefined - Set to 0"}},
      {[&] { KvDbObjectImpl::changeOwner(begin, notes); },
       {blockName + ": Owner is " + handle(notes) + " - Created",
        nameOf(begin) + ": Owner is " + handle(notes) + " - Removed"}},
      {[&] { implAt<KvDbBlockTableRecordImpl>(doorBlock)->m_BlockBeginId = line; },
       {blockName + ": Block begin is missing - Created"}},
      {[&] {
         // The end exists but belongs to model space. The repair must create a new one for this
         // block and leave the other to its owner.
         implAt<KvDbBlockTableRecordImpl>(doorBlock)->m_BlockEndId =
             implAt<KvDbBlockTableRecordImpl>(model)->m_BlockEndId;
       },
       {blockName + ": Block end is owned by " + handle(model) + " - Created"}},
      {[&] { implAt<KvDbBlockTableRecordImpl>(doorBlock)->setFlag(KvDbBlockTableRecordImpl::kAnonymous, true); },
       {blockName + ": <Invalid Anonymous Flag>: name is Door - Set to no"}},
      {[&] {
         // Clears the flag although the block has attribute definitions; the repair derives it
         // from the contents and sets it again.
         implAt<KvDbBlockTableRecordImpl>(doorBlock)->setFlag(KvDbBlockTableRecordImpl::kHasAttributeDefinitions,
                                                              false);
       },
       {blockName + ": <Invalid Attribute Definition Flag>: name is Door - Set to yes"}},
      {[&] { KvDbBlockTableRecordImpl::removeReferenceIdFrom(doorBlock, door); },
       {blockName + ": " + doorName + " is missing - Corrected"}},
      {[&] { KvDbBlockTableRecordImpl::addReferenceId(openAs<KvDbBlockTableRecord>(doorBlock), line); },
       {blockName + ": " + handle(line) + " does not belong here - Removed"}},
      {[&] { implAt<KvDbBlockTableRecordImpl>(doorBlock)->appendId(line); },
       {blockName + ": " + handle(line) + " does not belong here - Removed"}},
      {[&] { implAt<KvDbBlockTableRecordImpl>(model)->appendId(line); },
       {nameOf(model) + ": " + handle(line) + " is listed twice - Removed"}},
      {[&] { implAt<KvDbBlockTableRecordImpl>(model)->setKeyName(L"Model"); },
       {nameOf(model) + ": *Model_Space: name is Model - Corrected",
        nameOf(drawing->findLayoutNamed(L"Model")) + ": *Model_Space: name is Model - Corrected"}},
      {[&] { implAt<KvDbSymbolTableImpl>(table)->replaceItem(0, model); }, {}},
      {[&] {
         KvDbBlockTableImpl* blocks = implAt<KvDbBlockTableImpl>(table);
         // The next line changes the implementation directly, so write access is asserted by hand
         // beforehand.
         openAs(table)->assertWriteEnabled();
         blocks->setSpace(KvDbBlockTableImpl::kPaperSpace, KvDbObjectId());
       },
       {}},
      {[&] {
         // The extension dictionary must exist before an entry can be put into it. The entry is an
         // xrecord where a sort table belongs.
         openAs(model)->createExtensionDictionary();
         openAs<KvDbDictionary>(openAs(model)->extensionDictionary())
             ->setAt(ACAD_SORTENTS, KvDbXrecord::createObject());
       },
       {nameOf(model) + ": Sort table "}},
      {[&] {
         // The table is fetched only when the harm is done, so its handle is not available for the
         // expected text, which stops after the class name.
         implAt<KvDbSortentsTableImpl>(openAs<KvDbBlockTableRecord>(model)->getSortentsTable()->objectId())
             ->setSortHandle(line.getHandle(), door);
       },
       {"AcDbSortentsTable"}},
      // the drawing itself
      {[&] { KvDbDrawingSettings::of(drawing).setCurUcsOrthoRefId(walls); },
       {"Header variables and defaults: Variable CurUcsOrthoRefId - Set to null"}},
      {[&] { KvDbDrawingSettings::of(drawing).setDimlfac(1e-8); },
       {"Header variables and defaults: Variable Dimlfac - Set to 1"}},
      {[&] {
         // The type says that the plot style is given by id, and the id set next is that of a
         // layer.
         KvDbDrawingSettings::of(drawing).setCEPSNTYPE(KvDb::kPlotStyleById);
         KvDbDrawingSettings::of(drawing).setCEPSNID(walls);
       },
       {"Header variables and defaults: Variable PlotStyleNameId - ByLayer"}},
      {[&] { openAs<KvDbDictionary>(drawing->getLayoutDictionaryId(false))->setAt(L"X", KvDbXrecord::createObject()); },
       {"Dictionary ACAD_LAYOUT: "}},
      {[&] { openAs<KvDbLayout>(sheet)->setBlockTableRecordId(KvDbObjectId()); },
       {"Dictionary ACAD_LAYOUT: Layout " + handle(sheet) + " has no block - Corrected"}},
      {[&] { openAs<KvDbDictionary>(drawing->getLayoutDictionaryId(false))->remove(sheet); },
       {"Dictionary ACAD_LAYOUT: " + handle(sheet) + " is missing - Restored"}},
      // numbers that are infinite or undefined
      {[&] { KvDbDrawingSettings::of(drawing).setCHAMFERD(NAN); },
       {"Header variables and defaults: Variable CHAMFERD - Set to 0"}},
      {[&] {
         // One infinite coordinate is enough for the whole point to return to its default.
         KvDbDrawingSettings::of(drawing).setUCSORGTOP({0, INFINITY, 0});
       },
       {"Header variables and defaults: Variable UCSORGTOP - Set to default"}},
      {[&] {
         // A direction goes back to its default too, and not to zero, as a vector of zero length
         // points nowhere.
         KvDbDrawingSettings::of(drawing).setPUCSXDIR({NAN, 0, 0});
       },
       {"Header variables and defaults: Variable PUCSXDIR - Set to default"}},
      {[&] { implAt<KvDbLinetypeTableRecordImpl>(fence)->dash(0).length = NAN; },
       {nameOf(fence) + ": A number is infinite or undefined - Set to 0"}},
      {[&] { implAt<KvDbViewportImpl>(window)->m_viewHeight = INFINITY; }, {nameOf(window) + ": Height inf - Set to "}},
      {[&] { implAt<KvDbViewportImpl>(window)->m_target.x = NAN; },
       {nameOf(window) + ": A number is infinite or undefined - Set to 0"}},
      {[&] { storeUnchecked(openAs(drawing->getViewTableId()), [](KvDbObject& it) { EXPECT_EQ(it.erase(), eOk); }); },
       {"Default symbol tables: Wrong or missing table AcDbViewTable - Created"}},
  };
  for (const Case& each : cases) {
    // Gives the damage an undo record of its own, apart from the one that expectRepaired() starts
    // for the repair.
    drawing->startUndoRecord();
    each.harm();
    if (each.reports.empty()) {
      EXPECT_GT(expectRepaired().size(), 0u);
    } else {
      // The first expected text names the case in a failure message, since all cases share this
      // loop.
      SCOPED_TRACE(each.reports.front());
      const std::vector<std::string> reports = expectRepaired();
      // The argument from the reports comes first and the expected beginning second, in the order
      // in which std::ranges::equal passes them. "Height inf - Set to " thus accepts whatever
      // height the repair chooses.
      const auto isExpected = [](const std::string& text, const std::string& start) { return text.starts_with(start); };
      // The two lists must also be equally long, so an additional error fails the case even if all
      // the expected ones are there.
      EXPECT_TRUE(std::ranges::equal(reports, each.reports, isExpected)) << testing::PrintToString(reports);
    }
  }
}

TEST_F(AuditedDrawing, getsItsLayoutsBackIfTheirDictionaryIsLost) {
  const int layouts = drawing->countLayouts();
  // Removes only the entry of the dictionary; the layouts have to be found again without it.
  openAs<KvDbDictionary>(drawing->getNamedObjectsDictionaryId())->remove(ACAD_LAYOUT);
  // One fix is expected for each layout, so the loss of the dictionary must not be counted on top
  // of them.
  EXPECT_EQ(audit(true).numFixes(), layouts) << testing::PrintToString(reportsOf(*info));
  EXPECT_EQ(audit(false).numErrors(), 0) << testing::PrintToString(reportsOf(*info));
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
    const KvDbDatabasePtr saved = throughFile(drawing, {type});
    EXPECT_EQ(saved->countLayouts(), layouts);
    EXPECT_FALSE(saved->findLayoutNamed(L"Layout2").isNull());
  }
}

// --- what an application refuses

TEST_F(AuditedDrawing, passesOverWhatRefusesToBeOpened) {
  // Refuses every opening, for reading as well as for writing, of the class it is registered for.
  struct Guard : KvStaticRxObject<KvDbObjectOverrule> {
    bool isApplicable(const KvRxObject*) const override { return true; }
    KvResult open(KvDbObject*, KvDb::OpenMode) override { return eNotApplicable; }
  } guard;
  const DrawingImage before(drawing);
  // A set, so each class is tried once however many objects of it the drawing holds.
  std::set<KvRxClass*> classes;
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing)->handleTree()); !it.done(); it.next())
    classes.insert(KvDbObjectId(it.getCurrentObjectId()).objectClass());
  // The class of the drawing itself is left out, as the audit is called on that very object.
  classes.erase(drawing->isA());
  for (KvRxClass* cls : classes) {
    SCOPED_TRACE(cls->name().toUtf8());
    KvRxOverrule::addOverrule(cls, &guard, KvRx::kObjectOverrule);
    // This switch is global and is on only during the audit, so the openings that the test needs
    // for itself are not refused.
    KvRxOverrule::s_bIsOverruling = true;
    // An object that cannot be opened is neither an error nor a reason to throw.
    EXPECT_NO_THROW(EXPECT_EQ(audit(true).numErrors(), 0) << testing::PrintToString(reportsOf(*info)));
    KvRxOverrule::s_bIsOverruling = false;
    // The guard is a local object, so it has to be unregistered before it goes out of scope, and
    // also before the next class is tried by itself.
    KvRxOverrule::removeOverrule(cls, &guard, KvRx::kObjectOverrule);
  }
  // All those runs were allowed to repair, yet a refusal must not lead to changes in the objects
  // that refer to the refused one.
  EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing)));
}

TEST_F(AuditedDrawing, repairsTheRestIfOneRepairIsRefused) {
  EXPECT_EQ(openAs(block(L"Door"))->erase(), eOk);
  const KvDbBlockTableRecordPtr namesake = KvDbBlockTableRecord::createObject();
  namesake->setName(L"Door"); // so the other block cannot be restored
  openAs<KvDbBlockTable>(drawing->getBlockTableId())->add(namesake);
  const KvDbObjectId line = first<KvDbLine>();
  // A second damage that has nothing to do with the block, to show that the audit goes on after
  // the refused repair.
  EXPECT_EQ(openAs<KvDbEntity>(line)->setLinetypeScale(-1), eOk);
  // Kept in a variable because the audit at the end replaces info.
  const int errors = audit(true).numErrors();
  EXPECT_LT(info->numFixes(), errors);
  EXPECT_EQ(openAs<KvDbEntity>(line)->linetypeScale(), 1);
  // If the first run counted 6 errors, for example, 4 must remain.
  EXPECT_EQ(audit(false).numErrors(), errors - 1 - 1); // the scale, and DIMBLK, which referred to the erased block
}

// --- the viewports that old files list

TEST_F(AuditedDrawing, ofAnOldFileHasItsTableOfViewportsRebuilt) {
  // Fixing is not switched on here; this only shows that the file was read without errors before
  // the damage is done.
  KvDbAuditInfo recovery;
  const KvDbDatabasePtr old =
      services.recoverFile(streamOf(fileOf(drawing, {KvDb::kDwg, KvDb::vAC15})).get(), &recovery);
  EXPECT_EQ(recovery.numErrors(), 0) << testing::PrintToString(reportsOf(recovery));
  const KvDbSymbolTablePtr table = old->getVXTableId().safeOpenObject();
  // Clears the entity of the first record that has one and stops there, as a single broken link is
  // enough.
  for (const KvDbObjectId& id : table->ids())
    if (const KvDbVXTableRecordPtr record = openAs(id); !record->viewportEntityId().isNull()) {
      record->setViewportEntityId(KvDbObjectId());
      break;
    }
  // Calls the final step of the audit directly on the implementation, with an info of its own that
  // hides the one of the fixture. Without fixing, no fix may be counted; with it, as many as there
  // are errors.
  const auto errors = [&](bool fix) {
    KvDbAuditInfo info;
    info.setFixErrors(fix);
    KvDbDatabaseImpl::getImpl(old)->auditFinal(&info);
    EXPECT_EQ(info.numFixes(), fix ? info.numErrors() : 0);
    return info.numErrors();
  };
  EXPECT_GT(errors(false), 0);
  // The errors are still there because the run before only looked. This one mends them, and the
  // next finds none.
  EXPECT_GT(errors(true), 0);
  EXPECT_EQ(errors(false), 0);
}
