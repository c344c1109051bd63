// The module object. Classes.def contains everything that it registers.
#include "ArrowBlocks.h"
#include "DbEntitiesModule.h"
#include "DbDwgClassMap.h"
#include "DrawingAudit.h"
#include "DrawnPieces.h"
#include "DbEntity.h"
#include "DbPolyline.h"
#include "DbBlockReference.h"
#include "DbObjectContextPE.h"
#include "Ge/KvGeMatrix3d.h"
#include "Viewports/DbViewportImpl.h"
#include "Fields.h"
#include "NamedStyles.h"
#include "PolylineOutline.h"
#include "ReferencePieces.h"
#include "ViewportPieces.h"

// The table has to be named before the next header is included.
#define KV_CLASS_TABLE "../DbEntities/Classes.def"
#include "Module/ClassTableSteps.h"
#include "DbRoot/KvAuditInfo.h"

namespace {

// The class map is asked about the exact class, whereas classes derived from the polyline are
// accepted as well.
bool isInR12(const KvDbEntity* entity) {
  return kvDbDwgClassMap().isEntityOfR12(entity->isA()) ||
         entity->isKindOf(KvDbPolyline::desc()); // saved as an old polyline
}

// Passes most calls on to the functions that do the work. Only the choice between exploding and
// drawing, the repeated exploding for R12 and the viewport's matrix are worked out here.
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
  // The caller takes over the new object; the module keeps no pointer to it.
  KvDbAuditInfo* createAuditInfo() override { return new KvDbAuditInfo; }

  KvDbObjectId createArrowBlock(KvDbDatabase* database, const KvString& name) override {
    return kvdbCreateArrowBlock(database, name);
  }
  void ensureDefaultTableStyle(KvDbDatabase* database) override { kvdbEnsureDefaultTableStyle(database); }
  void ensureDefaultMLeaderStyle(KvDbDatabase* database, int) override { kvdbEnsureDefaultMLeaderStyle(database); }
  KvResult explodeBlockReference(const KvDbBlockReference* reference, KvArray<KvRxObjectPtr>& pieces) override {
    return kvdbAppendPiecesOf(reference, pieces);
  }
  void composeAnnotativeObject(KvDbBlockReference* reference) override {
    kvdbContextsOf(reference)->compose(reference);
  }
  KvResult explodeViewport(const KvDbViewport* viewport, KvArray<KvRxObjectPtr>& pieces) override {
    kvdbAppendPiecesOf(viewport, pieces);
    // A viewport that yields no pieces is a success, too.
    return eOk;
  }
  KvResult polylineOutline(const KvDbObjectId& polyline, KvArray<KvGePoint2d>& outline,
                           const KvGeMatrix3d& fromWorld) override {
    return kvdbOutlineOfPolyline(polyline, outline, fromWorld);
  }
  KvResult explodeGeometry(const KvDbEntity* entity, KvArray<KvRxObjectPtr>& pieces) override {
    const KvResult result = entity->explode(pieces);
    // Drawing is the fallback only for entities that cannot explode themselves. Those that R12
    // knows are simple enough already and keep the refusal, as does an entity that draws nothing.
    // Other errors are returned unchanged.
    return result == eNotImplemented && !isInR12(entity) && kvdbAppendDrawnPiecesOf(entity, pieces) ? eOk : result;
  }
  KvResult explodeForR12(const KvDbEntity* entity, KvArray<KvRxObjectPtr>& pieces) override {
    constexpr KvUInt32 kMost = 100000; // so that pieces that consist of themselves come to an end
    KvArray<KvRxObjectPtr> parts;
    if (const KvResult failed = entity->explodeGeometry(parts); failed != eOk) return failed;
    // Collected apart, so that the caller's list stays unchanged if a later part fails.
    KvArray<KvRxObjectPtr> simple;
    // The list grows while it is read: the pieces of a part are appended to it and get their turn
    // later. If the second of three parts explodes into two lines, the loop goes on to indexes 3
    // and 4, and four simple entities remain.
    for (KvUInt32 i = 0; i < parts.size(); ++i) {
      const KvDbEntityPtr part = parts[i];
      if (part.isNull()) continue; // from the class of an application
      if (isInR12(part))
        simple.append(parts[i]);
      else if (const KvResult failed = part->explodeGeometry(parts); failed != eOk || parts.size() > kMost)
        return eCannotExplode;
    }
    pieces.append(simple);
    return eOk;
  }

  KvGeMatrix3d modelToPaper(const KvDbViewport* viewport) override {
    const auto* impl = reading<KvDbViewportImpl>(viewport);
    const double scale = impl->m_height / impl->m_viewHeight;
    // A view height of 0 gives an infinite or undefined scale, and a paper height of 0 gives a
    // scale of 0, which could not be inverted.
    if (!std::isnormal(scale)) return KvGeMatrix3d::kIdentity;
    // Applied from right to left: world to eye, then scaled, then moved to the center on paper. A
    // viewport 100 high that shows 200 units scales by 0.5; moving first would scale the center as
    // well.
    return KvGeMatrix3d::translation(impl->m_paperCenter.asVector()) * KvGeMatrix3d::scaling(scale) *
           impl->camera().eyeToWorld().inverse();
  }
};

} // namespace

KV_DEFINE_MODULE(EntitiesModule);
