// Functions that take the id of an object, called with the ids of all others. They may refuse with an error, but the
// drawing must remain one that can be saved and read again. Undo/ContractTest.cpp has the setters, which change nothing
// when they refuse.
#include "DbDictionaryWithDefault.h"
#include "DbIdMapping.h"
#include "DbLayerStateManager.h"
#include "DbLayout.h"
#include "DbSelectionSet.h"
#include "DbSortentsTable.h"
#include "DbUtils.h"
#include "DbViewport.h"
#include "DbViewportTable.h"
#include "DbXrecord.h"
#include "DrawingWithEverything.h"
#include "Files.h"
#include "HostServices.h"
#include "XRefMan.h"

namespace {

// An id that cannot be opened as a T has to leave here by an exception, since the calls below use
// the result without a null check. The test counts that as a refusal like one by the function
// under test.
template<class T = KvDbObject> KvSmartPtr<T> edit(const KvDbObjectId& id) { return id.safeOpenObject(KvDb::kForWrite); }

// Both helpers work on the drawing they are given, so that the finders in the test can use them on
// the foreign drawing as well.
struct WrongCalls : Host {
  // Finds an entity of this class in model space.
  static KvDbObjectId any(const KvDbDatabase& drawing, const KvRxClass* cls) {
    // The first match in the order of the block wins. The line that the test passes to a call and
    // the id named "the line itself" are therefore the same object, which makes calls such as an
    // exchange run with twice the same id.
    for (const KvDbEntityPtr entity : edit<KvDbBlockTableRecord>(drawing.getModelSpaceId())->entities())
      if (!entity.isNull() && entity->isKindOf(cls)) return entity->objectId();
    return KvDbObjectId();
  }
  // Must also work if the dictionary is there already: with "its extension" as the id, the finder
  // and then the call itself ask for that of the same line.
  static KvDbObjectId extensionOf(const KvDbObjectId& id) {
    edit(id)->createExtensionDictionary();
    return edit(id)->extensionDictionary();
  }
};

using Drawing = KvDbDatabase&;
using Id = KvDbObjectId;

// A call is free to throw, to return an error, which is dropped, or to succeed. None of them
// checks its own result, as only the state of the drawing afterwards counts.
const struct {
  const char* name;
  // The second argument is a valid line of the drawing itself, for functions that need a proper
  // partner. The last one is the id on trial, which may be null or belong to another drawing.
  std::function<void(Drawing, Id line, Id)> call;
} kCalls[] = {
    // --- owners and successors
    {"owner of a new object", [](Drawing d, Id, Id id) { d.addKvDbObject(KvDbXrecord::createObject(), id); }},
    {"reactor", [](Drawing, Id line, Id id) { edit(line)->addPersistentReactor(id); }},
    {"exchange with a line", [](Drawing, Id line, Id id) { edit(line)->swapIdWith(id); }},
    {"exchange with a layer", [](Drawing d, Id, Id id) { edit(d.getCLAYER())->swapIdWith(id); }},
    {"exchange with a table", [](Drawing d, Id, Id id) { edit(d.getLayerTableId())->swapIdWith(id); }},
    {"exchange with an extension",
     [](Drawing, Id line, Id id) { edit(WrongCalls::extensionOf(line))->swapIdWith(id); }},
    {"succession", [](Drawing, Id, Id id) { edit(id)->handOverTo(KvDbXrecord::createObject()); }},
    {"copy", [](Drawing d, Id, Id id) { edit(d.getCLAYER())->copyFrom(id.safeOpenObject()); }},

    // --- lists
    {"entry of the root",
     [](Drawing d, Id, Id id) { edit<KvDbDictionary>(d.getNamedObjectsDictionaryId())->setAt(L"W", edit(id)); }},
    {"entry of an extension",
     [](Drawing, Id line, Id id) { edit<KvDbDictionary>(WrongCalls::extensionOf(line))->setAt(L"W", edit(id)); }},
    {"entity", [](Drawing d, Id,
                  Id id) { edit<KvDbBlockTableRecord>(d.getModelSpaceId())->appendKvDbEntity(edit<KvDbEntity>(id)); }},
    {"layer",
     [](Drawing d, Id, Id id) { edit<KvDbSymbolTable>(d.getLayerTableId())->add(edit<KvDbLayerTableRecord>(id)); }},
    {"draw order",
     [](Drawing d, Id line, Id id) {
       // Both ways of reordering get the id. For the line itself, the second call exchanges the
       // line with itself.
       const KvDbSortentsTablePtr order = edit<KvDbBlockTableRecord>(d.getModelSpaceId())->getSortentsTable(true);
       order->moveToTop({id});
       order->swapOrder(line, id);
     }},
    {"default entry",
     [](Drawing d, Id, Id id) {
       edit<KvDbDictionaryWithDefault>(d.getPlotStyleNameDictionaryId(true))->setDefaultId(id);
     }},
    {"values of an xrecord",
     [](Drawing, Id line, Id id) {
       // One chain holds the id under three DXF group codes: 330 is a soft pointer, 360 a hard
       // owner and 340 a hard pointer. The xrecord thus claims to own the object and to refer to
       // it.
       const KvResBufPtr values = KvResBuf::newRb(330, id);
       values->setNext(KvResBuf::newRb(360, id))->setNext(KvResBuf::newRb(340, id));
       (void)edit(line)->createXrecord(L"Values")->setFromRbChain(values);
     }},
    {"extended data",
     [](Drawing, Id line, Id id) {
       // Group 1001 names the application and has to come before its values. Group 1005 holds the
       // handle of an object.
       const KvResBufPtr data = KvResBuf::newRb(1001, L"ACAD");
       data->setNext(KvResBuf::newRb(1005, id));
       edit(line)->setXData(data);
     }},

    // --- copies
    {"copies of",
     [](Drawing d, Id, Id id) {
       const KvDbIdMappingPtr copies = KvDbIdMapping::createObject();
       d.deepCloneObjects({id}, d.getModelSpaceId(), *copies);
     }},
    {"copies into",
     [](Drawing d, Id line, Id id) {
       // Here the id is the new owner, while the object to copy is the valid line.
       const KvDbIdMappingPtr copies = KvDbIdMapping::createObject();
       d.wblockCloneObjects({line}, id, *copies, KvDb::kDrcReplace);
     }},
    {"export", [](Drawing d, Id, Id id) { (void)d.wblock(id); }},
    {"pieces into",
     [](Drawing d, Id, Id id) {
       // The reference is a sound one from model space, so that only the target block can be
       // wrong.
       const KvDbObjectId reference = WrongCalls::any(d, KvDbBlockReference::desc());
       (void)edit<KvDbEntity>(reference)->explodeToBlock(edit<KvDbBlockTableRecord>(id));
     }},

    // --- layouts, layers and xrefs
    {"current layout", [](Drawing d, Id, Id id) { d.setCurrentLayout(id); }},
    {"block of a new layout", [](Drawing d, Id, Id id) { d.createLayout(L"New", &id); }},
    {"active viewport", [](Drawing d, Id, Id id) { edit<KvDbLayout>(d.currentLayoutId())->setActiveViewportId(id); }},
    {"active tile",
     [](Drawing d, Id, Id id) { edit<KvDbViewportTable>(d.getViewportTableId())->SetActiveViewport(id); }},
    {"layer state",
     [](Drawing d, Id, Id id) {
       // The id serves as the viewport when saving and restoring, and as a layer in between.
       // Returned errors are ignored so that the next step still runs, but an exception skips the
       // remaining ones.
       KvDbLayerStateManager* const states = d.getLayerStateManager();
       (void)states->saveLayerState(L"S", KvDbLayerStateManager::kMaskAll, id);
       (void)states->addLayerStateLayers(L"S", {id});
       (void)states->restoreLayerState(L"S", id);
     }},
    {"xref", [](Drawing, Id, Id id) { (void)KvDbXRefMan::load({id}); }},
    {"record of an xref", [](Drawing d, Id, Id id) { (void)KvDbXRefManExt::bindRecords({id}, &d); }},
    {"selection in",
     [](Drawing, Id, Id id) {
       const KvGePoint3d corners[] = {{-9, -9, 0}, {99, 99, 0}};
       (void)KvDbSelectionSet::select(id, 2, corners);
     }},
    {"erasing", [](Drawing, Id, Id id) { (void)edit(id)->erase(); }},
};

TEST_F(WrongCalls, leaveADrawingThatCanBeSaved) {
  // The drawing is built and written once. Each pair of call and id then reads its own copy, so
  // that the damage of one pair cannot show up in the next.
  const std::string sound = fileOf(drawingWithEverything(services), {});
  const auto read = [&](const std::string& file) { return services.readFile(streamOf(file).get()); };
  const struct {
    const char* name;
    std::function<Id(Drawing)> find;
    // The finder then runs in a second copy read from the same file, so the id is that of a sound
    // object which merely lives in the wrong drawing.
    bool isForeign = false;
  } kIds[] = {{"no object", [](Drawing) { return Id(); }},
              {"a foreign line", [](Drawing d) { return any(d, KvDbLine::desc()); }, true},
              {"a foreign layer", [](Drawing d) { return d.getCLAYER(); }, true},
              {"a foreign space", [](Drawing d) { return d.getModelSpaceId(); }, true},
              {"the line itself", [](Drawing d) { return any(d, KvDbLine::desc()); }},
              {"its extension", [](Drawing d) { return extensionOf(any(d, KvDbLine::desc())); }},
              {"a reference", [](Drawing d) { return any(d, KvDbBlockReference::desc()); }},
              {"layer 0", [](Drawing d) { return d.getLayerZeroId(); }},
              {"a layer", [](Drawing d) { return d.getCLAYER(); }},
              {"model space", [](Drawing d) { return d.getModelSpaceId(); }},
              {"a table", [](Drawing d) { return d.getBlockTableId(); }},
              {"the root", [](Drawing d) { return d.getNamedObjectsDictionaryId(); }},
              {"a layout", [](Drawing d) { return d.findLayoutNamed(L"Layout1"); }},
              {"the layouts", [](Drawing d) { return d.getLayoutDictionaryId(false); }},
              {"a text style", [](Drawing d) { return d.getTEXTSTYLE(); }},
              {"the tile", [](Drawing d) { return d.activeViewportId(); }}};
  // 16 ids and 29 calls give 464 pairs. A new row in either table is combined with all rows of the
  // other.
  for (const auto& each : kIds)
    for (const auto& wrong : kCalls) {
      SCOPED_TRACE(std::string(wrong.name) + ": " + each.name);
      // Without a foreign id, both pointers lead to the same drawing.
      const KvDbDatabasePtr drawing = read(sound), other = each.isForeign ? read(sound) : drawing;
      // Only a KvError counts as a refusal. Any other exception leaves the test and fails it.
      try {
        wrong.call(*drawing, any(*drawing, KvDbLine::desc()), each.find(*other));
      } catch (const KvError&) {
      }
      // A call with a foreign id may have changed either drawing, so both are saved. Otherwise the
      // second is the first again, and one round is enough.
      for (const KvDbDatabasePtr& changed : {drawing, other}) {
        // Writing and reading both happen inside the check, so a failure of either is reported
        // with the names of the pair.
        EXPECT_NO_THROW(read(fileOf(changed, {})));
        if (!each.isForeign) break;
      }
      asserted("");
      services.warnings.clear();
    }
}

} // namespace
