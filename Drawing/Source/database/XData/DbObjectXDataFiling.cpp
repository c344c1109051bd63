// Extended data of an object in DWG and DXF filers.
#include "Tables/DbDrawingTables.h"
#include "DbDatabase.h"
#include "Objects/DbObjectImpl.h"
#include "DbHostAppServices.h"
#include "KvMessages.h"
#include "Objects/DbObjectImpl.h"
#include "DbObjectName.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbSymUtl.h"
#include "DbXData.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include "XDataBase.h"
#include "DbDwgFiler.h"
#include <map>
#include <vector>

namespace {

constexpr KvUInt32 kSizeLimitInFiles = 0x8000; // of an application's entries

// --- faults in drawings, which are mended on the way in: the audit hears of them, or else the host

template<class... Args> KvString message(int number, const Args&... args) {
  return kvrxSystemServices()->formatMessage(number, args...);
}

struct Fault {
  KvString value, validation, change;
  KvResult code; // eOk: the host gets the texts
};

KvDbHostAppServices* hostOf(const KvDbFiler* filer) {
  const KvDbDatabase* database = filer->database();
  return database ? database->appServices() : nullptr;
}

void report(const KvDbObjectImpl& impl, KvDbFiler* filer, const Fault& fault) {
  if (KvDbAuditInfo* audit = filer->getAuditInfo()) {
    audit->errorsFound(1);
    audit->errorsFixed(1);
    return audit->reportError(impl.getObject(), fault.value, fault.validation, fault.change);
  }
  KvDbHostAppServices* host = hostOf(filer);
  if (!host) return;
  if (fault.code != eOk)
    host->warning(fault.code, impl.objectId());
  else
    host->warning(kvDbGetObjectName(impl.getObject()) + L": " + fault.value + L" " + fault.validation);
}

void reportApp(const KvDbObjectImpl& impl, KvDbFiler* filer, const KvString& app) {
  report(impl, filer, {message(msgApplication, app), message(msgIsInvalid), message(msgCreated), eOk});
}

bool isTooLarge(KvUInt32 size, const KvDbObjectImpl& impl, KvDbFiler* filer) {
  if (size < kSizeLimitInFiles) return false;
  report(impl, filer,
         {message(msgSize, size), message(msgAtMost, kSizeLimitInFiles), message(msgRemoved), eXdataSizeExceeded});
  return true;
}

// Entries that cannot be read are left out of what is written.
void reportLost(const KvDbObjectImpl& impl, KvDbFiler* filer) {
  if (KvDbHostAppServices* host = hostOf(filer)) host->warning(eBadTypedData, impl.objectId());
}

// The application of a handle in a file. For one that the file lacks a record is made, so that its data survives.
KvDbObjectId appOfFile(KvDbHandle handle, const KvDbObjectImpl& impl, KvDbFiler* filer, KvUInt64& unnamed) {
  KvDbDatabase* database = impl.appDatabase();
  if (!database) throw KvError(eNoDatabase);
  const KvDbObjectId app = database->getKvDbObjectId(handle);
  if (!app.isNull()) return app;
  if (handle.isNull()) handle = unnamed++;
  const KvString name = L"_APP" + handle.ascii();
  database->newRegApp(name);
  reportApp(impl, filer, handle.ascii());
  return KvDbSymUtil::getRegAppId(name, database);
}

} // namespace

// --- DWG: for each application the size of its entries, its id, the entries; then a size of 0. Filers within the
// process also serve objects outside a drawing: a null id is followed by the name.

bool KvDbObjectImpl::hasXData(KvDb::DwgVersion version, int) const { return version > 13 && hasXData(nullptr); }

void KvDbObjectImpl::dwgOutXData(KvDbDwgFiler* filer) const {
  if (m_pXData) {
    if (!m_pXData->convertToFormat(filer->dwgVersion() <= KvDb::vAC18)) reportLost(*this, filer);
    KvDbXData::Item item;
    for (KvUInt32 pos = m_pXData->firstItemPos(); m_pXData->nextItem(pos, item);) {
      KvDbObjectId app = item.getAppId(appDatabase());
      if (filer->isFile() && app.isErased()) // it may have been registered anew
        if (const KvDbObjectId living = KvDbSymUtil::getRegAppId(item.getAppName(), appDatabase()); !living.isNull())
          app = living;
      filer->wrInt16(static_cast<KvInt16>(item.size));
      filer->wrHardPointerId(app);
      if (filer->isFile())
        KV_ASSERT(!app.isNull());
      else if (app.isNull())
        filer->wrString(item.getAppName());
      filer->wrBytes(item.data, item.size);
    }
  }
  filer->wrInt16(0);
}

void KvDbObjectImpl::dwgInXData(KvDbDwgFiler* filer) {
  const bool isFile = filer->isFile();
  KvDbXData read;
  read.setXDataFormatIsR15(filer->dwgVersion() <= KvDb::vAC18);
  KvUInt64 unnamed = 0;
  KvUInt32 pos = read.firstItemPos();
  for (KvDbXData::Item item; (item.size = static_cast<KvUInt16>(filer->rdInt16())) != 0;) {
    if (isFile)
      item.setAppId(appOfFile(filer->rdDbHandle(), *this, filer, unnamed));
    else if (const KvDbObjectId app = filer->rdHardPointerId(); !app.isNull())
      item.setAppId(app);
    else
      item.setAppName(filer->rdString());
    if (isFile && isTooLarge(item.size, *this, filer)) {
      KvBinaryData passedOver;
      passedOver.resize(item.size);
      filer->rdBytes(passedOver.asArrayPtr(), item.size);
    } else {
      filer->rdBytes(read.setNextItem(pos, item, appDatabase()), item.size);
    }
  }
  m_pXData = read.isEmpty() ? nullptr : std::make_unique<KvDbXData>(std::move(read));
}

// --- as values: ids pass through the filer's id operations, where they can be seen and changed

void KvDbObjectImpl::dwgOutXDataChain(KvDbDwgFiler* filer) const {
  for (KvResBufPtr value = xData(nullptr, true); !value.isNull(); value = value->next()) {
    const KvDbObjectId app =
        value->restype() == 1001 ? KvDbSymUtil::getRegAppId(value->getString(), appDatabase()) : KvDbObjectId();
    kvdbDwgOutResBufChain(filer, app.isNull() ? value : KvResBuf::newRb(KvResBuf::kRtEntName, app));
  }
  kvdbDwgOutResBufChain(filer, KvResBuf::newRb(KvResBuf::kDxfEnd));
}

void KvDbObjectImpl::dwgInXDataChain(KvDbDwgFiler* filer) {
  const KvResBufPtr chain = KvResBuf::newRb();
  for (KvResBufPtr last = chain;;) {
    const KvResBufPtr value = kvdbDwgInResBufChain(filer);
    if (value->restype() == KvResBuf::kDxfEnd) break;
    last = last->setNext(value);
  }
  std::unique_ptr<KvDbXData> before = std::move(m_pXData);
  try {
    setXData(chain->next(), true, 0xFFFF, true, false);
  } catch (...) {
    m_pXData = std::move(before);
    throw;
  }
}

void KvDbObjectImpl::addXDataReferences(KvDbDwgFiler* filer) const {
  if (!m_pXData || !isDBRO()) return;
  const bool isPurge = filer->filerType() == KvDbFiler::kPurgeFiler;
  KvDbXData::Item item;
  for (KvUInt32 pos = m_pXData->firstItemPos(); m_pXData->nextItem(pos, item);) {
    if (!isPurge)
      filer->addReference(item.getAppId(appDatabase()), KvDb::kHardPointerRef);
    else if (!keepsByXData(item.getAppName()))
      continue;
    for (KvXDataIteratorPtr it = m_pXData->entries(item); it->isReadable(); it->next())
      if (it->curRestype() == 1003 || (isPurge && it->curRestype() == 1005))
        if (const KvDbObjectId id = m_pDatabase->getKvDbObjectId(it->getHandle()); !id.isNull())
          filer->addReference(id, KvDb::kHardPointerRef);
  }
}

// --- DXF: for each application its name as 1001, then its entries

void kvdbDxfOutXData(KvDbDxfFiler* filer, const KvDbObject* object) {
  object->assertReadEnabled();
  KvDbSystemInternals::getImpl(object)->dxfOutXData(filer);
}

void KvDbObjectImpl::dxfOutXData(KvDbDxfFiler* filer) const {
  if (!m_pXData) return;
  KvDbXData::Item item;
  for (KvUInt32 pos = m_pXData->firstItemPos(); m_pXData->nextItem(pos, item);) {
    filer->wrString(1001, item.getAppName());
    const KvXDataIteratorPtr it = m_pXData->entries(item);
    while (it->isReadable() && it->dxfOutItem(filer)) {
    }
    if (!it->atEndOfApp()) reportLost(*this, filer);
  }
}

namespace {

// What a DXF file has for an object. A later run of an application's entries takes the place of its first one.
class AppsRead {
public:
  void set(const KvString& app, const KvBinaryData& entries) {
    const auto [place, isNew] = m_places.try_emplace(app, m_apps.size());
    if (isNew) m_apps.emplace_back(app, KvBinaryData());
    m_apps[place->second].second = entries;
  }
  KvDbXData data(const KvDbDatabase* database) const {
    KvDbXData data;
    KvUInt32 pos = data.firstItemPos();
    for (const auto& [app, entries] : m_apps) {
      KvDbXData::Item item;
      item.setAppName(app);
      item.size = entries.size();
      item.data = entries.getPtr();
      data.setNextItem(pos, item, database);
    }
    return data;
  }

private:
  std::vector<std::pair<KvString, KvBinaryData>> m_apps;
  std::map<KvString, size_t, KvString::lessnocase> m_places;
};

void readApp(const KvDbObjectImpl& impl, KvDbDxfFiler* filer, AppsRead& apps) {
  filer->nextItem();
  const KvString app = filer->rdString();
  const KvDbFiler::FilerType type = filer->filerType();
  const bool isFile = type == KvDbFiler::kFileFiler, isNameless = isFile && app.isEmpty();
  KvDbDatabase* database = isFile ? impl.appDatabase() : nullptr;
  if (isNameless || (database && KvDbDrawingTables::of(database).addRegApp(app))) reportApp(impl, filer, app);

  KvBinaryData entries;
  const KvXDataIteratorPtr writer = kvdbNewXDataScratchIterator(&entries, false);
  while (!filer->atEndOfObject() && !filer->atExtendedData()) {
    if (type == KvDbFiler::kBagFiler) { // the object's own items may follow
      const int next = filer->nextItem();
      filer->pushBackItem();
      if (next < 1000) break;
    }
    if (writer->dxfInItem(filer)) continue;
    filer->pushBackItem();
    report(
        impl, filer,
        {message(msgUnknownGroupCode, filer->nextItem()), message(msgIsInvalid), message(msgRemoved), eBadTypedData});
  }
  if (!isNameless && !isTooLarge(entries.size(), impl, filer)) apps.set(app, entries);
}

} // namespace

void KvDbObjectImpl::dxfInXData(KvDbDxfFiler* filer, bool clearFirst) {
  AppsRead apps;
  if (m_pXData && !clearFirst) {
    if (!m_pXData->convertToFormat(false)) reportLost(*this, filer);
    KvDbXData::Item item;
    for (KvUInt32 pos = m_pXData->firstItemPos(); m_pXData->nextItem(pos, item);) {
      KvBinaryData entries;
      entries.assign(item.data, item.data + item.size);
      apps.set(item.getAppName(), entries);
    }
  }
  if (!filer->atEndOfObject()) {
    const bool isBag = filer->filerType() == KvDbFiler::kBagFiler;
    KV_ASSERT(isBag || filer->atExtendedData());
    while (!isBag && !filer->atExtendedData() && !filer->atEndOfObject()) filer->nextItem();
    while (filer->atExtendedData()) readApp(*this, filer, apps);
  }
  KvDbXData read = apps.data(appDatabase());
  if (!m_pXData && read.isEmpty()) return;
  m_pXData = std::make_unique<KvDbXData>(std::move(read));
  noteXDataChange();
}
