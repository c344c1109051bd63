// KvXDataBase: the extended data of one object. It is stored in one array of bytes, as in drawing files: for each
// application an item with the application, the size of its entries, and the entries (see KvXDataIteratorImpl).
// Positions are offsets in the array.
//
//   KvDbXData::Item item;
//   for (KvUInt32 pos = 0; data.nextItem(pos, item);)
//     for (KvXDataIteratorPtr it = data.entries(item); !it->atEndOfApp(); it->next()) ...
//
// Objects in a drawing refer to applications by the ids of their records, and other objects by their names. The first
// item determines this for all items. App converts ids to names and back.
#pragma once

#include "DbObjectId.h"
#include "XDataIterator.h"

template<class App> class KvXDataBase {
public:
  static constexpr KvUInt32 kMostEntryBytes = 0xFFFF - 6; // for an application that is stored by its id

  class Item { // an application and its entries
  public:
    void setAppId(const KvDbObjectId& id);
    void setAppName(const KvString& name);
    KvString getAppName() const;                               // empty if the id is not that of a record
    KvDbObjectId getAppId(const KvDbDatabase* database) const; // null if the drawing has no such application

    KvUInt32 size = 0;
    const KvUInt8* data = nullptr; // valid until the extended data changes

  private:
    mutable KvDbObjectId m_appId;
    mutable KvString m_appName;
  };

  // --- items in their order
  KvUInt32 firstItemPos() const { return 0; }
  bool nextItem(KvUInt32& pos, Item& item) const; // returns false at the end; otherwise moves `pos` to the next item
  KvUInt32 find(const KvChar* appName) const;     // case-insensitive; the end if there is none
  bool find(const KvChar* appName, Item& item) const;
  KvUInt32 itemSize(KvUInt32 pos) const; // including the application; 0 at the end
  KvXDataIteratorPtr entries(const Item& item, bool treatLayerNameAsHandle = false);
  KvXDataIteratorImpl rawEntries(const Item& item); // faster, for frequent reading

  // --- changing
  // Replaces the item at `pos`, or appends it at the end, and moves `pos` to the next item. An item without entries
  // removes the old one. If item.data is null, the caller must write the entries to the returned address. Throws
  // eXdataSizeExceeded if the item is larger than 65535 bytes, and eRegAppNotFound if the application has no name or is
  // not in the drawing. Nothing has changed then.
  KvUInt8* setNextItem(KvUInt32& pos, const Item& item, const KvDbDatabase* database);
  bool hasAppOf(const Item& item, const KvDbDatabase* database) const; // false if setNextItem throws eRegAppNotFound
  // Changes the size of the item at `pos` and returns its address, or null if `pos` is the end afterwards. Throws
  // eXdataSizeExceeded if the size is too large.
  KvUInt8* itemResize(KvUInt32 pos, KvUInt64 size);
  // Changes the application of the item. Only valid if applications are stored by their ids.
  void setAppId(KvUInt32 pos, const KvDbObjectId& id);

  // Replaces each handle by the result of `successor(handle)`. Returns whether anything has changed.
  template<class Successor> bool replaceHandles(Successor successor) {
    bool hasChanged = false;
    Item item;
    for (KvUInt32 pos = firstItemPos(); nextItem(pos, item);) {
      KvXDataIteratorImpl it = rawEntries(item);
      for (KvXDataIteratorImpl::Entry entry; it.look(entry); it.next(entry)) {
        if (entry.type < KvDxfCode::LayerName || entry.type > KvDxfCode::HardOwnershipId) continue;
        const KvDbHandle former = it.getHandle(), next = successor(former);
        if (next == former) continue;
        it.setHandle(entry.restype, next);
        hasChanged = true;
      }
    }
    return hasChanged;
  }

  // --- text format
  bool isEmpty() const { return m_bytes.isEmpty(); }
  bool getAppAsIdFlag() const { return m_appsAsIds; }
  bool isInR15Format() const { return m_isR15; } // whether texts have 8-bit characters
  void setXDataFormatIsR15(bool isR15) { m_isR15 = isR15; }
  struct Losses {
    bool unreadable = false; // an entry could not be read; the rest of its item is lost
    bool tooLarge = false;   // the converted texts of an item exceed its size field
  };
  KvXDataBase converted(bool isR15, Losses& losses);
  // Returns false if unreadable entries were removed. If the data would become too large, keeps the old format.
  bool convertToFormat(bool isR15);
  // Stores applications by the ids of the drawing's records, or by their names if `database` is null.
  void storeAppsByIdOrName(const KvDbDatabase* database);

private:
  bool storesAppsAsIds(const KvDbDatabase* database) const { return isEmpty() ? database != nullptr : m_appsAsIds; }
  const KvUInt8* at(KvUInt32 pos, KvUInt32 n) const; // throws eBadTypedData if there are fewer bytes
  KvUInt32 startOf(const Item& item) const { return static_cast<KvUInt32>(item.data - m_bytes.getPtr()); }
  int form() const {
    return (m_isR15 ? KvXDataIteratorImpl::kAnsiText : KvXDataIteratorImpl::kXData) |
           (m_appsAsIds ? 0 : KvXDataIteratorImpl::kNamesLayers);
  }

  KvBinaryData m_bytes;
  bool m_appsAsIds = false;
  bool m_isR15 = false;
};

// How extended data accesses registered applications.
struct KvDbXDataRegApp {
  static KvString name(const KvDbObjectId& id);
  static KvDbObjectId id(const KvString& name, const KvDbDatabase* database);
};

using KvDbXData = KvXDataBase<KvDbXDataRegApp>;
