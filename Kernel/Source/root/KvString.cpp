/*
 * A reference-counted wide string whose text is copied only when a shared one is changed. m_text
 * points at the characters, which follow a Header with the count, length and capacity in the same
 * block; empty strings use one static text. Changes either go through writable(), which provides
 * an unshared text of the wanted length, or build a new string and assign it. The length in the
 * header and the ending zero must agree, and writable() sets both.
 */
#include "KvString.h"

#include "KvAlloc.h"
#include "KvAssert.h"
#include "KvCaseMapping.h"
#include "KvError.h"
#include "KvPrivateLocale.h"
#include "KvTextScratch.h"
#include <algorithm>
#include <cwchar>
#include <limits>
#include <new>

// Constant initialization makes this text ready before dynamic initializers run, so static strings
// elsewhere can already use it.
constinit KvString::EmptyText KvString::s_empty{{{1}, 0, 0, 0}, {}};
const KvString KvString::kEmpty;

namespace {
int lengthOf(const KvChar* text) {
  if (!text) return 0;
  const size_t length = std::wcslen(text);
  // Two lengths within this limit can be added without overflowing an int.
  if (length > size_t(std::numeric_limits<int>::max() / 8)) throw KvError(eOutOfMemory);
  return static_cast<int>(length);
}
} // namespace

KvChar* KvString::newText(int length, int capacity) {
  if (capacity < length || capacity > std::numeric_limits<int>::max() / 4) throw KvError(eOutOfMemory);
  // The extra character is for the ending zero. The other characters are left for the caller to
  // fill in.
  void* block = kvrxAllocOrThrow(sizeof(Header) + (size_t(capacity) + 1) * sizeof(KvChar));
  Header* header = new (block) Header{{1}, length, capacity, 0};
  KvChar* text = reinterpret_cast<KvChar*>(header + 1);
  text[length] = 0;
  return text;
}

void KvString::freeText(KvChar* text) { kvrxFree(reinterpret_cast<Header*>(text) - 1); }

KvString::KvString(const KvChar* text) : KvString(text, std::numeric_limits<int>::max()) {}

// The largest int means "up to the zero". Any other length is an upper limit, and a zero within it
// still ends the text: L"ab\0cd" with length 5 gives "ab".
KvString::KvString(const KvChar* text, int length) : m_text(emptyText()) {
  if (!text || length <= 0) return;
  const KvChar* end =
      length == std::numeric_limits<int>::max() ? text + lengthOf(text) : std::find(text, text + length, KvChar(0));
  if (end != text) std::copy(text, end, m_text = newText(static_cast<int>(end - text), static_cast<int>(end - text)));
}

KvString::KvString(KvChar ch, int repeat) : m_text(emptyText()) {
  if (ch && repeat > 0) std::fill_n(m_text = newText(repeat, repeat), repeat, ch);
}

// Returns a text that belongs to this string alone, with its length and ending zero set.
// Characters beyond the old length are not initialized, so the caller must write them. The text
// may move, so earlier pointers into it must not be used afterwards.
KvChar* KvString::writable(int length) {
  Header* own = header();
  // The static empty text starts with a count of 1 as well, so the count alone does not show that
  // a text may be written.
  const bool isOwn = m_text != emptyText() && own->refs == 1;
  if (isOwn && own->capacity >= length) {
    own->length = length;
    m_text[length] = 0;
    return m_text;
  }
  const int kept = std::min(own->length, length);
  // Only a text that is being extended gets room to grow. A copy of a shared text is usually not changed again.
  const int capacity = isOwn ? std::max({length, own->length + own->length / 2, 15}) : length;
  // If an unshared, full text of 100 characters is extended to 101, the capacity becomes max(101,
  // 150, 15) = 150, and the next 49 single characters need no new block. A shared text would get
  // exactly 101.
  KvChar* text = newText(length, capacity);
  std::copy_n(m_text, kept, text);
  // The old text may be freed here, so its characters must have been copied before. If newText()
  // throws, the string is unchanged.
  release();
  return m_text = text;
}

KvString& KvString::append(const KvChar* text, int length) {
  if (length <= 0) return *this;
  const int old = getLength();
  // Subtracting from the limit avoids the overflow that old + length could cause.
  if (length > std::numeric_limits<int>::max() / 4 - old) throw KvError(eOutOfMemory);
  // The text may be a part of this one.
  const KvString kept = text >= m_text && text <= m_text + old ? *this : KvString();
  // If the source lies in this text, the reference in `kept` makes the text count as shared.
  // writable() then takes a new block, and the old one stays valid until the copy is done.
  std::copy_n(text, length, writable(old + length) + old);
  return *this;
}

KvString& KvString::operator+=(const KvString& text) {
  return isEmpty() ? *this = text : append(text.c_str(), text.getLength());
}
KvString& KvString::operator+=(const KvChar* text) { return append(text, lengthOf(text)); }
KvString& KvString::operator+=(KvChar ch) { return append(&ch, ch ? 1 : 0); }

void KvString::throwInvalidIndex() { throw KvError_InvalidIndex(); }

void KvString::setAt(int index, KvChar ch) {
  if (index < 0 || index >= getLength()) throwInvalidIndex();
  // For "abcd", setAt(2, 0) asks for length 2 and leaves "ab", so the stored length stays in step
  // with the zero.
  writable(ch ? getLength() : index)[index] = ch; // a zero ends the text
}

int KvString::compare(const KvChar* other) const {
  if (other == m_text) return 0;
  return std::wcscmp(m_text, other ? other : L"");
}

int KvString::iCompare(const KvChar* other) const {
  return other == m_text ? 0 : kvCompareNoCase(m_text, other ? other : L"");
}

KvString KvString::left(int n) const { return n >= getLength() ? *this : KvString(m_text, n); }
KvString KvString::right(int n) const { return mid(getLength() - std::clamp(n, 0, getLength())); }
KvString KvString::mid(int from) const { return mid(from, getLength()); }
KvString KvString::mid(int from, int n) const {
  // Positions out of range are clamped and do not throw: for "abcde", mid(3, 10) gives "de" and
  // mid(9, 1) an empty string. Limiting n by the rest avoids computing from + n, which could
  // overflow.
  from = std::clamp(from, 0, getLength());
  n = std::clamp(n, 0, getLength() - from);
  return from == 0 && n == getLength() ? *this : KvString(m_text + from, n);
}

int KvString::find(KvChar ch, int from) const {
  const int start = std::clamp(from, 0, getLength());
  // wcschr() would find the ending zero, so a zero is excluded here and gives -1.
  const KvChar* hit = ch ? std::wcschr(m_text + start, ch) : nullptr;
  return hit ? static_cast<int>(hit - m_text) : -1;
}

int KvString::find(const KvChar* text, int from) const {
  const int start = std::clamp(from, 0, getLength());
  // An empty or null text is found at once, at the clamped start position.
  const KvChar* hit = std::wcsstr(m_text + start, text ? text : L"");
  return hit ? static_cast<int>(hit - m_text) : -1;
}

int KvString::findOneOf(const KvChar* characters) const {
  const KvChar* hit = characters ? std::wcspbrk(m_text, characters) : nullptr;
  return hit ? static_cast<int>(hit - m_text) : -1;
}

int KvString::reverseFind(KvChar ch) const {
  const KvChar* hit = ch ? std::wcsrchr(m_text, ch) : nullptr;
  return hit ? static_cast<int>(hit - m_text) : -1;
}

int KvString::replace(KvChar from, KvChar to) {
  const int first = find(from);
  // A zero as replacement would cut the text short, so nothing is replaced. These tests come
  // before writable(), which might copy a shared text for no change.
  if (first < 0 || from == to || !to) return 0;
  int count = 0;
  KvChar* text = writable(getLength());
  for (KvChar* p = text + first; *p; ++p)
    if (*p == from) {
      *p = to;
      ++count;
    }
  return count;
}

int KvString::replace(const KvChar* from, const KvChar* to) {
  const int fromLength = lengthOf(from);
  if (!fromLength) return 0;
  KvString result;
  int count = 0, done = 0;
  // The search goes on in the unchanged original, behind the last hit, so inserted text is not
  // searched: replacing "a" by "aa" in "aba" gives "aabaa" and a count of 2. Both arguments may
  // point into this string, as it is assigned only at the end.
  for (int hit = find(from); hit >= 0; hit = find(from, done)) {
    result.append(m_text + done, hit - done);
    result += to;
    done = hit + fromLength;
    ++count;
  }
  if (count) {
    result.append(m_text + done, getLength() - done);
    *this = result;
  }
  return count;
}

int KvString::remove(KvChar ch) {
  if (find(ch) < 0) return 0;
  const int old = getLength();
  KvChar* text = writable(old);
  const int kept = static_cast<int>(std::remove(text, text + old, ch) - text);
  // The text is already unshared and large enough, so this only sets the shorter length and the
  // ending zero.
  writable(kept);
  return old - kept;
}

int KvString::insert(int index, const KvChar* text) {
  // The new string is complete before it is assigned, so `text` may be a part of this one.
  index = std::clamp(index, 0, getLength());
  *this = left(index) + text + mid(index);
  return getLength();
}

int KvString::deleteChars(int index, int n) {
  const int length = getLength();
  // Limiting n to the rest keeps index + n from overflowing when a caller passes a huge n to
  // delete up to the end.
  if (index >= 0 && index < length && n > 0) *this = left(index) + mid(index + std::min(n, length - index));
  return getLength();
}

KvString& KvString::mapCharacters(KvChar (*map)(KvChar)) {
  const KvChar* first = m_text;
  while (*first && map(*first) == *first) ++first;
  if (!*first) return *this; // a shared text stays shared
  // Kept as an index, since writable() may move the text and leave `first` pointing into the old
  // one.
  const int start = static_cast<int>(first - m_text);
  for (KvChar* text = writable(getLength()) + start; *text; ++text) *text = map(*text);
  return *this;
}

KvString& KvString::makeUpper() { return mapCharacters(kvToUpper); }
KvString& KvString::makeLower() { return mapCharacters(kvToLower); }

namespace {
template<class Test> int firstNot(const KvString& text, Test test) {
  int i = 0;
  while (i < text.getLength() && test(text.c_str()[i])) ++i;
  return i;
}
template<class Test> int endOfLastNot(const KvString& text, Test test) {
  // Gives the length that remains: 2 for "ab" followed by blanks, 0 if the test holds for the
  // whole text.
  int i = text.getLength();
  while (i > 0 && test(text.c_str()[i - 1])) --i;
  return i;
}
} // namespace

KvString& KvString::trimLeft() { return *this = mid(firstNot(*this, kvIsSpace)); }
KvString& KvString::trimRight() { return *this = left(endOfLastNot(*this, kvIsSpace)); }
KvString& KvString::trimLeft(KvChar ch) {
  return *this = mid(firstNot(*this, [ch](KvChar c) { return c == ch; }));
}
KvString& KvString::trimRight(KvChar ch) {
  return *this = left(endOfLastNot(*this, [ch](KvChar c) { return c == ch; }));
}

KvString& KvString::format(const KvChar* fmt, ...) {
  va_list args;
  va_start(args, fmt);
  formatV(fmt, args);
  va_end(args);
  return *this;
}

KvString& KvString::formatV(const KvChar* fmt, va_list args) {
  constexpr size_t kLimit = 1 << 20; // a failure with this size is due to an invalid argument
  const KvPrivateLocaleScope pointAsDecimalSign;
  // vswprintf() reports a buffer that is too small only as a failure, without the size it needs.
  // So 256, 1024 and so on up to 1048576 characters are tried.
  for (size_t size = 256; size <= kLimit; size *= 4) {
    KvTextScratch<KvChar> scratch(size);
    va_list copy;
    // A call uses up its argument list, so each attempt needs a fresh copy.
    va_copy(copy, args);
    const int written = std::vswprintf(scratch.get(), size, fmt, copy);
    va_end(copy);
    // This string is replaced only after formatting, so the arguments may point into its old text.
    if (written >= 0) return *this = KvString(scratch.get(), written);
  }
  KV_ASSERT(!"format");
  return *this = KvString();
}

// The operators append to a temporary made from the left operand. Since writable() does not write
// to a shared text, the operand itself keeps its characters.
KvString operator+(const KvString& a, const KvString& b) { return KvString(a) += b; }
KvString operator+(const KvString& a, const KvChar* b) { return KvString(a) += b; }
KvString operator+(const KvChar* a, const KvString& b) { return KvString(a) += b; }
KvString operator+(const KvString& a, KvChar b) { return KvString(a) += b; }
KvString operator+(KvChar a, const KvString& b) { return KvString(a, 1) += b; }
