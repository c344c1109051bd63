// Preparing xrecords for saving. A DXF file must not contain group codes that its version does not define, so an
// xrecord with such values is saved as a proxy.
#include "DbDatabase.h"
#include "DbDxfFiler.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbXrecordImpl.h"
#include "Host/HostReports.h"
#include "Objects/Conversion.h"

namespace {

using XrecordEntry = KvXDataIteratorImpl::Entry;

bool isUnknownIn(int code, KvDb::SaveType type, KvDb::DwgVersion version) {
  if (type == KvDb::kDwg || version > KvDb::vAC21) return false;
  const auto within = [code](int first, int last) { return code >= first && code <= last; };
  if (version <= KvDb::vAC14 && (within(290, 299) || within(370, 998))) return true;
  return within(160, 169) || (version == KvDb::vAC15 && within(420, 998));
}

template<class Test> bool hasEntry(const KvDbXrecordImpl& xrecord, Test test) {
  KvBinaryData items = xrecord.items(); // a shared copy, because iterators need a non-const array
  KvXDataIteratorImpl it;
  it.init(&items, 0, 0, KvDbXrecordImpl::formOf(xrecord.isAnsi()));
  for (XrecordEntry entry; it.look(entry); it.next(entry))
    if (test(entry)) return true;
  return false;
}

} // namespace

bool KvDbXrecordImpl::isSavedAsItIs(const KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) const {
  if (version <= KvDb::vAC14 || object->isA() != KvDbXrecord::desc() || isModified() ||
      !object->extensionDictionary().isNull())
    return false;
  return !hasEntry(*this, [&](const XrecordEntry& entry) {
    return entry.type == KvDxfCode::SoftOwnershipId || entry.type == KvDxfCode::HardOwnershipId ||
           isUnknownIn(entry.restype, type, version);
  });
}

void KvDbXrecordImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  if (version <= KvDb::vAC12) {
    (void)object->erase(); // an overrule may refuse this
  } else if (!hasEntry(*this, [&](const XrecordEntry& entry) { return isUnknownIn(entry.restype, type, version); })) {
    KvDbObjectImpl::decomposeForSave(object, type, version);
  } else if (kvdbSavesRoundTrip(object)) {
    kvdbSaveAsProxy(object, type, version);
  } else {
    KvDbBaseHostAppServices& host = kvdbHostOf(database());
    host.warning(host.formatMessage(msgLeftOutOfFile, kvDbGetObjectName(object)));
    (void)object->erase(); // an overrule may refuse this
  }
}
