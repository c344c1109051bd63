#include "DbUndoObjFiler.h"

#include "DbDatabase.h"
#include "Objects/DbObjectImpl.h"
#include <cstring>

namespace {

// What the object changes in itself meanwhile is not recorded: that would write it again, without end.
void write(const KvDbObject* object, KvDbDwgFiler* filer) {
  if (object == object->database()) return object->dwgOut(filer); // its settings are recorded one by one
  const struct Recorded {
    KvDbObjectImpl* impl;
    bool wasRecorded = impl->isBeingRecorded();
    ~Recorded() { impl->setBeingRecorded(wasRecorded); }
  } recorded{KvDbSystemInternals::getImpl(object)};
  recorded.impl->setBeingRecorded(true);
  object->dwgOut(filer);
}

} // namespace

KvDbUndoImage::KvDbUndoImage(const KvDbObject* object) {
  setDatabase(object->database());
  write(object, this);
}

void KvDbUndoImage::copyTo(KvDbDwgFiler* filer) const {
  constexpr KvUInt64 kMost = 1 << 30;
  for (KvUInt64 done = 0, n; done < stream().length(); done += n) {
    n = std::min(stream().length() - done, kMost);
    filer->wrBytes(stream().bytes() + done, static_cast<KvUInt32>(n));
  }
}

bool KvDbObjectState::isEqual(size_t value, const KvDbObjectState& other, size_t otherValue) const {
  const KvUInt32 start = startOf(value), n = startOf(value + 1) - start, otherStart = other.startOf(otherValue);
  return n == other.startOf(otherValue + 1) - otherStart &&
         (n == 0 || std::memcmp(bytes() + start, other.bytes() + otherStart, n) == 0);
}

KvDbObjectState kvdbStateOf(const KvDbObject* object) {
  KvDbUndoObjFiler filer(object->database());
  filer.reserve(32, 256); // most objects are smaller
  write(object, &filer);
  return filer.takeState();
}

namespace {

// Ranges of values in the newer and the older state that correspond to each other.
struct Change {
  size_t newBegin, newEnd, oldBegin, oldEnd;
};

// Moves both ends to the nearest values from which the states agree again. Values may have changed, or some may have
// been added or removed. To limit the search, a long range without agreement counts as changed.
void findAgreement(Change& change, const KvDbObjectState& newer, const KvDbObjectState& older) {
  constexpr size_t kReach = 32;
  const size_t newLeft = newer.numValues() - change.newBegin, oldLeft = older.numValues() - change.oldBegin;
  const auto agree = [&](size_t newAhead, size_t oldAhead) {
    change.newEnd = change.newBegin + newAhead;
    change.oldEnd = change.oldBegin + oldAhead;
    return newAhead < newLeft && oldAhead < oldLeft && newer.isEqual(change.newEnd, older, change.oldEnd);
  };
  for (size_t ahead = 1; ahead <= kReach; ++ahead) {
    if (agree(ahead, ahead)) return;
    for (size_t less = ahead; less-- > 0;)
      if (agree(ahead, less) || agree(less, ahead)) return;
  }
  change.newEnd = change.newBegin + std::min(kReach, newLeft);
  change.oldEnd = change.oldBegin + std::min(kReach, oldLeft);
}

std::vector<Change> changesBetween(const KvDbObjectState& newer, const KvDbObjectState& older) {
  std::vector<Change> changes;
  size_t inNew = 0, inOld = 0;
  while (inNew < newer.numValues() || inOld < older.numValues()) {
    if (inNew < newer.numValues() && inOld < older.numValues() && newer.isEqual(inNew, older, inOld)) {
      ++inNew;
      ++inOld;
      continue;
    }
    Change change{inNew, inNew, inOld, inOld};
    findAgreement(change, newer, older);
    inNew = change.newEnd;
    inOld = change.oldEnd;
    if (!changes.empty() && changes.back().newEnd == change.newBegin && changes.back().oldEnd == change.oldBegin)
      changes.back() = {changes.back().newBegin, change.newEnd, changes.back().oldBegin, change.oldEnd};
    else
      changes.push_back(change);
  }
  return changes;
}

} // namespace

// Format: the size of the newer state, the number of changes, and for each change the number of bytes to copy before
// it, the number of bytes to skip, and the older bytes.
void kvdbWriteDifference(KvDbUndoFiler& filer, const KvDbObjectState& newer, const KvDbObjectState& older) {
  const std::vector<Change> changes = changesBetween(newer, older);
  filer.wrInt32(static_cast<KvInt32>(newer.size()));
  filer.wrInt32(static_cast<KvInt32>(changes.size()));
  KvUInt32 done = 0;
  for (const Change& change : changes) {
    const KvUInt32 begin = newer.startOf(change.newBegin), end = newer.startOf(change.newEnd);
    const KvUInt32 oldBegin = older.startOf(change.oldBegin), oldSize = older.startOf(change.oldEnd) - oldBegin;
    filer.wrInt32(static_cast<KvInt32>(begin - done));
    filer.wrInt32(static_cast<KvInt32>(end - begin));
    filer.wrInt32(static_cast<KvInt32>(oldSize));
    filer.wrBytes(older.bytes() + oldBegin, oldSize);
    done = end;
  }
}

KvDbObjectState kvdbReadDifference(KvDbUndoFiler& filer, const KvDbObjectState& newer) {
  if (static_cast<KvUInt32>(filer.rdInt32()) != newer.size()) throw KvError(eInvalidInput);
  KvDbObjectState older;
  KvUInt32 done = 0;
  for (KvInt32 changes = filer.rdInt32(); changes > 0; --changes) {
    const KvUInt32 kept = static_cast<KvUInt32>(filer.rdInt32()), left = static_cast<KvUInt32>(filer.rdInt32());
    if (kept > newer.size() - done || left > newer.size() - done - kept) throw KvError(eInvalidInput);
    older.putBytes(newer.bytes() + done, kept);
    done += kept + left;
    const KvBinaryData back = kvdbDwgInBytes(&filer);
    older.putBytes(back.getPtr(), back.size());
  }
  older.putBytes(newer.bytes() + done, newer.size() - done);
  return older;
}
