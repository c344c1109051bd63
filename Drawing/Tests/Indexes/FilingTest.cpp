// Filters, indexes and id buffers in every kind of filer.
#include "DbBlockIterator.h"
#include "DbIdBuffer.h"
#include "DbIndexFilterManager.h"
#include "DbLayerFilter.h"
#include "DbLayerIndex.h"
#include "DbLayerTableRecord.h"
#include "DbSpatialFilter.h"
#include "DbSpatialIndex.h"
#include "Files.h"
#include "Gi/KvGiClipBoundary.h"
#include "TestReferences.h"

namespace {

// Each test puts objects into the fixture's database, sends them through a filer with roundTrip or
// a whole file with throughFile, and compares what comes out. The helpers here create objects that
// reside in the database, and flatten an id buffer so that its order can be compared.
class Filed : public References {
protected:
  template<class T> KvSmartPtr<T> addObject() {
    const KvSmartPtr<T> object = T::createObject();
    database->addKvDbObject(object);
    return object;
  }
  static std::vector<KvDbObjectId> idsOf(const KvDbIdBuffer* buffer) {
    std::vector<KvDbObjectId> ids;
    for (const KvDbIdBufferIteratorPtr it = buffer->newIterator(); !it->done(); it->next()) ids.push_back(it->id());
    return ids;
  }
};

} // namespace

TEST_F(Filed, objectsAreEqualInEveryWay) {
  const KvDbIdBufferPtr buffer = addObject<KvDbIdBuffer>();
  // The door goes in twice, so a filer that dropped the repeat would make the comparison fail.
  buffer->addIds({door, database->getModelSpaceId(), door});
  const KvDbLayerFilterPtr layers = addObject<KvDbLayerFilter>();
  // An empty name, a repeated one and one with a letter outside ASCII are the cases in which text
  // is easily lost.
  for (const KvChar* name : {L"Walls", L"", L"Walls", L"W\u00E4nde"}) layers->add(name);
  const KvDbIndexPtr index = addObject<KvDbIndex>();
  KvDbDate date;
  date.setJulianDate(2451545, 12345678);
  index->setLastUpdatedAt(date);

  const KvDbSpatialFilterPtr clip = addObject<KvDbSpatialFilter>();
  KvGiClipBoundary boundary;
  // 1e6 / 3 has no finite decimal form, so it tests how many digits are written as text.
  boundary.points = {{0, 0.1}, {1e6 / 3, 0}, {5, 7}};
  boundary.normal = {0, 0, 1};
  boundary.origin = {1, 2, 3};
  boundary.toClipSpace = KvGeMatrix3d::rotation(0.3, {1, 2, 3});
  boundary.inverseBlock = KvGeMatrix3d::translation({1, 2, 3}) * KvGeMatrix3d::scaling(2);
  const KvDbSpatialFilterPtr open = addObject<KvDbSpatialFilter>(), cut = addObject<KvDbSpatialFilter>();
  // The one boundary is edited between the calls of setDefinition, so their order matters: clip
  // gets no planes, open only the back one at -1/3, and cut both, at 7 and -1/3.
  boundary.frontDistance = boundary.backDistance = KvDbSpatialFilter::kNoPlane;
  clip->setDefinition(boundary, false);
  boundary.backDistance = -1.0 / 3;
  boundary.backClipping = true;
  open->setDefinition(boundary);
  boundary.frontDistance = 7;
  boundary.frontClipping = true;
  cut->setDefinition(boundary);

  for (const Way& way : everyWay()) {
    if (way.version <= KvDb::vAC12) continue;
    SCOPED_TRACE(way);
    for (const KvDbObjectPtr& object : {KvDbObjectPtr(buffer), KvDbObjectPtr(layers), KvDbObjectPtr(index),
                                        KvDbObjectPtr(clip), KvDbObjectPtr(open), KvDbObjectPtr(cut)})
      EXPECT_TRUE(sameObjects(object, roundTrip(object, way))) << nameOf(object);
  }
  // This is set after the loop, so the ways above see the filter without inversion; only a copy is
  // asked to keep it here.
  clip->setFilterInverted(true);
  EXPECT_TRUE(roundTrip(clip, {Via::kCopy})->isFilterInverted());
}

TEST_F(Filed, buffersKeepTheOrderAndAreWalkedAndChanged) {
  const KvDbObjectId model = database->getModelSpaceId(), paper = database->getPaperSpaceId();
  const KvDbIdBufferPtr buffer = addObject<KvDbIdBuffer>();
  EXPECT_TRUE(buffer->newIterator()->done());
  buffer->addIds({door, model, paper, model});
  const KvDbIdBufferIteratorPtr it = buffer->newIterator();
  EXPECT_TRUE(it->seek(model));
  // Removal leaves the iterator on the following id. From door, model, paper, model the first
  // removal gives door, paper, model with the iterator on paper, and the second gives door, paper
  // with the iterator at its end.
  it->removeCurrentId();
  EXPECT_EQ(it->id(), paper);
  EXPECT_TRUE(it->seek(model));
  it->removeCurrentId();
  EXPECT_TRUE(it->done() && it->id().isNull());
  // A seek that fails leaves the iterator done.
  EXPECT_FALSE(it->seek(model));
  EXPECT_TRUE(it->done());
  EXPECT_EQ(idsOf(buffer), (std::vector<KvDbObjectId>{door, paper}));

  const KvDbObjectId erased = addLine(model, {}, {});
  buffer->addId(erased);
  EXPECT_EQ(openAs<KvDbObject>(erased)->erase(), eOk);
  // A copy keeps the id of the erased line beside door and paper, which makes 3; DWG and DXF drop
  // it, which leaves 2.
  EXPECT_EQ(roundTrip(buffer, {Via::kCopy})->numIds(), 3);
  for (const Via via : {Via::kDwg, Via::kDxf}) EXPECT_EQ(roundTrip(buffer, {via})->numIds(), 2);
  buffer->removeAll();
  EXPECT_EQ(buffer->numIds(), 0);
}

TEST_F(Filed, layerIndexesAreWrittenWithTheirBuffersButNotCopied) {
  addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Walls");
  const KvDbObjectId first = addLine(database->getModelSpaceId(), {}, {1, 0, 0});
  EXPECT_EQ(openAs<KvDbEntity>(first)->setLayer(L"Walls"), eOk);
  database->setINDEXCTL(1);
  KvDbIndexFilterManager::updateIndexes(database);
  const auto indexOf = [](const KvDbDatabase* drawing) {
    const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject();
    return KvDbLayerIndexPtr(KvDbIndexFilterManager::getIndex(model, KvDbLayerIndex::desc()));
  };
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
    const KvDbDatabasePtr read = throughFile(database, {type, KvDb::vAC24});
    KvStaticRxObject<RecordingDxfFiler> groups;
    indexOf(read)->dxfOutFields(&groups);
    // The layer's name must be followed directly by the id of its buffer, in group 360.
    EXPECT_NE(groups.tape.text().find("100:AcDbLayerIndex 8:Walls 360:"), std::string::npos) << groups.tape.text();
    const KvDbLayerFilterPtr walls = KvDbLayerFilter::createObject();
    walls->add(L"Walls");
    // The index has come through the file, as the groups above show, yet it must not answer for
    // the block.
    EXPECT_TRUE(indexOf(read)->newIterator(walls).isNull()) << "another program may have changed the block";
  }
  for (const Via via : {Via::kUndo, Via::kPage, Via::kCopy}) {
    KvStaticRxObject<RecordingDxfFiler> groups;
    roundTrip(indexOf(database), {via})->dxfOutFields(&groups);
    // Undo and paging must keep the buffers, while a copy of the index must come out without them.
    EXPECT_EQ(groups.tape.text().find("360:") != std::string::npos, via != Via::kCopy);
  }
}

TEST_F(Filed, spatialIndexesAreCopiedAndWrittenButRemovedWhenRead) {
  const KvDbSpatialIndexPtr index = KvDbSpatialIndex::createObject();
  KvDbIndexFilterManager::addIndex(block(database->getModelSpaceId()), index);
  KvStaticRxObject<RecordingDxfFiler> groups;
  groups.tape.database = database;
  groups.wrSubclassMarker(L"AcDbIndex");
  groups.wrDouble(40, 2451545.5, -1);
  groups.wrSubclassMarker(L"AcDbSpatialIndex");
  for (const double value : {-1.0, 1.0, -2.0, 2.0, -3.0, 3.0}) groups.wrDouble(40, value, -1);
  groups.wrInt32(90, 1);
  groups.wrObjectId(330, door);
  // The 3 is the number of bytes that follow, each in a chunk of its own.
  groups.wrInt32(90, 3);
  for (const KvUInt8 byte : {1, 2, 3}) groups.wrBinaryChunk(310, &byte, 1);
  groups.wrString(1, L"END ACDBSPATIALINDEX BINARY DATA");
  ASSERT_EQ(index->dxfInFields(&groups), eOk);
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
    const KvDbDatabasePtr read = throughFile(database, {type, KvDb::vAC18});
    // The block had an index when it was written, so a count of 0 shows that reading took it away.
    EXPECT_EQ(KvDbIndexFilterManager::numIndexes(openAs<KvDbBlockTableRecord>(read->getModelSpaceId())), 0);
  }
  // The index must vanish without a warning from the reads above.
  for (const auto& [group, text] : services.warnings) ADD_FAILURE() << text.toUtf8();
  // Filed by itself, outside a whole drawing, the index keeps its contents even in DXF.
  for (const Via via : {Via::kCopy, Via::kUndo, Via::kPage, Via::kDxf})
    EXPECT_TRUE(sameObjects(index, roundTrip(index, {via}))) << Way{via};
}
