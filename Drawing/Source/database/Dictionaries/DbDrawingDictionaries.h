// KvDbDrawingDictionaries: the named-object dictionary of a drawing and the standard dictionaries in it.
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
  void createNamedObjectsDictionary(); // that of a new drawing
  KvDbHardOwnershipId& namedObjectsDictionaryId() { return m_namedObjectsDictionaryId; }
  KvDbObjectId findStandardDictionary(StandardDictionaries which, bool createIfNotFound);
  void forgetStandardDictionaries() { // the named-object dictionary has others now, or is another
    for (KvNamedId& id : m_standardDictionaryIds) id.forget();
  }

  // --- current entries. One that is erased, or whose dictionary is, gives way to the standard one when that is asked
  // for. This has no undo record, so the variable is put back when undo lists the entry or its dictionary again.
  enum Current : int { kCurrentMaterial, kCurrentTableStyle, kCurrentMLeaderStyle, kNumCurrent };
  static bool isGone(const KvDbObjectId& entry);
  void fallBackOn(Current which, const KvDbObjectId& standard); // nothing unless the current one is gone
  void entryRestored(const KvDbObjectId& entry, const KvDbObjectId& inPlaceOf); // by undo or redo, in any dictionary

private:
  KvDbHardOwnershipId m_namedObjectsDictionaryId;
  KvNamedId m_standardDictionaryIds[kNumStandardDictionaries];
  std::vector<KvDbObjectId> m_displaced[kNumCurrent];

  friend class KvDbDatabase;
};
