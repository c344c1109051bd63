// KvReplacingFile: a stream for a file that is written anew. The bytes go to a file beside it, which takes its place
// with flush(). Until then, and whatever fails, the old file stays as it is.
#pragma once

#include "KvStreamBuf.h"

class KvReplacingFile : public KvStreamBuf {
public:
  explicit KvReplacingFile(const KvString& path) : m_path(path) {}
  ~KvReplacingFile() override;

  KvString fileName() const override { return m_path; }
  void putBytes(const void* buffer, KvUInt32 n) override;
  void flush() override; // once, when all has been written

private:
  void open();
  template<class Work> void underOwnName(const KvString& temporary, Work work) const;

  KvString m_path, m_temporary;
  KvSmartPtr<KvStreamBuf> m_pOld, m_pNew;
};
