/*
 * Collects written bytes in a temporary file beside the target and swaps the two in flush(). The
 * first putBytes() opens the files through open(), and the destructor discards what was not
 * flushed. A filled m_temporary means that a temporary file exists which this object still has to
 * delete.
 */
#include "ReplacingFile.h"

#include "KvError.h"
#include "KvRxSystemServices.h"
#include "KvToolKit.h"

KvReplacingFile::~KvReplacingFile() {
  // Closes the file first, since it was opened with sharing denied.
  m_pNew.release();
  if (!m_temporary.isEmpty()) kvRemoveFile(m_temporary);
}

// Replaces the name of the temporary file in errors by that of the actual file.
template<class Work> void KvReplacingFile::underOwnName(const KvString& temporary, Work work) const {
  try {
    work();
  } catch (const KvError_FileNotFound&) {
    throw KvError_FileNotFound(m_path);
  } catch (const KvError& error) {
    KvString text = error.description();
    // Other errors, and texts that do not mention the temporary file, pass unchanged.
    if (error.code() != eTextError || text.find(temporary) < 0) throw;
    text.replace(temporary, m_path);
    throw KvError(text);
  }
}

void KvReplacingFile::open() {
  KvRxSystemServices* system = kvSystemServices();
  const auto opened = [&](const KvString& path, Kvg::FileCreationDisposition disposition) {
    return system->openFile(path, Kvg::kFileRead | Kvg::kFileWrite, Kvg::kShareDenyReadWrite, disposition);
  };
  // Opening the existing file fails if it is write-protected or in use.
  if (system->fileStamp(m_path) != 0) m_pOld = opened(m_path, Kvg::kOpenExisting);
  const KvString temporary = m_path + L"." + system->generateGuid().mid(1, 8) + L".tmp";
  underOwnName(temporary, [&] { m_pNew = opened(temporary, Kvg::kCreateNew); });
  // Set only after kCreateNew succeeded, so the destructor cannot delete a file that this object
  // did not create.
  m_temporary = temporary;
}

void KvReplacingFile::putBytes(const void* buffer, KvUInt32 n) {
  if (m_pNew.isNull()) open();
  underOwnName(m_temporary, [&] { m_pNew->putBytes(buffer, n); });
}

void KvReplacingFile::flush() {
  if (m_pNew.isNull()) return;
  underOwnName(m_temporary, [&] {
    m_pNew->flush();
    m_pNew.release();
    kvReplaceFile(m_temporary, m_path);
  });
  // Reached only if the replacement succeeded; after an exception the name remains and the
  // destructor deletes the file.
  m_temporary.empty();
  m_pOld.release();
}
