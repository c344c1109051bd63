// What a vectorizer keeps while it draws: the view, the nested drawables, and what it has looked up in the drawing.
#pragma once

#include "Gi/KvGiBaseVectorizer.h"
#include "Gi/KvGiContext.h"
#include "Gi/KvGiDrawable.h"
#include "Gi/KvGiLayerTraits.h"
#include "Gi/KvGiPathNode.h"
#include <unordered_map>
#include <unordered_set>
#include <vector>

struct KvGiBaseVectorizer::View {
  const KvGiViewport& viewport;
  KvDbStub* viewportId;
  std::unordered_set<KvDbStub*> frozenLayers;
};

// The layers and linetypes of one run. Each is opened once, when it is first needed.
class KvGiBaseVectorizer::Styles {
public:
  struct Layer {
    KvDbStub* id = nullptr;
    KvUInt32 flags = KvGiLayerTraits::kLayerPlottable; // KvGiLayerTraits::SetAttributesFlags in this view or plot
    Values traits;                                     // what "by layer" means on this layer
  };
  struct Linetype {
    KvUInt32 flags = 0; // KvGiLinetypeTraits::SetAttributesFlags
    std::vector<double> dashes;
  };
  explicit Styles(const KvGiBaseVectorizer& vectorizer) : m_vectorizer(vectorizer) {}

  const Layer& layer(KvDbStub* id) { // null: geometry without a layer
    const auto known = m_layers.find(id);
    return known != m_layers.end() ? known->second : m_layers.emplace(id, readLayer(id)).first->second;
  }
  const Layer& layer(KvDbStub* id, Node* node); // inside a node, another layer may replace layer "0"
  const Linetype& linetype(KvDbStub* id) {      // null: that of the layer
    const auto known = m_linetypes.find(id);
    return known != m_linetypes.end() ? known->second : m_linetypes.emplace(id, readLinetype(id)).first->second;
  }

private:
  Layer readLayer(KvDbStub* id) const;
  Linetype readLinetype(KvDbStub* id) const;

  const KvGiBaseVectorizer& m_vectorizer;
  std::unordered_map<KvDbStub*, Layer> m_layers;
  std::unordered_map<KvDbStub*, Linetype> m_linetypes;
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

inline const KvGiBaseVectorizer::Styles::Layer& KvGiBaseVectorizer::Styles::layer(KvDbStub* id, Node* node) {
  const Layer& own = layer(id);
  KvDbStub* outer = node && (own.flags & KvGiLayerTraits::kLayerZero) ? node->outerLayer() : nullptr;
  return outer ? layer(outer) : own;
}

inline KvDbStub* KvGiBaseVectorizer::effectiveLayer(KvDbStub* layer, Node* node) const {
  return styles().layer(layer, node).id;
}
