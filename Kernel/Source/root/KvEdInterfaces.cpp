/*
 * Supplies the macro-generated members of several interface classes and keeps named objects for a
 * command context. The first setArbitraryData creates the dictionary, so a lookup before it gives
 * null, and storing a null object removes the name.
 */
#include "KvEdInterfaces.h"

#include "KvFontServices.h"
#include "KvRxDictionary.h"

KV_NO_CONS_DEFINE_MEMBERS(KvEdBaseUserIO, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvEdCommandContext, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvEdInputTracker, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvSSetTracker, KvEdInputTracker);
KV_NO_CONS_DEFINE_MEMBERS(KvBaseTextIterator, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvFontServices, KvRxObject);

KvRxObjectPtr KvEdCommandContext::arbitraryDataAt(const KvString& name) const {
  return m_arbitraryData.isNull() ? KvRxObjectPtr() : m_arbitraryData->getAt(name);
}

void KvEdCommandContext::setArbitraryData(const KvString& name, KvRxObject* object) {
  if (m_arbitraryData.isNull()) m_arbitraryData = kvrxCreateRxDictionary();
  if (object)
    m_arbitraryData->putAt(name, object);
  else
    m_arbitraryData->remove(name);
}

void KvEdCommandContext::clearArbitraryData() { m_arbitraryData.release(); }
