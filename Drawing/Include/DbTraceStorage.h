// KvTraceStorage: bytes that travel with a drawing, unread by the library, and whether they were changed since it was
// loaded.
#pragma once

#include "KvBinaryData.h"
#include "KvRxDefs.h"

class KvTraceStorage : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvTraceStorage);
  KvBinaryData getTraceStorageData() const { return m_data; }
  bool isModified() const { return m_isModified; }
  void setTraceStorageData(const KvBinaryData& data) {
    m_data = data;
    m_isModified = true;
  }
  // the content of the file, nothing for an empty path; throws what openFile does
  void setTraceStorageData(const KvString& path);
  void onDrawingLoading(const KvBinaryData& data) { // for the reader of drawings
    m_data = data;
    m_isModified = false;
  }

private:
  KvBinaryData m_data;
  bool m_isModified = false;
};
