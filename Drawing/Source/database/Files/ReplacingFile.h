// KvReplacingFile: a stream that replaces a file safely. The data are written to a temporary file in the same folder,
// which replaces the original file in flush(). Until then, and after any failure, the original file is unchanged.
#pragma once

#include "KvStreamBuf.h"

class KvReplacingFile : public KvStreamBuf {
public:
  explicit KvReplacingFile(const KvString& path) : m_path(path) {}
  ~KvReplacingFile() override;

  KvString fileName() const override { return m_path; }
  void putBytes(const void* buffer, KvUInt32 n) override;
  void flush() override; // must be called once, after all data have been written

private:
  void open();
  template<class Work> void underOwnName(const KvString& temporary, Work work) const;

  KvString m_path, m_temporary;
  KvSmartPtr<KvStreamBuf> m_pOld, m_pNew;
};
