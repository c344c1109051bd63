// UnreliableDisk: a stream in memory that can fail, and that can lose what was written since it last waited for the
// disk.
#pragma once

#include "KvError.h"
#include "KvStreamBuf.h"
#include <functional>
#include <string>
#include <vector>

class UnreliableDisk : public KvStreamBuf {
public:
  struct Write {
    size_t place;
    std::string bytes;
    void applyTo(std::string& content) const {
      if (content.size() < place + bytes.size()) content.resize(place + bytes.size());
      content.replace(place, bytes.size(), bytes);
    }
  };

  std::string content, onDisk; // with everything that was written, and only what is sure to survive a crash
  std::vector<Write> unsure;   // the difference between them
  std::function<void()> beforeWaiting;
  int failsAt = -1; // the number of writes that still succeed
  size_t bytesWritten = 0;

  bool isEof() const override { return m_position >= content.size(); }
  KvUInt64 tell() const override { return m_position; }
  KvUInt64 length() const override { return content.size(); }
  void rewind() override { m_position = 0; }
  KvUInt64 seek(KvInt64 offset, KvDb::FilerSeekType from) override {
    const KvInt64 origin[] = {0, KvInt64(m_position), KvInt64(content.size())};
    const KvInt64 target = origin[from] + offset;
    if (target < 0 || target > KvInt64(content.size())) throw KvError(eEndOfData);
    return m_position = size_t(target);
  }
  KvUInt8 getByte() override {
    KvUInt8 value;
    getBytes(&value, 1);
    return value;
  }
  void getBytes(void* buffer, KvUInt32 n) override {
    if (n > content.size() - m_position) throw KvError(eEndOfData);
    content.copy(static_cast<char*>(buffer), n, m_position);
    m_position += n;
  }
  void putByte(KvUInt8 value) override { putBytes(&value, 1); }
  void putBytes(const void* buffer, KvUInt32 n) override {
    if (failsAt == 0) throw KvError(eWriteFailed);
    if (failsAt > 0) --failsAt;
    unsure.push_back({m_position, std::string(static_cast<const char*>(buffer), n)});
    unsure.back().applyTo(content);
    m_position += n;
    bytesWritten += n;
  }
  void truncate() override {
    if (failsAt == 0) throw KvError(eWriteFailed);
    content.resize(m_position);
  }
  void waitForDisk() override {
    if (failsAt == 0) throw KvError(eWriteFailed);
    if (beforeWaiting) beforeWaiting();
    onDisk = content;
    unsure.clear();
  }

private:
  size_t m_position = 0;
};
