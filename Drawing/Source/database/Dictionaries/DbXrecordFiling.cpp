// Reading and writing xrecords.
#include "DbDatabase.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbHostAppServices.h"
#include "DbXrecordImpl.h"
#include "Files/IdsInFiles.h"

namespace {

constexpr KvDb::DwgVersion kLastWithAnsiText = KvDb::vAC18;

KvDbObjectId idOf(KvDbFiler* filer, const KvDbHandle& handle) {
  KvDbDatabase* database = filer->database();
  return database ? database->getKvDbObjectId(handle) : KvDbObjectId();
}

void warn(KvDbFiler* filer, KvResult code, const KvDbObjectId& xrecord) {
  if (KvDbHostAppServices* host = filer->database() ? filer->database()->appServices() : nullptr)
    host->warning(code, xrecord);
}

// Returns false if the text had to be split into several items.
bool appendText(KvXDataIteratorImpl& to, int restype, const KvString& text) {
  try {
    to.setString(restype, text);
    return true;
  } catch (const KvError& error) {
    if (error.code() != eXdataSizeExceeded) throw;
  }
  constexpr int kPiece = 0xFFFF / 14; // each character needs at most two escape sequences of seven bytes
  for (int from = 0; from < text.getLength(); from += kPiece, to.toEnd()) to.setString(restype, text.mid(from, kPiece));
  return false;
}

} // namespace

// The two forms differ only in their texts; all other values are copied unchanged.
KvResult KvDbXrecordImpl::convert(const KvBinaryData& items, bool toAnsi, KvBinaryData& converted) {
  KvBinaryData source = items; // a shared copy, because iterators need a non-const array
  KvXDataIteratorImpl from, to;
  bool areTextsWhole = true;
  from.init(&source, 0, 0, formOf(!toAnsi));
  to.init(&converted, 0, 0, formOf(toAnsi));
  for (KvXDataIteratorImpl::Entry entry; from.look(entry); from.next(entry), to.toEnd()) {
    if (entry.type == KvDxfCode::String)
      areTextsWhole &= to.copyPlainText(from) || appendText(to, entry.restype, from.getString());
    else
      std::memcpy(to.beforeWriteItem(entry.restype, entry.size), from.data(entry.size), entry.size);
  }
  return !from.done() ? eBadTypedData : areTextsWhole ? eOk : eNameTooLong;
}

// --- binary. Filers that translate ids get single values, with ids instead of handles; other filers get the bytes.

bool KvDbXrecordImpl::usesItemList(const KvDbDwgFiler* filer) const {
  const KvDbFiler::FilerType type = filer->filerType();
  return m_translatesReferences && type > KvDbFiler::kBagFiler && type != KvDbFiler::kPageFiler;
}

template<class Use> void KvDbXrecordImpl::forEachReference(KvDbDwgFiler* filer, Use use) {
  KvXDataIteratorImpl it;
  it.init(&m_items, 0, 0, formOf(m_isAnsi));
  for (KvXDataIteratorImpl::Entry entry; it.look(entry); it.next(entry))
    if (entry.type >= KvDxfCode::HardPointerId && entry.type <= KvDxfCode::HardOwnershipId)
      use(entry.type, idOf(filer, it.getHandle()));
}

void KvDbXrecordImpl::reportOwned(KvDbDwgFiler* filer) {
  forEachReference(filer, [&](KvDxfCode::Type type, const KvDbObjectId& id) {
    if (type == KvDxfCode::SoftOwnershipId) filer->addReference(id, KvDb::kSoftOwnershipRef);
    if (type == KvDxfCode::HardOwnershipId) filer->addReference(id, KvDb::kHardOwnershipRef);
  });
}

void KvDbXrecord::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  Impl* impl = implOf<Impl>(this);
  if (filer->isFile())
    impl->reportOwned(filer);
  else
    filer->wrBool(impl->m_translatesReferences); // files cannot store this
  const bool wantsAnsi = filer->dwgVersion() <= kLastWithAnsiText;
  KvBinaryData items = impl->m_items; // shares the bytes until they change
  KvXDataIteratorImpl references;
  references.init(&items, 0, 0, Impl::formOf(impl->m_isAnsi));
  kvdbReplaceHandlesForFile(filer, references);
  if (impl->usesItemList(filer) && filer->filerType() == KvDbFiler::kPurgeFiler) {
    impl->forEachReference(filer, [&](KvDxfCode::Type type, const KvDbObjectId& id) {
      if (type == KvDxfCode::HardPointerId) filer->wrHardPointerId(id);
      if (type == KvDxfCode::SoftOwnershipId) filer->wrSoftOwnershipId(id);
      if (type == KvDxfCode::HardOwnershipId) filer->wrHardOwnershipId(id);
    });
  } else if (impl->usesItemList(filer)) {
    // If the data are damaged, only the values before that are written; an audit reports the damage.
    KvResult status = eOk;
    for (KvResBufPtr item = rbChain(filer->database(), &status); !item.isNull(); item = item->next())
      kvdbDwgOutResBufChain(filer, item);
    kvdbDwgOutResBufChain(filer, KvResBuf::newRb(KvResBuf::kDxfEnd));
  } else if (impl->m_isAnsi == wantsAnsi) {
    kvdbDwgOutBytes(filer, items);
  } else {
    KvBinaryData converted;
    const KvResult result = KvDbXrecordImpl::convert(items, wantsAnsi, converted);
    if (result != eOk && filer->isFile()) warn(filer, result, objectId());
    kvdbDwgOutBytes(filer, converted);
  }
  if (filer->dwgVersion() > KvDb::vAC14) filer->wrInt16(static_cast<KvInt16>(impl->m_mergeStyle));
}

KvResult KvDbXrecord::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbObject::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  if (!filer->isFile()) impl->m_translatesReferences = filer->rdBool();
  if (impl->usesItemList(filer)) {
    KvResBufPtr first, last;
    for (KvResBufPtr item; (item = kvdbDwgInResBufChain(filer))->restype() != KvResBuf::kDxfEnd; last = item)
      last.isNull() ? first = item : last->setNext(item);
    impl->m_items.clear();
    if (const KvResult failed = impl->toItems(first, impl->m_items); failed != eOk) warn(filer, failed, objectId());
  } else {
    impl->m_items = kvdbDwgInBytes(filer);
    impl->m_isAnsi = filer->dwgVersion() <= kLastWithAnsiText;
    if (filer->isFile()) {
      KvBinaryData converted;
      if (impl->m_isAnsi && KvDbXrecordImpl::convert(impl->m_items, false, converted) == eOk) {
        impl->m_items = converted;
        impl->m_isAnsi = false;
      }
      impl->reportOwned(filer);
    }
  }
  setMergeStyle(filer->dwgVersion() > KvDb::vAC14 ? static_cast<KvDb::DuplicateRecordCloning>(filer->rdInt16())
                                                  : KvDb::kDrcIgnore);
  return eOk;
}

// --- DXF

namespace {

constexpr int kMergeStyleCode = 280;

// Splits texts that are too long for a line of a DXF file. They are read back as separate items.
bool writeLongText(KvDbDxfFiler* filer, const KvResBuf* item, const KvDbObjectId& owner) {
  constexpr int kLongest = 2047, kPiece = 255;
  if (!filer->isFile() || KvDxfCode::_getType(item->restype()) != KvDxfCode::String) return false;
  const KvString text = item->getString();
  if (text.getLength() <= kLongest) return false;
  warn(filer, eNameTooLong, owner);
  for (int from = 0; from < text.getLength(); from += kPiece) filer->wrString(item->restype(), text.mid(from, kPiece));
  return true;
}

// In a DXF file, such a group would end the xrecord and begin another object. DWG files can contain it.
bool isMisplaced(KvDbDxfFiler* filer, const KvResBuf* item, const KvDbObjectId& owner) {
  if (KvDbXrecordImpl::isValidCode(item->restype())) return false;
  warn(filer, eBadTypedData, owner);
  return true;
}

bool ownsNothing(KvDbDxfFiler* filer, const KvResBuf* item) {
  const KvDxfCode::Type type = KvDxfCode::_getType(item->restype());
  return (type == KvDxfCode::SoftOwnershipId || type == KvDxfCode::HardOwnershipId) &&
         idOf(filer, item->getHandle()).isNull();
}

} // namespace

void KvDbXrecord::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
  KvResult status = eOk; // as in dwgOutFields
  const KvResBufPtr values = rbChain(filer->database(), &status);
  if (status != eOk && filer->isFile()) warn(filer, status, objectId());
  // Without the merge style, a first value with the same code would be read as the merge style.
  const bool isMistakable = !values.isNull() && values->restype() == kMergeStyleCode;
  if (filer->dwgVersion() > KvDb::vAC14 && (mergeStyle() != KvDb::kDrcNotApplicable || isMistakable))
    filer->wrInt8(kMergeStyleCode, static_cast<KvInt8>(mergeStyle()));
  for (KvResBufPtr item = values; !item.isNull(); item = item->next())
    if (!isMisplaced(filer, item, objectId()) && !writeLongText(filer, item, objectId()) && !ownsNothing(filer, item))
      filer->writeRb(item);
}

KvResult KvDbXrecord::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  if (!filer->atSubclassData(desc()->name())) return eOk;
  Impl* impl = implOf<Impl>(this);
  if (filer->dwgVersion() > KvDb::vAC14) {
    impl->m_mergeStyle = KvDb::kDrcIgnore;
    if (!filer->atEOF()) {
      if (filer->nextItem() == kMergeStyleCode)
        setMergeStyle(static_cast<KvDb::DuplicateRecordCloning>(filer->rdInt8()));
      else
        filer->pushBackItem();
    }
  }
  KvResBufPtr first, last;
  for (KvResBufPtr item; !filer->atEOF(); last = item) {
    item = filer->nextRb();
    last.isNull() ? first = item : last->setNext(item);
  }
  impl->m_isAnsi = false;
  impl->m_items.clear();
  // The values of a file that cannot be stored are left out.
  const KvResult failed = impl->toItems(first, impl->m_items);
  if (failed != eOk && !filer->isFile()) throw KvError(failed);
  if (failed != eOk) warn(filer, failed, objectId());
  return eOk;
}
