// KvString: the text class of the library, with one Unicode character in each element. It is one pointer wide, and
// copies share their text until one of them changes. The text ends at the first zero element.
//
// KvConstString: a constant text that can be used before and during static initialisation.
//
// KvAnsiString: 8-bit text in a code page, as files store it.
#pragma once

#include "KvCodePage.h"
#include "KvRefCounter.h"
#include "KvTypes.h"
#include <compare>
#include <concepts>
#include <cstdarg>
#include <string>
#include <string_view>

class KvAnsiString;

class KvConstString {
public:
  template<size_t N>
  constexpr KvConstString(const KvChar (&text)[N]) : m_text(text), m_length(static_cast<int>(N) - 1) {}
  constexpr const KvChar* c_str() const { return m_text; }
  constexpr int getLength() const { return m_length; }
  constexpr operator const KvChar*() const { return m_text; }

private:
  const KvChar* m_text;
  int m_length;
};

class KvString {
public:
  static const KvString kEmpty;

  KvString() noexcept : m_text(emptyText()) {}
  KvString(const KvChar* text);
  KvString(const KvChar* text, int length);
  explicit KvString(KvChar ch, int repeat = 1);
  KvString(const KvConstString& text) : KvString(text.c_str(), text.getLength()) {}
  KvString(const char* text, KvCodePageId); // invalid bytes become U+FFFD
  KvString(const char* text, int length, KvCodePageId);
  KvString(const KvAnsiString&);
  KvString(const KvString& other) noexcept : m_text(other.m_text) { addref(); }
  KvString(KvString&& other) noexcept : m_text(other.m_text) { other.m_text = emptyText(); }
  ~KvString() { release(); }
  KvString& operator=(const KvString& other) noexcept {
    other.addref();
    release();
    m_text = other.m_text;
    return *this;
  }
  KvString& operator=(KvString&& other) noexcept {
    std::swap(m_text, other.m_text);
    return *this;
  }
  KvString& operator=(const KvChar* text) { return *this = KvString(text); }
  KvString& operator=(const KvConstString& text) { return *this = KvString(text); }

  // --- other encodings; characters above U+FFFF take two UTF-16 units, lone surrogates are kept
  static KvString fromUtf8(std::string_view);
  std::string toUtf8() const;
  static KvString fromUtf16(const void* bytes, size_t units); // little-endian units, need not be aligned
  std::u16string toUtf16() const;
  int utf16Length() const; // in 16-bit units, as files count it

  // --- reading
  int getLength() const { return header()->length; }
  bool isEmpty() const { return getLength() == 0; }
  const KvChar* c_str() const { return m_text; }
  operator const KvChar*() const { return m_text; }
  KvChar getAt(int index) const { // throws KvError_InvalidIndex outside the text
    if (index < 0 || index >= getLength()) throwInvalidIndex();
    return m_text[index];
  }
  KvChar operator[](std::integral auto index) const { return getAt(static_cast<int>(index)); }

  // --- comparing: exactly, or ignoring case. The result does not depend on the locale.
  int compare(const KvChar*) const;
  int iCompare(const KvChar*) const;
  struct lessnocase {
    bool operator()(const KvString& a, const KvString& b) const { return a.iCompare(b) < 0; }
  };

  // --- substrings and searching. Positions and counts are limited to the text. The search functions return -1 if there
  // is no match.
  KvString left(int n) const;
  KvString right(int n) const;
  KvString mid(int from) const;
  KvString mid(int from, int n) const;
  int find(KvChar, int from = 0) const;
  int find(const KvChar*, int from = 0) const;
  int findOneOf(const KvChar* characters) const;
  int reverseFind(KvChar) const;

  // --- changing
  void setAt(int index, KvChar); // throws KvError_InvalidIndex outside the text
  KvString& operator+=(const KvString&);
  KvString& operator+=(const KvChar*);
  KvString& operator+=(const KvConstString& text) { return *this += text.c_str(); }
  KvString& operator+=(KvChar);
  // These return how many matches were replaced or removed; insert and deleteChars return the new length.
  int replace(KvChar from, KvChar to);
  int replace(const KvChar* from, const KvChar* to);
  int remove(KvChar);
  int insert(int index, const KvChar*);
  int deleteChars(int index, int n = 1);
  KvString& makeUpper();
  KvString& makeLower();
  KvString& trimLeft();
  KvString& trimRight();
  KvString& trimLeft(KvChar);
  KvString& trimRight(KvChar);
  void empty() { *this = KvString(); }
  KvString& format(const KvChar* fmt, ...); // replaces the text; pass texts as "%ls" with c_str()
  KvString& formatV(const KvChar* fmt, va_list);

private:
  struct Header {
    KvRefCounter refs;
    KvInt32 length;
    KvInt32 capacity; // elements, without the closing zero
    KvInt32 reserved;
  };
  struct EmptyText {
    Header header;
    KvChar text[4];
  };
  static EmptyText s_empty;
  static KvChar* emptyText() { return s_empty.text; }

  Header* header() const { return reinterpret_cast<Header*>(m_text) - 1; }
  void addref() const {
    if (m_text != emptyText()) ++header()->refs;
  }
  void release() {
    if (m_text != emptyText() && --header()->refs == 0) freeText(m_text);
  }
  [[noreturn]] static void throwInvalidIndex();
  static KvChar* newText(int length, int capacity); // one reference, length set, closing zero written
  static void freeText(KvChar*);
  KvChar* writable(int length); // an unshared text of this length with the old characters
  KvString& append(const KvChar*, int length);
  KvString& mapCharacters(KvChar (*map)(KvChar));

  KvChar* m_text;
};

KvString operator+(const KvString&, const KvString&);
KvString operator+(const KvString&, const KvChar*);
KvString operator+(const KvChar*, const KvString&);
KvString operator+(const KvString&, KvChar);
KvString operator+(KvChar, const KvString&);
inline KvString operator+(const KvString& a, const KvConstString& b) { return a + b.c_str(); }
inline KvString operator+(const KvConstString& a, const KvString& b) { return a.c_str() + b; }
inline KvString operator+(const KvConstString& a, const KvChar* b) { return KvString(a) + b; }

#define KV_STRING_COMPARISON(op)                                                                                       \
  inline bool operator op(const KvString& a, const KvString& b) { return a.compare(b.c_str()) op 0; }                  \
  inline bool operator op(const KvString& a, const KvChar* b) { return a.compare(b) op 0; }                            \
  inline bool operator op(const KvChar* a, const KvString& b) { return 0 op b.compare(a); }                            \
  inline bool operator op(const KvString& a, const KvConstString& b) { return a.compare(b.c_str()) op 0; }             \
  inline bool operator op(const KvConstString& a, const KvString& b) { return 0 op b.compare(a.c_str()); }             \
  inline bool operator op(const KvConstString& a, const KvChar* b) { return KvString(a).compare(b) op 0; }
KV_STRING_COMPARISON(==)
KV_STRING_COMPARISON(!=)
KV_STRING_COMPARISON(<)
KV_STRING_COMPARISON(>)
KV_STRING_COMPARISON(<=)
KV_STRING_COMPARISON(>=)
#undef KV_STRING_COMPARISON
// Used when pairs and containers are compared, which would otherwise compare the addresses of the texts.
inline std::strong_ordering operator<=>(const KvString& a, const KvString& b) { return a.compare(b.c_str()) <=> 0; }

class KvAnsiString {
public:
  KvAnsiString() = default;
  KvAnsiString(const char* text, KvCodePageId);
  KvAnsiString(const char* text, int length, KvCodePageId);
  explicit KvAnsiString(const KvString&, KvCodePageId = kCpInternal); // missing characters become "\U+XXXX"
  const char* c_str() const { return m_text.c_str(); }
  operator const char*() const { return c_str(); }
  int getLength() const { // in bytes
    return static_cast<int>(m_text.size()) - (m_codePage == kCpUtf16 && !m_text.empty());
  }
  bool isEmpty() const { return getLength() == 0; }
  KvCodePageId codePage() const { return m_codePage; }
  bool operator==(const KvAnsiString&) const = default;

private:
  std::string m_text; // in kCpUtf16 with an additional closing zero byte
  KvCodePageId m_codePage = kCpUndefined;
};
