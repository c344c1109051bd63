// Dictionaries from files up to AC1014. Their keys are short and in upper case; the round-trip record contains the full
// ones: "EXTNAMES", then for each entry 1 the key in the file and 2 the full key. In AC1012, extended data specify
// whether the dictionary is a hard owner.
#include "Database/DbDatabaseState.h"
#include "DbDictionaryImpl.h"
#include "RoundTripRecord.h"
#include "XData/AcadGroups.h"

namespace {

void restoreLongKeys(KvDbDictionary* dictionary) {
  RoundTripReader in(dictionary);
  if (!in.key(L"EXTNAMES")) return;
  std::vector<std::pair<KvString, KvString>> renamings;
  for (KvString shortKey, longKey; in.value(1, shortKey); renamings.emplace_back(shortKey, longKey))
    if (!in.value(2, longKey)) throw KvError_InvalidResBuf();
  in.finish();
  for (const auto& [shortKey, longKey] : renamings) dictionary->setName(shortKey, longKey);
}

void restoreHardOwning(KvDbDictionary* dictionary) {
  AcadGroups groups(dictionary);
  const AcadGroups::Values flag = groups.take(L"TREAT_AS_HARD", {1070});
  if (!flag.empty() && flag[0]->getInt16() != 0) dictionary->setTreatElementsAsHard(true);
  groups.store();
}

bool isExtensionOfItsOwner(const KvDbDictionary* dictionary) {
  const KvDbObjectPtr owner = dictionary->ownerId().openObject();
  return !owner.isNull() && owner->extensionDictionary() == dictionary->objectId();
}

} // namespace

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
