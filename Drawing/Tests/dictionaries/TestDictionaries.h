// A drawing with its named-object dictionary, and streams that stand for filers of every type and version.
#pragma once

#include "../KvTestHost.h"
#include "../values/RecordingFilers.h"
#include "DbDatabaseState.h"
#include "Dictionaries/DbDrawingDictionaries.h"
#include "DbDictionaryWithDefault.h"
#include "DbPlaceHolder.h"
#include "DwgStream.h"
#include "Dictionaries/DbDictionaryImpl.h"

// Gives tests a new database whose named-objects dictionary is open in root, and a drawing-file
// stream in memory with a type and version of the test's choice. The fixture creates the
// dictionary before it opens it. DwgTestFiler keeps object ids in a list beside its bytes; its
// copy writes one object and reads another through the same filer, and reading has to use up just
// what writing left.
class DictionaryTest : public KvTestHost {
protected:
  DictionaryTest() : database(KvDbDatabase::createObject()) {
    KvDbDrawingDictionaries::of(database).createNamedObjectsDictionary();
    root = KvDbDictionaryPtr(open(database->getNamedObjectsDictionaryId()));
  }
  static KvDbObjectPtr open(const KvDbObjectId& id, KvDb::OpenMode mode = KvDb::kForWrite) {
    return id.safeOpenObject(mode, true);
  }
  KvDbObjectId add(const KvString& name) { return root->setAt(name, KvDbPlaceHolder::createObject()); }
  // Joins the names with blanks in the iterator's order, so that a test can compare content and
  // order with one string such as "A B"; an empty dictionary gives "".
  static std::string namesIn(const KvDbDictionary* dictionary, KvRx::DictIterType type = KvRx::kDictById) {
    std::string names;
    for (const auto it = dictionary->newIterator(type); !it->done(); it->next())
      names += (names.empty() ? "" : " ") + it->name().toUtf8();
    return names;
  }

  KvDbDatabasePtr database;
  KvDbDictionaryPtr root;
};

class DwgTestFiler : public KvStaticRxObject<KvDwgR21Stream> {
public:
  DwgTestFiler(KvDbDatabase* database, FilerType type, KvDb::DwgVersion version = KvDb::kDHL_CURRENT, int release = 0)
      : m_pDatabase(database), m_type(type), m_version(version), m_release(release) {}
  FilerType filerType() const override { return m_type; }
  KvDbDatabase* database() const override { return m_pDatabase; }
  KvDb::DwgVersion dwgVersion(KvDb::MaintReleaseVer* release = nullptr) const override {
    if (release) *release = static_cast<KvDb::MaintReleaseVer>(m_release);
    return m_version;
  }
// The four kinds of reference share one list and come back in the order written; reading more ids
// than were written makes at() throw.
#define REFERENCE(Name) /* drawing files keep references apart from the other values */                                \
  KvDbObjectId rd##Name() override { return m_ids.at(m_nextId++); }                                                    \
  void wr##Name(const KvDbObjectId& id) override { m_ids.push_back(id); }
  REFERENCE(SoftOwnershipId)
  REFERENCE(HardOwnershipId)
  REFERENCE(SoftPointerId)
  REFERENCE(HardPointerId)
#undef REFERENCE
  // Writes one object and reads another from what it wrote.
  void copy(const KvDbObject* from, KvDbObject* to) {
    openW(&bytes);
    from->dwgOutFields(this);
    // The position has to be taken before close, as the reader must stop at the same place.
    const KvUInt64 end = tell();
    close();
    openR(&bytes);
    EXPECT_EQ(to->dwgInFields(this), eOk);
    EXPECT_TRUE(tell() == end && m_nextId == m_ids.size()) << "filer " << m_type << ", version " << m_version;
  }
  KvBinaryData bytes;

private:
  KvDbDatabase* m_pDatabase;
  FilerType m_type;
  KvDb::DwgVersion m_version;
  int m_release;
  std::vector<KvDbObjectId> m_ids;
  // Neither this nor m_ids is reset, so a second copy goes on behind the ids of the first.
  size_t m_nextId = 0;
};
