// A small file must not keep an application busy for long, whatever it contains.
#include "DbDictionary.h"
#include "Growth.h"
#include "TestDxf.h"

// Twelve thousand records that share the name *Active would show quadratic growth if a new record
// were compared with its earlier namesakes one after another.
TEST_F(DxfFiles, withManyRecordsOfOneNameAreReadInLinearTime) {
  EXPECT_TRUE(isNotQuadratic(12000, [&](int n) {
    std::string table = "0 TABLE|2 VPORT|5 8|330 0|100 AcDbSymbolTable|70 1|";
    while (n-- > 0) table += "0 VPORT|330 8|100 AcDbSymbolTableRecord|100 AcDbViewportTableRecord|2 *Active|";
    EXPECT_FALSE(read(dxf(section("TABLES", table + "0 ENDTAB|") + "0 EOF|")).isNull());
  }));
}

TEST_F(DxfFiles, withALongChainOfOwnersAreWrittenInLinearTime) {
  EXPECT_TRUE(isNotQuadratic(16000, [&](int n) {
    database = services.createDatabase();
    // setAt returns the id of the dictionary just added, which owns the next one, so n entries
    // give a chain n levels deep.
    for (KvDbObjectId innermost = database->getNamedObjectsDictionaryId(); n-- > 0;)
      innermost = openAs<KvDbDictionary>(innermost)->setAt(L"Next", KvDbDictionary::createObject());
    fileOf(database, {KvDb::kDxf});
  }));
}
