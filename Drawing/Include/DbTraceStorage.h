// KvTraceStorage: binary data that are stored with a drawing and not interpreted by the library, and a flag that is set
// if they have changed since loading.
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
  // Sets the data to the content of a file, or clears them if the path is empty. Throws if the file cannot be read, and
  // eInvalidInput if it is larger than 2 GB.
  void setTraceStorageData(const KvString& path);
  void onDrawingLoading(const KvBinaryData& data) { // called when a drawing is loaded
    m_data = data;
    m_isModified = false;
  }

private:
  KvBinaryData m_data;
  bool m_isModified = false;
};
