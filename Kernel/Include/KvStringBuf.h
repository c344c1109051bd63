// KvStringBuf: reads lines of text from a stream, for definition files such as those of linetypes. Create it with
// KvRxObjectImpl<KvStringBuf>::createObject() and call init(). The static functions write such a file.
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

  // Starts reading at the current position of the stream. kDetect uses the byte-order mark; without one, the text is
  // read as UTF-8 if all of it is valid, otherwise in the code page. kCpUndefined stands for the system's code page.
  void init(KvStreamBuf* stream, CharFormat format = kDetect, KvCodePageId codePage = kCpUndefined);
  // Reads the next line, without the LF, CR LF or CR at its end. Returns false at the end of the stream. Throws
  // eInvalidInput for a line of more than a million characters.
  bool getString(KvString& line);

  static void WriteUnicodeHeader(CharFormat format, KvStreamBuf* stream); // nothing if kDetect or kAnsi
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
  size_t m_next = 0;             // index of the next byte in m_buffer
  bool m_isAfterCR = false;
  std::vector<char> m_line; // units of the line, little-endian
};
