// KvRxEventImpl: the event object for those who announce events. Every event of RxEvents.def has its operation
// fire_...:
//
//   if (KvSmartPtr<KvRxEventImpl> events = kvrxEvent()) events->fire_beginSave(db, fileName);
//
// What a reactor throws comes out of fire_...; reactors after it do not hear the event. Where the event has an abort
// callback, those who heard it get that first.
#pragma once

#include "Editor.h"
#include "KvThreads.h"
#include <atomic>

class KvRxEventImpl : public KvEditor {
public:
  KV_DECLARE_MEMBERS(KvRxEventImpl);
  ~KvRxEventImpl() override;
  void addReactor(KvRxEventReactor* reactor) override;
  void removeReactor(KvRxEventReactor* reactor) override;
  // For events that are frequent: false when there is no reactor in the whole process, at the cost of a look.
  static bool isAnybodyListening() { return s_numReactors.load(std::memory_order_relaxed) != 0; }

#define KV_RX_EVENT(Name, Parameters, ...) void fire_##Name Parameters;
#define KV_EDITOR_EVENT KV_RX_EVENT
#include "RxEvents.def"

private:
  template<class Reactor, class Call, class... Abort> void deliver(Call call, Abort... abort);

  KvArray<KvSmartPtr<KvRxEventReactor>> m_reactors;
  static std::atomic<int> s_numReactors;
  KvMutex m_mutex; // held while callbacks run; a lock that a reactor takes comes after it
};

class KvEditorImpl : public KvRxEventImpl {
public:
  KV_DECLARE_MEMBERS(KvEditorImpl);
};
