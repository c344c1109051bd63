// KvXDataBase: the extended data of one object. It is kept as drawing files hold it, in one array of bytes: for each
// application an item with the application, the size of its entries, and the entries (see KvXDataIteratorImpl).
// Positions are offsets in the array.
//
//   KvDbXData::Item item;
//   for (KvUInt32 pos = 0; data.nextItem(pos, item);)
//     for (KvXDataIteratorPtr it = data.entries(item); !it->atEndOfApp(); it->next()) ...
//
// An object in a drawing names applications by the ids of their records, any other by their names: the first item
// decides. App knows the way between the two.
#pragma once

#include "DbObjectId.h"
#include "XDataIterator.h"

template<class App> class KvXDataBase {
public:
  static constexpr KvUInt32 kMostEntryBytes = 0xFFFF - 6; // of an application that is named by its id

  class Item { // an application and its entries
  public:
    void setAppId(const KvDbObjectId& id);
    void setAppName(const KvString& name);
    KvString getAppName() const;                               // empty when the id is no record's
    KvDbObjectId getAppId(const KvDbDatabase* database) const; // null when the drawing has no such application

    KvUInt32 size = 0;
    const KvUInt8* data = nullptr; // valid until the extended data changes

  private:
    mutable KvDbObjectId m_appId;
    mutable KvString m_appName;
  };

  // --- items in their order
  KvUInt32 firstItemPos() const { return 0; }
  bool nextItem(KvUInt32& pos, Item& item) const; // false at the end; otherwise pos moves behind the item
  KvUInt32 find(const KvChar* appName) const;     // the end when there is none; case is ignored
  bool find(const KvChar* appName, Item& item) const;
  KvUInt32 itemSize(KvUInt32 pos) const; // with the application; 0 at the end
  KvXDataIteratorPtr entries(const Item& item, bool treatLayerNameAsHandle = false);
  KvXDataIteratorImpl rawEntries(const Item& item); // for who only looks, and often

  // --- changing. Puts the item in place of the one at pos or at the end, and moves pos behind it; one without entries
  // removes the old one. Without data the entries are left to be written to the answered address. Nothing has changed
  // when it throws: eXdataSizeExceeded for an item over 65535 bytes, eRegAppNotFound for an application without a name
  // or not in the drawing.
  KvUInt8* setNextItem(KvUInt32& pos, const Item& item, const KvDbDatabase* database);
  // Makes room of the size in place of the item at pos; answers its address, or null when it is at the end now.
  KvUInt8* itemResize(KvUInt32 pos, KvUInt64 size);
  void setAppId(KvUInt32 pos, const KvDbObjectId& id); // another application for the item, where they are named by ids

  // --- form
  bool isEmpty() const { return m_bytes.isEmpty(); }
  bool getAppAsIdFlag() const { return m_appsAsIds; }
  bool isInR15Format() const { return m_isR15; } // 8-bit text
  void setXDataFormatIsR15(bool isR15) { m_isR15 = isR15; }
  struct Losses {
    bool unreadable = false; // an entry, and what follows it in the item
    bool tooLarge = false;   // an item whose texts have grown beyond its size field
  };
  KvXDataBase converted(bool isR15, Losses& losses);
  // False when unreadable entries were dropped. Data that would be too large keeps the form that it has.
  bool convertToFormat(bool isR15);
  void nameAppsFor(const KvDbDatabase* database); // by the ids of the drawing's records; null: by their names

private:
  const KvUInt8* at(KvUInt32 pos, KvUInt32 n) const; // eBadTypedData when there are not n bytes
  KvUInt32 startOf(const Item& item) const { return static_cast<KvUInt32>(item.data - m_bytes.getPtr()); }
  int form() const { return m_isR15 ? KvXDataIteratorImpl::kAnsiText : KvXDataIteratorImpl::kXData; }

  KvBinaryData m_bytes;
  bool m_appsAsIds = false;
  bool m_isR15 = false;
};

// Registered applications, as extended data sees them.
struct KvDbXDataRegApp {
  static KvString name(const KvDbObjectId& id);
  static KvDbObjectId id(const KvString& name, const KvDbDatabase* database);
};

using KvDbXData = KvXDataBase<KvDbXDataRegApp>;
