/*
 * Builds the exceptions for system variables that are unknown, have an invalid value or don't fit
 * model space. Each constructor creates a context with the name, and with the limits if they are
 * given, and hands it to KvError. The text is composed only when description() is called. The
 * accessors cast the context back to the type that the constructor put there.
 */
#include "DbErrorInvalidSysvar.h"

#include "DbDxfFiler.h"
#include "KvErrorContext.h"
#include "KvMessages.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"

namespace {

// Without system services no message can be formatted, so the general text for eInvalidInput is
// returned and the arguments are ignored.
template<class... Args> KvString message(int number, const Args&... args) {
  KvRxSystemServices* services = kvrxSystemServices();
  return services ? services->formatMessage(number, args...) : KvError(eInvalidInput).description();
}

// Common base of the contexts here; nameOf() relies on it.
class SysvarContext : public KvErrorContext {
public:
  KvResult code() const override { return eInvalidInput; }
  KvString m_name;
};

template<int Message> class NameErrCtx : public SysvarContext {
public:
  KvString description() const override { return message(Message, m_name); }
};
using KvErrorContextUnknownSysvar = NameErrCtx<msgUnknownSysVar>;
using KvErrorContextModelSpaceSysvar = NameErrCtx<msgNotInModelSpace>;

class KvInvalidSysvarValueErrCtx : public SysvarContext {
public:
  KvString description() const override;
  KvResBufPtr m_limmin, m_limmax;
};

// Used when only the name is known. It inherits the limits, which stay null, so that limitsOf()
// can cast to the same type for each KvError_InvalidSysvarValue.
class KvInvalidSysvarValueDefErrCtx : public KvInvalidSysvarValueErrCtx {
public:
  KvString description() const override { return message(msgInvalidSysVarValue, m_name); }
};

KvString KvInvalidSysvarValueErrCtx::description() const {
  // The type of the lower limit selects the text, and the upper one must have the same type. These
  // texts give the limits but not the name.
  switch (m_limmin.isNull() ? KvDxfCode::Unknown : KvDxfCode::_getType(m_limmin->restype())) {
  case KvDxfCode::Integer8:
  case KvDxfCode::Integer16:
  case KvDxfCode::Integer32: {
    // Limits 0 and 1 give the text for two values, 0 and 2 the text for a range. In 64 bits, max -
    // 1 can't overflow even for the lowest 32-bit limit.
    const KvInt64 min = m_limmin->getInt32(), max = m_limmax->getInt32();
    return message(min == max - 1 ? msgSysVarOneOfTwo : msgSysVarIntRange, min, max); // two values, or a range
  }
  case KvDxfCode::Double:
  case KvDxfCode::Angle: return message(msgSysVarRealRange, m_limmin->getDouble(), m_limmax->getDouble());
  default: return message(eInvalidInput);
  }
}

template<class Context> KvSmartPtr<Context> newContext(const KvString& name) {
  KvSmartPtr<Context> context = KvRxObjectImpl<Context>::createObject();
  context->m_name = name;
  return context;
}

// The restype must suit T, as description() later reads the limits by it. detach() gives up the
// reference here, so that the context outlives this function and passes to the KvError.
template<class T> KvErrorContext* newLimits(const KvString& name, int restype, T min, T max) {
  auto context = newContext<KvInvalidSysvarValueErrCtx>(name);
  context->m_limmin = KvResBuf::newRb(restype, min);
  context->m_limmax = KvResBuf::newRb(restype, max);
  return context.detach();
}

// The cast is unchecked. It holds because the constructors below create only contexts derived from
// SysvarContext.
KvString nameOf(const KvError& error) { return static_cast<const SysvarContext*>(error.context())->m_name; }

// Valid only for KvError_InvalidSysvarValue; the contexts of the other two exceptions have no
// limits.
const KvInvalidSysvarValueErrCtx* limitsOf(const KvError& error) {
  return static_cast<const KvInvalidSysvarValueErrCtx*>(error.context());
}

// test_and_set() returns the previous state, so KV_REFUSE() runs for the first call with a given
// flag only, even if several threads arrive together.
void reportOnce(std::atomic_flag& reported) {
  if (!reported.test_and_set()) KV_REFUSE();
}
// Errors with a name alone and errors with limits are reported separately, each kind once; integer
// and real limits share a flag.
std::atomic_flag s_reportedName = ATOMIC_FLAG_INIT, s_reportedLimits = ATOMIC_FLAG_INIT;

} // namespace

KvError_InvalidSysvarValue::KvError_InvalidSysvarValue(const KvString& name)
    : KvError(newContext<KvInvalidSysvarValueDefErrCtx>(name).detach()) {
  reportOnce(s_reportedName);
}
KvError_InvalidSysvarValue::KvError_InvalidSysvarValue(const KvString& name, int min, int max)
    : KvError(newLimits(name, KvResBuf::kRtInt32, min, max)) {
  reportOnce(s_reportedLimits);
}
KvError_InvalidSysvarValue::KvError_InvalidSysvarValue(const KvString& name, double min, double max)
    : KvError(newLimits(name, KvResBuf::kRtDouble, min, max)) {
  reportOnce(s_reportedLimits);
}
KvError_InvalidSysvarValue::~KvError_InvalidSysvarValue() = default;
KvString KvError_InvalidSysvarValue::name() const { return nameOf(*this); }
// Null if the error was created from a name alone; the same applies to limmax().
KvResBufPtr KvError_InvalidSysvarValue::limmin() const { return limitsOf(*this)->m_limmin; }
KvResBufPtr KvError_InvalidSysvarValue::limmax() const { return limitsOf(*this)->m_limmax; }

KvError_UnknownSysvar::KvError_UnknownSysvar(const KvString& name)
    : KvError(newContext<KvErrorContextUnknownSysvar>(name).detach()) {}
KvError_UnknownSysvar::~KvError_UnknownSysvar() = default;
KvString KvError_UnknownSysvar::name() const { return nameOf(*this); }

KvError_ModelSpaceSysvar::KvError_ModelSpaceSysvar(const KvString& name)
    : KvError(newContext<KvErrorContextModelSpaceSysvar>(name).detach()) {}
KvError_ModelSpaceSysvar::~KvError_ModelSpaceSysvar() = default;
KvString KvError_ModelSpaceSysvar::name() const { return nameOf(*this); }
