/*
 * Turns the hits reported by a graphics view into entries of a selection set, limited to one space
 * and to what the filter accepts. The overload for path nodes deals with parts and containers. If
 * neither is wanted it answers kUseDrawable, and the overload for drawables adds the outermost
 * entity as a whole. For a click, a hit that yields parts or an accepted entity asks the view to
 * stop.
 */
#include "SelectionReactor.h"

#include "DbAttribute.h"
#include "DbBlockReference.h"
#include "DbBlockTableRecord.h"
#include "DbDwgClassMap.h"
#include "Gi/KvGiPathNode.h"
#include "Gi/KvGiViewportDraw.h"

namespace {

// The picked entity first, then the block references that contain it.
KvDbObjectIdArray persistentIdsOf(const KvGiPathNode& picked) {
  KvDbObjectIdArray ids;
  // The loop ends before the root, which has no parent and is compared with the space separately.
  // Drawables without a persistent id are passed over, so the first id can be that of a container.
  for (const KvGiPathNode* node = &picked; node->parent(); node = node->parent())
    if (node->persistentDrawableId()) ids.append(node->persistentDrawableId());
  return ids;
}

const KvGiPathNode& rootOf(const KvGiPathNode& picked) { return picked.parent() ? rootOf(*picked.parent()) : picked; }

KvDbFullSubentPathArray partsOf(const KvDbObjectIdArray& ids, int marker, const KvGePoint3d& pick,
                                const KvGeMatrix3d& view) {
  KvDbFullSubentPathArray parts;
  const KvDbEntityPtr entity = ids[0].safeOpenObject();
  // The order is a preference: edges are tried only if the marker gives no class subentity, and
  // faces only if it gives no edge either.
  for (const KvDb::SubentType type : {KvDb::kClassSubentType, KvDb::kEdgeSubentType, KvDb::kFaceSubentType}) {
    (void)entity->getSubentPathsAtGsMarker(type, marker, pick, view, parts, &ids); // an error means that it has none
    if (!parts.isEmpty()) break;
  }
  return parts;
}

// A clicked block reference, or one of its attributes, is a part of the reference if it was drawn with a marker.
KvDbFullSubentPathArray partsOfReference(const KvDbObjectIdArray& ids, int marker) {
  const KvRxClass* attribute = g_kvDbRegistredDwgClasses[kAttributeClass];
  const KvDbObjectPtr picked = ids[0].safeOpenObject();
  // A clicked attribute comes with two ids, its own and that of the reference, so marker 3 gives
  // the reference with index 3. Two ids without an attribute mean a nested entity, which yields no
  // part here.
  const bool isAttribute = ids.size() == 2 && attribute && picked->isKindOf(attribute);
  const KvDbObjectPtr reference = isAttribute ? ids[1].safeOpenObject() : picked;
  if (marker <= 0 || (ids.size() != 1 && !isAttribute) || KvDbBlockReference::cast(reference).isNull()) return {};
  return {KvDbFullSubentPath(reference->objectId(), KvDb::kNullSubentType, marker)};
}

} // namespace

KvUInt32 KvSelectionReactor::selected(const KvGiPathNode& picked, const KvGiViewport& viewport) {
  const bool wantsParts = m_subentityMode & KvDbSelectionSet::kPickedParts;
  const bool wantsContainers = m_subentityMode & KvDbSelectionSet::kWithContainers;
  if (!wantsParts && !wantsContainers) return kUseDrawable;
  if (rootOf(picked).persistentDrawableId() != m_space) return kSkipDrawable;
  const KvDbObjectIdArray ids = persistentIdsOf(picked);
  if (ids.isEmpty() || !m_filtering.accepts(ids[0])) return kContinue;
  KvDbFullSubentPathArray parts;
  if (wantsParts) parts = partsOf(ids, picked.selectionMarker(), m_pick, viewport.worldToEye());
  if (parts.isEmpty() && m_isClick) parts = partsOfReference(ids, picked.selectionMarker());
  for (const KvDbFullSubentPath& part : parts) append(part, ids, m_pMethod);
  if (!parts.isEmpty()) return m_isClick ? kStopSelection : kContinue;
  // The path is empty, so append fills it with the picked entity as well as its containers.
  if (wantsContainers) append({}, ids, nullptr);
  return kContinue;
}

// Completes the path with the containers, which are given from the inside to the outside.
void KvSelectionReactor::append(KvDbFullSubentPath part, const KvDbObjectIdArray& containers,
                                const KvDbSelectionMethod* method) {
  if (m_subentityMode & KvDbSelectionSet::kWithContainers) {
    KvDbObjectIdArray& path = part.objectIds();
    const auto first = path.isEmpty() ? containers.begin() : std::find(containers.begin(), containers.end(), path[0]);
    // Starts behind the id that the path begins with. For the containers line, B, A and a path of
    // just the line, the path grows to B, line and then to A, B, line. If its first id is not
    // among the containers, it stays as it is.
    for (auto id = path.isEmpty() || first == containers.end() ? first : first + 1; id != containers.end(); ++id)
      if (KvDbBlockTableRecord::cast(id->safeOpenObject()).isNull()) path.insertAt(0, *id);
  }
  m_pSelected->append(part, method);
}

bool KvSelectionReactor::selected(const KvGiDrawableDesc& picked) {
  if (!picked.parent) return false;
  const bool isWindow =
      m_pMethod->mode() == KvDbVisualSelection::kWindow || m_pMethod->mode() == KvDbVisualSelection::kWPoly;
  constexpr KvUInt32 kFlags = KvGiDrawableDesc::kIsNested | KvGiDrawableDesc::kIsWhole;
  // In the window modes, a drawable nested deeper than the outermost level does not select its
  // entity unless it is flagged as whole.
  if (isWindow && picked.parent->parent && (picked.flags & kFlags) == KvGiDrawableDesc::kIsNested) return false;
  const KvGiDrawableDesc* outermost = &picked;
  while (outermost->parent->parent) outermost = outermost->parent;
  if (!outermost->persistId || outermost->parent->persistId != m_space) return true;
  // Set before the filter is asked, so a refused entity is marked too.
  outermost->flags |= KvGiDrawableDesc::kSkip;
  bool isSelected = appendIfAccepted(outermost->persistId);
  // The viewport has to pass the filter by itself, and it can be selected even if its clip entity
  // was refused.
  if (const auto viewport = m_clippedViewports.find(outermost->persistId); viewport != m_clippedViewports.end())
    isSelected |= appendIfAccepted(viewport->second);
  if (isSelected && m_isClick) outermost->flags |= KvGiDrawableDesc::kStop;
  return true;
}

bool KvSelectionReactor::appendIfAccepted(const KvDbObjectId& entity) {
  if (!m_filtering.accepts(entity)) return false;
  m_pSelected->append(entity, m_pMethod);
  return true;
}
