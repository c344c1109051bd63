// KvDbDrawingDictionaries: the named-object dictionary of a drawing and the standard dictionaries in it.
#pragma once

#include "DrawingPart.h"
#include "Objects/NamedId.h"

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

private:
  KvDbHardOwnershipId m_namedObjectsDictionaryId;
  KvNamedId m_standardDictionaryIds[kNumStandardDictionaries];

  friend class KvDbDatabase;
};
