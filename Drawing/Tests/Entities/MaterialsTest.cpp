#include "DbMaterial.h"
#include "RoundTrip.h"
#include "TestEntities.h"

TEST_F(Entities, HaveTheirMaterialByLayerByBlockGlobalOrByName) {
  EXPECT_EQ(errorCodeOf([] { Wire::createObject()->setMaterial(L"Global"); }), eNoDatabase);
  const WirePtr wire = add();
  EXPECT_EQ(wire->material(), L"ByLayer");
  EXPECT_EQ(errorCodeOf([&] { wire->setMaterial(L"Oak"); }), eInvalidName);
  openAs<KvDbDictionary>(database->getMaterialDictionaryId(false))->setAt(L"Oak", KvDbMaterial::createObject());

  int code = 0;
  for (const KvChar* name : {L"ByLayer", L"ByBlock", L"Global", L"Oak"}) {
    wire->setMaterial(name);
    EXPECT_EQ(record(wire)->materialCode(), code++);
    for (const Way& way : kAllWays) EXPECT_EQ(roundTrip(wire, way)->material(), name) << way;
  }

  wire->setMaterial(L"Global");
  const WirePtr loaded = roundTrip(wire, {Via::kDwg});
  openAs(database->globalMaterialId())->erase();
  EXPECT_EQ(loaded->material(), L"Global");
}
