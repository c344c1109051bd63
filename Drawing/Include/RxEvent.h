// KvRxEvent: the one object that announces what concerns the whole application: drawings opened, saved, inserted into
// each other, external references, changed variables. Whoever wants to hear derives a reactor, overrides callbacks and
// registers it:
//
//   class Diary : public KvRxEventReactor {
//     void databaseConstructed(KvDbDatabase* db) override;
//   };
//   kvrxEvent()->addReactor(diary);
//
// Callbacks run one at a time, in the order of registration. Inside a callback reactors may come and go and further
// events be fired. RxEvents.def lists all events; RxEventImpl.h is for those who announce them.
#pragma once

#include "DbObject.h"

class KvDbIdMapping;
class KvGeMatrix3d;
class KvGePoint3d;

// What is done to external references. Other numbers belong to the host that announces them.
enum KvXrefSubCommand : int { kXrefLoad = 0, kXrefBind = 1, kXrefDetach = 2, kXrefUnload = 7 };

// Hears the events that are for everybody. No callback does anything here.
class KvRxEventReactor : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvRxEventReactor);
#define KV_RX_EVENT(Name, Parameters, ...) virtual void Name Parameters;
#include "RxEvents.def"
};

class KvRxEvent : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvRxEvent);
  virtual void addReactor(KvRxEventReactor* reactor) = 0; // held until it is removed; null and known ones are ignored
  virtual void removeReactor(KvRxEventReactor* reactor) = 0; // hears nothing from now on; unknown ones are ignored
};

KvSmartPtr<KvRxEvent> kvrxEvent(); // null while the library is stopped
