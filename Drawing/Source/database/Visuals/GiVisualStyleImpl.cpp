/*
 * Finds the place of each trait by its property number, in one of the three groups or in the array
 * for the rest, while all operations are in one array. Reading copies the stored value into a
 * variant. The setters check first, then store the value and last the operation. Colours lose
 * their names when they pass through a variant, so there is a separate setter that takes a colour
 * with names.
 */
#include "GiVisualStyleImpl.h"

#include "Module/ClassTable.h"
#include <type_traits>

using namespace KvGiVisualStyleProperties;

KV_DEFINE_CLASS(KvGiFaceStyleImpl, KvGiFaceStyle, KvRxObjectImpl<KvGiFaceStyleImpl>);
KV_DEFINE_CLASS(KvGiEdgeStyleImpl, KvGiEdgeStyle, KvRxObjectImpl<KvGiEdgeStyleImpl>);
KV_DEFINE_CLASS(KvGiDisplayStyleImpl, KvGiDisplayStyle, KvRxObjectImpl<KvGiDisplayStyleImpl>);
KV_DEFINE_CLASS(KvGiVisualStyleImpl, KvGiVisualStyle, KvRxObjectImpl<KvGiVisualStyleImpl>);

KvGiVariant::Value KvStoredTrait::value() const {
  return std::visit(
      []<class T>(const T& value) -> KvGiVariant::Value {
        if constexpr (std::is_same_v<T, KvCmColor>)
          return value.entityColor();
        else
          return value;
      },
      m_value);
}

void KvStoredTrait::set(Property property, const KvGiVariant::Value& value) {
  std::visit(
      [&]<class T>(const T& given) {
        // A new colour is created first, so no name of the previous one remains beside the new
        // value.
        if constexpr (std::is_same_v<T, KvCmEntityColor>)
          m_value.emplace<KvCmColor>().setColor(given.color());
        else
          m_value = given;
      },
      value);
  // The value must be an integer here, or std::get throws. Storing 40000 as the silhouette width
  // gives -25536, as the 16 bits are signed. For the isolines they are unsigned, so 40000 stays,
  // 70000 becomes 4464 and -1 becomes 65535.
  if (property == kEdgeSilhouetteWidth) m_value = KvInt32{static_cast<KvInt16>(as<KvInt32>())};
  if (property == kEdgeIsolines) m_value = KvInt32{static_cast<KvUInt16>(as<KvInt32>())};
}

KvGiVisualStyleImpl::KvGiVisualStyleImpl() {
  for (size_t i = 0; i < m_operations.size(); ++i) m_operations[i] = defaultOperation(Property(i));
}

KvGiVisualStyleImpl& KvGiVisualStyleImpl::operator=(const KvGiVisualStyleImpl& other) {
  m_face = other.m_face;
  m_edge = other.m_edge;
  m_display = other.m_display;
  m_others = other.m_others;
  m_operations = other.m_operations;
  m_type = other.m_type;
  return *this;
}

// The tests depend on the order of the property numbers: face, edge, display, then the rest. The
// wiggle amount has a number outside the edge range and needs its own test, or it would go to
// m_others, where the edge group does not find it. The property must be valid, as nothing is
// checked here.
KvStoredTrait& KvGiVisualStyleImpl::stored(Property property) {
  if (property <= kFaceMonoColor) return m_face.stored(property);
  if (property <= kEdgeHidePrecision || property == kEdgeWiggleAmount) return m_edge.stored(property);
  if (property <= kDisplayShadowType) return m_display.stored(property);
  return m_others[property];
}

// For an invalid property the result is a newly created variant and not null, and the operation is
// not touched.
KvSmartPtr<KvGiVariant> KvGiVisualStyleImpl::trait(Property property, Operation* operation) const {
  KvSmartPtr<KvGiVariant> value = KvGiVariant::createObject();
  trait(property, *value, operation);
  return value;
}

bool KvGiVisualStyleImpl::trait(Property property, KvGiVariant& value, Operation* operation) const {
  if (!isValid(property)) return false;
  value.setValue(stored(property).value());
  if (operation) *operation = m_operations[property];
  return true;
}

KvGiVisualStyle::Operation KvGiVisualStyleImpl::operation(Property property) const {
  return isValid(property) ? m_operations[property] : Operation::kInvalidOperation;
}

bool KvGiVisualStyleImpl::setTrait(Property property, const KvGiVariant* value, Operation operation) {
  if (!accepts(property, value)) return false;
  store(property, value->value());
  return setTrait(property, operation);
}

bool KvGiVisualStyleImpl::setTrait(Property property, const KvCmColorBase& value, Operation operation) {
  if (propertyType(property) != KvGiVariant::kColor) return false;
  // Assigns to the stored colour directly instead of calling store(), which would drop the names.
  stored(property).color() = value;
  return setTrait(property, operation);
}

bool KvGiVisualStyleImpl::setTrait(Property property, Operation operation) {
  if (!isValid(property)) return false;
  m_operations[property] = operation;
  return true;
}
