// KvLyLayerFilter: a named choice of layers, for applications that list the layers of a drawing. Filters form a tree: a
// layer belongs to a filter only if it also belongs to the filter above it.
//
//   KvSmartPtr<KvLyLayerFilter> walls = KvLyLayerFilter::createObject();
//   walls->setName(L"Visible walls");
//   kvThrowIfFailed(walls->setFilterExpression(L"NAME==\"wall*\" AND (OFF==\"False\" OR COLOR==\"1\")"));
//   if (walls->filter(layer)) ...
//
// KvLyLayerGroup contains layers that the user has chosen one by one. LyLayerFilterManager.h stores filters in the
// drawing.
#pragma once

#include "DbObjectId.h"
#include "KvArray.h"
#include "KvRxDefs.h"
#include "KvString.h"
#include <memory>
#include <unordered_set>

class KvDbDxfFiler;
class KvDbLayerTableRecord;
struct KvLyLayerFilterImpl;

// --- a parsed expression: a layer matches if it passes all tests of one of the terms

class KvLyRelExpr { // a test of one property
public:
  virtual ~KvLyRelExpr() = default;
  virtual const KvString& constant() const = 0; // the pattern
  virtual const KvString& variable() const = 0; // the name of the property
};
class KvLyAndExpr {
public:
  virtual ~KvLyAndExpr() = default;
  virtual const KvArray<KvLyRelExpr*>& relTerms() const = 0;
};
class KvLyBoolExpr {
public:
  virtual ~KvLyBoolExpr() = default;
  virtual const KvArray<KvLyAndExpr*>& andTerms() const = 0;
};

class KvLyLayerFilter : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvLyLayerFilter);
  KvLyLayerFilter();
  ~KvLyLayerFilter() override;

  virtual const KvString& name() const;
  virtual bool setName(const KvString& name); // returns false if it contains one of < > / \ " : ; ? * | , = `
  virtual bool allowRename() const;           // for user interfaces, like the next functions with such names

  // --- the tree. A filter keeps the nested ones alive.
  virtual KvLyLayerFilter* parent() const; // null if there is none, or if it has been destroyed
  virtual const KvArray<KvSmartPtr<KvLyLayerFilter>>& getNestedFilters() const;
  // Throws eNullObject for null, and eInvalidInput if this filter is nested in `filter`, or is the same. Does not check
  // whether it is already there; what was added twice must be removed twice.
  virtual void addNested(KvLyLayerFilter* filter);
  virtual void removeNested(KvLyLayerFilter* filter);
  virtual KvResult generateNested();         // for filters of applications; does nothing by default
  virtual bool dynamicallyGenerated() const; // such filters are not stored in the drawing
  virtual bool allowNested() const;
  virtual bool allowDelete() const;
  virtual bool isProxy() const;
  virtual bool isIdFilter() const; // true for groups

  virtual bool filter(KvDbLayerTableRecord* layer) const; // whether the layer belongs to this filter

  // --- the expression: tests such as COLOR=="1", joined by AND, OR and parentheses. AND binds more tightly. The text
  // in quotes is a pattern with wildcards, and case-insensitive. The properties are NAME, COLOR, LINETYPE, LINEWEIGHT,
  // PLOTSTYLENAME, TRANSPARENCY (in percent), and with the values True and False USED, OFF, FROZEN, LOCKED, PLOTTABLE
  // and NEWVPFROZEN. VPFROZEN, VPCOLOR, VPLINETYPE, VPLINEWEIGHT, VPPLOTSTYLENAME, VPTRANSPARENCY and VPOVERRIDES test
  // the active viewport of a layout. Tests of other names, also of these in lower case, and of viewports in model space
  // are always true. On a layout, however, other names that begin with VP stand for an empty text.
  virtual const KvString& filterExpression() const;
  const KvLyBoolExpr* filterExpressionTree() const; // null for an empty expression, which matches every layer
  // Returns eInvalidInput, and keeps the former expression, if the text is not valid, has more than 64 levels of
  // parentheses, or would have more than 65536 terms.
  virtual KvResult setFilterExpression(const KvString& expression);

  virtual bool compareTo(const KvLyLayerFilter* other) const; // whether `other` is this filter
  virtual KvResult readFrom(KvDbDxfFiler* filer);
  virtual void writeTo(KvDbDxfFiler* filer) const;

protected:
  bool isInParent(KvDbLayerTableRecord* layer) const; // also true without a parent

private:
  friend struct KvLyLayerFilterImpl;
  std::unique_ptr<KvLyLayerFilterImpl> m_pImpl;
};
using KvLyLayerFilterPtr = KvSmartPtr<KvLyLayerFilter>;

class KvLyLayerGroup : public KvLyLayerFilter {
public:
  KV_DECLARE_MEMBERS(KvLyLayerGroup);
  // Does not check whether it is already there; what was added twice must be removed twice.
  virtual void addLayerId(const KvDbObjectId& id);
  virtual void removeLayerId(const KvDbObjectId& id);
  virtual const KvDbObjectIdArray& layerIds() const; // in the order of adding

  bool isIdFilter() const override { return true; }
  bool filter(KvDbLayerTableRecord* layer) const override;
  KvResult readFrom(KvDbDxfFiler* filer) override;
  void writeTo(KvDbDxfFiler* filer) const override;

private:
  KvDbObjectIdArray m_ids;
  std::unordered_multiset<KvDbStub*> m_members; // the same ids
};
using KvLyLayerGroupPtr = KvSmartPtr<KvLyLayerGroup>;
