#include "DbRoot/KvDbRootInit.h"

#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "DbRoot/KvDbBaseUnitsFormatter.h"
#include "DbRoot/KvDbHyperlink.h"
#include "DbRoot/KvErrorWithId.h"
#include "root/KvRxClassList.h"

using DbRootClasses = KvRxClassList<KvErrorContextWithId, KvDbBaseHostAppServices, KvDbBaseUnitsFormatter,
                                    KvDbHyperlinkCollection, KvDbEntityHyperlinkPE, KvDbBaseDatabasePE>;

void kvDbRootInitialize() { DbRootClasses::init(); }
void kvDbRootUninitialize() { DbRootClasses::uninit(); }
