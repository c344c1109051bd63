// Conversion of objects for file versions. Before a save each object is decomposed: it puts aside what the version has
// no place for. After a load it is composed again. The record of a class overrides KvDbObjectImpl::decomposeForSave and
// composeForLoad; whoever saves or loads calls KvDbObject::convertForSave and KvDbObject::composeForLoad.
#pragma once

#include "DbObjectId.h"
#include "Values/NameSuffixCounter.h"
#include <map>

class KvDbHostAppProgressMeter;

// One pass of conversion over a drawing: while it lives the drawing "is converting", and each object is decomposed at
// most once. The meter may be null; it is started, takes a step for each object, and is stopped.
class KvDbConversion {
public:
  KvDbConversion(KvDbDatabase* database, KvDb::SaveType type, KvDbHostAppProgressMeter* meter = nullptr);
  ~KvDbConversion();
  KvDbConversion(const KvDbConversion&) = delete;
  KvDbConversion& operator=(const KvDbConversion&) = delete;

  KvDb::SaveType saveType() const { return m_type; }
  void progressConversionMeter() const;
  // The suffixes that this name has tried so far to become unique in that table.
  KvNameSuffixCounter& suffixCounter(const KvDbObjectId& table, const KvString& name) const {
    return m_suffixes[table][name];
  }

private:
  KvDbDatabase* m_pDatabase;
  KvDb::SaveType m_type;
  KvDbHostAppProgressMeter* m_pMeter;
  const KvDbConversion* m_pOuter;
  mutable std::map<KvDbObjectId, std::map<KvString, KvNameSuffixCounter, KvString::lessnocase>> m_suffixes;
};

// For what has to be converted together with its owner. Nothing happens when the id does not open for write.
void kvdbConvertOwned(const KvDbObjectId& id, KvDb::SaveType type, KvDb::DwgVersion version);
void kvdbComposeOwned(const KvDbObjectId& id, KvDb::SaveType type, KvDb::DwgVersion version);

// For an object that the file has no form for: a proxy takes its place and is decomposed instead.
void kvdbSaveAsProxy(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version);

bool kvdbSavesRoundTrip(const KvDbObject* object); // whether its host wants kept what a version has no place for
