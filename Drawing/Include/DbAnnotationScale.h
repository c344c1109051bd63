// Annotation scales as object contexts. A context represents a KvDbScale object of the drawing's scale list
// (DbScale.h), and reads and writes the values of that object. A new context stores its values itself until it is added
// to a collection.
//
//   KvDbAnnotationScalePtr scale = KvDbAnnotationScale::createObject();
//   scale->setName(L"1:25");
//   scale->setDrawingUnits(25);
//   drawing->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION)->addContext(scale);
//   drawing->setCANNOSCALE(scale);
#pragma once

#include "DbNames.h"
#include "DbObjectContext.h"
#include "DbObjectId.h"
#include <memory>

class KvDbAnnotationScaleImpl;
class KvDbViewport;

class KvDbAnnotationScale : public KvDbObjectContext {
public:
  KV_DECLARE_MEMBERS(KvDbAnnotationScale);
  ~KvDbAnnotationScale() override;
  // Copying a context yields another context for the same scale object. Copying a KvDbScale copies its values only.
  // Objects of other classes are ignored.
  void copyFrom(const KvRxObject* source) override;

  // Functions that access the scale object throw if it has been erased, except getName. If the drawing is destroyed,
  // the context keeps the last values.
  KvString getName() const override;
  KvResult setName(const KvString& name) override;
  std::intptr_t uniqueIdentifier() const override; // 0 if it represents no scale object
  KvString collectionName() const override;
  virtual double getPaperUnits() const;
  // These two return eInvalidInput unless `units` is positive and finite.
  virtual KvResult setPaperUnits(double units);
  virtual double getDrawingUnits() const;
  virtual KvResult setDrawingUnits(double units);
  virtual KvResult getScale(double& scale) const;    // returns eBadConversion if the drawing units are 0; never throws
  virtual bool getIsTemporaryScale() const;          // true until the scale is added to a collection
  virtual bool matchScaleId(std::intptr_t id) const; // compares with uniqueIdentifier()

protected:
  KvDbAnnotationScale();

private:
  std::unique_ptr<KvDbAnnotationScaleImpl> m_pImpl;
  friend class KvDbAnnotationScaleImpl;
};
using KvDbAnnotationScalePtr = KvSmartPtr<KvDbAnnotationScale>;

class KvDbAnnotationScaleView : public KvDbAnnotationScale { // a context of the viewport collection
public:
  KV_DECLARE_MEMBERS(KvDbAnnotationScaleView);
  KvString collectionName() const override;
};

// --- the two scale collections of a drawing. Each contains one context for every scale of the scale list, and follows
// changes of the list, including undo and redo. Iteration is in the order of the names, which are case-sensitive. Each
// collection has its own current context.
//
//   setCurrentContext  Selects the scale with the name of the given context, and does not change CANNOSCALE. Returns
//                      eInvalidInput for null or an empty name, and eKeyNotFound if there is no such scale.
//   currentContext     Returns KvDbDatabase::cannoscale(), unless another scale has been selected after that was set,
//                      and is not erased. In the viewport collection, the selected scale, or else the first result,
//                      remains the current context even if cannoscale() changes later. Throws eNoDatabase if the
//                      collection has no drawing.
//   addContext         Creates the scale object, which the given context then represents unless it already represents
//                      one. Returns eInvalidInput if the name is empty or the context is of another class. If the name
//                      exists, does nothing and returns eOk.
//   removeContext      Erases the scale object. Returns eKeyNotFound if there is no such scale, and eScaleInUse if it
//                      is a current scale or the unit scale. Also removes a scale that only viewports use, which then
//                      show annotation at 1:1. KvDbDatabase::purge tells whether a scale is used.
//   lockContext        Not supported: lockContext and unlockContext return eNotApplicable, locked() returns true.

class KvDbAnnotationScaleCollection : public KvDbObjectContextCollection { // KVDB_ANNOTATIONSCALES_COLLECTION
public:
  KV_DECLARE_MEMBERS(KvDbAnnotationScaleCollection);
  static KvSmartPtr<KvDbAnnotationScaleCollection> createObject(KvDbDatabase* database);
};
class KvDbAnnotationScaleViewCollection : public KvDbObjectContextCollection { // KVDB_ANNOTATIONSCALE_VIEW_COLLECTION
public:
  KV_DECLARE_MEMBERS(KvDbAnnotationScaleViewCollection);
  static KvSmartPtr<KvDbAnnotationScaleViewCollection> createObject(KvDbDatabase* database);
};
// The iterators remain valid when scales are added or removed.
class KvDbAnnotationScaleCollectionIterator : public KvDbObjectContextCollectionIterator {
public:
  KV_DECLARE_MEMBERS(KvDbAnnotationScaleCollectionIterator);
};
class KvDbAnnotationScaleViewCollectionIterator : public KvDbObjectContextCollectionIterator {
public:
  KV_DECLARE_MEMBERS(KvDbAnnotationScaleViewCollectionIterator);
};

// Reads the scale list into the collections, unless that has been done; it also happens on their first use. An entry
// whose class is unknown is removed if the drawing is being recovered, otherwise eUnknownObjectType is thrown.
void kvdbInitializeRuntimeAnnotationCollection(KvDbObjectId scaleListId);
// Add a scale object that the caller has put into the scale list. Either function adds it to both collections. They
// throw eNullPointer if `collection` is null, and eDifferentDatabase if the scale is in another drawing.
void kvdbAddRuntimeScale(KvDbAnnotationScaleCollection* collection, KvDbObjectId scaleId);
void kvdbAddRuntimeScale(KvDbAnnotationScaleViewCollection* collection, KvDbObjectId scaleId);
// Returns eInvalidInput if an argument is null or empty, eDuplicateKey if newName exists, eKeyNotFound if oldName does
// not, and eNullObjectId if the context represents no scale object.
KvResult kvdbChangeNameRuntimeScale(KvDbAnnotationScaleCollection* collection, const KvString& oldName,
                                    const KvString& newName);
// Makes the scale with the name of `scale` the only unit scale, and adds it first if necessary. Throws eInvalidInput if
// `scale` is null or has no name.
void kvdbAddUnitScale(KvDbAnnotationScaleCollection* collection, KvDbAnnotationScale* scale);

// Returns the scale that the xrecord `key` of the object refers to. If there is none, returns the unit scale, or a
// temporary scale of 1:1 if there is no unit scale either. Returns null if the object is not in a database.
KvDbAnnotationScalePtr kvdbAnnotationScaleFromXrecord(const KvDbObject* object, const KvString& key);

// --- notification when a current scale changes

class KvDbAnnotationScaleReactor : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbAnnotationScaleReactor);
  // `viewport` is null if the current scale of the drawing changed. `initializing` is true if there was no scale
  // before. A KvError thrown by a reactor is ignored, but the remaining reactors are not called.
  virtual void annotationScaleChanged(const KvDbDatabase*, const KvDbViewport*, const KvDbAnnotationScale*,
                                      bool /*initializing*/) {}
};

// The caller owns the reactor and must keep it alive. Both functions return true if the list of reactors has not grown
// or shrunk, that is, if the reactor was already there or was not found. Adding a reactor again moves it to the end.
bool kvdbAddAnnotationScaleReactor(KvDbAnnotationScaleReactor* reactor);
bool kvdbRemoveAnnotationScaleReactor(KvDbAnnotationScaleReactor* reactor);
