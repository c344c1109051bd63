/*
 * Implements a view that keeps a camera, a place on the device and a list of root drawables, and
 * draws them on request into a simplifier. Drawing goes from drawTo through drawInto, which
 * chooses between a parallel and a perspective path, and drawBetweenPlanes, which sets the clip
 * planes, to drawRoots. Objects of a drawing are held by id only, so a registry shared by the
 * views and guarded by a mutex records who shows which drawing, and forgetDrawing clears those
 * ids. An id must therefore be registered with followDrawingOf when a view takes it.
 */
#include "Gs/KvGsViewImpl.h"

#include "Gi/KvAbstractViewPE.h"
#include "Gi/KvGiClipBoundary.h"
#include "Gi/KvGiDrawable.h"
#include "Gi/KvGiFastExtCalc.h"
#include "Gi/KvGiGeometrySimplifier.h"
#include "Gs/KvGsDevice.h"
#include "KvGiPolygon.h"
#include "KvGsViewParts.h"
#include "KvDbStub.h"
#include "KvError.h"
#include <algorithm>
#include <cmath>
#include <cstddef>
#include <mutex>
#include <unordered_set>

KV_CONS_DEFINE_MEMBERS(KvGsViewImpl, KvGsView, KvRxObjectImpl<KvGsViewImpl>);

namespace {

constexpr double kNearest = 1e-3; // part of the distance to the target in front of the eye where nothing is drawn

// Stands in wherever a view has no context of its own, so that context() can return a reference.
KvStaticRxObject<KvGiContext> contextWithoutDrawing; // has no state

struct DeviceDeviation : KvGiDeviation { // half a pixel
  double deviation(KvGiDeviationType, const KvGePoint3d&) const override { return 0.5; }
};

// Draws in eye coordinates, so that what is behind the eye can be cut off, and then in perspective.
class Projector : public KvGiGeometrySimplifier {
public:
  Projector(KvGiGeometrySimplifier& out, const KvGeMatrix3d& toDevice) : m_out(out), m_toDevice(toDevice) {}
  void polylineOut(KvInt32 count, const KvGePoint3d* points) override {
    project(count, points);
    m_out.polylineOut(count, m_points.data());
  }
  void polygonOut(KvInt32 count, const KvGePoint3d* points, const KvGeVector3d&) override {
    project(count, points);
    // The normal that comes in belongs to eye coordinates and does not hold after the perspective,
    // so the z axis of the device replaces it.
    m_out.polygonOut(count, m_points.data(), KvGeVector3d::kZAxis);
  }

private:
  void project(KvInt32 count, const KvGePoint3d* points) {
    // The buffer is reused by each call, so the points passed on are valid only until the next
    // one.
    m_points.clear();
    for (KvInt32 i = 0; i < count; ++i) m_points.push_back(m_toDevice * points[i]);
  }
  KvGiGeometrySimplifier& m_out;
  const KvGeMatrix3d m_toDevice;
  std::vector<KvGePoint3d> m_points;
};

// Sets what a simplifier needs while a view draws into it.
class DrawingInto {
public:
  // Remembers the context and deviation that the simplifier had, and the destructor puts them
  // back, also after an exception. The vectorizer and the deviation must outlive this object,
  // because the simplifier gets their addresses.
  DrawingInto(KvGiGeometrySimplifier& out, const KvGiBaseVectorizer& vectorizer, const KvGiDeviation& deviation)
      : m_out(out), m_pContext(out.drawContext()), m_pDeviation(out.deviation()) {
    out.setDrawContext(&vectorizer);
    out.setDeviation(&deviation);
  }
  // A copy would restore the old settings a second time, possibly while drawing still goes on.
  DrawingInto(const DrawingInto&) = delete;
  ~DrawingInto() {
    m_out.setDrawContext(m_pContext);
    m_out.setDeviation(m_pDeviation);
  }

private:
  KvGiGeometrySimplifier& m_out;
  const KvGiBaseVectorizer* m_pContext;
  const KvGiDeviation* m_pDeviation;
};

// Draws only what lies within a boundary in world coordinates. Null stands for no boundary.
class ClippedTo {
public:
  ClippedTo(KvGiBaseVectorizer& vectorizer, const KvGiClipBoundary* boundary)
      : m_pVectorizer(boundary ? &vectorizer : nullptr) {
    if (boundary) vectorizer.pushClipBoundary(boundary);
  }
  ClippedTo(const ClippedTo&) = delete;
  ~ClippedTo() {
    if (m_pVectorizer) m_pVectorizer->popClipBoundary();
  }

private:
  KvGiBaseVectorizer* m_pVectorizer;
};

} // namespace

// Serves the perspective path, where points arrive in eye coordinates already.
// KvGsViewImpl::deviation would apply the viewing matrix to them once more.
class KvGsViewImpl::EyeDeviation : public KvGiDeviation {
public:
  explicit EyeDeviation(const KvGsViewImpl& view) : m_view(view) {}
  double deviation(KvGiDeviationType, const KvGePoint3d& at) const override {
    return m_view.deviationInEyeCoordinates(at);
  }

private:
  const KvGsViewImpl& m_view;
};

// --- closed drawings

namespace {

// The views that show objects of each drawing. Other views are left alone, because another thread may be using them.
struct ViewsByDrawing {
  std::mutex mutex;
  std::unordered_map<const KvRxObject*, std::unordered_set<KvGsViewImpl*>> views;
};
// Never destroyed: static variables of the application may hold views and drawings. It needs no memory, which may be
// short when the first view is destroyed.
ViewsByDrawing& viewsByDrawing() {
  alignas(ViewsByDrawing) static std::byte place[sizeof(ViewsByDrawing)];
  static ViewsByDrawing& all = *new (place) ViewsByDrawing;
  return all;
}

} // namespace

KvGsViewImpl::KvGsViewImpl() = default;

KvGsViewImpl::~KvGsViewImpl() {
  // Once this is done, forgetDrawing can no longer reach the view. All sets are searched, because
  // the view does not record which drawings it follows.
  const std::lock_guard lock(viewsByDrawing().mutex);
  for (auto& [database, views] : viewsByDrawing().views) views.erase(this);
}

void KvGsViewImpl::followDrawingOf(const KvDbStub* id) {
  const KvRxObject* database = baseDatabaseBy(id);
  if (!database) return;
  // Following the same drawing again changes nothing, since the views form a set. Erasing a
  // drawable does not end it; only forgetDrawing or the destructor does.
  const std::lock_guard lock(viewsByDrawing().mutex);
  viewsByDrawing().views[database].insert(this);
}

void KvGsViewImpl::forgetDrawing(const KvRxObject* database) {
  const std::lock_guard lock(viewsByDrawing().mutex);
  // Takes the whole entry out, so that a later drawing at the same address starts without views.
  const auto shown = viewsByDrawing().views.extract(database);
  if (shown.empty()) return;
  // The lock is still held, so a view that is being destroyed on another thread waits in its
  // destructor until this is done. For the same reason forgetObjectsOf must not call
  // followDrawingOf, which would lock the mutex again.
  for (KvGsViewImpl* view : shown.mapped()) view->forgetObjectsOf(database);
}

void KvGsViewImpl::forgetObjectsOf(const KvRxObject* database) {
  const auto isGone = [=](const KvDbStub* id) { return id && id->baseDatabase() == database; };
  // Places go first, because the test reads the id through an iterator into m_roots. Transient
  // roots have a null id and stay.
  std::erase_if(m_places, [&](const auto& place) { return isGone(place.second->id); });
  std::erase_if(m_roots, [&](const Root& root) { return isGone(root.id); });
  for (KvDbStub** id : {&m_info.viewportObjectId, &m_visualStyle, &m_background})
    if (isGone(*id)) *id = nullptr;
  if (std::ranges::none_of(std::as_const(m_frozenLayers), isGone)) return;
  // The remaining layers are collected apart, so that if memory runs out, the member can still be
  // replaced by an empty list and keeps no id of the closed drawing.
  KvArray<KvDbStub*> frozen;
  try {
    for (KvDbStub* layer : std::as_const(m_frozenLayers))
      if (!isGone(layer)) frozen.push_back(layer);
  } catch (...) { // out of memory: layers of another drawing appear until the next update
    frozen = {};
  }
  m_frozenLayers = frozen;
}

// --- a view

void KvGsViewImpl::init(KvGsDevice* device, const KvGsClientViewInfo* info, bool) {
  m_pDevice = device;
  // Null gives the default information.
  m_info = info ? *info : KvGsClientViewInfo();
  followDrawingOf(m_info.viewportObjectId);
}

KvGiContext& KvGsViewImpl::context() const { return m_pContext.isNull() ? contextWithoutDrawing : *m_pContext; }

// --- drawables

static KvDbStub* idOfPersistent(const KvGiDrawable& drawable) {
  return drawable.isPersistent() ? drawable.id() : nullptr;
}

// A persistent object is known by its id, so it is recognized even if it is opened as a different
// drawable object later. A transient one is known by its address.
static const void* keyOf(const KvGiDrawable& drawable) {
  if (const KvDbStub* id = idOfPersistent(drawable)) return id;
  return &drawable;
}

void KvGsViewImpl::add(const KvGiDrawable* drawable, KvGsModel*) {
  // Null and what is already shown are ignored, so each drawable has one root.
  if (!drawable || m_places.contains(keyOf(*drawable))) return;
  KvDbStub* id = idOfPersistent(*drawable);
  followDrawingOf(id);
  // A persistent root stores only the id and is opened at each drawing; a transient one is kept
  // itself.
  m_roots.push_back(id ? Root{id, {}} : Root{nullptr, drawable});
  // m_places stores iterators into m_roots, so the container must keep them valid while other
  // roots come and go.
  m_places[keyOf(*drawable)] = std::prev(m_roots.end());
}

void KvGsViewImpl::erase(const KvGiDrawable* drawable) {
  const auto place = drawable ? m_places.find(keyOf(*drawable)) : m_places.end();
  if (place == m_places.end()) return;
  // The drawable is not used from here on, because removing its root may release it.
  m_roots.erase(place->second);
  m_places.erase(place);
}

void KvGsViewImpl::eraseAll() {
  m_places.clear();
  m_roots.clear();
}

void KvGsViewImpl::invalidate() {
  if (m_pDevice) m_pDevice->invalidate();
}

// Shared by drawing and by viewExtents. The caller sets the output transform and the destination
// first. An abort is noticed between two roots and leaves the drawing incomplete, but `clipped`
// still removes its boundary.
void KvGsViewImpl::drawRoots(KvGiBaseVectorizer& vectorizer, const Port& port) const {
  vectorizer.setContext(&context());
  vectorizer.setRegenType(kRegenWireframe);
  vectorizer.setView(port, m_info.viewportObjectId, {m_frozenLayers.getPtr(), m_frozenLayers.size()});
  vectorizer.setKeepStyles(true);
  const ClippedTo clipped(vectorizer, m_pClipping.get());
  for (const Root& root : m_roots) {
    if (vectorizer.regenAbort()) return;
    const KvSmartPtr<KvGiDrawable> drawable = root.id ? context().openDrawable(root.id) : root.transient;
    vectorizer.draw(drawable);
  }
}

bool KvGsViewImpl::viewExtents(KvGeBoundBlock3d& extents) const {
  KvStaticRxObject<KvGiFastExtCalc> calculator;
  const Port port(*this);
  // The box is thus measured in eye coordinates. The front and back planes do not count, because
  // drawBetweenPlanes is bypassed, but the boundary from setViewport3dClipping does.
  calculator.setOutputTransform(port.worldToEye());
  drawRoots(calculator, port);
  KvGeExtents3d box;
  calculator.getExtents(box);
  // If nothing was drawn, `extents` keeps its value and the result is false.
  if (box.isValidExtents()) extents.set(box.minPoint(), box.maxPoint());
  return box.isValidExtents();
}

void KvGsViewImpl::drawTo(KvGiGeometrySimplifier& out) const {
  Vectorizer vectorizer(*this);
  drawInto(out, vectorizer, Port(*this));
}

void KvGsViewImpl::drawInto(KvGiGeometrySimplifier& out, Vectorizer& vectorizer, const Port& port) const {
  const KvGeMatrix3d toDevice = eyeToDevice();
  const double field = m_fieldWidth + m_fieldHeight;
  const DeviceDeviation onDevice;
  const DrawingInto drawing(out, vectorizer, onDevice);
  // A parallel view needs one matrix from world to device. In perspective the vectorizer stops at
  // eye coordinates, so that the planes can cut there, and the projector does the rest.
  if (toDevice.isAffine()) {
    const KvGsDCRectDouble area = rectangle();
    // The centre is where the target appears. For a rectangle of 800 by 600 and a field of 80 by
    // 60 the scale is 10, so the reach is the larger of the diagonal, 1000, and 140 * 10 = 1400.
    out.setReach(toDevice * KvGePoint3d(), std::max((area.max - area.min).length(), field * pixelsPerUnit()));
    vectorizer.setOutputTransform(toDevice * port.worldToEye());
    drawBetweenPlanes(vectorizer, out, port, toDevice);
  } else {
    // The order of these three matters: `projecting` is destroyed first, while the projector and
    // the deviation it refers to still exist.
    Projector projector(out, toDevice);
    const EyeDeviation inEyeCoordinates(*this);
    const DrawingInto projecting(projector, vectorizer, inEyeCoordinates);
    projector.setReach({}, 1000 * (field + eyeDistance()));
    vectorizer.setOutputTransform(port.worldToEye());
    drawBetweenPlanes(vectorizer, projector, port, {});
  }
}

// The clip planes of the view, and in perspective the eye, are a clip boundary without an outline.
void KvGsViewImpl::drawBetweenPlanes(KvGiBaseVectorizer& vectorizer, KvGiGeometrySimplifier& sink, const Port& port,
                                     const KvGeMatrix3d& eyeToSink) const {
  KvGiClipBoundary planes;
  planes.frontClipping = m_isFrontClipOn;
  // Distances are measured from the target towards the eye, so a plane at the eye lies at
  // eyeDistance().
  planes.frontDistance = m_isFrontClipAtEyeOn ? eyeDistance() : m_frontClipDistance;
  planes.backClipping = m_isBackClipOn;
  planes.backDistance = m_backClipDistance;
  // At the eye itself the perspective would divide by 0. With the eye at 100 the nearest plane is
  // at 99.9, so a front distance of 250 becomes 99.9, while 40 stays. A view without a front plane
  // gets this one.
  if (const double nearest = eyeDistance() * (1 - kNearest); isProjective()) {
    planes.frontDistance = planes.frontClipping ? std::min(planes.frontDistance, nearest) : nearest;
    planes.frontClipping = true;
  }
  vectorizer.setDestGeometry(sink);
  if (!planes.frontClipping && !planes.backClipping) return drawRoots(vectorizer, port);
  // Pops the clip even if drawing throws, so that pushes and pops stay balanced.
  struct Pushed {
    ~Pushed() { sink.popClip(); }
    KvGiGeometrySimplifier& sink;
  };
  // The planes are given in eye coordinates. The matrix takes them to those of the sink, which are
  // device coordinates in a parallel view and eye coordinates in front of the projector.
  sink.pushClip(planes, nullptr, eyeToSink);
  const Pushed pushed{sink};
  drawRoots(vectorizer, port);
}

// --- camera

void KvGsViewImpl::viewParameters(KvGsView* copyTo) const {
  if (!copyTo) return;
  copyTo->setView(m_position, m_target, m_upVector, m_fieldWidth, m_fieldHeight,
                  m_isPerspective ? kPerspective : kParallel);
  copyTo->setLensLength(m_lensLength);
  copyTo->setFrontClipOn(m_isFrontClipOn);
  copyTo->setFrontClipAtEyeOn(m_isFrontClipAtEyeOn);
  copyTo->setFrontClipDistance(m_frontClipDistance);
  copyTo->setBackClipOn(m_isBackClipOn);
  copyTo->setBackClipDistance(m_backClipDistance);
}

double KvGsViewImpl::eyeDistance() const { return m_position.distanceTo(m_target); }
// With the eye on the target there is no distance to divide by, so such a view is treated as
// parallel.
bool KvGsViewImpl::isProjective() const { return m_isPerspective && eyeDistance() > 0; }

KvGeMatrix3d KvGsViewImpl::viewingMatrix() const {
  // The target is the origin of eye coordinates, and z grows towards the eye, which lies at z =
  // eyeDistance().
  return KvEyeAxes(m_position - m_target, m_upVector).worldToEye(m_target);
}

KvGeMatrix3d KvGsViewImpl::worldToDeviceMatrix() const { return eyeToDevice() * viewingMatrix(); }

// The field has the same scale in both directions, and is centred in the rectangle.
double KvGsViewImpl::pixelsPerUnit() const {
  // The smaller scale wins, so that the whole field fits: 800 by 600 pixels for a field of 100 by
  // 60 give min(8, 10) = 8. A field of 0 would give infinity, which also ends up as 1.
  const KvGsDCRectDouble area = rectangle();
  const double scale =
      std::min(std::abs(area.max.x - area.min.x) / m_fieldWidth, std::abs(area.max.y - area.min.y) / m_fieldHeight);
  return scale > 0 && std::isfinite(scale) ? scale : 1; // 1 for a view without a size
}

KvGeMatrix3d KvGsViewImpl::eyeToDevice() const {
  const KvGsDCRectDouble area = rectangle();
  const double scale = pixelsPerUnit(), centerX = (area.min.x + area.max.x) / 2,
               centerY = (area.min.y + area.max.y) / 2;
  KvGeMatrix3d matrix;
  // A rectangle whose maximum is below its minimum mirrors that axis, as on a device where y runs
  // downwards.
  matrix(0, 0) = area.max.x < area.min.x ? -scale : scale;
  matrix(1, 1) = area.max.y < area.min.y ? -scale : scale;
  matrix(2, 2) = scale;
  matrix.setTranslation({centerX, centerY, 0});
  if (!isProjective()) return matrix;
  const double distance = eyeDistance(); // everything is divided by 1 - z / distance
  // These two terms cancel the division for the centre, which stays in place at any depth. With a
  // scale of 2, a distance of 100 and z = 50, the divisor is 0.5, so x = 10 appears 40 pixels from
  // the centre instead of 20.
  matrix(0, 2) = -centerX / distance;
  matrix(1, 2) = -centerY / distance;
  matrix(3, 2) = -1 / distance;
  return matrix;
}

double KvGsViewImpl::deviation(KvGiDeviationType, const KvGePoint3d& at, bool) const {
  return deviationInEyeCoordinates(viewingMatrix() * at);
}

double KvGsViewImpl::deviationInEyeCoordinates(const KvGePoint3d& at) const {
  // What is nearer to the eye appears larger and needs a finer deviation: at a scale of 10, half
  // way to the eye, 0.05 becomes 0.025. The lower limit keeps it positive at the eye and behind
  // it.
  const double nearness = isProjective() ? std::max(1 - at.z / eyeDistance(), kNearest) : 1;
  return 0.5 / pixelsPerUnit() * nearness;
}

// --- place on the device

KvGsDCRectDouble KvGsViewImpl::deviceArea() const {
  // Without a device, the rectangle set last serves as the area.
  KvGsDCRectDouble area = m_rectangle;
  if (m_pDevice) m_pDevice->getSize(area);
  return area;
}

KvGsDCRectDouble KvGsViewImpl::rectangle() const {
  if (!m_isInFractions) return m_rectangle;
  // Computed at each call, so a viewport in fractions follows the size of the device. A fraction
  // of 0.25 is 200 on a width from 0 to 800, and 450 on a height that runs from 600 to 0.
  const KvGsDCRectDouble area = deviceArea();
  const KvGeVector2d size = area.max - area.min;
  return {area.min.x + size.x * m_lowerLeft.x, area.min.y + size.y * m_lowerLeft.y,
          area.min.x + size.x * m_upperRight.x, area.min.y + size.y * m_upperRight.y};
}

// The viewport is kept either in fractions or as a rectangle, and m_isInFractions tells which of
// them counts. The other one keeps its old value.
void KvGsViewImpl::setViewport(const KvGePoint2d& lowerLeft, const KvGePoint2d& upperRight) {
  m_lowerLeft = lowerLeft;
  m_upperRight = upperRight;
  m_isInFractions = true;
}

void KvGsViewImpl::setViewport(const KvGsDCRectDouble& rectangle) {
  m_rectangle = rectangle;
  m_isInFractions = false;
}

void KvGsViewImpl::getViewport(KvGsDCRectDouble& rectangle) const { rectangle = this->rectangle(); }

void KvGsViewImpl::getViewport(KvGePoint2d& lowerLeft, KvGePoint2d& upperRight) const {
  lowerLeft = m_lowerLeft;
  upperRight = m_upperRight;
  if (m_isInFractions) return;
  const KvGsDCRectDouble area = deviceArea();
  const KvGeVector2d size = area.max - area.min;
  // Reverses rectangle(): 200 on a width of 800 gives 0.25. Where the device has no extent, the
  // corners become 0 and 1, the full length.
  const auto part = [](double length, double whole, double ifNone) { return whole != 0 ? length / whole : ifNone; };
  lowerLeft.set(part(m_rectangle.min.x - area.min.x, size.x, 0), part(m_rectangle.min.y - area.min.y, size.y, 0));
  upperRight.set(part(m_rectangle.max.x - area.min.x, size.x, 1), part(m_rectangle.max.y - area.min.y, size.y, 1));
}

bool KvGsViewImpl::pointInView(const KvGePoint2d& point) const {
  if (m_loopSizes.isEmpty()) {
    const KvGsDCRectDouble area = rectangle();
    // The corners may be in either order, and the border belongs to the view.
    const auto isBetween = [](double value, double a, double b) {
      return std::min(a, b) <= value && value <= std::max(a, b);
    };
    return isBetween(point.x, area.min.x, area.max.x) && isBetween(point.y, area.min.y, area.max.y);
  }
  bool isInside = false; // changes at each edge to the right of the point
  const KvGePoint2d* loop = m_loopPoints.getPtr();
  for (const int size : m_loopSizes) {
    // One flag runs through all loops, so a loop within another one is a hole. m_loopPoints holds
    // the loops one after the other and needs as many points as the sizes add up to.
    for (int i = 0; i < size; ++i) isInside ^= kvgiRayCrosses(point, loop[i], loop[i + 1 < size ? i + 1 : 0]);
    loop += size;
  }
  return isInside;
}

void KvGsViewImpl::setViewport3dClipping(const KvGiClipBoundary* boundary) {
  // Keeps a copy, so the caller's boundary may change or go away afterwards. Null ends the
  // clipping.
  m_pClipping = boundary ? std::make_unique<KvGiClipBoundary>(*boundary) : nullptr;
}

// --- settings that refer to objects of a drawing

void KvGsViewImpl::setVisualStyle(KvDbStub* style) {
  // Registered before it is stored, so that an exception here leaves no id that forgetDrawing
  // would miss.
  followDrawingOf(style);
  m_visualStyle = style;
}

void KvGsViewImpl::setBackground(KvDbStub* background) {
  followDrawingOf(background);
  m_background = background;
}

void KvGsViewImpl::setFrozenLayers(const KvArray<KvDbStub*>& layers) {
  for (const KvDbStub* layer : layers) followDrawingOf(layer);
  m_frozenLayers = layers;
}

// --- lineweights

void KvGsViewImpl::setLineweightToDcScale(double scale) {
  m_lineweightToDcScale = scale;
  // A table of widths takes precedence in lineWidth, so it has to go for the scale to have an
  // effect.
  m_lineWidths.clear();
}

void KvGsViewImpl::setLineweightEnum(KvInt32 count, const KvUInt8* pixels, KvInt32) {
  // A count of 0 or less empties the table, and the scale applies again.
  m_lineWidths.assign(pixels, pixels + std::max(count, 0));
}

double KvGsViewImpl::lineWidth(int lineWeight) const {
  static constexpr int kStandard[] = {0,  5,  9,  13, 15, 18,  20,  25,  30,  35,  40,  50,
                                      53, 60, 70, 80, 90, 100, 106, 120, 140, 158, 200, 211};
  if (m_lineWidths.empty()) return m_lineweightToDcScale * lineWeight;
  // The position among the standard weights, which must stay sorted, is the index into the table.
  // Weight 25 gives 7, and 27 gives 8, the place of the next larger weight, 30. Weights above 211,
  // or a table that is too short, use the last width.
  const auto place = std::ranges::lower_bound(kStandard, lineWeight) - std::begin(kStandard);
  return m_lineWidths[std::min<size_t>(static_cast<size_t>(place), m_lineWidths.size() - 1)];
}
