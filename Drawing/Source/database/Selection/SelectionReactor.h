// KvSelectionReactor: adds what a graphics view reports to a selection set.
#pragma once

#include "DbSelectionSet.h"
#include "Gs/KvGsSelectionReactor.h"
#include "SelectionFiltering.h"
#include <map>

class KvSelectionReactor : public KvGsSelectionReactor {
public:
  // The viewports that are clipped by an entity, by the id of that entity. They are selected together with it.
  using ViewportsOfClipEntities = std::map<KvDbStub*, KvDbObjectId>;

  KvSelectionReactor(KvDbSelectionSet* selected, const KvDbObjectId& space, KvSelectionFiltering& filtering,
                     const KvDbVisualSelection* method, KvUInt32 subentityMode, const KvGePoint3d& pick,
                     const ViewportsOfClipEntities& clippedViewports)
      : m_pSelected(selected), m_space(space), m_filtering(filtering), m_pMethod(method),
        m_isClick(method->mode() == KvDbVisualSelection::kPoint), m_subentityMode(subentityMode), m_pick(pick),
        m_clippedViewports(clippedViewports) {}

  KvUInt32 selected(const KvGiPathNode& picked, const KvGiViewport& viewport) override;
  bool selected(const KvGiDrawableDesc& picked) override;

private:
  bool appendIfAccepted(const KvDbObjectId& entity);
  void append(KvDbFullSubentPath part, const KvDbObjectIdArray& containers, const KvDbSelectionMethod* method);

  KvDbSelectionSet* const m_pSelected;
  const KvDbObjectId m_space;
  KvSelectionFiltering& m_filtering;
  const KvDbVisualSelection* const m_pMethod;
  const bool m_isClick;
  const KvUInt32 m_subentityMode;
  const KvGePoint3d m_pick; // in device coordinates
  const ViewportsOfClipEntities& m_clippedViewports;
};
