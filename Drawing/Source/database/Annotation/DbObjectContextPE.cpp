/*
 * Keeps the data an entity has for each of its contexts, such as annotation scales, and moves the
 * entity's own values along when the default changes. Queries look up the collection by name in
 * the entity's data manager, and answer null or false if there is none. Changes record the object
 * first and then alter the collection. The entity's own values belong to its default context, so a
 * new default for annotation scales is copied into the entity, with the data of the former default
 * as the reference.
 */
#include "DbObjectContextPE.h"

#include "DbDatabase.h"
#include "DbDwgFiler.h"
#include "DbObjectContextDataManager.h"
#include "Entities/DbEntityImpl.h"
#include "Entities/EntityChecks.h"
#include "Objects/ReferenceCheck.h"
#include "Scales/DbDrawingScales.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbObjectContextPE, KvDbObjectContextInterface);

namespace {

// An object without an entity implementation and an entity without a data manager both give null,
// so callers need to test only this one pointer.
KvDbContextDataSubManager* contextsIn(const KvDbObject* object, const KvString& collectionName) { // null if none
  const KvDbEntityImpl* impl = kvdbEntityImplOf(object);
  const KvDbObjectContextDataManager* contexts = impl ? impl->contextDataManager() : nullptr;
  return contexts ? contexts->getSubManager(collectionName) : nullptr;
}

} // namespace

KvDbObjectContextPEPtr kvdbContextsOf(const KvDbObject* object) {
  return KvDbObjectContextPE::cast(KvDbObjectContextInterface::cast(object));
}

// --- queries

bool KvDbObjectContextPE::supportsCollection(const KvDbObject* object, const KvString& collectionName) const {
  return contextsIn(object, collectionName) != nullptr;
}

bool KvDbObjectContextPE::hasContext(const KvDbObject* object, const KvDbObjectContext* context) const {
  return context && !getContextData(object, *context).isNull();
}

KvDbObjectContextDataPtr KvDbObjectContextPE::getContextData(const KvDbObject* object,
                                                             const KvDbObjectContext& context) const {
  const KvDbContextDataSubManager* contexts = contextsIn(object, context.collectionName());
  return contexts ? contexts->getContextData(context) : nullptr;
}

KvDbObjectContextDataPtr KvDbObjectContextPE::getDefaultContextData(const KvDbObject* object,
                                                                    const KvString& collectionName) const {
  const KvDbContextDataSubManager* contexts = contextsIn(object, collectionName);
  return contexts ? contexts->defaultOrFirst() : nullptr;
}

bool KvDbObjectContextPE::isValidContextData(const KvDbObject*, const KvDbObjectContextData* data) const {
  return data && data->context();
}

// --- changes. The image of the object must be recorded before its dictionaries change.

KvResult KvDbObjectContextPE::addContext(KvDbObject* object, const KvDbObjectContext* context) const {
  KvDbEntityImpl* impl = kvdbEntityImplOf(object);
  if (!impl) return eNotApplicable;
  if (!context) return eInvalidInput;
  KvDbAnnotationScalePtr own = KvDbAnnotationScale::cast(context);
  // The scale is exchanged for the drawing's own before hasContext is asked, so that the lookup
  // and the new data both use the same one. A refusal ends the call before anything in the object
  // has changed.
  if (!own.isNull() && impl->database() && !kvdbKeepsReferences(object)) {
    if (const KvResult refused = KvDbDrawingScales::of(impl->database()).replaceByOwn(own); refused != eOk)
      return refused;
    context = own;
  }
  if (hasContext(object, context)) return eOk;
  object->assertWriteEnabled(false, false);
  const KvDbObjectContextDataPtr first = getDefaultContextData(object, context->collectionName());
  // New data derive from those of the present default, or from the added context itself if the
  // object has no data yet.
  const KvDbObjectContext* base = first.isNull() ? nullptr : first->context();
  const KvDbObjectContextDataPtr data = deriveContextData(object, *context, base ? *base : *context);
  // This test comes before the manager and the collection are made, so a failure here leaves no
  // empty collection behind.
  if (!data->context()) return eWasErased;
  object->assertWriteEnabled();
  KvDbObjectContextDataManager& contexts = impl->ensureContextDataManager();
  KvDbContextDataSubManager& collection = contexts.ensureSubManager(context->collectionName());
  collection.addContextData(data);
  // True if the collection was empty: after adding A, defaultOrFirst gives A, which is then stored
  // as the default. Adding B later leaves the default at A.
  if (collection.defaultOrFirst() == data) kvThrowIfFailed(collection.setDefaultContext(*context));
  return impl->isDBRO() ? contexts.saveToExtensionDictionary(object) : eOk;
}

KvResult KvDbObjectContextPE::removeContext(KvDbObject* object, const KvDbObjectContext* context) const {
  if (!context) return eInvalidInput;
  KvDbContextDataSubManager* contexts = contextsIn(object, context->collectionName());
  if (!contexts) return eNotApplicable;
  if (!contexts->hasContext(*context)) return eKeyNotFound;
  object->assertWriteEnabled();
  // Held by a smart pointer, because the data may be gone from the collection after the next step
  // but are still needed as the reference for the copy.
  const KvDbObjectContextDataPtr former = contexts->defaultOrFirst();
  if (const KvResult failed = contexts->removeContextData(*context); failed != eOk) return failed;
  const KvDbObjectContextDataPtr next = contexts->defaultOrFirst();
  // With scales A (default) and B, removing A makes B the next one, and the entity takes over B's
  // data relative to A. Removing B changes no default and copies nothing. After the last scale is
  // removed, the entity keeps its present values.
  if (next != former && !next.isNull() && context->collectionName().iCompare(KVDB_ANNOTATIONSCALES_COLLECTION) == 0)
    kvdbEntityImplOf(object)->copyFromContextData(object, next, former);
  return eOk;
}

void KvDbObjectContextPE::removeAllContexts(KvDbObject* object, const KvString& collectionName) const {
  KvDbContextDataSubManager* contexts = contextsIn(object, collectionName);
  if (!contexts || contexts->getDataCount() == 0) return;
  object->assertWriteEnabled();
  // The object should stay as it looks at the current scale of the drawing, so those data are
  // copied into it before all are removed. If it has no data for that scale, its own values
  // remain.
  const KvDbAnnotationScalePtr current = object->database() ? object->database()->getCANNOSCALE() : nullptr;
  const KvDbObjectContextDataPtr data = current.isNull() ? nullptr : getContextData(object, *current);
  if (!data.isNull())
    kvdbEntityImplOf(object)->copyFromContextData(object, data, getDefaultContextData(object, collectionName));
  contexts->removeAllContextData(true);
}

KvResult KvDbObjectContextPE::setDefaultContext(KvDbObject* object, const KvDbObjectContext* context) const {
  if (!kvdbEntityImplOf(object) || !kvdbEntityImplOf(object)->contextDataManager()) return eNotApplicable;
  // This also stops a null context, which is dereferenced below. A context that the object does
  // not have is no error: the default just stays.
  if (!hasContext(object, context)) return eOk;
  object->assertWriteEnabled();
  KvDbContextDataSubManager* contexts = contextsIn(object, context->collectionName());
  // Both are read before the default changes, since the copy needs the data to which the entity's
  // present values belong.
  const KvDbObjectContextDataPtr former = contexts->defaultOrFirst(), next = contexts->getContextData(*context);
  if (next != former && context->collectionName().iCompare(KVDB_ANNOTATIONSCALES_COLLECTION) == 0)
    kvdbEntityImplOf(object)->copyFromContextData(object, next, former);
  return contexts->setDefaultContext(*context);
}

// --- undo

void kvdbWriteAnnotationUndo(KvDbObject* object, bool isAnnotative) {
  // The record holds nothing but the flag, so whatever reads it back must read exactly one bool.
  // Nothing is written if no record is begun.
  if (const KvPartialRecord undo =
          KvDbObjectImpl::beginForcedUndoRecord(object, KvDbObject::desc(), KvDbObjectImpl::kUndoAnnotation))
    undo->wrBool(isAnnotative);
}
