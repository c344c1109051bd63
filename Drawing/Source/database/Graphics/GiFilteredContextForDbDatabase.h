// KvGiFilteredContextForDbDatabase: a context in which only selected entities of model space, or of the paper, are
// drawn. Viewports on the paper show the whole model.
#pragma once

#include "DbRoot/KvSelectionSet.h"
#include "GiContextForDbDatabase.h"

class KvGiFilteredContextForDbDatabase : public KvGiContextForDbDatabase {
public:
  KvGiFilteredContextForDbDatabase(const KvSelectionSet* selected, bool isPaperSpace)
      : m_selected(selected), m_isPaperSpace(isPaperSpace) {}
  const KvSSetFilter& filter() const { return m_selected; }

  KvUInt32 drawableFilterFunctionId(KvDbStub* id) const override;
  KvUInt32 drawableFilterFunction(KvUInt32 filter, const KvGiPathNode* node, KvUInt32 flags) override;

private:
  bool isFiltered(KvDbStub* block) const;

  const KvSSetFilter m_selected;
  const bool m_isPaperSpace;
};
