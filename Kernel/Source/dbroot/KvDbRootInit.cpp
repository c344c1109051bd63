#include "DbRoot/KvDbRootInit.h"

#include "DbRoot/KvDbBaseBlockPEs.h"
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "DbRoot/KvDbBaseLayerPE.h"
#include "DbRoot/KvDbBaseLayoutPE.h"
#include "DbRoot/KvDbBaseGeoDataExportPE.h"
#include "DbRoot/KvDbBaseLongTransactionPE.h"
#include "DbRoot/KvDbBaseStylePEs.h"
#include "DbRoot/KvDbBaseUnitsFormatter.h"
#include "DbRoot/KvDbHyperlink.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbRoot/KvSelectionSet.h"
#include "KvSharedFonts.h"
#include "root/KvRxClassList.h"

using DbRootClasses =
    KvRxClassList<KvErrorContextWithId, KvDbBaseHostAppServices, KvDbBaseUnitsFormatter, KvDbHyperlinkCollection,
                  KvDbEntityHyperlinkPE, KvDbBaseDatabasePE, KvDbBaseLayerPE, KvDbBaseLinetypePE, KvDbBaseMaterialPE,
                  KvDbBaseVisualStylePE, KvDbBaseBlockPE, KvDbBaseBlockRefPE, KvDbBaseSortEntsPE,
                  KvDbBaseLongTransactionPE, KvDbBaseGeoDataExportPE, KvDbBaseLayoutPE, KvDbSetBasePlotSettingsPE,
                  KvDbSelectionMethod, KvDbVisualSelection, KvSelectionSetIterator, KvSelectionSet>;

KV_NO_CONS_DEFINE_MEMBERS(KvDbSelectionMethod, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvDbVisualSelection, KvDbSelectionMethod);
KV_NO_CONS_DEFINE_MEMBERS(KvSelectionSetIterator, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvSelectionSet, KvRxObject);

void kvDbRootInitialize() { DbRootClasses::init(); }
void kvDbRootUninitialize() {
  kvForgetSharedFonts();
  DbRootClasses::uninit();
}
