// Objects as lists of values, which scripts of applications read, change and write back.
#pragma once

#include "DbDatabase.h"
#include "DbObject.h"
#include "DbRbDxfFiler.h"
#include <vector>

// m_next is the index of the item to read next, and m_pCurrent is the item last read, from which
// the base class takes values. The tests for markers look ahead without moving, unless they find
// what they look for.
class ValueList : public KvStaticRxObject<KvDbRbDxfFiler> {
public:
  using KvStaticRxObject::KvStaticRxObject;
  FilerType filerType() const override { return kBagFiler; }
  static inline KvDb::DwgVersion version = KvDb::kDHL_CURRENT; // of all lists
  // The older of the two versions counts, so the static one can lower the version but not raise
  // it. It stays lowered until it is set back.
  KvDb::DwgVersion dwgVersion(KvDb::MaintReleaseVer* release = nullptr) const override {
    return std::min(KvDbRbDxfFiler::dwgVersion(release), version);
  }

  static std::vector<KvResBufPtr> of(const KvDbObject* object) {
    ValueList list(object->database());
    object->dxfOut(&list);
    std::vector<KvResBufPtr> items;
    for (KvResBufPtr item = list.takeWritten(); !item.isNull(); item = item->next()) items.push_back(item);
    return items;
  }
  // Pass a database for an object that does not belong to one yet.
  static KvResult give(KvDbObject* object, const std::vector<KvResBufPtr>& items, KvDbDatabase* database = nullptr) {
    ValueList list(database ? database : object->database());
    list.m_items = items;
    return object->dxfIn(&list);
  }

  bool atEndOfObject() override { return m_next == m_items.size(); }
  bool atExtendedData() override { return nextCode() == 1001; }
  bool atEOF() override { // also at the end of the subclass data. Xrecords may contain markers of their own.
    return atEndOfObject() || atExtendedData() || (!m_isInXrecord && (nextCode() == 100 || nextCode() == 101));
  }
  bool atEmbeddedObjectStart() override {
    if (nextCode() != 101) return false;
    nextItem();
    return true;
  }
  // A marker with another name is left unread, so the caller can try the next name.
  bool atSubclassData(const KvString& name) override {
    if (nextCode() != 100 || m_items[m_next]->getString() != name) return false;
    nextItem();
    m_isInXrecord = name == L"AcDbXrecord";
    return true;
  }
  int nextItem() override {
    if (atEndOfObject()) throw KvError(eEndOfData);
    m_pCurrent = m_items.at(m_next++);
    return m_pCurrent->restype();
  }
  // The item becomes both the current one and the next to be read. At least one item must have
  // been read before.
  void pushBackItem() override { m_pCurrent = m_items.at(--m_next); }

private:
  // At the end this gives -1, which equals none of the codes compared above, so those tests need
  // no check of their own.
  int nextCode() const { return m_next == m_items.size() ? -1 : m_items[m_next]->restype(); }
  std::vector<KvResBufPtr> m_items;
  size_t m_next = 0;
  bool m_isInXrecord = false;
};
