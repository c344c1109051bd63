/*
 * Loads linetypes from a text file and saves them to one. A definition is a header,
 * "*name,description", followed by a pattern of an alignment letter, dash lengths and bracketed
 * texts or shapes. Loading picks the headers whose names match, splits each pattern at its commas,
 * builds a record from the fields and adds it to the linetype table, with text styles for shape
 * files where needed. Saving builds the same syntax from the records and leaves out, with a
 * warning, a linetype whose texts or shapes could not be read again.
 */
#include "DbLinetypeFile.h"

#include "DbDatabase.h"
#include "DbLinetypeTable.h"
#include "DbLinetypeTableRecordImpl.h"
#include "DbTextStyleTable.h"
#include "DbTextStyleTableRecordImpl.h"
#include "Host/HostReports.h"
#include "KvCaseMapping.h"
#include "KvCodePage.h"
#include "KvNumText.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include "KvStringBuf.h"
#include <cmath>
#include <numbers>
#include <optional>

namespace {

constexpr KvChar kCommentStart[] = L";;", kTextEnd[] = L"\",";
constexpr int kLongestDescription = 47;

KvStringBuf::CharFormat charFormatOf(KvDb::TextFileEncoding encoding) {
  switch (encoding) {
  case KvDb::kTextFileEncodingANSI: return KvStringBuf::kAnsi;
  case KvDb::kTextFileEncodingUTF8: return KvStringBuf::kUtf8;
  case KvDb::kTextFileEncodingUTF16: return KvStringBuf::DefaultUTF16Type();
  case KvDb::kTextFileEncodingUTF16LE: return KvStringBuf::kUtf16LE;
  case KvDb::kTextFileEncodingUTF16BE: return KvStringBuf::kUtf16BE;
  case KvDb::kTextFileEncodingUTF32: return KvStringBuf::DefaultUTF32Type();
  case KvDb::kTextFileEncodingUTF32LE: return KvStringBuf::kUtf32LE;
  case KvDb::kTextFileEncodingUTF32BE: return KvStringBuf::kUtf32BE;
  default: return KvStringBuf::DefaultingType();
  }
}

// A negative place means that the search found nothing, so the whole text is kept.
KvString partBefore(const KvString& text, int place) { return place < 0 ? text : text.left(place); }

// --- reading

void requireInPattern(bool isSound) {
  // The exception ends the whole load. Linetypes from earlier headers have already been added by
  // then.
  if (!isSound) throw KvError(eNoLinetype);
}

bool readCleanLine(KvStringBuf& file, KvString& line) {
  if (!file.getString(line)) return false;
  line = partBefore(line, line.find(kCommentStart)).trimLeft();
  return true;
}

KvString readPatternLine(KvStringBuf& file) { // empty at the end of the file
  // Blank and comment lines add nothing and are passed over. A comma at the end continues the
  // pattern: "A,.5," and "-.25" become "A,.5,-.25".
  KvString pattern, line;
  while ((pattern.isEmpty() || pattern.right(1) == L",") && readCleanLine(file, line)) pattern += line;
  return pattern;
}

// Characters that are not in the code page of a file are written as "\U+" and their number.
class LineTypeTokenizer {
public:
  explicit LineTypeTokenizer(const KvString& line) : m_line(line) {}
  // After the last field the position is one past the length. A position equal to the length means
  // that the line ended with a comma, and one empty field is still to come.
  bool atEnd() const { return m_position > m_line.getLength(); }
  KvString rest() const { return KvCharMapper::convertCIFcoding(m_line.mid(m_position)); }

  KvString next() { // commas in the quoted text of an element are not separators
    requireInPattern(!atEnd());
    // For ["A,B",STANDARD] the search for the separator starts at the closing quote, so the field
    // is ["A,B" with its comma. Without a closing quote followed by a comma, the field takes the
    // rest of the line.
    int end = m_line.mid(m_position, 2) == L"[\"" ? m_line.find(kTextEnd, m_position + 2) : m_position;
    if (end >= 0) end = m_line.find(L',', end);
    if (end < 0) end = m_line.getLength();
    const int start = std::exchange(m_position, end + 1);
    return KvCharMapper::convertCIFcoding(m_line.mid(start, end - start));
  }

private:
  KvString m_line;
  int m_position = 0;
};

class LineTypeHelper {
public:
  LineTypeHelper(KvDbDatabase* database, KvDb::DuplicateLinetypeLoading duplicates)
      : m_pLinetypes(database->getLinetypeTableId().safeOpenObject(KvDb::kForWrite)),
        m_pStyles(database->getTextStyleTableId().safeOpenObject(KvDb::kForWrite)), m_duplicates(duplicates) {}

  // The pattern is read completely before add(), so a malformed one leaves no linetype in the
  // table. A style for its shape file may have been added, though.
  void load(const KvString& name, const KvString& description, const KvString& pattern) {
    LineTypeTokenizer fields(pattern);
    const KvString alignment = fields.next().makeUpper();
    requireInPattern(alignment == L"A" || alignment == L"S");
    const KvDbLinetypeTableRecordPtr linetype = KvDbLinetypeTableRecord::createObject();
    linetype->setName(name);
    linetype->setComments(description.left(kLongestDescription));
    linetype->setIsScaledToFit(alignment == L"S");
    writing<KvDbLinetypeTableRecordImpl>(linetype.get())->setDashes(dashesOf(fields));
    linetype->setPatternLength(linetype->patternLength());
    add(linetype);
  }

private:
  // A bracketed element belongs to the dash before it and adds none of its own:
  // .5,-.2,["GAS",STANDARD],-.25 gives three dashes, the second with the text. An element without
  // a preceding dash is rejected.
  KvGiLinetype::Dashes dashesOf(LineTypeTokenizer& fields) {
    KvGiLinetype::Dashes dashes;
    while (!fields.atEnd()) {
      const KvString field = fields.next();
      if (field.left(1) == L"[") {
        requireInPattern(!dashes.isEmpty());
        dashes.last() = dashWithElement(dashes.last().length, field.mid(1), fields);
        continue;
      }
      requireInPattern(dashes.size() < KvDbLinetypeTableRecordImpl::kMostDashes);
      dashes.append(KvGiLinetypeDash());
      dashes.last().length = kvStrToD(field);
    }
    return dashes;
  }

  // The tokenizer has already delivered the first field of the element, "shown". This takes the
  // source and then the transforms, up to the field that ends with a bracket. If the bracket is
  // missing, the tokenizer runs out of fields and throws.
  KvGiLinetypeDash dashWithElement(double length, const KvString& shown, LineTypeTokenizer& fields) {
    KvGiLinetypeDash dash;
    dash.length = length;
    dash.shapeScale = 1;
    bool isClosed = false;
    const auto next = [&] {
      const KvString field = fields.next();
      isClosed = field.right(1) == L"]";
      // isClosed counts as 1 here and so removes the closing bracket.
      return field.left(field.getLength() - isClosed);
    };
    const KvString source = next();
    while (!isClosed) transform(dash, next());

    // A quoted field is a text, and its style must already exist under the given name. Otherwise
    // it is the name of a shape, and the source is a shape file, for which a style is created if
    // necessary.
    if (shown.left(1) == L"\"") {
      dash.styleId = m_pStyles->getAt(source);
      dash.text = shown.mid(1, shown.getLength() - 2);
      dash.set(KvGiLinetypeDash::kHasText, !dash.text.isEmpty());
      requireInPattern(dash.styleId);
    } else {
      dash.styleId = styleOfFile(source);
      // This needs the style found above. A shape number of 0 is rejected below.
      dash.shapeNumber = KvDbTextStyleTableRecordImpl::shapeIndexByName(dash.styleId, shown);
      dash.set(KvGiLinetypeDash::kHasShape, true);
      requireInPattern(dash.shapeNumber);
    }
    return dash;
  }

  // Takes a field such as "R=90". Scale and offsets return at once; the three rotation keys go on
  // to the conversion from degrees, so 90 is stored as about 1.5708.
  static void transform(KvGiLinetypeDash& dash, const KvString& field) {
    requireInPattern(field.getLength() >= 3 && field[1] == L'=');
    const double value = kvStrToD(field.mid(2));
    const KvChar key = kvToUpper(field[0]);
    switch (key) {
    case L'S': dash.shapeScale = value; return;
    case L'X': dash.shapeOffset.x = value; return;
    case L'Y': dash.shapeOffset.y = value; return;
    case L'U': dash.set(KvGiLinetypeDash::kIsUpright, true); break;
    default: requireInPattern(key == L'A' || key == L'R'); dash.set(KvGiLinetypeDash::kIsUcsOriented, key == L'A');
    }
    dash.shapeRotation = value / 180 * std::numbers::pi;
  }

  // Linetypes that use the same shape file share one style. File names are compared without regard
  // to case, and a new style is added without a name.
  KvDbObjectId styleOfFile(const KvString& fileName) {
    for (const KvDbTextStyleTableRecordPtr style : m_pStyles->records())
      if (!style.isNull() && style->fileName().iCompare(fileName) == 0) return style->objectId();
    const KvDbTextStyleTableRecordPtr style = KvDbTextStyleTableRecord::createObject();
    style->setFileName(fileName);
    style->setIsShapeFile(true);
    style->setTextSize(0);
    return m_pStyles->add(style);
  }

  // To replace a linetype, its existing record is overwritten, so that its object id and the
  // references to it stay valid. Unless duplicates are replaced or ignored, the exception goes on
  // to the caller of the load.
  void add(KvDbLinetypeTableRecord* linetype) {
    try {
      m_pLinetypes->add(linetype);
    } catch (const KvError_DuplicateRecordName& taken) {
      if (m_duplicates == KvDb::kDltReplace)
        taken.existingRecordId().safeOpenObject(KvDb::kForWrite)->copyFrom(linetype);
      else if (m_duplicates != KvDb::kDltIgnore)
        throw;
    }
  }

  const KvDbLinetypeTablePtr m_pLinetypes;
  const KvDbTextStyleTablePtr m_pStyles;
  const KvDb::DuplicateLinetypeLoading m_duplicates;
};

// --- writing

KvString lengthInPattern(double value) { // for example "12.", ".5", "-.25" or "0"
  KvString text = kvDToStr(value, 'f', 6).trimLeft(L'0').trimRight(L'0');
  text.replace(L"-0.", L"-.");
  // Values that round to zero at six places have lost all their digits by now: 0 has become "."
  // and -0.0000001 has become "-.".
  return text == L"." || text == L"-." ? L"0" : text;
}

// The reader would end the header at a line break and cut it at a comment mark, so the text stops
// there.
KvString upToEndOfLine(const KvString& text) {
  const KvString line = partBefore(text, text.findOneOf(L"\r\n"));
  return partBefore(line, line.find(kCommentStart));
}

std::optional<KvString> shownAndSource(const KvGiLinetypeDash& dash) { // nothing if it could not be read again
  const KvDbTextStyleTableRecordPtr style = KvDbObjectId(dash.styleId).openObject();
  if (style.isNull()) return {};
  const bool isText = !dash.text.isEmpty();
  const KvString shown =
      isText ? dash.text : KvDbTextStyleTableRecordImpl::shapeNameByIndex(dash.styleId, dash.shapeNumber);
  const KvString source = isText ? style->getName() : style->fileName();
  const KvString both = (isText ? L"\"" + shown + L"\"" : shown) + L"," + source;
  // These would split the element in the wrong place when read: a quote and comma inside the text,
  // a comma in a shape name or source, or a source whose last bracket looks like the end of the
  // element.
  const bool isDivided = shown.find(isText ? kTextEnd : L",") >= 0 || source.find(L',') >= 0 || source.right(1) == L"]";
  if (shown.isEmpty() || source.isEmpty() || isDivided || upToEndOfLine(both) != both) return {};
  return both;
}

KvString transformsOf(const KvGiLinetypeDash& dash) {
  KvString text;
  const bool isUpright = dash.has(KvGiLinetypeDash::kIsUpright),
             isAbsolute = dash.has(KvGiLinetypeDash::kIsUcsOriented);
  // A rotation of 0 must still be written if a flag is set, because only the key letter carries
  // the flag, as in "u=0". If both flags are set, "u" is written.
  if (dash.shapeRotation != 0 || isUpright || isAbsolute) {
    text += isUpright ? L",u=" : isAbsolute ? L",a=" : L",r=";
    text += lengthInPattern(dash.shapeRotation / std::numbers::pi * 180).trimRight(L'.');
  }
  const KvGeVector2d offset = dash.shapeOffset.isZeroLength() ? KvGeVector2d() : dash.shapeOffset;
  for (const auto& [key, value] : {std::pair(L",x=", offset.x), {L",y=", offset.y}, {L",s=", dash.shapeScale}})
    if (value != 0) text += key + lengthInPattern(value);
  return text;
}

// One element that cannot be written makes the result empty, so that no linetype is saved with
// only part of its pattern.
std::optional<KvString> definitionOf(const KvDbLinetypeTableRecord* linetype) {
  KvString text = L"*" + linetype->getName() + L"," + upToEndOfLine(linetype->comments()) + L"\r\n";
  text += linetype->isScaledToFit() ? L"S" : L"A";
  for (const KvGiLinetypeDash& dash : reading<KvDbLinetypeTableRecordImpl>(linetype)->dashes()) {
    text += L"," + lengthInPattern(dash.length);
    if (!dash.styleId) continue;
    const std::optional<KvString> element = shownAndSource(dash);
    if (!element) return {};
    text += L",[" + *element + transformsOf(dash) + L"]";
  }
  return text;
}

} // namespace

void KvDbDatabase::loadLineTypeFile(const KvString& namePattern, const KvString& fileName,
                                    KvDb::DuplicateLinetypeLoading duplicates, KvDb::TextFileEncoding encoding) {
  KvStaticRxObject<KvStringBuf> file;
  file.init(kvrxSystemServices()->openFile(fileName, Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting),
            charFormatOf(encoding));
  LineTypeHelper loader(this, duplicates);
  bool hasLoaded = false;
  for (KvString line; readCleanLine(file, line);) {
    // This also passes over the pattern lines of linetypes whose names did not match.
    if (line.left(1) != L"*") continue;
    LineTypeTokenizer header(line.mid(1));
    const KvString name = header.next();
    if (!kvutWcMatchNoCase(name, namePattern)) continue;
    const KvString pattern = readPatternLine(file);
    if (pattern.isEmpty()) break;
    loader.load(name, header.rest(), pattern);
    hasLoaded = true;
  }
  // Linetypes that were ignored as duplicates count as loaded, so this happens only if no matching
  // name with a pattern was found.
  if (!hasLoaded) throw KvError(eNoLinetype, namePattern);
}

void kvDbSaveLineTypeFile(KvDbDatabase& database, KvStreamBuf& stream, KvDb::TextFileEncoding encoding) {
  const KvDbLinetypeTablePtr table = database.getLinetypeTableId().safeOpenObject();
  const KvDbObjectIdArray standard = {table->getLinetypeByBlockId(), table->getLinetypeByLayerId(),
                                      database.getLinetypeContinuousId()};
  const KvStringBuf::CharFormat format = charFormatOf(encoding);
  KvStringBuf::WriteUnicodeHeader(format, &stream);
  for (const KvDbLinetypeTableRecordPtr linetype : table->records()) {
    // Linetypes of xrefs and the three standard ones are not written.
    if (linetype.isNull() || linetype->isDependent() || standard.contains(linetype->objectId())) continue;
    const std::optional<KvString> definition = definitionOf(linetype);
    if (!definition) {
      kvdbWarn(eNotApplicable, linetype->objectId());
      continue;
    }
    KvStringBuf::WriteString(format, &stream, *definition);
    KvStringBuf::WriteNL(format, &stream, true);
  }
  stream.flush();
}
