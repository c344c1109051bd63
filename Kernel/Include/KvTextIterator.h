// KvTextIterator: reads a line of text character by character. Unless the text is raw, it understands %%d (degree), %%p
// (plus-minus), %%c (diameter), %%%, %%nnn and \U+XXXX, and the switches %%u, %%o and %%k. An incomplete sequence is
// text like any other.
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

  // The text must outlive the iterator. With a negative length it ends at its zero.
  KvTextIterator(const KvChar* text, int length, bool raw);

  KvChar nextChar(); // 0 at the end and from then on
  KvChar currChar() { return m_position == 0 ? nextChar() : m_current; }
  const KvCharacterProperties& currProperties() const { return m_properties; }
  int currPos() const { return static_cast<int>(m_position); } // behind the current character

private:
  bool readSwitch();
  KvChar readCharacter();

  std::wstring_view m_text;
  size_t m_position = 0;
  bool m_isRaw;
  KvChar m_current = 0;
  KvCharacterProperties m_properties;
};
