// KvDbDrawingScales: the scale list of a drawing by name. There is one index behind both collections, and the scale
// objects report every change to it, also those of undo; so the three cannot disagree. A scale keeps its two contexts
// for as long as the drawing lives.
#pragma once

#include "Database/DrawingPart.h"
#include "KvThreads.h"
#include "DbAnnotationScaleImpl.h"
#include <optional>
#include <unordered_map>

class KvDbDrawingScales : public KvDrawingPart<KvDbDrawingScales> {
public:
  enum ScaleKind { kPlainScale, kViewScale };
  std::weak_ptr<KvDbDrawingScales> weakPointer() { return m_pThis; } // for what may outlive the drawing
  using KvDrawingPart<KvDbDrawingScales>::drawing;
  KvDbObjectContextManagerPtr contextManager();

  // --- looking; the list is read when it is first needed, by whichever thread that is
  void readScaleList();
  bool hasReadScaleList() const { return m_hasReadList; }
  KvDbAnnotationScalePtr findScale(ScaleKind kind, const KvString& name);                 // of equal names the oldest
  KvDbAnnotationScalePtr findScale(ScaleKind kind, const KvDbObjectId& id);               // also an erased one
  KvDbAnnotationScalePtr scaleAfter(ScaleKind kind, const std::optional<KvString>& name); // without a name the first

  // --- the current scale of the drawing, and those of the collections
  KvDbAnnotationScalePtr drawingScale();
  void storeDrawingScale(const KvDbAnnotationScalePtr& scale); // without a word
  KvDbAnnotationScalePtr currentScale(ScaleKind kind);
  KvDbAnnotationScalePtr chosenScale(ScaleKind kind) const { return m_currentScales[kind]; } // null: none yet
  void setCurrentScale(ScaleKind kind, const KvDbAnnotationScalePtr& scale) { m_currentScales[kind] = scale; }

  // --- what becomes of the scale objects
  // It has joined the list. `context` is to be one of its two, unless it stands for a scale already.
  void enterScale(const KvDbObjectId& id, const KvScaleValues& values, const KvDbAnnotationScale* context = nullptr);
  void followScale(const KvDbObjectId& id, const KvScaleValues& values); // nothing for one that has not
  void dropScale(const KvDbObjectId& id);
  void restoreScale(const KvDbObjectId& id, const KvScaleValues& values);

private:
  using ScaleKey = std::pair<KvString, size_t>; // the name, and the order of entering
  struct ScaleEntry {
    ScaleKey key;
    KvDbAnnotationScalePtr contexts[2];
  };
  KvDbAnnotationScalePtr scaleInPlaceOf(const KvString& name);

  std::shared_ptr<KvDbDrawingScales> m_pThis{this, [](KvDbDrawingScales*) {}};
  KvMutex m_scalesLock;
  KvDbObjectContextManagerPtr m_pContextManager;
  std::unordered_map<KvDbStub*, ScaleEntry> m_knownScales;
  std::map<ScaleKey, const ScaleEntry*> m_listedScales; // those that are not erased
  KvDbAnnotationScalePtr m_currentScales[2];
  bool m_hasReadList = false, m_isReadingList = false;
};

KvDbObjectId kvdbAppendScale(KvDbDatabase* database, const KvString& key, const KvScaleValues& values,
                             const KvDbAnnotationScale* context = nullptr); // to the list, which must be there
