/*
 * Gives access to the properties of a visual style in a drawing and hands them to the graphics
 * system. The style keeps its description and a flag itself, while the remaining properties are in
 * a traits object, reached through traitsOf for reading and through changing for writing. Setters
 * that take a property number go through changingIf, which refuses a value of the wrong type
 * before the traits are touched. For drawing, subSetAttributes passes on a morpher that is made
 * once from the same traits and updated at each request.
 */
#include "DbVisualStyle.h"

#include "DbDictionary.h"
#include "DbVisualStyleImpl.h"

KV_DB_DEFINE_OBJECT(KvDbVisualStyle, KvDbObject);

namespace {
const KvGiVisualStyleImpl& traitsOf(const KvDbVisualStyle* style) {
  return *reading<KvDbVisualStyleImpl>(style)->m_pTraits;
}
KvGiVisualStyleImpl& changing(KvDbVisualStyle* style) { return *writing<KvDbVisualStyleImpl>(style)->m_pTraits; }

// Throws eInvalidInput if the trait cannot have the value.
KvGiVisualStyleImpl& changingIf(bool isAccepted, KvDbVisualStyle* style) {
  // Write access is checked before the value, so a style that is not open for writing reports this
  // first, even if the value is wrong too. The traits are requested last, after the value has been
  // accepted.
  style->assertWriteEnabled(false, false);
  if (!isAccepted) throw KvError(eInvalidInput);
  return changing(style);
}
bool hasType(KvGiVisualStyle::Property property, KvGiVariant::VariantType type) {
  // The number is checked first, so propertyType is not asked about an invalid property.
  return KvGiVisualStyle::isValid(property) && KvGiVisualStyle::propertyType(property) == type;
}
} // namespace

// --- general properties

void KvDbVisualStyle::name(KvString& name) const {
  // The style does not know its own name. It is the key under which the owning dictionary lists
  // it, so an erased owner means that there is no name to return.
  if (ownerId().isErased()) throw KvError(eInvalidOwner);
  name = KvDbDictionaryPtr(ownerId().safeOpenObject())->nameAt(objectId());
}

KvString KvDbVisualStyle::description() const { return reading<Impl>(this)->m_description; }
void KvDbVisualStyle::setDescription(const KvString& description) { writing<Impl>(this)->m_description = description; }
bool KvDbVisualStyle::isInternalUseOnly() const { return reading<Impl>(this)->m_isInternalUseOnly; }
void KvDbVisualStyle::setInternalUseOnly(bool internal) { writing<Impl>(this)->m_isInternalUseOnly = internal; }
KvGiVisualStyle::Type KvDbVisualStyle::type() const { return traitsOf(this).type(); }
void KvDbVisualStyle::setType(KvGiVisualStyle::Type type) {
  assertWriteEnabled(false, false);
  // An invalid type is ignored without an exception, unlike an invalid trait. Write access is
  // required in both cases.
  if (KvGiVisualStyle::isValid(type)) changing(this).setType(type);
}

// --- groups of traits

const KvGiFaceStyle& KvDbVisualStyle::faceStyle() const { return traitsOf(this).faceStyle(); }
void KvDbVisualStyle::setFaceStyle(const KvGiFaceStyle& style) { changing(this).setFaceStyle(style); }
const KvGiEdgeStyle& KvDbVisualStyle::edgeStyle() const { return traitsOf(this).edgeStyle(); }
void KvDbVisualStyle::setEdgeStyle(const KvGiEdgeStyle& style) { changing(this).setEdgeStyle(style); }
const KvGiDisplayStyle& KvDbVisualStyle::displayStyle() const { return traitsOf(this).displayStyle(); }
void KvDbVisualStyle::setDisplayStyle(const KvGiDisplayStyle& style) { changing(this).setDisplayStyle(style); }

// The four create functions return new objects that belong to no style. A face style, for example,
// takes effect once it is passed to setFaceStyle.
KvSmartPtr<KvGiFaceStyle> KvDbVisualStyle::createFaceStyle() { return KvGiFaceStyleImpl::createObject(); }
KvSmartPtr<KvGiEdgeStyle> KvDbVisualStyle::createEdgeStyle() { return KvGiEdgeStyleImpl::createObject(); }
KvSmartPtr<KvGiDisplayStyle> KvDbVisualStyle::createDisplayStyle() { return KvGiDisplayStyleImpl::createObject(); }
KvSmartPtr<KvGiVisualStyle> KvDbVisualStyle::createVisualStyle() { return KvGiVisualStyleImpl::createObject(); }

// --- traits by property number

KvSmartPtr<KvGiVariant> KvDbVisualStyle::trait(Property property, Operation* operation) const {
  return traitsOf(this).trait(property, operation);
}
bool KvDbVisualStyle::traitFlag(Property property, KvUInt32 flag) const {
  return traitsOf(this).traitFlag(property, flag);
}

void KvDbVisualStyle::setTrait(Property property, const KvGiVariant* value, Operation operation) {
  // A null pointer fails the first test and ends as eInvalidInput. The type of the variant must
  // match exactly: an integer is not converted for a kDouble property.
  changingIf(value && hasType(property, value->type()), this).setTrait(property, value, operation);
}
void KvDbVisualStyle::setTrait(Property property, const KvCmColor* value, Operation operation) {
  // The pointer is not dereferenced if it is null, because since C++17 changingIf runs before the
  // arguments of setTrait are evaluated.
  changingIf(value && hasType(property, KvGiVariant::kColor), this).setTrait(property, *value, operation);
}
void KvDbVisualStyle::setTrait(Property property, bool value, Operation operation) {
  changingIf(hasType(property, KvGiVariant::kBoolean), this).setTrait(property, value, operation);
}
void KvDbVisualStyle::setTrait(Property property, KvInt32 value, Operation operation) {
  changingIf(hasType(property, KvGiVariant::kInt), this).setTrait(property, value, operation);
}
void KvDbVisualStyle::setTrait(Property property, double value, Operation operation) {
  // The overload decides which type is checked. For a kDouble property a caller has to pass 1.0,
  // since 1 selects the integer version, which throws.
  changingIf(hasType(property, KvGiVariant::kDouble), this).setTrait(property, value, operation);
}
void KvDbVisualStyle::setTrait(Property, double, double, double, Operation) {
  // Ends in eInvalidInput whatever the arguments are, once the check for write access has passed.
  changingIf(false, this); // no trait has this type
}
void KvDbVisualStyle::setTrait(Property property, const KvString& value, Operation operation) {
  changingIf(hasType(property, KvGiVariant::kString), this).setTrait(property, value, operation);
}
void KvDbVisualStyle::setTraitFlag(Property property, KvUInt32 flag, bool on) {
  // Here the property must hold flags, whereas the other setters compare its type.
  changingIf(KvGiVisualStyle::holdsFlags(property), this).setTraitFlag(property, flag, on);
}

// --- graphics

KvGiVisualStyle* KvDbVisualStyleImpl::morpher() const {
  // Made when first needed, and once even if several threads ask at the same time. The morpher
  // gets the pointer to the traits just this one time, so m_pTraits must not be replaced by
  // another object later.
  std::call_once(m_morpherMade,
                 [this] { m_pMorpher = KvRxObjectImpl<KvDbVisualStyleMorpher>::createObject(m_pTraits.get()); });
  // Needed at each call, as the traits may have changed since the last one.
  m_pMorpher->update();
  return m_pMorpher;
}

KvUInt32 KvDbVisualStyle::subSetAttributes(KvGiDrawableTraits* traits) const {
  const Impl* impl = reading<Impl>(this);
  const KvUInt32 flags = KvDbObject::subSetAttributes(traits);
  // Traits of another kind get nothing from here, and the flags of the base class are returned
  // either way.
  if (const KvSmartPtr<KvGiVisualStyleTraits> taker = KvGiVisualStyleTraits::cast(traits); !taker.isNull())
    taker->setVisualStyle(impl->morpher());
  return flags;
}
