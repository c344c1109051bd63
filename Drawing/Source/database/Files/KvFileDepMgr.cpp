// Counts the files that a drawing uses. Custom classes register theirs through KvDb::FileDependency.
#include "KvFileDepMgr.h"

#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbSymbolTable.h"
#include "FileDependencyList.h"
#include "Plot/DbPlotSettingsImpl.h"
#include "Styles/DbTextStyleTableRecordImpl.h"

namespace {

// Adds one for each use of a file, under its feature and its name as the object stores it. Two
// text styles with the same font file give that file a count of 2. The type of the record selects
// the matching countFilesOf.
class NeededFileCounter {
public:
  explicit NeededFileCounter(KvDbDatabase* database) : m_pDatabase(database) {}

  template<class Record> void countTable(const KvDbObjectId& id) {
    if (const KvSmartPtr<KvDbSymbolTable> table = own<KvDbSymbolTable>(id); !table.isNull())
      for (const KvDbObjectId record : table->ids()) countObject<Record>(record);
  }
  // Serves both dictionaries, because layouts are counted through their KvDbPlotSettings part.
  void countPageSetups(const KvDbObjectId& id) {
    if (const KvDbDictionaryPtr dictionary = own<KvDbDictionary>(id); !dictionary.isNull())
      for (KvDbDictionaryIterator& entry : *dictionary) countObject<KvDbPlotSettings>(entry.objectId());
  }
  KvNeededFiles counts;

private:
  // The tables of a host drawing also contain records of its xrefs, and those of an xref may refer to the host drawing.
  template<class T> KvSmartPtr<T> own(const KvDbObjectId& id) const {
    KvDbObjectPtr object;
    // The result can be ignored: if opening fails, the object stays null, and the callers test for
    // that.
    if (id.originalDatabase() == m_pDatabase) (void)id.openOwnObject(object);
    return T::cast(object);
  }
  template<class T> void countObject(const KvDbObjectId& id) {
    if (const KvSmartPtr<T> object = own<T>(id); !object.isNull()) countFilesOf(object.get());
  }
  void count(const KvChar* feature, const KvString& name) {
    if (!name.isEmpty()) ++counts[{feature, name}];
  }

  void countFilesOf(const KvDbBlockTableRecord* block) {
    if (implOf<KvDbBlockTableRecordImpl>(block)->isXref()) count(kXrefFeature, block->pathName());
  }

  void countFilesOf(const KvDbTextStyleTableRecord* style) {
    const auto* fonts = reading<KvDbTextStyleTableRecordImpl>(style);
    // Fonts that belong to another drawing are left to the list of that drawing.
    if (fonts->fontDrawing() != m_pDatabase) return;
    count(kFontFeature, fonts->neededFontFile(m_pDatabase));
    count(kFontFeature, fonts->neededBigFontFile());
  }

  void countFilesOf(const KvDbPlotSettings* setup) {
    // Only these devices are files.
    if (const KvString device = setup->getPlotCfgName(); device.right(4).iCompare(L".pc3") == 0)
      count(kPlotConfigFeature, device);
    // One page setup can count twice, for its device and for its style sheet.
    count(kPlotStyleFeature, setup->getCurrentStyleSheet());
  }

  KvDbDatabase* m_pDatabase;
};

} // namespace

KvNeededFiles kvdbCountNeededFiles(KvDbDatabase* database) {
  NeededFileCounter counter(database);
  counter.countTable<KvDbBlockTableRecord>(database->getBlockTableId());
  counter.countTable<KvDbTextStyleTableRecord>(database->getTextStyleTableId());
  counter.countPageSetups(database->getLayoutDictionaryId(false));
  counter.countPageSetups(database->getPlotSettingsDictionaryId(false));
  // `counts` is a member of a local object, so without std::move the map would be copied.
  return std::move(counter.counts);
}

// --- custom classes

KvDb::FileDependency& KvDb::FileDependency::operator=(const FileDependency& other) {
  // The counted name and feature are not copied, because they record what this object itself has
  // added to the list. The next subClose compares them with the new values.
  m_fileName = other.m_fileName;
  m_feature = other.m_feature;
  return *this;
}

// Without updateList, the list learns of the new name at the next subClose.
void KvDb::FileDependency::setFileName(const KvString& name, KvDbDatabase* database, bool updateList) {
  m_fileName = name;
  if (updateList) subClose(database);
}

// Brings the list in line with the object by comparing the wanted name with the counted one. After
// a change from a.png to b.png, it releases a.png and adds b.png; closing again without a change
// does nothing. An erased object wants no file, so its reference is released.
void KvDb::FileDependency::subClose(KvDbDatabase* database) {
  const KvString wanted = m_isErased ? KvString() : m_fileName;
  if (!database || (wanted == m_countedName && m_feature == m_countedFeature)) return;
  const KvFileDependencyManagerPtr list = database->fileDependencyManager();
  if (!m_countedName.isEmpty())
    (void)list->releaseByName(m_countedFeature, m_countedName); // the application may have removed the entry
  if (!wanted.isEmpty()) list->addEntry(m_feature, wanted);
  m_countedName = wanted;
  m_countedFeature = m_feature;
}

void KvDb::FileDependency::subErase(bool erasing, KvDbDatabase* database) {
  m_isErased = erasing;
  subClose(database);
}
