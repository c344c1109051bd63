/*
 * Gives access to the registered event objects and supplies the default behaviour of reactors.
 * RxEvents.def is expanded here into an empty function for each event, so a reactor overrides only
 * those it wants to hear.
 */
#include "Editor.h"

#include "Module/ClassTable.h"
#include "KvError.h"
#include "KvRxDictionary.h"

KV_DEFINE_ABSTRACT_CLASS(KvRxEvent, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvEditor, KvRxEvent);
KV_DEFINE_ABSTRACT_CLASS(KvRxEventReactor, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvEditorReactor, KvRxEventReactor);

namespace {

// Null if there is no registry or no entry for the key, so users of the two functions below must
// test their result.
KvRxObjectPtr registered(const KvChar* key) {
  const KvSmartPtr<KvRxDictionary> registry = kvrxSysRegistry();
  return registry.isNull() ? KvRxObjectPtr() : registry->getAt(KvString(key));
}

} // namespace

KvSmartPtr<KvRxEvent> kvrxEvent() { return KvRxEvent::cast(registered(L"KvRxEvent")); }
KvSmartPtr<KvEditor> kvedEditor() { return KvEditor::cast(registered(L"KvEditor")); }

// Turns a KvError from the overload without veto into a veto. Other exceptions pass through, and
// without an error veto keeps the value the caller gave it.
void KvEditorReactor::xrefSubCommandStart(KvDbDatabase* host, KvXrefSubCommand subCommand,
                                          const KvDbObjectIdArray& blockIds, const KvArray<KvString>& names,
                                          const KvArray<KvString>& paths, bool& veto) {
  try {
    xrefSubCommandStart(host, subCommand, blockIds, names, paths);
  } catch (const KvError&) {
    veto = true;
  }
}

#pragma GCC diagnostic ignored "-Wunused-parameter" // for the empty default implementations
// The arguments and abort callback of an entry are not needed here and fall into the unused
// variable part.
#define KV_RX_EVENT(Name, Parameters, ...)                                                                             \
  void KvRxEventReactor::Name Parameters {}
#define KV_EDITOR_EVENT(Name, Parameters, ...)                                                                         \
  void KvEditorReactor::Name Parameters {}
#include "RxEvents.def"
