// An application works in the drawing of a loaded xref, whose ids lead to records of the host drawing.
#include "Audits.h"
#include "DbAnnotationScale.h"
#include "DbDictionary.h"
#include "DbObjectIdGraph.h"
#include "DbText.h"
#include "Ge/KvGeMatrix3d.h"
#include "TestXrefs.h"
#include "ValueList.h"

namespace {

// Loads the xref Site and keeps its drawing in "site", where the tests audit, purge, read and copy
// objects as an application would. While the symbols are forwarded, ids in that drawing lead to
// records of the host, so a layer is called "Site|Walls". restoreOriginalXrefSymbols() switches to
// the drawing's own records, where the same layer is "Walls", and restoreForwardingXrefSymbols()
// switches back. The tests call the two in this order and finish with the forwarded state.
struct OpenedXref : TestXrefs {
  OpenedXref() {
    const KvDbDatabasePtr written = newSite();
    add<KvDbLayerTableRecord>(written->getLayerTableId(), L"Unused");
    add<KvDbTextStyleTableRecord>(written->getTextStyleTableId(), L"Notes");
    // The application name has to be registered in the drawing before extended data can use it.
    written->newRegApp(L"SURVEY");
    // The data holds a reference of two kinds: a layer by its name (1003) and a block by its
    // handle (1005). Both have to follow when the symbols are switched or the entity is copied.
    const KvResBufPtr data = KvResBuf::newRb(1001, L"SURVEY");
    data->setNext(KvResBuf::newRb(1003, L"Walls"))
        ->setNext(KvResBuf::newRb(1005, KvDbSymUtil::getBlockId(L"Door", written)));
    firstIn(written)->setXData(data);
    written->setDimblk(KvDbSymUtil::getBlockId(L"Door", written));
    write("Site", written);
    attachAndLoad("Site");
    site = block("Site")->xrefDatabase();
  }
  // Opens for writing, since the tests also change the entity that they get.
  static KvDbEntityPtr firstIn(const KvDbDatabase* drawing) {
    return openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())->newIterator()->entity(KvDb::kForWrite);
  }
  static KvDbObjectId append(const KvDbDatabase* drawing, const KvDbEntityPtr& entity) {
    return openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())->appendKvDbEntity(entity);
  }

  KvDbDatabasePtr site;
};

TEST_F(OpenedXref, isSoundAndKeepsItsRecordsWhenItIsRepaired) {
  const Names styles = namesIn(site->getTextStyleTableId());
  const std::string before = picture();
  // Nothing may need a repair, although the names in this drawing contain a bar and its ids lead
  // into another database.
  expectOnlyFixed(0, [this](KvDbAuditInfo* info) { site->auditDatabase(info); });
  EXPECT_EQ(namesIn(site->getTextStyleTableId()), styles);
  EXPECT_EQ(picture(), before);

  site->restoreOriginalXrefSymbols();
  // This must be done to the drawing's own record, so the original symbols are active during the
  // change. It is the one real error: the audit has to find it behind the forwarded records and
  // fix it once.
  openAs<KvDbBlockTableRecord>(KvDbSymUtil::getBlockId(L"Door", site))->setName(L"Door|Left");
  site->restoreForwardingXrefSymbols();
  KvDbAuditInfo repair;
  repair.setFixErrors(true);
  site->auditDatabase(&repair);
  EXPECT_EQ(repair.numFixes(), 1);
  const KvDbDatabasePtr saved = throughFile(site, {});
  // The correction has to be in the xref's own block table, as the saved file shows, and not just
  // in the host drawing.
  for (const std::string& name : namesIn(saved->getBlockTableId())) EXPECT_EQ(name.find('|'), std::string::npos);
}

TEST_F(OpenedXref, purgingItLeavesTheRecordsOfTheHost) {
  write("Tree", newSite());
  const KvDbDatabasePtr wood = services.createDatabase();
  KvDbXRefManExt::addNewXRefDefBlock(wood, L"Tree.dwg", L"Tree");
  write("Wood", wood);
  // Tree is in the host drawing and in Wood, and nothing inserts it in either. Purging Wood's
  // drawing must not remove the block that belongs to the host.
  KvDbXRefManExt::addNewXRefDefBlock(database, L"Tree.dwg", L"Tree");
  attachAndLoad("Wood");
  KvDbXRefManExt::purgeUnreferencedXrefs(block("Wood")->xrefDatabase());
  EXPECT_TRUE(blocks().contains("Tree"));

  const KvDbLinePtr line = KvDbLine::createObject();
  append(database, line);
  // Site itself does not use this layer. Now the host drawing does, which a purge of Site's
  // drawing has to respect.
  EXPECT_EQ(line->setLayer(L"Site|Unused"), eOk);
  KvDbObjectIdArray unused;
  KvDbObjectIdGraph graph;
  for (const KvDbObjectId& id : openAs<KvDbSymbolTable>(site->getLayerTableId())->ids()) {
    unused.append(id);
    graph.addNode(KvDbObjectIdGraphNode::createObject(id));
  }
  // purge() takes out of the list whatever must not be erased. An empty list thus means that none
  // of the layers may go. The overload for graphs is held to the same result.
  site->purge(unused);
  EXPECT_TRUE(unused.isEmpty());
  site->purge(graph);
  EXPECT_TRUE(graph.isEmpty());

  site->restoreOriginalXrefSymbols();
  const auto scales = site->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION);
  // In the drawing's own state, the scale must have its plain name without the suffix that marks
  // scales of xrefs.
  EXPECT_TRUE(scales->hasContext(L"1:1") && !scales->hasContext(L"1:1_XREF"));
  site->restoreForwardingXrefSymbols();
}

TEST_F(OpenedXref, listsWhatItsObjectsUse) {
  ValueList groups(site);
  const KvDbObjectId door = KvDbSymUtil::getBlockId(L"Site|Door", site);
  const KvDbEntityPtr line = openAs<KvDbBlockTableRecord>(door)->newIterator()->entity();
  line->dxfOut(&groups);
  std::vector<KvDbObjectId> found;
  for (KvResBufPtr item = groups.takeWritten(); !item.isNull(); item = item->next())
    if (item->restype() == 330) found.push_back(item->getObjectId(site));
  // Group code 330 of the line holds its owner. It must occur once and be the block that the
  // drawing's forwarded symbols give for "Site|Door".
  EXPECT_EQ(found, std::vector{door});

  for (const KvChar* name : {L"DIMBLK", L"CLAYER", L"CELTYPE"}) {
    const KvResBufPtr value = site->getSysVar(name);
    // A value that was read must be accepted when it is written back, and must read the same
    // afterwards, although it stands for a record of the host drawing.
    site->setSysVar(name, value);
    EXPECT_EQ(*site->getSysVar(name), *value) << KvString(name).toUtf8();
  }
  EXPECT_EQ(site->dimblk(), door);
}

TEST_F(OpenedXref, itsObjectsReferToTheRecordsThatTheyHaveAtTheMoment) {
  const KvDbEntityPtr line = firstIn(site);
  const KvResBufPtr data = line->xData(L"SURVEY");
  // The layer name in the extended data follows the symbols that are active: "Site|Walls" here,
  // and "Walls" after the switch to the original ones.
  EXPECT_EQ(data->next()->getString(), L"Site|Walls");
  line->setXData(data);
  EXPECT_EQ(line->setMaterial(line->materialId()), eOk);
  site->restoreOriginalXrefSymbols();
  EXPECT_EQ(line->xData(L"SURVEY")->next()->getString(), L"Walls");
  EXPECT_EQ(KvDbSymUtil::getLayerId(L"Walls", site), line->layerId());
  EXPECT_EQ(line->setMaterial(line->materialId()), eOk);
  site->restoreForwardingXrefSymbols();
}

// New objects of the host drawing get the properties of an entity that the user has picked in the xref.
TEST_F(OpenedXref, newObjectsKeepThePropertiesOfAPickedEntity) {
  const KvDbEntityPtr picked = firstIn(site);
  const KvDbObjectId dashed = KvDbLayerTableRecordPtr(openAs(picked->layerId()))->linetypeObjectId();
  // The order matters: the first two ways set the linetype explicitly, and the loop below checks
  // the linetype for numbers 0 and 1 only. The ids come partly from the xref's drawing and partly
  // from the host.
  const std::function<KvDbEntityPtr()> ways[] = {
      [&] {
        const KvDbTextPtr text = KvDbText::createObject();
        EXPECT_EQ(text->setLayer(picked->layerId()), eOk);
        EXPECT_EQ(text->setLinetype(dashed), eOk);
        text->setTextStyle(site->getTEXTSTYLE());
        return text;
      },
      [&] {
        const KvDbLinePtr line = KvDbLine::createObject();
        EXPECT_EQ(line->setLayer(picked->layerId()), eOk);
        EXPECT_EQ(line->setLinetype(KvDbSymUtil::getLinetypeId(L"Site|Dashed", database)), eOk);
        return line;
      },
      [&] {
        const KvDbEntityPtr copy = picked->clone();
        copy->setDatabaseDefaults(database);
        return copy;
      },
      [&] {
        const KvDbLinePtr line = KvDbLine::createObject();
        line->setPropertiesFrom(picked);
        return line;
      }};
  for (const auto& way : ways) append(database, way());
  const KvDbDatabasePtr inserted = services.createDatabase();
  inserted->insert(KvGeMatrix3d(), database);
  // The properties are checked in the host drawing, in a copy written out of it, in a drawing into
  // which it was inserted, and after a trip through a file.
  for (const KvDbDatabasePtr& drawing : {database, database->wblock(), inserted, throughFile(database, {})}) {
    KvDbEntityPtr last;
    int number = 0;
    for (const KvDbEntityPtr entity : openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())->entities()) {
      // The reference to the xref itself is in the same space. Skipping it leaves the four new
      // entities, numbered from 0 in the order of the ways.
      if (entity->isKindOf(KvDbBlockReference::desc())) continue;
      EXPECT_EQ(entity->layer(), L"Site|Walls") << number;
      // A name alone could belong to a record of another drawing. The layer must be in the very
      // drawing that contains the entity.
      EXPECT_EQ(entity->layerId().originalDatabase(), drawing.get()) << number;
      if (number < 2) {
        EXPECT_EQ(entity->linetype(), L"Site|Dashed") << number;
      }
      // The clone brings the extended data of the picked entity along. The layer name in it has to
      // be the one that is valid outside the xref.
      if (const KvResBufPtr data = entity->xData(L"SURVEY"); !data.isNull()) {
        EXPECT_EQ(data->next()->getString(), L"Site|Walls");
      }
      ++number;
    }
    EXPECT_EQ(number, 4);
  }
}

TEST_F(OpenedXref, anXrefWithoutAPathIsSound) {
  write("Tree", newSite());
  const KvDbObjectId tree = KvDbXRefManExt::addNewXRefDefBlock(database, L"", L"Tree")->objectId();
  insert(tree);
  // The block has no path, so the file has to be found by the name of the block.
  EXPECT_EQ(KvDbXRefMan::load(database, L"Tree"), eOk);
  EXPECT_TRUE(layers().contains("Tree|Walls"));
  expectOnlyFixed(0, [this](KvDbAuditInfo* info) { database->auditDatabase(info); });
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
    const KvDbDatabasePtr read = throughFile(database, {type});
    expectOnlyFixed(0, [&](KvDbAuditInfo* info) { read->auditDatabase(info); });
    // The drawing that was read back gets a name in the test folder before loading, because Tree
    // lies there and its block says nothing about the place.
    read->setFilename(pathOf("plan"));
    EXPECT_EQ(KvDbXRefMan::load(read, L"Tree"), eOk);
  }
}

} // namespace
