// The locale under which the library classifies characters and prints numbers: always the same, never the host's.
#pragma once

#include <locale.h>

locale_t kvPrivateLocale();

// Gives the calling thread the private locale while a C library function runs that takes none.
class KvPrivateLocaleScope {
public:
  KvPrivateLocaleScope() : m_previous(uselocale(kvPrivateLocale())) {}
  ~KvPrivateLocaleScope() { uselocale(m_previous); }
  KvPrivateLocaleScope(const KvPrivateLocaleScope&) = delete;
  KvPrivateLocaleScope& operator=(const KvPrivateLocaleScope&) = delete;

private:
  locale_t m_previous;
};
