#include "KvCodePage.h"

#include "KvString.h"
#include <cstring>

KvString::KvString(const char* text, KvCodePageId codePage) : KvString(text, text ? static_cast<int>(std::char_traits<char>::length(text)) : 0, codePage) {}
KvString::KvString(const char* text, int length, KvCodePageId) : KvString(text && length > 0 ? fromUtf8({text, size_t(length)}) : KvString()) {}
KvString::KvString(const KvAnsiString& text) : KvString(text.c_str(), text.getLength(), text.codePage()) {}

KvAnsiString::KvAnsiString(const char* text, KvCodePageId codePage) : m_text(text ? text : ""), m_codePage(codePage) {}
KvAnsiString::KvAnsiString(const char* text, int length, KvCodePageId codePage)
    : m_text(text ? std::string(text, strnlen(text, static_cast<size_t>(length))) : std::string()), m_codePage(codePage) {}
KvAnsiString::KvAnsiString(const KvString& text, KvCodePageId codePage) : m_text(text.toUtf8()), m_codePage(codePage) {}
