/*
 * Keeps a variant and an operation for each trait, starts them with the defaults and checks what
 * the setters are given. The setters assign into the existing variant, so a pointer handed out
 * earlier by trait() sees the new value. The groups read through valueOf(), which tests the type
 * once more. The colour adapter changes a copy of the colour's 32-bit word and then puts a whole
 * colour back into the variant.
 */
#include "GiVisualStyleDataContainer.h"

KvGiVisualStyleDataContainer::KvGiVisualStyleDataContainer() {
  for (size_t i = 0; i < m_traits.size(); ++i) {
    m_traits[i].value.setValue(defaultValue(Property(i)));
    m_traits[i].operation = defaultOperation(Property(i));
  }
}

KvSmartPtr<KvGiVariant> KvGiVisualStyleDataContainer::trait(Property property, Operation* operation) const {
  if (!isValid(property)) return nullptr;
  if (operation) *operation = m_traits[property].operation;
  // The pointer refers to a member of this container, so it must not be used after the container
  // is gone.
  return KvSmartPtr<KvGiVariant>(&m_traits[property].value);
}

// The variant is accessible from outside and may contain a value of another type.
KvGiVariant::Value KvGiVisualStyleDataContainer::valueOf(Property property) const {
  const KvGiVariant& stored = m_traits[property].value;
  return accepts(property, &stored) ? stored.value() : defaultValue(property);
}

KvGiVisualStyle::Operation KvGiVisualStyleDataContainer::operation(Property property) const {
  return isValid(property) ? m_traits[property].operation : Operation::kInvalidOperation;
}

bool KvGiVisualStyleDataContainer::setTrait(Property property, const KvGiVariant* value, Operation operation) {
  // If the value is refused, both the old value and the old operation remain.
  if (!accepts(property, value)) return false;
  m_traits[property].value.assign(*value);
  return setTrait(property, operation);
}

bool KvGiVisualStyleDataContainer::setTrait(Property property, Operation operation) {
  if (!isValid(property)) return false;
  m_traits[property].operation = operation;
  return true;
}

void KvGiVisualStyleDataContainer::KvCmColorBaseAdapt::setColor(KvUInt32 word) {
  KvCmEntityColor changed;
  changed.setColor(word);
  m_variant.set(changed);
}

void KvGiVisualStyleDataContainer::KvCmColorBaseAdapt::setColorMethod(KvCmEntityColor::ColorMethod method) {
  KvUInt32 word = color();
  KvCmEntityColor::setColorMethod(&word, method);
  setColor(word);
}

void KvGiVisualStyleDataContainer::KvCmColorBaseAdapt::setColorIndex(KvUInt16 index) {
  KvUInt32 word = color();
  KvCmEntityColor::setColorIndex(&word, index);
  setColor(word);
}
