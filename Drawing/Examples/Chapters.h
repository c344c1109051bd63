// The chapters of the example program, each in its own file.
#pragma once

#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include <cstdio>

// Declares the chapters, which all have the same form: they take the host services and return
// nothing. A chapter such as showBlocks creates its drawing from these services and reports with
// printf, so it needs nothing from the chapters before it. The headers for the database, the
// services and printf are included here for all of them.
void showTables(KvDbHostAppServices& services);
void showVisuals(KvDbHostAppServices& services);
void showSettings(KvDbHostAppServices& services);
void showUnits(KvDbHostAppServices& services);
void showUndo(KvDbHostAppServices& services);
void showViews(KvDbHostAppServices& services);
void showBlocks(KvDbHostAppServices& services);
void showScales(KvDbHostAppServices& services);
void showAnnotations(KvDbHostAppServices& services);
void showDwgFiles(KvDbHostAppServices& services);
void showSavingInPlace(KvDbHostAppServices& services);
void showViewports(KvDbHostAppServices& services);
void showLayouts(KvDbHostAppServices& services);
void showOwnEntity(KvDbHostAppServices& services);
void showShapes(KvDbHostAppServices& services);
void showDoors(KvDbHostAppServices& services);
void showCopies(KvDbHostAppServices& services);
void showClips(KvDbHostAppServices& services);
void showDxfFiles(KvDbHostAppServices& services);
void showXrefs(KvDbHostAppServices& services);
void showEditInPlace(KvDbHostAppServices& services);
void showLines(KvDbHostAppServices& services);
void showPictures(KvDbHostAppServices& services);
void showSelection(KvDbHostAppServices& services);
void showWindows(KvDbHostAppServices& services);
void showLayerStates(KvDbHostAppServices& services);
void showAudits(KvDbHostAppServices& services);
void showPages(KvDbHostAppServices& services);
void showPlaces(KvDbHostAppServices& services);

// Callers rely on names in this plan: showAudits erases its layer Walls and its block Door.
KvDbDatabasePtr createPlan(KvDbHostAppServices& services); // with walls, doors, axes and a title
void printExtents(const char* what, const KvGiDrawable* drawable);
