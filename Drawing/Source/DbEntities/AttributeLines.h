// KvAttributeLines: in files from AC1032 on, an attribute or its definition may have a form with several lines, in
// addition to that with a single line. The library does not interpret this form, but keeps its data. The data can only
// be saved if the text has not changed and the file has the same format. Otherwise only the single line is saved, with
// a warning.
#pragma once

#include "DbTextImpl.h"
#include "DwgProxyFiler.h"
#include <array>
#include <memory>

class KvAttributeLines {
public:
  // Reads or writes the byte that specifies the form, and the data of that form. In the file, it is followed by
  // `lastBits` bits and `lastTexts` texts.
  void fileFields(KvDwgFields& file, const KvDbTextImpl& text, unsigned lastBits, unsigned lastTexts);

  // --- DXF. Some of the groups follow the tag, and the others are in a separate part.
  static bool isMultilineGroup(int code) { return code == 11 || code == 21 || code == 31 || code == 71 || code == 72; }
  void dxfInGroup(KvDbDxfFiler* filer, int code);
  void dxfInPart(KvDbDxfFiler* filer); // no effect if there is no such part
  void dxfOut(KvDbDxfFiler* filer, const KvDbTextImpl& text) const;

  // stores the values of the text, to recognise changes; call this after reading a file
  void rememberTextValues(const KvDbTextImpl& text);

private:
  static constexpr KvUInt8 kSingleLine = 1;
  // The values of a text, without those that follow from its justification.
  struct Look {
    Look() = default;
    explicit Look(const KvDbTextImpl& text);
    bool isLike(const Look& other) const; // apart from rounding errors
    KvString content;
    KvDbObjectId style;
    std::array<double, 16> values{};
  };
  struct Kept {
    KvProxyStuff stuff;
    KvUInt8 form = 2;
    Look look;
  };
  void fileInMemory(KvDwgFields& file);
  // warns if they cannot be saved
  bool canBeSavedTo(const KvDbFiler* file, KvDb::SaveType type, const KvDbTextImpl& text) const;

  std::unique_ptr<Kept> m_pKept; // null if there is a single line
};
