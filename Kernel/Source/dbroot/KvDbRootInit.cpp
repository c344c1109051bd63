#include "DbRoot/KvDbRootInit.h"

#include "DbRoot/KvDbBaseBlockPEs.h"
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "DbRoot/KvDbBaseLayerPE.h"
#include "DbRoot/KvDbBaseLayoutPE.h"
#include "DbRoot/KvDbBaseStylePEs.h"
#include "DbRoot/KvDbBaseUnitsFormatter.h"
#include "DbRoot/KvDbHyperlink.h"
#include "DbRoot/KvErrorWithId.h"
#include "root/KvRxClassList.h"

using DbRootClasses =
    KvRxClassList<KvErrorContextWithId, KvDbBaseHostAppServices, KvDbBaseUnitsFormatter, KvDbHyperlinkCollection,
                  KvDbEntityHyperlinkPE, KvDbBaseDatabasePE, KvDbBaseLayerPE, KvDbBaseLinetypePE, KvDbBaseMaterialPE,
                  KvDbBaseVisualStylePE, KvDbBaseBlockPE, KvDbBaseBlockRefPE, KvDbBaseSortEntsPE, KvDbBaseLayoutPE,
                  KvDbSetBasePlotSettingsPE>;

void kvDbRootInitialize() { DbRootClasses::init(); }
void kvDbRootUninitialize() { DbRootClasses::uninit(); }
