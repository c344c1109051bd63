// Register and unregister the runtime classes of the database-root layer. To be called between kvrxInitialize and
// kvrxUninitialize.
#pragma once

void kvDbRootInitialize();
void kvDbRootUninitialize();
