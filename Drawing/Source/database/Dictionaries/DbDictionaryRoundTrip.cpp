// Dictionaries from files up to AC1014. Their keys are short and in upper case; the round-trip record contains the full
// ones: "EXTNAMES", then for each entry 1 the key in the file and 2 the full key. In AC1012, extended data specify
// whether the dictionary is a hard owner.
#include "Database/DbDatabaseState.h"
#include "DbDictionaryImpl.h"
#include "RoundTripRecord.h"
#include "XData/AcadGroups.h"
#include <set>

namespace {

// Writes digits over the end of the key until no other entry has it.
KvString uniqueKey(KvString key, const std::set<KvString, KvString::lessnocase>& taken) {
  for (int counter = 0; taken.contains(key); ++counter) {
    const KvString digits = KvString().format(L"%d", counter);
    key = key.left(std::max(key.getLength() - digits.getLength(), 0)) + digits;
  }
  return key;
}

// The keys that are changed, in the order of the entries, with their new ones. The generated keys of anonymous entries
// stay: a changed one would get another number.
std::vector<std::pair<KvString, KvString>> shortKeys(const KvDbDictionary* dictionary) {
  constexpr int kLongest = 31, kStartOfLongKey = 26;
  std::set<KvString, KvString::lessnocase> taken;
  for (const KvDbDictionaryIteratorPtr it = dictionary->newIterator(); !it->done(); it->next())
    taken.insert(it->name());
  std::vector<std::pair<KvString, KvString>> changed;
  for (const KvString& key : std::vector<KvString>(taken.begin(), taken.end())) {
    if (key.left(1) == L"*") continue;
    KvString shorter = key.getLength() > kLongest ? key.left(kStartOfLongKey) : key;
    shorter.makeUpper();
    shorter.replace(L" ", L"_");
    if (shorter == key) continue;
    taken.erase(key);
    taken.insert(shorter = uniqueKey(shorter, taken));
    if (shorter != key) changed.emplace_back(key, shorter);
  }
  return changed;
}

void shortenKeys(KvDbDictionary* dictionary, bool keepsLongKeys) {
  const auto changed = shortKeys(dictionary);
  if (changed.empty()) return;
  if (keepsLongKeys) {
    KvRoundTripWriter out(dictionary);
    out.key(L"EXTNAMES");
    for (const auto& [longKey, shortKey] : changed) out.value(1, shortKey).value(2, longKey);
    out.prepend();
  }
  for (const auto& [longKey, shortKey] : changed) dictionary->setName(longKey, shortKey);
}

void storeHardOwning(KvDbDictionary* dictionary) {
  KvAcadGroups groups(dictionary);
  groups.take(L"TREAT_AS_HARD", {1070});
  groups.add(L"TREAT_AS_HARD", {KvResBuf::newRb(1070, static_cast<KvInt16>(dictionary->isTreatElementsAsHard()))});
  groups.store();
}

void restoreLongKeys(KvDbDictionary* dictionary) {
  KvRoundTripReader in(dictionary);
  if (!in.key(L"EXTNAMES")) return;
  std::vector<std::pair<KvString, KvString>> renamings;
  for (KvString shortKey, longKey; in.value(1, shortKey); renamings.emplace_back(shortKey, longKey))
    if (!in.value(2, longKey)) throw KvError_InvalidResBuf();
  in.finish();
  for (const auto& [shortKey, longKey] : renamings) dictionary->setName(shortKey, longKey);
}

void restoreHardOwning(KvDbDictionary* dictionary) {
  KvAcadGroups groups(dictionary);
  const KvAcadGroups::Values flag = groups.take(L"TREAT_AS_HARD", {1070});
  if (!flag.empty() && flag[0]->getInt16() != 0) dictionary->setTreatElementsAsHard(true);
  groups.store();
}

bool isExtensionOfItsOwner(const KvDbDictionary* dictionary) {
  const KvDbObjectPtr owner = dictionary->ownerId().openObject();
  return !owner.isNull() && owner->extensionDictionary() == dictionary->objectId();
}

} // namespace

// The saver converts the entries of later versions itself.
void KvDbDictionaryImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  KvDbObjectImpl::decomposeForSave(object, type, version);
  if (version <= KvDb::vAC12 || version > KvDb::vAC14) return;
  auto* dictionary = static_cast<KvDbDictionary*>(object);
  for (size_t i = 0; i < m_items.size(); ++i) kvdbConvertOwned(KvDbObjectId(m_items[i].val), type, version);
  shortenKeys(dictionary, type == KvDb::kDwg && kvdbSavesRoundTrip(dictionary));
  if (version <= KvDb::vAC13) storeHardOwning(dictionary);
}

void KvDbDictionaryImpl::composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                                        KvDbAuditInfo* auditInfo) {
  KvDbObjectImpl::composeForLoad(object, type, version, auditInfo);
  auto* dictionary = static_cast<KvDbDictionary*>(object);
  restoreLongKeys(dictionary);
  if (version > KvDb::vAC12 && version <= KvDb::vAC13) restoreHardOwning(dictionary);
  if (!KvDbDatabaseState::getImpl(database())->isPerObjectConverting())
    for (size_t i = 0; i < m_items.size(); ++i)
      kvdbComposeOwned(KvDbObjectId(m_items[i].val), type, version); // the list may grow
  if (!m_isHard && isExtensionOfItsOwner(dictionary)) dictionary->setTreatElementsAsHard(true);
}
