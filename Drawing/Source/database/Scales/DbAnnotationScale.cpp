/*
 * Implements the annotation scale as a context that carries its own copy of a scale's values and
 * may be bound to a scale object in a drawing. Setters write to the bound object and to the copy.
 * The unit getters prefer the object, while the name comes from the copy unless that is empty. The
 * second half keeps the reactors for changes of the current scale in one manager, stored in the
 * service dictionary while the module runs.
 */
#include "DbAnnotationScaleImpl.h"

#include "Module/ClassTable.h"
#include "DbDrawingScales.h"
#include "DbScaleImpl.h"
#include "KvRxDictionary.h"
#include "KvRxInit.h"
#include <algorithm>
#include <cmath>

KV_DEFINE_CLASS(KvDbAnnotationScale, KvDbObjectContext, KvRxObjectImpl<KvDbAnnotationScale>);
KV_DEFINE_CLASS(KvDbAnnotationScaleView, KvDbAnnotationScale, KvRxObjectImpl<KvDbAnnotationScaleView>);
KV_DEFINE_ABSTRACT_CLASS(KvDbAnnotationScaleReactor, KvRxObject);

// The id has to belong to a drawing, whose KvDbDrawingScales is watched from here on. Once that is
// gone, scaleId() returns a null id and the context lives on with its copied values.
void KvDbAnnotationScaleImpl::bind(const KvDbObjectId& scaleId) {
  m_scaleId = scaleId;
  m_pScales = KvDbDrawingScales::of(scaleId.database()).weakPointer();
}

namespace {

KvDbScalePtr scaleObjectOf(const KvDbAnnotationScale* context, KvDb::OpenMode mode) { // null if there is none
  const KvDbObjectId id = KvDbAnnotationScaleImpl::of(context).scaleId();
  return id.isNull() ? KvDbScalePtr() : KvDbScalePtr(id.safeOpenObject(mode));
}

// Shared by both unit setters: the field pointer selects the copied value, the method pointer the
// matching setter of the scale object.
KvResult storeUnits(KvDbAnnotationScale* context, double KvScaleValues::*field, void (KvDbScale::*set)(double),
                    double units) {
  // Written as a negation so that NaN is refused along with zero and negative numbers; infinity
  // needs the second test.
  if (!(units > 0) || !std::isfinite(units)) return eInvalidInput;
  // The object goes first: if opening or changing it throws, the copy below still has its former
  // value.
  if (const KvDbScalePtr object = scaleObjectOf(context, KvDb::kForWrite); !object.isNull())
    (object.get()->*set)(units);
  KvDbAnnotationScaleImpl::of(context).values.*field = units;
  return eOk;
}

} // namespace

KvDbAnnotationScale::KvDbAnnotationScale() : m_pImpl(std::make_unique<KvDbAnnotationScaleImpl>()) {}
KvDbAnnotationScale::~KvDbAnnotationScale() = default;

void KvDbAnnotationScale::copyFrom(const KvRxObject* source) {
  // Copying a context takes over its binding too, so both then refer to the same scale object.
  if (const KvDbAnnotationScalePtr context = cast(source); !context.isNull()) {
    *m_pImpl = *context->m_pImpl;
  } else if (source && source->isA() == KvDbScale::desc()) {
    *m_pImpl = {};
    // The reset above has removed the binding and marked the context temporary; this assignment
    // brings the mark of the scale object instead.
    m_pImpl->values = implOf<KvDbScaleImpl>(static_cast<const KvDbScale*>(source))->m_values;
  }
}

KvString KvDbAnnotationScale::getName() const {
  // The copy is enough because KvDbDrawingScales::updateScale writes a new name into the contexts
  // it holds.
  if (!m_pImpl->values.name.isEmpty()) return m_pImpl->values.name;
  const KvDbScalePtr object = scaleObjectOf(this, KvDb::kForRead);
  return object.isNull() ? KvString() : object->scaleName();
}

KvResult KvDbAnnotationScale::setName(const KvString& name) {
  if (const KvDbScalePtr object = scaleObjectOf(this, KvDb::kForWrite); !object.isNull()) object->setScaleName(name);
  m_pImpl->values.name = name;
  return eOk;
}

// Contexts bound to the same scale object share this number. So do all unbound ones, which
// matchScaleId therefore cannot tell apart.
std::intptr_t KvDbAnnotationScale::uniqueIdentifier() const {
  return reinterpret_cast<std::intptr_t>(static_cast<KvDbStub*>(m_pImpl->scaleId()));
}
bool KvDbAnnotationScale::matchScaleId(std::intptr_t id) const { return uniqueIdentifier() == id; }
bool KvDbAnnotationScale::getIsTemporaryScale() const { return m_pImpl->values.isTemporary; }
KvString KvDbAnnotationScale::collectionName() const { return KVDB_ANNOTATIONSCALES_COLLECTION; }
KvString KvDbAnnotationScaleView::collectionName() const { return KVDB_ANNOTATIONSCALE_VIEW_COLLECTION; }

double KvDbAnnotationScale::getPaperUnits() const {
  const KvDbScalePtr object = scaleObjectOf(this, KvDb::kForRead);
  return object.isNull() ? m_pImpl->values.paperUnits : object->paperUnits();
}
double KvDbAnnotationScale::getDrawingUnits() const {
  const KvDbScalePtr object = scaleObjectOf(this, KvDb::kForRead);
  return object.isNull() ? m_pImpl->values.drawingUnits : object->drawingUnits();
}
KvResult KvDbAnnotationScale::setPaperUnits(double units) {
  return storeUnits(this, &KvScaleValues::paperUnits, &KvDbScale::setPaperUnits, units);
}
KvResult KvDbAnnotationScale::setDrawingUnits(double units) {
  return storeUnits(this, &KvScaleValues::drawingUnits, &KvDbScale::setDrawingUnits, units);
}

KvResult KvDbAnnotationScale::getScale(double& scale) const {
  // Unlike the unit getters, this falls back on the copied values if the bound object does not
  // open as a scale.
  if (const KvDbScalePtr object = KvDbScale::cast(m_pImpl->scaleId().openObject()); !object.isNull()) {
    scale = object->scale();
    return eOk;
  }
  // Drawing units within 1e-10 of zero would make the division meaningless. With 1 paper unit and
  // 50 drawing units the scale is 0.02.
  if (!m_pImpl->values.hasRatio()) return eBadConversion;
  scale = m_pImpl->values.paperUnits / m_pImpl->values.drawingUnits;
  return eOk;
}

// --- reactors

KV_DEFINE_STEP(
    AnnotationScaleReactors,
    [] {
      kvrxServiceDictionary()->putAt(ANNOTATION_SCALE_REACTOR_MANAGER,
                                     KvRxObjectImpl<KvDbAnnotationScaleReactorMgr>::createObject());
    },
    [] { kvrxServiceDictionary()->remove(ANNOTATION_SCALE_REACTOR_MANAGER); });

KvDbAnnotationScaleReactorMgr* kvdbGetAnnotationScaleReactorMgr() {
  // if the module is not running, the service dictionary may not exist either
  if (!KvDbAnnotationScaleReactor::desc()) return nullptr;
  // The result is null if the entry is missing or of another class. The dictionary keeps the
  // ownership, so callers must not delete the manager.
  return dynamic_cast<KvDbAnnotationScaleReactorMgr*>(
      kvrxServiceDictionary()->getAt(ANNOTATION_SCALE_REACTOR_MANAGER).get());
}

// The manager holds plain pointers and owns no reactor, so one must be removed before it is
// destroyed.
bool KvDbAnnotationScaleReactorMgr::remove(KvDbAnnotationScaleReactor* reactor) {
  return std::erase(m_reactors, reactor) > 0;
}

bool KvDbAnnotationScaleReactorMgr::add(KvDbAnnotationScaleReactor* reactor) {
  // Removing first keeps each reactor in the list once; adding it again moves it to the end, so it
  // is called last.
  const bool wasThere = remove(reactor);
  m_reactors.push_back(reactor);
  return wasThere;
}

void KvDbAnnotationScaleReactorMgr::fireAnnotationScaleChanged(const KvDbDatabase* database,
                                                               const KvDbViewport* viewport,
                                                               const KvDbAnnotationScale* scale, bool initializing) {
  try {
    // Reactors may add or remove others while being called. The loop runs over a copy, and the
    // search in the current list skips a reactor removed meanwhile, which may no longer exist.
    for (KvDbAnnotationScaleReactor* reactor : std::vector(m_reactors))
      if (std::find(m_reactors.begin(), m_reactors.end(), reactor) != m_reactors.end())
        reactor->annotationScaleChanged(database, viewport, scale, initializing);
  } catch (const KvError&) { // the scale has already been changed
  }
}

bool kvdbAddAnnotationScaleReactor(KvDbAnnotationScaleReactor* reactor) {
  KvDbAnnotationScaleReactorMgr* reactors = kvdbGetAnnotationScaleReactorMgr();
  // True means that the reactor was already registered or is null. A newly added one gives false,
  // and so does a module that is not running.
  return reactors && (!reactor || reactors->add(reactor));
}

bool kvdbRemoveAnnotationScaleReactor(KvDbAnnotationScaleReactor* reactor) {
  KvDbAnnotationScaleReactorMgr* reactors = kvdbGetAnnotationScaleReactorMgr();
  return reactors && !reactors->remove(reactor);
}
