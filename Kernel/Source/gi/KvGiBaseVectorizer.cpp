// How the vectorizer draws nested drawables and leaves out what is hidden.
#include "Gi/KvGiBaseVectorizer.h"

#include "Gi/KvGiContext.h"
#include "Gi/KvGiDrawable.h"
#include "Gi/KvGiLayerTraits.h"
#include "Gi/KvGiPathNode.h"
#include <unordered_map>
#include <unordered_set>

namespace {

// These three have no state, so all threads can use them.
KvStaticRxObject<KvGiContext> contextWithoutDrawing;
KvGiGeometrySink droppingSink;
const KvGiViewport neutralViewport;

// setAttributes of a layer, which returns its flags, needs an object for its properties.
class IgnoredLayerTraits : public KvStaticRxObject<KvGiLayerTraits> {
  void setColor(const KvCmEntityColor&) override {}
  void setPlotStyleName(KvDb::PlotStyleNameType, KvDbStub*) override {}
  void setLinetype(KvDbStub*) override {}
  void setLineWeight(KvDb::LineWeight) override {}
  void setMaterial(KvDbStub*) override {}
  void setTransparency(const KvCmTransparency&) override {}
};

} // namespace

class KvGiBaseVectorizer::View {
public:
  View(const KvGiViewport& port, KvDbStub* id, std::span<KvDbStub* const> frozen)
      : viewport(port), viewportId(id), m_frozenHere(frozen.begin(), frozen.end()) {}

  const KvGiViewport& viewport;
  KvDbStub* const viewportId;

  void forgetLayers() { m_layers.clear(); }
  KvUInt32 flagsOf(KvDbStub* layer, KvGiContext& context) {
    if (const auto known = m_layers.find(layer); known != m_layers.end()) return known->second;
    const KvSmartPtr<KvGiDrawable> drawable = layer ? context.openDrawable(layer) : KvSmartPtr<KvGiDrawable>();
    IgnoredLayerTraits traits;
    KvUInt32 flags = drawable.isNull() ? KvUInt32{KvGiLayerTraits::kLayerPlottable} : drawable->setAttributes(&traits);
    if (m_frozenHere.contains(layer)) flags |= KvGiLayerTraits::kLayerFrozen;
    if (!(flags & KvGiLayerTraits::kLayerPlottable) && context.isPlotGeneration()) flags |= KvGiLayerTraits::kLayerOff;
    return m_layers[layer] = flags;
  }

private:
  std::unordered_set<KvDbStub*> m_frozenHere;
  std::unordered_map<KvDbStub*, KvUInt32> m_layers;
};

// A drawable while it is being drawn. The destructor restores everything that the drawable has changed.
class KvGiBaseVectorizer::Node final : public KvGiPathNode {
public:
  Node(KvGiBaseVectorizer& vectorizer, const KvGiDrawable& drawable)
      : outer(vectorizer.m_pNode), depth(outer ? outer->depth + 1 : 1), filter(outer ? outer->filter : 0),
        outerLayer(outer && vectorizer.m_pView ? vectorizer.effectiveLayer() : nullptr), m_vectorizer(vectorizer),
        m_drawable(drawable), m_outerTraits(vectorizer.values()), m_numTransforms(vectorizer.m_transforms.size()),
        m_numClips(vectorizer.m_numClips) {
    if (outer) outer->m_pInner = this;
    vectorizer.m_pNode = this;
  }
  ~Node() {
    for (; m_vectorizer.m_numClips > m_numClips; --m_vectorizer.m_numClips) m_vectorizer.m_pSink->popClip();
    while (m_vectorizer.m_transforms.size() > m_numTransforms) m_vectorizer.m_transforms.pop_back();
    if (outer) outer->m_pInner = nullptr;
    m_vectorizer.m_pNode = outer;
    m_vectorizer.setValues(m_outerTraits);
  }

  const KvGiPathNode* parent() const override { return outer; }
  KvDbStub* persistentDrawableId() const override { return m_drawable.isPersistent() ? m_drawable.id() : nullptr; }
  const KvGiDrawable* transientDrawable() const override { return m_drawable.isPersistent() ? nullptr : &m_drawable; }
  KvInt32 selectionMarker() const override {
    return m_pInner ? m_pInner->m_outerTraits.selectionMarker : m_vectorizer.selectionMarker();
  }

  Node* const outer;
  const int depth;
  KvUInt32 filter;            // of the context, for everything inside this drawable
  KvDbStub* const outerLayer; // replaces layer "0" inside this drawable

private:
  KvGiBaseVectorizer& m_vectorizer;
  const KvGiDrawable& m_drawable;
  const Node* m_pInner = nullptr;
  const Values m_outerTraits;
  const size_t m_numTransforms, m_numClips;
};

KvGiBaseVectorizer::KvGiBaseVectorizer() : m_pContext(&contextWithoutDrawing), m_pSink(&droppingSink) {}
KvGiBaseVectorizer::~KvGiBaseVectorizer() = default;

KvRxObject* KvGiBaseVectorizer::queryX(const KvRxClass* cls) const {
  if (KvRxObject* part = KvGiSubEntityTraits::queryX(cls)) return part;
  if (KvRxObject* part = KvGiWorldDraw::queryX(cls)) return part;
  if (KvRxObject* part = KvGiViewportDraw::queryX(cls)) return part;
  if (KvRxObject* part = KvGiWorldGeometry::queryX(cls)) return part;
  return KvGiViewportGeometry::queryX(cls);
}

void KvGiBaseVectorizer::setContext(KvGiContext* context) { m_pContext = context ? context : &contextWithoutDrawing; }

void KvGiBaseVectorizer::setView(const KvGiViewport& viewport, KvDbStub* viewportId,
                                 std::span<KvDbStub* const> frozenLayers) {
  m_pView = std::make_unique<View>(viewport, viewportId, frozenLayers);
}

bool KvGiBaseVectorizer::regenAbort() const { return m_pContext->regenAbort(); }
const KvGiPathNode* KvGiBaseVectorizer::currentGiPath() const { return m_pNode; }
KvUInt32 KvGiBaseVectorizer::numberOfIsolines() const { return m_pContext->numberOfIsolines(); }
const KvGiViewport& KvGiBaseVectorizer::viewport() const { return m_pView ? m_pView->viewport : neutralViewport; }
KvDbStub* KvGiBaseVectorizer::viewportObjectId() const { return m_pView ? m_pView->viewportId : nullptr; }

bool KvGiBaseVectorizer::displayModelerSilhouettes() const {
  return (m_pContext->displaySilhouettes() & KvGiContext::kModelerSilhouettes) != 0;
}

void KvGiBaseVectorizer::draw(const KvGiDrawable* drawable) {
  if (!drawable || (m_pNode && m_pNode->depth == kMaxDepth)) return;
  if (!m_pNode && m_pView) m_pView->forgetLayers(); // they may have changed since the last call
  Node node(*this, *drawable);
  if (selectionMarker() != 0) setSelectionMarker(0);
  if (isSkipped(drawable->setAttributes(this))) return;
  if (KvDbStub* id = node.persistentDrawableId()) node.filter |= m_pContext->drawableFilterFunctionId(id);
  if (!drawable->worldDraw(this)) drawable->viewportDraw(this);
}

// Drawables on a layer that is only off are not skipped: a block reference may contain entities on other layers.
bool KvGiBaseVectorizer::isSkipped(KvUInt32 flags) {
  const KvUInt32 filter = m_pNode->filter;
  if (filter && m_pContext->drawableFilterFunction(filter, m_pNode, flags) & KvGiContext::kSkipDrawable) return true;
  if (m_isAlwaysVisible) return false;
  if (flags & KvGiDrawable::kDrawableIsInvisible) return m_pNode->outer || m_pView;
  return m_pView && m_pView->flagsOf(effectiveLayer(), *m_pContext) & KvGiLayerTraits::kLayerFrozen;
}

bool KvGiBaseVectorizer::isGeometryWanted() {
  constexpr KvUInt32 kHiding = KvGiLayerTraits::kLayerFrozen | KvGiLayerTraits::kLayerOff;
  return !m_pView || m_isAlwaysVisible || !(m_pView->flagsOf(effectiveLayer(), *m_pContext) & kHiding);
}

KvDbStub* KvGiBaseVectorizer::effectiveLayer() {
  KvDbStub* outer = m_pNode ? m_pNode->outerLayer : nullptr;
  return outer && m_pView->flagsOf(layer(), *m_pContext) & KvGiLayerTraits::kLayerZero ? outer : layer();
}
