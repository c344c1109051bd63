// KvRxEvent: the global event object of the application. It notifies its reactors when drawings are opened, saved or
// inserted into each other, and of operations on xrefs, changes of system variables and similar events. To receive
// notifications, derive a reactor, override its callbacks and register it:
//
//   class Diary : public KvRxEventReactor {
//     void databaseConstructed(KvDbDatabase* db) override;
//   };
//   kvrxEvent()->addReactor(diary);
//
// Reactors are called one at a time, also if several threads fire events, in the order of registration. A callback may
// add and remove reactors and fire further events. RxEvents.def lists all events.
#pragma once

#include "DbObject.h"

class KvDbIdMapping;
class KvGeMatrix3d;
class KvGePoint3d;

// Operations on xrefs. Applications may use other values for operations of their own.
enum KvXrefSubCommand : int { kXrefLoad = 0, kXrefBind = 1, kXrefDetach = 2, kXrefUnload = 7 };

// Base class of reactors. The callbacks of this class do nothing.
class KvRxEventReactor : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvRxEventReactor);
#define KV_RX_EVENT(Name, Parameters, ...) virtual void Name Parameters;
#include "RxEvents.def"
};

class KvRxEvent : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvRxEvent);
  // Registers a reactor and keeps it alive until it is removed. Does nothing if it is null or already registered.
  virtual void addReactor(KvRxEventReactor* reactor) = 0;
  virtual void removeReactor(KvRxEventReactor* reactor) = 0; // does nothing if the reactor is not registered
};

KvSmartPtr<KvRxEvent> kvrxEvent(); // null while the library is stopped
