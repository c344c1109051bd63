// A plan, a folder with drawings that it can use as xrefs, and a description of the plan as text.
#pragma once

#include "DbBlockReference.h"
#include "Database/DbDatabaseState.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "DbLinetypeTableRecord.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbRoot/KvHandleTree.h"
#include "DbSymUtl.h"
#include "DbTextStyleTableRecord.h"
#include "Editor.h"
#include "Files.h"
#include "Filers/IdFiler.h"
#include "TestDrawing.h"
#include "XRefMan.h"
#include "UndoSteps.h"
#include <filesystem>
#include <functional>
#include <random>
#include <set>

using Names = std::set<std::string>;

// Logs the notifications about xrefs, and throws at one of them.
struct XrefEvents : KvEditorReactor {
  using Ids = const KvDbObjectIdArray&;
  using Texts = const KvArray<KvString>&;
  std::string heard;
  // The number of notifications to let pass before one throws: 0 throws at the next, 2 at the
  // third. With -1 none does. After throwing it is negative, so the notifications about the abort
  // that follows get through.
  int untilThrow = -1;
  bool vetoes = false;
  // A test can replace this to throw something else or to do something other than throw.
  std::function<void()> raise = [] { throw std::runtime_error("reactor"); };

  // The event is logged before it can throw, so the last word in heard tells where it happened.
  void note(const std::string& event) {
    heard += event + " ";
    if (untilThrow-- == 0) raise();
  }
  // The veto is set before the note, which may throw. Overriding this function hides its other
  // overloads in the base class, so the using declaration below makes them visible again.
  void xrefSubCommandStart(KvDbDatabase*, KvXrefSubCommand command, Ids, Texts, Texts, bool& veto) override {
    veto = vetoes;
    note("start" + std::to_string(command));
  }
  using KvEditorReactor::xrefSubCommandStart;
  void xrefSubCommandEnd(KvDbDatabase*, KvXrefSubCommand, Ids, Texts, Texts) override { note("end"); }
  void xrefSubCommandAborted(KvDbDatabase*, KvXrefSubCommand, Ids, Texts, Texts) override { note("aborted"); }
  // A letter for the command and the number of the activity, such as "a2" for attaching or "b2"
  // for binding, keep the log short enough to compare as text.
  void xrefSubcommandAttachItem(int activity, const KvString&) override { note("a" + std::to_string(activity)); }
  void xrefSubcommandReloadItem(int activity, KvDbObjectId) override { note("r" + std::to_string(activity)); }
  void xrefSubcommandUnloadItem(int activity, KvDbObjectId) override { note("u" + std::to_string(activity)); }
  void xrefSubcommandDetachItem(int activity, KvDbObjectId) override { note("d" + std::to_string(activity)); }
  void xrefSubcommandBindItem(int activity, KvDbObjectId) override { note("b" + std::to_string(activity)); }
  void beginAttach(KvDbDatabase*, const KvString&, KvDbDatabase*) override { note("attach"); }
  void otherAttach(KvDbDatabase*, KvDbDatabase*) override { note("other"); }
  void endAttach(KvDbDatabase*) override { note("attached"); }
  void abortAttach(KvDbDatabase*) override { note("noAttach"); }
  void beginDeepClone(KvDbDatabase*, KvDbIdMapping&) override { note("clone"); }
  void beginDeepCloneXlation(KvDbIdMapping&) override { note("xlate"); }
  void endDeepClone(KvDbIdMapping&) override { note("cloned"); }
  void abortDeepClone(KvDbIdMapping&) override { note("noClone"); }
};

// The fixture for tests of xrefs. Its helpers use the member database at the time of the call, so
// a test can put another drawing there and go on with the same helpers.
class TestXrefs : public TestDrawing {
protected:
  // The plan gets a path in the folder without being written, so that xrefs given by a bare file
  // name can be found next to it.
  TestXrefs() {
    std::filesystem::create_directories(folder / "sub");
    database->setFilename(pathOf("plan"));
    kvrxEvent()->addReactor(&events);
  }
  // The reactor is a member, so it must be taken off the list before it is destroyed, or later
  // notifications would go to a dead object.
  ~TestXrefs() override {
    kvrxEvent()->removeReactor(&events);
    std::filesystem::remove_all(folder);
  }

  static KvString wide(const std::string& text) { return KvString::fromUtf8(text.c_str()); }
  KvString pathOf(const std::string& name) const { return wide((folder / (name + ".dwg")).string()); }

  template<class Record> static KvSmartPtr<Record> add(const KvDbObjectId& table, const KvChar* name) {
    return addRecord<Record>(table, name).safeOpenObject(KvDb::kForWrite);
  }
  // The reference goes into the model space of the drawing that owns the block, so this works for
  // sites as well as for the plan.
  static KvDbObjectId insert(const KvDbObjectId& block) {
    const KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
    reference->setBlockTableRecord(block);
    return openAs<KvDbBlockTableRecord>(block.database()->getModelSpaceId())->appendKvDbEntity(reference);
  }
  // Creates the block of the xref and one reference to it, but does not load the file. Without a
  // file, its name is that of the xref: "Site" refers to "Site.dwg".
  static KvDbObjectId attach(KvDbDatabase* host, const std::string& name, bool overlaid = false,
                             const std::string& file = "") {
    const KvDbObjectId id =
        KvDbXRefManExt::addNewXRefDefBlock(host, wide((file.empty() ? name : file) + ".dwg"), wide(name), overlaid)
            ->objectId();
    insert(id);
    return id;
  }

  // A line on the layer "Walls", which has the linetype "Dashed", and a reference to the block "Door" with another
  // line. Nothing uses the linetype "Spare".
  KvDbDatabasePtr newSite(KvInt16 color = 1) {
    const KvDbDatabasePtr site = services.createDatabase();
    add<KvDbLinetypeTableRecord>(site->getLinetypeTableId(), L"Spare");
    const auto walls = add<KvDbLayerTableRecord>(site->getLayerTableId(), L"Walls");
    walls->setLinetypeObjectId(addRecord<KvDbLinetypeTableRecord>(site->getLinetypeTableId(), L"Dashed"));
    walls->setColorIndex(color);
    const KvDbObjectId door = addRecord<KvDbBlockTableRecord>(site->getBlockTableId(), L"Door");
    for (const KvDbObjectId& block : {site->getModelSpaceId(), door}) {
      const KvDbLinePtr line = KvDbLine::createObject();
      line->setEndPoint({10, 5, 0});
      openAs<KvDbBlockTableRecord>(block)->appendKvDbEntity(line);
      // The layer can be set only now that the line is in the drawing to which the layer belongs.
      EXPECT_EQ(line->setLayer(walls->objectId()), eOk);
    }
    insert(door);
    return site;
  }
  // Makes "Dashed" depend on a text style, so that an xref brings along a linetype that itself
  // refers to another record. The dash has to exist before its style and shape can be set.
  static void addShapeToDashed(const KvDbDatabasePtr& site) {
    const KvDbTextStyleTableRecordPtr shapes = KvDbTextStyleTableRecord::createObject();
    shapes->setIsShapeFile(true);
    shapes->setFileName(L"signs.shx");
    const auto dashed = openAs<KvDbLinetypeTableRecord>(KvDbSymUtil::getLinetypeId(L"Dashed", site));
    dashed->setNumDashes(1);
    dashed->setShapeStyleAt(0, openAs<KvDbSymbolTable>(site->getTextStyleTableId())->add(shapes));
    dashed->setShapeNumberAt(0, 7);
  }
  void write(const std::string& name, const KvDbDatabasePtr& drawing) const { drawing->writeFile(pathOf(name)); }

  // Opens the block for writing and looks it up on each call, so a name must be the current one:
  // after a rename, the old name finds nothing.
  KvDbBlockTableRecordPtr block(const std::string& name) const {
    return KvDbSymUtil::getBlockId(wide(name), database).openObject(KvDb::kForWrite);
  }
  KvDbLayerTableRecordPtr layer(const KvChar* name) const {
    return KvDbSymUtil::getLayerId(name, database.get()).openObject(KvDb::kForWrite);
  }
  KvDbObjectId attachAndLoad(const std::string& name) {
    const KvDbObjectId id = attach(database, name);
    EXPECT_EQ(KvDbXRefMan::load(database, wide(name)), eOk);
    return id;
  }
  // Unloading first makes the load read the file again, including changes written to it since.
  void reload(const std::string& name) {
    KvDbXRefMan::unload(block(name));
    EXPECT_EQ(KvDbXRefMan::load(block(name)), eOk);
  }

  // Without names that every drawing has. Checks that each record is found by its name.
  static Names namesIn(const KvDbObjectId& tableId) {
    static const Names standard{"0", "ByBlock", "ByLayer", "Continuous", "Standard"};
    Names names;
    const KvDbSymbolTablePtr table = tableId.safeOpenObject();
    for (const KvDbSymbolTableRecordPtr record : table->records()) {
      const std::string name = record->getName().toUtf8();
      // A record under a wrong key, or hidden behind another with the same name, fails here.
      EXPECT_EQ(table->getAt(record->getName()), record->objectId()) << name;
      // Names with an asterisk, such as "*Model_Space", belong to layouts and anonymous blocks,
      // and are left out like the standard ones.
      if (name[0] != '*' && !standard.contains(name)) names.insert(name);
    }
    return names;
  }
  Names layers() const { return namesIn(database->getLayerTableId()); }
  Names linetypes() const { return namesIn(database->getLinetypeTableId()); }
  Names blocks() const { return namesIn(database->getBlockTableId()); }

  // The layer of each line, and the block of each block reference.
  static std::string shownBy(const KvDbBlockTableRecord* block) {
    std::string text;
    for (const KvDbEntityPtr entity : block->entities()) {
      const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(entity);
      text +=
          (reference.isNull() ? entity->layer() : KvDbSymUtil::getSymbolName(reference->blockTableRecord())).toUtf8() +
          " ";
    }
    return text;
  }

  // Describes the plan so that two states can be compared as text. Layers come with their colors,
  // such as "Site|Walls:1", blocks with their xref status and contents. The names come from sorted
  // sets, so the order of records in the tables does not matter. Each call also checks the ids of
  // the whole plan.
  std::string picture() const {
    expectNoLooseIds();
    std::string text;
    for (const std::string& name : layers())
      text += name + ":" + std::to_string(layer(wide(name).c_str())->colorIndex()) + " ";
    for (const KvDbObjectId& table :
         {database->getLinetypeTableId(), database->getTextStyleTableId(), database->getDimStyleTableId()})
      for (const std::string& name : namesIn(table)) text += name + " ";
    for (const std::string& name : blocks()) {
      const KvDbBlockTableRecordPtr each = KvDbSymUtil::getBlockId(wide(name), database).safeOpenObject();
      text += name + std::to_string(each->xrefStatus()) + "{" + shownBy(each) + "} ";
    }
    return text;
  }

  // Audits the drawing and turns each reported error into a test failure; reports that are not
  // errors are ignored.
  static void expectSound(KvDbDatabase* drawing) {
    KvDbAuditInfo audit;
    drawing->auditDatabase(&audit);
    for (const KvAuditInfo::Report& each : audit.reports())
      if (each.isError)
        ADD_FAILURE() << each.name.toUtf8() << " | " << each.value.toUtf8() << " | " << each.validation.toUtf8();
  }

  // Checks that objects of the plan that are not erased only refer to objects of the plan or of a loaded drawing.
  void expectNoLooseIds() const {
    // A filer that keeps nothing but the drawings to which the written ids belong, so dwgOutFields
    // shows the references of any object without code for its class.
    struct Collector : KvStaticRxObject<KvIdFiler> {
      void wrId(KvDb::ReferenceType, const KvDbObjectId& id) override { named.insert(id.originalDatabase()); }
      KvDbDatabase* database() const override { return drawing; }
      KvDbDatabase* drawing = nullptr;
      std::set<const KvDbDatabase*> named;
    } collector;
    collector.drawing = database;
    // Null ids have no drawing, hence the null pointer. The drawings of loaded xrefs are added
    // during the walk, and an object may refer to one before its block is reached, so the
    // comparison has to wait until the end.
    std::set<const KvDbDatabase*> allowed{nullptr, database.get()};
    // The handle tree also leads to objects that no table or block lists, such as xrecords.
    for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database)->handleTree()); !it.done(); it.next()) {
      const KvDbObjectPtr object = KvDbObjectId(it.getCurrentObjectId()).openObject();
      if (object.isNull()) continue;
      object->dwgOutFields(&collector);
      if (const auto each = KvDbBlockTableRecord::cast(object); !each.isNull()) allowed.insert(each->xrefDatabase());
    }
    for (const KvDbDatabase* drawing : collector.named) EXPECT_TRUE(allowed.contains(drawing));
  }

  // Runs each function in its own undo step, then undoes and redoes all steps.
  void expectStepsUndone(const std::vector<std::function<void()>>& steps) {
    // Starts with the picture before the first step, so there is one more state than steps: state
    // 0 is what undoing everything must give, state i what step i left.
    std::vector<std::string> states{picture()};
    for (const auto& step : steps) {
      startChangedStep(database);
      step();
      states.push_back(picture());
    }
    expectUndoneAndRedone(states, [this] { return picture(); });
  }

  // The random number gives each test its own folder, so tests that run at the same time do not
  // overwrite or remove each other's files.
  const std::filesystem::path folder =
      std::filesystem::temp_directory_path() / ("xrefs" + std::to_string(std::random_device()()));
  KvStaticRxObject<XrefEvents> events;
};
