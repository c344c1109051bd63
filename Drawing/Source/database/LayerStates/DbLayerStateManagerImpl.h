#pragma once

#include "DbLayerStateManager.h"
#include "KvError.h"
#include <functional>
#include <map>

class KvDbXrecord;

class KvDbLayerStateManagerImpl {
public:
  static KvDbLayerStateManagerImpl* getImpl(const KvDbLayerStateManager* manager) { return manager->m_pImpl; }
  template<class... Parameters, class... Arguments>
  void notify(void (KvDbLayerStateManagerReactor::*event)(Parameters...), const Arguments&... arguments) const {
    for (KvUInt32 i = 0; i < reactors.size(); ++i) {
      const KvSmartPtr<KvDbLayerStateManagerReactor> reactor = reactors[i]; // it may remove itself
      (reactor.get()->*event)(arguments...);
    }
  }

  // Like KvDbLayerStateManager::deleteLayerState, but named views keep the name, for a state that is replaced.
  // `whenErased` makes further changes in the same transaction.
  KvResult deleteState(const KvString& name, const std::function<void()>& whenErased = {});

  KvArray<KvSmartPtr<KvDbLayerStateManagerReactor>> reactors;
  KvDbDatabase* database = nullptr; // not owned
  KvString lastRestored;
};

// A dictionary would replace a name that begins with an asterisk by a numbered one.
inline bool kvdbIsLayerStateName(const KvString& name) { return !name.isEmpty() && name[0] != L'*'; }
KvDbObjectId kvdbLayerStateId(const KvDbDatabase* database, const KvString& name); // null if there is none
// The same for a state that will be changed. If it comes from an xref, the change would be lost with the xref.
// Therefore replaces it by a copy that belongs to the drawing.
KvDbObjectId kvdbLayerStateIdForChange(KvDbDatabase* database, const KvString& name);
KvSmartPtr<KvDbXrecord> kvdbCreateLayerState(KvDbDatabase* database, const KvString& name); // or opens the existing one
KvResult kvdbEraseLayerState(const KvDbObjectId& state); // its name is free at once, also within a transaction
// Named views refer to their layer state by its name. Call this in the same transaction as the change of names. The map
// contains the new names by the old ones; a view has no layer state afterwards if its new name is empty.
using KvLayerStateNames = std::map<KvString, KvString, KvString::lessnocase>;
void kvdbRenameLayerStatesInViews(KvDbDatabase* database, const KvLayerStateNames& newNames);

// Runs `work`, and returns the code of a KvError that it throws.
template<class Work> KvResult kvdbResultOf(Work work) {
  try {
    work();
  } catch (const KvError& error) {
    return error.code();
  }
  return eOk;
}
