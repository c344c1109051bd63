// Reading shape files, and finding shapes in them.
#include "Gi/KvShxFont.h"

#include "KvError.h"
#include "KvStreamBuf.h"
#include "KvTextIterator.h"
#include <algorithm>
#include <vector>

namespace {

KvUInt16 readUInt16(KvStreamBuf& file) {
  const KvUInt16 low = file.getByte();
  return static_cast<KvUInt16>(low | file.getByte() << 8);
}

// Returns the first line, which contains the kind of file and ends with a byte 26, or an empty text if there is none.
std::string firstLine(KvStreamBuf& file) {
  constexpr KvUInt64 kLongest = 64;
  std::string line;
  for (KvUInt64 rest = std::min(kLongest, file.length()); rest > 0; --rest) {
    const char ch = static_cast<char>(file.getByte());
    if (ch == 26) return line;
    line += ch;
  }
  return {};
}

} // namespace

// After the first line, a "shapes" file has the lowest and the highest shape number, the count, the number and size of
// each shape, and then the shapes. A "unifont" file has the count, and each shape directly after its number and size.
KvSmartPtr<KvShxFont> KvShxFont::read(KvStreamBuf& file) {
  const std::string line = firstLine(file);
  const bool isUnicode = line.find(" unifont ") != line.npos;
  if (!isUnicode && line.find(" shapes ") == line.npos) return nullptr;
  KvSmartPtr<KvShxFont> font = KvRxObjectImpl<KvShxFont>::createObject();
  font->m_isUnicode = isUnicode;
  if (!isUnicode) file.seek(4, KvDb::kSeekFromCurrent);
  std::vector<std::pair<KvUInt16, KvUInt16>> index(readUInt16(file));
  for (auto& [number, size] : index) {
    number = readUInt16(file);
    size = readUInt16(file);
    if (isUnicode) font->readShape(file, number, size);
  }
  if (!isUnicode)
    for (const auto& [number, size] : index) font->readShape(file, number, size);
  return font;
}

void KvShxFont::readShape(KvStreamBuf& file, KvUInt16 number, KvUInt16 size) {
  std::string bytes(size, '\0');
  file.getBytes(bytes.data(), size);
  const size_t end = bytes.find('\0'); // of the name
  if (end == bytes.npos) throw KvError(eInvalidInput);
  m_shapes.emplace(number, Shape{KvString(bytes.c_str(), static_cast<int>(end), kCpAnsi1252), bytes.substr(end + 1)});
}

const KvShxFont::Shape* KvShxFont::find(KvUInt32 number) const {
  const auto hit = number <= 0xFFFF ? m_shapes.find(static_cast<KvUInt16>(number)) : m_shapes.end();
  return hit == m_shapes.end() ? nullptr : &hit->second;
}

const KvShxFont::Shape* KvShxFont::shapeOf(KvChar ch, KvCodePageId page) const {
  if (m_isUnicode || ch < 0x80) return find(static_cast<KvUInt32>(ch));
  // The degree, plus-minus and diameter signs have the numbers 256 to 258, or 127 to 129 in older fonts.
  const size_t sign =
      std::wstring{KvTextIterator::kDegree, KvTextIterator::kPlusMinus, KvTextIterator::kDiameter}.find(ch);
  const bool isSign = sign != std::wstring::npos;
  const Shape* shape = isSign ? find(256 + KvUInt32(sign)) : nullptr;
  if (KvUInt16 code = 0; !shape && KvCharMapper::unicodeToCodepage(ch, page, code) == eOk) shape = find(code);
  return !shape && isSign ? find(127 + KvUInt32(sign)) : shape;
}

KvUInt16 KvShxFont::shapeNumber(const KvString& name) const {
  const auto isNamed = [&](const auto& shape) { return name.iCompare(shape.second.name) == 0; };
  const auto hit = std::find_if(m_shapes.begin(), m_shapes.end(), isNamed);
  return hit == m_shapes.end() || name.isEmpty() ? 0 : hit->first;
}

KvString KvShxFont::shapeName(KvUInt16 number) const {
  const Shape* shape = find(number);
  return shape ? shape->name : KvString();
}
