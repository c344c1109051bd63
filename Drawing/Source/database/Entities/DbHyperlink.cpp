// Hyperlinks are stored in the extended data for "PE_URL", one after the other:
//
//   1000 target  [ 1002 {  1000 description  [ 1000 location ]  [ 1002 {  1071 flags  1002 } ]  1002 } ]
#include "DbRoot/KvDbHyperlink.h"

#include "Module/ClassTable.h"
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbEntity.h"
#include "Objects/DbObjectImpl.h"
#include "ResBuf.h"

namespace {

constexpr KvChar kLinksApp[] = L"PE_URL";

class KvDbHyperlinkImpl : public KvDbHyperlink {
public:
  KvDbHyperlinkImpl(const KvString& name = {}, const KvString& description = {}, const KvString& subLocation = {})
      : m_name(name), m_description(description), m_subLocation(subLocation) {}
  KvString name() const override { return m_name; }
  void setName(const KvString& name) override { m_name = name; }
  KvString description() const override { return m_description; }
  void setDescription(const KvString& description) override { m_description = description; }
  KvString subLocation() const override { return m_subLocation; }
  void setSubLocation(const KvString& subLocation) override { m_subLocation = subLocation; }
  KvInt32 flags() const override { return m_flags; }
  void setFlags(KvInt32 flags) override { m_flags = flags; }

private:
  KvString m_name, m_description, m_subLocation;
  KvInt32 m_flags = 0;
};

class KvDbHyperlinkCollectionImpl : public KvDbHyperlinkCollection {
public:
  void addHead(const KvString& name, const KvString& description, const KvString& subLocation) override {
    addAt(0, name, description, subLocation);
  }
  void addTail(const KvString& name, const KvString& description, const KvString& subLocation) override {
    addAt(count(), name, description, subLocation);
  }
  void addAt(int nIndex, const KvString& name, const KvString& description, const KvString& subLocation) override {
    KV_ASSERT(nIndex <= int(_data.size()));
    if (nIndex <= count()) _data.insertAt(static_cast<KvUInt32>(nIndex), {name, description, subLocation});
  }
  void removeHead() override { removeAt(0); }
  void removeTail() override { removeAt(count() - 1); }
  void removeAt(int index) override {
    if (count()) _data.removeAt(static_cast<KvUInt32>(index));
  }
  int count() const override { return static_cast<int>(_data.size()); }
  KvDbHyperlink* item(int index) const override { return &_data.at(static_cast<KvUInt32>(index)); }

private:
  mutable KvArray<KvDbHyperlinkImpl> _data;
};

class LinkReader {
public:
  explicit LinkReader(const KvResBufPtr& xData) : m_pItem(xData.isNull() ? xData : xData->next()) {}

  bool appendNext(KvDbHyperlinkCollection* links) { // returns false at the end, or if the items are not a hyperlink
    KvString name, description, place;
    KvInt32 flags = 0;
    if (!takeText(name)) return false;
    if (takeBrace(L"{")) {
      if (takeText(description)) takeText(place);
      if (takeBrace(L"{")) {
        if (isAt(1071)) flags = take()->getInt32();
        takeBrace(L"}");
      }
      if (!takeBrace(L"}")) return false;
    }
    links->addTail(name, description, place);
    links->item(links->count() - 1)->setFlags(flags);
    return true;
  }

private:
  bool isAt(int code) const { return !m_pItem.isNull() && m_pItem->restype() == code; }
  KvResBufPtr take() { return std::exchange(m_pItem, m_pItem->next()); }
  bool takeText(KvString& text) { return isAt(1000) && (text = take()->getString(), true); }
  bool takeBrace(const KvChar* brace) { return isAt(1002) && m_pItem->getString() == brace && !take().isNull(); }
  KvResBufPtr m_pItem;
};

void writeLink(const KvDbHyperlink& link, KvResBufPtr& last) {
  const auto put = [&](int code, const auto& value) {
    last->setNext(KvResBuf::newRb(code, value));
    last = last->next();
  };
  put(1000, link.name());
  if (link.description().isEmpty() && link.subLocation().isEmpty() && link.flags() == 0) return;
  put(1002, L"{");
  put(1000, link.description());
  if (!link.subLocation().isEmpty()) put(1000, link.subLocation());
  if (link.flags() != 0) {
    put(1002, L"{");
    put(1071, link.flags());
    put(1002, L"}");
  }
  put(1002, L"}");
}

class KvDbEntityHyperlinkPEImpl : public KvDbEntityHyperlinkPE {
public:
  KvDbHyperlinkCollectionPtr getHyperlinks(const Path& path, bool oneOnly, bool) override {
    const KvDbHyperlinkCollectionPtr links = newCollection();
    for (const KvDbObjectId id : path)
      if (!oneOnly || links->count() == 0) appendHyperlinks(id.safeOpenObject(), links, oneOnly);
    return links;
  }
  KvDbHyperlinkCollectionPtr getHyperlinks(const KvRxObject* object, bool oneOnly, bool) override {
    const KvDbHyperlinkCollectionPtr links = newCollection();
    appendHyperlinks(object, links, oneOnly);
    return links;
  }
  int countHyperlinks(const Path& path, bool) override { return getHyperlinks(path, false, true)->count(); }
  int countHyperlinks(const KvRxObject* object, bool) override { return getHyperlinks(object, false, true)->count(); }
  bool anyHyperlink(const Path& path, bool) override { return getHyperlinks(path, true, true)->count() != 0; }
  bool hasHyperlink(const KvRxObject* object, bool) override { return getHyperlinks(object, true, true)->count() != 0; }

  void appendHyperlinks(const KvRxObject* object, KvDbHyperlinkCollection* links, bool oneOnly) override {
    if (!links) throw KvError(eNullPointer);
    LinkReader reader(inDrawing(object)->xData(kLinksApp));
    while (reader.appendNext(links) && !oneOnly) {
    }
  }

  void setHyperlinks(KvRxObject* object, const KvDbHyperlinkCollection* links) override {
    if (!links) throw KvError(eNullPointer);
    const KvDbObjectPtr pObj = inDrawing(object);
    KV_ASSERT(pObj->database() != 0);
    const KvResBufPtr list = KvResBuf::newRb(1001, kLinksApp);
    KvResBufPtr last = list;
    for (int i = 0; i < links->count(); ++i) writeLink(*links->item(i), last);
    KvDbObjectImpl::setXDataAddingApp(pObj, list);
  }

private:
  static KvDbHyperlinkCollectionPtr newCollection() {
    return KvRxObjectImpl<KvDbHyperlinkCollectionImpl, KvDbHyperlinkCollection>::createObject();
  }
  static KvDbObjectPtr inDrawing(const KvRxObject* object) {
    if (!object) throw KvError(eNullObject);
    return KvRxObjectPtr(const_cast<KvRxObject*>(object));
  }
};

} // namespace

KV_DEFINE_EXTENSION(HyperlinksOfEntities, KvDbEntity, KvDbEntityHyperlinkPE, KvDbEntityHyperlinkPEImpl);
KV_DEFINE_EXTENSION(HyperlinksOfBlocks, KvDbBlockTableRecord, KvDbEntityHyperlinkPE, KvDbEntityHyperlinkPEImpl);
