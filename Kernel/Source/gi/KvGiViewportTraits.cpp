/*
 * Registers viewport traits and tone operator parameters with the runtime type system and copies
 * parameters between operators of different kinds.
 */
#include "Gi/KvGiViewportTraits.h"

#include "Gi/KvGiToneOperatorParameters.h"
#include "KvRxObjectImpl.h"

KV_NO_CONS_DEFINE_MEMBERS(KvGiViewportTraits, KvGiSubEntityTraits);
KV_CONS_DEFINE_MEMBERS(KvGiToneOperatorParameters, KvRxObject, KvRxObjectImpl<KvGiToneOperatorParameters>);
KV_CONS_DEFINE_MEMBERS(KvGiPhotographicExposureParameters, KvGiToneOperatorParameters,
                       KvRxObjectImpl<KvGiPhotographicExposureParameters>);

void KvGiToneOperatorParameters::assign(const KvGiToneOperatorParameters& other) { m_values = other.m_values; }

void KvGiPhotographicExposureParameters::assign(const KvGiToneOperatorParameters& other) {
  KvGiToneOperatorParameters::assign(other);
  // The photographic values are copied only if `other` has them; otherwise the present ones stay.
  if (const auto* photographic = dynamic_cast<const KvGiPhotographicExposureParameters*>(&other))
    m_values = photographic->m_values;
}
