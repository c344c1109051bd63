// Extended data of an object in DWG and DXF filers.
#include "Database/DbDatabaseState.h"
#include "Tables/DbDrawingTables.h"
#include "DbDatabase.h"
#include "Files/IdsInFiles.h"
#include "Objects/DbObjectImpl.h"
#include "DbHostAppServices.h"
#include "KvMessages.h"
#include "Objects/DbObjectImpl.h"
#include "DbObjectName.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbSymUtl.h"
#include "DbDxfLoader.h"
#include "DbFilerController.h"
#include "DbRegAppTable.h"
#include "DbXData.h"
#include "ResBuf.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include "XDataBase.h"
#include "DbDwgFiler.h"
#include <map>
#include <vector>

namespace {

constexpr KvUInt32 kSizeLimitInFiles = 0x8000; // for the entries of one application

// --- errors in drawings, which are corrected. They are reported to the audit or, without one, to the application
// services.

template<class... Args> KvString message(int number, const Args&... args) {
  return kvrxSystemServices()->formatMessage(number, args...);
}

struct Fault {
  KvString value, validation, change;
  KvResult code; // if eOk, the application services get the texts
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

KvUInt32 sizeWithPlainTexts(KvBinaryData entries, bool isR15) { // with one byte for each character
  KvUInt32 size = entries.size();
  KvXDataIteratorImpl it;
  it.init(&entries, 0, 0, isR15 ? KvXDataIteratorImpl::kAnsiText : KvXDataIteratorImpl::kXData);
  for (KvXDataIteratorImpl::Entry entry; it.look(entry); it.next(entry))
    if (entry.type == KvDxfCode::String)
      size -= entry.size - std::min(entry.size, static_cast<KvUInt32>(it.getString().toUtf16().size()) + 3);
  return size;
}

// The limit applies to the data as the application has set it. Converting texts to the format of another version may
// require more bytes, which is not an error.
bool isTooLarge(const KvBinaryData& entries, bool isR15, const KvDbObjectImpl& impl, KvDbFiler* filer) {
  const KvUInt32 size = entries.size();
  if (size < kSizeLimitInFiles) return false;
  if (size <= KvDbXData::kMostEntryBytes && sizeWithPlainTexts(entries, isR15) < kSizeLimitInFiles) return false;
  report(impl, filer,
         {message(msgSize, size), message(msgAtMost, kSizeLimitInFiles), message(msgRemoved), eXdataSizeExceeded});
  return true;
}

// Warns that unreadable entries are not written.
void reportLost(const KvDbObjectImpl& impl, KvDbFiler* filer) {
  if (KvDbHostAppServices* host = hostOf(filer)) host->warning(eBadTypedData, impl.objectId());
}

// Returns the data with texts in this format. The object also gets it, unless several threads use the object or items
// became too large: these are missing in the result.
const KvDbXData& inFormat(KvDbXData& data, bool isR15, KvDbXData& converted, const KvDbObjectImpl& impl,
                          KvDbFiler* filer) {
  if (data.isInR15Format() == isR15) return data;
  KvDbXData::Losses losses;
  converted = data.converted(isR15, losses);
  KvDbHostAppServices* host = losses.tooLarge ? hostOf(filer) : nullptr;
  if (host) host->warning(eXdataSizeExceeded, impl.objectId());
  if (losses.unreadable && !losses.tooLarge) reportLost(impl, filer);
  const KvDbDatabase* drawing = impl.database();
  if (losses.tooLarge || (drawing && drawing->isMultiThreadedMode())) return converted;
  return data = std::move(converted);
}

KvDbXData withHandlesFor(const KvDbFiler* filer, KvDbXData data) { // shares the bytes if they stay the same
  KvDbXData::Item item;
  for (KvUInt32 pos = data.firstItemPos(); filer->isFile() && data.nextItem(pos, item);)
    kvdbReplaceHandlesForFile(filer, data.rawEntries(item));
  return data;
}

// Files do not contain erased applications. If the application was registered again, returns the new record.
KvDbObjectId appForFile(const KvDbXData::Item& item, const KvDbObjectImpl& impl, KvDbFiler* filer) {
  KvDbDatabase* database = impl.appDatabase(filer);
  const KvDbObjectId app = item.getAppId(database);
  KV_ASSERT(!app.isNull());
  if (!app.isErased()) return app;
  if (const KvDbObjectId living = KvDbSymUtil::getRegAppId(item.getAppName(), database); !living.isNull())
    return living;
  if (KvDbHostAppServices* host = hostOf(filer)) host->warning(eRegAppNotFound, impl.objectId());
  return app;
}

// Returns the application for a handle in a file. If the file does not contain its record, creates one, so that the
// data is kept.
KvDbObjectId appOfFile(KvDbHandle handle, const KvDbObjectImpl& impl, KvDbFiler* filer, KvUInt64& unnamed) {
  KvDbDatabase* database = impl.appDatabase(filer);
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

// --- DWG: for each application the size of its entries, its id and the entries; then a size of 0. Filers in memory
// also support objects outside a drawing: for these, a null id is followed by the name.

bool KvDbObjectImpl::hasXData(KvDb::DwgVersion version, int) const { return version > 13 && hasXData(nullptr); }

void KvDbObjectImpl::dwgOutXData(KvDbDwgFiler* filer) const {
  if (m_pXData) {
    KvDbXData converted;
    const KvDbXData data =
        withHandlesFor(filer, inFormat(*m_pXData, filer->dwgVersion() <= KvDb::vAC18, converted, *this, filer));
    KvDbXData::Item item;
    for (KvUInt32 pos = data.firstItemPos(); data.nextItem(pos, item);) {
      const KvDbObjectId app = filer->isFile() ? appForFile(item, *this, filer) : item.getAppId(appDatabase());
      filer->wrInt16(static_cast<KvInt16>(item.size));
      filer->wrHardPointerId(app);
      if (!filer->isFile() && app.isNull()) filer->wrString(item.getAppName());
      filer->wrBytes(item.data, item.size);
    }
  }
  filer->wrInt16(0);
}

void KvDbObjectImpl::dwgInXData(KvDbDwgFiler* filer) {
  const auto nextSize = [filer] { return static_cast<KvUInt16>(filer->rdInt16()); };
  const KvUInt16 firstSize = nextSize();
  const bool isFile = filer->isFile();
  if (firstSize == 0) { // as for most objects
    m_pXData.reset();
    return isFile ? xDataReadFromDwg() : void();
  }
  KvDbXData read;
  read.setXDataFormatIsR15(filer->dwgVersion() <= KvDb::vAC18);
  // Objects without an id store the names of applications, which remain valid after the drawing is closed. While a
  // drawing is loaded, however, the records may not have their names yet.
  KvDbDatabase* database = appDatabase(filer);
  if (database && !isDBRO() && !KvDbDatabaseState::getImpl(database)->isDatabaseLoading()) database = nullptr;
  KvUInt64 unnamed = 0;
  KvUInt32 pos = read.firstItemPos();
  KvDbXData::Item item;
  for (item.size = firstSize; item.size != 0; item.size = nextSize()) {
    if (isFile) {
      item.setAppId(appOfFile(filer->rdDbHandle(), *this, filer, unnamed));
    } else if (const KvDbObjectId app = filer->rdHardPointerId(); !app.isNull()) {
      item.setAppId(app);
    } else {
      item.setAppName(filer->rdString());
      if (read.isEmpty()) database = nullptr; // the data of an object outside a drawing may also name layers
    }
    if (!isFile || item.size < kSizeLimitInFiles) {
      filer->rdBytes(read.setNextItem(pos, item, database), item.size);
      continue;
    }
    KvBinaryData entries;
    entries.resize(item.size);
    filer->rdBytes(entries.asArrayPtr(), item.size);
    if (!isTooLarge(entries, read.isInR15Format(), *this, filer))
      std::copy_n(entries.getPtr(), item.size, read.setNextItem(pos, item, database));
  }
  m_pXData = read.isEmpty() ? nullptr : std::make_unique<KvDbXData>(std::move(read));
  if (isFile) return xDataReadFromDwg();
  if (m_pXData && !m_pXData->getAppAsIdFlag() && appDatabase()) nameXDataAppsFor(appDatabase());
}

// --- as single values: ids are written with the id functions of the filer, which can collect or change them

void KvDbObjectImpl::dwgOutXDataChain(KvDbDwgFiler* filer) const {
  for (KvResBufPtr value = KvDbObjectImpl::xData(nullptr, true); !value.isNull(); value = value->next()) {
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
    KvDbObjectImpl::setXData(chain->next(), true, 0xFFFF, true, false);
  } catch (...) {
    m_pXData = std::move(before);
    throw;
  }
}

void KvDbObjectImpl::addXDataReferences(KvDbDwgFiler* filer, bool forPurge) const {
  if (!m_pXData || !isDBRO()) return;
  KvDbXData::Item item;
  for (KvUInt32 pos = m_pXData->firstItemPos(); m_pXData->nextItem(pos, item);) {
    if (!forPurge)
      filer->addReference(item.getAppId(appDatabase()), KvDb::kHardPointerRef);
    else if (!keepsByXData(item.getAppName()))
      continue;
    for (KvXDataIteratorPtr it = m_pXData->entries(item); it->isReadable(); it->next())
      if (it->curRestype() == 1003 || (forPurge && it->curRestype() == 1005))
        if (const KvDbObjectId id = database()->getKvDbObjectId(it->getHandle()); !id.isNull())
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
  KvDbXData data = withHandlesFor(filer, *m_pXData);
  KvDbXData::Item item;
  for (KvUInt32 pos = data.firstItemPos(); data.nextItem(pos, item);) {
    filer->wrString(1001, item.getAppName());
    const KvXDataIteratorPtr it = data.entries(item);
    while (it->isReadable() && it->dxfOutItem(filer)) {
    }
    if (!it->atEndOfApp()) reportLost(*this, filer);
  }
}

namespace {

// The extended data in a DXF file for an object. If an application occurs twice, its later entries replace the first
// ones.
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

KvDbDxfLoader* dxfLoaderOf(const KvDbDxfFiler* filer) {
  return filer->controller() ? filer->controller()->castToDxfLoader() : nullptr;
}

// The names of layers (1003) in the extended data of a table or record. The layers may come later in the file.
class LayerNamesResolver : public DxfLoadResolver {
public:
  LayerNamesResolver(const KvDbObjectId& object, const KvString& app, std::vector<KvString> names)
      : m_object(object), m_app(app), m_names(std::move(names)) {}
  void resolve() override {
    const KvDbObjectPtr object = m_object.openObject(KvDb::kForWrite);
    KvDbXData* data = object.isNull() ? nullptr : KvDbSystemInternals::getImpl(object)->xDataBytes();
    KvDbXData::Item item;
    if (!data || !data->find(m_app, item)) return;
    auto name = m_names.begin();
    for (KvXDataIteratorPtr it = data->entries(item); it->isReadable() && name != m_names.end(); it->next())
      if (it->curRestype() == 1003)
        it->setHandle(1003, KvDbSymUtil::getLayerId(*name++, object->database()).getHandle());
  }

private:
  const KvDbObjectId m_object;
  const KvString m_app;
  const std::vector<KvString> m_names;
};

void resolveLayersLater(const KvDbObjectImpl& impl, KvDbDxfFiler* filer, const KvString& app,
                        std::vector<KvString> names) {
  if (KvDbDxfLoader* loader = names.empty() ? nullptr : dxfLoaderOf(filer))
    loader->addResolver(KvRxObjectImpl<LayerNamesResolver>::createObject(impl.objectId(), app, std::move(names)));
}

// The extended data of the table of applications and of its records may be for applications that come later in the
// table, or for the record itself. Until the table is complete, the object stores their names.
class AppNamesResolver : public DxfLoadResolver {
public:
  explicit AppNamesResolver(const KvDbObjectId& object) : m_object(object) {}
  void resolve() override {
    const KvDbObjectPtr object = m_object.openObject(KvDb::kForWrite);
    KvDbObjectImpl* impl = object.isNull() ? nullptr : KvDbSystemInternals::getImpl(object);
    const KvDbXData* data = impl ? impl->xDataBytes() : nullptr;
    if (!data) return;
    KvDbXData::Item item;
    for (KvUInt32 pos = data->firstItemPos(); data->nextItem(pos, item);)
      if (KvDbDrawingTables::of(impl->database()).addRegApp(item.getAppName()))
        reportApp(*impl, filer, item.getAppName());
    impl->nameXDataAppsFor(impl->database());
  }

private:
  const KvDbObjectId m_object;
};

bool mayPrecedeApps(const KvDbObjectImpl& impl, const KvDbDxfFiler* filer) {
  return filer->filerType() == KvDbFiler::kFileFiler && impl.isDBRO() && dxfLoaderOf(filer) &&
         (impl.getObject()->isKindOf(KvDbRegAppTable::desc()) ||
          impl.getObject()->isKindOf(KvDbRegAppTableRecord::desc()));
}

// Returns false for a group that does not belong there and, in a recovery, for a value that cannot be read.
bool readEntry(KvXDataIterator& writer, KvDbDxfFiler* filer) {
  if (!filer->getAuditInfo()) return writer.dxfInItem(filer);
  filer->nextItem(); // throws if the code cannot be read: then the rest of the object is lost
  filer->pushBackItem();
  try {
    return writer.dxfInItem(filer);
  } catch (const KvError&) {
    return false;
  }
}

void readApp(const KvDbObjectImpl& impl, KvDbDxfFiler* filer, AppsRead& apps, bool precedesApps) {
  filer->nextItem();
  const KvString app = filer->rdString();
  const KvDbFiler::FilerType type = filer->filerType();
  const bool isFile = type == KvDbFiler::kFileFiler, isNameless = isFile && app.isEmpty();
  KvDbDatabase* database = isFile && !precedesApps ? impl.appDatabase(filer) : nullptr;
  if (isNameless || (database && KvDbDrawingTables::of(database).addRegApp(app))) reportApp(impl, filer, app);

  KvBinaryData entries;
  const KvXDataIteratorPtr writer = kvdbNewXDataScratchIterator(&entries, false);
  const bool mayPrecedeLayers = isFile && impl.isDBRO() &&
                                (impl.getObject()->isKindOf(KvDbSymbolTable::desc()) ||
                                 impl.getObject()->isKindOf(KvDbSymbolTableRecord::desc()));
  std::vector<KvString> layers;
  while (!filer->atEndOfObject() && !filer->atExtendedData()) {
    if (mayPrecedeLayers) {
      if (filer->nextItem() == 1003) layers.push_back(filer->rdString());
      filer->pushBackItem();
    }
    if (type == KvDbFiler::kBagFiler) { // the object's own items may follow
      const int next = filer->nextItem();
      filer->pushBackItem();
      if (next < 1000) break;
    }
    if (readEntry(*writer, filer)) continue;
    filer->pushBackItem();
    report(
        impl, filer,
        {message(msgUnknownGroupCode, filer->nextItem()), message(msgIsInvalid), message(msgRemoved), eBadTypedData});
  }
  if (isNameless || isTooLarge(entries, false, impl, filer)) return;
  apps.set(app, entries);
  resolveLayersLater(impl, filer, app, std::move(layers));
}

} // namespace

void KvDbObjectImpl::dxfInXData(KvDbDxfFiler* filer, bool clearFirst) {
  AppsRead apps;
  const bool precedesApps = !filer->atEndOfObject() && mayPrecedeApps(*this, filer);
  if (precedesApps) dxfLoaderOf(filer)->addResolver(KvRxObjectImpl<AppNamesResolver>::createObject(objectId()));
  if (m_pXData && !clearFirst) {
    KvDbXData converted;
    const KvDbXData& present = inFormat(*m_pXData, false, converted, *this, filer);
    KvDbXData::Item item;
    for (KvUInt32 pos = present.firstItemPos(); present.nextItem(pos, item);) {
      KvBinaryData entries;
      entries.assign(item.data, item.data + item.size);
      apps.set(item.getAppName(), entries);
    }
  }
  if (!filer->atEndOfObject()) {
    const bool isBag = filer->filerType() == KvDbFiler::kBagFiler;
    KV_ASSERT(isBag || filer->atExtendedData());
    while (!isBag && !filer->atExtendedData() && !filer->atEndOfObject()) filer->nextItem();
    while (filer->atExtendedData()) readApp(*this, filer, apps, precedesApps);
  }
  KvDbXData read = apps.data(precedesApps ? nullptr : appDatabase());
  if (!m_pXData && read.isEmpty()) return;
  m_pXData = std::make_unique<KvDbXData>(std::move(read));
  noteXDataChange();
}
