// KvDbDrawingScales: the scales of a drawing by name. Both scale collections use this index, and scale objects report
// all their changes to it, including those by undo, so that the three always agree. The two contexts of a scale live as
// long as the drawing.
#pragma once

#include "Database/DrawingPart.h"
#include "KvThreads.h"
#include "DbAnnotationScaleImpl.h"
#include <optional>
#include <unordered_map>

class KvDbDrawingScales : public KvDrawingPart<KvDbDrawingScales> {
public:
  enum ScaleKind { kPlainScale, kViewScale };
  std::weak_ptr<KvDbDrawingScales> weakPointer() { return m_pThis; } // for objects that may outlive the drawing
  using KvDrawingPart<KvDbDrawingScales>::drawing;
  KvDbObjectContextManagerPtr contextManager();

  // --- finding scales. The list is read when it is first needed, by any thread.
  void readScaleList();
  bool hasReadScaleList() const { return m_hasReadList; }
  KvDbAnnotationScalePtr findScale(ScaleKind kind, const KvString& name);   // the oldest one of that name
  KvDbAnnotationScalePtr findScale(ScaleKind kind, const KvDbObjectId& id); // also finds erased scales
  KvDbAnnotationScalePtr scaleOfObject(const KvDbObjectId& id);             // the same, but reads the list if necessary
  // by name; without a name, returns the first scale
  KvDbAnnotationScalePtr scaleAfter(ScaleKind kind, const std::optional<KvString>& name);

  // For a scale that an application names: replaces it by the drawing's own scale of that name, unless it is one of
  // them already. Returns eWasErased, eDifferentDatabase or eKeyNotFound if there is none.
  KvResult replaceByOwn(KvDbAnnotationScalePtr& scale);

  // --- the current scale of the drawing, and those of the collections
  KvDbAnnotationScalePtr drawingScale();
  void storeDrawingScale(const KvDbAnnotationScalePtr& scale); // without notification and undo record
  // The one that was current when a partially opened drawing was loaded: what is read later is placed for it, too.
  KvDbAnnotationScalePtr scaleOfFile() { return m_scaleOfFile.isNull() ? drawingScale() : m_scaleOfFile; }
  void keepScaleOfFile() { m_scaleOfFile = drawingScale(); }
  KvDbAnnotationScalePtr currentScale(ScaleKind kind);
  // null if none has been set
  KvDbAnnotationScalePtr chosenScale(ScaleKind kind) const { return m_currentScales[kind]; }
  void setCurrentScale(ScaleKind kind, const KvDbAnnotationScalePtr& scale) { m_currentScales[kind] = scale; }

  // --- changes that scale objects report
  // The scale is in the list now. `context` becomes one of its two contexts, unless it already belongs to a scale.
  void enterScale(const KvDbObjectId& id, const KvScaleValues& values, const KvDbAnnotationScale* context = nullptr);
  void updateScale(const KvDbObjectId& id, const KvScaleValues& values); // ignores scales that have not been entered
  void dropScale(const KvDbObjectId& id);
  void restoreScale(const KvDbObjectId& id, const KvScaleValues& values);

  // --- entities that have had data for a scale
  void noteUser(const KvDbObjectId& scale, const KvDbObjectId& entity); // ignores unknown scales
  std::vector<KvDbObjectId> usersOf(const KvDbObjectId& scale);
  std::vector<KvDbObjectId> allUsers(); // each one once, in the order of their handles

private:
  using ScaleKey = std::pair<KvString, size_t>; // the name, and a number in the order in which scales were entered
  struct ScaleEntry {
    ScaleKey key;
    KvDbAnnotationScalePtr contexts[2];
    std::map<KvUInt64, KvDbObjectId> users; // by handle
  };
  KvDbAnnotationScalePtr scaleInPlaceOf(const KvString& name);

  std::shared_ptr<KvDbDrawingScales> m_pThis{this, [](KvDbDrawingScales*) {}};
  KvMutex m_scalesLock;
  KvDbObjectContextManagerPtr m_pContextManager;
  std::unordered_map<KvDbStub*, ScaleEntry> m_knownScales;
  std::map<ScaleKey, const ScaleEntry*> m_listedScales; // those that are not erased
  KvDbAnnotationScalePtr m_currentScales[2];
  KvDbAnnotationScalePtr m_scaleOfFile;
  bool m_hasReadList = false, m_isReadingList = false;
};

KvDbObjectId kvdbAppendScale(KvDbDatabase* database, const KvString& key, const KvScaleValues& values,
                             const KvDbAnnotationScale* context = nullptr); // the scale list must exist
