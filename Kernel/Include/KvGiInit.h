// Start and stop the graphics layer, which registers its classes. To be called after the root layer has started and
// before the database module does.
#pragma once

void kvGiInitialize();
void kvGiUninitialize();
