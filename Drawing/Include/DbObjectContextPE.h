// Annotative objects: texts and block references that have the right size on every layout. Such an object has one or
// more annotation scales (DbAnnotationScale.h). It is displayed in views of these scales, with a size, and for block
// references a position and rotation, of its own for each:
//
//   KvDbAnnotativeObjectPE::cast(tagBlock)->setAnnotativeState(tagBlock, true); // then its references are annotative
//   space->appendKvDbEntity(tag);                                               // gets the current scale, CANNOSCALE
//   tag->setScaleFactors({2, 2, 2}); // on paper. Before it is appended, it would be 50 times too small at 1:50
//   KvDbObjectContextInterface::cast(tag)->addContext(tag, scale1To50);
//   drawing->setCANNOSCALE(scale1To50);
//   tag->setPosition({40, 0, 0}); // at this scale only
//
// ANNOALLVISIBLE, and the setting of a layout, also show objects at scales that they do not have.
//
// setScaleFactors of an annotative reference sets its size on paper, which is the same at all scales. scaleFactors()
// returns the size in the drawing at the current one.
//
// Files of versions up to AC1018 are for programs without annotation scales. They also contain a plain object for each
// further scale, on a layer that viewports of other scales hide; reading such a file removes these objects again. If
// SAVEFIDELITY of the application services is 0, they are left out.
#pragma once

#include "DbAnnotationScale.h"
#include "DbObjectContextData.h"
#include "DbObjectContextInterface.h"

class KvDbEntity;
class KvGiCommonDraw;

// The base of extensions for classes with annotative objects. It keeps data for each context; a derived class creates
// these data. Attach it to an entity class as its KvDbObjectContextInterface.
class KvDbObjectContextPE : public KvDbObjectContextInterface {
public:
  KV_DECLARE_MEMBERS(KvDbObjectContextPE);

  // Whether the object has ever had a context of this collection, such as KVDB_ANNOTATIONSCALES_COLLECTION.
  bool supportsCollection(const KvDbObject* object, const KvString& collectionName) const override;
  bool hasContext(const KvDbObject* object, const KvDbObjectContext* context) const override;
  // The first context becomes the default. Does nothing if the object has the context already. A scale stands for the
  // scale of the same name in the drawing of the object; returns eKeyNotFound, or eDifferentDatabase for a scale of
  // another drawing, if there is none. Returns eNotApplicable if the object is not an entity, and eWasErased for a
  // scale that has been removed from the drawing. Throws eNotOpenForWrite if the object is not open for write.
  KvResult addContext(KvDbObject* object, const KvDbObjectContext* context) const override;
  // If it was the default, the first remaining context becomes the default, and the object takes over its data. Returns
  // eKeyNotFound if the object does not have the context, and eNotApplicable if it has none of the collection.
  KvResult removeContext(KvDbObject* object, const KvDbObjectContext* context) const override;
  // The object takes over the data of the current annotation scale, if it has that scale.
  virtual void removeAllContexts(KvDbObject* object, const KvString& collectionName) const;

  // The object takes over its data. Does nothing if the object does not have the context; the result is then
  // eOk or eNotApplicable.
  virtual KvResult setDefaultContext(KvDbObject* object, const KvDbObjectContext* context) const;
  // If none are marked as the default, returns the first. Null if the object has no context of the collection.
  virtual KvDbObjectContextDataPtr getDefaultContextData(const KvDbObject* object,
                                                         const KvString& collectionName) const;
  virtual KvDbObjectContextDataPtr getContextData(const KvDbObject* object, const KvDbObjectContext& context) const;

  // Creates the data of the object for a new context, from those for `base`. For the first one, `base` is `context`.
  // Must not return null.
  virtual KvDbObjectContextDataPtr deriveContextData(const KvDbObject* object, const KvDbObjectContext& context,
                                                     const KvDbObjectContext& base) const = 0;
  virtual bool isValidContextData(const KvDbObject* object, const KvDbObjectContextData* data) const;

  // Makes an object annotative again that an older program has split into one object for each scale.
  virtual void compose(KvDbObject* object) const;
};
using KvDbObjectContextPEPtr = KvSmartPtr<KvDbObjectContextPE>;

KvDbObjectContextPEPtr kvdbContextsOf(const KvDbObject* object); // null if objects of its class cannot be annotative

// Drops all contexts of the entity, without erasing what its extension dictionary contains.
void kvdbCreateContextDataManagerForEntity(KvDbEntity* entity);

// For annotative objects that store this state in a way of their own: records a change of the state, which undo
// reverses with setAnnotativeState. Call it before the change, with the new state.
void kvdbWriteAnnotationUndo(KvDbObject* object, bool isAnnotative);

// --- for drawing annotative objects

// The annotation scale of the view: in a viewport on a layout, that of the viewport, otherwise the current one of the
// drawing. Null if the draw has no drawing.
KvDbAnnotationScalePtr kvdbGetCurrentContext(KvGiCommonDraw* draw, const KvDbObject* object);

// Finds the data with which the object is to be drawn. Returns false if it is not to be drawn at this scale. If `scale`
// is not null, it receives the size relative to that at the default scale, but 1 for the default data unless
// `ratioForDefault` is true.
bool kvdbGetContextDataAndScale(KvGiCommonDraw* draw, const KvDbObject* object,
                                KvDbAnnotScaleObjectContextDataPtr& contextData, double* scale, bool ratioForDefault);

// Whether the references to this block are upright in every view, however they are rotated. False for null.
bool kvdbIsPaperOriented(const KvDbObject* block);
