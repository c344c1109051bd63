#include "Gi/KvShxFont.h"

#include "KvError.h"
#include "KvStreamBuf.h"
#include <algorithm>
#include <vector>

namespace {

KvUInt16 readUInt16(KvStreamBuf& file) {
  const KvUInt16 low = file.getByte();
  return static_cast<KvUInt16>(low | file.getByte() << 8);
}

// A line of text with the kind of file in it, ended by a byte 26.
bool startsAsShapeFile(KvStreamBuf& file) {
  constexpr KvUInt64 kLongest = 64;
  std::string line;
  for (KvUInt64 rest = std::min(kLongest, file.length()); rest > 0; --rest) {
    const char ch = static_cast<char>(file.getByte());
    if (ch == 26) return line.find(" shapes ") != line.npos;
    line += ch;
  }
  return false;
}

} // namespace

// Behind the first line: the lowest and the highest number, the count, number and size of each shape, and then the
// shapes. Each begins with its name and a zero.
KvSmartPtr<KvShxFont> KvShxFont::read(KvStreamBuf& file) {
  KvSmartPtr<KvShxFont> font;
  if (!startsAsShapeFile(file)) return font;
  font = KvRxObjectImpl<KvShxFont>::createObject();
  file.seek(4, KvDb::kSeekFromCurrent);
  struct Shape {
    KvUInt16 number, size;
  };
  std::vector<Shape> shapes(readUInt16(file));
  for (Shape& shape : shapes) {
    shape.number = readUInt16(file);
    shape.size = readUInt16(file);
  }
  std::string bytes;
  for (const Shape& shape : shapes) {
    bytes.resize(shape.size);
    file.getBytes(bytes.data(), shape.size);
    const size_t end = bytes.find('\0');
    if (end == bytes.npos) throw KvError(eInvalidInput);
    font->m_names.emplace(shape.number, KvString(bytes.c_str(), static_cast<int>(end), kCpAnsi1252));
  }
  return font;
}

KvUInt16 KvShxFont::shapeNumber(const KvString& name) const {
  const auto isNamed = [&](const auto& shape) { return name.iCompare(shape.second) == 0; };
  const auto hit = std::find_if(m_names.begin(), m_names.end(), isNamed);
  return hit == m_names.end() || name.isEmpty() ? 0 : hit->first;
}

KvString KvShxFont::shapeName(KvUInt16 number) const {
  const auto hit = m_names.find(number);
  return hit == m_names.end() ? KvString() : hit->second;
}
