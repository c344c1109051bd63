// Protocol extensions that give code that knows no database classes access to blocks, block references and draw orders.
// They are used like KvDbBaseLayerPE. For drawings, the functions throw KvError_NotThatKindOfClass if the object is of
// another class, and eNullPointer for null.
#pragma once

#include "KvRxIterator.h"
#include "KvString.h"

class KvDbStub;
class KvGeMatrix3d;

class KvDbBaseBlockPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbBaseBlockPE);
  // Whether references to the block have been added since it was opened. False again when it closes.
  virtual bool hasChanged(const KvRxObject* block) const = 0;
  virtual bool isFromExternalReference(const KvRxObject* block) const = 0;
  virtual KvRxObject* xrefDatabase(const KvRxObject* block) const = 0; // null if the xref is not loaded
  virtual KvDbStub* getLayoutId(const KvRxObject* block) const = 0;    // null for an ordinary block
  virtual bool isAnonymous(const KvRxObject* block) const = 0;
  virtual KvString getName(const KvRxObject* block) const = 0;
};

class KvDbBaseBlockRefPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbBaseBlockRefPE);
  virtual KvDbStub* blockId(const KvRxObject* reference) const = 0;
  virtual KvGeMatrix3d blockTransform(const KvRxObject* reference) const = 0; // from the block to the owner
  virtual KvSmartPtr<KvRxIterator> newAttribIterator(const KvRxObject* reference, bool skipErased) const = 0;

  // --- the class of any object that is not null
  virtual bool isAttribute(const KvRxObject* object) const = 0;      // also of a derived class
  virtual bool isMInsert(const KvRxObject* object) const = 0;        // a grid of references; no derived class
  virtual bool isBlockReference(const KvRxObject* object) const = 0; // no derived class
};

class KvDbBaseSortEntsPE : public KvRxObject { // of the draw order of a block
public:
  KV_DECLARE_MEMBERS(KvDbBaseSortEntsPE);
  virtual KvDbStub* blockId(const KvRxObject* drawOrder) const = 0;
};
