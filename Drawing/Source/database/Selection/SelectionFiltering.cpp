/*
 * Decides for each candidate whether a filter accepts it, in a way that the constructor chooses
 * once. A filter without parametrized conditions is asked directly. Conditions on a few common
 * properties are compared with the open entity, and the answers for classes, linetypes and layers
 * are remembered from one entity to the next. Other conditions are checked once in advance, then
 * compared with the DXF groups of each entity, while KvFilterGroups combines the single results.
 */
#include "SelectionFiltering.h"

#include "DbDatabase.h"
#include "DbDwgClassMap.h"
#include "DbDxfFiler.h"
#include "DbIOModule.h"
#include "DbParametrizedSFilter.h"
#include "KvNumText.h"
#include "FilterGroups.h"
#include <algorithm>

namespace {

constexpr int kOperator = -4, kXDataStart = -3, kApplication = 1001;

// A name that contains wildcards matches itself.
bool matches(const KvString& text, const KvString& pattern) {
  return text.iCompare(pattern) == 0 || kvutWcMatchNoCase(text, pattern);
}

// Each code listed here needs its case in acceptsSimply, whose default branch treats an item as
// 67. Operators are not listed, so simple conditions have no grouping and must all hold.
bool isSimple(const KvResBufPtr& item) {
  constexpr int kCodes[] = {0, 6, 8, 60, 62, 67};
  return std::ranges::find(kCodes, item->restype()) != std::end(kCodes);
}

bool isOfType(const KvRxClass* cls, const KvString& type) {
  constexpr KvUInt16 kDimensionClass = 86;
  // The plain name DIMENSION covers each class derived from this one, whatever its own DXF name
  // is. If the class is not registered, the name is compared like any other.
  const KvRxClass* dimension = g_kvDbRegistredDwgClasses[kDimensionClass];
  if (dimension && type.iCompare(L"DIMENSION") == 0) return cls->isDerivedFrom(dimension);
  return matches(cls->dxfName(), type);
}

// Once for all entities, since an entity may be refused before its turn comes to the damaged part.
void checkConditions(const std::vector<KvResBufPtr>& items) {
  KvFilterGroups groups;
  bool isInXData = false;
  for (const KvResBufPtr& item : items) {
    const int code = item->restype();
    if (code == kXDataStart) {
      isInXData = true;
    } else if (code == kOperator) {
      if (!kvdbFilterOperator(item->getString())) groups.applyOperator(item->getString());
    } else {
      // Extended data can be asked for by application name only: -3 followed by 1001 passes, but
      // 1001 without -3 throws, and so does 1000 after the name. Operators do not touch this
      // state, so they may stand between -3 and the names.
      isInXData &= code == kApplication;
      const bool isData = code >= 1000 && code <= 2000 && !isInXData;
      if (isData || code == 5 || code == 330 || code == -1) throw KvError_InvalidResBuf();
      groups.add(true);
    }
  }
  groups.finish();
}

} // namespace

KvSelectionFiltering::KvSelectionFiltering(const KvRxObject* filter, const KvDbDatabase* database) {
  if (const KvResBufPtr conditions = KvResBuf::cast(filter); !conditions.isNull())
    m_pFilter = KvDbParametrizedSF::createObject(conditions, database);
  else
    m_pFilter = KvRxObjectPtr(filter);
  m_pParametrized = dynamic_cast<const KvDbParametrizedSFilter*>(m_pFilter.get());
  if (!m_pParametrized) return;
  const std::vector<KvResBufPtr>& items = m_pParametrized->items();
  m_isSimple = std::ranges::all_of(items, isSimple);
  if (!m_isSimple) {
    checkConditions(items);
    m_pFiles = kvdbIOModule();
    return;
  }
  m_known.resize(items.size());
  // Two items 67, one with 1 and one with 0, set both flags, and mayAcceptIn then refuses either
  // space. For conditions that are not simple both flags stay false, so neither space is ruled
  // out.
  for (const KvResBufPtr& item : items)
    if (item->restype() == 67) (item->getInt16() == 1 ? m_isPaperOnly : m_isModelOnly) = true;
}

bool KvSelectionFiltering::accepts(const KvDbObjectId& id) {
  if (m_pFilter.isNull()) return true;
  if (!m_pParametrized) return m_pFilter->accept(id);
  const KvDbEntityPtr entity = id.safeOpenObject();
  return m_isSimple ? acceptsSimply(*entity) : acceptsByDxfData(*entity);
}

bool KvSelectionFiltering::acceptsSimply(const KvDbEntity& entity) {
  const std::vector<KvResBufPtr>& items = m_pParametrized->items();
  for (size_t i = 0; i < items.size(); ++i) {
    const KvResBuf& item = *items[i];
    // Each item has a map of its own, because two items may compare the same layer with different
    // patterns. The answers hold only as long as neither the filter nor the names of layers and
    // linetypes change.
    const auto once = [&](const void* key, auto decide) {
      const auto known = m_known[i].find(key);
      return known != m_known[i].end() ? known->second : m_known[i].emplace(key, decide()).first->second;
    };
    const auto isAccepted = [&] {
      switch (item.restype()) {
      case 0: return once(entity.isA(), [&] { return isOfType(entity.isA(), item.getString()); });
      case 6: return once(entity.linetypeId(), [&] { return matches(entity.linetype(), item.getString()); });
      case 8: return once(entity.layerId(), [&] { return matches(entity.layer(), item.getString()); });
      case 60: return entity.visibility() == item.getInt16();
      case 62: return entity.colorIndex() == item.getInt16();
      // With a value other than 1 each entity passes here; the limit to model space is then told
      // by mayAcceptIn alone, so a caller has to ask that as well.
      default: return item.getInt16() != 1 || entity.blockId() != entity.database()->getModelSpaceId();
      }
    };
    if (!isAccepted()) return false;
  }
  return true;
}

// --- the general way: comparing the items with the DXF groups of the entity

namespace {

template<class T> bool compareNumbers(T value, KvFilterOperator op, T wanted) {
  switch (op) {
  case kOpEqual: return value == wanted;
  case kOpNotEqual: return value != wanted;
  case kOpLess: return value < wanted;
  case kOpLessOrEqual: return value <= wanted;
  case kOpGreater: return value > wanted;
  case kOpGreaterOrEqual: return value >= wanted;
  // The bit operators end here when the group holds a floating-point number, so such a condition
  // is not fulfilled.
  default: return false;
  }
}

bool isFulfilled(const KvResBuf& item, KvFilterOperator op, const KvResBuf* groups) {
  const int code = item.restype();
  while (groups && groups->restype() != code) groups = groups->next();
  // A group that the entity lacks fulfils no condition, not even kOpNotEqual, while for kOpAny its
  // presence is enough. Only the first group with the code is looked at.
  if (!groups || op == kOpAny) return groups;
  switch (KvDxfCode::_getType(code)) {
  case KvDxfCode::Name:
  case KvDxfCode::String:
  case KvDxfCode::LayerName:
  // Texts are compared by pattern, so kOpNotEqual inverts the match and the ordering operators act
  // like kOpEqual.
  case KvDxfCode::Handle: return matches(groups->getString(), item.getString()) != (op == kOpNotEqual);
  case KvDxfCode::Integer8:
  case KvDxfCode::Integer16:
  case KvDxfCode::Integer32:
  case KvDxfCode::Integer64: {
    const KvInt64 value = groups->getInt64(), wanted = item.getInt64();
    // One shared bit is enough: 6 and 3 have the 2 in common and pass, 4 and 3 have nothing in
    // common and fail.
    if (op == kOpCommonBit) return (value & wanted) != 0;
    return compareNumbers(value, op == kOpAllBits ? kOpEqual : op, wanted);
  }
  case KvDxfCode::Double:
  case KvDxfCode::Angle: return compareNumbers(groups->getDouble(), op, item.getDouble());
  default: return op == kOpEqual && *groups == item;
  }
}

bool hasDataOf(const KvDbEntity& entity, const KvString& application) {
  const KvResBufPtr data = entity.xData();
  for (const KvResBuf* item = data; item; item = item->next())
    if (item->restype() == kApplication && matches(item->getString(), application)) return true;
  return false;
}

} // namespace

bool KvSelectionFiltering::acceptsByDxfData(const KvDbEntity& entity) {
  const KvResBufPtr groups = m_pFiles->entityDxfData(entity);
  KvFilterGroups result;
  KvFilterOperator op = kOpEqual;
  bool isInXData = false;
  for (const KvResBufPtr& item : m_pParametrized->items()) {
    bool isStillPossible = true;
    if (item->restype() == kXDataStart) {
      isInXData = true;
    } else if (item->restype() == kOperator) {
      const std::optional<KvFilterOperator> next = kvdbFilterOperator(item->getString());
      if (!next) isStillPossible = result.applyOperator(item->getString());
      // A comparison operator holds for the next data item only. After kOpGreaterOrEqual, an item
      // 62 with 3 accepts the color 5; op is then back at kOpEqual, so an item 8 that follows is
      // matched as a pattern. A grouping operator also resets it.
      op = next.value_or(kOpEqual);
    } else if (isInXData && item->restype() == kApplication) {
      isStillPossible = result.add(hasDataOf(entity, item->getString()));
    } else {
      isStillPossible = result.add(isFulfilled(*item, op, groups));
      isInXData = false;
      op = kOpEqual;
    }
    // Leaves at the first step that rules the entity out. Reaching the end therefore means
    // acceptance, and finish is called only in checkConditions.
    if (!isStillPossible) return false;
  }
  return true;
}
