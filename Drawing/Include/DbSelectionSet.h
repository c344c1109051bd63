// KvDbSelectionSet: entities of one drawing that were selected, each once and in the order of selection. For each, the
// set knows the method by which it was selected, and its parts if only those were.
//
//   KvDbSelectionSetPtr circles = KvDbSelectionSet::select(drawing, KvResBuf::newRb(0, L"CIRCLE"));
//   for (const KvDbObjectId& id : circles->objectIdArray()) ...
//
//   const KvGePoint3d corners[] = {{0, 0, 0}, {100, 50, 0}};
//   picked = KvDbSelectionSet::select(drawing->activeViewportId(), 2, corners, KvDbVisualSelection::kWindow);
//
// Changes of the drawing do not change the set: erased entities remain in it, and after the drawing has been destroyed,
// database() is null and the ids are no longer valid. Only one thread at a time may use a set.
#pragma once

#include "DbRoot/KvSelectionSet.h"
#include "DbSelectionFilter.h"
#include "DbSubentId.h"

class KvDbDatabase;

class KvDbSelectionSetIterator : public KvSelectionSetIterator {
public:
  KV_DECLARE_MEMBERS(KvDbSelectionSetIterator);
  KvDbObjectId objectId() const { return id(); } // null at the end, like id() and method()
};
using KvDbSelectionSetIteratorPtr = KvSmartPtr<KvDbSelectionSetIterator>;

class KvDbSelectionSet : public KvSelectionSet {
public:
  KV_DECLARE_MEMBERS(KvDbSelectionSet);
  static KvSmartPtr<KvDbSelectionSet> createObject(const KvDbDatabase* database); // empty. Throws eNoDatabase for null

  // --- selecting. `filter` is a KvDbSelectionFilter, the conditions of one (a KvResBuf), or null. Throws
  // KvError_NotThatKindOfClass for any other object, and what the filter throws.

  // Selects all entities in the layouts of the drawing, model space included. Throws eNoDatabase for null.
  static KvSmartPtr<KvDbSelectionSet> select(const KvDbDatabase* database, const KvRxObject* filter = nullptr);

  enum SubentityMode : KvUInt32 { // may be combined
    kWholeEntities = 0,
    kPickedParts = 1, // the picked parts of entities, such as edges; entities that have no parts are left out
    // If nothing on the paper is picked, what the viewports there show. The paths begin with the viewport.
    kThroughViewports = 2,
    // The paths to the picked entities, beginning with the outermost block reference. A click then finds all entities
    // there, the topmost one first.
    kWithContainers = 4
  };
  // Selects what is visible in a viewport, given by the id of a KvDbViewport or of a KvDbViewportTableRecord. The
  // points are in world coordinates of the space that it shows. A single point is enlarged by PICKBOX pixels on each
  // side, and selects the topmost entity. Too few points select nothing. Throws eInvalidInput for kBox without two
  // points, and KvError_WithId or KvError_NotThatKindOfClass if the object is no viewport.
  static KvSmartPtr<KvDbSelectionSet> select(const KvDbObjectId& viewport, int numPoints, const KvGePoint3d* points,
                                             KvDbVisualSelection::Mode mode = KvDbVisualSelection::kPoint,
                                             KvUInt32 subentityMode = kWholeEntities,
                                             const KvRxObject* filter = nullptr);

  // --- contents
  virtual KvDbDatabase* database() const = 0; // null if it has been destroyed
  virtual KvDbObjectIdArray objectIdArray() const = 0;
  using KvSelectionSet::method;
  virtual KvSmartPtr<KvDbSelectionMethod> method(const KvDbFullSubentPath& part) const = 0; // null if not selected
  // Gets the selected parts of an entity, numbered from 0. Returns false, and does not change `part`, if there are
  // fewer.
  virtual bool getSubentity(const KvDbObjectId& entity, KvUInt32 index, KvDbBaseFullSubentPath& part) const = 0;

  // --- changing. Appending a selected entity or part again changes nothing. Removing the last selected part of an
  // entity removes the entity. An iterator continues with what was selected when it was created. The ids are not
  // checked: pass only entities of this drawing.
  using KvSelectionSet::append, KvSelectionSet::remove;
  virtual void append(const KvDbObjectIdArray& entities, const KvDbSelectionMethod* method = nullptr) = 0;
  virtual void remove(const KvDbObjectIdArray& entities) = 0;
};
using KvDbSelectionSetPtr = KvSmartPtr<KvDbSelectionSet>;
