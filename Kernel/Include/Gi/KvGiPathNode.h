// KvGiPathNode: one of the nested drawables that contain a piece of geometry. A path is represented by its innermost
// node.
#pragma once

#include "KvTypes.h"

class KvDbStub;
class KvGiDrawable;

class KvGiPathNode {
public:
  virtual const KvGiPathNode* parent() const = 0;            // null for the outermost one
  virtual KvDbStub* persistentDrawableId() const = 0;        // null for a transient drawable
  virtual const KvGiDrawable* transientDrawable() const = 0; // null for a persistent drawable
  virtual KvInt32 selectionMarker() const = 0;               // 0: the whole drawable

protected:
  ~KvGiPathNode() = default;
};
