/*
 * Builds errors as chains of reference-counted contexts, which hold a code and the data for a text
 * that is composed only when description or what asks for it. A KvError owns one reference to its
 * first context: the factory functions hand over the one they create, a copy adds one, and the
 * destructor releases it. Copies therefore share a chain. attachPreviousError appends another
 * chain at the end, and completeDescription joins the parts from first to last.
 */
#include "KvError.h"

#include "KvAssert.h"
#include "KvErrorContext.h"
#include "KvRxSystemServices.h"
#include "KvRxInit.h"

KV_NO_CONS_DEFINE_MEMBERS(KvErrorContext, KvRxObject);

namespace {

// Must not throw, because it serves error reporting: a failure on the way, such as lack of memory,
// gives an empty text.
KvString messageOf(KvResult code, const KvMsgArgs& args = {}) noexcept {
  try {
    if (KvRxSystemServices* services = kvrxSystemServices()) return services->formatMessageArgs(code, args);
    return KvRxStdServices().formatMessageArgs(code, args); // the library is not started
  } catch (...) {
    return KvString();
  }
}

class CodeContext : public KvErrorContext {
public:
  KvString description() const override {
    KvString text = messageOf(m_code);
    // The subject brings its own separator: the message "Key: " with the subject "A" gives "Key:
    // A", and without a subject just "Key".
    if (text.right(2) == L": ") text = text.left(text.getLength() - 2); // the message has a place for the subject
    return m_subject.isEmpty() ? text : text + L": " + m_subject;
  }
  KvResult code() const override { return m_code; }
  KvResult m_code;
  KvString m_subject;
};

class TextContext : public KvErrorContext {
public:
  KvString description() const override { return m_text; }
  KvResult code() const override { return eTextError; }
  KvString m_text;
};

class ClassContext : public KvErrorContext {
public:
  KvString description() const override {
    return messageOf(eNotThatKindOfClass) + L": " + nameOf(m_from) + L" -> " + nameOf(m_to);
  }
  KvResult code() const override { return eNotThatKindOfClass; }
  static KvString nameOf(const KvSmartPtr<KvRxClass>& cls) { return cls.isNull() ? KvString(L"?") : cls->name(); }
  KvSmartPtr<KvRxClass> m_from, m_to; // references: the classes may be unregistered before the text is made
};

class FileContext : public KvErrorContext {
public:
  KvString description() const override { return messageOf(eFileNotFound, KvMsgArgs::of(m_fileName)); }
  KvResult code() const override { return eFileNotFound; }
  KvString m_fileName;
};

template<class Context> KvSmartPtr<Context> newContext() { return KvRxObjectImpl<Context>::createObject(); }

KvErrorContext* codeContext(KvResult code, const KvString& subject = KvString()) {
  KV_ASSERT(code != eOk); // many callers return the code as a result, and 0 would mean success
  auto context = newContext<CodeContext>();
  context->m_code = code == eOk ? eTextError : code;
  context->m_subject = subject;
  return context.detach();
}

KvErrorContext* textContext(const KvString& text) {
  auto context = newContext<TextContext>();
  context->m_text = text;
  return context.detach();
}

KvErrorContext* classContext(const KvRxClass* from, const KvRxClass* to) {
  auto context = newContext<ClassContext>();
  context->m_from = from;
  context->m_to = to;
  return context.detach();
}

KvErrorContext* fileContext(const KvString& fileName) {
  auto context = newContext<FileContext>();
  context->m_fileName = fileName;
  return context.detach();
}

} // namespace

KvString KvErrorContext::completeDescription() const {
  KvString text = description();
  for (const KvErrorContext* context = previous(); context; context = context->previous())
    text += L" - " + context->description();
  return text;
}

KvError::KvError(KvResult code) : m_pContext(codeContext(code)) {}
KvError::KvError(KvResult code, const KvString& subject) : m_pContext(codeContext(code, subject)) {}
KvError::KvError(const KvString& text) : m_pContext(textContext(text)) {}
KvError::KvError(const KvChar* text) : KvError(KvString(text)) {}
// Takes over the caller's reference without adding one; null becomes eTextError.
KvError::KvError(KvErrorContext* context) : m_pContext(context ? context : codeContext(eTextError)) {}
KvError::KvError(const KvError& other) noexcept : std::exception(other), m_pContext(other.m_pContext) {
  m_pContext->addRef();
}
KvError& KvError::operator=(const KvError& other) noexcept {
  // Added before the release: on self-assignment the context could otherwise be destroyed while it
  // is still needed.
  other.m_pContext->addRef();
  m_pContext->release();
  m_pContext = other.m_pContext;
  // The cached text belongs to the old context; what() composes it anew.
  m_what.clear();
  return *this;
}
KvError::~KvError() { m_pContext->release(); }

KvResult KvError::code() const { return m_pContext->code(); }

KvString KvError::description() const {
  try {
    return m_pContext->completeDescription();
  } catch (...) {
    return KvString();
  }
}

KvError& KvError::attachPreviousError(const KvError& previous) {
  KvErrorContext* last = m_pContext;
  while (last->previous()) last = last->previous();
  // Chains that share any context also share the last one, so looking for the last is enough. An
  // error attached to itself is caught here too.
  for (const KvErrorContext* context = previous.m_pContext; context; context = context->previous())
    if (context == last) return *this; // already in the chain: a cycle would never end
  last->setPrevious(previous.m_pContext);
  m_what.clear();
  return *this;
}

const char* KvError::what() const noexcept {
  try {
    // The text is kept in m_what because the returned pointer must outlive the call; it holds
    // until the error is changed or destroyed.
    if (m_what.empty()) m_what = description().toUtf8();
    return m_what.c_str();
  } catch (...) {
    return "KvError";
  }
}

KvError_InvalidIndex::KvError_InvalidIndex() : KvError(eInvalidIndex) {}
KvError_InvalidIndex::~KvError_InvalidIndex() = default;
KvError_InvalidKey::KvError_InvalidKey(const KvString& key) : KvError(eKeyNotFound, key) {}
KvError_InvalidKey::~KvError_InvalidKey() = default;

KvError_NotThatKindOfClass::KvError_NotThatKindOfClass(const KvRxClass* from, const KvRxClass* to)
    : KvError(classContext(from, to)) {}
KvError_NotThatKindOfClass::~KvError_NotThatKindOfClass() = default;
const KvRxClass* KvError_NotThatKindOfClass::fromClass() const {
  // The cast relies on the ClassContext that the constructor made; attachPreviousError leaves it
  // in first place, since it appends. The caller gets no reference of its own to the class.
  return static_cast<ClassContext*>(context())->m_from.get();
}
const KvRxClass* KvError_NotThatKindOfClass::toClass() const {
  return static_cast<ClassContext*>(context())->m_to.get();
}

KvError_FileNotFound::KvError_FileNotFound(const KvString& fileName) : KvError(fileContext(fileName)) {}
KvError_FileNotFound::~KvError_FileNotFound() = default;
KvString KvError_FileNotFound::fileName() const { return static_cast<FileContext*>(context())->m_fileName; }
