// The rendering settings of a drawing. They are stored in fixed entries of the named objects dictionary, each of which
// has two functions:
//
//   KvDbObjectId kvdbGetRenderEnvironmentObjectId(KvDbDatabase*, bool createIfNotFound);
//   KvDbObjectPtr kvdbGetRenderEnvironmentObject(KvDbDatabase*, KvDb::OpenMode, bool createIfNotFound);
//
// Both return null if the drawing is null or has no such entry, and the second one also if the entry cannot be opened
// or is of another class. The module "SCENEOE" implements the four entries that are not dictionaries. It is loaded to
// create one of them. If it is not available, the functions throw a KvError and the drawing is unchanged.
#pragma once

#include "DbDictionary.h"

// KV_ENTRY(name, result type, key, class of a new entry, required class or base class of an existing entry)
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
