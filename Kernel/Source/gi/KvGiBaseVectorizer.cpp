// How the vectorizer draws nested drawables and leaves out what is hidden.
#include "KvGiBaseVectorizerImpl.h"

namespace {

// These three have no state, so all threads can use them.
KvStaticRxObject<KvGiContext> contextWithoutDrawing;
// Sink that a vectorizer writes to until it is given another one, so shapes can be sent before any
// output is attached.
KvGiGeometrySink droppingSink;
const KvGiViewport neutralViewport;

} // namespace

// Context and sink are set from the start, so the methods below use both pointers without a null
// test.
KvGiBaseVectorizer::KvGiBaseVectorizer() : m_pContext(&contextWithoutDrawing), m_pSink(&droppingSink) {}
KvGiBaseVectorizer::~KvGiBaseVectorizer() = default;

KvRxObject* KvGiBaseVectorizer::queryX(const KvRxClass* cls) const {
  if (KvRxObject* part = KvGiSubEntityTraits::queryX(cls)) return part;
  if (KvRxObject* part = KvGiWorldDraw::queryX(cls)) return part;
  if (KvRxObject* part = KvGiViewportDraw::queryX(cls)) return part;
  if (KvRxObject* part = KvGiWorldGeometry::queryX(cls)) return part;
  return KvGiViewportGeometry::queryX(cls);
}

void KvGiBaseVectorizer::startStyles() const { m_pStyles = std::make_unique<Styles>(*this); }

// The stroke and the layer flags are derived from m_pStyles, so all three are dropped together.
// The next call of styles() starts with an empty cache.
void KvGiBaseVectorizer::forgetStyles() {
  m_pStyles.reset();
  m_isStrokeKnown = m_areLayerFlagsKnown = false;
}

void KvGiBaseVectorizer::setContext(KvGiContext* context) {
  m_pContext = context ? context : &contextWithoutDrawing;
  forgetStyles();
}

void KvGiBaseVectorizer::setView(const KvGiViewport& viewport, KvDbStub* viewportId,
                                 std::span<KvDbStub* const> frozenLayers) {
  // View holds a reference to the viewport, so the caller must keep that object alive while this
  // view is set. The frozen layers are copied.
  m_pView.reset(new View{viewport, viewportId, {frozenLayers.begin(), frozenLayers.end()}});
  forgetStyles();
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
  // The outermost drawable has depth 1. The limit ends the recursion of a block that contains
  // itself, since a drawable at kMaxDepth can draw no others.
  if (!drawable || (m_pNode && m_pNode->depth == kMaxDepth)) return;
  // Each new run reads its layers afresh unless m_keepsStyles is set; nested drawables share the
  // cache of the run.
  if (!m_pNode && !m_keepsStyles) forgetStyles();
  // Must exist before setAttributes: it saves the traits that the drawable is about to change, and
  // its destructor restores them on every return below.
  const Node node(*this, *drawable);
  // The marker of the outer drawable stays readable in outerTraits of the node.
  if (selectionMarker() != 0) setSelectionMarker(0);
  if (isSkipped(drawable->setAttributes(this))) return;
  if (!drawable->worldDraw(this)) drawable->viewportDraw(this);
}

// Drawables on a layer that is only off are not skipped: a block reference may contain entities on other layers.
bool KvGiBaseVectorizer::isSkipped(KvUInt32 flags) {
  const KvUInt32 filter = m_pNode->outer ? m_pNode->outer->innerFilter() : 0;
  if (filter && m_pContext->drawableFilterFunction(filter, m_pNode, flags) & KvGiContext::kSkipDrawable) return true;
  if (m_isAlwaysVisible) return false;
  // Without a view, an invisible outermost drawable is still drawn, but a nested one is skipped.
  if (flags & KvGiDrawable::kDrawableIsInvisible) return m_pNode->outer || m_pView;
  return m_pView && layerFlags() & KvGiLayerTraits::kLayerFrozen;
}

bool KvGiBaseVectorizer::isGeometryWanted() {
  constexpr KvUInt32 kHiding = KvGiLayerTraits::kLayerFrozen | KvGiLayerTraits::kLayerOff;
  // Layers that are off are tested here and not in isSkipped, so a drawable on such a layer loses
  // its own geometry while its nested drawables still get their turn.
  return (!selectionGeom() || isSelecting()) && (!m_pView || m_isAlwaysVisible || !(layerFlags() & kHiding));
}

KvUInt32 KvGiBaseVectorizer::layerFlags() {
  if (!m_areLayerFlagsKnown) m_layerFlags = styles().layer(layer(), m_pNode).flags;
  m_areLayerFlagsKnown = true;
  return m_layerFlags;
}
