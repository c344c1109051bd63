// KvRxEventImpl: fires application events. There is a function fire_... for each event in RxEvents.def:
//
//   if (KvSmartPtr<KvRxEventImpl> events = kvrxEvent()) events->fire_beginSave(db, fileName);
//
// If a reactor throws, fire_... throws the same error, and the remaining reactors are not notified. If the event has an
// abort callback, it is called first for the reactors that have been notified.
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
  // For frequent events: a fast check whether there are any reactors in the process.
  static bool hasListeners() { return s_numReactors.load(std::memory_order_relaxed) != 0; }

#define KV_RX_EVENT(Name, Parameters, ...) void fire_##Name Parameters;
#define KV_EDITOR_EVENT KV_RX_EVENT
#include "RxEvents.def"

private:
  template<class Reactor, class Call, class... Abort> void deliver(Call call, Abort... abort);

  KvArray<KvSmartPtr<KvRxEventReactor>> m_reactors;
  static std::atomic<int> s_numReactors;
  KvMutex m_mutex; // held during callbacks; reactors may lock others within it, but not the reverse
};

class KvEditorImpl : public KvRxEventImpl {
public:
  KV_DECLARE_MEMBERS(KvEditorImpl);
};
