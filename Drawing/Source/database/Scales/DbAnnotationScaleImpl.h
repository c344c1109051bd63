// The values of a scale, which the scale object and its contexts both store, and the reactors of the current scale.
#pragma once

#include "DbAnnotationScale.h"
#include <vector>

class KvDbDrawingScales;

struct KvScaleValues {
  KvString name;
  double paperUnits = 1, drawingUnits = 1;
  bool isUnitScale = false, isTemporary = false;

  bool hasRatio() const { return drawingUnits > 1e-10 || drawingUnits < -1e-10; }
};

class KvDbAnnotationScaleImpl {
public:
  static KvDbAnnotationScaleImpl& of(const KvDbAnnotationScale* scale) { return *scale->m_pImpl; }
  KvDbObjectId scaleId() const { return m_pScales.expired() ? KvDbObjectId() : m_scaleId; }
  void bind(const KvDbObjectId& scaleId);

  KvScaleValues values{{}, 1, 1, false, true};

private:
  KvDbObjectId m_scaleId;
  std::weak_ptr<KvDbDrawingScales> m_pScales; // expires with the drawing, after which the id is invalid
};

class KvDbAnnotationScaleReactorMgr : public KvRxObject {
public:
  bool add(KvDbAnnotationScaleReactor* reactor);    // returns whether it was already there
  bool remove(KvDbAnnotationScaleReactor* reactor); // returns whether it was there
  void fireAnnotationScaleChanged(const KvDbDatabase* database, const KvDbViewport* viewport,
                                  const KvDbAnnotationScale* scale, bool initializing);

private:
  std::vector<KvDbAnnotationScaleReactor*> m_reactors;
};
KvDbAnnotationScaleReactorMgr* kvdbGetAnnotationScaleReactorMgr(); // null while the module is not running
