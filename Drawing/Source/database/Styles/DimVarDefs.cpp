// The overrides of an object are a group in its extended data for "ACAD", which may contain other items too:
//
//   1000 "DSTYLE"  1002 {  1070 code  value  1070 code  value ...  1002 }
#include "DimVarDefs.h"

#include "DbDatabase.h"
#include "DbDimStyleTableRecordImpl.h"
#include "DbDimUtil.h"
#include "DbNames.h"
#include "DimensionValues.h"
#include "Objects/ObjectAudit.h"
#include "Variables/SysVarValidator.h"
#include "XData/XDataBase.h"
#include <cfloat>
#include <cmath>

namespace {

constexpr KvChar kOverridesKey[] = L"DSTYLE";
// These are the group codes that steer the walk through the group. kNoItem stands for the end of
// the data, so the loops below need no separate test for it.
enum : int { kNoItem = 0, kTextItem = 1000, kBraceItem = 1002, kRealItem = 1040, kShortItem = 1070 };

// --- two ways to iterate over the items: in the stored bytes, since a dimension reads dozens of variables whenever it
// is drawn, and in a list, to change them

class StoredItems {
public:
  // Finds the section of "ACAD" in the raw bytes and walks it there, without building a list of
  // buffers. look() loads the first entry at once, so code() can be asked before next().
  explicit StoredItems(const KvDbObject* object) {
    KvDbXData* const data = reading<KvDbObjectImpl>(object)->xDataBytes();
    if (KvDbXData::Item item; data && data->find(regAppAcadName.c_str(), item)) {
      m_entries = data->rawEntries(item);
      look();
    }
  }
  int code() const { return m_entry.restype; }
  KvString text() const { return m_entries.getString(); }
  // The bytes hold a brace as a number, nonzero for the closing one, whereas a list holds it as
  // text.
  bool isClosing() const { return m_entries.get<KvUInt8>() != 0; }
  KvInt16 number() const { return m_entries.get<KvInt16>(); }
  double real() const { return m_entries.get<double>(); }
  void next() {
    m_entries.next(m_entry);
    look();
  }

private:
  void look() {
    if (!m_entries.look(m_entry)) m_entry.restype = kNoItem;
  }
  KvXDataIteratorImpl m_entries;
  KvXDataIteratorImpl::Entry m_entry;
};

// Keeps the item before the current one, because a linked list can only be inserted into or cut
// behind a known predecessor. A copy serves as a bookmark. Except for code(), the readers need an
// item to be there, so test for kNoItem first.
class ListedItems {
public:
  explicit ListedItems(KvResBuf* list) : m_pBefore(list) {} // starts after the name of the application
  KvResBufPtr before() const { return m_pBefore; }
  KvResBufPtr item() const { return m_pBefore->next(); }
  int code() const { return item().isNull() ? kNoItem : item()->restype(); }
  KvString text() const { return item()->getString(); }
  bool isClosing() const { return text() == L"}"; }
  KvInt16 number() const { return item()->getInt16(); }
  void next() { m_pBefore = item(); }

private:
  KvResBufPtr m_pBefore;
};

// Running out of data counts as the end too, so a group without its closing brace is read up to
// its last item.
template<class Items> bool atEndOfGroup(const Items& items) {
  return items.code() == kNoItem || (items.code() == kBraceItem && items.isClosing());
}

// Moves to the first pair of the group, and `key` to the key of the group. Returns false if there is no group.
template<class Items> bool findDimVarGroup(Items& items, Items* key = nullptr) {
  // The key only counts if an opening brace follows directly. Otherwise the item after it is not
  // skipped but tested as a key itself: in "DSTYLE" "DSTYLE" "{" the second one opens the group.
  while (items.code() != kNoItem) {
    const bool isKey = items.code() == kTextItem && items.text().iCompare(kOverridesKey) == 0;
    if (isKey && key) *key = items;
    items.next();
    if (!isKey || items.code() != kBraceItem || items.isClosing()) continue;
    items.next();
    return true;
  }
  return false;
}

// Moves to the value of the variable, and `pair` to its code. If there is none, moves to the end of the pairs and
// returns false.
template<class Items> bool findDimVarInGroup(Items& items, int code, Items* pair = nullptr) {
  // Steps by whole pairs, since a value can be a 1070 item just like a code. Looking for 77 in 271
  // 77 77 1, the first 77 is passed over as the value of 271, and the result is the 1. The first
  // pair with the code wins. A code without a value counts as not found, and any item other than
  // 1070 in the place of a code ends the search.
  for (; items.code() == kShortItem; items.next()) {
    const bool isFound = items.number() == code;
    if (isFound && pair) *pair = items;
    items.next();
    if (atEndOfGroup(items)) return false;
    if (isFound) return true;
  }
  return false;
}

// The list starts with the 1001 item of the application even if the object has no such data yet,
// so callers have a node to insert after.
KvResBufPtr acadDataOf(const KvDbObject* object) {
  const KvResBufPtr list = object->xData(regAppAcadName.c_str());
  return list.isNull() ? KvResBuf::newRb(1001, KvString(regAppAcadName)) : list;
}

// If the id does not lead to a dimension style, the Standard style of the given drawing takes its
// place; without a drawing the answer is null.
KvResBufPtr getStyleDimVar(const KvDbObjectId& styleId, int code, const KvDbDatabase* database) {
  KvDbDimStyleTableRecordPtr style = KvDbDimStyleTableRecord::cast(styleId.openObject());
  if (style.isNull()) {
    if (!database) return nullptr;
    style = database->getDimStyleStandardId().safeOpenObject();
  }
  return implOf<KvDbDimStyleTableRecordImpl>(style)->getByDxfCode(code);
}

// --- variables

KvDbDatabase* drawingOf(const KvDbObjectId& styleId, const KvDbObject* object) {
  return styleId.isNull() ? object->database() : styleId.database();
}

KvDbObjectId arrowInForce(const KvDbObjectId& styleId, const KvDbObject* object, int code) {
  KvDbDatabase* const database = drawingOf(styleId, object);
  KvResBufPtr value = getDimVar(object, code);
  // The order of precedence is the override by handle, then the override by block name, then the
  // style. The name is stored under a code that is lower by kDimArrowNameOffset.
  if (value.isNull()) {
    if (const KvResBufPtr name = getDimVar(object, code - kDimArrowNameOffset); !name.isNull())
      return KvDmUtil::getArrowId(name->getString(), database);
    value = getStyleDimVar(styleId, code, database);
  }
  return value.isNull() ? KvDbObjectId() : value->getObjectId(database);
}

template<class T>
T valueInForce(const KvDbObjectId& styleId, const KvDbObject* pObj, int code, T (*fallback)(KvDb::MeasurementValue)) {
  KV_ASSERT(pObj);
  if (!pObj) throw KvError(eNullObject);
  // Arrows take their own path because of the overrides by name. A null id from there is returned
  // as it is and does not lead to the default below.
  if constexpr (std::is_base_of_v<KvDbObjectId, T>)
    if (kvdbIsDimArrowCode(code)) return arrowInForce(styleId, pObj, code);
  KvResBufPtr value = getDimVar(pObj, code);
  if (value.isNull()) value = getStyleDimVar(styleId, code, pObj->database());
  KvDbDatabase* const database = drawingOf(styleId, pObj);
  // A value of the wrong kind is treated like a missing one and gives way to the default; other
  // errors go on to the caller. The host is warned about the default if there is a drawing, whose
  // MEASUREMENT then selects it.
  try {
    if (!value.isNull()) return KvDimValues::fromResBuf<T>(*value, database);
  } catch (const KvError& error) {
    if (error.code() != eInvalidResBuf) throw;
  }
  if (!database) return fallback(KvDb::kEnglish);
  if (KvDbHostAppServices* host = database->appServices()) host->warning(eDimDefault, pObj->objectId());
  return fallback(database->getMEASUREMENT());
}

template<class T> void storeOverride(KvDbObject* object, int code, T value) {
  if constexpr (std::is_base_of_v<KvDbObjectId, T>) // the handle must be that in the drawing of the object
    if (object && value.originalDatabase() != object->database()) value.convertToRedirectedId();
  // An override by name must go when one by handle is stored, or kvdbIdsInDimOverrides would
  // report two blocks for the same arrow.
  if (kvdbIsDimArrowCode(code)) removeDimVar(object, code - kDimArrowNameOffset);
  setDimVar(object, code, KvDimValues::toXData(value));
}

// Makes one check function per variable. Check is the validator's call from the definition list,
// with its arguments, and the variable's name goes along for the error.
#define KV_DIM(N, T, Dxf, Check, ...)                                                                                  \
  void checkDim##N(KvDbDatabase* database, const T& value) { KvSysVarValidator<T>(database, L"Dim" #N, value).Check; }
#include "Variables/DimensionVariables.def"

// A code that is not in the definition list passes unchecked. A value of the wrong kind can
// already throw in the conversion, which auditPairs tells apart from a broken rule.
void checkOverride(int code, const KvResBuf& value, KvDbDatabase* database) {
#define KV_DIM(N, T, Dxf, ...)                                                                                         \
  if (code == Dxf) checkDim##N(database, KvDimValues::fromResBuf<T>(value, database));
#include "Variables/DimensionVariables.def"
}

// Returns false if the group must be removed.
bool auditPairs(ListedItems& items, KvObjectAudit& audit) {
  KvDbDatabase* const database = audit.object()->database();
  // The result of the report decides whether the group goes: true makes auditPairs return false,
  // otherwise the data stays.
  const auto reportUnreadable = [&] { return audit.reportInvalid(audit.text(msgDimOverrides), msgRemoved); };
  for (; items.code() == kShortItem; items.next()) {
    const int code = items.number();
    items.next();
    if (atEndOfGroup(items)) return !reportUnreadable();
    try {
      checkOverride(code, *items.item(), database);
    } catch (const KvError_InvalidSysvarValue& error) {
      // Only this one value is replaced, and the walk goes on with the next pair. This handler
      // must stand before the one for KvError, which would otherwise take the error.
      if (!audit.report(audit.text(msgDimOverride, code), error.description(), audit.text(msgSetToDefault))) continue;
      KvDimensionInfo defaults;
      defaults.setDefaultVar(database->getMEASUREMENT());
      // The default exists for this code: only a variable of the definition list can fail its
      // check, and getByDxfCode covers the same list.
      items.item()->copyFrom(defaults.getByDxfCode(code));
    } catch (const KvError&) {
      if (reportUnreadable()) return false;
    }
  }
  return true;
}

} // namespace

KvResBufPtr getDimVar(const KvDbObject* pObj, int code) {
  if (!pObj) throw KvError(eNullObject);
  StoredItems stored(pObj);
  // Most calls can be answered from the bytes alone. Only values that are neither 16-bit integers
  // nor reals, such as handles and texts, need the list, in which the pair is then searched again.
  if (!findDimVarGroup(stored) || !findDimVarInGroup(stored, code)) return nullptr;
  if (stored.code() == kShortItem) return KvResBuf::newRb(kShortItem, stored.number());
  // Infinite, NaN and denormal numbers are read as 0, so they do not reach the geometry.
  if (stored.code() == kRealItem) return KvResBuf::newRb(kRealItem, std::isnormal(stored.real()) ? stored.real() : 0.);
  ListedItems listed(acadDataOf(pObj));
  return findDimVarGroup(listed) && findDimVarInGroup(listed, code) ? listed.item() : nullptr;
}

void setDimVar(KvDbObject* pObj, int code, KvResBuf* pRb) {
  if (!pObj || !pRb) throw KvError(eNullObject);
  const KvResBufPtr list = acadDataOf(pObj);
  ListedItems items(list);
  if (!findDimVarGroup(items)) {
    // Each item is inserted directly after the application name, hence the reverse order: "}",
    // "{", "DSTYLE" ends up as "DSTYLE" "{" "}", in front of other items.
    for (const auto& [type, text] : {std::pair(kBraceItem, L"}"), {kBraceItem, L"{"}, {kTextItem, kOverridesKey}})
      list->insert(KvResBuf::newRb(type, text));
    findDimVarGroup(items = ListedItems(list));
  }
  // A new pair goes to the front of the group, where the pairing of codes and values is certain.
  // Setting 40 in { 41 2.0 } gives { 40 value 41 2.0 }: the code is inserted, next() steps onto
  // it, and an empty buffer behind it receives the value below.
  if (const ListedItems first = items; !findDimVarInGroup(items, code)) {
    (items = first).before()->insert(KvResBuf::newRb(kShortItem, static_cast<KvInt16>(code)));
    items.next();
    items.before()->insert(KvResBuf::newRb());
  }
  items.item()->copyFrom(pRb);
  pObj->setXData(list);
}

void removeDimVar(KvDbObject* pObj, int code) {
  if (!pObj) throw KvError(eNullObject);
  const KvResBufPtr list = acadDataOf(pObj);
  ListedItems items(list), pair(list);
  if (!findDimVarGroup(items)) return;
  // A missing variable is no error, but a search that stopped before the end of the group met
  // something other than a pair.
  if (!findDimVarInGroup(items, code, &pair)) {
    if (!atEndOfGroup(items)) throw KvError(eBadDxfSequence);
    return;
  }
  // Links the item before the code to the one after the value, which drops both. The braces stay
  // even if no pair is left.
  pair.before()->setNext(items.item()->next());
  pObj->setXData(list);
}

std::vector<KvDimOverrideId> kvdbIdsInDimOverrides(const KvDbObject* object) {
  std::vector<KvDimOverrideId> ids;
  KvDbDatabase* const database = object->database();
  // The bytes are asked first, so that objects without overrides cost no list.
  if (StoredItems stored(object); !database || !findDimVarGroup(stored)) return ids;
  ListedItems items(acadDataOf(object));
  for (findDimVarGroup(items); items.code() == kShortItem; items.next()) {
    // The code reported is that of the variable by handle in both cases; isByName tells under
    // which code the override is really stored.
    const int code = items.number(), arrow = code + kDimArrowNameOffset;
    items.next();
    if (atEndOfGroup(items)) break;
    const bool isByName = items.code() == kTextItem && kvdbIsDimArrowCode(arrow);
    if (!isByName && items.code() != KvDimValues::kXDataCodes[KvDimValues::kHandle]) continue;
    const KvDbObjectId id =
        isByName ? KvDmUtil::findArrowId(items.text(), database) : items.item()->getObjectId(database);
    if (!id.isErased()) ids.push_back({isByName ? arrow : code, id, isByName});
  }
  return ids;
}

void kvdbReplaceInDimOverrides(KvDbObject* object, const KvDimOverrideId& former, const KvDbObjectId& id) {
  // The old entry is removed under the code it was stored with, while the new one is always a
  // handle. An override by name thus becomes one by handle, and a null id just removes it.
  removeDimVar(object, former.isByName ? former.code - kDimArrowNameOffset : former.code);
  if (!id.isNull()) setDimVar(object, former.code, KvDimValues::toXData(id));
}

// The setter skips the check during undo, which has to bring back former values as they were. A
// null object passes the check and makes the storing functions throw eNullObject.
#define KV_DIM(N, T, Dxf, ...)                                                                                         \
  T kvdbGetDim##N(const KvDbObjectId& styleId, const KvDbObject* pObj) {                                               \
    return valueInForce<T>(styleId, pObj, Dxf, &KvDimensionInfo::defValDim##N);                                        \
  }                                                                                                                    \
  void kvdbSetDim##N(KvDbObject* pObj, T value, bool validate) {                                                       \
    if (validate && pObj && !pObj->isUndoing()) checkDim##N(pObj->database(), value);                                  \
    storeOverride(pObj, Dxf, std::move(value));                                                                        \
  }
#include "Variables/DimensionVariables.def"

void KvDimensionInfo::auditDimOverrides(KvDbAuditInfo* auditInfo, KvDbObjectId objId) {
  KV_ASSERT(!objId.isNull());
  const KvDbObjectPtr object = objId.openObject();
  if (object.isNull()) return;
  const KvResBufPtr list = acadDataOf(object);
  ListedItems items(list), key(list);
  if (!findDimVarGroup(items, &key)) return;
  KvObjectAudit audit(object, auditInfo);
  // Cuts from the key through the closing brace and keeps the other items: "ACAD" "DSTYLE" { 40 }
  // "other" becomes "ACAD" "other", as 40 has no value. In an unclosed group, everything from the
  // key on goes.
  if (!auditPairs(items, audit)) {
    while (!atEndOfGroup(items)) items.next();
    key.before()->setNext(items.code() == kNoItem ? nullptr : items.item()->next());
  }
  // Until here only the list was edited; the object is written to just when repairs are wanted and
  // something was found.
  if (audit.fixes() && audit.numErrors()) object->setXData(list);
}
