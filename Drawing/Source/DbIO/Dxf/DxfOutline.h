// KvDxfOutline: scans a DXF text before any object is created. Finds the positions of its sections and tables, its
// encoding, and its highest handle.
#pragma once

#include "DbTypes.h"
#include "DxfTextFiler.h"
#include <functional>

class KvDxfOutline {
public:
  // Calls `damaged`, which may throw, for sections and tables that have no end. Damage within objects is reported only
  // if `isStrict` is true; otherwise it is left to their readers.
  using DamageReport = std::function<void(const KvError&)>;
  void scan(const KvDxfLines& lines, bool isStrict, const DamageReport& damaged);

  struct Part {
    std::string_view name;
    // A section begins after its name. A table extends from its first group to ENDTAB.
    KvDxfTextFiler::Stretch stretch;
  };
  std::vector<Part> sections, tables;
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
  void takeHeaderValue(const KvDxfGroup& group);
  void close(std::vector<Part>& parts, bool& isOpen, size_t place, bool isProper);

  const KvDxfLines* m_pLines = nullptr;
  DamageReport m_damaged;
  bool m_isInSection = false, m_isInTable = false;
  bool m_isInHead = false; // before the first object of a section; the header contains nothing else
  std::string_view m_record, m_variable;
  std::vector<size_t> m_unmarked; // positions, sorted
  bool m_awaitsMark = false;      // the last position is that of the current object
};
