// KvDxfOutline: scans a DXF text before any object is created. Finds the positions of its sections and tables, its
// encoding, and its highest handle.
#pragma once

#include "DbTypes.h"
#include "DxfHomes.h"
#include "DxfTextFiler.h"
#include <algorithm>
#include <functional>
#include <optional>

class KvDxfOutline {
public:
  static bool hasRecords(KvStreamBuf* stream); // with names that DXF files have, wherever the first one is

  // Calls `damaged`, which may throw, for sections and tables that have no end or an unknown name. Damage within
  // objects is reported only if `isStrict` is true; otherwise it is left to their readers, and records whose section
  // has lost its beginning, its end or its name get one.
  using DamageReport = std::function<void(const KvError&)>;
  void scan(KvDxfLines& lines, bool isStrict, const DamageReport& damaged);

  struct Part {
    std::string_view name;
    // A section begins after its name. A table extends from its first group to ENDTAB.
    KvDxfTextFiler::Stretch stretch;
    bool hasHead = true; // false in a recovery, if it begins with its first record
  };
  std::vector<Part> sections, tables;
  bool has(std::string_view section) const { return std::ranges::count(sections, section, &Part::name) != 0; }
  std::string_view version, codePage; // empty if the header does not specify them
  KvInt64 maintRelease = 0;
  KvUInt64 handleSeed = 0; // above all handles that are used or referred to
  size_t numRecords = 0;
  bool isNewerThanAC1009 = false; // the file has subclass markers, or sections that AC1009 does not have
  // Returns true if the object that begins there has no subclass marker of its own class, as in AC1009.
  bool isUnmarked(size_t place) const;

private:
  bool take(const KvDxfGroup& group); // returns false at the end of the file
  void takeRecord(const KvDxfGroup& group);
  void takeName(const KvDxfGroup& group);
  void checkHome(size_t place) const;
  void findHome(size_t place);
  void moveTo(std::string_view section, size_t place);
  void endTable(size_t place, bool isProper);
  KvError unknownSection(size_t place) const;
  KvError unknownTable(size_t place) const;
  void takeHeaderValue(const KvDxfGroup& group);
  void close(std::vector<Part>& parts, bool& isOpen, size_t place, bool isProper);

  const KvDxfLines* m_pLines = nullptr;
  DamageReport m_damaged;
  KvDxfHomes m_homes;
  bool m_isStrict = true;
  bool m_isInSection = false, m_isInTable = false;
  bool m_isSettled = false; // whether any record may follow without a check
  struct Stranger {
    std::string_view home;
    size_t place;
  };
  std::optional<Stranger> m_stranger; // the first record in a table that belongs in another section
  bool m_isInHead = false;            // before the first object of a section; the header contains nothing else
  std::string_view m_record, m_variable;
  std::vector<size_t> m_unmarked; // positions, sorted
  bool m_awaitsMark = false;      // the last position is that of the current object
};
