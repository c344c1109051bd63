/*
 * Implements the layer filters, the tree they form, and the groups that list their layers by id. A
 * filter accepts a layer only if its parent does, and then applies its parsed expression or, for a
 * group, looks up the id. Nested filters are held by smart pointers, while the parent is a plain
 * pointer that adding, removing and the destructor keep up to date. Reading and writing use the
 * same DXF groups, with names carrying group members over to another drawing.
 */
#include "DbDxfFiler.h"
#include "DbLayerTableRecord.h"
#include "DbSymUtl.h"
#include "LyLayerFilterImpl.h"
#include "Module/ClassTable.h"
#include <algorithm>

KV_DEFINE_CLASS(KvLyLayerFilter, KvRxObject, KvRxObjectImpl<KvLyLayerFilter>);
KV_DEFINE_CLASS(KvLyLayerGroup, KvLyLayerFilter, KvRxObjectImpl<KvLyLayerGroup>);

KvLyLayerFilter::KvLyLayerFilter() : m_pImpl(std::make_unique<KvLyLayerFilterImpl>()) {}
// Nested filters can outlive this one if others hold them, so their plain pointers to it are
// cleared. One that was later added elsewhere already points to its newer parent and is left
// alone.
KvLyLayerFilter::~KvLyLayerFilter() {
  for (const KvLyLayerFilterPtr& each : m_pImpl->nested)
    if (each->m_pImpl->parent == this) each->m_pImpl->parent = nullptr;
}

const KvString& KvLyLayerFilter::name() const { return m_pImpl->name; }
bool KvLyLayerFilter::setName(const KvString& name) {
  // A name with one of these characters is refused and the former name stays.
  if (std::wstring_view(name.c_str()).find_first_of(L"<>/\\\":;?*|,=`") != std::wstring_view::npos) return false;
  m_pImpl->name = name;
  return true;
}
bool KvLyLayerFilter::allowRename() const { return true; }

// --- the tree

KvLyLayerFilter* KvLyLayerFilter::parent() const { return m_pImpl->parent; }
const KvArray<KvLyLayerFilterPtr>& KvLyLayerFilter::getNestedFilters() const { return m_pImpl->nested; }

void KvLyLayerFilter::addNested(KvLyLayerFilter* filter) {
  if (!filter) throw KvError(eNullObject);
  // Searches everything below `filter` for this filter, including `filter` itself, and throws
  // before anything has changed. A cycle would make the recursion over nested filters and over
  // parents endless.
  std::vector<const KvLyLayerFilter*> inner{filter};
  std::unordered_set<const KvLyLayerFilter*> met{filter}; // a filter may be nested in several
  while (!inner.empty()) {
    const KvLyLayerFilter* each = inner.back();
    inner.pop_back();
    if (each == this) throw KvError(eInvalidInput);
    for (const KvLyLayerFilterPtr& next : each->m_pImpl->nested)
      if (met.insert(next.get()).second) inner.push_back(next.get());
  }
  m_pImpl->nested.append(KvLyLayerFilterPtr(filter));
  // A filter can be nested in several others but has one parent, the one it was added to last.
  filter->m_pImpl->parent = this;
}

void KvLyLayerFilter::removeNested(KvLyLayerFilter* filter) {
  if (!filter) return;
  // The array may hold the last reference, and without this one `filter` could be destroyed before
  // its parent is cleared.
  const KvLyLayerFilterPtr kept(filter);
  m_pImpl->nested.remove(kept);
  filter->m_pImpl->parent = nullptr;
}

KvResult KvLyLayerFilter::generateNested() { return eOk; }
bool KvLyLayerFilter::dynamicallyGenerated() const { return false; }
bool KvLyLayerFilter::allowNested() const { return true; }
bool KvLyLayerFilter::allowDelete() const { return true; }
bool KvLyLayerFilter::isProxy() const { return false; }
bool KvLyLayerFilter::isIdFilter() const { return false; }
bool KvLyLayerFilter::compareTo(const KvLyLayerFilter* other) const { return other == this; }

// --- choosing layers

bool KvLyLayerFilter::isInParent(KvDbLayerTableRecord* layer) const { return !parent() || parent()->filter(layer); }

// The parent's filter() can ask its own parent in turn, so conditions add up along the tree.
// Without an expression, whatever the parent accepts passes.
bool KvLyLayerFilter::filter(KvDbLayerTableRecord* layer) const {
  return isInParent(layer) && (!m_pImpl->tree || m_pImpl->tree->evaluate(layer));
}

const KvString& KvLyLayerFilter::filterExpression() const { return m_pImpl->expression; }
const KvLyBoolExpr* KvLyLayerFilter::filterExpressionTree() const { return m_pImpl->tree.get(); }

// The text is parsed before either member changes, so an invalid one leaves the former expression
// and tree in force. An empty text removes the tree.
KvResult KvLyLayerFilter::setFilterExpression(const KvString& expression) {
  std::unique_ptr<KvLyFilterExpression> tree;
  if (!expression.isEmpty() && !(tree = KvLyFilterExpression::parse(expression))) return eInvalidInput;
  m_pImpl->tree = std::move(tree);
  m_pImpl->expression = expression;
  return eOk;
}

// --- filing

KvResult KvLyLayerFilter::readFrom(KvDbDxfFiler* filer) {
  KvString expression; // DXF files contain a long one in pieces
  // The breaks leave only the switch, and the loop goes on to the end of the data. The groups may
  // come in any order.
  while (!filer->atEOF()) switch (filer->nextItem()) {
    case 90: break; // the version
    case 300: setName(filer->rdString()); break;
    case 301: expression += filer->rdString(); break;
    default: filer->reportUnknownGroup();
    }
  (void)setFilterExpression(expression); // if it is not valid, all layers match
  return eOk;
}

void KvLyLayerFilter::writeTo(KvDbDxfFiler* filer) const {
  filer->wrInt32(90, 1);
  filer->wrName(300, name());
  filer->wrString(301, filterExpression());
}

// --- groups

void KvLyLayerGroup::addLayerId(const KvDbObjectId& id) {
  // The array keeps the order for filing, and the second container answers filter() quickly. Both
  // must change together.
  m_ids.append(id);
  m_members.insert(id);
}
void KvLyLayerGroup::removeLayerId(const KvDbObjectId& id) {
  m_ids.remove(id);
  // An id that was added twice and removed once is still a member. Erasing by key would take out
  // all equal ids.
  m_members.extract(id); // one of them
}
const KvDbObjectIdArray& KvLyLayerGroup::layerIds() const { return m_ids; }
bool KvLyLayerGroup::filter(KvDbLayerTableRecord* layer) const {
  return isInParent(layer) && m_members.contains(layer->objectId());
}

KvResult KvLyLayerGroup::readFrom(KvDbDxfFiler* filer) {
  while (!filer->atEOF()) switch (filer->nextItem()) {
    case 90: break; // the version
    case 300: setName(filer->rdString()); break;
    case 330: addLayerId(filer->rdObjectId()); break;
    default: filer->reportUnknownGroup();
    }
  return eOk;
}

// A group that comes from another drawing stands for the layers with the same names.
void KvLyLayerGroup::writeTo(KvDbDxfFiler* filer) const {
  filer->wrInt32(90, 1);
  filer->wrString(300, name());
  const KvDbDatabase* const drawing = filer->database();
  for (const KvDbObjectId& id : m_ids) {
    // A null id counts as own, so it is written unchanged and is not asked for its database or
    // name.
    const bool isOwn = id.isNull() || id.database() == drawing;
    const KvDbObjectId own = isOwn ? id : KvDbSymUtil::getLayerId(KvDbSymUtil::getSymbolName(id), drawing);
    // A layer of another drawing without a namesake here is left out.
    if (isOwn || !own.isNull()) filer->wrObjectId(330, own);
  }
}
