/*
 * Edits the "ACAD" extended data of one object on a private list of items. The constructor fills
 * the list from the object, add() and the take functions change it and set m_isChanged, and
 * store() or storeOrThrow() writes the whole list back. Until then the object keeps its former
 * data.
 */
#include "AcadGroups.h"

#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "DbNames.h"
#include "Objects/DbObjectImpl.h"
#include <algorithm>

static auto isText(int code, const KvChar* text) {
  return [=](const KvResBufPtr& item) { return item->restype() == code && item->getString() == text; };
}

KvAcadGroups::KvAcadGroups(KvDbObject* object) : m_pObject(object) {
  // Reads the stored data, without groups that derived classes generate.
  const KvResBufPtr name = reading<KvDbObjectImpl>(object)->KvDbObjectImpl::xData(regAppAcadName, false);
  for (KvResBufPtr item = name.isNull() ? name : name->next(); !item.isNull(); item = item->next())
    m_items.push_back(item);
}

void KvAcadGroups::add(const KvChar* key, const Values& values) {
  // The inner insert returns the position of the first new value, so the key lands directly before
  // its values, even if there are none.
  m_items.insert(m_items.insert(m_items.begin(), values.begin(), values.end()), KvResBuf::newRb(1000, key));
  m_isChanged = true;
}

KvAcadGroups::Values KvAcadGroups::take(const KvChar* key, std::initializer_list<int> codes, size_t numOptional) {
  const auto start = std::find_if(m_items.begin(), m_items.end(), isText(1000, key));
  if (start == m_items.end()) return {};
  const auto hasCode = [](const KvResBufPtr& item, int code) { return item->restype() == code; };
  // Stops at the first value with another code. With codes {1070, 1040} and one optional value,
  // 1070 followed by 1000 yields one value; 1 + 1 is not less than 2, so the group is accepted.
  const auto end = std::mismatch(start + 1, m_items.end(), codes.begin(), codes.end(), hasCode).first;
  const Values values(start + 1, end);
  if (values.size() + numOptional < codes.size()) {
    if (KvDbHostAppServices* host = m_pObject->database()->appServices())
      host->warning(eInvalidResBuf, m_pObject->objectId());
    return {};
  }
  m_items.erase(start, end);
  m_isChanged = true;
  return values;
}

bool KvAcadGroups::takeBraced(const KvChar* key, const KvChar* secondKey, Values& values) {
  const auto start = std::adjacent_find(m_items.begin(), m_items.end(), [=](const auto& first, const auto& second) {
    return isText(1000, key)(first) && isText(1000, secondKey)(second);
  });
  if (start == m_items.end()) return false;
  // Without a closing brace, the group reaches to the end of the list.
  const auto brace = std::find_if(start, m_items.end(), isText(1002, L"}"));
  values.assign(start + 2, brace);
  m_items.erase(start, brace == m_items.end() ? brace : brace + 1);
  m_isChanged = true;
  return true;
}

KvResBufPtr KvAcadGroups::list() const {
  const KvResBufPtr name = KvResBuf::newRb(1001, KvString(regAppAcadName));
  KvResBufPtr last = name;
  // Links clones, because setNext() on the items themselves would chain objects that the caller of
  // add() may still hold.
  for (const KvResBufPtr& item : m_items) last = last->setNext(KvResBufPtr(item->clone()));
  return name;
}

void KvAcadGroups::store() {
  if (m_isChanged) implOf<KvDbObjectImpl>(m_pObject)->KvDbObjectImpl::setXData(list(), false, 0x8000, false, false);
}

void KvAcadGroups::storeOrThrow() {
  if (m_isChanged) m_pObject->setXData(list());
}
