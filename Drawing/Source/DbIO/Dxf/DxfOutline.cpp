#include "DxfOutline.h"

#include <algorithm>
#include <charconv>
#include <utility>

static bool saysNothing(int code) { return code > 5 && code < 100; } // only outside the head of a section

bool KvDxfOutline::isUnmarked(size_t place) const { return std::ranges::binary_search(m_unmarked, place); }

void KvDxfOutline::scan(const KvDxfLines& lines, bool isStrict, const DamageReport& damaged) {
  m_pLines = &lines;
  m_damaged = damaged;
  KvDxfGroup group;
  for (size_t place = lines.begin();; place = group.end) {
    try {
      if (!lines.read(place, lines.end(), group)) break;
    } catch (const KvError& error) {
      if (isStrict || !m_isInSection) damaged(error);
      group.end = lines.nextRecord(group.begin + 1, lines.end());
      continue;
    }
    if ((m_isInHead || !saysNothing(group.code)) && !take(group)) return;
  }
  damaged(lines.errorAt(lines.end(),
                        m_isInSection ? L"the file ends within the section " + KvString::fromUtf8(sections.back().name)
                                      : L"EOF is missing"));
}

bool KvDxfOutline::take(const KvDxfGroup& group) {
  const int code = group.code;
  if (code == 0) {
    takeRecord(group);
    return m_record != "EOF";
  }
  if (code == 5 || code == 105 || code == 1005 || (code >= 320 && code <= 369) || (code >= 390 && code <= 399)) {
    const KvUInt64 step = m_variable == "$HANDSEED" ? 0 : 1;
    if (KvUInt64 handle; KvDxfLines::isHandle(group.word(), handle) && handle < KvUInt64(1) << 62)
      handleSeed = std::max(handleSeed, handle + step);
  } else if (code == 100) {
    isNewerThanAC1009 = true;
    if (group.word() != "AcDbEntity" && std::exchange(m_awaitsMark, false)) m_unmarked.pop_back();
  } else if (code == 2 && m_isInHead && sections.back().name.empty()) {
    sections.back().name = group.word();
    isNewerThanAC1009 |= group.word() == "CLASSES" || group.word() == "OBJECTS";
    sections.back().stretch.begin = group.end;
  } else if (code == 2 && m_record == "TABLE" && m_isInTable && tables.back().name.empty()) {
    tables.back().name = group.word();
  } else if (m_isInHead) {
    takeHeaderValue(group);
  }
  return true;
}

void KvDxfOutline::takeRecord(const KvDxfGroup& group) {
  m_record = group.word();
  m_isInHead = m_record == "SECTION";
  m_variable = {};
  ++numRecords;
  m_awaitsMark = m_record != "SEQEND"; // which never has a marker
  if (m_awaitsMark) m_unmarked.push_back(group.begin);
  const bool endsSection = m_record == "ENDSEC" || m_isInHead || m_record == "EOF";
  const bool beginsTable = m_record == "TABLE" && m_isInSection && sections.back().name == "TABLES";
  if (endsSection || beginsTable || m_record == "ENDTAB") close(tables, m_isInTable, group.begin, m_record == "ENDTAB");
  if (endsSection) close(sections, m_isInSection, group.begin, m_record == "ENDSEC");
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

void KvDxfOutline::close(std::vector<Part>& parts, bool& isOpen, size_t place, bool isProper) {
  if (!std::exchange(isOpen, false)) return;
  parts.back().stretch.end = place;
  if (!isProper) m_damaged(m_pLines->errorAt(place, KvString::fromUtf8(parts.back().name) + L" is not closed"));
}

void KvDxfOutline::takeHeaderValue(const KvDxfGroup& group) {
  const std::string_view word = group.word();
  if (group.code == 9)
    m_variable = word;
  else if (m_variable == "$ACADVER")
    version = word;
  else if (m_variable == "$DWGCODEPAGE")
    codePage = word;
  else if (m_variable == "$ACADMAINTVER")
    std::from_chars(word.data(), word.data() + word.size(), maintRelease);
}
