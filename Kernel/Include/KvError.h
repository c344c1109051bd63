// KvError: what the library throws, by value. It carries a result code and a text; copies share both.
// Operations that can be refused in normal use answer a KvResult instead.
#pragma once

#include "KvString.h"
#include "KvTypes.h"
#include <exception>

class KvErrorContext;
class KvRxClass;

class KvError : public std::exception {
public:
  explicit KvError(KvResult code);
  explicit KvError(const KvString& text); // code eTextError
  explicit KvError(const KvChar* text);
  explicit KvError(KvErrorContext* context); // takes the reference over
  KvError(const KvError&) noexcept;
  KvError& operator=(const KvError&) noexcept;
  ~KvError() override;

  KvResult code() const;
  KvString description() const; // made on demand from the host's messages; never throws
  KvErrorContext* context() const { return m_pContext; }
  KvError& attachPreviousError(const KvError& previous);
  const char* what() const noexcept override; // the description as UTF-8

private:
  KvErrorContext* m_pContext;
  mutable std::string m_what;
};

class KvError_InvalidIndex : public KvError {
public:
  KvError_InvalidIndex();
  ~KvError_InvalidIndex() override;
};

class KvError_InvalidKey : public KvError {
public:
  KvError_InvalidKey();
  ~KvError_InvalidKey() override;
};

class KvError_NotThatKindOfClass : public KvError {
public:
  KvError_NotThatKindOfClass(const KvRxClass* fromClass, const KvRxClass* toClass); // either may be null
  ~KvError_NotThatKindOfClass() override;
  const KvRxClass* fromClass() const;
  const KvRxClass* toClass() const;
};

class KvError_FileNotFound : public KvError {
public:
  explicit KvError_FileNotFound(const KvString& fileName);
  ~KvError_FileNotFound() override;
  KvString fileName() const;
};
