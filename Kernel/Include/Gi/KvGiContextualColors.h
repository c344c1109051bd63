// KvGiContextualColorsImpl: the colours that a view uses for what belongs to no drawing, such as its background and its
// grid. They depend on the type of the view.
#pragma once

#include "KvRxDefs.h"

class KvGiContextualColorsImpl : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGiContextualColorsImpl);
  enum VisualType : int { k2dModel = 0, kLayout = 1, k3dParallel = 2, k3dPerspective = 3 };

  VisualType visualType() const { return m_type; }
  void setVisualType(VisualType type) { m_type = type; } // does not change the colours
  virtual void setDefaults() {}                          // takes the default colours of the type

private:
  VisualType m_type = k2dModel;
};

using KvGiContextualColorsImplPtr = KvSmartPtr<KvGiContextualColorsImpl>;
