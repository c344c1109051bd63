// Changes good DXF files at random: values, groups and whole records.
#include "Damage.h"
#include "DbEntitiesModule.h"
#include "DrawingWithEverything.h"
#include "Fuzzing.h"
#include <sstream>

namespace {

// Damages sound DXF files and checks how loading copes with them. Vandal splits a text into pairs
// of code and value, changes some of them with a generator started from the seed, and joins them
// again, so the same seed and file give the same damage. The first test hands such texts to run,
// made from written and real drawings. The second aims its changes: it puts the handle of one
// object where that of another belongs and passes the text to tryInEveryWay.
class Vandal {
public:
  explicit Vandal(unsigned seed) : m_random(seed) {}

  std::string damaged(const std::string& file) {
    // One file in eight is damaged as plain text, which can also break the pairing of lines that
    // the other changes keep.
    if (below(8) == 0) return ::damaged(file, m_random, "0159A{}\n ");
    std::vector<Group> groups;
    std::istringstream lines(file);
    // Only the line feed is cut off. A carriage return stays at the end of code and value, so
    // files keep their line ends when joined.
    for (Group group; std::getline(lines, group.code) && std::getline(lines, group.value);) groups.push_back(group);
    // Three times in four this makes 1 to 3 changes, otherwise 1 to 40.
    for (size_t n = 1 + below(below(4) ? 3 : 40); n; --n) damage(groups);
    std::string text;
    for (const Group& group : groups) text += group.code + "\n" + group.value + "\n";
    return text;
  }

private:
  struct Group {
    std::string code, value;
  };
  using Groups = std::vector<Group>;

  size_t below(size_t n) { return m_random() % n; }

  // From a group with code 0 up to the next.
  std::pair<Groups::iterator, Groups::iterator> anyRecord(Groups& groups) {
    const auto begins = [](const Group& group) { return std::atoi(group.code.c_str()) == 0; };
    const auto start = std::find_if(groups.begin() + long(below(groups.size())), groups.end(), begins);
    // Without a record start behind the random group both ends are the end of the list. That range
    // is empty, and start + 1 must not be formed then.
    return {start, start == groups.end() ? start : std::find_if(start + 1, groups.end(), begins)};
  }

  void damage(Groups& groups) {
    Group& group = groups[below(groups.size())];
    switch (below(8)) {
    case 0: { // a record is missing
      const auto [start, end] = anyRecord(groups);
      groups.erase(start, end);
      return;
    }
    case 1: { // or comes twice
      const auto [start, end] = anyRecord(groups);
      // Copied first, because a vector cannot insert a range of its own elements.
      const Groups record(start, end);
      // Half of the copies follow the original directly. The others land anywhere, even in the
      // middle of another record.
      groups.insert(groups.begin() + long(below(2) ? size_t(end - groups.begin()) : below(groups.size())),
                    record.begin(), record.end());
      return;
    }
    case 2: group.value = ::damaged(group.value, m_random, "0159A{}-"); return;
    case 3:
    case 4: { // a reference to an object of another class
      const auto isReference = [](const Group& each) {
        const int code = std::atoi(each.code.c_str());
        // Codes 330 and 360 count, for example, but 370 and an object's own handle under 5 do not.
        return (code >= 320 && code < 370) || (code >= 390 && code < 400) || code == 1005;
      };
      const auto isHandle = [](const Group& each) { return std::atoi(each.code.c_str()) == 5; };
      const auto from = groups.begin() + long(below(groups.size())), to = groups.begin() + long(below(groups.size()));
      // Both searches run from a random group to the end without starting over, so this change may
      // find nothing and leave the groups as they are.
      const auto reference = std::find_if(from, groups.end(), isReference),
                 handle = std::find_if(to, groups.end(), isHandle);
      if (reference != groups.end() && handle != groups.end()) reference->value = handle->value;
      return;
    }
    default: // the value of another group with this code
      // Goes round the whole list once from a random group. The new value suits the code but
      // differs from the old one; if there is none, nothing changes.
      for (size_t i = 0, at = below(groups.size()); i < groups.size(); ++i, at = (at + 1) % groups.size())
        if (groups[at].code == group.code && groups[at].value != group.value)
          return group.value = groups[at].value, void();
    }
  }

  std::mt19937 m_random;
};

TEST_F(Fuzzing, changedDxfFilesLoadOrAreRefused) {
  kvdbEntitiesModule();
  std::vector<std::string> sound;
  for (const KvDb::DwgVersion version : {KvDb::vAC12, KvDb::vAC15, KvDb::vAC32})
    sound.push_back(fileOf(drawingWithEverything(services), {KvDb::kDxf, version}));
  for (const std::string& file : smallRealFiles(".dxf")) sound.push_back(file);
  run(60, [&](unsigned seed) { return Vandal(seed).damaged(sound[seed % sound.size()]); });
}

TEST_F(Fuzzing, aReferenceInADxfFileIsNotBelieved) {
  const KvDbDatabasePtr drawing = drawingWithEverything(services);
  const std::string sound = fileOf(drawing, {KvDb::kDxf, KvDb::vAC32});
  // The line breaks on both sides make sure that a whole value is found: 2A does not match within
  // 12A.
  const auto handle = [](const KvDbObjectId& id) { return "\r\n" + id.getHandle().ascii().toUtf8() + "\r\n"; };
  int numChanged = 0;
  for (const MisledReference& each : misledReferencesIn(drawing)) {
    std::string file = sound;
    // The search for the reference starts 5 characters on, behind the code and its line break, so
    // the object's own handle cannot match. A hit beyond the next group 0 belongs to another
    // object.
    const size_t object = file.find("  5" + handle(each.object)), end = file.find("\r\n  0\r\n", object),
                 reference = file.find(handle(each.from), object + 5);
    if (object == file.npos || reference > end) continue; // DXF files name it, or have no such reference
    file.replace(reference, handle(each.from).size(), handle(each.to));
    tryInEveryWay(each.name, file, 2);
    ++numChanged;
  }
  // Keeps the test from passing when hardly any reference was found in the text.
  EXPECT_GE(numChanged, 4);
  std::string file = sound; // a dimension style has the handle of another object
  // The 3 skips the code 105, so only the value and the line breaks around it are replaced.
  file.replace(file.find("105" + handle(drawing->getDIMSTYLE())) + 3, handle(drawing->getDIMSTYLE()).size(),
               handle(drawing->getCLAYER()));
  tryInEveryWay("a dimension style under the handle of a layer", file, 2);
  tryDamagedFiles(".dxf");
}

} // namespace
