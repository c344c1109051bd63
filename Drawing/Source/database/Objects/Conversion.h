// Conversion of objects for file versions. Before a save, each object is decomposed: data that the version cannot store
// is moved, for example to extended data. After a load, the object is composed again. Implementation objects override
// KvDbObjectImpl::decomposeForSave and composeForLoad; code that saves or loads calls KvDbObject::convertForSave and
// KvDbObject::composeForLoad.
#pragma once

#include "DbObject.h"
#include "Values/NameSuffixCounter.h"
#include <map>
#include <optional>
#include <set>
#include <vector>

class KvDbHostAppProgressMeter;

// One conversion pass over a database. While one lives, isDatabaseConverting() is true, and each object is decomposed
// at most once. The progress meter may be null; otherwise it advances with each object.
class KvDbConversion {
public:
  KvDbConversion(KvDbDatabase* database, KvDb::SaveType type, KvDbHostAppProgressMeter* meter = nullptr);
  ~KvDbConversion();
  KvDbConversion(const KvDbConversion&) = delete;
  KvDbConversion& operator=(const KvDbConversion&) = delete;

  KvDb::SaveType saveType() const { return m_type; }
  void progressConversionMeter() const;
  // Counts the suffixes that have been tried to make this name unique in the table.
  KvNameSuffixCounter& suffixCounter(const KvDbObjectId& table, const KvString& name) const {
    return m_suffixes[table][name];
  }

  // The visual styles to which other objects, or variables, refer. The first call searches the whole drawing.
  const std::set<KvDbStub*>& referencedVisualStyles() const;

  // Names of records whose letters are not in the code page of an old file, with commas between them.
  void noteLostLetters(const KvString& name) const { m_lostNames += (m_lostNames.isEmpty() ? L"" : L", ") + name; }
  const KvString& namesWithLostLetters() const { return m_lostNames; }

private:
  // An application can have objects open whose changes are not recorded. Those of the conversion are, so that they can
  // be taken back.
  void recordChangesOf(const KvDbObjectId& id);

  KvDbDatabase* m_pDatabase;
  KvDb::SaveType m_type;
  KvDbHostAppProgressMeter* m_pMeter;
  const KvDbConversion* m_pOuter;
  mutable std::optional<std::set<KvDbStub*>> m_visualStyles;
  struct Unrecorded : std::vector<KvDbObjectPtr> { // each object as often as its recording was disabled
    ~Unrecorded() {
      for (const KvDbObjectPtr& object : *this) object->disableUndoRecording(true);
    }
  } m_unrecorded;
  mutable KvString m_lostNames;
  mutable std::map<KvDbObjectId, std::map<KvString, KvNameSuffixCounter, KvString::lessnocase>> m_suffixes;
};

// Convert an object that must be converted together with its owner. They do nothing if it cannot be opened for write.
void kvdbConvertOwned(const KvDbObjectId& id, KvDb::SaveType type, KvDb::DwgVersion version);
void kvdbComposeOwned(const KvDbObjectId& id, KvDb::SaveType type, KvDb::DwgVersion version);

// For an object that the file version cannot store: replaces it by a proxy and decomposes that.
void kvdbSaveAsProxy(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version);

bool kvdbSavesRoundTrip(
    const KvDbObject* object); // whether the application wants data kept that a version cannot store
