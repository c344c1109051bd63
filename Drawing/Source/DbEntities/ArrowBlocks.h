// The blocks of the built-in arrowheads of dimensions.
#pragma once

#include "DbObjectId.h"

class KvString;

// See KvDbEntitiesModule::createArrowBlock.
KvDbObjectId kvdbCreateArrowBlock(KvDbDatabase* database, const KvString& name);
