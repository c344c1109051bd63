// The module object. All that it registers is in Classes.def.
#include "ArrowBlocks.h"
#include "DbEntitiesModule.h"
#include "DbEntity.h"
#include "ReferencePieces.h"

#define KV_CLASS_TABLE "../DbEntities/Classes.def"
#include "ClassTableSteps.h"

namespace {

class EntitiesModule : public KvDbEntitiesModule {
public:
  void initModule() override { kvdbStartModule(kModuleSteps); }
  void uninitModule() override { kvdbStopModule(kModuleSteps); }

  KvDbObjectId createArrowBlock(KvDbDatabase* database, const KvString& name) override {
    return kvdbCreateArrowBlock(database, name);
  }
  KvResult explodeBlockReference(const KvDbBlockReference* reference, KvArray<KvRxObjectPtr>& pieces) override {
    return appendPiecesOf(reference, pieces);
  }
  KvResult explodeGeometry(const KvDbEntity* entity, KvArray<KvRxObjectPtr>& pieces) override {
    return entity->explode(pieces);
  }
};

} // namespace

KV_DEFINE_MODULE(EntitiesModule);
