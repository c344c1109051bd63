// What other programs insist on in a file. The text is looked at with nothing of the library's reader.
#include "DrawingWithEverything.h"
#include "TestDxf.h"
#include <map>
#include <set>

namespace {

// Takes written DXF files apart as plain text and checks them against rules that other programs
// rely on. PlainFile cuts the text into records, one for each group 0, and indexes them by handle;
// the check functions then follow names, owners and references through it. Files of vAC12 get
// fewer checks, because they have neither an OBJECTS section nor owners.
struct PlainRecord {
  std::string section, kind;
  std::vector<std::pair<int, std::string>> groups;
  // A group that is absent and one with an empty value give the same result; has() tells them
  // apart.
  std::string first(int code) const {
    const auto found =
        std::find_if(groups.begin(), groups.end(), [&](const auto& group) { return group.first == code; });
    return found == groups.end() ? "" : found->second;
  }
  bool has(int code, const std::string& value) const {
    return std::count(groups.begin(), groups.end(), std::pair(code, value)) > 0;
  }
  // Serves pairs in which one group names the next: a dictionary's key (3) and its handle, or a
  // header variable (9) and its value. The group found must have another one behind it.
  std::string after(int code, const std::string& value) const {
    const auto found = std::find(groups.begin(), groups.end(), std::pair(code, value));
    return found == groups.end() ? "" : found[1].second;
  }
  // In DXF, a DIMSTYLE record has its handle in group 105 instead of 5.
  std::string handle() const { return first(kind == "DIMSTYLE" ? 105 : 5); }
  std::string owner() const { // outside the braces
    bool isInBraces = false;
    for (const auto& [code, value] : groups) {
      // Groups 102 open and close a list, such as that of the reactors, whose entries are 330 too.
      // For 102 {ACAD_REACTORS, 330 A, 102 }, 330 1F the owner is 1F.
      if (code == 102) isInBraces = value != "}";
      if (code == 330 && !isInBraces) return value;
    }
    return "";
  }
  bool isObject() const { return !std::set<std::string>{"SECTION", "ENDSEC", "ENDTAB", "CLASS", "EOF"}.contains(kind); }
};

struct PlainFile {
  explicit PlainFile(const std::string& text) {
    std::istringstream lines(text);
    std::string section;
    for (std::string code, value; std::getline(lines, code) && std::getline(lines, value);) {
      // A code is padded to three characters, which with the carriage return makes at least 4. The
      // limit of 2050 for the value includes its carriage return as well.
      EXPECT_TRUE(code.size() >= 4 && code.back() == '\r' && value.back() == '\r' && value.size() <= 2050)
          << code << value;
      value.pop_back();
      if (std::stoi(code) == 0) {
        records.push_back({section, value, {}});
        continue;
      }
      // The first group behind SECTION is its name. It is kept for the records that follow, so the
      // SECTION record itself still bears the name of the section before it.
      if (records.back().kind == "SECTION" && records.back().groups.empty()) sections += (section = value) + " ";
      records.back().groups.emplace_back(std::stoi(code), value);
    }
    // Pointers are taken only now that records is complete, since a growing vector would move its
    // elements. For the same reason nothing may be added to it later.
    for (const PlainRecord& record : records)
      if (record.isObject() && !record.handle().empty()) {
        EXPECT_TRUE(byHandle.emplace(record.handle(), &record).second) << record.handle() << " twice";
      }
  }
  // Most kinds have their name in group 2; for a CLASS, ask with code 1.
  const PlainRecord* named(const std::string& kind, const std::string& name, int code = 2) const {
    for (const PlainRecord& record : records)
      if (record.kind == kind && record.first(code) == name) return &record;
    return nullptr;
  }
  // The record right behind the SECTION line. The section has to exist, and if it is empty this is
  // its ENDSEC.
  const PlainRecord& firstOf(const std::string& section) const { return *(named("SECTION", section) + 1); }
  const PlainRecord& entry(const PlainRecord& dictionary, const std::string& key) const {
    return *byHandle.at(dictionary.after(3, key));
  }

  std::vector<PlainRecord> records;
  std::map<std::string, const PlainRecord*> byHandle;
  std::string sections;
};

void checkEveryVersion(const PlainFile& file, KvDb::DwgVersion version) {
  // Header variables have no group 0 of their own, so all of them are groups of the first SECTION
  // record.
  const PlainRecord& header = file.records.front();
  EXPECT_EQ(file.records.back().kind, "EOF");
  // Handles are hexadecimal. $HANDSEED is the next one to be given out, so it must be above each
  // handle in use.
  for (const auto& [handle, record] : file.byHandle)
    EXPECT_LT(std::stoull(handle, nullptr, 16), std::stoull(header.after(9, "$HANDSEED"), nullptr, 16));
  for (const PlainRecord& record : file.records)
    for (const auto& [code, value] : record.groups)
      if (code == 1001) {
        EXPECT_TRUE(file.named("APPID", value)) << value;
      }
  const std::pair<const char*, KvDb::DwgVersion> variables[] = {
      {"$LTSCALE", KvDb::vAC12},   {"$MEASUREMENT", KvDb::vAC15},     {"$DIMASSOC", KvDb::vAC18},
      {"$CMATERIAL", KvDb::vAC21}, {"$DIMTXTDIRECTION", KvDb::vAC24}, {"$REQUIREDVERSIONS", KvDb::vAC27}};
  // Works in both directions: a variable must be there from its version on, and must be missing in
  // older files.
  for (const auto& [name, since] : variables) EXPECT_EQ(header.has(9, name), version >= since) << name;
}

void checkObjects(const PlainFile& file) {
  const std::set<std::string> ownKinds{"DICTIONARY", "XRECORD", "MLINESTYLE", "LAYOUT", "ACDBPLACEHOLDER"};
  for (const PlainRecord& record : file.records) {
    if (!record.isObject()) continue;
    SCOPED_TRACE(record.kind + " " + record.handle());
    EXPECT_NE(record.handle(), "");
    EXPECT_TRUE(record.first(100) != "" || record.kind == "ACDBPLACEHOLDER");
    // Tables and the root dictionary belong to nobody, which is written as 0. The owner of any
    // other object must be in the file.
    EXPECT_TRUE(record.kind == "TABLE" || &record == &file.firstOf("OBJECTS") ? record.owner() == "0"
                                                                              : file.byHandle.contains(record.owner()));
    // A kind in OBJECTS that is not built in needs an entry in the CLASSES section.
    EXPECT_TRUE(record.section != "OBJECTS" || ownKinds.contains(record.kind) || file.named("CLASS", record.kind, 1));
    for (const auto& [code, value] : record.groups)
      EXPECT_TRUE(code < 330 || code > 369 || value == "0" || file.byHandle.contains(value)) << code << " " << value;
  }
}

void checkStandardObjects(const PlainFile& file, KvDb::DwgVersion version) {
  const std::pair<const char*, const char*> wanted[] = {
      {"TABLE", "VPORT"},   {"TABLE", "LTYPE"},        {"TABLE", "LAYER"},
      {"TABLE", "STYLE"},   {"TABLE", "VIEW"},         {"TABLE", "UCS"},
      {"TABLE", "APPID"},   {"TABLE", "DIMSTYLE"},     {"TABLE", "BLOCK_RECORD"},
      {"LTYPE", "ByBlock"}, {"LTYPE", "ByLayer"},      {"LTYPE", "Continuous"},
      {"LAYER", "0"},       {"STYLE", "Standard"},     {"APPID", "ACAD"},
      {"VPORT", "*Active"}, {"BLOCK", "*Model_Space"}, {"BLOCK", "*Paper_Space"}};
  for (const auto& [kind, name] : wanted) EXPECT_TRUE(file.named(kind, name)) << kind << " " << name;
  EXPECT_TRUE(file.named("DIMSTYLE", "Standard") || file.named("DIMSTYLE", "ISO-25")); // as metric drawings call it
  const PlainRecord& root = file.firstOf("OBJECTS");
  ASSERT_EQ(root.kind, "DICTIONARY");
  EXPECT_EQ(file.entry(root, "ACAD_GROUP").kind, "DICTIONARY");
  for (const PlainRecord& record : file.records) {
    if (record.kind == "BLOCK_RECORD" && record.first(2).find("_Space") != std::string::npos) {
      // Follows the block's group 340 to its layout, which the layout dictionary has to list as
      // well.
      EXPECT_TRUE(file.entry(root, "ACAD_LAYOUT").has(350, record.first(340))) << record.first(2);
    }
    if (record.kind != "LAYER") continue;
    EXPECT_EQ(record.first(390), file.entry(root, "ACAD_PLOTSTYLENAME").after(3, "Normal"));
    // Layers have a material only in versions after vAC18; before, first() must find no group 347.
    EXPECT_EQ(record.first(347), version > KvDb::vAC18 ? file.entry(root, "ACAD_MATERIAL").after(3, "Global") : "");
  }
}

} // namespace

TEST_F(DxfFiles, haveAllThatOtherProgramsInsistOn) {
  // This text has no header and no tables, and its line is on a layer that is defined nowhere. All
  // that the checks look for has to be supplied by the library.
  const KvDbDatabasePtr bare = read(dxf(section("ENTITIES", "0 LINE|8 New|11 1|21 1|") + "0 EOF|"));
  for (const KvDbDatabasePtr& drawing : {database, drawingWithEverything(services), bare})
    for (const KvDb::DwgVersion version : kDxfVersions) {
      SCOPED_TRACE(testing::Message() << version << (drawing == bare ? ", of a bare file" : ""));
      const PlainFile file(fileOf(drawing, {KvDb::kDxf, version}));
      checkEveryVersion(file, version);
      if (version > KvDb::vAC12) {
        EXPECT_EQ(file.sections, "HEADER CLASSES TABLES BLOCKS ENTITIES OBJECTS ");
        checkObjects(file);
        checkStandardObjects(file, version);
        continue;
      }
      EXPECT_EQ(file.sections, "HEADER TABLES BLOCKS ENTITIES ");
      for (const PlainRecord& record : file.records) {
        // Class markers, braces and owners are unknown to the oldest version, and its names end at
        // 31 characters.
        EXPECT_EQ(record.first(100) + record.first(102) + record.first(330), "") << record.kind;
        EXPECT_LE(record.first(2).size(), 31u) << record.first(2);
      }
    }
}

TEST_F(DxfFiles, countTheObjectsOfEachClass) {
  const PlainFile file(fileOf(drawingWithEverything(services), {KvDb::kDxf}));
  // Group 91 counts the objects of a class. The 4 depends on what drawingWithEverything() puts in.
  EXPECT_EQ(file.named("CLASS", "MATERIAL", 1)->first(91), "4");
}
