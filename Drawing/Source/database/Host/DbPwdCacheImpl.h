// KvPwdCacheImpl: the password cache of the host services. Its texts are its own, shared with no other string, and are
// overwritten before their memory goes back.
#pragma once

#include "DbSecurity.h"
#include <deque>

class KvPwdCacheImpl : public KvPwdCache {
public:
  void add(const KvString& password) override { m_passwords.emplace_back(password); }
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
  std::deque<Password> m_passwords; // a deque: growing leaves no copies behind
};
