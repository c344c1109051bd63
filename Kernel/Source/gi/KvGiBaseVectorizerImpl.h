// What a vectorizer keeps while it draws: the view, the nested drawables, and what it has looked up in the drawing.
#pragma once

#include "Gi/KvGiBaseVectorizer.h"
#include "Gi/KvGiContext.h"
#include "Gi/KvGiDrawable.h"
#include "Gi/KvGiLayerTraits.h"
#include "Gi/KvGiPathNode.h"
#include <cstdint>
#include <deque>
#include <unordered_set>

struct KvGiBaseVectorizer::View {
  const KvGiViewport& viewport;
  KvDbStub* viewportId;
  std::unordered_set<KvDbStub*> frozenLayers;
};

// A hash table of what was read about database objects. References to its values remain valid.
template<class T> class KvGiLookUp {
public:
  template<class Read> const T& get(KvDbStub* id, Read read) {
    if (const T* known = slotOf(id).pValue) return *known;
    m_values.push_back(read(id));
    if (2 * m_values.size() > m_slots.size()) {
      std::vector<Slot> smaller(2 * m_slots.size());
      smaller.swap(m_slots);
      for (const Slot& slot : smaller)
        if (slot.pValue) slotOf(slot.id) = slot;
    }
    slotOf(id) = {id, &m_values.back()};
    return m_values.back();
  }

private:
  struct Slot {
    KvDbStub* id = nullptr;
    const T* pValue = nullptr; // null: the slot is free
  };
  Slot& slotOf(KvDbStub* id) { // the one with this id, or where it belongs
    const size_t mask = m_slots.size() - 1;
    size_t i = (reinterpret_cast<std::uintptr_t>(id) * 0x9E3779B97F4A7C15u) >> 32;
    while (m_slots[i & mask].pValue && m_slots[i & mask].id != id) ++i;
    return m_slots[i & mask];
  }
  std::vector<Slot> m_slots = std::vector<Slot>(16); // a power of 2, at most half of them in use
  std::deque<T> m_values;
};

// The layers and linetypes of one run. Each is opened once, when it is first needed.
class KvGiBaseVectorizer::Styles {
public:
  struct Layer {
    KvUInt32 flags = KvGiLayerTraits::kLayerPlottable; // KvGiLayerTraits::SetAttributesFlags in this view or plot
    Values traits;                                     // what "by layer" means on this layer
  };
  struct Linetype {
    KvUInt32 flags = 0; // KvGiLinetypeTraits::SetAttributesFlags
    std::vector<double> dashes;
  };
  explicit Styles(const KvGiBaseVectorizer& vectorizer) : m_vectorizer(vectorizer) {}

  const Layer& layer(KvDbStub* id) { // null: geometry without a layer
    return m_layers.get(id, [this](KvDbStub* unknown) { return readLayer(unknown); });
  }
  const Linetype& linetype(KvDbStub* id) { // null: that of the layer
    return m_linetypes.get(id, [this](KvDbStub* unknown) { return readLinetype(unknown); });
  }

private:
  Layer readLayer(KvDbStub* id) const;
  Linetype readLinetype(KvDbStub* id) const;

  const KvGiBaseVectorizer& m_vectorizer;
  KvGiLookUp<Layer> m_layers;
  KvGiLookUp<Linetype> m_linetypes;
};

// A drawable while it is being drawn. The destructor restores everything that the drawable has changed.
class KvGiBaseVectorizer::Node final : public KvGiPathNode {
public:
  Node(KvGiBaseVectorizer& vectorizer, const KvGiDrawable& drawable)
      : outer(vectorizer.m_pNode), depth(outer ? outer->depth + 1 : 1), outerTraits(vectorizer.values()),
        m_vectorizer(vectorizer), m_drawable(drawable), m_numTransforms(vectorizer.m_transforms.size()),
        m_numClips(vectorizer.m_numClips) {
    if (outer) outer->m_pInner = this;
    vectorizer.m_pNode = this;
  }
  ~Node() {
    for (; m_vectorizer.m_numClips > m_numClips; --m_vectorizer.m_numClips) m_vectorizer.m_pSink->popClip();
    while (m_vectorizer.m_transforms.size() > m_numTransforms) m_vectorizer.m_transforms.pop_back();
    if (outer) outer->m_pInner = nullptr;
    m_vectorizer.m_pNode = outer;
    m_vectorizer.setValues(outerTraits);
  }

  const KvGiPathNode* parent() const override { return outer; }
  KvDbStub* persistentDrawableId() const override { return m_drawable.isPersistent() ? m_drawable.id() : nullptr; }
  const KvGiDrawable* transientDrawable() const override { return m_drawable.isPersistent() ? nullptr : &m_drawable; }
  KvInt32 selectionMarker() const override {
    return m_pInner ? m_pInner->outerTraits.selectionMarker : m_vectorizer.selectionMarker();
  }
  KvDbStub* outerLayer() { // the layer that replaces layer "0" inside this drawable; null if there is none
    if (!m_isOuterLayerKnown) {
      m_outerLayer = outerTraits.layer ? m_vectorizer.effectiveLayer(outerTraits.layer, outer) : nullptr;
      m_isOuterLayerKnown = true;
    }
    return m_outerLayer;
  }

  KvUInt32 innerFilter() { // of the context, for everything inside this drawable
    if (!m_isFilterKnown) {
      KvDbStub* id = persistentDrawableId();
      m_filter = (outer ? outer->innerFilter() : 0) | (id ? m_vectorizer.m_pContext->drawableFilterFunctionId(id) : 0);
      m_isFilterKnown = true;
    }
    return m_filter;
  }

  Node* const outer;
  const int depth;
  const Values outerTraits;

private:
  KvGiBaseVectorizer& m_vectorizer;
  const KvGiDrawable& m_drawable;
  const Node* m_pInner = nullptr;
  KvDbStub* m_outerLayer = nullptr;
  KvUInt32 m_filter = 0;
  bool m_isOuterLayerKnown = false, m_isFilterKnown = false;
  const size_t m_numTransforms, m_numClips;
};

inline KvGiBaseVectorizer::Styles& KvGiBaseVectorizer::styles() const {
  if (!m_pStyles) [[unlikely]]
    startStyles();
  return *m_pStyles;
}

inline KvDbStub* KvGiBaseVectorizer::effectiveLayer(KvDbStub* layer, Node* node) const {
  if (!node || !(styles().layer(layer).flags & KvGiLayerTraits::kLayerZero)) return layer;
  KvDbStub* outer = node->outerLayer();
  return outer ? outer : layer;
}
