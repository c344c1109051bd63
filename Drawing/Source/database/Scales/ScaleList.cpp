// The dictionary with the scales of a drawing, and the scales that a new drawing has.
#include "Database/DbDatabaseState.h"
#include "DbDictionary.h"
#include "DbDrawingScales.h"
#include "DbScaleImpl.h"
#include "Dictionaries/DbDictionaryImpl.h"
#include "Dictionaries/ObjectXrecords.h"
#include "ResBuf.h"
#include <set>

namespace {

// One row of the lists below. key is the name of the entry in the dictionary, name is the name of
// the scale itself, and the two numbers are its ratio: 1/8 paper units for 12 drawing units gives
// a factor of 1/96.
struct UsualScale {
  const KvChar *key, *name;
  double paperUnits, drawingUnits;
};

// The first scale of each list is the unit scale.
constexpr UsualScale kMetricScales[] = {
    {L"A0", L"1:1", 1, 1},     {L"A1", L"1:2", 1, 2},   {L"A2", L"1:4", 1, 4},   {L"A3", L"1:5", 1, 5},
    {L"A4", L"1:8", 1, 8},     {L"A5", L"1:10", 1, 10}, {L"A6", L"1:16", 1, 16}, {L"A7", L"1:20", 1, 20},
    {L"A8", L"1:30", 1, 30},   {L"A9", L"1:40", 1, 40}, {L"B0", L"1:50", 1, 50}, {L"B1", L"1:100", 1, 100},
    {L"B2", L"2:1", 2, 1},     {L"B3", L"4:1", 4, 1},   {L"B4", L"8:1", 8, 1},   {L"B5", L"10:1", 10, 1},
    {L"B6", L"100:1", 100, 1},
};
// Needs as many rows as kMetricScales, 17 now, since kvdbInitializeAnnotationScales chooses
// between the two arrays with one conditional expression and loops over the result, which takes
// arrays of the same type. One foot is 12 drawing units here. The last row also has the factor 1,
// but it does not get the unit flag, which goes to the first row.
constexpr UsualScale kImperialScales[] = {
    {L"A0", L"1:1", 1, 1},
    {L"A1", L"1/128\" = 1'-0\"", 1. / 128, 12},
    {L"A2", L"1/64\" = 1'-0\"", 1. / 64, 12},
    {L"A3", L"1/32\" = 1'-0\"", 1. / 32, 12},
    {L"A4", L"1/16\" = 1'-0\"", 1. / 16, 12},
    {L"A5", L"3/32\" = 1'-0\"", 3. / 32, 12},
    {L"A6", L"1/8\" = 1'-0\"", 1. / 8, 12},
    {L"A7", L"3/16\" = 1'-0\"", 3. / 16, 12},
    {L"A8", L"1/4\" = 1'-0\"", 1. / 4, 12},
    {L"A9", L"3/8\" = 1'-0\"", 3. / 8, 12},
    {L"B1", L"1/2\" = 1'-0\"", 1. / 2, 12},
    {L"B2", L"3/4\" = 1'-0\"", 3. / 4, 12},
    {L"B3", L"1\" = 1'-0\"", 1, 12},
    {L"B4", L"1-1/2\" = 1'-0\"", 1.5, 12},
    {L"B5", L"3\" = 1'-0\"", 3, 12},
    {L"B6", L"6\" = 1'-0\"", 6, 12},
    {L"B7", L"1'-0\" = 1'-0\"", 12, 12},
};

// Returns the first scale in the order of the dictionary for which test returns true, or null.
// Entries that are no scales are skipped. A missing or empty list may be created and filled by the
// lookup, so even a search can change the drawing.
template<class Test> KvDbScalePtr firstScale(KvDbDatabase* database, Test test) {
  const KvDbDictionaryPtr list = database->getScaleListDictionaryId(true).safeOpenObject();
  for (KvDbDictionaryIterator& entry : *list)
    if (KvDbScalePtr scale = KvDbScale::cast(entry.getObject()); !scale.isNull() && test(*scale)) return scale;
  return nullptr;
}

// Enters an empty dictionary. The caller has to fill it, or leave that to
// kvdbInitializeAnnotationScales.
KvDbObjectId makeScaleList(KvDbDatabase* database) {
  return KvDbDictionaryPtr(database->getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite))
      ->setAt(ACAD_SCALELIST, KvDbDictionary::createObject());
}

} // namespace

// With createIfNotFound false this is a plain lookup, and callers test the id with isErased().
// With true, a list that is erased, is no dictionary or has no entries is replaced by a new one
// with the usual scales.
KvDbObjectId KvDbDatabase::getScaleListDictionaryId(bool createIfNotFound) const {
  const KvDbObjectId id =
      KvDbDictionaryImpl::listedAt(KvDbDictionaryPtr(getNamedObjectsDictionaryId().safeOpenObject()), ACAD_SCALELIST);
  if (!createIfNotFound) return id;
  if (!id.isErased()) {
    const KvDbDictionaryPtr list = KvDbDictionary::cast(id.safeOpenObject());
    const KvDbDatabaseState* state = KvDbDatabaseState::getImpl(this);
    // In these states a list without entries is returned as it is, so that a lookup does not add
    // the usual scales in the middle of loading, converting or undoing.
    const bool mayBeEmpty = state->isDatabaseLoading() || state->isDatabaseConverting() || state->isPerformingDbUndo();
    if (!list.isNull() && (list->numEntries() > 0 || mayBeEmpty)) return id;
  }
  const KvDbDatabasePtr database(const_cast<KvDbDatabase*>(this));
  // If the application has erased the scales, undo must remove the new ones before it restores the old ones.
  const KvDbDerivedWrite derived(KvDbDrawingScales::of(this).hasReadScaleList() ? nullptr : this);
  // The new dictionary has to be in place first, because kvdbInitializeAnnotationScales looks the
  // list up again and fills what it finds there.
  const KvDbObjectId made = makeScaleList(database);
  kvdbInitializeAnnotationScales(database);
  return made;
}

// Fills an empty list and leaves one with entries alone, so a repeated call adds nothing. The
// lookup must use false: with true it would call this function again.
void kvdbInitializeAnnotationScales(KvDbDatabase* database) {
  KvDbObjectId listId = database->getScaleListDictionaryId(false);
  if (listId.isErased()) listId = makeScaleList(database);
  const KvDbDictionaryPtr list = listId.safeOpenObject();
  if (list->numEntries() > 0) return;
  KvDbDrawingScales& scales = KvDbDrawingScales::of(database);
  // If so, the current scale is kept, since undo may restore it. Until then, 1:1 takes its place.
  const bool hadScales = scales.hasReadScaleList();
  bool isUnit = true;
  for (const UsualScale& row : database->getMEASUREMENT() == KvDb::kEnglish ? kImperialScales : kMetricScales) {
    // isUnit is still true for the first row when it is passed here. The exchange below then
    // clears it, so that one scale becomes the unit scale and, if the drawing had no scales
    // before, the current one.
    const KvDbObjectId id = kvdbAppendScale(database, row.key, {row.name, row.paperUnits, row.drawingUnits, isUnit});
    if (std::exchange(isUnit, false) && !hadScales)
      scales.storeDrawingScale(scales.findScale(KvDbDrawingScales::kPlainScale, id));
  }
  scales.readScaleList();
}

// The list must exist already, because it is looked up without creating it. The values are in the
// scale before setAt adds it to the dictionary, and the scale is entered in KvDbDrawingScales only
// if setAt gives a usable id.
KvDbObjectId kvdbAppendScale(KvDbDatabase* database, const KvString& key, const KvScaleValues& values,
                             const KvDbAnnotationScale* context) {
  const KvDbDictionaryPtr list = database->getScaleListDictionaryId(false).safeOpenObject(KvDb::kForWrite);
  const KvDbScalePtr scale = KvDbScale::createObject();
  KvScaleValues& stored = implOf<KvDbScaleImpl>(scale)->m_values = values;
  const KvDbObjectId id = list->setAt(key, scale);
  if (!id.isErased()) KvDbDrawingScales::of(database).enterScale(id, stored, context);
  return id;
}

// --- finding

KvDbScalePtr kvdbFindUnitScale(KvDbDatabase* database) {
  return firstScale(database, [](const KvDbScale& scale) { return scale.isUnitScale(); });
}

// Gives a null id if no scale has the name. In a metric drawing with the usual scales, "1:50"
// gives the id of the entry B0.
KvDbObjectId kvdbFindScale(KvDbDatabase* database, const KvString& scaleName) {
  const KvDbScalePtr found =
      firstScale(database, [&](const KvDbScale& scale) { return scale.scaleName() == scaleName; });
  return found.isNull() ? KvDbObjectId() : found->objectId();
}

// Returns whether the name itself is taken, also when uniqueName receives another one. A free name
// is handed back unchanged. If "1:10" and "1:10_1" are taken, the result is "1:10_2", or "1:10(1)"
// in the form with parentheses, since each number is added to the original name.
bool KvDbScale::nameExists(const KvString& name, bool parenthesisForm, KvString* uniqueName, KvDbDatabase* database) {
  if (!database) throw KvError(eNoDatabase);
  std::set<KvString> taken;
  // The test returns false for each scale, so firstScale goes through the whole list and its
  // result is not needed.
  firstScale(database, [&](const KvDbScale& scale) {
    taken.insert(scale.scaleName());
    return false;
  });
  const bool exists = taken.contains(name);
  if (!uniqueName) return exists;
  KvString candidate = name;
  for (int i = 1; taken.contains(candidate); ++i)
    candidate = name + KvString().format(parenthesisForm ? L"(%d)" : L"_%d", i);
  *uniqueName = candidate;
  return exists;
}

KvDbAnnotationScalePtr kvdbAnnotationScaleFromXrecord(const KvDbObject* object, const KvString& key) {
  KvDbDatabase* database = object->database();
  if (!database) return nullptr;
  KvDbDrawingScales& scales = KvDbDrawingScales::of(database);
  KvString name;
  // The loop does not stop at a match, so the last item with code 340 that refers to a scale
  // decides. Items whose object cannot be opened as a scale are passed over.
  for (KvResBufPtr item = kvdbXrecordItems(object, key); !item.isNull(); item = item->next())
    if (item->restype() == 340)
      if (const KvDbScalePtr scale = KvDbScale::cast(item->getObjectId(database).openObject()); !scale.isNull())
        name = scale->scaleName();
  // Once a name was found, the result of findScale is final. The unit scale, and after it a newly
  // created scale, are used only when the record names none.
  if (!name.isEmpty()) return scales.findScale(KvDbDrawingScales::kPlainScale, name);
  const KvDbScalePtr unit = kvdbFindUnitScale(database);
  const KvDbAnnotationScalePtr context =
      unit.isNull() ? nullptr : scales.findScale(KvDbDrawingScales::kPlainScale, unit->scaleName());
  return context.isNull() ? KvDbAnnotationScale::createObject() : context;
}
