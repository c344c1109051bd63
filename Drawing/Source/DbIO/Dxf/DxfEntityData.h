// The DXF groups of a single entity in memory.
#pragma once

#include "ResBuf.h"

class KvDbEntity;

KvResBufPtr kvdxfEntityData(const KvDbEntity& entity); // see KvDbIOModule::entityDxfData
