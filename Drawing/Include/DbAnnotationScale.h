// The scales of a drawing as contexts. Each stands for an object of the scale list (DbScale.h) and reads and writes
// through it; a new one keeps its values itself until a collection adds it.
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
  // Of a context: another one for the same scale. Of a KvDbScale: its values only. Anything else changes nothing.
  void copyFrom(const KvRxObject* source) override;

  // What goes to the scale object throws when that is erased. A context that outlives its drawing keeps its values.
  KvString getName() const override;
  KvResult setName(const KvString& name) override;
  std::intptr_t uniqueIdentifier() const override; // 0 while it stands for no scale object
  KvString collectionName() const override;
  virtual double getPaperUnits() const;
  virtual KvResult setPaperUnits(double units); // eInvalidInput unless positive and finite
  virtual double getDrawingUnits() const;
  virtual KvResult setDrawingUnits(double units);
  virtual KvResult getScale(double& scale) const;    // never throws; eBadConversion without drawing units
  virtual bool getIsTemporaryScale() const;          // a new one is, until it is added
  virtual bool matchScaleId(std::intptr_t id) const; // of uniqueIdentifier

protected:
  KvDbAnnotationScale();

private:
  std::unique_ptr<KvDbAnnotationScaleImpl> m_pImpl;
  friend class KvDbAnnotationScaleImpl;
};
using KvDbAnnotationScalePtr = KvSmartPtr<KvDbAnnotationScale>;

class KvDbAnnotationScaleView : public KvDbAnnotationScale { // the same, in the viewports' collection
public:
  KV_DECLARE_MEMBERS(KvDbAnnotationScaleView);
  KvString collectionName() const override;
};

// --- the two collections. Both hold one context for each name in the scale list, also through undo and redo, and are
// walked in the order of their names, which differ by case. Each has a current context of its own.
//
//   setCurrentContext  goes by the name: eInvalidInput without one, eKeyNotFound. CANNOSCALE stays as it is.
//   currentContext     CANNOSCALE unless another one is set and lives. The plain collection follows each change of
//                      CANNOSCALE, that of the viewports keeps what it answered first. Throws eNoDatabase.
//   addContext         makes the scale object, for which the context stands from then on unless it has one already.
//                      eInvalidInput without a name or for another class; a known name changes nothing, with eOk.
//   removeContext      erases the scale object. eKeyNotFound; eScaleInUse for a current scale and the unit scale.
//   lockContext        eNotImplemented, as unlockContext; locked() is true.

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
// Scales may come and go while these walk.
class KvDbAnnotationScaleCollectionIterator : public KvDbObjectContextCollectionIterator {
public:
  KV_DECLARE_MEMBERS(KvDbAnnotationScaleCollectionIterator);
};
class KvDbAnnotationScaleViewCollectionIterator : public KvDbObjectContextCollectionIterator {
public:
  KV_DECLARE_MEMBERS(KvDbAnnotationScaleViewCollectionIterator);
};

// Reads the list into the collections, once; their first use does it too. An entry that stays a proxy is removed when
// the drawing is being recovered, and throws eUnknownObjectType otherwise.
void kvdbInitializeRuntimeAnnotationCollection(KvDbObjectId scaleListId);
// For a scale object that the caller has put into the list himself. Both collections get it.
void kvdbAddRuntimeScale(KvDbAnnotationScaleCollection* collection, KvDbObjectId scaleId);
void kvdbAddRuntimeScale(KvDbAnnotationScaleViewCollection* collection, KvDbObjectId scaleId);
// eInvalidInput for what is null or empty, eDuplicateKey, eKeyNotFound, eNullObjectId
KvResult kvdbChangeNameRuntimeScale(KvDbAnnotationScaleCollection* collection, const KvString& oldName,
                                    const KvString& newName);
// The scale of that name, added if need be, becomes the one unit scale. Throws eInvalidInput without a name.
void kvdbAddUnitScale(KvDbAnnotationScaleCollection* collection, KvDbAnnotationScale* scale);

// The scale that an xrecord of the object names. Without one the unit scale, and without that a temporary 1:1.
KvDbAnnotationScalePtr kvdbAnnotationScaleFromXrecord(const KvDbObject* object, const KvString& key);

// --- hearing of the current scale of every drawing (no viewport) and viewport

class KvDbAnnotationScaleReactor : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbAnnotationScaleReactor);
  // initializing: there was no scale before. A KvError thrown here ends the notice and is dropped.
  virtual void annotationScaleChanged(const KvDbDatabase*, const KvDbViewport*, const KvDbAnnotationScale*,
                                      bool /*initializing*/) {}
};

// The caller keeps the reactor alive. Both answer whether the number of reactors is the same as before: one that is
// added again only moves to the end.
bool kvdbAddAnnotationScaleReactor(KvDbAnnotationScaleReactor* reactor);
bool kvdbRemoveAnnotationScaleReactor(KvDbAnnotationScaleReactor* reactor);
