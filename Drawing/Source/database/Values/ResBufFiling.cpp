// Writing and reading result buffers.
#include "CmColor.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "ResBuf.h"

void kvdbDwgOutResBufChain(KvDbDwgFiler* filer, const KvResBuf* buffer) {
  const int code = buffer->restype();
  filer->wrInt16(static_cast<KvInt16>(code));
  switch (KvDxfCode::_getType(code)) {
  case KvDxfCode::Name:
  case KvDxfCode::String:
  case KvDxfCode::LayerName: return filer->wrString(buffer->getString());
  case KvDxfCode::Bool: return filer->wrBool(buffer->getBool());
  case KvDxfCode::Integer8: return filer->wrInt8(buffer->getInt8());
  case KvDxfCode::Integer16: return filer->wrInt16(buffer->getInt16());
  case KvDxfCode::Integer32: return filer->wrInt32(buffer->getInt32());
  case KvDxfCode::Integer64:
    KV_ASSERT_ONCE(filer->dwgVersion() > KvDb::vAC21);
    return filer->wrInt64(buffer->getInt64());
  case KvDxfCode::Double:
  case KvDxfCode::Angle: return filer->wrDouble(buffer->getDouble());
  case KvDxfCode::Point: return filer->wrPoint3d(buffer->getPoint3d());
  case KvDxfCode::BinaryChunk: return kvdbDwgOutBytes(filer, buffer->getBinaryChunk());
  case KvDxfCode::ObjectId: return filer->wrDbHandle(buffer->getHandle());
  case KvDxfCode::Handle:
  case KvDxfCode::SoftPointerId: return filer->wrSoftPointerId(buffer->getObjectId(filer->database()));
  case KvDxfCode::HardPointerId: return filer->wrHardPointerId(buffer->getObjectId(filer->database()));
  case KvDxfCode::SoftOwnershipId: return filer->wrSoftOwnershipId(buffer->getObjectId(filer->database()));
  case KvDxfCode::HardOwnershipId: return filer->wrHardOwnershipId(buffer->getObjectId(filer->database()));
  case KvDxfCode::Unknown:
    if (code == KvResBuf::kRtColor) buffer->getColor().dwgOut(filer);
  }
}

void kvdbSetExistingReference(KvResBuf* buffer, const KvDbObjectId& id, const KvDbDatabase* drawing) {
  if (buffer->restype() < 0 || buffer->restype() == KvResBuf::kRtEntName) return buffer->setObjectId(id);
  // while an object is being copied, the id may be that of any drawing
  buffer->setHandle(id.originalDatabase() == drawing ? id.getNonForwardedHandle() : id.getHandle());
}

KvResBufPtr kvdbDwgInResBufChain(KvDbDwgFiler* filer) {
  const int code = filer->rdInt16();
  KvResBufPtr buffer = KvResBuf::newRb(code);
  const auto setRead = [&](const KvDbObjectId& id) { kvdbSetExistingReference(buffer, id, filer->database()); };
  switch (KvDxfCode::_getType(code)) {
  case KvDxfCode::Name:
  case KvDxfCode::String:
  case KvDxfCode::LayerName: buffer->setString(filer->rdString()); break;
  case KvDxfCode::Bool: buffer->setBool(filer->rdBool()); break;
  case KvDxfCode::Integer8: buffer->setInt8(filer->rdInt8()); break;
  case KvDxfCode::Integer16: buffer->setInt16(filer->rdInt16()); break;
  case KvDxfCode::Integer32: buffer->setInt32(filer->rdInt32()); break;
  case KvDxfCode::Integer64:
    KV_ASSERT_ONCE(filer->dwgVersion() > KvDb::vAC21);
    buffer->setInt64(filer->rdInt64());
    break;
  case KvDxfCode::Double:
  case KvDxfCode::Angle: buffer->setDouble(filer->rdDouble()); break;
  case KvDxfCode::Point: buffer->setPoint3d(filer->rdPoint3d()); break;
  case KvDxfCode::BinaryChunk: buffer->setBinaryChunk(kvdbDwgInBytes(filer)); break;
  case KvDxfCode::ObjectId: buffer->setHandle(filer->rdDbHandle()); break;
  case KvDxfCode::Handle:
  case KvDxfCode::SoftPointerId: setRead(filer->rdSoftPointerId()); break;
  case KvDxfCode::HardPointerId: setRead(filer->rdHardPointerId()); break;
  case KvDxfCode::SoftOwnershipId: setRead(filer->rdSoftOwnershipId()); break;
  case KvDxfCode::HardOwnershipId: setRead(filer->rdHardOwnershipId()); break;
  case KvDxfCode::Unknown:
    if (code == KvResBuf::kRtColor) {
      KvCmColor color;
      color.dwgIn(filer);
      buffer->setColor(color);
    } else if (code < -6 || code > 0) {
      throw KvError(eBadTypedData);
    }
  }
  return buffer;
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
  case KvDxfCode::HardOwnershipId: kvdbSetExistingReference(item, rdObjectId(), database()); break;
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
  case KvDxfCode::Double: return wrDouble(code, item->getDouble(), kAllDigits);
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
