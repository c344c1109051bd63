/*
 * Reads and rewrites extended data held as one byte array, item by item. nextItem decodes the
 * application, the entry size and the address of the entries through at(), which throws if bytes
 * are missing; both find functions, itemSize and the conversions build on it. New data goes
 * through setNextItem, which checks everything before itemResize moves bytes. Whether applications
 * are ids or names holds for the whole array and is settled when an item enters an empty one.
 * Conversions fill a second object and then replace this one.
 */
#include "XDataBase.h"

#include "DbSymUtl.h"

KvString KvDbXDataRegApp::name(const KvDbObjectId& id) { return KvDbSymUtil::getSymbolName(id); }
KvDbObjectId KvDbXDataRegApp::id(const KvString& name, const KvDbDatabase* database) {
  return KvDbSymUtil::getRegAppId(name, database);
}

namespace {

// Numbers lie at arbitrary offsets in the array, so they are copied out instead of being read
// through a possibly misaligned pointer.
template<class T> T numberAt(const KvUInt8* bytes) {
  T value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

template<class T> KvUInt8* put(KvUInt8* to, const T& value) {
  std::memcpy(to, &value, sizeof value);
  return to + sizeof value;
}

using Size = KvUInt16;
constexpr KvUInt32 kIdSize = sizeof(KvDbStub*), kCountSize = sizeof(Size);

void markUsedByXData(const KvDbObjectId& app) {
  if (!app.isNull() && !app->flags(kReferredToByXData)) app->setFlags(kReferredToByXData, kReferredToByXData);
}

// Must use the same code page as nextItem, or a stored name would not read back as the same
// application.
KvAnsiString storedName(const KvString& name) { return KvAnsiString(name, kCpInternal); }

} // namespace

// --- the application of an item: its id or its name. The other one is looked up when it is needed.

template<class App> void KvXDataBase<App>::Item::setAppId(const KvDbObjectId& id) {
  m_appId = id;
  // Clearing the other half keeps a name looked up for the former id from being returned for the
  // new one.
  m_appName.empty();
}

template<class App> void KvXDataBase<App>::Item::setAppName(const KvString& name) {
  m_appName = name;
  m_appId.setNull();
}

template<class App> KvString KvXDataBase<App>::Item::getAppName() const {
  if (m_appName.isEmpty()) m_appName = App::name(m_appId);
  return m_appName;
}

template<class App> KvDbObjectId KvXDataBase<App>::Item::getAppId(const KvDbDatabase* database) const {
  // Without a drawing a missing id stays null, while an id that is already set is returned without
  // any lookup.
  if (m_appId.isNull() && database) m_appId = App::id(m_appName, database);
  return m_appId;
}

// --- reading

template<class App> const KvUInt8* KvXDataBase<App>::at(KvUInt32 pos, KvUInt32 n) const {
  // The sum is formed in 64 bits because a damaged size near the 32-bit limit would otherwise wrap
  // around and pass the check.
  if (KvUInt64(pos) + n > m_bytes.size()) throw KvError(eBadTypedData);
  return m_bytes.getPtr() + pos;
}

template<class App> bool KvXDataBase<App>::nextItem(KvUInt32& pos, Item& item) const {
  if (pos >= m_bytes.size()) return false;
  // `pos` is assigned last, so it still marks this item if at() throws. With a name of 4 bytes and
  // 10 bytes of entries, the item takes 2 + 4 + 2 + 10 = 18 bytes.
  KvUInt32 from = pos;
  if (m_appsAsIds) {
    item.setAppId(KvDbObjectId(numberAt<KvDbStub*>(at(from, kIdSize))));
    from += kIdSize;
  } else {
    const KvUInt32 length = numberAt<Size>(at(from, kCountSize));
    const char* name = reinterpret_cast<const char*>(at(from, kCountSize + length) + kCountSize);
    item.setAppName(KvString(name, static_cast<int>(length), kCpInternal));
    from += kCountSize + length;
  }
  item.size = numberAt<Size>(at(from, kCountSize));
  item.data = at(from, kCountSize + item.size) + kCountSize;
  pos = from + kCountSize + item.size;
  return true;
}

template<class App> KvUInt32 KvXDataBase<App>::find(const KvChar* appName) const {
  Item item;
  // `next` runs one item ahead, so `pos` is still the start of the item that matches. The end,
  // returned for no match, makes setNextItem append.
  KvUInt32 next = 0;
  for (KvUInt32 pos = 0; nextItem(next, item); pos = next)
    if (item.getAppName().iCompare(appName) == 0) return pos;
  return m_bytes.size();
}

template<class App> bool KvXDataBase<App>::find(const KvChar* appName, Item& item) const {
  for (KvUInt32 pos = 0; nextItem(pos, item);)
    if (item.getAppName().iCompare(appName) == 0) return true;
  return false;
}

template<class App> KvUInt32 KvXDataBase<App>::itemSize(KvUInt32 pos) const {
  Item item;
  KvUInt32 next = pos;
  return nextItem(next, item) ? next - pos : 0;
}

template<class App> KvXDataIteratorPtr KvXDataBase<App>::entries(const Item& item, bool treatLayerNameAsHandle) {
  // The bounds come from item.data, which must therefore still point into this array and not into
  // a buffer of the caller.
  return kvdbNewXDataIterator(&m_bytes, startOf(item), startOf(item) + item.size, form(), treatLayerNameAsHandle);
}

template<class App> KvXDataIteratorImpl KvXDataBase<App>::rawEntries(const Item& item) {
  KvXDataIteratorImpl entries;
  entries.init(&m_bytes, startOf(item), startOf(item) + item.size, form());
  return entries;
}

// --- changing

template<class App> void KvXDataBase<App>::setAppId(KvUInt32 pos, const KvDbObjectId& id) {
  at(pos, kIdSize);
  markUsedByXData(id);
  put(&m_bytes[pos], static_cast<KvDbStub*>(id));
}

template<class App> KvUInt8* KvXDataBase<App>::itemResize(KvUInt32 pos, KvUInt64 size) {
  if (size > kIdSize + kCountSize + kMostEntryBytes) throw KvError(eXdataSizeExceeded);
  // At the end itemSize is 0, so nothing is replaced and the new bytes are appended. Size 0
  // removes the item, and `pos` then marks the one that followed it.
  kvResizeBytes(m_bytes, pos, itemSize(pos), static_cast<KvUInt32>(size));
  return pos < m_bytes.size() ? &m_bytes[pos] : nullptr;
}

template<class App> bool KvXDataBase<App>::hasAppOf(const Item& item, const KvDbDatabase* database) const {
  return storesAppsAsIds(database) ? !item.getAppId(database).isNull() : !item.getAppName().isEmpty();
}

template<class App>
KvUInt8* KvXDataBase<App>::setNextItem(KvUInt32& pos, const Item& item, const KvDbDatabase* database) {
  // Removal comes before the application is checked, so it also works for one the drawing does not
  // know. `pos` stays, as the following item has moved there.
  if (item.size == 0) return itemResize(pos, 0);
  // Must be determined before itemResize, because an empty array takes its form from `database`
  // and is no longer empty afterwards.
  const bool appsAsIds = storesAppsAsIds(database);
  const KvDbObjectId id = appsAsIds ? item.getAppId(database) : KvDbObjectId();
  const KvAnsiString name = appsAsIds ? KvAnsiString() : storedName(item.getAppName());
  if (appsAsIds ? id.isNull() : name.isEmpty()) throw KvError(eRegAppNotFound);

  const KvUInt32 nameLength = static_cast<KvUInt32>(name.getLength());
  const KvUInt64 size = KvUInt64(appsAsIds ? kIdSize : kCountSize + nameLength) + kCountSize + item.size;
  // With ids the entries alone are limited, to 65529 bytes. With names the whole item is: a name
  // of 4 bytes leaves 65535 - 8 = 65527 for entries.
  if (appsAsIds ? item.size > kMostEntryBytes : size > 0xFFFF) throw KvError(eXdataSizeExceeded);
  // The array changes before the entries are copied, so item.data must not point into it.
  KvUInt8* to = itemResize(pos, size);
  if (appsAsIds) markUsedByXData(id);
  m_appsAsIds = appsAsIds;
  if (appsAsIds)
    to = put(to, static_cast<KvDbStub*>(id));
  else
    to = std::copy_n(name.c_str(), nameLength, put(to, static_cast<Size>(nameLength)));
  to = put(to, static_cast<Size>(item.size));
  // `to` is not advanced here, so the caller gets the address of the entries, not of the item.
  if (item.data) std::copy_n(item.data, item.size, to);
  pos += static_cast<KvUInt32>(size);
  return to;
}

// Only converts texts. Layers remain handles, and applications do not change.
template<class App> KvXDataBase<App> KvXDataBase<App>::converted(bool isR15, Losses& losses) {
  // Starts as a full copy whose items are replaced one by one. `to` runs separately from `from`
  // because converted texts can change the size of an item.
  KvXDataBase result(*this);
  result.m_isR15 = isR15;
  Item item;
  for (KvUInt32 from = 0, to = 0; nextItem(from, item);) {
    KvBinaryData bytes;
    const KvXDataIteratorPtr reader = entries(item, true), writer = kvdbNewXDataScratchIterator(&bytes, isR15, true);
    try {
      while (reader->isReadable()) writer->writeItem(reader->readItem(nullptr), nullptr);
      // The loop also stops at an entry that cannot be read. Stopping before the end of the item
      // means that its remaining entries are missing from the result.
      losses.unreadable |= !reader->atEndOfApp();
      item.size = bytes.size();
      item.data = bytes.getPtr();
      result.setNextItem(to, item, nullptr);
    } catch (const KvError& error) {
      if (error.code() != eXdataSizeExceeded) throw;
      losses.tooLarge = true;
      result.itemResize(to, 0);
    }
  }
  return result;
}

template<class App> bool KvXDataBase<App>::convertToFormat(bool isR15) {
  if (isR15 == m_isR15) return true;
  Losses losses;
  KvXDataBase result = converted(isR15, losses);
  // True only says that nothing was removed. The old format remains, so callers that depend on the
  // format must query isInR15Format().
  if (losses.tooLarge) return true;
  *this = std::move(result);
  return !losses.unreadable;
}

template<class App> void KvXDataBase<App>::storeAppsByIdOrName(const KvDbDatabase* database) {
  // Starting empty lets the first item choose ids or names by `database`. If setNextItem throws,
  // this object is still unchanged.
  KvXDataBase named;
  // The entries are copied as raw bytes, so the text format has to be carried over with them.
  named.m_isR15 = m_isR15;
  Item item;
  for (KvUInt32 from = 0, to = 0; nextItem(from, item);)
    if (!item.getAppName().isEmpty()) named.setNextItem(to, item, database);
  *this = std::move(named);
}

// The members are defined in this source file, so any other App needs its own instantiation here.
template class KvXDataBase<KvDbXDataRegApp>;
