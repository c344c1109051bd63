// KvLyLayerFilterManager: the layer filters of a drawing.
//
//   KvLyLayerFilterPtr root, current;
//   kvThrowIfFailed(kvlyGetLayerFilterManager(drawing)->load(root, current));
//   root->addNested(walls);
//   kvlyGetLayerFilterManager(drawing)->save(root, walls);
#pragma once

#include "LyLayerFilter.h"

class KvDbDatabase;

class KvLyLayerFilterManager : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvLyLayerFilterManager);
  // Returns the tree of filters and the current one, which is the root if no other is marked. The tree begins with
  // filters for all layers, those in use, and those of each xref. It remains the same until it is saved, or the stored
  // filters are erased or restored, for example by undo. Changes nothing in the drawing. Filters that are damaged, or
  // whose class is not registered, are left out; save() keeps them below the same filter, but not as the current one.
  // It drops damaged ones of very old programs, which have another format (ACAD_LAYERFILTERS).
  virtual KvResult load(KvLyLayerFilterPtr& root, KvLyLayerFilterPtr& current) = 0;
  // Stores the tree, except for the filters that load() generates, in place of the former one. If the tree, or a part
  // of it, comes from another drawing, its groups get the layers with the same names that this drawing has, and load()
  // returns a new tree. Throws eNullObject if `root` is null. If it fails, nothing has changed. What a reactor throws
  // when the changes are final is passed on.
  virtual void save(KvLyLayerFilterPtr root, KvLyLayerFilterPtr current) = 0;
};

KvSmartPtr<KvLyLayerFilterManager> kvlyGetLayerFilterManager(KvDbDatabase* database); // throws eNoDatabase for null
