// KvFileStream: a file as a stream, with a buffer of its own over one stretch of the file. It reads and writes at
// explicit offsets, so that several streams on one file do not disturb each other.
#pragma once

#include "KvStreamBuf.h"
#include <memory>

class KvFileStream : public KvStreamBuf {
public:
  // As KvRxSystemServices::openFile.
  static KvSmartPtr<KvStreamBuf> open(const KvString& path, Kvg::FileAccessMode access, Kvg::FileShareMode share,
                                      Kvg::FileCreationDisposition disposition);
  ~KvFileStream() override;

  KvString fileName() const override { return m_path; }
  bool isEof() const override { return !isBuffered(1) && m_position >= length(); }
  KvUInt64 tell() const override { return m_position; }
  KvUInt64 length() const override;
  void truncate() override;
  void rewind() override { m_position = 0; }
  KvUInt64 seek(KvInt64 offset, KvDb::FilerSeekType from) override;
  KvUInt8 getByte() override;
  void getBytes(void* buffer, KvUInt32 n) override;
  void putByte(KvUInt8 value) override { putBytes(&value, 1); }
  void putBytes(const void* buffer, KvUInt32 n) override;
  Kvg::FileShareMode shareMode() const override { return m_share; }
  void setShareMode(Kvg::FileShareMode mode) override; // a text error when another writer keeps the file for itself
  void flush() override;

private:
  static constexpr KvUInt32 kBufferSize = 0x10000;

  bool isBuffered(KvUInt64 n) const { return m_position >= m_start && m_position - m_start + n <= m_filled; }
  bool hasUnwritten() const { return m_unwritten < m_unwrittenEnd; }
  bool joinsBuffer(KvUInt32 n) const; // n bytes written at the position leave one unwritten stretch
  void fillBuffer();                  // from the position on
  size_t readAt(KvUInt64 offset, void* bytes, size_t n) const; // fewer at the end of the file
  void writeAt(KvUInt64 offset, const void* bytes, size_t n);
  void requireAccess(Kvg::FileAccessMode access) const;

  KvString m_path;
  int m_file = -1;
  Kvg::FileAccessMode m_access{};
  Kvg::FileShareMode m_share = Kvg::kShareDenyNo;
  KvUInt64 m_position = 0;

  std::unique_ptr<KvUInt8[]> m_buffer{new KvUInt8[kBufferSize]};
  KvUInt64 m_start = 0;                         // place of the buffer in the file
  KvUInt32 m_filled = 0;                        // its valid bytes
  KvUInt32 m_unwritten = 0, m_unwrittenEnd = 0; // the stretch of them that the file lacks
};
