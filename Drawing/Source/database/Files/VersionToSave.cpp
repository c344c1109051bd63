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

// Calls `use` for each object that a file of the drawing contains and for which `isWanted` returns true, until `use`
// returns false. Objects in memory are not opened, to save time.
template<class IsWanted, class Use> void forEachObject(KvDbDatabase* drawing, IsWanted isWanted, Use use) {
  const KvDbPassage passage(drawing);
  drawing->closeInput(); // objects that are only read when they are opened would stay in memory
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing)->handleTree()); !it.done(); it.next()) {
    const KvDbObjectId id = it.getCurrentObjectId();
    if (id->flags(kRedirected | kErasedMask)) continue;
    const bool isInMemory = !id->flags(kResolverMask);
    const KvDbObjectPtr read = isInMemory ? nullptr : id.openObject();
    const auto* object = isInMemory ? static_cast<const KvDbObject*>(id->getObjectPtr()) : read.get();
    if (!object || !isWanted(KvDbSystemInternals::getImpl(object)) || id->isObjectEffectivelyErased()) continue;
    if (!use(object)) return;
  }
}

bool isTransparent(const KvDbObjectImpl* impl) {
  const KvDbEntityPtr entity = impl->isEntity() ? impl->objectId().openObject() : nullptr;
  return !entity.isNull() && entity->transparency().alpha() < 255;
}

} // namespace

KvDb::DwgVersion kvdbVersionToSave(KvDbDatabase* drawing) {
  constexpr KvDb::DwgVersion kNewest = KvDb::kDHL_CURRENT, kWithoutTransparency = KvDb::vAC15;
  const bool hasFile = drawing->originalFileType() == KvDb::kDwg;
  const KvDb::DwgVersion own = hasFile ? drawing->originalFileVersion() : kNewest;
  const bool isDecided = hasFile && (own == kNewest || !KvDbFileFacts::of(drawing).unreadSections.empty());
  if (isDecided || !KvDbDatabaseState::getImpl(drawing)->canBeSaved()) return own;

  const bool areStylesEnough = hasFile && own != kWithoutTransparency;
  bool fitsOwn = false;
  std::map<KvDb::DwgVersion, size_t> entities; // how many fit into each version
  // Wrapped objects also fit newer files, so they count only if the file of the drawing has them.
  const auto needsVersion = [&](KvDbObjectImpl* impl) {
    const KvProxyStuff* stuff = impl->getProxyStuff();
    const bool isWrapped = stuff && stuff->proxyFileVersion && !impl->isEntity();
    return stuff && (!isWrapped || (hasFile && stuff->proxyFileVersion == own));
  };
  forEachObject(drawing, needsVersion, [&](const KvDbObject* object) {
    const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
    for (const KvDb::DwgVersion version : kvdbDwgVersions)
      if (impl->fitsFile(KvDb::kDwg, version)) {
        fitsOwn |= version == own && (areStylesEnough || !isStandardStyle(object));
        entities[version] += impl->isEntity();
      }
    return !fitsOwn;
  });
  if (fitsOwn) return own;
  if (entities[kWithoutTransparency] != 0)
    forEachObject(drawing, isTransparent, [&](const KvDbObject*) { return entities.erase(kWithoutTransparency) == 0; });
  return *std::ranges::max_element(kvdbDwgVersions, {}, [&](KvDb::DwgVersion version) { return entities[version]; });
}
