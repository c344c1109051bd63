// Starts and stops the graphics layer: registers its classes. After the root layer, before the database module.
#pragma once

void kvGiInitialize();
void kvGiUninitialize();
