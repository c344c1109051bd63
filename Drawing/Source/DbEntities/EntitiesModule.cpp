// The module object. Classes.def contains everything that it registers.
#include "ArrowBlocks.h"
#include "DbEntitiesModule.h"
#include "DrawingAudit.h"
#include "DbEntity.h"
#include "Ge/KvGeMatrix3d.h"
#include "Viewports/DbViewportImpl.h"
#include "Fields.h"
#include "NamedStyles.h"
#include "PolylineOutline.h"
#include "ReferencePieces.h"
#include "ViewportPieces.h"

#define KV_CLASS_TABLE "../DbEntities/Classes.def"
#include "Module/ClassTableSteps.h"
#include "DbRoot/KvAuditInfo.h"

namespace {

class EntitiesModule : public KvDbEntitiesModule {
public:
  void initModule() override { kvdbStartModule(kModuleSteps); }
  void uninitModule() override { kvdbStopModule(kModuleSteps); }

  KvResult evaluateFields(KvDbDatabase* database, int context) override {
    return kvdbEvaluateFields(database, context);
  }
  void auditDatabase(KvDbDatabase* database, KvDbAuditInfo* auditInfo) override {
    kvdbAuditDrawing(database, auditInfo);
  }
  KvDbAuditInfo* createAuditInfo() override { return new KvDbAuditInfo; }

  KvDbObjectId createArrowBlock(KvDbDatabase* database, const KvString& name) override {
    return kvdbCreateArrowBlock(database, name);
  }
  void ensureDefaultTableStyle(KvDbDatabase* database) override { kvdbEnsureDefaultTableStyle(database); }
  void ensureDefaultMLeaderStyle(KvDbDatabase* database, int) override { kvdbEnsureDefaultMLeaderStyle(database); }
  KvResult explodeBlockReference(const KvDbBlockReference* reference, KvArray<KvRxObjectPtr>& pieces) override {
    return appendPiecesOf(reference, pieces);
  }
  KvResult explodeViewport(const KvDbViewport* viewport, KvArray<KvRxObjectPtr>& pieces) override {
    appendPiecesOf(viewport, pieces);
    return eOk;
  }
  KvResult polylineOutline(const KvDbObjectId& polyline, KvArray<KvGePoint2d>& outline,
                           const KvGeMatrix3d& fromWorld) override {
    return outlineOfPolyline(polyline, outline, fromWorld);
  }
  KvResult explodeGeometry(const KvDbEntity* entity, KvArray<KvRxObjectPtr>& pieces) override {
    return entity->explode(pieces);
  }

  KvGeMatrix3d modelToPaper(const KvDbViewport* viewport) override {
    const auto* impl = reading<KvDbViewportImpl>(viewport);
    const double scale = impl->m_height / impl->m_viewHeight;
    if (!std::isnormal(scale)) return KvGeMatrix3d::kIdentity;
    return KvGeMatrix3d::translation(impl->m_paperCenter.asVector()) * KvGeMatrix3d::scaling(scale) *
           impl->camera().eyeToWorld().inverse();
  }
};

} // namespace

KV_DEFINE_MODULE(EntitiesModule);
