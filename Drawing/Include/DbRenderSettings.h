// Where a drawing keeps its rendering setup: fixed entries of the named-object dictionary. Each has two functions:
//
//   KvDbObjectId kvdbGetRenderEnvironmentObjectId(KvDbDatabase*, bool createIfNotFound);
//   KvDbObjectPtr kvdbGetRenderEnvironmentObject(KvDbDatabase*, KvDb::OpenMode, bool createIfNotFound);
//
// Null without a drawing or without the entry; the second also when the entry does not open or is of another class.
// The classes of the four objects come with the module "SCENEOE", which is loaded to make one. KvError when it is not
// there; the drawing is unchanged then.
#pragma once

#include "DbDictionary.h"

// KV_ENTRY(name, result, key, class that is made, class that it must be of)
#define KV_RENDER_ENTRIES(KV_ENTRY)                                                                                    \
  KV_ENTRY(RenderSettingsDictionary, KvDbDictionary, ACAD_RENDER_SETTINGS, L"AcDbDictionary", L"AcDbDictionary")       \
  KV_ENTRY(RenderPlotSettingsDictionary, KvDbDictionary, ACAD_RENDER_PLOT_SETTINGS, L"AcDbDictionary",                 \
           L"AcDbDictionary")                                                                                          \
  KV_ENTRY(RenderEntriesDictionary, KvDbDictionary, ACAD_RENDER_ENTRIES, L"AcDbDictionary", L"AcDbDictionary")         \
  KV_ENTRY(RenderRapidRTSettingsDictionary, KvDbDictionary, ACAD_RENDER_RAPIDRT_SETTINGS, L"AcDbDictionary",           \
           L"AcDbDictionary")                                                                                          \
  KV_ENTRY(RenderGlobalObject, KvDbObject, ACAD_RENDER_GLOBAL, L"AcDbRenderGlobal", L"AcDbRenderGlobal")               \
  KV_ENTRY(RenderEnvironmentObject, KvDbObject, ACAD_RENDER_ENVIRONMENT, L"AcDbRenderEnvironment",                     \
           L"AcDbRenderEnvironment")                                                                                   \
  KV_ENTRY(ActiveRenderSettingsObject, KvDbObject, ACAD_RENDER_ACTIVE_SETTINGS, L"AcDbMentalRayRenderSettings",        \
           L"AcDbRenderSettings")                                                                                      \
  KV_ENTRY(ActiveRenderRapidRTSettingsObject, KvDbObject, ACAD_RENDER_ACTIVE_RAPIDRT_SETTINGS,                         \
           L"AcDbRapidRTRenderSettings", L"AcDbRenderSettings")

#define KV_DECLARE_RENDER_ENTRY(Name, Result, ...)                                                                     \
  KvDbObjectId kvdbGet##Name##Id(KvDbDatabase* database, bool createIfNotFound);                                       \
  KvSmartPtr<Result> kvdbGet##Name(KvDbDatabase* database, KvDb::OpenMode mode, bool createIfNotFound);
KV_RENDER_ENTRIES(KV_DECLARE_RENDER_ENTRY)
#undef KV_DECLARE_RENDER_ENTRY
