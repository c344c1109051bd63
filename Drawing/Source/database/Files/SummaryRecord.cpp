/*
 * Copies the summary of a drawing to and from an xrecord in the named objects dictionary.
 * itemsOf() builds the chain of groups that filedSummary() parses, so a change to the codes or
 * their order in one needs the same change in the other. Taking a record fills the summary of the
 * database; storing first compares the two and writes only if they differ. The cookie in the first
 * group tells such a record from a foreign one with the same key.
 */
#include "SummaryRecord.h"

#include "DbDictionary.h"
#include "DbSummaryInfo.h"
#include "DbXrecord.h"
#include "Dictionaries/ObjectXrecords.h"
#include "ResBuf.h"
#include "Variables/DbDrawingSettings.h"
#include <algorithm>

namespace {

constexpr KvChar kKey[] = L"DWGPROPS", kCookie[] = L"DWGPROPS COOKIE";
// Pairs a group code with a position in texts(). The two do not run in parallel: group 6 holds
// text 4 and group 7 holds text 3.
constexpr struct {
  int group;
  size_t index;                                                        // in the summary
} kTexts[] = {{2, 0}, {3, 1}, {4, 2}, {6, 4}, {7, 3}, {8, 5}, {9, 6}}; // the hyperlink base is the second group 1
// The properties occupy the groups 300 to 309.
constexpr int kFirstProperty = 300, kNumProperties = 10;

using Property = std::pair<KvString, KvString>;

std::vector<Property> propertiesOf(const KvDbDatabaseSummaryInfo* summary) { // without empty ones
  std::vector<Property> properties;
  for (int i = 0; i < summary->numCustomProperties(); ++i) {
    Property property;
    summary->getCustomPropertyAt(i, property.first, property.second);
    if (property != Property()) properties.push_back(std::move(property));
  }
  return properties;
}

KvDbObjectPtr entryOf(const KvDbDatabase* database) {
  const KvDbDictionaryPtr root = KvDbDictionary::cast(database->getNamedObjectsDictionaryId().openObject());
  return root.isNull() ? nullptr : root->getAt(kKey, KvDb::kForRead);
}

// Null if there is no such xrecord, or if it belongs to another program.
KvDbDatabaseSummaryInfoPtr filedSummary(const KvDbDatabase* database) {
  KvResBufPtr item = kvdbReadableItems(KvDbXrecord::cast(entryOf(database)));
  // The loop below starts after this item, so a later group 1 is the hyperlink base and not the
  // cookie.
  if (item.isNull() || item->restype() != 1 || item->getString() != kCookie) return nullptr;
  KvDbDatabaseSummaryInfoPtr summary = KvDbDatabaseSummaryInfo::createObject();
  while (!(item = item->next()).isNull()) {
    const int code = item->restype();
    for (const auto& [group, index] : kTexts)
      if (group == code) summary->texts()[index] = item->getString();
    if (code == 1) summary->setText8(item->getString());
    if (code < kFirstProperty || code >= kFirstProperty + kNumProperties) continue;
    const KvString text = item->getString();
    // Splits at the first equals sign: "A=B=C" gives the name "A" and the value "B=C". A lone "="
    // marks an unused place and is skipped.
    if (const int mark = text.find(L'='); mark >= 0 && text.getLength() > 1)
      summary->addCustomProperty(text.left(mark), text.mid(mark + 1));
  }
  return summary;
}

KvResBufPtr itemsOf(KvDbDatabase* database, const KvDbDatabaseSummaryInfo* summary) {
  const KvResBufPtr first = KvResBuf::newRb(1, kCookie);
  KvResBufPtr last = first;
  const auto add = [&](int code, const auto& value) { last = last->setNext(KvResBuf::newRb(code, value)); };
  for (const auto& [group, index] : kTexts) add(group, summary->texts()[index]);
  std::vector<Property> properties = propertiesOf(summary);
  // Such a name would be split at the wrong place when it is read back.
  std::erase_if(properties, [](const Property& property) { return property.first.find(L'=') >= 0; });
  // Cuts a longer list and fills a shorter one with empty pairs, so ten groups are written in
  // either case. With three properties, 303 to 309 contain just "=".
  properties.resize(kNumProperties);
  for (int code = kFirstProperty; const auto& [name, value] : properties) add(code++, name + L"=" + value);
  add(40, database->getTDINDWG().julianFraction());
  add(41, database->getTDCREATE().julianFraction());
  add(42, database->getTDUPDATE().julianFraction());
  add(1, summary->getText8());
  add(90, KvInt32(0));
  return first;
}

} // namespace

bool kvdbIsSummaryEmpty(const KvDbDatabaseSummaryInfo* summary) {
  return propertiesOf(summary).empty() && std::all_of(summary->texts().begin(), summary->texts().end() - 1,
                                                      [](const KvString& text) { return text.isEmpty(); });
}

void kvdbTakeSummaryRecord(KvDbDatabase* database) {
  const KvDbDatabaseSummaryInfoPtr summary = filedSummary(database);
  if (summary.isNull()) return;
  KvDbDrawingSettings& settings = KvDbDrawingSettings::of(database);
  // A variable that is already set wins over the record. Afterwards the summary and the variable
  // have the same hyperlink base.
  if (settings.getHYPERLINKBASE().isEmpty()) settings.setHYPERLINKBASE(summary->getText8());
  summary->setText8(settings.getHYPERLINKBASE());
  summary->setDatabase(database);
  kvdbPutSummaryInfo(summary);
}

bool kvdbHoldsSummaryRecord(KvDbDatabase* database) {
  const KvDbDatabaseSummaryInfoPtr summary = kvdbGetSummaryInfo(database), filed = filedSummary(database);
  // Without a record of our own, nothing is missing only if there is nothing to store.
  if (filed.isNull()) return kvdbIsSummaryEmpty(summary);
  // Stays false for a summary with more than ten properties, or with an equals sign in a name,
  // since itemsOf() leaves those out.
  return filed->texts() == summary->texts() && propertiesOf(filed) == propertiesOf(summary);
}

void kvdbStoreSummaryRecord(KvDbDatabase* database) {
  if (kvdbHoldsSummaryRecord(database)) return;
  const KvDbObjectPtr entry = entryOf(database);
  // An entry that filedSummary() does not recognise belongs to another program and must not be
  // overwritten.
  if (!entry.isNull() && filedSummary(database).isNull()) return;
  KvDbXrecordPtr record(entry);
  if (record.isNull()) {
    const KvDbDictionaryPtr root = database->getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite);
    root->setAt(kKey, record = KvDbXrecord::createObject());
  } else {
    // entryOf() opened the record only for reading.
    kvThrowIfFailed(record->upgradeOpen());
  }
  (void)record->setFromRbChain(itemsOf(database, kvdbGetSummaryInfo(database))); // omits a text that is too long
}
