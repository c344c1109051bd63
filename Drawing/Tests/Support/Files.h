// Saves drawings to a byte string and loads them again.
#pragma once

#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "KvMemoryStream.h"
#include <string>

// Writing puts a drawing into a fresh memory stream and copies its bytes out, and reading starts
// from a new stream filled with such bytes. throughFile joins the two and returns the database
// that the drawing's own services read back.
inline constexpr KvDb::DwgVersion kDxfVersions[] = {KvDb::vAC12, KvDb::vAC15, KvDb::vAC18, KvDb::vAC21,
                                                    KvDb::vAC24, KvDb::vAC27, KvDb::vAC32};

inline std::string contentOf(KvStreamBuf* stream) {
  std::string bytes(stream->length(), 0);
  // getBytes reads from the current position, so the stream must go back to its start before
  // length() bytes are taken.
  stream->rewind();
  stream->getBytes(bytes.data(), static_cast<KvUInt32>(bytes.size()));
  return bytes;
}

inline std::string fileOf(KvDbDatabase* drawing, const KvDbWriteOptions& options) {
  const KvSmartPtr<KvMemoryStream> stream = KvMemoryStream::createNew();
  drawing->writeFile(stream.get(), options);
  return contentOf(stream.get());
}

inline KvSmartPtr<KvMemoryStream> streamOf(const std::string& bytes) {
  const KvSmartPtr<KvMemoryStream> stream = KvMemoryStream::createNew();
  stream->putBytes(bytes.data(), static_cast<KvUInt32>(bytes.size()));
  return stream;
}

inline KvDbDatabasePtr throughFile(KvDbDatabase* drawing, const KvDbWriteOptions& options) {
  return drawing->appServices()->readFile(streamOf(fileOf(drawing, options)).get());
}
