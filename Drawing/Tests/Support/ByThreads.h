// Loads DWG files with one thread and with several, and compares what comes of it.
#pragma once

#include "Database/DbDatabaseState.h"
#include "DbIO/Dwg/DwgWorkers.h"
#include "DbRoot/KvHandleTree.h"
#include "DwgFiles.h"
#include "Files/DbFileFacts.h"
#include "HostServices.h"
#include "SameDrawings.h"

// Applies to the current setting for as long as the object lives, and restores it also when
// loading throws.
struct UseThreads { // also for small files
  explicit UseThreads(unsigned threads) { KvDwgThreading::current() = {threads, 0}; }
  ~UseThreads() { KvDwgThreading::current() = before; }
  // Initialised before the body of the constructor runs, so it holds the setting that was in force
  // until then.
  const KvDwgThreading before = KvDwgThreading::current();
};

struct LoadOutcome {
  // One load with all its visible results. A KvError becomes text, so that two failures can be
  // compared; other exceptions pass through.
  template<class Services> LoadOutcome(Services& services, const std::string& bytes, unsigned threads) {
    const UseThreads use(threads);
    services.warnings.clear();
    try {
      drawing = services.readFile(streamOf(bytes).get());
    } catch (const KvError& error) {
      failure = error.description().toUtf8();
    }
    // Moves the warnings out and leaves the services with an empty list for the next load.
    warnings = std::exchange(services.warnings, {});
  }
  KvDbDatabasePtr drawing; // null if loading has failed
  std::string failure;
  std::vector<std::pair<std::string, KvString>> warnings;
};

// Compares the bytes of all objects in two files.
inline testing::AssertionResult haveSameRecords(const std::string& first, const std::string& second) {
  const auto ours = FileParts(first).records, theirs = FileParts(second).records;
  std::ostringstream differing;
  // Finds objects that are missing or different in the second file. Those that only the second has
  // show up through the sizes, so both conditions below are needed.
  for (const auto& [handle, record] : ours)
    if (const auto other = theirs.find(handle); other == theirs.end() || other->second != record)
      differing << " " << std::hex << handle;
  if (ours.size() == theirs.size() && differing.str().empty()) return testing::AssertionSuccess();
  return testing::AssertionFailure() << ours.size() << " | " << theirs.size()
                                     << " objects; different:" << differing.str();
}
// Both are saved in the version of the first drawing's file, since different versions would give
// different bytes. Throws a KvError if a drawing cannot be saved.
inline testing::AssertionResult haveSameRecords(const KvDbDatabasePtr& first, const KvDbDatabasePtr& second) {
  const KvDbWriteOptions form{KvDb::kDwg, first->originalFileVersion()};
  return haveSameRecords(fileOf(first, form), fileOf(second, form));
}

// Compares the marks and owners of all ids, and what a later save in place needs to know of the file. Workers also read
// objects that nobody owns, which may refer to applications.
inline testing::AssertionResult areMarkedAlike(const KvDbDatabase* first, const KvDbDatabase* second) {
  const auto marksOf = [](const KvDbDatabase* drawing) {
    std::vector<std::array<KvUInt64, 3>> marks;
    // Two rows ahead of the ids if the drawing knows its file; the last number of the second row
    // is zero. If only one drawing knows its file, the rows no longer match and the comparison
    // fails.
    if (const auto& file = KvDbFileFacts::of(drawing).savedFile)
      marks = {{file->gaps, file->records, file->unused}, {file->firstNewHandle, file->hasLostReferences}};
    for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing)->handleTree()); !it.done(); it.next()) {
      const KvDbObjectId id = it.getCurrentObjectId();
      // The flag for references from extended data is masked out, because it depends on which
      // ownerless objects were read.
      marks.push_back({id.getHandle(), id->flags(~KvUInt32(kReferredToByXData)), id->ownerId().getHandle()});
    }
    return marks;
  };
  const auto ours = marksOf(first), theirs = marksOf(second);
  if (ours == theirs) return testing::AssertionSuccess();
  const auto [mine, other] = std::ranges::mismatch(ours, theirs);
  // If one list is the beginning of the other, one iterator is at its end and must not be
  // dereferenced; then only the counts are reported.
  if (mine == ours.end() || other == theirs.end())
    return testing::AssertionFailure() << ours.size() << " | " << theirs.size() << " ids";
  return testing::AssertionFailure() << "first difference: " << testing::PrintToString(*mine) << " | "
                                     << testing::PrintToString(*other);
}

template<class Services> testing::AssertionResult loadsAlikeByThreads(Services& services, const std::string& bytes) {
  // The load with one thread is the measure for the one with eight. Both run one after the other,
  // since they share the services.
  const LoadOutcome alone(services, bytes, 1), together(services, bytes, 8);
  if (alone.failure != together.failure)
    return testing::AssertionFailure() << "one thread: " << alone.failure << "\n  eight: " << together.failure;
  if (alone.warnings != together.warnings)
    return testing::AssertionFailure() << alone.warnings.size() << " | " << together.warnings.size() << " warnings";
  // Both have failed with the same message and the same warnings, so there is nothing left to
  // compare.
  if (alone.drawing.isNull()) return testing::AssertionSuccess();
  if (const auto marked = areMarkedAlike(alone.drawing, together.drawing); !marked) return marked;
  try {
    // Saving comes last, after the marks have been compared. If it throws, the drawings are
    // compared without files.
    return haveSameRecords(alone.drawing, together.drawing);
  } catch (const KvError&) { // a damaged drawing that cannot be saved
    return sameDrawings(alone.drawing, together.drawing);
  }
}
