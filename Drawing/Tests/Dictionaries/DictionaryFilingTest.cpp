// Reading and writing dictionaries and their entries, with all types of filers and for all versions that differ.
#include "DbDictionaryVar.h"
#include "DbErrorInvalidSysvar.h"
#include "Filers/IdFiler.h"
#include "RoundTrip.h"
#include "TestDictionaries.h"

namespace {

class DictionaryFiling : public DictionaryTest {
protected:
  // Returns the entries in order, for example "a - c", with a dash for each hole.
  static std::string placesIn(const KvDbDictionary* dictionary) {
    std::string places;
    KvDbObjectId id;
    // getByIndex returns false past the end, whereas a hole counts as an entry with a null ID.
    for (KvUInt32 i = 0; KvDbDictionaryImpl::getByIndex(dictionary, i, id); ++i)
      places += (i ? " " : "") + (id.isNull() ? "-" : dictionary->nameAt(id).toUtf8());
    return places;
  }
  KvDbDictionaryPtr newDictionary() {
    return KvDbDictionaryPtr(open(database->addKvDbObject(KvDbDictionary::createObject())));
  }
  // Returns the groups that the class of the object adds.
  static std::string groupsOf(const KvDbObject* object, KvDb::DwgVersion version = KvDb::kDHL_CURRENT) {
    // Records the groups on a tape and cuts off what precedes the first subclass marker. An object
    // that writes no marker yields an empty text.
    KvStaticRxObject<RecordingDxfFiler> filer;
    filer.tape.version = version;
    object->dxfOutFields(&filer);
    const std::string text = filer.tape.text();
    const size_t start = text.find("100:");
    return start == text.npos ? "" : text.substr(start);
  }
  static void copyAsDxf(const KvDbObject* from, KvDbObject* to) {
    KvStaticRxObject<RecordingDxfFiler> filer;
    // Writes to a tape in memory and reads the same tape back. Reaching its end shows that the
    // reader consumed all that was written.
    filer.tape.type = KvDbFiler::kBagFiler;
    from->dxfOutFields(&filer);
    EXPECT_EQ(to->dxfInFields(&filer), eOk);
    EXPECT_TRUE(filer.tape.isAtEnd());
  }
  static std::string handle(const KvDbObjectId& id) { return id.getHandle().ascii().toUtf8(); }
};

TEST_F(DictionaryFiling, writesHolesOnlyForEntriesThatTheApplicationRemoved) {
  // Passes for a file filer and notes only the names and the last 32-bit integer, which is the
  // number of entries here.
  struct Names : KvStaticRxObject<KvIdFiler> {
    FilerType filerType() const override { return kFileFiler; }
    void wrInt32(KvInt32 value) override { count = value; }
    void wrString(const KvString& value) override { all += value.toUtf8() + ";"; }
    void wrId(KvDb::ReferenceType, const KvDbObjectId&) override {}
    std::string all;
    KvInt32 count = 0;
  } names;
  for (const KvChar* name : {L"a", L"b", L"c"}) add(name);
  root->remove(L"a");
  // The database claims to be loading while "b" is removed, so this removal does not count as one
  // by the application and leaves no hole. The removal of "a" before it does.
  KvDbDatabaseState::getImpl(database)->setDatabaseLoading(true);
  root->remove(L"b");
  KvDbDatabaseState::getImpl(database)->setDatabaseLoading(false);
  root->dwgOutFields(&names);
  // The hole of "a" is written as an entry with an empty name, so the count is 2 and not 1.
  EXPECT_EQ(names.all, ";c;");
  EXPECT_EQ(names.count, 2);
}

TEST_F(DictionaryFiling, keepsWhatEachFilerNeeds) {
  add(L"a");
  const KvDbObjectId erased = add(L"B"), living = add(L"c");
  root->remove(L"a");
  // The dictionary goes on listing "B" although it is erased, so the table can tell such an entry
  // from the hole that "a" left.
  erased->setFlags(kErased, kErased); // without notifying the dictionary
  // Expected places for soft and hard ownership. Files keep only the living entry, copies turn the
  // erased one into a hole, and undo and paging keep it. Cloning to another drawing takes along
  // nothing from a soft dictionary.
  struct {
    KvDbFiler::FilerType type;
    const char *soft, *hard;
  } const cases[] = {
      {KvDbFiler::kFileFiler, "c", "c"},           {KvDbFiler::kCopyFiler, "- - c", "- - c"},
      {KvDbFiler::kUndoFiler, "- B c", "- B c"},   {KvDbFiler::kPageFiler, "- B c", "- B c"},
      {KvDbFiler::kWblockCloneFiler, "", "- - c"},
  };
  for (const auto& c : cases)
    for (const bool hard : {false, true}) {
      root->setTreatElementsAsHard(hard);
      const KvDbDictionaryPtr read = newDictionary();
      DwgTestFiler(database, c.type).copy(root, read);
      EXPECT_EQ(placesIn(read), hard ? c.hard : c.soft) << "filer " << c.type;
      EXPECT_EQ(read->isTreatElementsAsHard(), hard);
      // The comparison ignores case. Where nothing was copied, the ID must be null.
      EXPECT_EQ(read->getAt(L"C"), read->numEntries() ? living : KvDbObjectId());
    }
}

TEST_F(DictionaryFiling, knowsTheFieldsOfEachVersion) {
  add(L"a");
  root->setTreatElementsAsHard(true);
  root->setMergeStyle(KvDb::kDrcReplace);
  // The hard flag is filed from version 20, release 5 on, and the merge style from version 22 on.
  // A field that the version lacks must come back with its default: soft, or kDrcIgnore.
  struct {
    int version, release;
    bool isHard, hasMergeStyle;
  } const cases[] = {
      {19, 0, false, false}, {20, 5, true, false}, {21, 0, true, false}, {22, 0, true, true}, {33, 0, true, true}};
  for (const auto& c : cases) {
    const KvDbDictionaryPtr read = newDictionary();
    DwgTestFiler filer(database, KvDbFiler::kFileFiler, static_cast<KvDb::DwgVersion>(c.version), c.release);
    filer.copy(root, read);
    EXPECT_EQ(namesIn(read), "a") << c.version;
    EXPECT_EQ(read->isTreatElementsAsHard(), c.isHard) << c.version;
    EXPECT_EQ(read->mergeStyle(), c.hasMergeStyle ? KvDb::kDrcReplace : KvDb::kDrcIgnore) << c.version;
  }
}

TEST_F(DictionaryFiling, numbersAnonymousNamesAnewInFiles) {
  for (int i = 0; i < 3; ++i) add(L"*");
  // Leaves *A2 and *A3. A file numbers them anew as *A1 and *A2, while a copy keeps their names.
  EXPECT_EQ(open(root->getAt(L"*A1"))->erase(), eOk);
  const KvDbDictionaryPtr fromFile = newDictionary(), copy = newDictionary();
  DwgTestFiler(database, KvDbFiler::kFileFiler).copy(root, fromFile);
  EXPECT_EQ(namesIn(fromFile), "*A1 *A2");
  // The next anonymous entry must continue after the new numbers, without colliding with them.
  fromFile->setAt(L"*", KvDbPlaceHolder::createObject());
  EXPECT_EQ(namesIn(fromFile), "*A1 *A2 *A3");
  DwgTestFiler(database, KvDbFiler::kCopyFiler).copy(root, copy);
  EXPECT_EQ(namesIn(copy), "*A2 *A3");
}

TEST_F(DictionaryFiling, keepsTheOrderOfAnonymousNamesInDxfFiles) {
  // Eleven entries are needed to get *A10, which sorts before *A2 as text. Numbering in the order
  // of the text would swap their objects.
  for (int i = 0; i < 11; ++i) add(L"*");
  add(L"Named");
  const KvDbDictionaryPtr read = newDictionary();
  ways::throughDxf(root, read, KvDb::vAC32);
  for (const KvChar* const name : {L"*A2", L"*A10", L"Named"}) EXPECT_EQ(read->getAt(name), root->getAt(name)) << name;
}

TEST_F(DictionaryFiling, refusesACountThatTheDataDoNotBearOut) {
  // A negative count, and one far beyond what the data hold, must both end in an error instead of
  // a huge allocation or loop.
  for (const KvInt32 count : {-1, 0x7FFFFFFF}) {
    KvStaticRxObject<KvDwgStream> stream;
    KvBinaryData bytes;
    stream.openW(&bytes);
    KvDbPlaceHolderPtr(KvDbPlaceHolder::createObject())->dwgOutFields(&stream); // the common data of all objects
    // Nothing follows the count, so any entry it promises is missing.
    stream.wrInt32(count);
    stream.close();
    stream.openR(&bytes);
    EXPECT_EQ(errorCodeOf([&] { (void)KvDbDictionaryPtr(KvDbDictionary::createObject())->dwgInFields(&stream); }),
              eDwgObjectImproperlyRead);
  }
}

TEST_F(DictionaryFiling, writesGroupsInTheOrderOfNames) {
  const std::string b = handle(add(L"b")), a = handle(add(L"A")), order = handle(add(L"ACAD_SORTENTS"));
  // Sorted regardless of case, so "A" precedes "b". The sort entries are owned hard (360) even in
  // a soft dictionary, whose other entries use 350.
  const std::string soft = "3:A 350:" + a + " 3:ACAD_SORTENTS 360:" + order + " 3:b 350:" + b;
  EXPECT_EQ(groupsOf(root), "100:AcDbDictionary 281:1 " + soft);
  // The older version has no group 281 for the merge style.
  EXPECT_EQ(groupsOf(root, KvDb::vAC14), "100:AcDbDictionary " + soft);
  root->setTreatElementsAsHard(true);
  // The first 32 characters end right after "360", before the handle. They show the hard flag
  // (280) and that "A" is now owned hard too.
  EXPECT_EQ(groupsOf(root, KvDb::vAC14).substr(0, 32), "100:AcDbDictionary 280:1 3:A 360");
  const KvDbDictionaryPtr read = newDictionary();
  copyAsDxf(root, read);
  EXPECT_EQ(namesIn(read), "A ACAD_SORTENTS b");
  EXPECT_TRUE(read->isTreatElementsAsHard());
}

TEST_F(DictionaryFiling, keepsTheDefaultEntry) {
  const KvDbDictionaryWithDefaultPtr styles = open(database->getPlotStyleNameDictionaryId(true));
  const KvDbObjectId normal = styles->defaultId();
  styles->setMergeStyle(KvDb::kDrcReplace);
  const KvDbDictionaryWithDefaultPtr fromDwg = KvDbDictionaryWithDefault::createObject(),
                                     fromOldDwg = KvDbDictionaryWithDefault::createObject(),
                                     fromDxf = KvDbDictionaryWithDefault::createObject();
  database->addKvDbObject(fromDxf);
  DwgTestFiler(database, KvDbFiler::kFileFiler).copy(styles, fromDwg);
  // uses the format of the version in which the class was introduced
  DwgTestFiler(database, KvDbFiler::kFileFiler, KvDb::vAC13).copy(styles, fromOldDwg);
  copyAsDxf(styles, fromDxf);
  for (const auto& read : {fromDwg, fromOldDwg, fromDxf}) {
    EXPECT_EQ(read->mergeStyle(), KvDb::kDrcReplace);
    EXPECT_EQ(read->getAt(L"Normal"), normal);
    EXPECT_EQ(read->defaultId(), normal);
    // The default is kept apart from the entries, so removing its entry does not change it.
    read->remove(L"Normal");
    EXPECT_EQ(read->defaultId(), normal);
  }
}

TEST_F(DictionaryFiling, givesPlaceholdersAMarkerForOldVersionsOnly) {
  const KvDbObjectPtr holder = open(add(L"a"));
  EXPECT_EQ(groupsOf(holder, KvDb::vAC14), "100:AcDbPlaceHolder");
  EXPECT_EQ(groupsOf(holder, KvDb::vAC15), "");
}

// --- variables

TEST_F(DictionaryFiling, keepsVariablesAsText) {
  const KvDbDictionaryVarPtr var = KvDbDictionaryVar::createObject();
  // Stores a value through the overload for its type and returns the text that is kept: reals get
  // six decimals, and coordinates are separated by semicolons.
  const auto textOf = [&](const auto& value) {
    var->setValue(value);
    return var->value().toUtf8();
  };
  EXPECT_EQ(textOf(true), "1");
  EXPECT_EQ(textOf(-12), "-12");
  EXPECT_EQ(textOf(0.5), "0.500000");
  EXPECT_EQ(textOf(KvGePoint3d(1, -2, 3)), "1.000000;-2.000000;3.000000");
  KvGePoint3d p3;
  EXPECT_TRUE(var->valueAs(p3) && p3 == KvGePoint3d(1, -2, 3));

  KvGePoint2d p2;
  int number = 7;
  double real = 7;
  bool flag = true;
  EXPECT_EQ(textOf(L"1.5;2"), "1.5;2");
  EXPECT_TRUE(var->valueAs(p2) && p2 == KvGePoint2d(1.5, 2));
  // Two numbers do not suffice for a point in space, but a single real may be taken from the first
  // of them.
  EXPECT_FALSE(var->valueAs(p3));
  EXPECT_TRUE(var->valueAs(real) && real == 1.5);
  var->setValue(L"");
  // All three attempts are made, as each one fails. The number keeps its 7, but the flag is set to
  // false despite the failure.
  EXPECT_FALSE(var->valueAs(number) || var->valueAs(real) || var->valueAs(flag));
  EXPECT_TRUE(number == 7 && !flag);
  var->setValue(L"abc");
  // In contrast to an empty text, one without digits is accepted as the number 0.
  EXPECT_TRUE(var->valueAs(number) && number == 0);
}

TEST_F(DictionaryFiling, refusesVariablesThatAreTooLarge) {
  const KvDbDictionaryPtr variables = newDictionary();
  const KvDbDictionaryVarPtr var = KvDbDictionaryVar::createObject();
  var->setValue(1);
  // The variable is in no dictionary yet, so the error cannot name it. Once it is listed as SCALE,
  // the error below carries that name.
  EXPECT_EQ(errorCodeOf([&] { var->setValue(1e100); }), eInvalidInput);
  root->setAt(L"AcDbVariableDictionary", variables);
  variables->setAt(L"SCALE", var);
  try {
    var->setValue(KvGePoint2d(0, -1e100));
    ADD_FAILURE();
  } catch (const KvError_InvalidSysvarValue& error) {
    EXPECT_EQ(error.name(), L"SCALE");
  }
  EXPECT_EQ(asserted("Invalid Execution."), 1);
  // Neither refused value has replaced the old one.
  EXPECT_EQ(var->value(), L"1");
}

TEST_F(DictionaryFiling, filesVariables) {
  const KvDbDictionaryVarPtr var = KvDbDictionaryVar::createObject(), fromDwg = KvDbDictionaryVar::createObject(),
                             fromDxf = KvDbDictionaryVar::createObject(), copy = KvDbDictionaryVar::createObject();
  var->setSchema(300);
  var->setValue(L"\u0421\u0445\u0435\u043c\u0430");
  DwgTestFiler(database, KvDbFiler::kCopyFiler).copy(var, copy);
  EXPECT_EQ(copy->getSchema(), 300);
  DwgTestFiler(database, KvDbFiler::kFileFiler).copy(var, fromDwg);
  copyAsDxf(var, fromDxf);
  for (const auto& read : {fromDwg, fromDxf}) {
    // Files store only the low byte of the schema, 300 - 256 = 44, whereas the copy above keeps
    // all of it.
    EXPECT_EQ(read->getSchema(), 44);
    EXPECT_EQ(read->value(), var->value());
  }
}

} // namespace
