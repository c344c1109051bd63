/*
 * Checks that a material set by name is stored as a small code, survives each way of filing, and
 * needs a database to be looked up.
 */
#include "DbMaterial.h"
#include "RoundTrip.h"
#include "TestEntities.h"

TEST_F(Entities, HaveTheirMaterialByLayerByBlockGlobalOrByName) {
  EXPECT_EQ(errorCodeOf([] { (void)Wire::createObject()->setMaterial(L"Global"); }), eNoDatabase);
  const WirePtr wire = add();
  EXPECT_EQ(wire->material(), L"ByLayer");
  EXPECT_EQ(errorCodeOf([&] { (void)wire->setMaterial(L"Oak"); }), eInvalidName);
  openAs<KvDbDictionary>(database->getMaterialDictionaryId(false))->setAt(L"Oak", KvDbMaterial::createObject());

  int code = 0;
  for (const KvChar* name : {L"ByLayer", L"ByBlock", L"Global", L"Oak"}) {
    EXPECT_EQ(wire->setMaterial(name), eOk);
    // The codes follow the order of the names: ByLayer 0, ByBlock 1, Global 2, and 3 for one found
    // by name.
    EXPECT_EQ(record(wire)->materialCode(), code++);
    for (const Way& way : kAllWays) EXPECT_EQ(roundTrip(wire, way)->material(), name) << way;
  }

  EXPECT_EQ(wire->setMaterial(L"Global"), eOk);
  const WirePtr loaded = roundTrip(wire, {Via::kDwg});
  EXPECT_EQ(openAs(database->globalMaterialId())->erase(), eOk);
  EXPECT_EQ(loaded->material(), L"Global");
}
