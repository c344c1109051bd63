// Damage as broken copies and bad disks cause it: a part of a file is lost. Every object that lay outside of it must be
// in the recovered drawing, or the report must name it as removed.
#pragma once

#include "Database/DbDatabaseState.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbDictionary.h"
#include "DbObjectName.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbRoot/KvHandleTree.h"
#include "DbVXTable.h"
#include <algorithm>
#include <random>
#include <set>
#include <string>

struct Range {
  size_t begin, end;
  bool meets(const Range& other) const { return begin < other.end && other.begin < end; }
};

struct DamagedFile {
  enum Kind { kCutOff, kBlank, kOverwritten, kMissing, kNumKinds };

  // The lost part begins anywhere from `first` on.
  DamagedFile(const std::string& sound, Kind kind, unsigned seed, size_t first = 0) : bytes(sound) {
    constexpr size_t kSector = 4096;
    std::mt19937 random(seed);
    const size_t begin = first + random() % (sound.size() - first);
    lost = {begin, kind == kCutOff ? sound.size() : std::min(begin + kSector, sound.size())};
    const size_t size = lost.end - begin, from = random() % (sound.size() - size + 1);
    switch (kind) {
    case kBlank: bytes.replace(begin, size, size, '\0'); break;
    case kOverwritten: bytes.replace(begin, size, sound, from, size); break;
    default: bytes.erase(begin, size);
    }
  }
  std::string bytes;
  Range lost;
};

inline std::set<KvUInt64> removedIn(const KvDbAuditInfo& audit) { // "(1F)" or "AcDbLine(1F)"
  std::set<KvUInt64> handles;
  for (const KvAuditInfo::Report& report : audit.reports())
    for (const KvString& text : {report.name, report.value}) // the value may be what an object has lost
      if (report.defaultValue == L"Removed" || report.validation == L"Removed")
        handles.insert(std::strtoull(text.mid(text.find(L'(') + 1).toUtf8().c_str(), nullptr, 16));
  return handles;
}

// Tables and records of viewports, which are created again, dictionaries without entries, and anonymous blocks without
// entities, with the markers of these.
inline bool holdsNothing(const KvDbObjectId& id) {
  const KvDbObjectPtr object = id.safeOpenObject();
  const KvDbObjectPtr owner = id->ownerId().openObject();
  KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(object);
  if (block.isNull() && !owner.isNull()) {
    const KvDbBlockTableRecordPtr ofMarker = KvDbBlockTableRecord::cast(owner);
    if (!ofMarker.isNull() && ofMarker->newIterator()->done()) block = ofMarker;
  }
  return object->isKindOf(KvDbSymbolTable::desc()) || object->isKindOf(KvDbVXTableRecord::desc()) ||
         object->isKindOf(KvDbDictionary::desc()) ||
         (!block.isNull() && block->isAnonymous() && block->newIterator()->done());
}

// The objects that the recovery has lost without a word, or that had to come back. `mustComeBack` is asked for each
// that is missing; `isIntact` by its handle.
template<class IsIntact, class MustComeBack>
std::string lostBy(KvDbDatabase* recovered, const KvDbDatabase* sound, const KvDbAuditInfo& audit, IsIntact isIntact,
                   MustComeBack mustComeBack) {
  const std::set<KvUInt64> removed = removedIn(audit);
  std::string lost;
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(sound)->handleTree()); !it.done(); it.next()) {
    const KvDbObjectId id = it.getCurrentObjectId();
    if (id->isObjectEffectivelyErased() || !isIntact(id->handle())) continue;
    if (const KvDbObjectId found = recovered->getKvDbObjectId(id->handle());
        !found.isNull() && !found->isObjectEffectivelyErased())
      continue;
    if (removed.contains(id->handle()) ? mustComeBack(id) : !holdsNothing(id))
      lost += kvDbGetObjectName(id.safeOpenObject()).toUtf8() + " ";
  }
  return lost;
}
