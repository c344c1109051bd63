#pragma once

#include "KvTypes.h"

class KvDbDatabase;

KvResult kvdbEvaluateFields(KvDbDatabase* database, int context);
