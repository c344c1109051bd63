// Keeps the current material, table style and multileader style valid when their dictionary entries are removed or
// restored.
#include "DbDatabase.h"
#include "Dictionaries/DbDrawingDictionaries.h"
#include "Variables/DbDrawingSettings.h"
#include "Visuals/DefaultMaterials.h"
#include <algorithm>

namespace {

KvDbObjectId currentEntry(const KvDbDatabase* database, int which) {
  if (which == KvDbDrawingDictionaries::kCurrentMaterial) return database->getCMATERIAL();
  return which == KvDbDrawingDictionaries::kCurrentTableStyle ? database->getCTABLESTYLE()
                                                              : database->getCMLEADERSTYLE();
}

void storeCurrentEntry(KvDbDatabase* database, int which, const KvDbObjectId& id) {
  KvDbDrawingSettings& settings = KvDbDrawingSettings::of(database);
  if (which == KvDbDrawingDictionaries::kCurrentMaterial) return settings.setCMATERIAL(id);
  which == KvDbDrawingDictionaries::kCurrentTableStyle ? settings.setCTABLESTYLE(id) : settings.setCMLEADERSTYLE(id);
}

bool isOrLiesIn(const KvDbObjectId& entry, const KvDbObjectId& other) {
  return !entry.isNull() && !other.isNull() && (entry == other || KvDbObjectId(entry->ownerId()) == other);
}

} // namespace

bool KvDbDrawingDictionaries::isGone(const KvDbObjectId& entry) {
  return entry.isErased() || (entry->ownerId() && KvDbObjectId(entry->ownerId()).isErased());
}

void KvDbDrawingDictionaries::useStandardIfErased(Current which, const KvDbObjectId& standard) {
  const KvDbObjectId current = currentEntry(drawing(), which);
  if (!isGone(current)) return;
  if (!current.isNull()) m_displaced[which].push_back(current);
  storeCurrentEntry(drawing(), which, standard);
}

void KvDbDrawingDictionaries::entryRestored(const KvDbObjectId& entry, const KvDbObjectId& inPlaceOf) {
  if (!inPlaceOf.isNull()) { // a stand-in created on demand: it still exists, but is no longer in the dictionary
    forgetStandardDictionaries();
    KvDbDefaultMaterials::of(drawing()).forget();
  }
  for (int which = 0; which < kNumCurrent; ++which) {
    std::vector<KvDbObjectId>& displaced = m_displaced[which];
    const auto back = std::find_if(displaced.rbegin(), displaced.rend(),
                                   [&](const KvDbObjectId& id) { return isOrLiesIn(id, entry); });
    if (back == displaced.rend()) continue;
    const KvDbObjectId standIn = currentEntry(drawing(), which);
    storeCurrentEntry(drawing(), which, *back);
    displaced.erase(std::next(back).base());
    if (isOrLiesIn(standIn, inPlaceOf)) displaced.push_back(standIn); // redo adds it again
  }
}
