// DWG files that other programs wrote: they open, and our saves of them contain the same objects, bit for bit except
// for the differences that are listed here.
#include "RealDrawings.h"

#include "StoredObjects.h"

namespace {

TEST_F(RealDrawings, openWholeAndPartially) {
  for (const RealDrawing& drawing : all(".dwg"))
    for (const bool partial : {false, true}) {
      // The trace names the drawing and the mode, because one failing expectation in this double
      // loop would not tell which file it came from.
      SCOPED_TRACE(drawing.name + (partial ? ", partially" : ""));
      // An error is turned into a failure of this one drawing and mode, so the loop goes on with
      // the others. An error from closeInput counts as well, since it is called inside the try
      // block.
      try {
        const KvDbDatabasePtr database = services.readFile(streamOf(drawing.bytes()).get(), false, partial);
        EXPECT_EQ(database->isPartiallyOpened(), partial);
        database->closeInput();
      } catch (const KvError& error) {
        ADD_FAILURE() << error.description().toUtf8();
      }
    }
}

// Creates an empty object for the type number of a record, lets the reader fill it, and then
// demands that nothing is left of the data, the texts and the references. A class that reads one
// field too few shows up here, even if the values it has read look plausible.
TEST_F(RealDrawings, haveObjectsThatAreReadExactlyToTheirEnd) {
  for (const RealDrawing& drawing : all(".dwg")) {
    SCOPED_TRACE(drawing.name);
    const std::string bytes = drawing.bytes();
    const KvDbDatabasePtr database = services.readFile(streamOf(bytes).get());
    const FileParts file(bytes);
    KvStaticRxObject<KvDbFilerController> controller;
    // The reader works with the database, the version and the maintenance number of its
    // controller, so all three are set before the first record is opened.
    controller.setDatabase(database);
    controller.setDwgVer(file.head.version);
    controller.setMaintVer(file.head.maintenance);
    KvDwgFileReader reader(controller, ~KvUInt64(0));
    for (const auto& [handle, record] : file.records) {
      const KvDwgRecordHead head = file.headOf(record);
      if (!StoredObjects::classOf(head.type, database)) continue; // remains of an object that nobody knows
      const KvDbObjectPtr object = controller.getObjectClass(head.type).create();
      // The object gets an id at the hand seed and not at the handle in its record, because that
      // handle belongs to the object that readFile has loaded already.
      database->getKvDbObjectId(database->handseed(), true)->bindObject(object);
      reader.openRecord(head, record);
      // Other results are not skipped: the expectation below then decides by what is left of the
      // record.
      if (reader.readObject(object, head.type) == eWasErased) continue;
      EXPECT_TRUE(reader.isEof() && !reader.hasTextsLeft() && !reader.hasReferencesLeft())
          << object->isA()->name().toUtf8() << " " << KvDbHandle(handle).ascii().toUtf8();
    }
  }
}

// Data that are not interpreted depend on these numbers.
TEST_F(RealDrawings, keepTheirMaintenanceNumberAndTheVersionsOfTheirClasses) {
  for (const RealDrawing& drawing : all(".dwg")) {
    SCOPED_TRACE(drawing.name);
    const KvDbDatabasePtr first = services.readFile(streamOf(drawing.bytes()).get());
    // The drawing is written in the version it came in and read again, so that no conversion to
    // another version can change the numbers.
    const KvDbDatabasePtr second = throughFile(first, {KvDb::kDwg, first->originalFileVersion()});
    KvDb::MaintReleaseVer ofFirst, ofSecond;
    first->originalFileVersion(&ofFirst);
    second->originalFileVersion(&ofSecond);
    EXPECT_EQ(ofFirst, ofSecond);
    if (first->originalFileVersion() <= KvDb::vAC15) continue; // their classes have no versions
    const KvDbDrawingClasses& classes = KvDbDrawingClasses::of(first);
    // Numbers from 500 on belong to the classes that a file lists itself. With a classCount of 3
    // the loop visits 500, 501 and 502.
    for (int number = 500; number < 500 + int(classes.classCount()); ++number) {
      const KvRxClass *cls = classes.classAt(number), *saved = KvDbDrawingClasses::of(second).classAt(number);
      if (!cls) continue;
      // This has to be an ASSERT, because the next statement dereferences the saved class.
      ASSERT_TRUE(saved) << cls->name().toUtf8();
      // getClassVersion returns the version and stores the maintenance number behind its pointer.
      // The && makes sure that both calls are done before the two numbers are compared. The
      // variables are the ones used above for the files, whose values are no longer needed.
      EXPECT_TRUE(cls->getClassVersion(&ofFirst) == saved->getClassVersion(&ofSecond) && ofFirst == ofSecond)
          << cls->name().toUtf8();
    }
  }
}

// --- comparing the objects of two files

struct Files {
  // Only references are held, so both sets of objects must outlive this struct and each Pair or
  // LeftOut that is made from it.
  const StoredObjects &original, &saved;

  bool areBoth(KvUInt64 handle) const { return original.contains(handle) && saved.contains(handle); }
  // References to objects that only one of the files has do not count.
  std::vector<StoredObject::Reference> shared(const StoredObject& object, bool isSorted = false) const {
    std::vector<StoredObject::Reference> result;
    for (const auto& each : object.references)
      if (areBoth(each.handle)) result.push_back(each);
    // std::ranges::includes needs both of its ranges sorted. Without sorting, the order in the
    // record is kept, and a changed order counts as a difference.
    if (isSorted) std::ranges::sort(result);
    return result;
  }
  // The order of the remaining reactors still counts. If B is missing in one file, the reactors A,
  // B, C become A, C on both sides and compare equal.
  std::vector<KvUInt64> sharedReactors(const StoredObject& object) const {
    std::vector<KvUInt64> result = object.reactors;
    std::erase_if(result, [this](KvUInt64 handle) { return !areBoth(handle); });
    return result;
  }
};

struct Pair { // an object in both files
  const Files& files;
  const StoredObject &first, &second;

  bool is(const char* className) const { return first.className == className; }
  bool haveSameFields() const { return first.fields == second.fields && first.texts == second.texts; }
  bool haveSameReferences() const { return files.shared(first) == files.shared(second); }
  // Repeated references are counted: 5, 7, 7 includes 5, 7, but 5, 7 does not include 7, 7. So the
  // saved object may have lost references or have them in another order, but it cannot have gained
  // one to an object that both files have.
  bool secondRefersToNoMore() const {
    return std::ranges::includes(files.shared(first, true), files.shared(second, true));
  }

  // What all objects have. AC1015 files have other type numbers for some classes. Up to AC1018, texts in extended data
  // are in the code page of the machine. A colour takes its names out of its extended data.
  bool haveSameFrame() const {
    // Two different extension dictionaries are accepted only if neither of them exists in both
    // files. A dictionary that both files have can therefore not be exchanged or dropped
    // unnoticed.
    const bool isExtensionReplaced = !files.areBoth(first.extension) && !files.areBoth(second.extension);
    // A text in another code page changes bytes but not their number here, so for such files equal
    // length has to do.
    const bool hasOtherTexts = !files.saved.hasTextsApart() && first.before.size() == second.before.size();
    return first.className == second.className && first.owner == second.owner &&
           (first.extension == second.extension || isExtensionReplaced) &&
           files.sharedReactors(first) == files.sharedReactors(second) &&
           (first.before == second.before || hasOtherTexts || is("AcDbColor"));
  }
};

// Two bits, the index, and a byte whose first bit says that a true colour follows.
bool differInColourIndex(const Pair& pair) {
  // These are copies, because the index is cut out of them below.
  std::string first = pair.first.fields, second = pair.second.fields;
  // The fields are a string with one character, 0 or 1, for each bit. With the stored data flag
  // the index takes the characters 3 to 10, and character 11 must be 1; without it these are 2 to
  // 9 and 10.
  const size_t index = pair.files.original.hasStoredDataFlag() ? 3 : 2, size = 8;
  // The bit behind the index is tested before replace removes the index, since the later bits move
  // forward by 8 then. What remains of both strings must be equal, so nothing but the index may
  // differ.
  return pair.first.isEntity && first.size() > index + size && first[index + size] == '1' &&
         first.replace(index, size, "") == second.replace(index, size, "") && pair.haveSameReferences();
}

// A thickness of 0 and a normal that is the z axis take one bit, but some programs write their numbers.
bool differInFormOfDefault(const Pair& pair) {
  // The short form starts with 1 and both long forms start with 0, so the first bit that differs
  // is where the form begins.
  const std::string &first = pair.first.fields, &second = pair.second.fields;
  const auto place = size_t(std::ranges::mismatch(first, second).in1 - first.begin());
  // Puts the short form in place of the numbers and compares the whole string, so a second
  // difference further on is not accepted. With 110100 and 1110 the place is 2, the bits there are
  // 010, and 11 + 1 + 0 gives the second string.
  const auto isReplaced = [&](const std::string& numbers) {
    return first.compare(place, numbers.size(), numbers) == 0 &&
           first.substr(0, place) + "1" + first.substr(place + numbers.size()) == second;
  };
  // After the leading 0, the bits 10 stand for 0.0 and 01 for 1.0. So 010 is a thickness of 0, and
  // 0101001 is the normal (0, 0, 1).
  return pair.haveSameReferences() && pair.first.texts == pair.second.texts &&
         (isReplaced("010") || isReplaced("0101001"));
}

// The reason is there for people who read the list; isExplained calls explains and nothing else.
struct Difference {
  const char* reason;
  bool (*explains)(const Pair&);
};
// These are asked only about pairs that haveSameFrame has accepted. One entry must explain the
// pair alone: two entries that each cover a part of the difference do not add up.
const Difference kDifferences[] = {
    {"refers to objects that are left out or new",
     [](const Pair& p) { return p.haveSameFields() && p.haveSameReferences(); }},
    {"draw orders are sorted", [](const Pair& p) { return p.is("AcDbSortentsTable") && p.secondRefersToNoMore(); }},
    {"tables have no empty entries",
     [](const Pair& p) {
       // The test of isEntity keeps the entity AcDbTable out, whose name has the same ending as
       // the symbol tables.
       const bool isTable = !p.first.isEntity && p.first.className.ends_with("Table");
       return isTable && (p.is("AcDbDimStyleTable") ? p.haveSameReferences() : p.secondRefersToNoMore());
     }},
    {"the list of the references to a block is sorted and has no tables",
     [](const Pair& p) { return p.is("AcDbBlockTableRecord") && p.secondRefersToNoMore(); }},
    {"anonymous blocks are renumbered", [](const Pair& p) { return p.is("AcDbBlockBegin") && p.haveSameReferences(); }},
    {"anonymous groups are renumbered, and objects that are left out have no entries",
     [](const Pair& p) { return p.is("AcDbDictionary") && p.haveSameReferences(); }},
    {"a layout always lists its viewports, and has 0 for numbers that are next to it",
     [](const Pair& p) { return p.is("AcDbLayout") && p.first.texts == p.second.texts; }},
    {"the index beside a true colour is that of the nearest colour", &differInColourIndex},
    {"the position of a block reference is rounded when it is converted to world coordinates and back",
     [](const Pair& p) {
       // Rounding changes bits within a number but not how many there are, so a different length
       // has another cause and is not explained by this.
       return (p.is("AcDbBlockReference") || p.is("AcDbMInsertBlock")) && p.haveSameReferences() &&
              p.first.fields.size() == p.second.fields.size();
     }},
    {"default values have their short form", &differInFormOfDefault},
    {"bulges are left out if all are 0", [](const Pair& p) { return p.is("AcDbPolyline") && p.haveSameReferences(); }},
    {"the handles of objects that are left out are null in xrecords",
     [](const Pair& p) {
       // A handle that becomes null keeps its width in the data, hence the equal length.
       return p.is("AcDbXrecord") && p.haveSameReferences() && p.first.fields.size() == p.second.fields.size();
     }},
    {"texts of xrecords are in the code page of the machine",
     [](const Pair& p) { return p.is("AcDbXrecord") && !p.files.saved.hasTextsApart() && p.haveSameReferences(); }},
};

struct LeftOut { // an object that only the original has
  const Files& files;
  const StoredObject& object;
  KvUInt64 handle, owner; // which lists it; 0 if there is none

  bool is(const char* className) const { return object.className == className; }
  // A dictionary does not tell that it is an extension, so its owner is looked up and asked
  // whether this is its extension. An owner that is not in the original gives false.
  bool isExtension(KvUInt64 dictionary) const {
    const auto found = files.original.find(files.original.at(dictionary).owner);
    return found != files.original.end() && found->second.extension == dictionary;
  }
};

struct Loss {
  const char* reason;
  bool (*explains)(const LeftOut&);
};
// The order matters, because any_of stops at the first entry that holds. The last entry looks up
// the owner itself, and it is reached only if the owner is not 0 and is in the saved file.
const Loss kLosses[] = {
    {"a spatial index: other programs make a new one", [](const LeftOut& it) { return it.is("AcDbSpatialIndex"); }},
    {"has no owner", [](const LeftOut& it) { return it.owner == 0; }},
    {"the owner is left out", [](const LeftOut& it) { return !it.files.saved.contains(it.owner); }},
    {"an anonymous block that nothing refers to",
     [](const LeftOut& it) { return it.is("AcDbBlockTableRecord") && it.files.original.isAnonymous(it.object); }},
    {"an extension dictionary that is empty, or has data that older versions cannot store otherwise: they are written "
     "again if they are needed",
     [](const LeftOut& it) { return it.is("AcDbDictionary") && it.isExtension(it.handle); }},
    {"such data in an extension dictionary that has others too",
     [](const LeftOut& it) { return (it.is("AcDbXrecord") || it.is("AcDbDictionary")) && it.isExtension(it.owner); }},
};

// Serves both lists: a Pair is held against kDifferences and a LeftOut against kLosses.
template<class Case> bool isExplained(const Case& that, const auto& reasons) {
  return std::ranges::any_of(reasons, [&](const auto& each) { return each.explains(that); });
}

TEST_F(RealDrawings, keepTheirObjectsBitForBitInTheirOwnVersion) {
  int numSame = 0, numAll = 0;
  for (const RealDrawing& drawing : all(".dwg")) {
    SCOPED_TRACE(drawing.name);
    const std::string bytes = drawing.bytes();
    const KvDbDatabasePtr database = services.readFile(streamOf(bytes).get());
    // Both sets are taken from the bytes of files and not from the objects in memory, so what is
    // compared is what the other program and our writer have really stored.
    const StoredObjects original(bytes, database),
        saved(fileOf(database, {KvDb::kDwg, database->originalFileVersion()}), database);
    // The exchange also empties the list, so a warning is reported for the drawing that caused it
    // and not again for the next one.
    for (const auto& [group, text] : std::exchange(services.warnings, {})) ADD_FAILURE() << text.toUtf8();
    const Files files{original, saved};
    // This is not const because the lookup below uses operator[], which gives 0 for a handle that
    // has no entry. That 0 is what the loss for objects without an owner looks for.
    std::map<KvUInt64, KvUInt64> owners = original.owners();
    for (const auto& [handle, object] : original) {
      const std::string name = object.className + " " + KvDbHandle(handle).ascii().toUtf8();
      const auto partner = saved.find(handle);
      ++numAll;
      if (partner == saved.end()) {
        EXPECT_TRUE(isExplained(LeftOut{files, object, handle, owners[handle]}, kLosses)) << name << " is missing";
        continue;
      }
      // From here on the object is in both files. The pair refers to the entries of the two sets,
      // so no fields are copied.
      const Pair pair{files, object, partner->second};
      const bool isSame = pair.first == pair.second;
      // Equality is tried first. Otherwise the common frame must agree and one known difference
      // must explain the rest.
      EXPECT_TRUE(isSame || (pair.haveSameFrame() && isExplained(pair, kDifferences))) << name << " differs";
      numSame += isSame;
    }
    // Default objects that the drawing lacked may be new, and data for older versions.
    for (const auto& [handle, object] : saved)
      EXPECT_TRUE(original.contains(handle) || !object.isEntity)
          << object.className << " " << KvDbHandle(handle).ascii().toUtf8() << " is new";
  }
  // The numbers go into the report of the test run, where a falling share of identical objects can
  // be seen although the test still passes.
  RecordProperty("objects", numAll);
  RecordProperty("identical", numSame);
}

} // namespace
