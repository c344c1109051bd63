// KvTextIterator: reads a line of text character by character. Unless the text is raw, it interprets %%d (degree), %%p
// (plus-minus), %%c (diameter), %%%, %%nnn and \U+XXXX, and the switches %%u, %%o and %%k for underlined, overlined and
// struck-through text. An incomplete sequence is ordinary text.
#pragma once

#include "KvTypes.h"
#include <string_view>

class KvCharacterProperties {
public:
  bool isUnderlined = false, isOverlined = false, isStruckThrough = false;
};

class KvTextIterator {
public:
  static constexpr KvChar kDegree = 0xB0, kPlusMinus = 0xB1, kDiameter = 0x2205;

  // The text must outlive the iterator. A negative length means that the text ends with a zero.
  KvTextIterator(const KvChar* text, int length, bool raw);

  KvChar nextChar(); // 0 at the end, also if called again
  KvChar currChar() { return m_position == 0 ? nextChar() : m_current; }
  const KvCharacterProperties& currProperties() const { return m_properties; }
  int currPos() const { return static_cast<int>(m_position); } // index after the current character

private:
  bool readSwitch();
  KvChar readCharacter();

  std::wstring_view m_text;
  size_t m_position = 0;
  bool m_isRaw;
  KvChar m_current = 0;
  KvCharacterProperties m_properties;
};
