// Starting and stopping the database-root layer: its runtime classes. Between kvrxInitialize and kvrxUninitialize.
#pragma once

void kvDbRootInitialize();
void kvDbRootUninitialize();
