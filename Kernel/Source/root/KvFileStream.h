// KvFileStream: a stream for a file, with a buffer for one range of it. It reads and writes at explicit offsets, so
// that several streams for one file do not affect each other.
#pragma once

#include "KvStreamBuf.h"
#include <memory>
#include <string>
#include <unistd.h>

struct stat;
KvUInt64 kvStampOf(const struct stat& file);       // see KvRxSystemServices::fileStamp; never 0
KvUInt64 kvStampAt(const std::string& nativePath); // 0 = no file

class KvFileStream : public KvStreamBuf {
public:
  // See KvRxSystemServices::openFile.
  static KvSmartPtr<KvStreamBuf> open(const KvString& path, Kvg::FileAccessMode access, Kvg::FileShareMode share,
                                      Kvg::FileCreationDisposition disposition);
  ~KvFileStream() override;

  // --- replacing a file, see KvReplacingFile
  // Returns an empty stream for a temporary file in the folder of this stream's file, which it replaces when takePlace
  // is called. Null if no file can be created there. `name` stands for it in errors.
  KvSmartPtr<KvFileStream> newReplacement(const KvString& name) const;
  void takePlace();
  const std::string& target() const { return m_target; } // the native path of the file that takePlace replaces
  bool isAt(const std::string& path) const;              // whether this file is still there

  // Whether this is a copy in a process that was forked later. The lock and the file's name then belong to its parent.
  bool isForked() const { return m_process != getpid(); }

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
  void setShareMode(Kvg::FileShareMode mode) override; // throws if another writer denies it
  void flush() override;
  void waitForDisk() override;
  void secureRoom(KvUInt64 n) override;
  KvUInt64 stamp() const override;

private:
  static constexpr KvUInt32 kBufferSize = 0x10000;

  bool isBuffered(KvUInt64 n) const { return m_position >= m_start && m_position - m_start + n <= m_filled; }
  bool hasUnwritten() const { return m_unwritten < m_unwrittenEnd; }
  bool joinsBuffer(KvUInt32 n) const; // n bytes written at the position keep the unwritten range contiguous
  void fillBuffer();                  // from the current position on
  size_t readAt(KvUInt64 offset, void* bytes, size_t n) const; // returns how many, fewer than n at the end of the file
  void writeAt(KvUInt64 offset, const void* bytes, size_t n);
  void requireAccess(Kvg::FileAccessMode access) const;

  KvString m_path;
  std::string m_temporary, m_target; // of a file that is to replace m_target
  int m_file = -1;
  const pid_t m_process = getpid();
  Kvg::FileAccessMode m_access{};
  Kvg::FileShareMode m_share = Kvg::kShareDenyNo;
  KvUInt64 m_position = 0;

  std::unique_ptr<KvUInt8[]> m_buffer{new KvUInt8[kBufferSize]};
  KvUInt64 m_start = 0;                         // position of the buffer in the file
  KvUInt32 m_filled = 0;                        // number of valid bytes in the buffer
  KvUInt32 m_unwritten = 0, m_unwrittenEnd = 0; // the range of them that is not yet written
};
