// Records and objects are unchanged after passing through any filer.
#include "RoundTrip.h"
#include "DbLayerTableRecord.h"
#include "DbLinetypeTableRecord.h"
#include "DbTextStyleTableRecord.h"
#include "DbXrecord.h"
#include "TestDrawing.h"

namespace {
// Adds no data to a layer, so the test is about the class itself coming back.
class OwnLayer : public KvDbLayerTableRecord {
public:
  KV_DECLARE_MEMBERS(OwnLayer);
};
KV_DB_DEFINE_CLASS(OwnLayer, KvDbLayerTableRecord, "OWNLAYER", "Tests");
} // namespace

// Each object goes through every way and is compared with its original, which stays open
// throughout. The description and the point in the xrecord cover extended data and a chain of
// values.
TEST_F(TestDrawing, objectsComeBackFromEveryFiler) {
  const auto layer =
      openAs<KvDbLayerTableRecord>(addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Wall"));
  layer->setColorIndex(3);
  layer->setDescription(L"kept in extended data");
  const KvDbXrecordPtr xrecord = KvDbXrecord::createObject();
  database->addKvDbObject(xrecord);
  EXPECT_EQ(xrecord->setFromRbChain(KvResBuf::newRb(10, KvGePoint3d(1, 2, 3))), eOk);
  const KvDbObjectPtr objects[] = {layer.get(), xrecord.get(), openAs(database->getLinetypeContinuousId()),
                                   openAs(database->getTextStyleStandardId())};
  for (const KvDbObjectPtr& object : objects)
    for (const Way& way : kAllWays)
      EXPECT_TRUE(sameObjects(object, roundTrip(object, way))) << object->isA()->name().toUtf8() << ", " << way;

  // The result is a separate object, so locking it leaves the original alone. The comparison must
  // now fail, which shows that sameObjects can see a difference.
  const KvDbLayerTableRecordPtr old = roundTrip(layer, {Via::kDwg, KvDb::vAC15});
  EXPECT_EQ(old->colorIndex(), 3);
  old->setIsLocked(true);
  EXPECT_FALSE(sameObjects(layer, old));
}

TEST_F(TestDrawing, recordsOfApplicationClassesComeBack) {
  OwnLayer::rxInit();
  {
    // The block releases the open layer before its class is unregistered.
    const auto layer = openAs<OwnLayer>(addRecord<OwnLayer>(database->getLayerTableId(), L"Wall"));
    layer->setColorIndex(3);
    for (const Way& way : kAllWays) EXPECT_TRUE(sameObjects(layer, roundTrip(layer, way))) << way;
  }
  OwnLayer::rxUninit();
}
