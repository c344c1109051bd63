#include "KvCaseMapping.h"

#include <clocale>
#include <cwctype>
#include <locale.h>

namespace {
// Made once and never freed: names are compared until the last static object is gone.
locale_t privateLocale() {
  static const locale_t locale = [] {
    locale_t utf8 = newlocale(LC_ALL_MASK, "C.UTF-8", nullptr);
    return utf8 ? utf8 : newlocale(LC_ALL_MASK, "C", nullptr);
  }();
  return locale;
}
} // namespace

KvChar kvToUpper(KvChar ch) {
  if (ch < 0x80) return ch >= L'a' && ch <= L'z' ? ch - 32 : ch;
  return static_cast<KvChar>(towupper_l(static_cast<wint_t>(ch), privateLocale()));
}

KvChar kvToLower(KvChar ch) {
  if (ch < 0x80) return ch >= L'A' && ch <= L'Z' ? ch + 32 : ch;
  return static_cast<KvChar>(towlower_l(static_cast<wint_t>(ch), privateLocale()));
}

bool kvIsSpace(KvChar ch) { return iswspace_l(static_cast<wint_t>(ch), privateLocale()); }
bool kvIsAlpha(KvChar ch) { return iswalpha_l(static_cast<wint_t>(ch), privateLocale()); }
bool kvIsAlnum(KvChar ch) { return iswalnum_l(static_cast<wint_t>(ch), privateLocale()); }
bool kvIsDigit(KvChar ch) { return ch >= L'0' && ch <= L'9'; }
