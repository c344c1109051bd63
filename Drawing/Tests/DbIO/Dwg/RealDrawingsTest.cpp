// DWG files that other programs wrote: they open, and our saves of them contain the same objects, bit for bit except
// for the differences that are listed here.
#include "RealDrawings.h"

#include "StoredObjects.h"
#include <set>

namespace {

TEST_F(RealDrawings, openWholeAndPartially) {
  for (const RealDrawing& drawing : all(".dwg"))
    for (const bool partial : {false, true}) {
      SCOPED_TRACE(drawing.name + (partial ? ", partially" : ""));
      try {
        const KvDbDatabasePtr database = services.readFile(streamOf(drawing.bytes()).get(), false, partial);
        EXPECT_EQ(database->isPartiallyOpened(), partial);
        database->closeInput();
      } catch (const KvError& error) {
        ADD_FAILURE() << error.description().toUtf8();
      }
    }
}

// --- comparing the objects of two files

struct Files {
  const StoredObjects &original, &saved;

  bool areBoth(KvUInt64 handle) const { return original.contains(handle) && saved.contains(handle); }
  // References to objects that only one of the files has do not count.
  std::vector<StoredObject::Reference> shared(const StoredObject& object, bool isSorted = false) const {
    std::vector<StoredObject::Reference> result;
    for (const auto& each : object.references)
      if (areBoth(each.handle)) result.push_back(each);
    if (isSorted) std::ranges::sort(result, {}, [](const auto& each) { return std::pair(each.handle, each.code); });
    return result;
  }
  std::vector<KvUInt64> sharedReactors(const StoredObject& object) const {
    std::vector<KvUInt64> result = object.reactors;
    std::erase_if(result, [this](KvUInt64 handle) { return !areBoth(handle); });
    return result;
  }
};

struct Pair {
  const Files& files;
  const StoredObject &first, &second;

  bool is(const char* className) const { return first.className == className; }
  bool haveSameFields() const { return first.fields == second.fields && first.texts == second.texts; }
  bool haveSameReferences() const { return files.shared(first) == files.shared(second); }
  bool referToTheSame() const { return files.shared(first, true) == files.shared(second, true); }
  bool refersToNoMore() const { // the second one
    return std::ranges::includes(files.shared(first, true), files.shared(second, true), {}, &keyOf, &keyOf);
  }
  // All differences lie within so many bits.
  bool differWithin(size_t bits) const {
    if (first.fields.size() != second.fields.size() || first.texts != second.texts) return false;
    const auto start = std::ranges::mismatch(first.fields, second.fields).in1 - first.fields.begin();
    const auto end =
        first.fields.rend() - std::mismatch(first.fields.rbegin(), first.fields.rend(), second.fields.rbegin()).first;
    return end - start <= std::ptrdiff_t(bits);
  }

private:
  static std::pair<KvUInt64, int> keyOf(const StoredObject::Reference& each) { return {each.handle, each.code}; }
};

// The index beside the true colour of an entity: two bits, the index, a byte that begins with a set bit.
bool differInColourIndex(const Pair& pair) {
  std::string first = pair.first.fields, second = pair.second.fields;
  const size_t start = pair.files.original.hasStoredDataFlag() ? 3 : 2;
  if (!pair.first.isEntity || first.size() < start + 16 || first[start + 8] != '1') return false;
  return first.replace(start, 8, "") == second.replace(start, 8, "") && pair.haveSameReferences();
}

const struct {
  const char* reason;
  bool (*explains)(const Pair&);
} kDifferences[] = {
    {"an object refers to others that are left out or new",
     [](const Pair& p) { return p.haveSameFields() && p.haveSameReferences(); }},
    {"tables have no empty entries, and the second list of the dimension styles is not used",
     [](const Pair& p) { return p.first.className.ends_with("Table") && p.refersToNoMore(); }},
    {"draw orders are sorted", [](const Pair& p) { return p.is("AcDbSortentsTable") && p.referToTheSame(); }},
    {"the references to a block are sorted, and those of tables are not among them",
     [](const Pair& p) {
       return p.is("AcDbBlockTableRecord") && p.first.texts == p.second.texts && p.refersToNoMore();
     }},
    {"anonymous blocks are numbered anew",
     [](const Pair& p) { return p.is("AcDbBlockBegin") && p.haveSameReferences(); }},
    {"dictionaries have no entries for objects that are left out, and anonymous groups are numbered anew",
     [](const Pair& p) { return p.is("AcDbDictionary") && p.haveSameReferences(); }},
    {"the index beside a true colour is the nearest one", &differInColourIndex},
    {"block references have their position in world coordinates, which are rounded",
     [](const Pair& p) { return p.is("AcDbBlockReference") && p.haveSameReferences() && p.differWithin(200); }},
    {"a normal that is the z axis takes one bit",
     [](const Pair& p) {
       const size_t rest = p.second.fields.size() - 1;
       return p.first.fields == p.second.fields.substr(0, rest) + "0101001" && p.haveSameReferences();
     }},
    {"xrecords of old versions have texts in the code page of the machine",
     [](const Pair& p) { return p.is("AcDbXrecord") && !p.files.saved.hasTextsApart() && p.haveSameReferences(); }},
    {"a layout lists its viewports", [](const Pair& p) { return p.is("AcDbLayout"); }},
};

const struct {
  const char* reason;
  bool (*explains)(const Files&, KvUInt64 handle, const StoredObject& object, KvUInt64 owner);
} kLeftOut[] = {
    {"nobody owns it", [](const Files&, KvUInt64, const StoredObject&, KvUInt64 owner) { return owner == 0; }},
    {"its owner is left out",
     [](const Files& f, KvUInt64, const StoredObject&, KvUInt64 owner) { return !f.saved.contains(owner); }},
    {"an anonymous block that nothing refers to",
     [](const Files& f, KvUInt64, const StoredObject& object, KvUInt64) {
       return object.className == "AcDbBlockTableRecord" && f.original.isAnonymous(object);
     }},
    {"an extension dictionary without entries",
     [](const Files&, KvUInt64, const StoredObject& object, KvUInt64) {
       return object.className == "AcDbDictionary" && object.references.size() == 1;
     }},
    {"data in a form for older versions, which their object has taken over",
     [](const Files&, KvUInt64, const StoredObject& object, KvUInt64) {
       return object.className == "AcDbDictionary" || object.className == "AcDbXrecord";
     }},
    {"variables", [](const Files&, KvUInt64, const StoredObject& object,
                     KvUInt64) { return object.className == "AcDbDictionaryVar"; }},
};

const char* reasonFor(const Pair& pair) {
  for (const auto& each : kDifferences)
    if (each.explains(pair)) return each.reason;
  return nullptr;
}

const char* reasonForLeavingOut(const Files& files, KvUInt64 handle, const StoredObject& object, KvUInt64 owner) {
  for (const auto& each : kLeftOut)
    if (each.explains(files, handle, object, owner)) return each.reason;
  return nullptr;
}

TEST_F(RealDrawings, keepTheirObjectsInTheirOwnVersion) {
  std::map<std::string, int> counts;
  size_t same = 0, total = 0;
  for (const RealDrawing& drawing : all(".dwg")) {
    SCOPED_TRACE(drawing.name);
    const std::string bytes = drawing.bytes();
    const KvDbDatabasePtr database = services.readFile(streamOf(bytes).get());
    const StoredObjects original(bytes, database),
        saved(fileOf(database, {KvDb::kDwg, database->originalFileVersion()}), database);
    EXPECT_EQ(services.warnings.size(), 0u);
    services.warnings.clear();
    const Files files{original, saved};
    std::map<KvUInt64, KvUInt64> owners = original.owners();
    for (const auto& [handle, object] : original) {
      ++total;
      const auto partner = saved.find(handle);
      const bool isLeftOut = partner == saved.end();
      if (!isLeftOut && object == partner->second) {
        ++same;
        continue;
      }
      const char* const reason = isLeftOut ? reasonForLeavingOut(files, handle, object, owners[handle])
                                           : reasonFor({files, object, partner->second});
      if (reason)
        counts[reason]++;
      else
        ADD_FAILURE() << object.className << " " << KvDbHandle(handle).ascii().toUtf8()
                      << (isLeftOut ? " is missing" : " differs");
    }
  }
  for (const auto& [reason, n] : counts) std::cout << n << " " << reason << "\n";
  std::cout << same << " of " << total << "\n";
}

} // namespace
