// KvEditor: the event object of the application, for editors. It is the same object as that of kvrxEvent(). Reactors
// derived from KvEditorReactor receive the events of the editor in addition to the general ones.
#pragma once

#include "RxEvent.h"

class KvEditorReactor : public KvRxEventReactor {
public:
  KV_DECLARE_MEMBERS(KvEditorReactor);
  // Calls the overload without `veto`, and sets `veto` to true if that throws a KvError.
  void xrefSubCommandStart(KvDbDatabase* host, KvXrefSubCommand subCommand, const KvDbObjectIdArray& blockIds,
                           const KvArray<KvString>& names, const KvArray<KvString>& paths, bool& veto) override;
#define KV_EDITOR_EVENT(Name, Parameters, ...) virtual void Name Parameters;
#include "RxEvents.def"
};

class KvEditor : public KvRxEvent {
public:
  KV_DECLARE_MEMBERS(KvEditor);
};

KvSmartPtr<KvEditor> kvedEditor(); // null while the library is stopped
