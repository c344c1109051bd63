// Hyperlinks of objects. The protocol extension KvDbEntityHyperlinkPE reads and writes those of entities and block
// table records:
//
//   KvDbEntityHyperlinkPEPtr links = entity;
//   KvDbHyperlinkCollectionPtr all = links->getHyperlinks(entity);
//   all->addTail(L"doors.pdf", L"Data sheet", L"page 3");
//   links->setHyperlinks(entity, all);
#pragma once

#include "KvArray.h"
#include "KvRxDefs.h"

class KvDbStub;

class KvDbHyperlink {
public:
  virtual ~KvDbHyperlink() = default;
  virtual KvString name() const = 0; // the target
  virtual void setName(const KvString& name) = 0;
  virtual KvString description() const = 0;
  virtual void setDescription(const KvString& description) = 0;
  virtual KvString subLocation() const = 0; // a place in the target
  virtual void setSubLocation(const KvString& subLocation) = 0;
  virtual KvString getDisplayString() const { return description().isEmpty() ? name() : description(); }
  virtual bool isOutermostContainer() const { return true; }
  virtual int getNestedLevel() const { return 0; }
  virtual KvInt32 flags() const = 0;
  virtual void setFlags(KvInt32 flags) = 0;
};

// A copy of the hyperlinks of an object, in order. An invalid index throws KvError_InvalidIndex, with two exceptions:
// removing from an empty collection does nothing, and addAt beyond the end triggers an assertion and adds nothing.
class KvDbHyperlinkCollection : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbHyperlinkCollection);
  virtual void addHead(const KvString& name, const KvString& description, const KvString& subLocation = {}) = 0;
  virtual void addTail(const KvString& name, const KvString& description, const KvString& subLocation = {}) = 0;
  virtual void addAt(int index, const KvString& name, const KvString& description,
                     const KvString& subLocation = {}) = 0;
  virtual void removeHead() = 0;
  virtual void removeTail() = 0;
  virtual void removeAt(int index) = 0;
  virtual int count() const = 0;
  virtual KvDbHyperlink* item(int index) const = 0; // valid until a link is added or removed
};
using KvDbHyperlinkCollectionPtr = KvSmartPtr<KvDbHyperlinkCollection>;

// The objects must belong to a drawing and be open, for writing in setHyperlinks. A path consists of nested objects,
// which are opened here; if one cannot be opened, the function throws. The last flag of the functions that read is not
// used. Null arguments throw eNullObject or eNullPointer.
class KvDbEntityHyperlinkPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbEntityHyperlinkPE);
  using Path = KvArray<KvDbStub*>;
  virtual KvDbHyperlinkCollectionPtr getHyperlinks(const Path& path, bool oneOnly = false, bool = true) = 0;
  virtual KvDbHyperlinkCollectionPtr getHyperlinks(const KvRxObject* object, bool oneOnly = false, bool = true) = 0;
  virtual void setHyperlinks(KvRxObject* object, const KvDbHyperlinkCollection* links) = 0; // replaces all its links
  virtual int countHyperlinks(const Path& path, bool = true) = 0;
  virtual int countHyperlinks(const KvRxObject* object, bool = true) = 0;
  virtual bool anyHyperlink(const Path& path, bool = true) = 0;
  virtual bool hasHyperlink(const KvRxObject* object, bool = true) = 0;
  virtual void appendHyperlinks(const KvRxObject* object, KvDbHyperlinkCollection* links, bool oneOnly) = 0;
};
using KvDbEntityHyperlinkPEPtr = KvSmartPtr<KvDbEntityHyperlinkPE>;
