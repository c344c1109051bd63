/*
 * Finds in one pass over the groups of a DXF text where its sections and tables begin and end, and
 * collects on the way the version, the code page, the next free handle and the records without a
 * subclass marker. scan feeds take, which hands records to takeRecord and header values to
 * takeHeaderValue. A strict pass reports what does not fit; a recovery also shifts the boundaries,
 * so that known records get into a section where they can stand. The open section and table are
 * the last of their lists, and are open only while m_isInSection and m_isInTable are set.
 */
#include "DxfOutline.h"

#include <algorithm>
#include <charconv>
#include <utility>

static bool saysNothing(int code) { return code > 5 && code < 100; } // only outside the head of a section

// Relies on takeRecord noting the records in ascending order of their places.
bool KvDxfOutline::isUnmarked(size_t place) const { return std::ranges::binary_search(m_unmarked, place); }

static bool isRecord(std::string_view name, const KvDxfHomes& homes) {
  return name == "SECTION" || name == "ENDSEC" || name == "EOF" || !homes.of(name).empty();
}

bool KvDxfOutline::hasRecords(KvStreamBuf* stream) {
  KvDxfLines lines;
  lines.load(stream);
  return lines.anyRecord(lines.begin(), lines.end(),
                         [homes = KvDxfHomes()](const KvDxfGroup& record) { return isRecord(record.word(), homes); });
}

void KvDxfOutline::scan(KvDxfLines& lines, bool isStrict, const DamageReport& damaged) {
  m_pLines = &lines;
  m_damaged = damaged;
  m_isStrict = isStrict;
  KvDxfGroup group;
  size_t before = lines.begin(); // the last group, in which a line may be missing
  for (size_t place = lines.begin();; before = std::exchange(place, group.end)) {
    try {
      if (!lines.read(place, lines.end(), group)) break;
    } catch (const KvError& error) {
      const bool isRepaired =
          !isStrict && lines.repairRecord(place, [this](std::string_view name) { return isRecord(name, m_homes); });
      // In a recovery, damage within a section that could not be repaired is passed over without a
      // report. After a repair, the same place is read again.
      if (isStrict || !m_isInSection || isRepaired) damaged(error);
      group.end = place;
      if (isRepaired) continue;
      // If the previous group lacks a line, it has swallowed one of the next group. So the search
      // starts just behind its beginning, not at the damage.
      group.end = lines.nextRecord(before + 1, lines.end(), "0", "9"); // 9 is a variable of the header
      continue;
    }
    if ((m_isInHead || !saysNothing(group.code) || (!isStrict && group.code == 9)) && !take(group)) return;
  }
  // Otherwise the records since the stranger would stay in the table instead of getting their own
  // section.
  if (m_stranger) endTable(lines.end(), false);
  damaged(lines.errorAt(lines.end(),
                        m_isInSection ? L"the file ends within the section " + KvString::fromUtf8(sections.back().name)
                                      : L"EOF is missing"));
}

bool KvDxfOutline::take(const KvDxfGroup& group) {
  const int code = group.code;
  if (code == 0) {
    takeRecord(group);
    if (m_record != "EOF") return true;
    // A part of the file may have been overwritten by a copy of its end.
    return !m_isStrict && m_pLines->anyRecord(group.end, m_pLines->end(),
                                              [](const KvDxfGroup& record) { return record.word() == "EOF"; });
  }
  if (code == 5 || code == 105 || code == 1005 || (code >= 320 && code <= 369) || (code >= 390 && code <= 399)) {
    // $HANDSEED is itself the next free handle, whereas a handle in use must lie below the seed:
    // 2F raises the seed to at least 30 as the handle of an object, but to 2F as $HANDSEED.
    const KvUInt64 step = m_variable == "$HANDSEED" ? 0 : 1;
    // Without the limit, a damaged handle could push the seed to the end of its range, where
    // adding 1 gives 0.
    if (KvUInt64 handle; KvDxfLines::isHandle(group.word(), handle) && handle < KvUInt64(1) << 62)
      handleSeed = std::max(handleSeed, handle + step);
  } else if (code == 100) {
    isNewerThanAC1009 = true;
    // AcDbEntity is common to all entities and does not count as a marker of their class. While
    // m_awaitsMark is set, the current record is the last in m_unmarked, so this removes the right
    // one.
    if (group.word() != "AcDbEntity" && std::exchange(m_awaitsMark, false)) m_unmarked.pop_back();
  } else if (code == 2 && m_isInHead && sections.back().name.empty()) {
    takeName(group);
  } else if (code == 2 && m_record == "TABLE" && m_isInTable && tables.back().name.empty()) {
    tables.back().name = group.word();
  } else if (code == 9 && group.word().starts_with('$') && !m_isSettled) {
    if (m_isStrict && m_isInSection) m_damaged(unknownSection(group.begin));
    if (!m_isStrict) moveTo("HEADER", group.begin);
    // Lets the values of the variable through to takeHeaderValue until the next record, even those
    // with codes that scan otherwise skips.
    m_isInHead = true;
  }
  if (m_isInHead) takeHeaderValue(group);
  return true;
}

void KvDxfOutline::takeName(const KvDxfGroup& group) {
  const std::string_view name = sections.back().name = group.word();
  isNewerThanAC1009 |= name == "CLASSES" || name == "OBJECTS";
  sections.back().stretch.begin = group.end;
  m_isSettled = KvDxfHomes::isSection(name) && name != "TABLES"; // whose tables have names, too
}

void KvDxfOutline::takeRecord(const KvDxfGroup& group) {
  m_record = group.word();
  m_isInHead = m_record == "SECTION";
  m_variable = {};
  ++numRecords;
  m_awaitsMark = m_record != "SEQEND"; // which never has a marker
  if (m_awaitsMark) m_unmarked.push_back(group.begin);
  const bool endsSection = m_record == "ENDSEC" || m_isInHead || m_record == "EOF";
  if (!endsSection && !m_isStrict)
    findHome(group.begin);
  else if (!endsSection && !m_isSettled)
    checkHome(group.begin);
  // Must come after findHome, which may have changed the current section.
  const bool beginsTable = m_record == "TABLE" && m_isInSection && sections.back().name == "TABLES";
  // The table goes first: if a stranger stands in it, endTable opens a section for that, which
  // must then be closed here as well.
  if (endsSection || beginsTable || m_record == "ENDTAB") endTable(group.begin, m_record == "ENDTAB");
  if (endsSection) {
    close(sections, m_isInSection, group.begin, m_record == "ENDSEC");
    m_isSettled = false;
  }
  if (m_isInHead) {
    sections.push_back({{}, {group.end, m_pLines->end()}});
    m_isInSection = true;
  } else if (beginsTable) {
    tables.push_back({{}, {group.begin, m_pLines->end()}});
    m_isInTable = true;
  } else if (!m_isInSection && !endsSection) {
    m_damaged(m_pLines->errorAt(group.begin, L"a record stands outside the sections"));
  }
}

KvError KvDxfOutline::unknownSection(size_t place) const {
  return m_pLines->errorAt(place, L"the section " + KvString::fromUtf8(sections.back().name) + L" is unknown");
}

KvError KvDxfOutline::unknownTable(size_t place) const {
  return m_pLines->errorAt(place, L"the table of a record is unknown");
}

// Its contents would be lost if its section or table were skipped because of an unknown name.
void KvDxfOutline::checkHome(size_t place) const {
  if (!m_isInSection || m_homes.of(m_record).empty()) return;
  if (!KvDxfHomes::isSection(sections.back().name)) return m_damaged(unknownSection(place));
  if (KvDxfHomes::isTable(m_record) && !(m_isInTable && KvDxfHomes::isTable(tables.back().name)))
    m_damaged(unknownTable(place));
}

// In a recovery, each record gets into a section in which it can stand, whatever is left of the file's own ones.
void KvDxfOutline::findHome(size_t place) {
  const std::string_view home = m_homes.of(m_record);
  if (home.empty()) return;
  // Entities whose section had lost its beginning have turned out to be those of a block.
  if (m_record == "ENDBLK" && m_isInSection && !sections.back().hasHead && sections.back().name == "ENTITIES")
    sections.back().name = home;
  const std::string_view current = m_isInSection ? sections.back().name : std::string_view();
  const bool isHere = home == current || (home == "ENTITIES" && current == "BLOCKS");
  if (!isHere && m_isInTable) { // if the table ends properly, the record does not belong to the file
    // Whether the table or the stranger is right is still open. ENDTAB decides for the table; a
    // record with another home, or the end of the section, decides for the stranger, and the table
    // then ends where that stood.
    if (!m_stranger && home != "BLOCKS") m_stranger = {home, place};
    if (home != "BLOCKS" && home == m_stranger->home) return;
    endTable(place, false);
    // Recurs only once, since the table is closed now.
    return findHome(place);
  }
  if (!isHere) moveTo(home, place);
  if (!KvDxfHomes::isTable(m_record)) return;
  if (m_isInTable && KvDxfHomes::isTable(tables.back().name) && tables.back().name != m_record) endTable(place, false);
  if (!m_isInTable) tables.push_back({m_record, {place, m_pLines->end()}, false});
  m_isInTable = true;
  if (tables.back().name == m_record) return;
  m_damaged(unknownTable(place));
  // The first known record names a table with an unknown name: one called LAYFR becomes LAYER at
  // its first LAYER record.
  tables.back().name = m_record;
}

void KvDxfOutline::moveTo(std::string_view section, size_t place) {
  const bool isUnknown = m_isInSection && !KvDxfHomes::isSection(sections.back().name);
  if (isUnknown) {
    m_damaged(unknownSection(place));
    // An unknown section is renamed rather than split, so what precedes the record stays with it.
    sections.back().name = section;
  } else {
    if (!m_isInSection) m_damaged(m_pLines->errorAt(place, L"a record stands outside the sections"));
    close(sections, m_isInSection, place, false);
    // Having no head, this section is not reported as unclosed when the next one begins.
    sections.push_back({section, {place, m_pLines->end()}, false});
    m_isInSection = true;
  }
  m_isSettled = true;
}

void KvDxfOutline::endTable(size_t place, bool isProper) {
  if (isProper) m_stranger.reset();
  const std::optional<Stranger> stranger = std::exchange(m_stranger, {});
  close(tables, m_isInTable, stranger ? stranger->place : place, isProper);
  if (stranger) moveTo(stranger->home, stranger->place);
}

// Does nothing if no part is open, so callers need not check. Until then, the stretch reaches to
// the end of the file.
void KvDxfOutline::close(std::vector<Part>& parts, bool& isOpen, size_t place, bool isProper) {
  if (!std::exchange(isOpen, false)) return;
  parts.back().stretch.end = place;
  if (!isProper && parts.back().hasHead)
    m_damaged(m_pLines->errorAt(place, KvString::fromUtf8(parts.back().name) + L" is not closed"));
}

// A variable and its values come in separate groups, so m_variable keeps the name between calls
// until the next record clears it. If $ACADMAINTVER holds no number, from_chars leaves
// maintRelease unchanged.
void KvDxfOutline::takeHeaderValue(const KvDxfGroup& group) {
  const std::string_view word = group.word();
  if (group.code == 9)
    m_variable = word;
  else if (m_variable == "$ACADVER" && group.code == 1)
    version = word;
  else if (m_variable == "$DWGCODEPAGE")
    codePage = word;
  else if (m_variable == "$ACADMAINTVER")
    std::from_chars(word.data(), word.data() + word.size(), maintRelease);
}
