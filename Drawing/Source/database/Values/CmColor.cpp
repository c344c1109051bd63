/*
 * Implements the value and the names of a colour, its lookup in colour books, and the undo filing
 * of a transparency. A colour name and its book name are joined to one key, "book$colour", and
 * setNames() keeps the rule that a book name needs a colour name. Both book lookups leave the
 * colour alone until they have found a value; then setBookColor() sets method, value and names
 * together.
 */
#include "CmColor.h"

#include "DbDwgFiler.h"
#include "DbRoot/KvColorBook.h"
#include "KvAssert.h"
#include "KvError.h"
#include "KvNumText.h"
#include "KvRxDictionary.h"

namespace {

// The methods 196 and 199 are neither colours nor one of the special states. Each function that needs a value asserts
// once for them.
#define ASSERT_HAS_VALUE(method) KV_ASSERT_TEXT_ONCE((method) != 196 && (method) != 199, "Invalid Execution.")

// Stands in a key for an empty book name. Reading a key turns it back into an empty one, so a book
// that really has this name loses it.
const KvString kNoBook = L"UNNAMED";

// Called before a single component is set, so that a colour with another method throws and stays
// as it was.
void assertByColor(const KvCmColor& color) {
  if (!color.isByColor()) throw KvError(eNotImplemented);
}

} // namespace

// The names are copied directly, not through setNames(), which would drop a book name that has no
// colour name.
KvCmColor& KvCmColor::operator=(const KvCmColorBase& other) {
  setColor(other.color());
  m_colorName = other.colorName();
  m_bookName = other.bookName();
  return *this;
}

// --- value

KvUInt8 KvCmColor::red() const {
  ASSERT_HAS_VALUE(colorMethod());
  return m_color.red();
}
KvUInt8 KvCmColor::green() const {
  ASSERT_HAS_VALUE(colorMethod());
  return m_color.green();
}
KvUInt8 KvCmColor::blue() const {
  ASSERT_HAS_VALUE(colorMethod());
  return m_color.blue();
}

// The other two components are read and written back: setRed(99) turns 10,20,30 into 99,20,30.
void KvCmColor::setRed(KvUInt8 value) {
  assertByColor(*this);
  setRGB(value, green(), blue());
}
void KvCmColor::setGreen(KvUInt8 value) {
  assertByColor(*this);
  setRGB(red(), value, blue());
}
void KvCmColor::setBlue(KvUInt8 value) {
  assertByColor(*this);
  setRGB(red(), green(), value);
}

// --- names

bool KvCmColor::setNames(const KvString& colorName, const KvString& bookName) {
  m_colorName = colorName;
  // A book name without a colour name is dropped, and the result is then false.
  m_bookName = colorName.isEmpty() ? KvString() : bookName;
  return m_bookName == bookName;
}

// Colour "Red" in book "Book" gives "Book$Red", and without a book "UNNAMED$Red". Without a colour
// name the key is empty.
KvString KvCmColor::getDictionaryKey() const {
  if (m_colorName.isEmpty()) return KvString();
  return (m_bookName.isEmpty() ? KvString(kNoBook) : m_bookName) + L"$" + m_colorName;
}

// Splits at the first $, so a colour name may contain that character but a book name can't:
// "A$B$C" gives book "A" and colour "B$C". A key without $ returns false and leaves the names
// unchanged.
bool KvCmColor::setNamesFromDictionaryKey(const KvString& key) {
  const int end = key.find(L'$');
  if (end < 0) return false;
  const KvString book = key.left(end);
  return setNames(key.mid(end + 1), book == kNoBook ? KvString() : book);
}

// A colour name takes precedence over the value. Otherwise the text depends on the method, and a
// method that is not listed gives an empty string.
KvString KvCmColor::colorNameForDisplay() const {
  if (!m_colorName.isEmpty()) return m_colorName;
  ASSERT_HAS_VALUE(colorMethod());
  switch (int{colorMethod()}) {
  case KvCmEntityColor::kByLayer: return L"BYLAYER";
  case KvCmEntityColor::kByBlock: return L"BYBLOCK";
  case KvCmEntityColor::kByColor: return KvString().format(L"%d,%d,%d", red(), green(), blue());
  case KvCmEntityColor::kNone: return L"None";
  case KvCmEntityColor::kByACI:
  case KvCmEntityColor::kForeground: {
    static constexpr const KvChar* kNames[] = {L"red", L"yellow", L"green", L"cyan", L"blue", L"magenta", L"white"};
    const int index = colorIndex();
    // Index 1 gives "red" and 7 "white"; others, such as 0 or 8, are shown as numbers.
    if (index >= 1 && index <= 7) return kNames[index - 1];
    return KvString().format(L"%d", index);
  }
  case 196:
  case 199: return KvString().format(L"%d", colorIndex());
  default: return KvString();
  }
}

// --- colour books

void KvCmColor::setBookColor(KvUInt32 word, const KvString& bookName, const KvString& colorName) {
  // The method comes first because color() in the next line must supply the top byte when the word
  // has none.
  setColorMethod(KvCmEntityColor::kByColor);
  setColor(word >> 24 ? word : color() | word);           // books may return only the RGB components
  // Going through the key splits unusual names as a file would: book "A$B" with colour "C" becomes
  // book "A" with colour "B$C".
  setNamesFromDictionaryKey(bookName + L"$" + colorName); // the names are the same as after reading a file
}

// Asks the registered colour book service. A service that is not registered and one of another
// class both end as eServiceNotFound, since the cast gives null for either.
KvResult KvCmColor::kvcmGetColorFromColorBookName(KvCmColor& color, const KvString& bookName,
                                                  const KvString& colorName) {
  if (bookName.isEmpty() || colorName.isEmpty()) return eInvalidInput;
  const KvSmartPtr<KvRxDictionary> services = kvrxServiceDictionary(); // null if the library is not initialised
  const KvRxObjectPtr service =
      services.isNull() ? KvRxObjectPtr() : services->getAt(KvRxBooksMapServices::kServiceName);
  auto* const books = dynamic_cast<KvRxBooksMapServices*>(service.get());
  if (!books) return eServiceNotFound;
  KvUInt32 word = 0;
  if (const KvResult result = books->getColor(bookName, colorName, word)) return result;
  color.setBookColor(word, bookName, colorName);
  return eOk;
}

// Does the same with books that the caller supplies. A null entry counts as a book that was not
// found; eColorNotFound means that the book exists but lacks the colour.
KvResult KvCmColor::kvcmGetColorFromColorBookName(KvCmColor& color, const ColorBooks* books, const KvString& bookName,
                                                  const KvString& colorName) {
  if (!books || bookName.isEmpty() || colorName.isEmpty()) return eInvalidInput;
  const auto book = books->find(bookName);
  if (book == books->end() || book->second.isNull()) return eKeyNotFound;
  const KvCmEntityColor* found = book->second->find(colorName);
  if (!found) return eColorNotFound;
  color.setBookColor(found->color(), bookName, colorName);
  return eOk;
}

// --- numbers

KvInt32 KvRoundToLong(double value) { return kvRoundToLong(value); }

// Writes the stored word whole, so that transparencyUndoIn() restores the same bits. The signed
// cast only suits the filer and is reversed on reading.
void transparencyUndoOut(KvDbDwgFiler* pFiler, const KvCmTransparency& transparency) {
  KV_ASSERT_ONCE(pFiler->filerType() == KvDbFiler::kUndoFiler);
  pFiler->wrInt32(static_cast<KvInt32>(transparency.storedWord()));
}

void transparencyUndoIn(KvDbDwgFiler* pFiler, KvCmTransparency& transparency) {
  KV_ASSERT_ONCE(pFiler->filerType() == KvDbFiler::kUndoFiler);
  transparency.setStoredWord(static_cast<KvUInt32>(pFiler->rdInt32()));
}
