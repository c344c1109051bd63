// Records of an xref that the host drawing uses: each kind of record, in each place that can refer to it, through each
// operation. The results are those for records of the host drawing itself. Exceptions:
//   - Without VISRETAIN, a record to which only a soft pointer refers is not kept. It could be purged, too.
//   - Without VISRETAIN, the layers of the xref have the linetypes that its file gives them.
//   - Exporting objects takes along only what they need, not what a soft pointer or extended data refer to.
#include "DbDimStyleTable.h"
#include "DbText.h"
#include "DbXrecord.h"
#include "DimVarDefs.h"
#include "TestXrefs.h"

namespace {

enum Kind { kLayer, kLinetype, kTextStyle, kDimStyle, kArrow, kNumKinds };

KvDbSymbolTablePtr tableOf(const KvDbDatabase* drawing, int kind) {
  const KvDbObjectId tables[] = {drawing->getLayerTableId(), drawing->getLinetypeTableId(),
                                 drawing->getTextStyleTableId(), drawing->getDimStyleTableId(),
                                 drawing->getBlockTableId()};
  return tables[kind].safeOpenObject(KvDb::kForWrite);
}

struct Place {
  std::string name;
  int kind;
  const KvRxClass* user; // the class of the object that refers to the record; KvDbDatabase for variables
  std::function<void(KvDbObject*, const KvDbObjectId&)> set;
  std::function<KvDbObjectId(KvDbObject*)> get;
  enum : int { kWithoutVisretain = 1, kInExports = 2 };
  int lost = 0; // when the reference or its record is not kept
};

KvResBufPtr itemFor(int code, const KvDbObjectId& id) {
  const KvResBufPtr item = KvResBuf::newRb(code);
  item->setObjectId(id);
  return item;
}

Place inXrecord(int kind, int code) {
  return {"xrecord " + std::to_string(code),
          kind,
          KvDbLine::desc(),
          [code](KvDbObject* user, const KvDbObjectId& id) {
            EXPECT_EQ(KvDbXrecordPtr(user->createXrecord(L"USE"))->setFromRbChain(itemFor(code, id)), eOk);
          },
          [](KvDbObject* user) {
            return KvDbXrecord::open(user, L"USE", KvDb::kForRead)->rbChain()->getObjectId(user->database());
          },
          code == 330 ? Place::kWithoutVisretain | Place::kInExports : 0};
}

Place inXData(int kind) {
  return {"extended data",
          kind,
          KvDbLine::desc(),
          [](KvDbObject* user, const KvDbObjectId& id) {
            user->database()->newRegApp(L"USE");
            const KvResBufPtr data = KvResBuf::newRb(1001, KvString(L"USE"));
            data->setNext(itemFor(1005, id));
            user->setXData(data);
          },
          [](KvDbObject* user) { return user->xData(L"USE")->next()->getObjectId(user->database()); },
          Place::kInExports};
}

Place inOverrideByName() {
  return {"named arrowhead", kArrow, KvDbLine::desc(),
          [](KvDbObject* user, const KvDbObjectId& id) {
            setDimVar(user, 5, KvResBuf::newRb(1000, KvDbSymUtil::getSymbolName(id)));
          },
          [](KvDbObject* user) { return KvDbObjectId(kvdbGetDimblk({}, user)); }};
}

template<class Set, class Get> Place makePlace(const char* name, int kind, const KvRxClass* user, Set set, Get get) {
  return {name, kind, user, set, get};
}

std::vector<Place> allPlaces() {
#define KV_PROPERTY(Class, kind, get, set)                                                                             \
  makePlace(                                                                                                           \
      #get, kind, Class::desc(),                                                                                       \
      [](KvDbObject* user, const KvDbObjectId& id) { (void)static_cast<Class*>(user)->set(id); },                      \
      [](KvDbObject* user) { return KvDbObjectId(static_cast<Class*>(user)->get()); })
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
  for (Place& place : places) {
    if (place.user == KvDbLayerTableRecord::desc()) place.lost = Place::kWithoutVisretain;
    if (place.user == KvDbDimStyleTableRecord::desc()) place.lost = Place::kInExports; // nothing needs the style
  }
  places.push_back(inOverrideByName());
  for (int kind = 0; kind < kNumKinds; ++kind)
    for (const Place& place : {inXrecord(kind, 340), inXrecord(kind, 330), inXData(kind)}) places.push_back(place);
  return places;
}

// Each place has a record of its own, so that no other place keeps it: "R0", "R1" ...
class UsedRecords : public TestXrefs {
protected:
  UsedRecords() {
    write("Site", newSiteWithRecords());
    attachAndLoad("Site");
    addRecord<KvDbDimStyleTableRecord>(database->getDimStyleTableId(), L"Own");
    for (size_t i = 0; i < places.size(); ++i) {
      const KvDbObjectId id = tableOf(database, places[i].kind)->getAt(L"Site|" + nameFor(i));
      EXPECT_EQ(id.originalDatabase(), database.get());
      places[i].set(addUser(i), id);
    }
    EXPECT_EQ(changed(database, L"Site|"), "");
  }

  static KvString nameFor(size_t place) { return KvString().format(L"R%d", static_cast<int>(place)); }

  KvDbDatabasePtr newSiteWithRecords(double dash = 1) {
    const KvDbDatabasePtr site = newSite();
    for (size_t i = 0; i < places.size(); ++i) {
      const KvRxClass* const classes[] = {KvDbLayerTableRecord::desc(), KvDbLinetypeTableRecord::desc(),
                                          KvDbTextStyleTableRecord::desc(), KvDbDimStyleTableRecord::desc(),
                                          KvDbBlockTableRecord::desc()};
      const KvDbSymbolTableRecordPtr record = classes[places[i].kind]->create();
      record->setName(nameFor(i));
      tableOf(site, places[i].kind)->add(record);
      if (const auto linetype = KvDbLinetypeTableRecord::cast(record); !linetype.isNull()) {
        linetype->setNumDashes(1);
        linetype->setDashLengthAt(0, dash);
      }
      if (places[i].kind == kArrow)
        add<KvDbDimStyleTableRecord>(site->getDimStyleTableId(), L"With" + nameFor(i))->setDimblk(record->objectId());
    }
    return site;
  }

  KvDbObjectPtr addUser(size_t place) const {
    const KvRxClass* const user = places[place].user;
    if (!user->isDerivedFrom(KvDbEntity::desc())) {
      const KvDbObjectPtr object = userOf(database, L"Site|", place);
      EXPECT_EQ(object->upgradeOpen(), eOk);
      return object;
    }
    const KvDbEntityPtr entity = user->create();
    openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(entity);
    (void)entity->setColorIndex(static_cast<KvUInt16>(place + 1));
    return entity;
  }

  KvDbObjectPtr userOf(KvDbDatabase* drawing, const KvString& prefix, size_t place) const {
    const KvRxClass* const user = places[place].user;
    if (user == KvDbDatabase::desc()) return drawing;
    if (user == KvDbLayerTableRecord::desc()) return tableOf(drawing, kLayer)->getAt(prefix + L"Walls").openObject();
    if (user == KvDbDimStyleTableRecord::desc()) return tableOf(drawing, kDimStyle)->getAt(L"Own").openObject();
    const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject();
    for (const KvDbEntityPtr entity : model->entities())
      if (entity->colorIndex() == place + 1) return entity;
    return nullptr;
  }

  // The places whose record is not the one with this prefix.
  std::string changed(KvDbDatabase* drawing, const KvString& prefix, int losses = 0) const {
    std::string text;
    for (size_t i = 0; i < places.size(); ++i) {
      const Place& place = places[i];
      if (place.lost & losses) continue;
      const KvDbObjectPtr user = userOf(drawing, prefix, i);
      const KvDbObjectId id = user.isNull() ? KvDbObjectId() : place.get(user);
      const KvString name = id.isErased() ? KvString(L"nothing") : KvDbSymUtil::getSymbolName(id);
      if (name != prefix + nameFor(i) || id.originalDatabase() != drawing)
        text += place.name + " of kind " + std::to_string(place.kind) + ": " + name.toUtf8() + "\n";
    }
    return text;
  }

  const std::vector<Place> places = allPlaces();
};

TEST_F(UsedRecords, surviveFiles) {
  const KvDbWriteOptions formats[] = {{}, {KvDb::kDwg, KvDb::vAC15}, {KvDb::kDxf}, {KvDb::kDxf, KvDb::vAC15}};
  for (const bool isLoaded : {true, false}) {
    for (const bool retains : {true, false})
      for (const KvDbWriteOptions& format : formats) {
        database->setVISRETAIN(retains);
        const KvDbDatabasePtr read = throughFile(database, format);
        read->setFilename(database->getFilename());
        const auto where = [&] { return testing::Message() << isLoaded << retains << " format " << &format - formats; };
        const int losses = retains ? 0 : Place::kWithoutVisretain;
        EXPECT_EQ(changed(read, L"Site|", losses), "") << where();
        EXPECT_EQ(KvDbXRefMan::loadAll(read, false), eOk);
        EXPECT_EQ(changed(read, L"Site|", losses), "") << where() << " and loaded";
      }
    database->setVISRETAIN(true);
    KvDbXRefMan::unload(block("Site"));
  }
}

TEST_F(UsedRecords, surviveOperations) {
  const std::tuple<const char*, KvString, std::function<void()>> operations[] = {
      {"unload", L"Site|", [&] { KvDbXRefMan::unload(block("Site")); }},
      {"reload", L"Site|", [&] { reload("Site"); }},
      {"rename", L"Plot|", [&] { block("Site")->setName(L"Plot"); }},
      {"bind", L"Site$0$", [&] { EXPECT_EQ(KvDbXRefMan::bind(block("Site")), eOk); }},
      {"bind as inserted", L"", [&] { EXPECT_EQ(KvDbXRefMan::bind(block("Site"), true), eOk); }}};
  for (const bool retains : {true, false}) {
    database->setVISRETAIN(retains);
    const int losses = retains ? 0 : Place::kWithoutVisretain;
    for (const auto& [name, prefix, change] : operations) {
      database->startUndoRecord();
      change();
      EXPECT_EQ(changed(database, prefix, losses), "") << name << retains;
      database->undo();
      EXPECT_EQ(changed(database, L"Site|"), "") << name << retains << " undone";
      database->redo();
      EXPECT_EQ(changed(database, prefix, losses), "") << name << retains << " redone";
      database->undo();
    }
  }
}

TEST_F(UsedRecords, areExported) { EXPECT_EQ(changed(database->wblock(), L"Site|", Place::kInExports), ""); }

TEST_F(UsedRecords, areReplacedWhereverTheyWereWhenTheXrefGoes) {
  expectStepsUndone({[&] { EXPECT_EQ(KvDbXRefMan::detach(block("Site")), eOk); }});
  for (size_t i = 0; i < places.size(); ++i)
    if (places[i].name.starts_with("override")) {
      const KvDbObjectId id = places[i].get(userOf(database, KvString(), i));
      EXPECT_TRUE(id.isNull() || !id.isErased()) << places[i].name;
    }
}

TEST_F(UsedRecords, takeTheDefinitionFromTheFile) {
  write("Site", newSiteWithRecords(3));
  reload("Site");
  const KvDbLinePtr line = userOf(database, L"Site|", 8);
  EXPECT_EQ(openAs<KvDbLinetypeTableRecord>(line->linetypeId())->dashLengthAt(0), 3);
  EXPECT_EQ(changed(database, L"Site|"), "");
}

} // namespace
