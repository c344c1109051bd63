/*
 * Checks what a drawing tells about itself: its summary texts with custom properties, and the
 * records of the applications that wrote it. The summary is edited as a copy: kvdbGetSummaryInfo()
 * hands one out, and changes reach the drawing only through kvdbPutSummaryInfo(). The tests turn
 * such a copy into one string with textOf() and compare it across undo, older formats and lookups.
 * Application records are asked through pointers to their query methods by answerOf(), with
 * complete, damaged and foreign texts.
 */
#include "DbAppInfo.h"
#include "DbDictionary.h"
#include "DbSummaryInfo.h"
#include "DbXrecord.h"
#include "Files.h"
#include "Files/DbDrawingSummary.h"
#include "KvMemoryStream.h"
#include "ResBuf.h"
#include "TestDrawing.h"
#include <fstream>

namespace {

class Summary : public TestDrawing {
protected:
  // Each of the eight texts is followed by a comma and each property by a semicolon. An empty
  // summary is therefore eight commas, and a title with k = 1 is "title,,,,,,,,k=1;".
  static std::wstring textOf(const KvDbDatabaseSummaryInfo* info) {
    KvString all, key, value;
    for (const KvString& text : info->texts()) all += text + L",";
    for (int i = 0; i < info->numCustomProperties(); ++i) {
      info->getCustomPropertyAt(i, key, value);
      all += key + L"=" + value + L";";
    }
    return all.c_str();
  }
  std::wstring stored() { return textOf(kvdbGetSummaryInfo(database)); }
};

TEST_F(Summary, IsChangedThroughCopiesAndUndone) {
  const KvDbDatabaseSummaryInfoPtr info = kvdbGetSummaryInfo(database);
  info->setText1(L"title");
  info->setText8(L"base");
  info->addCustomProperty(L"k", L"1");
  // Adding does not look for an existing key, so k is now there twice.
  info->addCustomProperty(L"k", L"2");
  // The changes so far are in the copy only.
  EXPECT_EQ(stored(), L",,,,,,,,");
  database->startUndoRecord();
  kvdbPutSummaryInfo(info);
  // Case does not matter, and only the first match goes: k=2 remains. As this happens after the
  // summary was put, the drawing keeps both until the next put.
  info->deleteCustomProperty(L"K");
  info->setText3(L"me");
  EXPECT_EQ(stored(), L"title,,,,,,,base,k=1;k=2;");
  EXPECT_EQ(kvdbGetSummaryInfo(throughFile(database, {KvDb::kDxf}))->getText8(), L"base");
  database->startUndoRecord();
  kvdbPutSummaryInfo(info);
  // There are three states for two undo records, the first being the summary before either of
  // them.
  expectUndoneAndRedone<std::wstring>({L",,,,,,,,", L"title,,,,,,,base,k=1;k=2;", L"title,,me,,,,,base,k=2;"},
                                      [&] { return stored(); });
}

TEST_F(Summary, IsInAnXrecordOfFilesThatHaveNoSectionForIt) {
  const auto filed = [&](KvDbDatabase* drawing, const KvDbWriteOptions& options) {
    const KvDbDatabasePtr read = throughFile(drawing, options);
    return textOf(kvdbGetSummaryInfo(read));
  };
  // Fetches and empties the warnings in one go, so each check counts only those since the last
  // one.
  const auto numWarnings = [&] { return std::exchange(services.warnings, {}).size(); };
  const KvDbDatabaseSummaryInfoPtr info = kvdbGetSummaryInfo(database);
  // The values are awkward on purpose: a line break, a letter outside the Western code page, an
  // equals sign in a value and an empty key. All of them must survive.
  info->texts() = {L"title", L"subject", L"\u0416", L"keywords", L"a\nb", L"last", L"7", L"base"};
  info->addCustomProperty(L"k", L"1=2");
  info->addCustomProperty(L"", L"x");
  kvdbPutSummaryInfo(info);
  const KvDbWriteOptions kOld[] = {{KvDb::kDwg, KvDb::vAC15}, {KvDb::kDxf, KvDb::vAC15}};
  for (const KvDbWriteOptions& options : kOld) {
    EXPECT_EQ(filed(database, options), stored());
    const KvDbDatabasePtr read = throughFile(database, options);
    // A summary that came from an Xrecord must also get into a newer file.
    EXPECT_EQ(filed(read, {KvDb::kDwg, KvDb::vAC32}), stored());
    const KvDbDatabaseSummaryInfoPtr corrected = kvdbGetSummaryInfo(read);
    // The drawing was read from an old file, and the corrected title must win over the one that
    // came with it.
    corrected->setText1(L"better");
    kvdbPutSummaryInfo(corrected);
    EXPECT_EQ(filed(read, options), textOf(corrected));
  }
  EXPECT_EQ(numWarnings(), 0u);
  filed(database, {KvDb::kDxf, KvDb::vAC12});
  EXPECT_EQ(numWarnings(), 1u);

  // An equals sign is fine in a value but not in a key: the property is left out of the file with
  // one warning, and the others stay.
  info->addCustomProperty(L"a=b", L"c");
  kvdbPutSummaryInfo(info);
  EXPECT_EQ(filed(database, kOld[0]).find(L"a=b"), std::wstring::npos);
  EXPECT_EQ(numWarnings(), 1u);
  info->deleteCustomProperty(L"a=b");
  // With the two properties from above this makes eleven, which is more than the old format takes
  // without a warning.
  for (int i = 0; i < 9; ++i) info->addCustomProperty(L"n", L"v");
  kvdbPutSummaryInfo(info);
  filed(database, kOld[1]);
  EXPECT_EQ(numWarnings(), 1u);

  // Here the entry for the summary is taken by a record with other content. Saving warns instead
  // of filing the summary, and reading must not take that record for one.
  const KvDbXrecordPtr foreign = KvDbXrecord::createObject();
  openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())->setAt(L"DWGPROPS", foreign);
  EXPECT_EQ(foreign->setFromRbChain(KvResBuf::newRb(1, L"mine")), eOk);
  const KvDbDatabasePtr read = throughFile(database, kOld[0]);
  EXPECT_EQ(numWarnings(), 1u);
  EXPECT_EQ(textOf(kvdbGetSummaryInfo(read)), L",,,,,,,,");
}

TEST_F(Summary, FindsPropertiesByKeyAndIndex) {
  const KvDbDatabaseSummaryInfoPtr info = kvdbGetSummaryInfo(database);
  // Setting index 1 of an empty list fills index 0 with an empty property, which is the "=;" in
  // the result below.
  info->setCustomPropertyAt(1, L"Key", L"a");
  // The key is found regardless of case. Its value changes, but its first spelling remains.
  info->setCustomProperty(L"KEY", L"b");
  info->setCustomProperty(L"other", L"c");
  KvString value;
  EXPECT_TRUE(info->getCustomProperty(L"key", value) && value == L"b");
  // A failed search empties the value, which still held b from the line before.
  EXPECT_TRUE(!info->getCustomProperty(L"none", value) && value.isEmpty());
  EXPECT_FALSE(info->deleteCustomProperty(L"none"));
  // There are three properties, so 2 is the last valid index.
  EXPECT_THROW(info->deleteCustomPropertyAt(3), KvError_InvalidIndex);
  EXPECT_THROW(info->setCustomPropertyAt(-1, L"", L""), KvError_InvalidIndex);
  EXPECT_THROW(info->copyFrom(database), KvError_NotThatKindOfClass);
  // Copying a summary to itself must not empty it first.
  info->copyFrom(info);
  EXPECT_EQ(textOf(info), L",,,,,,,,=;Key=b;other=c;");
}

using Query = bool (KvDbAppInfoRecord::*)(KvString&) const;
// The value starts as "none", so a query that finds nothing must return false and leave it alone.
// A text that really is "none" could not be told from that.
std::wstring answerOf(const KvString& text, Query query) {
  KvString value = L"none";
  const bool found = (KvDbAppInfoRecord(KvGUID(), text).*query)(value);
  EXPECT_EQ(found, value != L"none");
  return value.c_str();
}

TEST_F(Summary, NamesOfProductsComeBackAsTheyWere) {
  // The name contains markup, a ready-made entity, a backslash at the end and what looks like
  // another attribute. It must come back letter by letter, and the build version must stay 0.0 and
  // not become 9.
  constexpr KvChar kName[] = L"<\"R&D\" &amp; build_version=\"9\" Gr\u00F6\u00DFe>\\";
  struct Host : HostServices {
    const KvString product() override { return name; }
    const KvString companyName() override { return name; }
    KvString name;
  };
  KvStaticRxObject<Host> host;
  host.name = kName;
  const KvString xml = KvDbAppInfo(&host).productXml;
  EXPECT_EQ(answerOf(xml, &KvDbAppInfoRecord::productName), kName);
  EXPECT_EQ(answerOf(xml, &KvDbAppInfoRecord::buildVersion), L"0.0");
  EXPECT_EQ(answerOf(xml, &KvDbAppInfoRecord::registryVersion), L"26.11");
  EXPECT_EQ(answerOf(xml, &KvDbAppInfoRecord::installIdString), L"KVG");
  EXPECT_EQ(answerOf(xml, &KvDbAppInfoRecord::registryLocaleId), L"1033");
  EXPECT_EQ(answerOf(xml, &KvDbAppInfoRecord::gitCommitId), L"none");
  // A property is found only if the whole text can be parsed, so this shows that the name was
  // escaped into well-formed XML.
  const KvString parsed = L"<prop_set>" + xml + L"<prop id='2'><string>well-formed</string></prop></prop_set>";
  EXPECT_EQ(answerOf(parsed, &KvDbAppInfoRecord::propertyString2), L"well-formed");
  // Without a host a built-in product name is used.
  EXPECT_EQ(answerOf(KvDbAppInfo(nullptr).productXml, &KvDbAppInfoRecord::productName), L"Quendar(R)");
}

TEST_F(Summary, RecordsAnswerWhatTheirTextsHold) {
  // One case below refers to this file by an external entity. Its content must not appear in the
  // answer.
  const std::string secret = testing::TempDir() + "kv-summary-secret";
  std::ofstream(secret) << "secret";
  const auto set = [](const KvString& content) {
    return L"<prop_set><prop id='10'><datetime>" + content + L"</datetime></prop></prop_set>";
  };
  const Query date = &KvDbAppInfoRecord::propertyDateTime10, name = &KvDbAppInfoRecord::productName;
  // The declared encoding is ignored because the text is already decoded. Cutting at 45 drops the
  // last bracket of the closing datetime tag, and a text that cannot be parsed gives no property.
  // Product names are also found in text that is not XML: quotes may be escaped, a missing end
  // quote is tolerated, and only complete character references are decoded, so &#x41; becomes A
  // while &#; stays.
  const struct {
    KvString text;
    Query query;
    const KvChar* answer;
  } cases[] = {
      {set(L"\u4ECA\u65E5 &amp; 2"), date, L"\u4ECA\u65E5 & 2"},
      {L"<?xml version='1.0' encoding='ISO-8859-1'?>" + set(L"\u00E4"), date, L"\u00E4"},
      {set(L""), date, L"none"},
      {set(L"1"), &KvDbAppInfoRecord::propertyString2, L"none"},
      {set(L"1").left(45), date, L"none"},
      {L"<!DOCTYPE p [<!ENTITY e SYSTEM '" + KvString::fromUtf8(secret) + L"'>]>" + set(L"&e;"), date, L"none"},
      {L"\"<ProductInformation name =\\\"Other\\\"/>\"", name, L"Other"},
      {L"name=\"cut &#x41; &#; &", name, L"cut A &#; &"},
      {L"name=", name, L"none"},
  };
  for (const auto& c : cases) EXPECT_EQ(answerOf(c.text, c.query), c.answer) << c.text.toUtf8();
  std::remove(secret.c_str());
}

TEST_F(Summary, RecordsKnowTheirKindAndTheirNumberedProperties) {
  using Record = KvDbAppInfoRecord;
  const std::pair<const KvChar*, Query> properties[] = {
      {L"2", &Record::propertyString2},     {L"3", &Record::propertyString3},     {L"4", &Record::propertyString4},
      {L"5", &Record::propertyString5},     {L"6", &Record::propertyString6},     {L"8", &Record::propertyString8},
      {L"9", &Record::propertyString9},     {L"10", &Record::propertyDateTime10}, {L"12", &Record::propertyDateTime12},
      {L"257", &Record::propertyString257}, {L"258", &Record::propertyString258}, {L"259", &Record::propertyString259}};
  KvString text;
  // Each property contains its own number, so a query that reads the wrong one gives itself away.
  // 10 and 12 are dates and need another element.
  for (const auto& [number, query] : properties) {
    const KvString kind = KvString(number) == L"10" || KvString(number) == L"12" ? L"datetime" : L"string";
    text += KvString(L"<prop id='") + number + L"'><" + kind + L">" + number + L"</" + kind + L"></prop>";
  }
  text = L"<prop_set>" + text + L"</prop_set>";
  for (const auto& [number, query] : properties) EXPECT_EQ(answerOf(text, query), number);
  EXPECT_EQ(Record(KvGUID(), text).recordType(), Record::kPropertySet);
  // Product information decides the kind even if it follows a property set.
  EXPECT_EQ(Record(KvGUID(), text + L"<ProductInformation/>").recordType(), Record::kProductInformation);
  EXPECT_EQ(Record(KvGUID(), L"").recordType(), Record::kOther);
}

TEST_F(Summary, RecordsOfAFileAreListedByTheirGuids) {
  using namespace std::string_literals;
  // Builds one record from a guid of sixteen equal bytes and a text of one letter.
  const auto record = [](char guid, char letter) { return std::string(16, guid) + "\2\0"s + letter + "\0\0\0"s; };
  const std::string bytes =
      std::string(32, 7) + "\2\0\0\0\0\0\3\0\0\0"s + record(2, 'a') + record(1, 'b') + record(2, 'c');
  const KvSmartPtr<KvStreamBuf> stream = KvMemoryStream::createNew();
  stream->putBytes(bytes.data(), static_cast<KvUInt32>(bytes.size()));
  stream->rewind();
  const auto history = std::make_shared<KvDbAppInfoHistoryDataStructure>();
  history->read(stream);
  KvDbDrawingSummary::of(database).appInfoHistory = history;
  EXPECT_TRUE(database->getAppInfo().isNull());
  KvString texts;
  for (auto it = database->getAppInfoHistory()->newIterator(); !it->done(); it->next()) texts += it->record()->text();
  // The records come in the order of their guids, so b is first. a and c have the same guid, and
  // the later one replaces the earlier.
  EXPECT_EQ(texts, L"bc");
  // Without its last byte the final text is incomplete, and reading has to throw instead of
  // accepting a shortened record.
  stream->seek(-1, KvDb::kSeekFromEnd);
  stream->truncate();
  stream->rewind();
  EXPECT_THROW(history->read(stream), KvError);
}

} // namespace
