/*
 * Selects which style answers the graphics system, the source or a default 2D wireframe style made
 * on first need, and replaces the silhouette colour by "none".
 */
#include "DbVisualStyleMorpher.h"

#include "GiVisualStyleDataContainer.h"

void KvDbVisualStyleMorpher::update() {
  const bool asWireframe = m_pSource->trait(Property::kDrawAs2dWireframe)->asBoolean();
  if (asWireframe)
    std::call_once(m_wireframeMade, [this] {
      // The style is completed before its pointer is stored in m_pCurrent, so readers in other
      // threads do not see it half made.
      m_pWireframe = KvRxObjectImpl<KvGiVisualStyleDataContainer>::createObject();
      m_pWireframe->setType(k2dWireframe);
    });
  m_pCurrent.store(asWireframe ? m_pWireframe.get() : m_pSource.get(), std::memory_order_release);
}

KvSmartPtr<KvGiVariant> KvDbVisualStyleMorpher::trait(Property property, Operation* operation) const {
  if (property != Property::kEdgeSilhouetteColor) return current().trait(property, operation);
  KvSmartPtr<KvGiVariant> none = KvGiVariant::createObject();
  none->set(KvCmEntityColor(KvCmEntityColor::kNone));
  return none;
}
