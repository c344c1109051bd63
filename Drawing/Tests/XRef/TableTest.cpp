// Records of an xref that the host drawing uses: each kind of record, in each place that can refer to it, through each
// operation. The results are those for records of the host drawing itself. Exceptions:
//   - Without VISRETAIN, a record to which only a soft pointer refers is not kept. It could be purged, too.
//   - Without VISRETAIN, the layers of the xref have the linetypes that its file gives them, in viewports too.
//   - Exporting objects takes along only what they need, not what a soft pointer or extended data refer to, and no
//     variables, viewports of paper space and unused styles.
#include "DbDimStyleTable.h"
#include "DbDictionary.h"
#include "DbIdMapping.h"
#include "DbLayerStateManager.h"
#include "DbMlineStyle.h"
#include "DbText.h"
#include "DbViewport.h"
#include "DbXrecord.h"
#include "DimVarDefs.h"
#include "TestXrefs.h"

namespace {

// The values index the arrays in tableOf and addNewRecord, so a new kind needs an entry at the
// same position in both. An arrow is a block, whose record is in the block table. kNumKinds ends
// the loop in allPlaces that adds xrecords and extended data for each kind.
enum Kind { kLayer, kLinetype, kTextStyle, kDimStyle, kArrow, kNumKinds };

// Opens the table for writing, because addNewRecord adds to it. The kind must be below kNumKinds;
// nothing checks the index.
KvDbSymbolTablePtr tableOf(const KvDbDatabase* drawing, int kind) {
  const KvDbObjectId tables[] = {drawing->getLayerTableId(), drawing->getLinetypeTableId(),
                                 drawing->getTextStyleTableId(), drawing->getDimStyleTableId(),
                                 drawing->getBlockTableId()};
  return tables[kind].safeOpenObject(KvDb::kForWrite);
}

// One way to refer to a record. set stores the id in the user, get reads it back in whatever
// drawing the user is by then, so neither may remember objects of the first drawing.
struct Place {
  std::string name;
  int kind;
  const KvRxClass* user; // the class of the object that refers to the record; KvDbDatabase for variables
  std::function<void(KvDbObject*, const KvDbObjectId&)> set;
  std::function<KvDbObjectId(KvDbObject*)> get;
  // Bits that changed() compares with the losses that a test allows. A place is skipped if they
  // share one: with lost = 1 | 4 = 5, it is skipped for losses 1 and for 2 | 4 = 6, but checked
  // for 2. kOutsideOfEntities is for copies that take along only the entities of model space.
  enum : int { kWithoutVisretain = 1, kInExports = 2, kOutsideOfEntities = 4 };
  int lost = 0; // when the reference or its record is not kept
};

KvResBufPtr itemFor(int code, const KvDbObjectId& id) {
  const KvResBufPtr item = KvResBuf::newRb(code);
  item->setObjectId(id);
  return item;
}

// The xrecord is in the extension dictionary of a line. Code 340 is a hard pointer, which has to
// keep the record, so nothing is lost. Code 330 is a soft pointer, whose record may go without
// VISRETAIN and in exports: 1 | 2 = 3.
Place inXrecord(int kind, int code) {
  return {"xrecord " + std::to_string(code),
          kind,
          KvDbLine::desc(),
          [code](KvDbObject* user, const KvDbObjectId& id) {
            EXPECT_EQ(KvDbXrecordPtr(user->createXrecord(L"USE"))->setFromRbChain(itemFor(code, id)), eOk);
          },
          [](KvDbObject* user) {
            // An xrecord that did not come along gives a null id, so that changed() can report the
            // place instead of failing here.
            const KvDbXrecordPtr data = KvDbXrecord::open(user, L"USE", KvDb::kForRead);
            return data.isNull() ? KvDbObjectId() : data->rbChain()->getObjectId(user->database());
          },
          code == 330 ? Place::kWithoutVisretain | Place::kInExports : 0};
}

// The reference is a handle (1005) behind the name of the application (1001). The getter therefore
// skips the first item with next() and resolves the handle in the drawing that the user is in at
// that time.
Place inXData(int kind) {
  return {"extended data",
          kind,
          KvDbLine::desc(),
          [](KvDbObject* user, const KvDbObjectId& id) {
            // Extended data need an application that is registered in the same drawing, so this
            // comes before setXData.
            user->database()->newRegApp(L"USE");
            const KvResBufPtr data = KvResBuf::newRb(1001, KvString(L"USE"));
            data->setNext(itemFor(1005, id));
            user->setXData(data);
          },
          [](KvDbObject* user) { return user->xData(L"USE")->next()->getObjectId(user->database()); },
          Place::kInExports};
}

// The override holds the name of the block as a string (1000), not its id, and kvdbGetDimblk has
// to find the block by it. After a rename or a bind, the stored name must therefore still lead to
// the record, though no pointer does.
Place inOverrideByName() {
  return {"named arrowhead", kArrow, KvDbLine::desc(),
          [](KvDbObject* user, const KvDbObjectId& id) {
            setDimVar(user, 5, KvResBuf::newRb(1000, KvDbSymUtil::getSymbolName(id)));
          },
          [](KvDbObject* user) { return KvDbObjectId(kvdbGetDimblk({}, user)); }};
}

Place inDashes() {
  return {"dash", kTextStyle, KvDbLinetypeTableRecord::desc(),
          [](KvDbObject* user, const KvDbObjectId& id) {
            auto* linetype = static_cast<KvDbLinetypeTableRecord*>(user);
            // The dash with index 0 has to exist before it can get a style and a text.
            linetype->setNumDashes(2);
            linetype->setShapeStyleAt(0, id);
            linetype->setTextAt(0, L"GAS");
          },
          [](KvDbObject* user) { return static_cast<KvDbLinetypeTableRecord*>(user)->shapeStyleAt(0); }};
}

// The getter reads element 0, so this relies on the style "Own" having no elements before set adds
// one.
Place inMultilineStyle() {
  return {"multiline style", kLinetype, KvDbMlineStyle::desc(),
          [](KvDbObject* user, const KvDbObjectId& id) {
            static_cast<KvDbMlineStyle*>(user)->addElement(0, KvCmColor(), id);
          },
          [](KvDbObject* user) { return static_cast<KvDbMlineStyle*>(user)->elementAt(0).linetypeId; }};
}

// One layer is frozen per viewport, so the first one in the list is the record of the place. An
// empty list gives a null id.
Place inFrozenLayers() {
  return {
      "frozen in viewport",
      kLayer,
      KvDbViewport::desc(),
      [](KvDbObject* user, const KvDbObjectId& id) { static_cast<KvDbViewport*>(user)->freezeLayersInViewport({id}); },
      [](KvDbObject* user) {
        KvDbObjectIdArray frozen;
        static_cast<KvDbViewport*>(user)->getFrozenLayerList(frozen);
        return frozen.isEmpty() ? KvDbObjectId() : frozen[0];
      },
      Place::kWithoutVisretain};
}

// Finds the layer by the end of its name, as the getters know no prefix: it is "Site|Walls",
// "Plot|Walls", "Site$0$Walls" or just "Walls", depending on the operation. The first match
// counts, so a test must not add another layer whose name ends like this.
KvDbLayerTableRecordPtr layerOfXref(const KvDbDatabase* drawing) {
  for (const KvDbLayerTableRecordPtr layer : tableOf(drawing, kLayer)->records())
    if (layer->getName().right(5).iCompare(L"Walls") == 0) return layer;
  return nullptr;
}

// The layer stores this linetype, under the id of the viewport. The viewport is still the user,
// since addUser has to create it and userOf has to find it again, while the layer is looked up in
// the drawing of the viewport.
Place inViewportOverrides() {
  return {"viewport override",
          kLinetype,
          KvDbViewport::desc(),
          [](KvDbObject* user, const KvDbObjectId& id) {
            const KvDbLayerTableRecordPtr layer = layerOfXref(user->database());
            EXPECT_EQ(layer->upgradeOpen(), eOk);
            layer->setLinetypeObjectId(id, user->objectId());
          },
          [](KvDbObject* user) { return layerOfXref(user->database())->linetypeObjectId(user->objectId()); },
          Place::kWithoutVisretain};
}

// A layer state names its layers instead of pointing to them. The getter looks up the first name
// that is left in the state, which must be that of the record after renaming and binding, too.
Place inLayerState() {
  return {"layer state",
          kLayer,
          KvDbDatabase::desc(),
          [](KvDbObject* user, const KvDbObjectId& id) {
            auto* drawing = static_cast<KvDbDatabase*>(user);
            KvDbLayerStateManager* const states = drawing->getLayerStateManager();
            EXPECT_EQ(states->saveLayerState(L"Own", KvDbLayerStateManager::kMaskAll), eOk);
            KvArray<KvString> others;
            EXPECT_EQ(states->getLayerStateLayers(others, L"Own"), eOk);
            // The state was saved with the layers of the whole drawing. Taking the name of the
            // record off the list and removing the rest leaves one layer in the state. Otherwise
            // names[0] could be another layer, and the state would refer to the records of other
            // places.
            others.remove(KvDbSymUtil::getSymbolName(id));
            EXPECT_EQ(states->removeLayerStateLayers(L"Own", others), eOk);
          },
          [](KvDbObject* user) {
            // If there is no such state, the list stays empty and the result is a null id; that is
            // why the status is ignored.
            KvArray<KvString> names;
            auto* drawing = static_cast<KvDbDatabase*>(user);
            (void)drawing->getLayerStateManager()->getLayerStateLayers(names, L"Own");
            return names.isEmpty() ? KvDbObjectId() : KvDbSymUtil::getLayerId(names[0], drawing);
          },
          Place::kWithoutVisretain};
}

// Turns the two lambdas of a macro into the functions of a Place. lost stays 0 here, and allPlaces
// sets it afterwards.
template<class Set, class Get> Place makePlace(const char* name, int kind, const KvRxClass* user, Set set, Get get) {
  return {name, kind, user, set, get};
}

// The position in this list identifies a place everywhere: it gives the name of its record ("R8")
// and the color of its entity (9). The test takeTheDefinitionFromTheFile uses position 8, the
// linetype of a line, so inserting a place before it changes what that test looks at.
std::vector<Place> allPlaces() {
#define KV_PROPERTY(Class, kind, get, set)                                                                             \
  makePlace(                                                                                                           \
      #get, kind, Class::desc(),                                                                                       \
      [](KvDbObject* user, const KvDbObjectId& id) { (void)static_cast<Class*>(user)->set(id); },                      \
      [](KvDbObject* user) { return KvDbObjectId(static_cast<Class*>(user)->get()); })
// The override is stored on a line, and read with nothing but the line to supply a value. If it
// were lost, the getter would not return the record of this place.
#define KV_OVERRIDE(kind, Variable)                                                                                    \
  makePlace(                                                                                                           \
      "override of " #Variable, kind, KvDbLine::desc(),                                                                \
      [](KvDbObject* user, const KvDbObjectId& id) { kvdbSet##Variable(user, id); },                                   \
      [](KvDbObject* user) { return KvDbObjectId(kvdbGet##Variable({}, user)); })
  std::vector<Place> places{KV_PROPERTY(KvDbDatabase, kLayer, getCLAYER, setCLAYER),
                            KV_PROPERTY(KvDbDatabase, kLinetype, getCELTYPE, setCELTYPE),
                            KV_PROPERTY(KvDbDatabase, kLinetype, dimltype, setDimltype),
                            KV_PROPERTY(KvDbDatabase, kTextStyle, getTEXTSTYLE, setTEXTSTYLE),
                            KV_PROPERTY(KvDbDatabase, kTextStyle, dimtxsty, setDimtxsty),
                            KV_PROPERTY(KvDbDatabase, kDimStyle, getDIMSTYLE, setDIMSTYLE),
                            KV_PROPERTY(KvDbDatabase, kArrow, dimblk, setDimblk),
                            KV_PROPERTY(KvDbLine, kLayer, layerId, setLayer),
                            KV_PROPERTY(KvDbLine, kLinetype, linetypeId, setLinetype),
                            KV_PROPERTY(KvDbText, kTextStyle, textStyle, setTextStyle),
                            KV_PROPERTY(KvDbDimStyleTableRecord, kLinetype, dimltex1, setDimltex1),
                            KV_PROPERTY(KvDbDimStyleTableRecord, kTextStyle, dimtxsty, setDimtxsty),
                            KV_PROPERTY(KvDbDimStyleTableRecord, kArrow, dimblk1, setDimblk1),
                            KV_PROPERTY(KvDbLayerTableRecord, kLinetype, linetypeObjectId, setLinetypeObjectId),
                            KV_OVERRIDE(kLinetype, Dimltex2),
                            KV_OVERRIDE(kTextStyle, Dimtxsty),
                            KV_OVERRIDE(kArrow, Dimblk)};
#undef KV_PROPERTY
#undef KV_OVERRIDE
  // Without VISRETAIN the layer "Walls" gets back the linetype "Dashed" from newSite, so the one
  // set in the host is gone.
  for (Place& place : places) {
    if (place.user == KvDbLayerTableRecord::desc()) place.lost = Place::kWithoutVisretain;
  }
  for (const Place& place :
       {inOverrideByName(), inDashes(), inMultilineStyle(), inFrozenLayers(), inViewportOverrides(), inLayerState()})
    places.push_back(place);
  // Adds what follows from the class of the user. The dash starts with 0, gets 4 for being outside
  // of entities, then 2 for exports, 6 in total. The linetype of a layer goes from 1 to 5.
  for (Place& place : places) {
    if (!place.user->isDerivedFrom(KvDbEntity::desc())) place.lost |= Place::kOutsideOfEntities;
    // nothing needs these styles
    if (place.user != KvDbDatabase::desc() && place.user != KvDbLayerTableRecord::desc() &&
        place.lost & Place::kOutsideOfEntities)
      place.lost |= Place::kInExports;
    // This has to follow the test above. A viewport that already had this flag would get
    // kInExports as well, and wblock of the whole drawing would no longer be checked for it.
    if (place.user == KvDbViewport::desc()) place.lost |= Place::kOutsideOfEntities; // it is in paper space
  }
  // Three places for each of the five kinds, 15 in total. They bring their own flags, and their
  // users are lines, so the loop above would have nothing to add.
  for (int kind = 0; kind < kNumKinds; ++kind)
    for (const Place& place : {inXrecord(kind, 340), inXrecord(kind, 330), inXData(kind)}) places.push_back(place);
  return places;
}

// Each place has a record of its own, so that no other place keeps it: "R0", "R1" ...
class UsedRecords : public TestXrefs {
protected:
  // The list of places is a member with an initializer, so it is complete before this runs. The
  // file has to be written first, because useRecords loads it.
  UsedRecords() {
    write("Site", newSiteWithRecords());
    useRecords([this] { return database.get(); });
  }

  // Attaches the xref and makes each place refer to its record. The ids come from the host drawing
  // or from the loaded drawing of the xref. The latter exists only after attachAndLoad, hence a
  // function instead of a pointer.
  void useRecords(const std::function<KvDbDatabase*()>& drawingOfIds) {
    attachAndLoad("Site");
    // These three are users themselves: places in dimension styles, linetypes and multiline styles
    // look for "Own". They have to exist before addUser asks for them.
    addRecord<KvDbDimStyleTableRecord>(database->getDimStyleTableId(), L"Own");
    addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Own");
    openAs<KvDbDictionary>(database->getMLStyleDictionaryId(true))->setAt(L"Own", KvDbMlineStyle::createObject());
    for (size_t i = 0; i < places.size(); ++i) {
      const KvDbObjectId id = tableOf(drawingOfIds(), places[i].kind)->getAt(L"Site|" + nameFor(i));
      EXPECT_EQ(id.originalDatabase(), drawingOfIds());
      places[i].set(addUser(i), id);
    }
    // The state from which the tests start: whichever drawing the ids came from, the host must now
    // refer to records of its own, without losses.
    EXPECT_EQ(changed(database, L"Site|"), "");
  }

  static KvString nameFor(size_t place) { return KvString().format(L"R%d", static_cast<int>(place)); }

  // Creates the record for a place, "R8" for place 8, in the table of its kind. The classes are in
  // the order of Kind. The name is set before the record goes into the table, where it will be
  // looked up by name.
  KvDbSymbolTableRecordPtr addNewRecord(const KvDbDatabase* drawing, size_t place) const {
    const KvRxClass* const classes[] = {KvDbLayerTableRecord::desc(), KvDbLinetypeTableRecord::desc(),
                                        KvDbTextStyleTableRecord::desc(), KvDbDimStyleTableRecord::desc(),
                                        KvDbBlockTableRecord::desc()};
    const KvDbSymbolTableRecordPtr record = classes[places[place].kind]->create();
    record->setName(nameFor(place));
    tableOf(drawing, places[place].kind)->add(record);
    return record;
  }

  // Another dash length gives a file with the same names but other definitions, by which a test
  // can see whether a reload took them over.
  KvDbDatabasePtr newSiteWithRecords(double dash = 1) {
    const KvDbDatabasePtr site = newSite();
    for (size_t i = 0; i < places.size(); ++i) {
      const KvDbSymbolTableRecordPtr record = addNewRecord(site, i);
      if (const auto linetype = KvDbLinetypeTableRecord::cast(record); !linetype.isNull()) {
        linetype->setNumDashes(2);
        linetype->setDashLengthAt(0, dash);
        linetype->setDashLengthAt(1, -1);
      }
      // In the site, a dimension style uses the block as its arrowhead: "WithR6" for the block
      // "R6". The longer name keeps it apart from the dimension styles that are records of places.
      if (places[i].kind == kArrow)
        add<KvDbDimStyleTableRecord>(site->getDimStyleTableId(), L"With" + nameFor(i))->setDimblk(record->objectId());
    }
    return site;
  }

  // Returns the object on which a place sets its reference, open for writing. Styles, layers and
  // the drawing exist already and are looked up. An entity is created, with the color place + 1,
  // by which userOf finds it again in any copy. Adding 1 avoids color 0, which is ByBlock, and the
  // highest number must stay below 256, which is ByLayer.
  KvDbObjectPtr addUser(size_t place) const {
    const KvRxClass* const user = places[place].user;
    if (!user->isDerivedFrom(KvDbEntity::desc())) {
      const KvDbObjectPtr object = userOf(database, L"Site|", place);
      EXPECT_EQ(object->upgradeOpen(), eOk);
      return object;
    }
    const KvDbEntityPtr entity = user->create();
    // The entity has to be in the drawing before set runs, since several places ask it for its
    // database.
    openAs<KvDbBlockTableRecord>(spaceOf(database, user))->appendKvDbEntity(entity);
    (void)entity->setColorIndex(static_cast<KvUInt16>(place + 1));
    if (const KvDbViewportPtr viewport = KvDbViewport::cast(entity); !viewport.isNull()) {
      viewport->setWidth(1);
      viewport->setHeight(1);
    }
    return entity;
  }

  // Viewports are looked for in paper space, other entities in model space, or in the block "Part"
  // if the plan was inserted into this drawing. addUser and userOf share this, so that they agree
  // on the space.
  static KvDbObjectId spaceOf(const KvDbDatabase* drawing, const KvRxClass* user) {
    const KvDbObjectId part = KvDbSymUtil::getBlockId(L"Part", drawing); // where the drawing has been inserted
    return user == KvDbViewport::desc() ? drawing->getPaperSpaceId()
           : part.isNull()              ? drawing->getModelSpaceId()
                                        : part;
  }

  // Finds the user again after an operation or in another drawing, where old pointers are of no
  // use. The prefix matters only for the layer of the xref; the "Own" styles belong to the host
  // and keep their names. If the entity did not come along, the result is null.
  KvDbObjectPtr userOf(KvDbDatabase* drawing, const KvString& prefix, size_t place) const {
    const KvRxClass* const user = places[place].user;
    if (user == KvDbDatabase::desc()) return drawing;
    if (user == KvDbLayerTableRecord::desc()) return tableOf(drawing, kLayer)->getAt(prefix + L"Walls").openObject();
    if (user == KvDbDimStyleTableRecord::desc()) return tableOf(drawing, kDimStyle)->getAt(L"Own").openObject();
    if (user == KvDbLinetypeTableRecord::desc()) return tableOf(drawing, kLinetype)->getAt(L"Own").openObject();
    if (user == KvDbMlineStyle::desc())
      return KvDbDictionaryPtr(drawing->getMLStyleDictionaryId(true).safeOpenObject())->getAt(L"Own").openObject();
    const KvDbBlockTableRecordPtr space = spaceOf(drawing, user).safeOpenObject();
    for (const KvDbEntityPtr entity : space->entities())
      if (entity->colorIndex() == place + 1) return entity;
    return nullptr;
  }

  // The places whose record is not the one with this prefix.
  std::string changed(KvDbDatabase* drawing, const KvString& prefix, int losses = 0) const {
    // Each failure adds a line such as "dash of kind 2: R3", and an empty text means that the
    // references are right. The prefix up to the bar is cut off, so that the list for "Site|" can
    // be compared with the one for records of the host itself.
    std::string text;
    for (size_t i = 0; i < places.size(); ++i) {
      const Place& place = places[i];
      if (place.lost & losses) continue;
      const KvDbObjectPtr user = userOf(drawing, prefix, i);
      const KvDbObjectId id = user.isNull() ? KvDbObjectId() : place.get(user);
      const KvString name = id.isErased() ? KvString(L"nothing") : KvDbSymUtil::getSymbolName(id);
      // The name alone is not enough: a record in the loaded drawing of the xref can have the same
      // name, but the host must not refer to it. Such a line says "foreign".
      if (name.iCompare(prefix + nameFor(i)) != 0 || id.originalDatabase() != drawing)
        text += place.name + " of kind " + std::to_string(place.kind) +
                (id.originalDatabase() == drawing ? ": " : ": foreign ") + name.mid(name.find(L'|') + 1).toUtf8() +
                "\n";
    }
    return text;
  }

  const std::vector<Place> places = allPlaces();
};

// Writes and reads the plan in several formats, with the xref loaded and unloaded, and compares
// the result with that of a plan whose records are its own. What a format cannot store is then
// missing in both and is no failure.
TEST_F(UsedRecords, surviveFiles) {
  const KvDbWriteOptions formats[] = {
      {}, {KvDb::kDwg, KvDb::vAC15}, {KvDb::kDxf}, {KvDb::kDxf, KvDb::vAC15}, {KvDb::kDxf, KvDb::vAC12}};
  const KvDbDatabasePtr own = throughFile(database, {}); // the same with records of the host drawing itself
  // The xref is stored as "Site.dwg" without a folder, so the copy needs the path of the plan to
  // find it.
  own->setFilename(database->getFilename());
  EXPECT_EQ(KvDbXRefMan::loadAll(own, false), eOk);
  // Binding as inserted drops the prefix: "Site|R8" becomes "R8", which is why the expected list
  // is made with an empty prefix.
  EXPECT_EQ(KvDbXRefMan::bind(openAs<KvDbBlockTableRecord>(KvDbSymUtil::getBlockId(L"Site", own)), true), eOk);
  for (const bool isLoaded : {true, false}) {
    for (const bool retains : {true, false})
      for (const KvDbWriteOptions& format : formats) {
        database->setVISRETAIN(retains);
        const KvDbDatabasePtr read = throughFile(database, format);
        read->setFilename(database->getFilename());
        // The number of the format is its distance from the start of the array, so the loop
        // variable must remain a reference. A copy would have an unrelated address.
        const auto where = [&] { return testing::Message() << isLoaded << retains << " format " << &format - formats; };
        const int losses = retains ? 0 : Place::kWithoutVisretain;
        const std::string expected = changed(throughFile(own, format), KvString(), losses);
        // Makes sure that the comparison means something: apart from the oldest format, vAC12,
        // records of the host itself must come through without losses.
        EXPECT_TRUE(expected.empty() || format.version == KvDb::vAC12) << expected;
        EXPECT_EQ(changed(read, L"Site|", losses), expected) << where();
        // The references are compared both before and after loading, because loading connects the
        // records in the file with those of the xref.
        EXPECT_EQ(KvDbXRefMan::loadAll(read, false), eOk);
        EXPECT_EQ(changed(read, L"Site|", losses), expected) << where() << " and loaded";
      }
    // The inner loops end with VISRETAIN off. It is switched on before unloading, as the second
    // round starts by expecting the places that only VISRETAIN keeps.
    database->setVISRETAIN(true);
    KvDbXRefMan::unload(block("Site"));
  }
}

// Runs each operation twice: on the complete drawing with undo and redo, and on one just read from
// the file. The prefix is what the names must start with afterwards, so a rename is expected to
// turn "Site|R8" into "Plot|R8".
TEST_F(UsedRecords, surviveOperations) {
  struct Operation {
    const char* name;
    KvString prefix;
    std::function<void()> run;
  };
  const Operation operations[] = {
      {"unload", L"Site|", [&] { KvDbXRefMan::unload(block("Site")); }},
      {"reload", L"Site|", [&] { reload("Site"); }},
      {"rename", L"Plot|", [&] { block("Site")->setName(L"Plot"); }},
      {"bind", L"Site$0$", [&] { EXPECT_EQ(KvDbXRefMan::bind(block("Site")), eOk); }},
      {"bind as inserted", L"", [&] { EXPECT_EQ(KvDbXRefMan::bind(block("Site"), true), eOk); }},
      {"bind as inserted over namesakes", L"", [&] {
         // The host gets its own "R0", "R1" and so on before the bind, so that the names without
         // prefix are taken already. The references must still end at records with just these
         // names.
         for (size_t i = 0; i < places.size(); ++i) addNewRecord(database, i);
         EXPECT_EQ(KvDbXRefMan::bind(block("Site"), true), eOk);
       }}};
  database->writeFile(pathOf("plan"));
  const KvDbDatabasePtr whole = database;
  for (const bool retains : {true, false})
    for (const Operation& operation : operations) {
      SCOPED_TRACE(testing::Message() << operation.name << retains);
      const int losses = retains ? 0 : Place::kWithoutVisretain;
      // The operations work on the member database, which the second half of the loop replaces, so
      // each round has to put the complete drawing back.
      database = whole;
      database->setVISRETAIN(retains);
      database->startUndoRecord();
      operation.run();
      EXPECT_EQ(changed(database, operation.prefix, losses), "");
      expectSound(database);
      database->undo();
      // No losses are allowed here, even without VISRETAIN: undoing must bring back what the
      // operation dropped.
      EXPECT_EQ(changed(database, L"Site|"), "") << "undone";
      database->redo();
      EXPECT_EQ(changed(database, operation.prefix, losses), "") << "redone";
      // Leaves the complete drawing as it was, for the next operation.
      database->undo();

      database = services.readFile(pathOf("plan"), false, true);
      database->setVISRETAIN(retains);
      // The drawing just read has not loaded its xref yet, and the operations expect a loaded one.
      EXPECT_EQ(KvDbXRefMan::load(database, L"Site"), eOk);
      operation.run();
      EXPECT_EQ(changed(database, operation.prefix, losses), "") << "partially opened";
    }
}

TEST_F(UsedRecords, areExported) {
  // This exports the whole drawing, so layers and variables are checked as well; the copies below
  // leave out what is outside of entities.
  EXPECT_EQ(changed(database->wblock(), L"Site|", Place::kInExports), "");
  KvDbObjectIdArray entities;
  for (const KvDbObjectId& id : openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->ids()) entities.append(id);
  const std::pair<const char*, std::function<void(KvDbDatabase*)>> ways[] = {
      {"insert", [&](KvDbDatabase* other) { other->insert(L"Part", database); }},
      {"clone", [&](KvDbDatabase* other) {
         database->wblockCloneObjects(entities, other->getModelSpaceId(), *KvDbIdMapping::createObject(),
                                      KvDb::kDrcIgnore);
       }}};
  // If the other drawing already has a block "Site", the xref cannot keep that name, and its
  // records must arrive as "Site$0$R8" instead of "Site|R8".
  for (const KvString prefix : {L"Site|", L"Site$0$"})
    for (const auto& [way, copy] : ways) {
      const KvDbDatabasePtr other = services.createDatabase();
      other->setFilename(pathOf("other"));
      if (prefix != L"Site|") addRecord<KvDbBlockTableRecord>(other->getBlockTableId(), L"Site");
      copy(other);
      EXPECT_EQ(changed(other, prefix, Place::kInExports | Place::kOutsideOfEntities), "") << way;
      expectSound(other);
    }
}

// Repeats the setup in a new plan, with ids from the drawing of the xref instead of the host. The
// check is the one at the end of useRecords: the places must refer to the records of the host even
// so.
TEST_F(UsedRecords, areAlsoFoundByTheIdsOfTheLoadedDrawing) {
  database = services.createDatabase();
  database->setFilename(pathOf("plan"));
  useRecords([this] { return block("Site")->xrefDatabase(); });
}

TEST_F(UsedRecords, areNotPurged) {
  // Places with soft references are left out, as these do not protect a record. purge takes the
  // ids that are still in use off the list, so nothing may remain on it.
  KvDbObjectIdArray unused;
  for (size_t i = 0; i < places.size(); ++i)
    if (!(places[i].lost & Place::kWithoutVisretain))
      unused.append(tableOf(database, places[i].kind)->getAt(L"Site|" + nameFor(i)));
  database->purge(unused);
  std::string names;
  for (const KvDbObjectId& id : unused) names += KvDbSymUtil::getSymbolName(id).toUtf8() + " ";
  EXPECT_EQ(names, "");
}

// The xref goes by detaching it, by erasing its references and then its block, or by inserting
// another drawing under its name. Afterwards no checked place may refer to an erased record: it
// has a null id or another record.
TEST_F(UsedRecords, areReplacedWhereverTheyWereWhenTheXrefGoes) {
  const std::function<void()> ways[] = {[&] { EXPECT_EQ(KvDbXRefMan::detach(block("Site")), eOk); },
                                        [&] {
                                          KvDbObjectIdArray inserts;
                                          block("Site")->getBlockReferenceIds(inserts);
                                          for (const KvDbObjectId& id : inserts) (void)openAs<KvDbEntity>(id)->erase();
                                          EXPECT_EQ(block("Site")->erase(), eOk);
                                        },
                                        [&] { database->insert(L"Site", services.createDatabase()); }};
  const auto expectReplaced = [&] {
    for (size_t i = 0; i < places.size(); ++i) {
      // A place with any flag is skipped, which leaves references of lines and texts, and the dash
      // by exception. The layer of the xref is among those skipped, so userOf needs no prefix.
      if (places[i].lost && places[i].name != "dash") continue;
      const KvDbObjectId id = places[i].get(userOf(database, KvString(), i));
      EXPECT_TRUE(id.isNull() || !id.isErased()) << places[i].name;
    }
    expectSound(database);
  };
  database->writeFile(pathOf("plan"));
  const KvDbDatabasePtr whole = database;
  for (const auto& way : ways) {
    SCOPED_TRACE(&way - ways);
    database = whole;
    expectStepsUndone({way});
    expectReplaced();
    // expectStepsUndone ends with the step redone, so one undo restores the xref and its
    // references.
    database->undo();
    EXPECT_EQ(changed(database, L"Site|"), "");
    database = services.readFile(pathOf("plan"), false, true);
    way();
    expectReplaced();
  }
}

TEST_F(UsedRecords, takeTheDefinitionFromTheFile) {
  // Replaces the file with one whose linetypes have a first dash of 3 instead of 1. After the
  // reload, the same reference must lead to the new length.
  write("Site", newSiteWithRecords(3));
  reload("Site");
  // Place 8 is the linetype of a line in the order of allPlaces.
  const KvDbLinePtr line = userOf(database, L"Site|", 8);
  EXPECT_EQ(openAs<KvDbLinetypeTableRecord>(line->linetypeId())->dashLengthAt(0), 3);
  EXPECT_EQ(changed(database, L"Site|"), "");
}

} // namespace
