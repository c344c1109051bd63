// KvError: the exception that the library throws, by value. It has a result code and a description; copies share them.
// Operations that can fail in normal use return a KvResult instead.
#pragma once

#include "KvString.h"
#include "KvTypes.h"
#include <exception>

class KvErrorContext;
class KvRxClass;

class KvError : public std::exception {
public:
  explicit KvError(KvResult code);
  KvError(KvResult code, const KvString& subject); // what the error is about, such as a name; follows the message
  explicit KvError(const KvString& text);          // with the code eTextError
  explicit KvError(const KvChar* text);
  explicit KvError(KvErrorContext* context); // takes over the caller's reference
  KvError(const KvError&) noexcept;
  KvError& operator=(const KvError&) noexcept;
  ~KvError() override;

  KvResult code() const;
  KvString description() const; // made on demand from the translated messages; never throws
  KvErrorContext* context() const { return m_pContext; }
  KvError& attachPreviousError(const KvError& previous); // its description follows that of this error
  const char* what() const noexcept override;            // the description as UTF-8

private:
  KvErrorContext* m_pContext;
  mutable std::string m_what;
};

// For results that must not be ignored where there is no way to return them: kvThrowIfFailed(line->setLayer(id)).
// Throws KvError(result) unless `result` is eOk. `subject` is what the call was about: a result cannot tell it.
inline void kvThrowIfFailed(KvResult result) {
  if (result != eOk) throw KvError(result);
}
inline void kvThrowIfFailed(KvResult result, const KvString& subject) {
  if (result != eOk) throw KvError(result, subject);
}

class KvError_InvalidIndex : public KvError {
public:
  KvError_InvalidIndex();
  ~KvError_InvalidIndex() override;
};

class KvError_InvalidKey : public KvError {
public:
  explicit KvError_InvalidKey(const KvString& key = KvString());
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
