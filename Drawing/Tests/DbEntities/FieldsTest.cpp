/*
 * Checks that the field list of a drawing follows the fields that its objects hold, through
 * setting, removal, erasing, undo, cloning and files. The tests hang fields on lines, change the
 * drawing inside undo records and compare the list with the formats they expect. A field class
 * defined here stands for one that the host adds, which can be evaluated but is not written to
 * files. The last test goes the other way and starts from a field in DXF text, which must come out
 * again unchanged.
 */
#include "DbField.h"

#include "DbIdMapping.h"
#include "DbLine.h"
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "Ge/KvGeMatrix3d.h"
#include "Unread.h"

namespace {

// The result is the format filled in with the context number, so context 4 turns "No. %d" into
// "No. 4". Context 0 reports eInvalidInput although text has been filled in by then, which lets a
// test see whether the caller drops the text of a failed evaluation.
class ContextField : public KvDbField {
public:
  KV_DECLARE_MEMBERS(ContextField);
  KvResult evaluate(int context, KvString& text) const override {
    text.format(format(), context);
    return context ? eOk : eInvalidInput;
  }
};
KV_CONS_DEFINE_MEMBERS(ContextField, KvDbField, KvDbNewObject<ContextField>);

class Fields : public UnreadTest {
protected:
  Fields() { ContextField::rxInit(); }
  ~Fields() override {
    // The drawing has to go first, because it may still hold objects of the class that the next
    // line unregisters.
    database.release();
    ContextField::rxUninit();
  }
  static KvDbFieldPtr newField(const KvChar* format) {
    const KvDbFieldPtr field = ContextField::createObject();
    field->setFormat(format);
    return field;
  }
  // Joins the formats in list order, so "aab" shows the number of fields as well as their order.
  std::string listed() const {
    KvString all;
    for (const KvDbObjectId& id : kvdbGetFieldIds(database)) all += openAs<KvDbField>(id, KvDb::kForRead)->format();
    return all.toUtf8();
  }
};

TEST_F(Fields, areListedWhileTheyLiveInTheDrawing) {
  KvDbLinePtr line = KvDbLine::createObject();
  // The line is in no drawing yet. Names differ in case on purpose: "Text" below must replace this
  // field, so that "TEXT" then finds "a" and the "x" never reaches the list.
  EXPECT_TRUE(line->setField(L"TEXT", newField(L"x")).isNull());
  line->setField(L"Text", newField(L"a"));
  line->setField(L"Gone", newField(L"y"));
  line->removeField(L"Gone");
  EXPECT_EQ(KvDbFieldPtr(line->getField(L"TEXT", KvDb::kForRead))->format(), L"a");
  EXPECT_EQ(errorCodeOf([&] { line->setField(L"None", nullptr); }), eInvalidInput);

  KvDbObjectId id;
  std::vector<std::string> states = {""};
  // Gives every change an undo record of its own and keeps the list as it is afterwards. With the
  // initial "" in front, states[n] is what must be listed after n changes, which is what the undo
  // check at the end walks through.
  const auto step = [&](auto change, const char* expected) {
    database->startUndoRecord();
    change();
    EXPECT_EQ(states.emplace_back(listed()), expected);
  };
  step([&] { id = addEntity(std::exchange(line, nullptr)); }, "a");
  step([&] { openAs(id)->setField(L"TEXT", newField(L"b")); }, "b");
  step([&] { openAs(id)->removeField(L"TEXT"); }, "");
  EXPECT_FALSE(openAs(id, KvDb::kForRead)->hasFields());
  step([&] { openAs(id)->setField(L"Other", newField(L"c")); }, "c");
  step([&] { EXPECT_EQ(openAs(id)->erase(), eOk); }, "");
  expectUndoneAndRedone(states, [&] { return listed(); });
}

TEST_F(Fields, ofCopiesAreListedInTheDrawingThatGetsThem) {
  const KvDbObjectId line = addEntity(KvDbLine::createObject()), space = database->getModelSpaceId();
  const KvDbObjectId field = openAs(line)->setField(L"TEXT", newField(L"a"));
  const KvDbDatabasePtr part = database->wblock({line}, {});
  ASSERT_EQ(kvdbGetFieldIds(part).size(), 1u);
  // The new format tells the field of the part from the one it was copied from.
  openAs<KvDbField>(kvdbGetFieldIds(part)[0])->setFormat(L"b");

  const KvDbIdMappingPtr idMap = KvDbIdMapping::createObject();
  // A clone that is aborted must leave no field behind. The same map then serves the real clone,
  // after which just the original and the copy are listed.
  database->deepCloneObjects({line}, space, *idMap, true);
  database->abortDeepClone(*idMap);
  database->startUndoRecord();
  database->deepCloneObjects({line}, space, *idMap);
  EXPECT_TRUE(kvdbGetFieldIds(database) ==
              (KvDbObjectIdArray{field, openAs(entitiesOf(database).at(1), KvDb::kForRead)->getField(L"TEXT")}));
  database->startUndoRecord();
  database->startTransaction();
  database->insert(KvGeMatrix3d::translation({1, 0, 0}), part);
  EXPECT_EQ(listed(), "aab"); // before any object is closed
  database->endTransaction();
  database->startUndoRecord();
  // Two inserts under one block name, in one undo record, add a single "b": the list goes from
  // "aab" to "aabb".
  for (int i = 0; i < 2; ++i) database->insert(L"Twice defined", part);
  expectUndoneAndRedone<std::string>({"a", "aa", "aab", "aabb"}, [&] { return listed(); });
}

TEST_F(Fields, areComputedTogether) {
  const KvDbObjectId field = openAs(addEntity(KvDbLine::createObject()))->setField(L"TEXT", newField(L"No. %d"));
  const KvSmartPtr<KvDbBaseDatabasePE> drawing = KvRxObjectPtr(database);
  database->startUndoRecord();
  EXPECT_EQ(drawing->evaluateFields(database, 4), eOk);
  // The failed evaluation must not reach the stored text, which stays "No. 4" and can be undone to
  // empty in one step.
  EXPECT_EQ(drawing->evaluateFields(database, 0), eInvalidInput);
  expectUndoneAndRedone<KvString>({L"", L"No. 4"}, [&] { return openAs<KvDbField>(field, KvDb::kForRead)->text(); });
}

TEST_F(Fields, ofTheHostAreLeftOutOfFilesWithAWarning) {
  openAs(addEntity(KvDbLine::createObject()))->setField(L"TEXT", newField(L"a"));
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
    EXPECT_TRUE(kvdbGetFieldIds(read(fileOf(database, {type}))).isEmpty());
    // One warning is expected in both rounds, so the count must not pile up from one save to the
    // next. The field itself stays in the open drawing.
    EXPECT_EQ(warningsOf(L"ContextField"), 1);
    EXPECT_EQ(listed(), "a");
  }
  openAs(entitiesOf(database).at(0))->removeField(L"TEXT");
  fileOf(database, {});
  EXPECT_TRUE(services.warnings.empty());
}

TEST_F(Fields, outOfAFileGoBackAsTheyCame) {
  const std::string field = "100\nAcDbField\n  1\nSomebody\n  2\nfile name\n",
                    objects = "0\nDICTIONARY\n5\nC\n100\nAcDbDictionary\n3\nACAD_FIELDLIST\n350\nF1\n3\nOne\n360\nF2\n"
                              "0\nFIELDLIST\n5\nF1\n330\nC\n100\nAcDbIdSet\n90\n1\n330\nF2\n100\nAcDbFieldList\n"
                              "0\nFIELD\n5\nF2\n330\nC\n" +
                              field;
  database = read("0\nSECTION\n2\nHEADER\n9\n$ACADVER\n1\nAC1032\n0\nENDSEC\n0\nSECTION\n2\nOBJECTS\n" + objects +
                  "0\nENDSEC\n0\nEOF\n");
  std::string file = fileOf(database, {KvDb::kDxf});
  // The expected text has bare line feeds, so carriage returns would keep it from being found.
  std::erase(file, '\r');
  EXPECT_NE(file.find(field), file.npos);
  // Reading the written file again makes the checks below depend on the output and not on the text
  // above.
  database = read(file);
  const KvDbObjectIdArray ids = kvdbGetFieldIds(database);
  ASSERT_TRUE(ids == KvDbObjectIdArray{named(database, L"One")});
  // Copies are listed in the file of the drawing that gets them.
  const KvDbDatabasePtr other = services.createDatabase();
  database->wblockCloneObjects(ids, other->getNamedObjectsDictionaryId(), *KvDbIdMapping::createObject(),
                               KvDb::kDrcIgnore);
  EXPECT_EQ(kvdbGetFieldIds(throughFile(other, {KvDb::kDxf})).size(), 1u);
  EXPECT_EQ(errorCodeOf([&] { openAs<KvDbField>(ids[0])->setText(L"x"); }), eNotApplicable);
}

} // namespace
