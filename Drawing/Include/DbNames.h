// Names that the drawing format prescribes. Use these constants wherever such a name is read or written.
#pragma once

#include "KvString.h"

// Keys of the named-object dictionary
inline constexpr KvConstString ACAD_COLOR_DICT = L"ACAD_COLOR", ACAD_DETAILVIEWSTYLE_DICT = L"ACAD_DETAILVIEWSTYLE",
                               ACAD_GROUP = L"ACAD_GROUP", ACAD_IMAGE_DICT = L"ACAD_IMAGE_DICT",
                               ACAD_LAYOUT = L"ACAD_LAYOUT", ACAD_MATERIAL_DICT = L"ACAD_MATERIAL",
                               ACAD_MLEADERSTYLE = L"ACAD_MLEADERSTYLE", ACAD_MLINESTYLE = L"ACAD_MLINESTYLE",
                               ACAD_PLOTSETTINGS = L"ACAD_PLOTSETTINGS", ACAD_PLOTSTYLENAME = L"ACAD_PLOTSTYLENAME",
                               ACAD_POINTCLOUD_DICT = L"ACAD_POINTCLOUD_DICT",
                               ACAD_POINTCLOUD_EX_DICT = L"ACAD_POINTCLOUD_EX_DICT",
                               ACAD_RENDER_ACTIVE_RAPIDRT_SETTINGS = L"ACAD_RENDER_ACTIVE_RAPIDRT_SETTINGS",
                               ACAD_RENDER_ACTIVE_SETTINGS = L"ACAD_RENDER_ACTIVE_SETTINGS",
                               ACAD_RENDER_ENTRIES = L"ACAD_RENDER_ENTRIES",
                               ACAD_RENDER_ENVIRONMENT = L"ACAD_RENDER_ENVIRONMENT",
                               ACAD_RENDER_GLOBAL = L"ACAD_RENDER_GLOBAL",
                               ACAD_RENDER_PLOT_SETTINGS = L"ACAD_RENDER_PLOT_SETTINGS",
                               ACAD_RENDER_RAPIDRT_SETTINGS = L"ACAD_RENDER_RAPIDRT_SETTINGS",
                               ACAD_RENDER_SETTINGS = L"ACAD_RENDER_SETTINGS", ACAD_SCALELIST = L"ACAD_SCALELIST",
                               ACAD_SECTIONVIEWSTYLE_DICT = L"ACAD_SECTIONVIEWSTYLE",
                               ACAD_SECTION_MANAGER = L"ACAD_SECTION_MANAGER",
                               ACAD_TABLESTYLE_DICT = L"ACAD_TABLESTYLE", ACAD_VISUALSTYLE = L"ACAD_VISUALSTYLE";

// Blocks, layers, linetypes, styles and registered applications that every new drawing has
inline constexpr KvConstString byBlockNameStr = L"ByBlock", byLayerNameStr = L"ByLayer",
                               layerConstraintsNameStr = L"*ADSK_CONSTRAINTS", layerDefpointsNameStr = L"Defpoints",
                               layerSystemLightsNameStr = L"*ADSK_SYSTEM_LIGHTS", layerZeroNameStr = L"0",
                               linetypeContinuousNameStr = L"Continuous", materialGlobalNameStr = L"Global",
                               metricDimStandardStr = L"ISO-25", modelSpaceStr = L"*Model_Space",
                               modelSpaceStr_R12 = L"$MODEL_SPACE", paperSpaceStr = L"*Paper_Space",
                               paperSpaceStr_R12 = L"$PAPER_SPACE", plotStyleNormalNameStr = L"Normal",
                               regAppAcadName = L"ACAD", standardImperialDictStr = L"Imperial24",
                               standardMetricDictStr = L"Metric50", standardStr = L"Standard",
                               viewportActiveNameStr = L"*Active";

// Keys of xrecords and extension dictionaries, and names of services
inline constexpr KvConstString ACAD_ASSOCPERSSUBENTMANAGER = L"ACAD_ASSOCPERSSUBENTMANAGER",
                               ACAD_BACKGROUND = L"ACAD_BACKGROUND", ACAD_ENHANCEDBLOCK = L"ACAD_ENHANCEDBLOCK",
                               ACAD_ENHANCEDBLOCKDATA = L"ACAD_ENHANCEDBLOCKDATA",
                               ACAD_ENHANCEDBLOCKHDATA = L"ACAD_ENHANCEDBLOCKHDATA",
                               ACAD_ENHANCEDBLOCKHISTORY = L"ACAD_ENHANCEDBLOCKHISTORY",
                               ACAD_IMAGE_VARS = L"ACAD_IMAGE_VARS", ACAD_LAYOUTSELFREF = L"ACAD_LAYOUTSELFREF",
                               ACAD_MATERIAL_MAPPER = L"ACAD_MATERIAL_MAPPER",
                               ACAD_MATERIAL_MAPPER_2 = L"ACAD_MATERIAL_MAPPER_2", ACAD_MOTION = L"ACAD_MOTION",
                               ACAD_NAMEDPATH = L"ACAD_NAMEDPATH", ACAD_PERSUBENTMGR = L"ACAD_PERSUBENTMGR",
                               ACAD_REFEDIT = L"ACAD_REFEDIT", ACAD_SORTENTS = L"ACAD_SORTENTS", ACAD_VBA = L"ACAD_VBA",
                               ACAD_WIPEOUT_VARS = L"ACAD_WIPEOUT_VARS", ACDBBLOCKREPBTAG = L"AcDbBlockRepBTag",
                               ACDBBLOCKREPETAG = L"AcDbBlockRepETag",
                               ACDBCONTEXTDATAMANAGER = L"AcDbContextDataManager",
                               ACDB_RECOMPOSE_DATA = L"ACDB_RECOMPOSE_DATA",
                               ADSK_XREC_LAYOUTTHUMBNAIL = L"ADSK_XREC_LAYOUTTHUMBNAIL",
                               ANNOTATION_SCALE_REACTOR_MANAGER = L"ANNOTATION_SCALE_REACTOR_MANAGER",
                               AcDbBlockRepresentation = L"AcDbBlockRepresentation",
                               AcDbDynamicBlockGUID = L"AcDbDynamicBlockGUID",
                               AcDbDynamicBlockRoundTripPurgePreventer = L"AcDbDynamicBlockRoundTripPurgePreventer",
                               AcDbDynamicBlockTrueName2 = L"AcDbDynamicBlockTrueName2",
                               AcDbDynamicBlockTrueName = L"AcDbDynamicBlockTrueName", AcDbRepData = L"AcDbRepData",
                               AppDataCache = L"AppDataCache",
                               KVDB_ANNOTATIONSCALES_COLLECTION = L"ACDB_ANNOTATIONSCALES",
                               KVDB_ANNOTATIONSCALE_VIEW_COLLECTION = L"ACDB_ANNOTATIONSCALE_VIEW_COLLECTION";
