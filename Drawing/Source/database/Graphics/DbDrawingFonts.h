// KvDbDrawingFonts: the fonts that replace those of texts for characters that these lack. Several threads may draw at
// once, and each text is measured in a context of its own.
#pragma once

#include "Database/DrawingPart.h"
#include "Gi/KvFont.h"
#include <map>
#include <mutex>

class KvDbDrawingFonts : public KvDrawingPart<KvDbDrawingFonts> {
public:
  KvSmartPtr<KvFont> fontWith(KvChar ch, const KvFont& lacking); // null if there is none

private:
  KvSmartPtr<KvFont> choose(KvChar ch, const KvFont& lacking) const;

  std::mutex m_mutex;
  std::map<std::pair<KvString, KvChar>, KvSmartPtr<KvFont>> m_chosen; // by the typeface that lacks the character
};
