// The locale in which the library classifies characters and prints numbers. It does not depend on the application's.
#pragma once

#include <locale.h>

locale_t kvPrivateLocale();

// Sets the private locale for the calling thread while it exists, for C library functions without a locale argument.
class KvPrivateLocaleScope {
public:
  KvPrivateLocaleScope() : m_previous(uselocale(kvPrivateLocale())) {}
  ~KvPrivateLocaleScope() { uselocale(m_previous); }
  KvPrivateLocaleScope(const KvPrivateLocaleScope&) = delete;
  KvPrivateLocaleScope& operator=(const KvPrivateLocaleScope&) = delete;

private:
  locale_t m_previous;
};
