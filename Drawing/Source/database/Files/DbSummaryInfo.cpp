/*
 * Keeps a drawing's summary texts and custom properties, and moves them between callers, the
 * drawing and its undo records. Callers work on a detached copy from kvdbGetSummaryInfo, and their
 * changes reach the drawing only through kvdbPutSummaryInfo. Both that function and the undo
 * replay store through storeSummaryInfo, which records the old state before it overwrites it.
 * Custom properties form an ordered list that can be reached by index or by key.
 */
#include "DbSummaryInfo.h"

#include "Module/ClassTable.h"
#include "Database/DbDatabaseState.h"
#include "DbDatabase.h"
#include "DbDrawingSummary.h"
#include "DbDwgFiler.h"
#include "Undo/DatabaseRecords.h"

KV_DEFINE_CLASS(KvDbDatabaseSummaryInfo, KvRxObject, KvRxObjectImpl<KvDbDatabaseSummaryInfo>);

// Copies the contents only; the database to which this object belongs stays as it was.
void KvDbDatabaseSummaryInfo::copyFrom(const KvRxObject* source) {
  if (!source) throw KvError(eNullObject);
  const KvDbDatabaseSummaryInfoPtr other(source);
  m_properties = other->m_properties;
  m_texts = other->m_texts;
}

// --- own properties

int KvDbDatabaseSummaryInfo::indexOf(const KvString& key) const {
  // Compares without regard to case and returns the first match, so a later duplicate can be
  // reached only by its index.
  for (int i = 0; i < numCustomProperties(); ++i)
    if (m_properties[i].key.iCompare(key) == 0) return i;
  return -1;
}

size_t KvDbDatabaseSummaryInfo::checked(int index) const {
  if (index < 0 || index >= numCustomProperties()) throw KvError_InvalidIndex();
  return static_cast<size_t>(index);
}

// Does not look for an existing key, so duplicates are possible. The undo replay uses this to
// restore the list exactly as it was.
void KvDbDatabaseSummaryInfo::addCustomProperty(const KvString& key, const KvString& value) {
  m_properties.push_back({key, value});
}

// A missing key empties the value instead of leaving the caller's old text in it.
bool KvDbDatabaseSummaryInfo::getCustomProperty(const KvString& key, KvString& value) const {
  const int index = indexOf(key);
  value = index < 0 ? KvString() : m_properties[index].value;
  return index >= 0;
}

// An existing property keeps its position and the spelling of its key.
void KvDbDatabaseSummaryInfo::setCustomProperty(const KvString& key, const KvString& value) {
  const int index = indexOf(key);
  if (index < 0) return addCustomProperty(key, value);
  m_properties[index].value = value;
}

bool KvDbDatabaseSummaryInfo::deleteCustomProperty(const KvString& key) {
  const int index = indexOf(key);
  if (index >= 0) deleteCustomPropertyAt(index);
  return index >= 0;
}

void KvDbDatabaseSummaryInfo::getCustomPropertyAt(int index, KvString& key, KvString& value) const {
  const Property& property = m_properties[checked(index)];
  key = property.key;
  value = property.value;
}

void KvDbDatabaseSummaryInfo::deleteCustomPropertyAt(int index) {
  m_properties.erase(m_properties.begin() + static_cast<std::ptrdiff_t>(checked(index)));
}

// An index past the end extends the list: with 2 properties, index 4 makes 5, and those at 2 and 3
// are empty. A negative index does not extend it and throws in checked().
void KvDbDatabaseSummaryInfo::setCustomPropertyAt(int index, const KvString& key, const KvString& value) {
  if (index >= numCustomProperties()) m_properties.resize(static_cast<size_t>(index) + 1);
  m_properties[checked(index)] = {key, value};
}

// --- the drawing's own

KvDbDatabaseSummaryInfoPtr kvdbGetSummaryInfo(KvDbDatabase* pDb) {
  KV_ASSERT(pDb);
  if (!pDb) throw KvError(eNullObject);
  const KvDbDatabaseSummaryInfoPtr copy = KvDbDatabaseSummaryInfo::createObject();
  copy->setDatabase(pDb);
  // If nothing has been stored yet, the copy stays blank.
  if (const KvDbDatabaseSummaryInfo* stored = KvDbDrawingSummary::of(pDb).summaryInfo) copy->copyFrom(stored);
  return copy;
}

static void kvdbWriteSummaryInfoUndo(KvDbDatabase* database, const KvDbDatabaseSummaryInfo* info) {
  const KvPartialRecord undo = kvdbBeginUndoRecord(database, kUndoSummaryInfo);
  if (!undo) return;
  // applySummaryInfoUndo() reads in this same order: texts, number of properties, then key and
  // value of each.
  for (const KvString& text : info->texts()) undo->wrString(text);
  undo->wrInt32(info->numCustomProperties());
  for (int i = 0; i < info->numCustomProperties(); ++i) {
    KvString key, value;
    info->getCustomPropertyAt(i, key, value);
    undo->wrString(key);
    undo->wrString(value);
  }
}

static void storeSummaryInfo(KvDbDatabase* database, const KvDbDatabaseSummaryInfo* info) {
  KvDbDatabaseSummaryInfoPtr& stored = KvDbDrawingSummary::of(database).summaryInfo;
  // On the first store this creates a blank object, so the undo record describes an empty summary.
  if (stored.isNull()) stored = kvdbGetSummaryInfo(database);
  kvdbWriteSummaryInfoUndo(database, stored);
  stored->copyFrom(info);
}

void applySummaryInfoUndo(KvDbDatabase* database, int, KvDbDwgFiler* undo) {
  const KvDbDatabaseSummaryInfoPtr info = KvDbDatabaseSummaryInfo::createObject();
  info->setDatabase(database);
  for (KvString& text : info->texts()) text = undo->rdString();
  for (KvInt32 count = undo->rdInt32(); count > 0; --count) {
    const KvString key = undo->rdString();
    info->addCustomProperty(key, undo->rdString());
  }
  // Storing records the state being replaced, so the replay can be reversed too. It bypasses
  // kvdbPutSummaryInfo(), so HYPERLINKBASE is not set here.
  storeSummaryInfo(database, info);
}

void kvdbPutSummaryInfo(const KvDbDatabaseSummaryInfo* pInfo) {
  KV_ASSERT(pInfo && pInfo->database());
  if (!pInfo) throw KvError(eNullObject);
  const KvDbDatabasePtr database(pInfo->database());
  if (database.isNull()) throw KvError(eNoDatabase);
  // Must be compared before storing, which would make both texts equal.
  const bool hasNewBase = kvdbGetSummaryInfo(database)->getText8() != pInfo->getText8();
  storeSummaryInfo(database, pInfo);
  // DXF files store the hyperlink base only as a variable.
  if (hasNewBase && !KvDbDatabaseState::getImpl(database)->isDatabaseLoading())
    database->setHYPERLINKBASE(pInfo->getText8());
}
