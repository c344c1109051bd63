/*
 * Reads, searches and composes the application information of a drawing, which consists of XML
 * texts keyed by GUID. The read methods fill the texts from a stream; a record set takes a copy of
 * them, and its iterators build a record for the current entry. A record finds attributes by plain
 * text search, which also works on invalid XML, but finds properties through a libxml2 tree that
 * is parsed on first use. The texts that KvDbAppInfo composes are escaped so that the attribute
 * search can read them back.
 */
#include "DbAppInfo.h"

#include "DbDatabase.h"
#include "DbDrawingSummary.h"
#include "DbHostAppServices.h"
#include "DbLibraryInfo.h"
#include "KvRxModule.h"
#include "KvStreamBuf.h"
#include <algorithm>
#include <cwchar>
#include <libxml/parser.h>
#include <libxml/xpath.h>
#include <mutex>
#include <string>
#include <string_view>

// --- escaping of attribute values

namespace {

// The spellings must come from zero-terminated literals, because escapedForXml appends them
// through data(). None is a prefix of another, so their order does not matter.
constexpr std::pair<KvChar, std::wstring_view> kXmlEntities[] = {
    {L'&', L"&amp;"}, {L'<', L"&lt;"}, {L'>', L"&gt;"}, {L'"', L"&quot;"}, {L'\'', L"&apos;"}};

// "=" and "\" are written as numeric references, because attribute() searches for "=" and removes trailing backslashes.
KvString escapedForXml(const KvString& text) {
  KvString escaped;
  for (const KvChar ch : std::wstring_view(text.c_str())) {
    const auto* entity =
        std::find_if(std::begin(kXmlEntities), std::end(kXmlEntities), [&](const auto& e) { return e.first == ch; });
    if (entity != std::end(kXmlEntities))
      escaped += entity->second.data();
    else if (ch == L'=' || ch == L'\\' || ch == L'\t' || ch == L'\n' || ch == L'\r')
      escaped += KvString().format(L"&#%d;", static_cast<int>(ch));
    else if (ch >= L' ') // XML cannot represent other control characters
      escaped += ch;
  }
  return escaped;
}

// Returns the first character of the text, and the length of its escape sequence. The text must be zero-terminated.
std::pair<KvChar, size_t> firstXmlCharacter(std::wstring_view text) {
  for (const auto& [ch, spelling] : kXmlEntities)
    if (text.starts_with(spelling)) return {ch, spelling.size()};
  if (text.starts_with(L"&#")) {
    const bool isHex = text.starts_with(L"&#x");
    KvChar* end;
    // Skips "&#", and also the "x" of a hexadecimal reference. Both &#61; and &#x3D; give "=",
    // with lengths 5 and 6. The parse stops at the first character that is no digit, which must be
    // the semicolon.
    const unsigned long code = std::wcstoul(text.data() + 2 + isHex, &end, isHex ? 16 : 10);
    if (*end == L';' && code > 0 && code <= 0x10FFFF) return {static_cast<KvChar>(code), end + 1 - text.data()};
  }
  // An ampersand that starts no known sequence stands for itself, so malformed text is kept rather
  // than rejected. The length is at least 1, which lets the loop in unescapedFromXml end.
  return {text[0], 1};
}

// Decodes in a single pass and does not look at its own output again, so &amp;lt; becomes &lt; and
// not "<".
KvString unescapedFromXml(const KvString& text) {
  KvString plain;
  for (std::wstring_view rest = text.c_str(); !rest.empty();) {
    const auto [ch, length] = firstXmlCharacter(rest);
    plain += ch;
    rest.remove_prefix(length);
  }
  return plain;
}

} // namespace

// --- this program

KvDbAppInfo::KvDbAppInfo(KvDbHostAppServices* host)
    : version(kvdbGetLibraryInfo()->buildText()),
      comment(L"This file was last saved by an Korvane Guild (KVG) application or an KVG licensed application.") {
  // Without a host, the names come from the library itself. Either way they are escaped, since a
  // quote in a name would end the attribute early.
  const KvString product = escapedForXml(host ? host->product() : kvdbGetLibraryInfo()->productText());
  const KvString company = escapedForXml(host ? host->companyName() : kvdbGetLibraryInfo()->companyText());
  const auto& v = kKvRxApiVersion;
  productXml.format(L"<ProductInformation name =\"%ls\" CompanyName = \"%ls\" build_version=\"%d.%d\" "
                    L"registry_version=\"%d.%d\" install_id_string=\"KVG\" registry_localeID=\"1033\"/>",
                    product.c_str(), company.c_str(), v[2], v[3], v[0], v[1]);
}

// --- single records

template<auto Free> struct KvXmlDeleter {
  void operator()(auto* pointer) const { Free(pointer); }
};
template<class T, auto Free> using XmlPtr = std::unique_ptr<T, KvXmlDeleter<Free>>;

// Owns the parsed form of one record's text. A failed parse leaves the tree null, so it must be
// tested before use.
struct KvDbAppInfoRecord::Document {
  // Loads neither external entities nor a DTD, and ignores the encoding that the text declares.
  explicit Document(const std::string& utf8) {
    static std::once_flag started;
    // Runs the global initialization of libxml2 once per process, even if several threads parse
    // their first record together.
    std::call_once(started, xmlInitParser);
    constexpr int kOptions = XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING | XML_PARSE_IGNORE_ENC;
    tree.reset(xmlReadMemory(utf8.data(), static_cast<int>(utf8.size()), nullptr, "UTF-8", kOptions));
  }
  XmlPtr<xmlDoc, xmlFreeDoc> tree; // null if the text is not valid XML
};

KvDbAppInfoRecord::KvDbAppInfoRecord(const KvGUID& guid, const KvString& text) : m_guid(guid), m_text(text) {}
KvDbAppInfoRecord::~KvDbAppInfoRecord() = default;

int KvDbAppInfoRecord::recordType() const {
  // Product information is tested first, so a text that contains both words counts as product
  // information.
  if (m_text.find(L"ProductInformation") >= 0) return kProductInformation;
  return m_text.find(L"prop_set") >= 0 ? kPropertySet : kOther;
}

// Accepts a name only if "=" follows it, after optional white space, and otherwise searches on
// from there. With name ="A", the search for name skips the space, finds "=" and returns A. If it
// returns false, value is unchanged.
bool KvDbAppInfoRecord::attribute(const KvChar* name, KvString& value) const {
  int place = 0;
  do { // the name may also occur within another value
    if ((place = m_text.find(name, place)) < 0) return false;
    place += static_cast<int>(std::wcslen(name));
    place += static_cast<int>(std::wcsspn(m_text.c_str() + place, L" \t\r\n"));
  } while (m_text.c_str()[place] != L'=');
  // A failed search gives -1, which the addition turns into 0, so 0 means that there is no opening
  // quote.
  const int start = m_text.find(L'"', place) + 1;
  if (start == 0) return false;
  const int end = m_text.find(L'"', start);
  // some programs write \" at the end
  value = unescapedFromXml(end < 0 ? m_text.mid(start) : m_text.mid(start, end - start).trimRight(L'\\'));
  return true;
}

bool KvDbAppInfoRecord::property(int number, const char* kind, KvString& value) const {
  // The document is kept even if parsing failed, so invalid text is parsed only once.
  if (!m_pDocument) m_pDocument = std::make_unique<Document>(m_text.toUtf8());
  if (!m_pDocument->tree) return false;
  const XmlPtr<xmlXPathContext, xmlXPathFreeContext> context(xmlXPathNewContext(m_pDocument->tree.get()));
  if (!context) return false;
  // For number 2 and kind "name" this is //prop_set/prop[@id='2']/name. The kind goes into the
  // path as it stands, so it must be a plain element name.
  const std::string path = "//prop_set/prop[@id='" + std::to_string(number) + "']/" + kind;
  const XmlPtr<xmlXPathObject, xmlXPathFreeObject> found(xmlXPathEvalExpression(BAD_CAST path.c_str(), context.get()));
  if (!found || xmlXPathNodeSetIsEmpty(found->nodesetval)) return false;
  const xmlNode* child = found->nodesetval->nodeTab[0]->children;
  // Takes the value from the first child alone, which must be text or CDATA. An empty element has
  // no child and counts as not found.
  if (!child || (child->type != XML_TEXT_NODE && child->type != XML_CDATA_SECTION_NODE) || !child->content)
    return false;
  value = KvString::fromUtf8(reinterpret_cast<const char*>(child->content));
  return true;
}

// --- sets of records

KvDbAppInfoRecordIterator::KvDbAppInfoRecordIterator(std::shared_ptr<const KvDbAppInfoTexts> texts)
    : m_pTexts(std::move(texts)), m_position(m_pTexts->begin()) {}

void KvDbAppInfoRecordIterator::next() {
  // At the end this does nothing, so extra calls do no harm.
  if (!done()) ++m_position;
}

KvSharedPtr<KvDbAppInfoRecord> KvDbAppInfoRecordIterator::record() const {
  // Builds a new record at each call, so a document parsed by one record is not shared with the
  // next.
  return done() ? nullptr : new KvDbAppInfoRecord(m_position->first, m_position->second);
}

// The copy is made once and shared with the iterators. They stay valid after the set is gone, and
// later changes to the source do not reach them.
KvDbAppInfoRecordSet::KvDbAppInfoRecordSet(const KvDbAppInfoTexts& texts)
    : m_pTexts(std::make_shared<KvDbAppInfoTexts>(texts)) {}

KvSharedPtr<KvDbAppInfoRecordIterator> KvDbAppInfoRecordSet::newIterator() const {
  // An empty set gives null instead of an iterator that is already done, so callers must test the
  // result.
  return m_pTexts->empty() ? nullptr : new KvDbAppInfoRecordIterator(m_pTexts);
}

KvSharedPtr<KvDbAppInfoRecordSet> KvDbAppInfoDataStructure::getRecordSet() const {
  return new KvDbAppInfoRecordSet(texts);
}

KvSharedPtr<KvDbAppInfoRecordSet> KvDbDatabase::getAppInfo() const {
  const auto& stored = KvDbDrawingSummary::of(this).appInfo;
  return stored ? stored->getRecordSet() : nullptr;
}

KvSharedPtr<KvDbAppInfoRecordSet> KvDbDatabase::getAppInfoHistory() const {
  const auto& stored = KvDbDrawingSummary::of(this).appInfoHistory;
  return stored ? stored->getRecordSet() : nullptr;
}

// --- reading

namespace {

template<class Number> Number rdAppInfoNumber(KvStreamBuf* stream) {
  KvUInt8 bytes[sizeof(Number)];
  stream->getBytes(bytes, sizeof bytes);
  Number number = 0;
  // Combines the bytes from last to first, as the stream is little-endian: 34 12 gives 0x1234 on
  // any machine.
  for (size_t i = sizeof bytes; i-- > 0;) number = static_cast<Number>(number << 8 | bytes[i]);
  return number;
}

KvGUID rdAppInfoGuid(KvStreamBuf* stream) {
  KvUInt8 bytes[16];
  stream->getBytes(bytes, sizeof bytes);
  return KvGUID(bytes);
}

KvString rdAppInfoText(KvStreamBuf* stream) { // the length includes the terminating zero
  std::u16string units(rdAppInfoNumber<KvUInt16>(stream), 0);
  // A length of 0 has no terminating zero either; without this return, size() - 1 would wrap
  // around. A length of 6 means 12 bytes and 5 characters.
  if (units.empty()) return KvString();
  stream->getBytes(units.data(), static_cast<KvUInt32>(2 * units.size()));
  return KvString::fromUtf16(units.data(), units.size() - 1);
}

} // namespace

void KvDbAppInfoDataStructure::read(KvStreamBuf* stream) {
  if (!stream) throw KvError(eNullPointer);
  value = rdAppInfoNumber<KvUInt32>(stream);
  name = rdAppInfoText(stream);
  // The order of the calls is the layout in the stream: a GUID and then its text, repeated count
  // times.
  for (auto count = rdAppInfoNumber<KvUInt32>(stream); count > 0; --count) {
    const KvGUID guid = rdAppInfoGuid(stream);
    const KvString text = rdAppInfoText(stream);
    KvTrace(L"rec = %ls\n", text.c_str());
    // If a GUID occurs twice, the later text replaces the earlier one, while guids keeps both
    // entries in stream order. Nothing is cleared first, so a second read adds to what is there.
    texts[guid] = text;
    guids.push_back(guid);
  }
}

void KvDbAppInfoHistoryDataStructure::read(KvStreamBuf* stream) {
  if (!stream) throw KvError(eNullPointer);
  // Two GUIDs precede the records, which then have the same layout as in the other structure.
  first = rdAppInfoGuid(stream);
  second = rdAppInfoGuid(stream);
  records.read(stream);
}
