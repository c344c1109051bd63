// KvEditor: the application's event object, seen by an editor. KvEditorReactor hears the events of the editor as well
// as those for everybody.
#pragma once

#include "RxEvent.h"

class KvEditorReactor : public KvRxEventReactor {
public:
  KV_DECLARE_MEMBERS(KvEditorReactor);
  // Calls the form without the flag and turns a KvError that it throws into a veto.
  void xrefSubCommandStart(KvDbDatabase* host, KvXrefSubCommand subCommand, const KvDbObjectIdArray& blockIds,
                           const KvArray<KvString>& names, const KvArray<KvString>& paths, bool& veto) override;
#define KV_EDITOR_EVENT(Name, Parameters, ...) virtual void Name Parameters;
#include "RxEvents.def"
};

class KvEditor : public KvRxEvent {
public:
  KV_DECLARE_MEMBERS(KvEditor);
};

KvSmartPtr<KvEditor> kvedEditor(); // the object of kvrxEvent()
