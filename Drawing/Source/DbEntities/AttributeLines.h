// AttributeLines: the form with several lines that an attribute or its definition may have in files from AC1032 on,
// beside the one with a single line. It is kept unread, and so cannot follow a change of the text or go into another
// format: then the single line is written alone, and the host is told.
#pragma once

#include "DbTextImpl.h"
#include "DwgProxyFiler.h"
#include <memory>

class AttributeLines {
public:
  // The byte that says which form follows, and that form. The record goes on with so many bits and texts.
  void fileFields(DwgFields& file, const KvDbTextImpl& text, unsigned lastBits, unsigned lastTexts);

  // --- DXF. Some groups stand behind the tag, the others in a part of their own.
  static bool isItsGroup(int code) { return code == 11 || code == 21 || code == 31 || code == 71 || code == 72; }
  void dxfInGroup(KvDbDxfFiler* filer, int code);
  void dxfInPart(KvDbDxfFiler* filer); // if there is one
  void dxfOut(KvDbDxfFiler* filer, const KvDbTextImpl& text) const;

  void belongTo(const KvDbTextImpl& text); // as it has been read from a file

private:
  static constexpr KvUInt8 kSingleLine = 1;
  struct Kept {
    KvProxyStuff stuff;
    KvUInt8 form = 2;
    KvInt64 look = 0; // a hash of the text's values, but for its style
    KvDbObjectId style;
  };
  void fileInMemory(DwgFields& file);
  bool goInto(const KvDbFiler* file, KvDb::SaveType type, const KvDbTextImpl& text) const; // warns when they are lost

  std::unique_ptr<Kept> m_pKept; // null: a single line
};
