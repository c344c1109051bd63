// Drawings are converted for the oldest file versions, and back.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbDatabaseAccess.h"
#include "DbDatabaseReactor.h"
#include "DbEntitiesModule.h"
#include "DbIO/OwnedIds.h"
#include "DrawingWithEverything.h"
#include "Files.h"
#include "Files/DbFileFacts.h"
#include "SameDrawings.h"
#include "SaveAndLoad.h"
#include "DbIdBuffer.h"
#include "DbPlaceHolder.h"
#include "XRefMan.h"
#include "Entities/DbEntityImpl.h"
#include "TestDrawing.h"
#include <set>

namespace {

int numEntities(const KvDbObjectId& block) {
  int count = 0;
  const KvDbBlockTableRecordPtr open = block.safeOpenObject();
  for ([[maybe_unused]] const KvDbObjectId& id : open->ids()) ++count;
  return count;
}

struct OldDictionaries : TestDrawing {
  OldDictionaries() {
    folder =
        openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())->setAt(L"F", KvDbDictionary::createObject());
  }
  // The set sorts the names, so the result does not depend on the order of the dictionary. Every
  // key is followed by a semicolon.
  std::string keys() {
    std::set<std::string> sorted;
    const KvDbDictionaryPtr dictionary = openAs<KvDbDictionary>(folder);
    for (const KvDbDictionaryIteratorPtr it = dictionary->newIterator(); !it->done(); it->next())
      sorted.insert(it->name().toUtf8());
    std::string all;
    for (const std::string& key : sorted) all += key + ";";
    return all;
  }
  KvDbObjectId folder;
};

TEST_F(OldDictionaries, getShortKeysThatNoOtherEntryHas) {
  const std::string start = "ABCDEFGHIJKLMNOPQRSTUVWXYZ";
  // With "a" or "b" added, the two long keys differ only in their last character, which is lost
  // when they are shortened.
  const KvString longKey = L"Abcdefghijklmnopqrstuvwxyz 1234567";
  const KvDbDictionaryPtr dictionary = openAs<KvDbDictionary>(folder);
  for (const KvString& key : {KvString(L"Plot Style Table A"), KvString(L"plain"), KvString(L"READY"),
                              KvString(L"rea dy"), KvString(L"REA_DY"), longKey + L"a", longKey + L"b"})
    dictionary->setAt(key, KvDbPlaceHolder::createObject());
  dictionary->setTreatElementsAsHard(true);
  const std::string before = keys();
  ways::convert({folder}, {Via::kDwg, KvDb::vAC13});
  // Keys become upper case with underscores for spaces, and long ones are cut. Where the result is
  // taken, its last character gives way to a digit: "rea dy" would be REA_DY, which exists, so it
  // becomes REA_D0. The two long keys end as the 26 letters and as the first 25 with a 0.
  EXPECT_EQ(keys(), start.substr(0, 25) + "0;" + start + ";PLAIN;PLOT_STYLE_TABLE_A;READY;REA_D0;REA_DY;");
  EXPECT_FALSE(dictionary->xData(L"ACAD").isNull());
  // Changed on purpose, so that the check after composing proves that the flag was restored from
  // what the conversion stored.
  dictionary->setTreatElementsAsHard(false);
  ways::compose({folder}, {Via::kDwg, KvDb::vAC13});
  EXPECT_EQ(keys(), before);
  EXPECT_TRUE(dictionary->isTreatElementsAsHard());
  // What the conversion stored for the way back must be gone, or every round trip would leave more
  // behind.
  EXPECT_TRUE(dictionary->xData(L"ACAD").isNull() && dictionary->extensionDictionary().isNull());
}

TEST_F(TestDrawing, anOldDwgFileBringsItsOwnRecords) {
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
    const KvDbDatabasePtr drawing = services.createDatabase(false);
    // The type and version of the file have to be noted before initialize(), which decides by them
    // whether to make the standard records.
    KvDbFileFacts::of(drawing).noteLoad(L"old", type, KvDb::vAC12, KvDb::kMRelease0);
    const ways::Loading loading(drawing);
    drawing->initialize(KvDb::kMetric);
    const bool isDwg = type == KvDb::kDwg;
    for (const auto& [table, name] : {std::pair(drawing->getLayerTableId(), L"0"),
                                      {drawing->getTextStyleTableId(), L"Standard"},
                                      {drawing->getRegAppTableId(), L"ACAD"},
                                      {drawing->getLinetypeTableId(), L"Continuous"}})
      EXPECT_EQ(openAs<KvDbSymbolTable>(table, KvDb::kForRead)->has(name), !isDwg) << KvString(name).toUtf8();
    // These must exist for both file types, even where the records by name are left to the file.
    EXPECT_FALSE(drawing->getLinetypeByLayerId().isNull() || drawing->getModelSpaceId().isNull());
  }
}

// --- entities that older versions do not have

class Ladder : public KvDbEntity { // consists of lines
public:
  KV_DECLARE_MEMBERS(Ladder);
  // Gives a null piece first and then one line for each i, from (i, 0) to (i, 1). With numLines =
  // 0 it fails, although the array already holds the null piece.
  KvResult explodeGeometry(KvArray<KvRxObjectPtr>& pieces) const override {
    pieces.append(KvRxObjectPtr()); // classes of applications can be careless
    for (int i = 0; i < numLines; ++i) {
      const KvDbLinePtr line = KvDbLine::createObject();
      // Takes over the properties of the ladder, so that a piece standing in its place is on the
      // same layer.
      line->setPropertiesFrom(this);
      line->setStartPoint({double(i), 0, 0});
      line->setEndPoint({double(i), 1, 0});
      pieces.append(line);
    }
    return numLines ? eOk : eCannotExplode;
  }
  int numLines = 0;
};
KV_CONS_DEFINE_MEMBERS(Ladder, KvDbEntity, KvDbNewObject<Ladder>);

// Gives way to a reference to a new block on a new layer, and draws its shadow beside it.
class Tree : public KvDbEntity {
public:
  KV_DECLARE_MEMBERS(Tree);
  using KvDbEntity::decomposeForSave;
  // Adds a block, a layer and entities to the drawing in the middle of a save and returns a
  // reference to the new block. All of these must be converted and written too, and be gone from
  // the drawing afterwards. The version is ignored, so a tree gives way in every format.
  KvDbObjectPtr decomposeForSave(KvDb::DwgVersion, KvDbObjectId&, bool&) override {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
    block->setName(L"Tree with a name that is too long for old files");
    // The block has to be in the table before its objectId() is used below, as owner of the
    // outline and as target of the reference.
    KvDbSymbolTablePtr(database()->getBlockTableId().safeOpenObject(KvDb::kForWrite))->add(block);
    const KvDb2dPolylinePtr trunk = KvDb2dPolyline::createObject();
    trunk->appendVertex(KvDb2dVertex::createObject());
    block->appendKvDbEntity(trunk);
    // One outline goes into the new block and one into the space that holds the tree, which is
    // probably being walked at that moment.
    for (const KvDbObjectId& owner : {block->objectId(), ownerId()}) {
      const KvDbPolylinePtr outline = KvDbPolyline::createObject();
      outline->addVertex({1, 2});
      KvDbBlockTableRecordPtr(owner.safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(outline);
    }
    const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
    layer->setName(L"Layer with a name that is too long for old files");
    KvDbSymbolTablePtr(database()->getLayerTableId().safeOpenObject(KvDb::kForWrite))->add(layer);
    const KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
    reference->setBlockTableRecord(block->objectId());
    (void)reference->setLayer(layer->objectId());
    return reference;
  }
};
KV_CONS_DEFINE_MEMBERS(Tree, KvDbEntity, KvDbNewObject<Tree>);

// Registers the two test classes for the time of one test and offers ladders on the layer Walls.
struct Breaking : TestDrawing {
  Breaking() {
    kvdbEntitiesModule();
    walls = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Walls");
    Ladder::rxInit();
    Tree::rxInit();
  }
  ~Breaking() override {
    // The drawing may hold ladders and trees, so it has to go before their classes are
    // unregistered.
    database.release();
    Ladder::rxUninit();
    Tree::rxUninit();
  }
  KvDbObjectId addLadder(int lines) {
    const KvSmartPtr<Ladder> ladder = Ladder::createObject();
    ladder->numLines = lines;
    const KvDbObjectId id = openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(ladder);
    EXPECT_EQ(ladder->setLayer(walls), eOk);
    return id;
  }
  KvDbObjectId walls;
};

TEST_F(Breaking, putsAnEntityOrAReferenceInItsPlaceOrLeavesIt) {
  for (const KvDb::DwgVersion version : {KvDb::vAC12, KvDb::vAC15})
    for (const int lines : {0, 1, 3}) {
      const KvDbObjectId id = addLadder(lines);
      // The returned id is null in each case. The outcome shows only in what stands behind the id
      // of the ladder.
      EXPECT_TRUE(KvDbEntityImpl::BreakToBlock(openAs<KvDbEntity>(id), version, true).isNull());
      const KvDbEntityPtr standing = openAs<KvDbEntity>(id);
      // No lines leave the ladder as it is, one line takes its place directly, and three go into
      // an anonymous block with a reference in its place.
      EXPECT_EQ(standing->isA(), lines == 0   ? Ladder::desc()
                                 : lines == 1 ? KvDbLine::desc()
                                              : KvDbBlockReference::desc());
      EXPECT_EQ(standing->layerId(), walls);
      EXPECT_EQ(standing->ownerId(), database->getModelSpaceId());
      if (lines < 2) continue;
      const KvDbObjectId block = KvDbBlockReferencePtr(standing)->blockTableRecord();
      EXPECT_TRUE(openAs<KvDbBlockTableRecord>(block)->isAnonymous());
      EXPECT_EQ(numEntities(block), 3);
    }
}

TEST_F(Breaking, savesThePiecesInOldFilesAndKeepsTheEntity) {
  const KvDbObjectId lost = addLadder(0), single = addLadder(1), several = addLadder(4);
  const KvDbDatabasePtr old = throughFile(database, {KvDb::kDxf, KvDb::vAC12});
  // Just the ladder without lines is reported. It is missing from the file, but the save goes on.
  EXPECT_EQ(services.warnings.size(), 1u); // of the one that cannot be broken up
  // Handles survive the file, so an object of the read drawing is found by the handle of its
  // original.
  const auto in = [&](const KvDbObjectId& id) { return old->getKvDbObjectId(id.getHandle()); };
  EXPECT_TRUE(in(lost).isErased());
  EXPECT_EQ(in(single).objectClass(), KvDbLine::desc());
  const KvDbBlockReferencePtr reference = in(several).safeOpenObject();
  EXPECT_EQ(numEntities(reference->blockTableRecord()), 4);
  // The pieces exist in the file alone. In the saved drawing all three ids still lead to ladders.
  for (const KvDbObjectId& id : {lost, single, several}) EXPECT_EQ(id.objectClass(), Ladder::desc());
}

TEST_F(Breaking, savesWhatAnApplicationMakesMeanwhileAsAWhole) {
  const KvDbObjectId tree =
      openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(Tree::createObject());
  // The pointer is kept to the end of the test, so this block record is open during every save.
  const KvDbBlockTableRecordPtr stillOpen = KvDbBlockTableRecord::createObject();
  stillOpen->setName(L"Shed");
  openAs<KvDbSymbolTable>(database->getBlockTableId())->add(stillOpen);
  // Counts the ids in the handle tree that are not erased. An equal count before and after a save
  // shows that no helper object stayed alive.
  const auto numLiving = [this] {
    int count = 0;
    for (KvHandleTreeIterator it(*kvdbGetHandleTree(database)); !it.done(); it.next())
      count += !KvDbObjectId(it.getCurrentObjectId()).isErased();
    return count;
  };
  const auto numErrorsIn = [](KvDbDatabase* drawing) {
    KvDbAuditInfo audit;
    drawing->auditDatabase(&audit);
    return audit.numErrors();
  };
  struct : KvStaticRxObject<KvDbDatabaseReactor> { // draws one line more for each new layer
    // The layer that a tree makes during a save triggers this, so one more entity enters model
    // space while the conversion is running.
    void objectAppended(const KvDbDatabase* drawing, const KvDbObject* object) override {
      if (!object->isKindOf(KvDbLayerTableRecord::desc())) return;
      const KvDbPolylinePtr hedge = KvDbPolyline::createObject();
      hedge->addVertex({3, 4});
      openAs<KvDbBlockTableRecord>(drawing->getModelSpaceId())->appendKvDbEntity(hedge);
    }
  } gardener;
  database->addReactor(&gardener);
  for (const KvDbWriteOptions& format : {KvDbWriteOptions{KvDb::kDxf, KvDb::vAC12},
                                         {KvDb::kDxf, KvDb::vAC15},
                                         {KvDb::kDwg, KvDb::vAC15},
                                         {KvDb::kDwg}}) {
    SCOPED_TRACE(testing::Message() << "type " << format.type << ", version " << format.version);
    const KvDbDatabasePtr read = throughFile(database, format);
    const int living = numLiving();
    fileOf(database, format);
    EXPECT_EQ(numLiving(), living);
    EXPECT_EQ(numErrorsIn(read), 0);
    const KvDbBlockReferencePtr reference = read->getKvDbObjectId(tree.getHandle()).safeOpenObject();
    // The block holds the trunk and one outline. Model space holds the reference, the other
    // outline and the line drawn by the reactor, which makes three.
    EXPECT_EQ(numEntities(reference->blockTableRecord()), 2);
    EXPECT_EQ(numEntities(read->getModelSpaceId()), 3);
    // The layer name has 48 characters. Only AC12 limits it to 31, and the later formats must keep
    // it whole.
    EXPECT_EQ(reference->layer().getLength() <= 31, format.version == KvDb::vAC12);
  }
  // The reactor is a local object and must be removed before the drawing outlives it.
  database->removeReactor(&gardener);
  EXPECT_EQ(tree.objectClass(), Tree::desc());
  EXPECT_EQ(numErrorsIn(database), 0);
  EXPECT_TRUE(services.warnings.empty());
}

// --- whole drawings

// Calls `convert` for each object, for owners before what they own.
void withEveryObject(KvDbDatabase* drawing, const std::function<void(KvDbObject*)>& convert) {
  KvOwnedIds owned(drawing);
  owned.addFrom(drawing);
  std::set<KvDbStub*> met;
  for (KvDbObjectId id; !(id = owned.next()).isNull();) {
    // The same id can turn up more than once. The set of stubs makes sure that no object is
    // converted twice.
    if (id.isErased() || !met.insert(id).second) continue;
    convert(id.safeOpenObject(KvDb::kForWrite));
    // Opened again through the id, because converting may have put another object there. What that
    // one owns is followed next, including objects that were made just now.
    if (const KvDbObjectPtr converted = id.openObject(); !converted.isNull()) owned.addFrom(converted);
  }
}

// Up to AC1014, colors are indexes and views have no ambient light. AC1012 has no suns.
bool isMissingInOldVersions(const DrawingImage::Difference& each, KvDb::DwgVersion version) {
  const auto isIn = [&](const char* name, const char* value) {
    return each.name.starts_with(name) && each.value == value;
  };
  // The first two differences are accepted for every version tested, and the others only below
  // AC1014.
  return isIn("AcDbVisualStyle", "#22") || isIn("AcDbViewportTableRecord", "#28") ||
         (version < KvDb::vAC14 && (isIn("AcDbViewportTableRecord", "#30") || isIn("AcDbSun", "")));
}

TEST_F(TestDrawing, aDrawingWithEverythingIsConvertedForTheOldestVersionsAndBack) {
  // This version is given by its number. It is converted and composed in memory but not written
  // and read, as the check further down shows.
  constexpr KvDb::DwgVersion kAc1013 = KvDb::DwgVersion(20);
  for (const KvDb::DwgVersion version : {KvDb::vAC13, kAc1013, KvDb::vAC14}) {
    SCOPED_TRACE(version);
    const KvDbDatabasePtr drawing = drawingWithEverything(services);
    const DrawingImage before(drawing);
    {
      // The pass ends with this block, before the images are compared and the objects are written.
      const KvDbConversion pass(drawing, KvDb::kDwg);
      withEveryObject(drawing, [&](KvDbObject* object) { object->convertForSave(version); });
    }
    // Makes sure that the conversion changed something. Otherwise the comparison at the end would
    // pass without proving that anything was restored.
    EXPECT_FALSE(sameDrawings(before, DrawingImage(drawing)));
    ways::Ids filed; // spaces cannot be replaced
    withEveryObject(drawing, [&](const KvDbObject* object) {
      if (!object->isKindOf(KvDbBlockTableRecord::desc())) filed.push_back(object->objectId());
    });
    if (version != kAc1013) ways::writeAndRead(filed, {Via::kDwg, version});
    // Clears the mark on every object, so that the composing pass below starts with none that
    // counts as done.
    for (KvHandleTreeIterator it(*kvdbGetHandleTree(drawing)); !it.done(); it.next())
      it.getCurrentObjectId()->setFlags(0, kComposedMark);
    {
      const ways::Loading loading(drawing);
      withEveryObject(drawing, [&](KvDbObject* object) { object->composeForLoad(KvDb::kDwg, version, nullptr); });
    }
    // Records that were left over would be differences, too.
    EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing),
                             [&](const auto& each) { return isMissingInOldVersions(each, version); }));
  }
}

TEST_F(TestDrawing, oldFilesStoreThatAnXrefIsUnloaded) {
  const KvDbBlockTableRecordPtr xref = KvDbXRefManExt::addNewXRefDefBlock(database, L"site.dwg", L"Site");
  const KvDbObjectId id = xref->objectId();
  for (const KvDb::DwgVersion version : {KvDb::vAC13, KvDb::vAC14, KvDb::vAC15})
    for (const bool isUnloaded : {true, false}) {
      xref->setIsUnloaded(isUnloaded);
      ways::convert({id}, {Via::kDwg, version});
      const KvDbDictionaryPtr extension = KvDbDictionary::cast(xref->extensionDictionary().openObject());
      // The entry ACAD_UNLOAD is written only for an unloaded xref and only up to AC1014. A
      // missing extension dictionary gives a null pointer here and counts as no entry.
      EXPECT_EQ(!extension.isNull() && extension->getAt(L"ACAD_UNLOAD").objectClass() == KvDbIdBuffer::desc(),
                isUnloaded && version <= KvDb::vAC14);
      if (version <= KvDb::vAC14) xref->setIsUnloaded(false); // the format has no field for it
      ways::compose({id}, {Via::kDwg, version});
      // Up to AC1014 the flag was reset above, so a true value can come only from the stored
      // entry. For AC1015 the flag was not touched.
      EXPECT_EQ(xref->isUnloaded(), isUnloaded);
      EXPECT_TRUE(xref->extensionDictionary().isNull());
    }
}

} // namespace
