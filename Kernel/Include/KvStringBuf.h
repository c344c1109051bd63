// KvStringBuf: text lines over a stream, for definition files such as linetypes. Create it as
// KvRxObjectImpl<KvStringBuf> and give it a stream. The static operations write such a file.
#pragma once

#include "KvCodePage.h"
#include "KvStreamBuf.h"
#include <vector>

class KvStringBuf : public KvRxObject {
public:
  enum CharFormat { kDetect = 0, kAnsi = 1, kUtf8 = 2, kUtf16LE = 3, kUtf16BE = 4, kUtf32LE = 5, kUtf32BE = 6 };
  static CharFormat DefaultingType() { return kDetect; }
  static CharFormat DefaultUTF16Type() { return kUtf16LE; }
  static CharFormat DefaultUTF32Type() { return kUtf32LE; }

  // Reads on from the stream's position. kDetect goes by the byte-order mark; without one the text is UTF-8 when all of
  // it is valid, else of the code page. Code page 0 is the system's.
  void init(KvStreamBuf* stream, CharFormat format = kDetect, KvCodePageId codePage = kCpUndefined);
  // The next line without its end (LF, CR LF or CR); false at the end. eInvalidInput for a line of more than a million
  // characters.
  bool getString(KvString& line);

  static void WriteUnicodeHeader(CharFormat format, KvStreamBuf* stream); // nothing for kDetect and kAnsi
  static void WriteString(CharFormat format, KvStreamBuf* stream, const KvString& text);
  static void WriteNL(CharFormat format, KvStreamBuf* stream, bool withCR);

private:
  bool fill();
  bool nextUnit(KvUInt32& unit);
  KvString decoded() const;

  KvSmartPtr<KvStreamBuf> m_pStream;
  CharFormat m_format = kAnsi;
  KvCodePageId m_codePage = kCpUndefined;
  std::vector<KvUInt8> m_buffer; // read ahead
  size_t m_next = 0;             // in it
  bool m_isAfterCR = false;
  std::vector<char> m_line; // units of the line, little-endian
};
