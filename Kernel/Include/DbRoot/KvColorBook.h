// Colour books: lists of named colours, as paint and ink makers publish them.
#pragma once

#include "KvCmEntityColor.h"
#include "KvRxObject.h"
#include "KvString.h"
#include <vector>

namespace KvColorBook {

class KvColorBookRGB8 {
public:
  struct Color {
    KvString name;
    KvCmEntityColor color;
  };
  using Group = std::vector<Color>; // a page of the book

  const KvCmEntityColor* find(
      const KvString& name) const { // the first of that name, case ignored; null when there is none
    for (const Group& group : groups)
      for (const Color& entry : group)
        if (entry.name.iCompare(name) == 0) return &entry.color;
    return nullptr;
  }

  std::vector<Group> groups;
};

} // namespace KvColorBook

// The host's colour books. A host that has some puts an object of a class of its own under kServiceName into the
// service dictionary (kvrxServiceDictionary).
class KvRxBooksMapServices : public KvRxObject {
public:
  static constexpr KvConstString kServiceName = L"KVRX_COLOR_BOOKS_CACHE";
  virtual KvResult getColor(const KvString& bookName, const KvString& colorName, KvUInt32& color) = 0; // eOk when found
};
