// KvDbLayerState: the functions of KvDbLayerStateManager for code that prefers exceptions to result codes.
#pragma once

#include "DbLayerStateManager.h"

class KvDbLayerState {
public:
  enum ImportResult : int { kImportDone = 0, kImportSkippedExisting = 1 };

  static KvDbObjectId dictionaryId(KvDbDatabase* database, bool create = false); // null if it does not exist
  static bool has(KvDbDatabase* database, const KvString& name);
  static void save(KvDbDatabase* database, const KvString& name, int mask,
                   const KvDbObjectId& viewport = KvDbObjectId());
  // A mask of -1 stands for the mask of the state.
  static void restore(KvDbDatabase* database, const KvString& name, int restoreFlags, int mask = -1,
                      const KvDbObjectId& viewport = KvDbObjectId());
  static void remove(KvDbDatabase* database, const KvString& name);
  static void rename(KvDbDatabase* database, const KvString& oldName, const KvString& newName);

  // These throw KvError_InvalidKey if there is no such state. The getters throw eInvalidResBuf if it lacks the value.
  static void setMask(KvDbDatabase* database, const KvString& name, int mask);
  static int mask(KvDbDatabase* database, const KvString& name);
  static void setDescription(KvDbDatabase* database, const KvString& name, const KvString& description);
  static KvString description(KvDbDatabase* database, const KvString& name);
  static bool hasViewportData(KvDbDatabase* database, const KvString& name);

  // Return eUnknownState if there is no such state.
  static KvResult addLayerStateLayers(const KvString& name, const KvDbObjectIdArray& layers);
  static KvResult removeLayerStateLayers(KvDbDatabase* database, const KvString& name, const KvArray<KvString>& layers);
  // Saves all layers, with other settings than they have: the bits of `mask` are taken from `listed` for the given
  // layers, and from `others` for the rest. They are 1 off, 2 frozen, 4 locked, 8 plottable, 16 frozen in new
  // viewports, and 32 frozen in the viewport. Reactors are not notified.
  static KvResult saveGroup(KvDbDatabase* database, const KvString& name, const KvDbObjectIdArray& layers, int mask,
                            int listed, int others);

  // --- files
  static ImportResult importData(KvDbDatabase* database, KvStreamBuf* stream, KvString* name = nullptr);
  static void exportData(KvDbDatabase* database, const KvString& name, KvStreamBuf* stream);
};
