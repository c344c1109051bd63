// KvDbGsManager: opens windows on the layouts of a drawing.
//
//   const KvGiContextForDbDatabasePtr context = KvGiContextForDbDatabase::createObject();
//   context->setDatabase(drawing);
//   const KvGsLayoutHelperPtr window = KvDbGsManager::setupActiveLayoutViews(device, context);
//   KvDbGsManager::setupPalette(device, context);
//
// With setPlotGeneration(true) in the context, the window is a plot: KvDbBaseDatabasePE::applyLayoutSettings places it
// on the paper.
//
// A window on model space keeps the viewports that it was opened with. Open it again after tiles were added or erased.
#pragma once

#include "GiContextForDbDatabase.h"
#include "GsLayoutHelper.h"

namespace KvDbGsManager {

// Shows the current layout of the drawing of the context, or any of its layouts. A layout that was never visited first
// gets its paper and its overall viewport, so its drawing must not be read-only; nothing is added while it is undoing.
// Throws eNoDatabase if the context has no drawing, eNullPointer if a pointer is null, eDifferentDatabase if the layout
// is in another drawing, and KvError_WithId if it cannot be opened.
KvGsLayoutHelperPtr setupActiveLayoutViews(KvGsDevice* device, KvGiContextForDbDatabase* context);
KvGsLayoutHelperPtr setupLayoutViews(const KvDbObjectId& layout, KvGsDevice* device, KvGiContextForDbDatabase* context);

// Sets the colours of the device: its background and, for colour indexes, its palette. `background` is the colour of
// model space or of the paper as 0xAABBGGRR; without a value in its highest byte, model space is black and paper white.
// A null layout is the current one.
void setupPalette(KvGsDevice* device, KvGiContextForDbDatabase* context, KvDbStub* layout = nullptr,
                  KvUInt32 background = 0);

} // namespace KvDbGsManager
