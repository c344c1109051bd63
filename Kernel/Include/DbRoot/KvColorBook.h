// Colour books: lists of named colours, as published by makers of paints and inks.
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

  const KvCmEntityColor* find(const KvString& name) const { // the first colour of that name, ignoring case, or null
    for (const Group& group : groups)
      for (const Color& entry : group)
        if (entry.name.iCompare(name) == 0) return &entry.color;
    return nullptr;
  }

  std::vector<Group> groups;
};

} // namespace KvColorBook

// The colour books of the application. An application that has any derives a class from this one and puts an object of
// it into the service dictionary (kvrxServiceDictionary) under kServiceName.
class KvRxBooksMapServices : public KvRxObject {
public:
  static constexpr KvConstString kServiceName = L"KVRX_COLOR_BOOKS_CACHE";
  virtual KvResult getColor(const KvString& bookName, const KvString& colorName, KvUInt32& color) = 0; // eOk if found
};
