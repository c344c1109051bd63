/*
 * Reads and writes the groups of a DXF text for objects that load or save themselves. The reader
 * moves through one stretch of the text with a current group and one peeked group, and gathers the
 * coordinates of a point into one item, searching the rest of the object for those that are out of
 * place. The writer turns texts into the encoding of the version, maps ids to those of the file,
 * and queues owned ids for the saver. Both sides keep track of being in an xrecord, where markers
 * are plain data and texts must survive unchanged.
 */
#include "DxfTextFiler.h"

#include "DbDatabase.h"
#include "DbDxfLoader.h"
#include "DbFilerController.h"
#include "DbHostAppServices.h"
#include "Files/IdsInFiles.h"
#include "Host/HostReports.h"
#include "KvCaseMapping.h"
#include <algorithm>

namespace {

constexpr int kNextCoordinate = 10; // added to a code
constexpr KvChar kControlOffset = 0x40;

bool isSameText(std::string_view bytes, const KvString& ascii) {
  return std::equal(bytes.begin(), bytes.end(), ascii.c_str(), ascii.c_str() + ascii.getLength());
}

// Markers, and the names of applications and layers in extended data. Some programs write blanks beside them.
bool isWord(int code) { return code == 0 || code == 102 || code == 1001 || code == 1003; }

// "^J" is a line feed, and "^ " the caret itself.
KvString withoutCarets(const KvString& text) {
  // "^J" gives 0x4A - 0x40 = 0x0A. The bounds admit "^A" to "^_" and leave "^@" as it is, since a
  // null character would cut the text short. A caret before anything else is kept.
  std::wstring plain;
  for (const KvChar* next = text.c_str(); *next; ++next)
    if (*next == L'^' && next[1] > kControlOffset && next[1] < kControlOffset + L' ')
      plain += static_cast<KvChar>(*++next - kControlOffset);
    else if (plain += *next; *next == L'^' && next[1] == L' ')
      ++next;
  return plain.c_str();
}

KvString withCarets(const KvString& text) {
  std::wstring escaped;
  // Since a caret gets a blank behind it, the literal text "^J" becomes "^ J" and is read back as
  // "^J", not as a line feed. The cast keeps negative values of a signed character type from
  // passing for control characters.
  for (const KvChar ch : std::wstring_view(text.c_str()))
    if (ch == L'^' || static_cast<KvUInt32>(ch) < L' ')
      escaped += {L'^', ch == L'^' ? L' ' : static_cast<KvChar>(ch + kControlOffset)};
    else
      escaped += ch;
  return escaped.c_str();
}

} // namespace

// --- position of the reader

void KvDxfTextFiler::openR(const KvDxfLines& lines, Stretch stretch, std::string_view closing) {
  // The lines are not copied, so they must outlive the reading.
  m_pLines = &lines;
  m_stretch = stretch;
  m_closing = closing;
  m_records.clear();
  // A group peeked in the former text must not be taken for one at the same place in the new text.
  m_peekedAt = kNowhere;
  seek(static_cast<KvInt64>(stretch.begin), KvDb::kSeekFromStart);
}

void KvDxfTextFiler::seek(KvInt64 offset, KvDb::FilerSeekType type) {
  const size_t base = type == KvDb::kSeekFromStart ? 0 : type == KvDb::kSeekFromEnd ? m_stretch.end : m_place;
  // A negative offset works through unsigned wraparound: 100 plus -10 gives 90. A result below
  // zero becomes huge and fails the check below.
  const size_t place = base + static_cast<size_t>(offset);
  // the last line end may be missing
  if (place < m_stretch.begin || place > m_pLines->end() + 2) throw KvError(eEndOfData);
  m_item.begin = m_place = place;
}

const KvDxfGroup& KvDxfTextFiler::readNext() {
  // If the read throws, no half-filled group is left marked as valid.
  m_peekedAt = kNowhere;
  // At the end of the stretch a group 0 of no length is made up from m_closing. Taking it does not
  // move the place, so it can be read any number of times.
  if (!m_pLines->read(m_place, m_stretch.end, m_peeked)) m_peeked = {0, m_closing, m_stretch.end, m_stretch.end};
  m_peekedAt = m_place;
  return m_peeked;
}

std::optional<KvDxfGroup> KvDxfTextFiler::findAhead(int code) const {
  std::optional<KvDxfGroup> found;
  // The assignment yields a filled optional, which counts as true and stops the search at the
  // first match.
  lookAhead([&](const KvDxfGroup& group) { return group.code == code && (found = group); });
  return found;
}

void KvDxfTextFiler::skipNextRecord() {
  nextItem();
  while (!atEndOfObject()) m_place = m_peeked.end;
}

void KvDxfTextFiler::skipDamage(size_t from, std::string_view code) {
  m_item.begin = m_place = m_pLines->nextRecord(from, m_stretch.end, code);
}

bool KvDxfTextFiler::atEOF() {
  const int code = peek().code;
  // Extended data ends the object's own data, as does the next subclass marker or embedded object.
  // In an xrecord, 100 and 101 are ordinary values.
  return code == 0 || code == 1001 || ((code == 100 || code == 101) && !m_isInXrecord);
}

bool KvDxfTextFiler::atSubclassData(const KvString& subclassName) {
  // The marker is consumed if it matches; otherwise the reader stays in front of it, and the
  // caller can try another name.
  if (peek().code != 100 || !isSameText(m_peeked.word(), subclassName)) return false;
  nextItem();
  m_isInXrecord = isSameText("AcDbXrecord", subclassName);
  return true;
}

bool KvDxfTextFiler::atEmbeddedObjectStart() { return peek().code == 101 && nextItem() == 101; }

int KvDxfTextFiler::nextItem() {
  m_item = peek();
  m_place = m_item.end;
  m_numCoordinates = 0;
  if (m_item.code == 0) m_isInXrecord = false;
  // Remembers where the current subclass part begins, which limits the search in findBehind.
  if (m_item.code == 0 || m_item.code == 100) m_partBegin = m_item.end;
  if (KvDxfCode::_getType(m_item.code) != KvDxfCode::Point) return m_item.code;
  for (KvDxfGroup& next : m_coordinates) {
    if (!m_pLines->read(m_place, m_stretch.end, next)) break;
    // With codes 10, 20, 30 the item takes all three groups. With 10, 20, 40 it ends behind the
    // 20, and the 40 is the next item.
    if (next.code != m_item.code + (m_numCoordinates + 1) * kNextCoordinate) break;
    ++m_numCoordinates;
    m_place = next.end;
  }
  return m_item.code;
}

// --- values

// Some programs write all x coordinates of an entity before all y coordinates, or z last, or y before x.
double KvDxfTextFiler::coordinate(int index) const {
  if (index <= m_numCoordinates) return m_pLines->realOf(index == 0 ? m_item : m_coordinates[index - 1]);
  const int code = m_item.code + index * kNextCoordinate;
  std::optional<KvDxfGroup> found;
  lookAhead([&](const KvDxfGroup& group) {
    if (group.code == code) found = group;
    // The next point with the same code, the next subclass and extended data end the search, since
    // a coordinate behind them belongs to something else. With 10, 11, 20, 21, the y of point 10
    // is found beyond the 11.
    return found || group.code == m_item.code || group.code == 100 || group.code == 1001;
  });
  if (!found) found = findBehind(code);
  // A coordinate that is found nowhere is 0, as the z of a flat point.
  return found ? m_pLines->realOf(*found) : 0;
}

// Returns none if the object has already had a point with the same code, since the group may belong to that one.
std::optional<KvDxfGroup> KvDxfTextFiler::findBehind(int code) const {
  constexpr size_t kFurthest = 2048; // in bytes; objects with long lists have their coordinates in order
  // After a seek, the item can lie before m_partBegin; the first test keeps the unsigned
  // difference from wrapping.
  if (m_item.begin < m_partBegin || m_item.begin - m_partBegin > kFurthest) return {};
  std::optional<KvDxfGroup> found;
  KvDxfGroup group;
  for (size_t place = m_partBegin; m_pLines->read(place, m_item.begin, group); place = group.end) {
    if (group.code == m_item.code) return {};
    if (group.code == code) found = group;
  }
  return found;
}

double KvDxfTextFiler::rdDouble() {
  // nextItem has already gone past y and z. A caller that wants a single number gets x, and the
  // place returns to just behind it, so the following groups are read as items of their own.
  if (m_numCoordinates > 0 && m_place > m_item.end) m_place = m_item.end;
  return m_pLines->realOf(m_item);
}

KvString KvDxfTextFiler::textOf(const KvDxfGroup& group) const {
  std::string_view bytes = isWord(group.code) && !m_isInXrecord ? group.word() : group.value;
  bytes = bytes.substr(0, bytes.find('\0'));
  // "\U+00B0" is decoded below for texts in a code page alone; in Unicode texts it stays as
  // written.
  const bool isUnicode = dwgVersion() > KvDb::vAC18 || m_codePage == kCpUtf8;
  KvString text =
      isUnicode ? KvString::fromUtf8(bytes) : KvString(bytes.data(), static_cast<int>(bytes.size()), m_codePage);
  // After decoding, since it may be the second byte of a character.
  if (bytes.find('^') != bytes.npos) text = withoutCarets(text);
  return isUnicode || bytes.find('\\') == bytes.npos ? text : KvCharMapper::convertCIFcoding(text);
}

// Some programs write the name of the object instead of its handle.
KvDbObjectId KvDxfTextFiler::rdObjectId() {
  KvUInt64 handle;
  if (!KvDxfLines::isHandle(m_item.word(), handle)) {
    KvDbBaseHostAppServices& host = kvdbHostOf(database());
    const KvDbDxfLoader* loader = m_pController->castToDxfLoader();
    const KvDbObjectPtr reading = loader ? loader->objectBeingRead().openObject() : nullptr;
    kvdbReportUndefined(this, reading, host.formatMessage(msgHandle, rdString()), host.formatMessage(msgSetToDefault));
    handle = 0;
  }
  // The id is obtained even if its object has not been read yet, so references may point forward
  // in the file. Handle 0 means no object.
  return handle == 0 ? KvDbObjectId() : database()->getKvDbObjectId(handle, true);
}

KvDbObjectId KvDxfTextFiler::rdRecordOf(const KvDbObjectId& table) {
  KvDbObjectId& record = m_records[table][m_item.value];
  // This covers both a name not looked up before and a record erased since. The names are kept per
  // table, because the same name can occur in several.
  if (record.isErased()) record = KvDbDxfFiler::rdRecordOf(table);
  return record;
}

void KvDxfTextFiler::rdBinaryChunk(KvBinaryData& value) {
  const std::string_view digits = m_item.word();
  // Checked in full before `value` is touched. Two digits make a byte: "3F" gives 3 * 16 + 15 =
  // 63.
  if (digits.size() % 2 != 0 || std::any_of(digits.begin(), digits.end(), [](char c) { return kvHexDigit(c) < 0; }))
    throw m_pLines->errorAt(m_item.begin, L"the bytes of a group are not hexadecimal");
  value.resize(static_cast<KvUInt32>(digits.size() / 2));
  for (KvUInt32 i = 0; i < value.size(); ++i)
    value[i] = static_cast<KvUInt8>(kvHexDigit(digits[2 * i]) * 16 + kvHexDigit(digits[2 * i + 1]));
}

// --- writing

void KvDxfTextFiler::wrName(int code, const KvString& value) {
  wrString(code, dwgVersion() > KvDb::vAC12 ? value : KvString(value).makeUpper());
}

void KvDxfTextFiler::wrString(int code, const KvString& value) {
  if (code == 0) m_isInXrecord = value == L"XRECORD";
  char plain[64]; // most texts are short and the same in every code page
  size_t length = 0;
  const KvChar* next = value.c_str();
  while (length < sizeof plain && *next >= L' ' && *next <= L'~' && *next != L'^' && *next != L'\\')
    plain[length++] = static_cast<char>(*next++);
  // The end of the text was reached, so all of it is in `plain`; exactly 64 characters still fit.
  // Otherwise the text is converted from its beginning.
  if (*next == 0) return m_pOutput->text(code, {plain, length});
  if (dwgVersion() > KvDb::vAC18) return m_pOutput->text(code, withCarets(value).toUtf8());
  // In displayed texts, "\U+00B0" stands for its character. Data of applications must be read back unchanged.
  const bool isData = m_isInXrecord || code == 1000;
  // Protection lets a literal "\U+00B0" in such data survive the decoding in textOf.
  const KvString text = isData ? KvCharMapper::protectCIFcoding(value) : value;
  m_pOutput->text(code, KvAnsiString(withCarets(text), m_codePage).c_str());
}

void KvDxfTextFiler::wrObjectId(int code, KvDbObjectId value) {
  constexpr int kFirstOwnerCode = 350, kLastOwnerCode = 369;
  // A null id must not take the shortcut, even while m_lastWritten is null itself.
  if (value.isNull() || value != m_lastWritten) { // most objects have the same owner as the one before
    value = kvdbIdInFile(this, value, KvDxfCode::_getType(code) == KvDxfCode::HardPointerId);
    if (value.isNull()) return wrHandle(code, KvDbHandle());
    m_lastWritten = value;
  }
  value = m_lastWritten; // the given one can be that of a loaded xref
  wrHandle(code, value.getNonForwardedHandle());
  // These codes express ownership, and writeObjects finds its objects through them. A reference
  // such as 340 queues nothing.
  if (code >= kFirstOwnerCode && code <= kLastOwnerCode) m_owned.push_back(value);
}

void KvDxfTextFiler::wrCoordinates(int code, std::initializer_list<double> values, int precision) {
  for (const double value : values)
    m_pOutput->real(std::exchange(code, code + kNextCoordinate), value, decimals(precision));
}

void KvDxfTextFiler::wrBinaryChunk(int code, const KvUInt8* data, KvUInt32 length) {
  constexpr KvUInt32 kBytesPerLine = 127;
  KvUInt32 done = 0;
  // The body runs once even for no bytes, giving an empty group. 300 bytes become lines of 127,
  // 127 and 46 bytes, with two digits for each byte.
  do {
    std::string digits;
    for (const KvUInt32 last = done + std::min(length - done, kBytesPerLine); done < last; ++done)
      digits += {"0123456789ABCDEF"[data[done] >> 4], "0123456789ABCDEF"[data[done] & 15]};
    m_pOutput->text(code, digits);
  } while (done < length);
}
