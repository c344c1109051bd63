// KvDbVisualStyleMorpher: a style of the drawing as the graphics side gets it. It stands for the style's own traits or,
// where those ask for it, for plain 2D wireframe, and never tells a silhouette colour by number. What is changed
// through it passes the object's checks and undo by.
#pragma once

#include "Gi/KvGiVisualStyle.h"
#include <atomic>
#include <mutex>

class KvDbVisualStyleMorpher : public KvGiVisualStyle {
public:
  explicit KvDbVisualStyleMorpher(KvGiVisualStyle* source) : m_pSource(source), m_pCurrent(source) {}
  void update(); // chooses what it stands for; several threads may at once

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

  KvSmartPtr<KvGiVisualStyle> m_pSource; // a renderer may keep the morpher longer than the object lives
  KvSmartPtr<KvGiVisualStyle> m_pWireframe;
  std::once_flag m_wireframeMade;
  std::atomic<KvGiVisualStyle*> m_pCurrent;
};
