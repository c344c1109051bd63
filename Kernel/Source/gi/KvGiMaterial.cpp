/*
 * Registers the material classes with the runtime type system and checks what callers pass to the
 * textures.
 */
#include "Gi/KvGiMaterial.h"

#include "Gi/KvGiAsset.h"
#include "Gi/KvGiMaterialTraits.h"
#include "KvError.h"

KV_NO_CONS_DEFINE_MEMBERS(KvGiMaterialTexture, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGiProceduralTexture, KvGiMaterialTexture);
KV_NO_CONS_DEFINE_MEMBERS(KvGiTwoColorTexture, KvGiProceduralTexture);
KV_CONS_DEFINE_MEMBERS(KvGiWoodTexture, KvGiTwoColorTexture, KvRxObjectImpl<KvGiWoodTexture>);
KV_CONS_DEFINE_MEMBERS(KvGiMarbleTexture, KvGiTwoColorTexture, KvRxObjectImpl<KvGiMarbleTexture>);
KV_CONS_DEFINE_MEMBERS(KvGiGenericTexture, KvGiProceduralTexture, KvRxObjectImpl<KvGiGenericTexture>);
KV_NO_CONS_DEFINE_MEMBERS(KvGiMaterialTraits, KvGiDrawableTraits);
KV_NO_CONS_DEFINE_MEMBERS(KvGiAsset, KvRxObject);

size_t KvGiTwoColorTexture::checked(int index, int count) {
  // A negative index has to be refused before the cast, which would turn it into a huge number.
  if (index < 0 || index >= count) throw KvError_InvalidIndex();
  return static_cast<size_t>(index);
}

void KvGiGenericTexture::setDefinition(const KvSmartPtr<KvGiVariant>& definition) {
  // Checked before the assignment, so a refused definition leaves the old one in place. Null is
  // accepted and clears it.
  if (!definition.isNull() && definition->isDeeperThan(KvGiVariant::kMaxDepth)) throw KvError(eInvalidInput);
  m_definition = definition;
}
