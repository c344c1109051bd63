/*
 * Checks what auditing does to an object's reactors, extension dictionary and extended data: what
 * counts as an error, and what is left after the repair. The tests of damage build an object,
 * spoil it or the things it refers to, and hand it to expectAuditRepairs with the number of errors
 * expected. Afterwards they read the object again and compare. Damage that the normal setters
 * would not produce goes in as raw bytes through a file in memory.
 */
#include "Audits.h"
#include "DbDictionary.h"
#include "DbPlaceHolder.h"
#include "DwgTestFiler.h"
#include "TestXData.h"

namespace {

struct Audit : XDataTest {
  // An object whose data for "Alpha" consists of these bytes, as in a damaged file.
  KvDbObjectId addWithBytes(const KvBinaryData& entries) {
    const KvDbObjectId id = add();
    DwgTestFiler file(database, KvDbFiler::kFileFiler);
    file.openW(&file.bytes);
    // An item is its size in bytes, the handle of its application and then the entries. A size of
    // 0 in place of a further item ends the list.
    file.wrInt16(static_cast<KvInt16>(entries.size()));
    file.wrDbHandle(KvDbSymUtil::getRegAppId(L"Alpha", database).getHandle());
    file.wrBytes(entries.getPtr(), entries.size());
    file.wrInt16(0);
    file.close();
    file.openR(&file.bytes);
    implOf(open(id))->dwgInXData(&file);
    return id;
  }
  std::string dataOf(const KvDbObjectId& id) { return text(open(id, KvDb::kForRead)->xData()); }
};

} // namespace

TEST_F(Audit, aSoundObjectIsNeitherChangedNorRecorded) {
  const KvDbObjectId id = add(threeApps()), erased = add();
  open(id)->addPersistentReactor(erased);
  database->startUndoRecord();
  // A reactor that is erased still has its object, so the audit below must not count it, unlike an
  // id without any object.
  EXPECT_EQ(open(erased)->erase(), eOk);
  KvDbAuditInfo info;
  info.setFixErrors(true);
  const PartPtr part = open(id);
  part->audit(&info);
  EXPECT_EQ(info.numErrors(), 0);
  EXPECT_FALSE(part->isModified());
  part->downgradeOpen();
  // With fixing switched on, the audit needs the object open for writing, and refuses one that is
  // open for reading.
  EXPECT_THROW(part->audit(&info), KvError);
  EXPECT_EQ(asserted("Invalid Execution."), 1);
}

TEST_F(Audit, missingReactorsAndAWrongDictionaryGoAndComeBackWithUndo) {
  // The id for handle 0x777 is created without an object, which makes it a missing reactor.
  const KvDbObjectId id = add(), a = add(), b = add(), missing = database->getKvDbObjectId(0x777, true);
  for (const KvDbObjectId& reactor : {a, missing, b}) open(id)->addPersistentReactor(reactor);
  open(id)->createExtensionDictionary();
  const KvDbObjectId dictionary = open(id)->extensionDictionary();
  // The dictionary's id now leads to a placeholder, so the link is neither null nor erased but has
  // the wrong type.
  dictionary.safeOpenObject(KvDb::kForWrite)->handOverTo(KvDbPlaceHolder::createObject());
  database->startUndoRecord();
  expectAuditRepairs(id, 2);
  EXPECT_EQ(open(id)->getPersistentReactors(), KvDbObjectIdArray({a, b}));
  // Only the link is dropped. The object of the wrong type stays in the database, and so undo can
  // restore the link.
  EXPECT_TRUE(open(id)->extensionDictionary().isNull() && !dictionary.isErased());
  database->undo();
  EXPECT_EQ(open(id)->getPersistentReactors().size(), 3u);
  EXPECT_EQ(open(id)->extensionDictionary(), dictionary);
}

TEST_F(Audit, valuesOutOfRangeBecomeZero) {
  const KvResBufPtr handle = KvResBuf::newRb(1005);
  handle->setHandle(0x777);
  // The three errors are the point, counted once for its two bad coordinates, the real -1e100 and
  // the handle without an object. The limit lies between 9.9e99, which stays, and 1e100. A null
  // handle is no error.
  const KvDbObjectId id = add(list({rb(1001, L"Alpha"), rb(1011, KvGePoint3d(1e100, -2e100, 3)), rb(1041, 9.9e99),
                                    rb(1040, -1e100), handle, KvResBuf::newRb(1005)}));
  expectAuditRepairs(id, 3);
  const KvResBufPtr point = open(id)->xData()->next(), real = point->next();
  EXPECT_EQ(point->getPoint3d(), KvGePoint3d(0, 0, 3));
  EXPECT_EQ(real->getDouble(), 9.9e99);
  EXPECT_EQ(real->next()->getDouble(), 0);
  EXPECT_TRUE(real->next()->next()->getHandle().isNull());
}

TEST_F(Audit, damagedEntriesAreCutOffOrCostTheItem) {
  // The first byte of an entry is its code less 1000: 2, 0 is an opening brace, 2, 1 a closing
  // one, and 70, 5, 0 is 1070 with the value 5. A stray closing brace, a brace left open or a real
  // with two of its bytes costs the whole item. In the fifth case the incomplete text and the open
  // brace are two errors, yet the 1070 before them stays.
  const struct {
    KvBinaryData entries;
    int errors;
    const char* left;
  } cases[] = {{{2, 0, 70, 5, 0, 2, 1}, 0, "1001 Alpha, 1002 {, 1070 5, 1002 }"},
               {{2, 1, 70, 5, 0}, 1, ""},
               {{70, 5, 0, 2, 0}, 1, ""},
               {{70, 5, 0, 6, 1, 2}, 1, "1001 Alpha, 1070 5"},
               {{70, 5, 0, 2, 0, 70, 6, 0, 6}, 2, "1001 Alpha, 1070 5"},
               {{70, 5, 0, 40, 1, 2}, 1, ""}};
  for (const auto& each : cases) {
    const KvDbObjectId id = addWithBytes(each.entries);
    EXPECT_NO_THROW(dataOf(id)) << "what can be read";
    expectAuditRepairs(id, each.errors);
    EXPECT_EQ(dataOf(id), each.left);
  }
}

TEST_F(Audit, anApplicationComesBackOrItsNamesakeTakesOver) {
  const KvDbObjectId id = add(list({rb(1001, L"Alpha"), rb(1070, KvInt16(1)), rb(1001, L"Beta"), rb(1070, KvInt16(2)),
                                    rb(1001, L"Gamma"), rb(1070, KvInt16(3))}));
  const auto app = [&](const KvChar* name) { return KvDbSymUtil::getRegAppId(name, database); };
  const KvDbObjectId alpha = app(L"Alpha"), gamma = app(L"Gamma");
  database->startUndoRecord();
  // The object is erased before the applications and brought back after them, which leaves it with
  // data of erased applications.
  EXPECT_EQ(open(id)->erase(), eOk);
  for (const KvChar* name : {L"Alpha", L"Beta"}) EXPECT_EQ(app(name).safeOpenObject(KvDb::kForWrite)->erase(), eOk);
  EXPECT_EQ(id.safeOpenObject(KvDb::kForWrite, true)->erase(false), eOk);
  database->newRegApp(L"Beta");
  // The id stays but loses its object, and with it the name, so the audit has to generate one.
  gamma->setObject(nullptr);
  expectAuditRepairs(id, 3);
  // Alpha has no namesake, so its own record returns under the old id, whereas Beta's data goes to
  // the new record.
  EXPECT_EQ(app(L"Alpha"), alpha);
  const KvString generated = KvDbSymUtil::getSymbolName(gamma);
  EXPECT_EQ(app(generated.c_str()), gamma);
  EXPECT_EQ(dataOf(id), "1001 Alpha, 1070 1, 1001 Beta, 1070 2, 1001 " + generated.toUtf8() + ", 1070 3");
}
