// KvDbVisualStyleMorpher: passes a visual style of the drawing to the graphics system. It returns the traits of the
// style or, if the style is to be drawn as 2D wireframe, those of a default 2D wireframe style. It does not return the
// silhouette colour as a trait. Changes through this object are neither checked nor recorded for undo.
#pragma once

#include "Gi/KvGiVisualStyle.h"
#include <atomic>
#include <mutex>

class KvDbVisualStyleMorpher : public KvGiVisualStyle {
public:
  explicit KvDbVisualStyleMorpher(KvGiVisualStyle* source) : m_pSource(source), m_pCurrent(source) {}
  void update(); // selects the style to return; can be called by several threads at once

  Type type() const override { return current().type(); }
  bool setType(Type type) override { return current().setType(type); }
  KvGiFaceStyle& faceStyle() override { return current().faceStyle(); }
  KvGiEdgeStyle& edgeStyle() override { return current().edgeStyle(); }
  KvGiDisplayStyle& displayStyle() override { return current().displayStyle(); }

  KvSmartPtr<KvGiVariant> trait(Property property, Operation* operation) const override;
  Operation operation(Property property) const override { return current().operation(property); }
  bool setTrait(Property property, const KvGiVariant* value, Operation operation) override {
    return current().setTrait(property, value, operation);
  }
  bool setTrait(Property property, const KvCmColorBase& value, Operation operation) override {
    return current().setTrait(property, value, operation);
  }
  bool setTrait(Property property, Operation operation) override { return current().setTrait(property, operation); }

private:
  KvGiVisualStyle& current() const { return *m_pCurrent.load(std::memory_order_acquire); }

  KvSmartPtr<KvGiVisualStyle> m_pSource; // a renderer may keep the morpher after the object has been deleted
  KvSmartPtr<KvGiVisualStyle> m_pWireframe;
  std::once_flag m_wireframeMade;
  std::atomic<KvGiVisualStyle*> m_pCurrent;
};
