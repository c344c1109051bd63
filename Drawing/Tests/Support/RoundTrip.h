// Checks for persistent classes: an object must be restored unchanged by every filer.
//
//   for (const Way& way : kAllWays) EXPECT_TRUE(sameObjects(layer, roundTrip(layer, way))) << way;
//   EXPECT_EQ(roundTrip(layer, {Via::kDxf, KvDb::vAC12})->colorIndex(), 3); // this version loses other properties
#pragma once

#include "DbDatabase.h"
#include "DwgTestFiler.h"
#include "Loader.h"
#include "RecordingFilers.h"
#include "ResBuf.h"
#include "Undo/DbUndoObjFiler.h"
#include <algorithm>
#include <functional>
#include <ostream>

enum class Via { kCopy, kUndo, kPage, kDwg, kDxf };

struct Way {
  Via via;
  KvDb::DwgVersion version = KvDb::kDHL_CURRENT; // file version
};
inline constexpr Way kAllWays[] = {{Via::kCopy}, {Via::kUndo}, {Via::kPage}, {Via::kDwg}, {Via::kDxf}};

inline std::ostream& operator<<(std::ostream& out, const Way& way) {
  constexpr const char* kNames[] = {"copy", "undo", "page", "DWG", "DXF"};
  return out << kNames[static_cast<int>(way.via)] << " filer, version " << way.version;
}

namespace ways {

struct MemoryFiler : KvDbUndoObjFiler {
  MemoryFiler(KvDbDatabase* database, FilerType purpose) : KvDbUndoObjFiler(database), type(purpose) {}
  FilerType filerType() const override { return type; }
  FilerType type;
};

inline void throughMemory(const KvDbObject* from, KvDbObject* to, KvDbFiler::FilerType type) {
  MemoryFiler filer(from->database(), type);
  from->dwgOut(&filer);
  EXPECT_EQ(to->dwgIn(&filer), eOk);
  const KvUInt64 read = filer.tell();
  EXPECT_EQ(read, filer.takeState().size()) << "not all was read";
}

using Step = std::function<void()>; // called between writing and reading

inline void throughDwg(const KvDbObject* from, KvDbObject* to, KvDb::DwgVersion version, const Step& between = {}) {
  Loader loader(from->database());
  loader.version = version;
  DwgTestFiler file(from->database(), KvDbFiler::kFileFiler, version,
                    version == KvDb::kDHL_CURRENT ? KvDb::kMReleaseCurrent : KvDb::kMRelease0);
  file.setController(&loader);
  file.write(from);
  if (between) between();
  EXPECT_EQ(file.read(to), eOk);
  EXPECT_TRUE(file.isAllRead());
}

// Does not call dxfOut, which writes an object only once per save, followed by all objects that it owns.
inline void throughDxf(const KvDbObject* from, KvDbObject* to, KvDb::DwgVersion version, const Step& between = {}) {
  DxfLoader loader(from->database());
  KvStaticRxObject<RecordingDxfFiler> file;
  file.tape.version = loader.version = version;
  file.tape.database = from->database();
  file.tape.controller = &loader;
  version > KvDb::vAC12 ? from->dxfOutFields(&file) : from->dxfOutFields_R12(&file);
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(from);
  if (impl->hasXData(version, KvDbFiler::kFileFiler)) impl->dxfOutXData(&file);
  const bool looksAhead = impl->isEntity() && impl->entContainer(); // reading continues with owned entities
  if (looksAhead) file.wrName(0, L"ENDSEC");
  if (between) between();
  EXPECT_EQ(to->dxfIn(&file), eOk);
  if (looksAhead) file.nextItem();
  EXPECT_TRUE(file.tape.isAtEnd()) << "not read: group " << file.tape.nextCode() << " of " << file.tape.text();
  loader.resolve(&file);
}

} // namespace ways

// Writes `object`, including extended data, and returns a new object of the same class that has read the data. It is
// open for write. If `object` has an id, the new one has an id in the same drawing, but is not in the list of its
// owner. The test fails if reading fails or does not consume all data.
template<class T> KvSmartPtr<T> roundTrip(const KvSmartPtr<T>& object, const Way& way) {
  const KvSmartPtr<T> read = object->isA()->create();
  if (object->isDBRO()) object->database()->addKvDbObject(read);
  switch (way.via) {
  case Via::kCopy: ways::throughMemory(object, read, KvDbFiler::kCopyFiler); break;
  case Via::kUndo: ways::throughMemory(object, read, KvDbFiler::kUndoFiler); break;
  case Via::kPage: ways::throughMemory(object, read, KvDbFiler::kPageFiler); break;
  case Via::kDwg: ways::throughDwg(object, read, way.version); break;
  case Via::kDxf: ways::throughDxf(object, read, way.version); break;
  }
  return read;
}

// Compares the classes, the extended data and the fields that a copy filer gets, bit by bit, but not the ids and
// owners. A field that is missing in dwgOutFields is not compared, so each class also needs a test of its getters.
inline testing::AssertionResult sameObjects(const KvDbObject* a, const KvDbObject* b) {
  if (a->isA() != b->isA()) return testing::AssertionFailure() << "the classes differ";
  const auto fieldsOf = [](const KvDbObject* object) {
    ways::MemoryFiler filer(object->database(), KvDbFiler::kCopyFiler);
    object->dwgOutFields(&filer);
    return filer.takeState();
  };
  const KvDbObjectState first = fieldsOf(a), second = fieldsOf(b);
  for (size_t i = 0; i < std::max(first.numValues(), second.numValues()); ++i) {
    const auto bytes = [i](const KvDbObjectState& state) {
      return testing::PrintToString(
          std::vector<int>(state.bytes() + state.startOf(i), state.bytes() + state.startOf(i + 1)));
    };
    if (i >= std::min(first.numValues(), second.numValues()) || !first.isEqual(i, second, i))
      return testing::AssertionFailure() << "value " << i << " of " << first.numValues() << " has the bytes "
                                         << bytes(first) << " and " << bytes(second);
  }
  if (!kvdbCompareRbChains(a->xData(), b->xData())) return testing::AssertionFailure() << "the extended data differ";
  return testing::AssertionSuccess();
}
