// The default styles of tables and multileaders; see KvDbEntitiesModule.
#pragma once

class KvDbDatabase;

void kvdbEnsureDefaultTableStyle(KvDbDatabase* database);
void kvdbEnsureDefaultMLeaderStyle(KvDbDatabase* database);
