#include "DbDxfFiler.h"

#include "ResBuf.h"
#include <mutex>
#include <set>
#include <string>

KV_NO_CONS_DEFINE_MEMBERS(KvDbDxfFiler, KvDbFiler);

namespace {
[[noreturn]] void refuse() {
  KV_FAIL();
  throw KvError(eNotImplemented);
}
} // namespace

void KvDbDxfFiler::seek(KvInt64, KvDb::FilerSeekType) { refuse(); }
KvUInt64 KvDbDxfFiler::tell() const { refuse(); }
int KvDbDxfFiler::precision() const { refuse(); }
void KvDbDxfFiler::setPrecision(int) { refuse(); }
bool KvDbDxfFiler::atEOF() { refuse(); }
bool KvDbDxfFiler::atEndOfObject() { refuse(); }
bool KvDbDxfFiler::atExtendedData() { refuse(); }
bool KvDbDxfFiler::atSubclassData(const KvString&) { refuse(); }
bool KvDbDxfFiler::atEmbeddedObjectStart() { refuse(); }
int KvDbDxfFiler::nextItem() { refuse(); }
void KvDbDxfFiler::pushBackItem() { refuse(); }

bool KvDbDxfFiler::enterSubclass(const KvString& name, const char* file, int line) {
  if (atSubclassData(name)) return true;
  reportUnknownGroup(file, line);
  return false;
}

void KvDbDxfFiler::reportUnknownGroup(const char* file, int line) const {
  if (dwgVersion() <= KvDb::vAC21) return;
  static std::mutex s_mutex;
  static std::set<std::pair<int, std::string>> s_reported;
  if (const std::lock_guard lock(s_mutex); !s_reported.emplace(line, file).second) return;
  KvAssert("pFiler->dwgVersion() <= KvDb::vAC21", file, line);
}

KvSmartPtr<KvResBuf> KvDbDxfFiler::nextRb() {
  const int code = nextItem();
  KvResBufPtr item = KvResBuf::newRb(code);
  switch (KvDxfCode::_getType(code)) {
  case KvDxfCode::Name:
  case KvDxfCode::String:
  case KvDxfCode::LayerName:
  case KvDxfCode::Handle: item->setString(rdString()); break;
  case KvDxfCode::Bool: item->setBool(rdBool()); break;
  case KvDxfCode::Integer8: item->setInt8(rdInt8()); break;
  case KvDxfCode::Integer16: item->setInt16(rdInt16()); break;
  case KvDxfCode::Integer32: item->setInt32(rdInt32()); break;
  case KvDxfCode::Integer64:
    KV_ASSERT_ONCE(dwgVersion() > KvDb::vAC21);
    item->setInt64(rdInt64());
    break;
  case KvDxfCode::Double: item->setDouble(rdDouble()); break;
  case KvDxfCode::Angle: item->setDouble(rdAngle()); break;
  case KvDxfCode::Point: {
    KvGePoint3d point;
    rdPoint3d(point);
    item->setPoint3d(point);
    break;
  }
  case KvDxfCode::BinaryChunk: {
    KvBinaryData bytes;
    rdBinaryChunk(bytes);
    item->setBinaryChunk(bytes);
    break;
  }
  case KvDxfCode::ObjectId:
  case KvDxfCode::SoftPointerId:
  case KvDxfCode::HardPointerId:
  case KvDxfCode::SoftOwnershipId:
  case KvDxfCode::HardOwnershipId: item->setHandle(rdObjectId().getHandle()); break;
  case KvDxfCode::Unknown: KV_FAIL();
  }
  return item;
}

void KvDbDxfFiler::writeRb(const KvResBuf* item) {
  const int code = item->restype();
  switch (KvDxfCode::_getType(code)) {
  case KvDxfCode::Name:
  case KvDxfCode::String:
  case KvDxfCode::LayerName:
  case KvDxfCode::Handle: return wrString(code, item->getString());
  case KvDxfCode::Bool: return wrBool(code, item->getBool());
  case KvDxfCode::Integer8: return wrInt8(code, item->getInt8());
  case KvDxfCode::Integer16: return wrInt16(code, item->getInt16());
  case KvDxfCode::Integer32: return wrInt32(code, item->getInt32());
  case KvDxfCode::Integer64: KV_ASSERT_ONCE(dwgVersion() > KvDb::vAC21); return wrInt64(code, item->getInt64());
  case KvDxfCode::Double: return wrDouble(code, item->getDouble());
  case KvDxfCode::Angle: return wrAngle(code, item->getDouble());
  case KvDxfCode::Point: return wrPoint3d(code, item->getPoint3d());
  case KvDxfCode::BinaryChunk: return wrBinaryChunk(code, item->getBinaryChunk());
  case KvDxfCode::ObjectId:
  case KvDxfCode::SoftPointerId:
  case KvDxfCode::HardPointerId:
  case KvDxfCode::SoftOwnershipId:
  case KvDxfCode::HardOwnershipId: return wrObjectId(code, item->getObjectId(database()));
  case KvDxfCode::Unknown: KV_FAIL();
  }
}

void KvDbDxfFiler::copyItem(KvDbDxfFiler* source) {
  const int code = source->nextItem();
  switch (KvDxfCode::_getType(code)) {
  case KvDxfCode::Name:
  case KvDxfCode::String:
  case KvDxfCode::LayerName:
  case KvDxfCode::Handle: return wrString(code, source->rdString());
  case KvDxfCode::Bool: return wrBool(code, source->rdBool());
  case KvDxfCode::Integer8: return wrInt8(code, source->rdInt8());
  case KvDxfCode::Integer16: return wrInt16(code, source->rdInt16());
  case KvDxfCode::Integer32: return wrInt32(code, source->rdInt32());
  case KvDxfCode::Integer64: KV_ASSERT_ONCE(dwgVersion() > KvDb::vAC21); return wrInt64(code, source->rdInt64());
  case KvDxfCode::Double: return wrDouble(code, source->rdDouble());
  case KvDxfCode::Angle: return wrAngle(code, source->rdAngle());
  case KvDxfCode::Point: {
    KvGePoint3d point;
    source->rdPoint3d(point);
    return wrPoint3d(code, point);
  }
  case KvDxfCode::BinaryChunk: {
    KvBinaryData bytes;
    source->rdBinaryChunk(bytes);
    return wrBinaryChunk(code, bytes);
  }
  case KvDxfCode::ObjectId:
  case KvDxfCode::SoftPointerId:
  case KvDxfCode::HardPointerId:
  case KvDxfCode::SoftOwnershipId:
  case KvDxfCode::HardOwnershipId: return wrObjectId(code, source->rdObjectId());
  case KvDxfCode::Unknown: KV_FAIL();
  }
}
