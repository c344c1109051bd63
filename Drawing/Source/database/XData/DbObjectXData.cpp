// Extended data of an object as lists of values.
#include "DbFiler.h"
#include "Tables/DbDrawingTables.h"
#include "DbDatabase.h"
#include "Objects/DbObjectImpl.h"
#include "Objects/JoiningDrawings.h"
#include "DbHostAppServices.h"
#include "DbIdMapping.h"
#include "Objects/DbObjectImpl.h"
#include "DbSymUtl.h"
#include "DbXData.h"
#include "Ge/KvGeMatrix3d.h"
#include "XDataBase.h"
#include <cmath>

KvError_XdataSizeExceeded::KvError_XdataSizeExceeded(KvDbStub* id) : KvError_WithId(eXdataSizeExceeded, id) {}
KvError_XdataSizeExceeded::~KvError_XdataSizeExceeded() = default;

namespace {

// `last` is the tail of the chain, so appending does not walk through it again. `more` must not be
// null; it may be several linked values, hence the call of last().
void append(KvResBufPtr& chain, KvResBufPtr& last, const KvResBufPtr& more) {
  if (last.isNull())
    chain = more;
  else
    last->setNext(more);
  last = more->last();
}

// A list of new data: for each application its name, or its id if that is allowed, and the values.
class NewXData {
public:
  NewXData(const KvResBuf* list, bool appsAsIds) : m_pNext(list), m_appsAsIds(appsAsIds) {
    // A list must begin with an application, since values before the first one would belong to
    // none. A null list is valid and is at its end immediately.
    if (list && !isApp(list)) throw KvError_InvalidResBuf();
  }
  bool atEnd() const { return !m_pNext; }

  // Reads the next application, and encodes its values. Encodes no more when `maxSize` is reached.
  KvDbXData::Item take(KvBinaryData& bytes, const KvDbXData* present, bool treatLayerNameAsHandle, KvUInt32 maxSize,
                       KvDbDatabase* database) {
    KvDbXData::Item item;
    if (m_pNext->restype() == kAppName)
      item.setAppName(m_pNext->getString());
    else
      item.setAppId(m_pNext->getEntName());
    // The new entries get the text format of the data already present, because one KvDbXData has a
    // single format for all its items.
    const KvXDataIteratorPtr writer =
        kvdbNewXDataScratchIterator(&bytes, present && present->isInR15Format(), treatLayerNameAsHandle);
    // Goes on through the values even when the limit is reached, so that the next call starts at
    // the next application. Thus size >= maxSize tells the caller of an overflow, but it is not
    // the full size of the data.
    for (m_pNext = m_pNext->next(); m_pNext && !isApp(m_pNext); m_pNext = m_pNext->next())
      if (bytes.size() < maxSize) writer->writeItem(m_pNext, database);
    item.size = bytes.size();
    // Points into `bytes`, which must therefore outlive the item and stay unchanged while the item
    // is used. It is set last because writing may move the buffer.
    item.data = bytes.getPtr();
    return item;
  }

private:
  static constexpr int kAppName = 1001;
  bool isApp(const KvResBuf* value) const {
    return value->restype() == kAppName || (m_appsAsIds && value->restype() == KvResBuf::kRtEntName);
  }

  const KvResBuf* m_pNext;
  const bool m_appsAsIds;
};

constexpr KvUInt32 kMostByApplications = 16384; // bytes of data for each application

} // namespace

// --- functions of KvDbObject

KvResBufPtr KvDbObject::xData(const KvChar* appName) const {
  assertReadEnabled();
  return m_pImpl->xData(appName, false);
}

void KvDbObject::setXData(const KvResBuf* chain) {
  assertWriteEnabled(false, false);
  // The check comes before the undo record, so a list refused here leaves the object and its undo
  // data as they were.
  m_pImpl->checkXData(chain, false);
  KvDbObjectImpl::wrXDataUndo(this);
  m_pImpl->setXData(chain, false, kMostByApplications, false, true);
}

bool KvDbObject::hasXData(const KvChar* appName) const {
  assertReadEnabled();
  return m_pImpl->hasXData(appName);
}

void KvDbObject::xDataTransformBy(const KvGeMatrix3d& matrix) {
  assertReadEnabled();
  // Objects without extended data return before write access is demanded, so for them read access
  // is enough.
  if (!m_pImpl->hasXData(nullptr)) return;
  assertWriteEnabled(true, true);
  m_pImpl->xDataTransformBy(matrix);
}

// --- reading

bool KvDbObjectImpl::hasXData(const KvChar* appName) const {
  KvDbXData::Item item;
  return m_pXData && (appName && *appName ? m_pXData->find(appName, item) : !m_pXData->isEmpty());
}

KvResBufPtr KvDbObjectImpl::xData(const KvChar* appName, bool treatLayerNameAsHandle) const {
  KvResBufPtr chain, last;
  if (!m_pXData) return chain;
  const auto appendItem = [&](const KvDbXData::Item& item) {
    append(chain, last, KvResBuf::newRb(1001, item.getAppName()));
    // The loop has no next() because readItem() itself moves on to the following entry.
    for (KvXDataIteratorPtr it = m_pXData->entries(item, treatLayerNameAsHandle); it->isReadable();)
      append(chain, last, it->readItem(database()));
  };
  KvDbXData::Item item;
  if (appName && *appName) {
    if (m_pXData->find(appName, item)) appendItem(item);
  } else {
    for (KvUInt32 pos = m_pXData->firstItemPos(); m_pXData->nextItem(pos, item);) appendItem(item);
  }
  return chain;
}

// Annotative objects have extended data of one of two applications: a name, a version and, as the second value in
// braces, 1 for "annotative".
bool KvDbObjectImpl::isAnnotativeByXdata() const {
  KvDbXData::Item item;
  if (!m_pXData || (!m_pXData->find(L"AcadAnnotative", item) && !m_pXData->find(L"AcadAnnotativeDecomposition", item)))
    return false;
  const KvXDataIteratorPtr it = m_pXData->entries(item);
  const auto pass = [&] {
    if (it->isReadable()) it->next();
    return it->isReadable();
  };
  // For the entries 1000, 1002 "{", 1070 1, 1070 1, 1002 "}", the first pass() leaves the name,
  // seek() goes to the brace, and two more steps reach the second 1070, whose value 1 gives true.
  // Data that end earlier give false, because each step first requires a readable entry.
  return pass() && it->seek(1002, false) && pass() && pass() && it->curRestype() == 1070 && it->getInt16() == 1;
}

// --- applications

KvDbDatabase* KvDbObjectImpl::appDatabase() const {
  // Null means that applications cannot be referred to by id: the object is not in a drawing, or
  // the drawing has no table of applications.
  return isDBRO() && !database()->getRegAppTableId().isNull() ? database() : nullptr;
}

KvDbDatabase* KvDbObjectImpl::appDatabase(const KvDbFiler* filer) const {
  // An object that is being read from a file may not belong to a drawing yet. In that case the
  // database of the filer is used.
  if (isDBRO() || !filer->isFile()) return appDatabase();
  KvDbDatabase* database = filer->database();
  return database && !database->getRegAppTableId().isNull() ? database : nullptr;
}

bool KvDbObjectImpl::refersToApp(const KvDbObjectId& app) const {
  KvDbXData::Item item;
  for (KvUInt32 pos = 0; m_pXData && m_pXData->nextItem(pos, item);)
    if (item.getAppId(nullptr) == app) return true;
  return false;
}

static bool namesLayers(KvXDataIteratorImpl it) {
  for (KvXDataIteratorImpl::Entry entry; it.look(entry); it.next(entry))
    if (it.isNamedLayer()) return true;
  return false;
}

// Until the object joins the drawing, its data name the layers.
static void findNamedLayers(KvDbXData& data, KvDbDatabase* database) {
  KvDbXData::Item item;
  // nextItem() moves `next` behind the item while `pos` stays at its start, where the rewritten
  // item must go.
  for (KvUInt32 pos = data.firstItemPos(), next = pos; data.nextItem(next, item); pos = next) {
    if (!namesLayers(data.rawEntries(item))) continue;
    KvBinaryData bytes;
    const KvXDataIteratorPtr writer = kvdbNewXDataScratchIterator(&bytes, data.isInR15Format());
    KvXDataIteratorImpl it = data.rawEntries(item);
    for (KvXDataIteratorImpl::Entry entry; it.look(entry); it.next(entry)) {
      const KvUInt8* value = it.data(entry.size);
      if (it.isNamedLayer())
        writer->writeItem(KvResBuf::newRb(entry.restype, it.getString()), database);
      else
        bytes.insert(std::as_const(bytes).end(), value - it.restypeSize(), value + entry.size);
      // The insertion above bypasses the writer, so its position must be moved to the new end
      // before it writes again.
      writer->setPosition(bytes.size());
    }
    item.size = bytes.size();
    item.data = bytes.getPtr();
    data.setNextItem(pos, item, nullptr);
    // The rewritten item can have another size, which makes the old `next` invalid. setNextItem()
    // has moved `pos` behind the new item.
    next = pos;
  }
}

// The data of a copied entity of a loaded xref contain the handles of its drawing. What the host drawing cannot refer
// to becomes null.
static void takeHandlesFrom(KvDbDatabase* xref, const KvDbDatabase* host, KvDbXData& data) {
  data.replaceHandles([&](const KvDbHandle& handle) {
    const KvDbObjectId id = kvdbIdWithin(host, xref->getKvDbObjectId(handle));
    // A handle is only unique within its drawing. Kept unchanged, one from the xref could denote
    // an unrelated object of the host.
    return id.originalDatabase() == host ? id.getHandle() : KvDbHandle();
  });
}

void KvDbObjectImpl::joinDrawing(KvDbDatabase* drawing) {
  // Must happen before setDatabase(), because the handles can only be resolved while the former
  // drawing is known.
  if (KvDbDatabase* former = database(); m_pXData && former && former != drawing)
    takeHandlesFrom(former, drawing, *m_pXData);
  setDatabase(drawing);
}

// With a database, registers the applications, adapts handles and layer names to it, and then
// stores the applications by id. With null, it only changes the storage to names.
void KvDbObjectImpl::nameXDataAppsFor(KvDbDatabase* database) {
  if (!m_pXData || (database && database->getRegAppTableId().isNull())) return;
  KvDbXData::Item item;
  KvUInt32 first = m_pXData->firstItemPos();
  if (database && m_pXData->nextItem(first, item) && item.getAppId(nullptr).database() == database)
    return; // it was read from a file, whose application records may not have been loaded yet
  // The records must exist before storeAppsByIdOrName() can refer to them.
  for (KvUInt32 pos = m_pXData->firstItemPos(); database && m_pXData->nextItem(pos, item);)
    KvDbDrawingTables::of(database).addRegApp(item.getAppName());
  // After joinDrawing() both databases are the same, so the handles are not translated twice.
  if (KvDbDatabase* former = this->database(); database && former && former != database)
    takeHandlesFrom(former, database, *m_pXData);
  if (database) findNamedLayers(*m_pXData, database);
  m_pXData->storeAppsByIdOrName(database);
}

// --- changing

void KvDbObjectImpl::noteXDataChange() {
  setModifiedXData(true);
  setModified(true);
}

// Stores the applications one after another. One that is too large is skipped with a warning, and
// the others are still stored; if `throwOnOverflow` is set, those before it have already been
// stored when the error is thrown.
void KvDbObjectImpl::setXData(const KvResBuf* chain, bool treatLayerNameAsHandle, KvUInt32 maxSize, bool appsAsIds,
                              bool throwOnOverflow) {
  for (NewXData list(chain, appsAsIds); !list.atEnd();) {
    KvBinaryData bytes;
    const KvDbXData::Item item = list.take(bytes, m_pXData.get(), treatLayerNameAsHandle, maxSize, database());
    // The limit itself is already too much: with 16384, an item of 16383 bytes is stored and one
    // of 16384 is not.
    if (item.size >= maxSize) {
      const KvError_XdataSizeExceeded error(m_id);
      if (throwOnOverflow) throw error;
      if (KvDbHostAppServices* host = database() ? database()->appServices() : nullptr) host->warning(error);
      continue;
    }
    if (!m_pXData) m_pXData = std::make_unique<KvDbXData>();
    KvUInt32 pos = m_pXData->find(item.getAppName());
    m_pXData->setNextItem(pos, item, appDatabase());
    noteXDataChange();
  }
}

// Encodes the first application of the list as a trial, without storing anything.
void KvDbObjectImpl::checkXData(const KvResBuf* chain, bool mayAddApp) const {
  NewXData list(chain, false);
  if (list.atEnd()) return;
  KvBinaryData bytes;
  const KvDbXData::Item item = list.take(bytes, m_pXData.get(), false, kMostByApplications, database());
  if (item.size >= kMostByApplications && refusesLargeXData()) throw KvError_XdataSizeExceeded(m_id);
  const bool hasApp = (m_pXData ? *m_pXData : KvDbXData()).hasAppOf(item, appDatabase());
  // A list with only a name has size 0 and passes even if the application is not registered.
  if (item.size > 0 && !mayAddApp && !hasApp) throw KvError(eRegAppNotFound);
}

void KvDbObjectImpl::setXDataAddingApp(KvDbObject* object, const KvResBuf* data) {
  object->assertWriteEnabled(false, false);
  // `true` allows an unknown application, as it is registered only after this check and the
  // reactors have succeeded. The later setXData() checks again and then finds it.
  object->m_pImpl->checkXData(data, true);
  announceChange(object); // any error of a reactor is thrown here, before the application is registered
  if (object->database()) object->database()->newRegApp(data->getString());
  object->setXData(data);
}

// If an entry is damaged, the object keeps its old data.
template<class Change> void KvDbObjectImpl::changeXDataEntries(Change change) {
  KvDbXData changed(*m_pXData);
  KvDbXData::Item item;
  for (KvUInt32 pos = changed.firstItemPos(); changed.nextItem(pos, item);)
    for (KvXDataIteratorPtr it = changed.entries(item); it->isReadable(); it->next()) change(*it, it->curRestype());
  *m_pXData = std::move(changed);
  noteXDataChange();
}

// Positions, displacements and directions are transformed. Distances and scale factors are multiplied by the scale of
// the matrix.
void KvDbObjectImpl::xDataTransformBy(const KvGeMatrix3d& matrix) {
  KvGePoint3d origin;
  KvGeVector3d axes[3];
  matrix.getCoordSystem(origin, axes[0], axes[1], axes[2]);
  const KvGeVector3d worldAxes[3] = {KvGeVector3d::kXAxis, KvGeVector3d::kYAxis, KvGeVector3d::kZAxis};
  double volume = 1;
  bool isRotating = false;
  for (int i = 0; i < 3; ++i) {
    const double length = axes[i].length();
    volume *= length;
    // An axis of almost no length is not divided. It then differs from the world axis, so the
    // matrix counts as rotating.
    if (length > KvGeContext::gTol.equalPoint()) axes[i] /= length;
    // Compares the normalised axes: scaling by 2 turns (2,0,0) back into (1,0,0) and does not
    // count, but a mirrored axis does.
    isRotating |= !axes[i].isEqualTo(worldAxes[i]);
  }
  // The cube root of the product gives one factor for unequal scales: lengths 1, 1 and 8 give 2,
  // as do 2, 2 and 2. A mirroring matrix makes it negative.
  const double scale = matrix.det() < -1e-10 ? -std::cbrt(volume) : std::cbrt(volume);

  changeXDataEntries([&](KvXDataIterator& it, int code) {
    if (code == 1011)
      it.setPoint3d(code, matrix * it.getPoint3d());
    else if (code == 1012 || (code == 1013 && isRotating))
      it.setPoint3d(code, (matrix * it.getPoint3d().asVector()).asPoint());
    else if (code == 1041 || code == 1042)
      it.setDouble(code, it.getDouble() * scale);
  });
}

// --- copying

void kvdbTranslateXData(KvDbObject* object, KvDbIdMapping& mapping) {
  if (!object) throw KvError(eNullPointer);
  object->assertWriteEnabled(true, true);
  KvDbSystemInternals::getImpl(object)->translateXData(mapping);
}

void KvDbObjectImpl::translateXData(const KvDbIdMapping& mapping) {
  if (!m_pXData) return;
  KvDbDatabase *source = mapping.origDb(), *target = mapping.destDb();
  const int context = mapping.deepCloneContext();
  const bool keepsOwn =
      source == target && context != KvDb::kDcExplode && context != 2; // also the handles of copied objects

  changeXDataEntries([&](KvXDataIterator& it, int code) {
    if ((code != 1003 && code != 1005) || it.getHandle().isNull()) return;
    const KvDbObjectId id = source->getKvDbObjectId(it.getHandle());
    // Within one drawing, references to existing objects stay. A handle without an object goes on
    // and is set to 0 below.
    if (keepsOwn && !id.isNull()) return;
    KvDbIdPair pair(id);
    // A copied object is replaced by its copy. An object that was not copied keeps its handle only
    // if it is already in the target.
    if (!id.isNull() && mapping.lookup(pair))
      it.setHandle(code, pair.value().getHandle());
    else if (id.isNull() || id.database() != target)
      it.setHandle(code, 0);
  });

  KvDbXData::Item item;
  for (KvUInt32 pos = m_pXData->firstItemPos(), next = pos; m_pXData->nextItem(next, item); pos = next) {
    const KvDbObjectId app = item.getAppId(nullptr);
    // Items without an application id, or with one of the target drawing, need no change.
    if (app.isNull() || app.database() == target) continue;
    KvDbIdPair pair(app);
    if (mapping.lookup(pair) && !pair.value().isNull()) {
      // Only the id is replaced, so `next` remains valid, unlike after setNextItem().
      m_pXData->setAppId(pos, pair.value());
    } else {
      // The application was not copied along, so a record with its name is provided in the target
      // before its id is looked up there.
      KvDbDrawingTables::of(target).addRegApp(item.getAppName());
      m_pXData->setAppId(pos, KvDbSymUtil::getRegAppId(item.getAppName(), target));
    }
  }
}
