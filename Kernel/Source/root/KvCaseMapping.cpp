#include "KvCaseMapping.h"

#include "KvAssert.h"
#include "KvPrivateLocale.h"
#include <cwctype>

// Created once and never freed: names are compared until the last static object is destroyed.
locale_t kvPrivateLocale() {
  static const locale_t locale = [] {
    if (const locale_t utf8 = newlocale(LC_ALL_MASK, "C.UTF-8", nullptr)) return utf8;
    KvAssert("The system lacks the locale C.UTF-8: case is ignored for the letters A to Z only.", __FILE__, __LINE__);
    return newlocale(LC_ALL_MASK, "C", nullptr);
  }();
  return locale;
}

KvChar kvToUpperBeyondAscii(KvChar ch) {
  const auto capital = static_cast<KvChar>(towupper_l(static_cast<wint_t>(ch), kvPrivateLocale()));
  return capital < 0x80 ? ch : capital; // in Turkish, the dotless i is another letter than "i", which also becomes "I"
}
KvChar kvToLowerBeyondAscii(KvChar ch) {
  return static_cast<KvChar>(towlower_l(static_cast<wint_t>(ch), kvPrivateLocale()));
}

int kvCompareNoCase(const KvChar* a, const KvChar* b) {
  for (;; ++a, ++b) {
    if (*a != *b) {
      const KvChar upperA = kvToUpper(*a), upperB = kvToUpper(*b);
      if (upperA != upperB) return upperA < upperB ? -1 : 1;
    }
    if (!*a) return 0;
  }
}

bool kvIsSpace(KvChar ch) { return iswspace_l(static_cast<wint_t>(ch), kvPrivateLocale()); }
bool kvIsAlpha(KvChar ch) { return iswalpha_l(static_cast<wint_t>(ch), kvPrivateLocale()); }
bool kvIsAlnum(KvChar ch) { return iswalnum_l(static_cast<wint_t>(ch), kvPrivateLocale()); }
