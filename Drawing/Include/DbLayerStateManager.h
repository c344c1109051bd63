// KvDbLayerStateManager: the layer states of a drawing. A layer state stores the properties of all layers, and the
// current layer, under a name:
//
//   KvDbLayerStateManager* states = drawing->getLayerStateManager();
//   kvThrowIfFailed(states->saveLayerState(L"Furniture", KvDbLayerStateManager::kMaskAll));
//   ...                                                        // the user changes layers
//   kvThrowIfFailed(states->restoreLayerState(L"Furniture"));
//
// Names are case-insensitive. Each operation that changes the drawing succeeds completely or changes nothing, and can
// be undone. What a reactor throws when the changes are final is passed on.
//
// Named views that refer to a state follow it when it is renamed, and have no layer state when it is deleted.
//
// A loaded xref adds its layer states, under names such as "Site__Night", and they are removed with it. If such a state
// is changed or renamed, it becomes part of this drawing.
#pragma once

#include "DbObjectId.h"
#include "KvArray.h"
#include "KvRxDefs.h"
#include "KvString.h"

class KvDbDatabase;
class KvDbLayerStateManagerImpl;
class KvStreamBuf;

// Receives the notifications of a manager, which keeps it alive. `record` is the xrecord of the state.
class KvDbLayerStateManagerReactor : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbLayerStateManagerReactor);
  virtual void layerStateCreated(const KvString& /*name*/, const KvDbObjectId& /*record*/) {} // or replaced
  virtual void layerStateCompareFailed(const KvString& /*name*/, const KvDbObjectId& /*record*/) {}
  virtual void layerStateToBeRestored(const KvString& /*name*/, const KvDbObjectId& /*record*/) {}
  virtual void layerStateRestored(const KvString& /*name*/, const KvDbObjectId& /*record*/) {}
  virtual void abortLayerStateRestore(const KvString& /*name*/, const KvDbObjectId& /*record*/) {}
  virtual void layerStateToBeDeleted(const KvString& /*name*/, const KvDbObjectId& /*record*/) {}
  virtual void layerStateDeleted(const KvString& /*name*/) {}
  virtual void abortLayerStateDelete(const KvString& /*name*/, const KvDbObjectId& /*record*/) {}
  virtual void layerStateToBeRenamed(const KvString& /*oldName*/, const KvString& /*newName*/) {}
  virtual void layerStateRenamed(const KvString& /*oldName*/, const KvString& /*newName*/) {}
  virtual void abortLayerStateRename(const KvString& /*oldName*/, const KvString& /*newName*/) {}
};

class KvDbLayerStateManager : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbLayerStateManager);
  ~KvDbLayerStateManager() override;

  // The properties that a restore applies. The mask is stored with the state.
  enum LayerStateMask : int {
    kMaskOnOff = 0x1,
    kMaskFrozen = 0x2,
    kMaskLocked = 0x4,
    kMaskPlottable = 0x8,
    kMaskNewViewportFrozen = 0x10,
    kMaskColor = 0x20,
    kMaskLinetype = 0x40,
    kMaskLineWeight = 0x80,
    kMaskPlotStyle = 0x100,
    kMaskViewportFrozen = 0x200,
    kMaskTransparency = 0x400,
    kMaskAll = 0x7FF,
    kMaskHidden = 0x8000 // the state is not listed unless hidden states are wanted
  };
  enum RestoreFlags : int {
    kRestoreOthersOff = 1,           // turns off layers that the state does not contain
    kRestoreOthersFrozen = 2,        // freezes them
    kRestoreAsViewportOverrides = 4, // changes colour, linetype and so on only in the given viewport
  };

  KvDbDatabase* getDatabase() const; // null for a manager that no drawing has created, or whose drawing is gone
  bool addReactor(KvDbLayerStateManagerReactor* reactor); // false if it is null or already registered
  bool removeReactor(KvDbLayerStateManagerReactor* reactor);

  // --- saving and restoring. These functions return eNoDatabase, eInvalidInput for an empty name, eKeyNotFound if
  // there is no such state, or the error that occurred.
  // Replaces a state of the same name, and its description. Also returns eInvalidInput for a name that begins with an
  // asterisk. With a viewport of a layout, saves the properties that the layers have there.
  KvResult saveLayerState(const KvString& name, LayerStateMask mask, const KvDbObjectId& viewport = KvDbObjectId());
  KvResult restoreLayerState(const KvString& name);
  // Without `mask`, the mask of the state is used. The current layer is restored in any case.
  KvResult restoreLayerState(const KvString& name, const KvDbObjectId& viewport, int restoreFlags = 0,
                             const LayerStateMask* mask = nullptr);
  KvResult deleteLayerState(const KvString& name);
  // Returns eKeyNotFound also if the new name is empty, begins with an asterisk or is in use.
  KvResult renameLayerState(const KvString& oldName, const KvString& newName);

  // --- queries
  KvDbObjectId layerStatesDictionaryId(bool create = false) const; // null if it does not exist
  bool hasLayerState(const KvString& name) const;
  // Appends the names in the order in which the states were added. `withDependent` includes the states of loaded xrefs.
  // Returns eNotInitialized if the drawing has never had a layer state.
  KvResult getLayerStateNames(KvArray<KvString>& names, bool withHidden = true, bool withDependent = true) const;
  // Returns eKeyNotFound if nothing has been restored, or if that state has been renamed or deleted.
  KvResult getLastRestoredLayerState(KvString& name, KvDbObjectId& record) const;
  // Returns the layers that the state contains or, if `invert` is true, appends those that it does not contain.
  KvResult getLayerStateLayers(KvArray<KvString>& layers, const KvString& name, bool invert = false) const;
  // Returns true if all layers of the state have the stored properties, and the current layer is the stored one.
  bool compareLayerStateToDb(const KvString& name, const KvDbObjectId& viewport = KvDbObjectId());
  bool isDependentLayerState(const KvString& name) const;     // whether it comes from a loaded xref
  bool layerStateHasViewportData(const KvString& name) const; // throws KvError_InvalidKey if there is no such state

  // --- editing. Return the code of KvError_InvalidKey if there is no such state, and eInvalidResBuf if the state lacks
  // the wanted value.
  KvResult setLayerStateMask(const KvString& name, LayerStateMask mask);
  KvResult getLayerStateMask(const KvString& name, LayerStateMask& mask) const;
  KvResult setLayerStateDescription(const KvString& name, const KvString& description);
  KvResult getLayerStateDescription(const KvString& name, KvString& description) const;
  // Return eUnknownState if there is no such state. Layers that the state contains already keep their stored
  // properties; those of other drawings are refused with eDifferentDatabase. Layers are only removed if the letter case
  // of their names is the same too.
  KvResult addLayerStateLayers(const KvString& name, const KvDbObjectIdArray& layers);
  KvResult removeLayerStateLayers(const KvString& name, const KvArray<KvString>& layers);

  // --- files and other drawings
  KvResult exportLayerState(const KvString& name, KvStreamBuf* stream) const;
  // Adds the state, and the layers that the drawing lacks, without restoring it. A state of that name is kept, and eOk
  // returned. Returns eBadTypedData if the stream contains no layer state.
  KvResult importLayerState(KvStreamBuf* stream);
  KvResult importLayerState(KvStreamBuf* stream, KvString& name);
  // Replaces a state of that name. Also copies the linetypes and plot styles that this drawing lacks.
  KvResult importLayerStateFromDb(const KvString& name, KvDbDatabase* source);

protected:
  explicit KvDbLayerStateManager(KvDbLayerStateManagerImpl* impl) : m_pImpl(impl) {}
  KvDbLayerStateManagerImpl* m_pImpl;
  friend class KvDbLayerStateManagerImpl;
};
using KvDbLayerStateManagerPtr = KvSmartPtr<KvDbLayerStateManager>;
