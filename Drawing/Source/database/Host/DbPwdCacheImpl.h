// KvPwdCacheImpl: the password cache of the application services. It stores its own copies of the texts, and overwrites
// them before it frees their memory. Drawings in several threads share it.
#pragma once

#include "DbSecurity.h"
#include "KvThreads.h"
#include <deque>

class KvPwdCacheImpl : public KvPwdCache {
public:
  void add(const KvString& password) override {
    const KvMutexAutoLock lock(m_mutex);
    m_passwords.emplace_back(password);
  }
  KvSmartPtr<KvPwdIterator> newIterator() override;

private:
  friend class KvPwdIteratorImpl;
  static KvString ownCopy(const KvString& text) { return KvString(text.c_str(), text.getLength()); }
  struct Password {
    explicit Password(const KvString& password) : text(ownCopy(password)) {}
    ~Password() {
      for (int i = 0; i < text.getLength(); ++i) text.setAt(i, L' ');
    }
    Password(const Password&) = delete;
    KvString text;
  };
  const Password* at(size_t index) { // null after the last one
    const KvMutexAutoLock lock(m_mutex);
    return index < m_passwords.size() ? &m_passwords[index] : nullptr;
  }
  KvMutex m_mutex;
  std::deque<Password> m_passwords; // a deque does not move its elements when it grows
};
