// KvDxfOutline: what one quick pass over a DXF text finds, before any object is made: where its sections and tables
// lie, how it is encoded, and its highest handle.
#pragma once

#include "DbTypes.h"
#include "DxfTextFiler.h"
#include <functional>

class KvDxfOutline {
public:
  // `damaged` hears of what is not closed, and may throw. Damage within records it hears of only with `isStrict`: else
  // that is left to who reads them.
  using DamageReport = std::function<void(const KvError&)>;
  void scan(const KvDxfLines& lines, bool isStrict, const DamageReport& damaged);

  struct Part {
    std::string_view name;
    KvDxfTextFiler::Stretch stretch; // of a section: behind its name; of a table: from its first group up to ENDTAB
  };
  std::vector<Part> sections, tables;
  std::string_view version, codePage; // empty when the header does not tell
  KvInt64 maintRelease = 0;
  KvUInt64 handleSeed = 0; // above all that are used or named
  size_t numRecords = 0;
  bool isNewerThanAC1009 = false; // it has subclass markers, or sections that AC1009 lacks
  // The record that begins there has no mark of its own class, as in AC1009.
  bool isUnmarked(size_t place) const;

private:
  bool take(const KvDxfGroup& group); // false at the end of the file
  void takeRecord(const KvDxfGroup& group);
  void takeHeaderValue(const KvDxfGroup& group);
  void close(std::vector<Part>& parts, bool& isOpen, size_t place, bool isProper);

  const KvDxfLines* m_pLines = nullptr;
  DamageReport m_damaged;
  bool m_isInSection = false, m_isInTable = false;
  bool m_isInHead = false; // of a section, before its first record: the header has nothing else
  std::string_view m_record, m_variable;
  std::vector<size_t> m_unmarked; // places, ascending
  bool m_awaitsMark = false;      // the last of them is that of the present record
};
