// KvDbDrawingDictionaries: the named-object dictionary of a drawing, and the standard dictionaries in it.
#pragma once

#include "Database/DrawingPart.h"
#include "Objects/NamedId.h"
#include <vector>

class KvDbDrawingDictionaries : public KvDrawingPart<KvDbDrawingDictionaries> {
public:
  enum StandardDictionaries : int {
#define KV_STANDARD_DICTIONARY(Name, ...) k##Name##Dictionary,
#include "StandardDictionaries.def"
    kNumStandardDictionaries
  };
  void createNamedObjectsDictionary(); // for a new drawing
  KvDbHardOwnershipId& namedObjectsDictionaryId() { return m_namedObjectsDictionaryId; }
  KvDbObjectId findStandardDictionary(StandardDictionaries which, bool createIfNotFound);
  void forgetStandardDictionaries() { // call this if the named-object dictionary or its entries have been replaced
    for (KvNamedId& id : m_standardDictionaryIds) id.forget();
  }

  // --- current entries. If the current entry or its dictionary is erased, the variable is set to the standard entry
  // when it is next read. This is not recorded for undo, so the variable is set back when undo restores the entry or
  // its dictionary.
  enum Current : int { kCurrentMaterial, kCurrentTableStyle, kCurrentMLeaderStyle, kNumCurrent };
  static bool isGone(const KvDbObjectId& entry);
  void useStandardIfErased(Current which,
                           const KvDbObjectId& standard); // does nothing unless the current entry is erased
  // Called when undo or redo restores an entry of any dictionary.
  void entryRestored(const KvDbObjectId& entry, const KvDbObjectId& inPlaceOf);

private:
  KvDbHardOwnershipId m_namedObjectsDictionaryId;
  KvNamedId m_standardDictionaryIds[kNumStandardDictionaries];
  std::vector<KvDbObjectId> m_displaced[kNumCurrent];

  friend class KvDbDatabase;
};
