// A drawing with its named-object dictionary, and streams that simulate all types and versions of filers.
#pragma once

#include "Database/DbDatabaseState.h"
#include "Dictionaries/DbDrawingDictionaries.h"
#include "KvTestHost.h"
#include "RecordingFilers.h"
#include "DbDictionaryWithDefault.h"
#include "DbPlaceHolder.h"
#include "DwgTestFiler.h"
#include "Dictionaries/DbDictionaryImpl.h"

class DictionaryTest : public KvTestHost {
protected:
  // A new database has no named-object dictionary, so it is made before root can be opened.
  DictionaryTest() : database(KvDbDatabase::createObject()) {
    KvDbDrawingDictionaries::of(database).createNamedObjectsDictionary();
    root = KvDbDictionaryPtr(open(database->getNamedObjectsDictionaryId()));
  }
  static KvDbObjectPtr open(const KvDbObjectId& id, KvDb::OpenMode mode = KvDb::kForWrite) {
    return id.safeOpenObject(mode, true);
  }
  // A name already in use passes to the new placeholder, and the object that had it is erased.
  KvDbObjectId add(const KvString& name) { return root->setAt(name, KvDbPlaceHolder::createObject()); }
  static std::string namesIn(const KvDbDictionary* dictionary, KvRx::DictIterType type = KvRx::kDictById) {
    std::string names;
    for (const auto it = dictionary->newIterator(type); !it->done(); it->next())
      names += (names.empty() ? "" : " ") + it->name().toUtf8();
    return names;
  }

  // Declared before root, so that root is let go first when the fixture ends.
  KvDbDatabasePtr database;
  KvDbDictionaryPtr root;
};
