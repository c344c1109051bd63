// What every persistent class is asked: does it come back from each filer as it was?
//
//   for (const Way& way : kAllWays) EXPECT_TRUE(sameObjects(layer, roundTrip(layer, way))) << way;
//   EXPECT_EQ(roundTrip(layer, {Via::kDxf, KvDb::vAC12})->colorIndex(), 3); // a version that loses something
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
  KvDb::DwgVersion version = KvDb::kDHL_CURRENT; // of files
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

using Step = std::function<void()>; // between writing and reading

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

// Not by dxfOut, which writes an object only once a save, and all that it owns behind it.
inline void throughDxf(const KvDbObject* from, KvDbObject* to, KvDb::DwgVersion version, const Step& between = {}) {
  DxfLoader loader(from->database());
  KvStaticRxObject<RecordingDxfFiler> file;
  file.tape.version = loader.version = version;
  file.tape.database = from->database();
  file.tape.controller = &loader;
  version > KvDb::vAC12 ? from->dxfOutFields(&file) : from->dxfOutFields_R12(&file);
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(from);
  if (impl->hasXData(version, KvDbFiler::kFileFiler)) impl->dxfOutXData(&file);
  const bool looksAhead = impl->isEntity() && impl->entContainer(); // for the entities that it owns
  if (looksAhead) file.wrName(0, L"ENDSEC");
  if (between) between();
  EXPECT_EQ(to->dxfIn(&file), eOk);
  if (looksAhead) file.nextItem();
  EXPECT_TRUE(file.tape.isAtEnd()) << "not read: group " << file.tape.nextCode() << " of " << file.tape.text();
  loader.resolve(&file);
}

} // namespace ways

// A new object of the same class, open for write, that has read what `object` wrote: fields and extended data. It has
// an id in the same drawing, if the object has one, and its owner does not list it. The test fails when the reader
// refuses, or leaves something unread.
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

// Same class, same extended data, and the same fields bit by bit as a copy files them: without id and owner. A field
// that dwgOutFields forgets is not seen, so ask the getters once as well.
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
