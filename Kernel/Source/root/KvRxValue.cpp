#include "KvRxValue.h"

#include "KvError.h"
#include "KvRxDictionary.h"

void KvRxValueType::enter(const KvChar* name) {
  KvSmartPtr<KvRxDictionary> classes = kvrxClassDictionary();
  if (classes.isNull()) throw KvError(eNotInitialized);
  if (classes->has(name)) throw KvError(eAlreadyRegistered);
  m_pImpl->m_name = name;
  classes->putAt(name, this);
}

void KvRxValueType::remove() {
  KvSmartPtr<KvRxDictionary> classes = kvrxClassDictionary();
  if (!classes.isNull()) classes->remove(name());
}

KvRxValue::KvRxValue(KvRxValueType* type, const void* source) {
  if (!type) return;
  void* const place = type->valueSize() <= sizeof m_inline ? m_inline : kvrxAllocOrThrow(type->valueSize());
  try {
    type->copyTo(place, source);
  } catch (...) {
    if (place != m_inline) kvrxFree(place);
    throw;
  }
  if (place != m_inline) m_pHeap = place;
  m_type = type;
}

// Makes the copy first, so that this value is unchanged if copying throws. A value that is stored inline is then copied
// once more; if that throws, this value is empty.
KvRxValue& KvRxValue::operator=(const KvRxValue& other) {
  if (this == &other) return *this;
  KvRxValue copy(other);
  clear();
  if (copy.m_type.isNull()) return *this;
  if (copy.isInline())
    copy.m_type->copyTo(m_inline, copy.m_inline);
  else
    m_pHeap = std::exchange(copy.m_pHeap, nullptr);
  m_type = copy.m_type;
  return *this;
}

void KvRxValue::clear() {
  if (m_type.isNull()) return;
  void* const value = const_cast<void*>(data());
  if (value) m_type->destroy(value);
  if (value != m_inline) kvrxFree(value);
  m_type.release();
}

bool KvRxValue::operator==(const KvRxValue& other) const {
  return type() == other.type() && (m_type.isNull() || m_type->equal(data(), other.data()));
}
