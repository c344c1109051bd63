#include "ReplacingFile.h"

#include "KvRxSystemServices.h"
#include "KvToolKit.h"

KvReplacingFile::~KvReplacingFile() {
  m_pNew.release();
  if (!m_temporary.isEmpty()) kvRemoveFile(m_temporary);
}

void KvReplacingFile::putBytes(const void* buffer, KvUInt32 n) {
  if (m_pNew.isNull()) {
    KvRxSystemServices* system = kvSystemServices();
    const auto open = [&](const KvString& path, Kvg::FileCreationDisposition disposition) {
      return system->openFile(path, Kvg::kFileRead | Kvg::kFileWrite, Kvg::kShareDenyReadWrite, disposition);
    };
    if (system->fileStamp(m_path) != 0) m_pOld = open(m_path, Kvg::kOpenExisting); // it may be protected, or in use
    const KvString temporary = m_path + L"." + system->generateGuid().mid(1, 8) + L".tmp";
    m_pNew = open(temporary, Kvg::kCreateNew);
    m_temporary = temporary;
  }
  m_pNew->putBytes(buffer, n);
}

void KvReplacingFile::flush() {
  if (m_pNew.isNull()) return;
  m_pNew->flush();
  m_pNew.release();
  kvReplaceFile(m_temporary, m_path);
  m_temporary.empty();
  m_pOld.release();
}
