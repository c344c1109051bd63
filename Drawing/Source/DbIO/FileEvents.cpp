/*
 * Tells the application's reactors about opening and saving DWG files and about DXF input and
 * output. The constructor fires the event for the beginning, then either succeeded() or the
 * destructor fires those for the end. Without an event object, nothing is sent.
 */
#include "FileEvents.h"

#include "DbDatabase.h"
#include "RxEventImpl.h"

KvFileEvents::KvFileEvents(Work work, KvDb::SaveType type, KvDbDatabase* database, const KvString& fileName)
    : m_isReading(work == kReading), m_isDwg(type == KvDb::kDwg), m_pDatabase(database), m_fileName(fileName) {
  const KvSmartPtr<KvRxEventImpl> events = kvrxEvent();
  if (events.isNull()) return;
  if (m_isReading)
    m_isDwg ? events->fire_beginDwgOpen(m_fileName) : events->fire_beginDxfIn(m_pDatabase);
  else
    m_isDwg ? events->fire_beginSave(m_pDatabase, m_fileName) : events->fire_beginDxfOut(m_pDatabase);
}

// A failed DWG opening fires the same endDwgOpen as a successful one. Reactors can tell them apart
// only because dwgFileOpened did not come before it.
KvFileEvents::~KvFileEvents() {
  if (m_hasSucceeded) return;
  try {
    const KvSmartPtr<KvRxEventImpl> events = kvrxEvent();
    if (events.isNull()) return;
    if (m_isReading)
      m_isDwg ? events->fire_endDwgOpen(m_fileName) : events->fire_abortDxfIn(m_pDatabase);
    else
      m_isDwg ? events->fire_abortSave(m_pDatabase) : events->fire_abortDxfOut(m_pDatabase);
  } catch (...) { // the first error is the one that the caller needs
  }
}

void KvFileEvents::succeeded() {
  // Set before firing, so that the destructor does not also report a failure if a reactor throws
  // here.
  m_hasSucceeded = true;
  const KvSmartPtr<KvRxEventImpl> events = kvrxEvent();
  if (events.isNull()) return;
  if (!m_isReading)
    return m_isDwg ? events->fire_saveComplete(m_pDatabase, m_fileName) : events->fire_dxfOutComplete(m_pDatabase);
  if (!m_isDwg) return events->fire_dxfInComplete(m_pDatabase);
  events->fire_dwgFileOpened(m_pDatabase, m_fileName);
  if (m_pDatabase->isPartiallyOpened()) events->fire_partialOpenNotice(m_pDatabase);
  events->fire_initialDwgFileOpenComplete(m_pDatabase);
  events->fire_endDwgOpen(m_fileName);
}
