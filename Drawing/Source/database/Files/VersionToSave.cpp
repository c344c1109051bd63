#include "VersionToSave.h"

#include "Classes/UnreadData.h"
#include "Database/DbDatabaseState.h"
#include "DbEntity.h"
#include "DbFileFacts.h"
#include "DbRoot/KvHandleTree.h"
#include "Paging/DbPager.h"
#include <algorithm>
#include <map>

namespace {

// Each drawing has such styles, so inserting it elsewhere brings them along.
bool isStandardStyle(const KvDbObject* object) {
  constexpr const KvChar* kClasses[] = {L"AcDbTableStyle", L"AcDbCellStyleMap", L"AcDbMLeaderStyle",
                                        L"AcDbDetailViewStyle", L"AcDbSectionViewStyle"};
  const KvRxClass* represented = kvdbRepresentedClass(object);
  const KvString name = (represented ? represented : object->isA())->name();
  return std::ranges::any_of(kClasses, [&](const KvChar* each) { return name == each; });
}

bool isTransparent(const KvDbObject* object) {
  const bool isEntity = KvDbSystemInternals::getImpl(object)->isEntity();
  return isEntity && static_cast<const KvDbEntity*>(object)->transparency().alpha() < 255;
}

// Calls `use` for each object that a file of the drawing contains, until it returns false.
template<class Use> void forEachObject(KvDbDatabase* drawing, Use use) {
  const KvDbPassage passage(drawing);
  drawing->closeInput(); // objects that are only read when they are opened would stay in memory
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing)->handleTree()); !it.done(); it.next()) {
    const KvDbObjectId id = it.getCurrentObjectId();
    const bool isInFile = !id->flags(kRedirected) && !id->isObjectEffectivelyErased();
    if (const KvDbObjectPtr object = isInFile ? id.openObject() : nullptr; !object.isNull() && !use(object)) return;
  }
}

} // namespace

KvDb::DwgVersion kvdbVersionToSave(KvDbDatabase* drawing) {
  constexpr KvDb::DwgVersion kNewest = KvDb::kDHL_CURRENT, kWithoutTransparency = KvDb::vAC15;
  const bool hasFile = drawing->originalFileType() == KvDb::kDwg;
  const KvDb::DwgVersion own = hasFile ? drawing->originalFileVersion() : kNewest;
  const bool isDecided = hasFile && (own == kNewest || !KvDbFileFacts::of(drawing).unreadSections.empty());
  if (isDecided || !KvDbDatabaseState::getImpl(drawing)->canBeSaved()) return own;

  const bool areStylesEnough = hasFile && own != kWithoutTransparency;
  bool fitsOwn = false, hasTransparency = false;
  std::map<KvDb::DwgVersion, size_t> entities; // how many fit into each version
  forEachObject(drawing, [&](const KvDbObject* object) {
    KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
    hasTransparency |= isTransparent(object);
    if (!impl->getProxyStuff()) return true;
    for (const KvDb::DwgVersion version : kvdbDwgVersions)
      if (impl->fitsFile(KvDb::kDwg, version)) {
        fitsOwn |= version == own && (areStylesEnough || !isStandardStyle(object));
        entities[version] += impl->isEntity();
      }
    return !fitsOwn;
  });
  if (fitsOwn) return own;
  if (hasTransparency) entities.erase(kWithoutTransparency);
  return *std::ranges::max_element(kvdbDwgVersions, {}, [&](KvDb::DwgVersion version) { return entities[version]; });
}
