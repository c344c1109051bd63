/*
 * Keeps the list of reactors and delivers events to them. One object is registered for both kinds
 * of events, and RxEvents.def is expanded into its fire_ functions, which all go through deliver.
 * A process-wide count follows each change of a list, so that isAnybodyListening can answer
 * without a lock.
 */
#include "RxEventImpl.h"

#include "Module/ClassTable.h"
#include "KvRxDictionary.h"
#include "KvRxInit.h"

KV_DEFINE_ABSTRACT_CLASS(KvRxEventImpl, KvEditor);
KV_DEFINE_CLASS(KvEditorImpl, KvRxEventImpl, KvRxObjectImpl<KvEditorImpl>);

// A reactor added through kvrxEvent() therefore also hears what is fired through kvedEditor().
static void publishEvents() { // registers the same object under both names
  const KvSmartPtr<KvEditorImpl> events = KvEditorImpl::createObject();
  for (const KvChar* name : {L"KvEditor", L"KvRxEvent"}) kvrxSysRegistry()->putAt(KvString(name), events);
}
static void withdrawEvents() {
  for (const KvChar* name : {L"KvEditor", L"KvRxEvent"}) kvrxSysRegistry()->remove(KvString(name));
}
KV_DEFINE_STEP(ApplicationEvents, publishEvents, withdrawEvents);

std::atomic<int> KvRxEventImpl::s_numReactors{0};

// Reactors still listed go with the object, so they must leave the count as well.
KvRxEventImpl::~KvRxEventImpl() { s_numReactors -= static_cast<int>(m_reactors.length()); }

void KvRxEventImpl::addReactor(KvRxEventReactor* reactor) {
  KvMutexAutoLock lock(m_mutex);
  // A second entry for the same reactor would make it hear each event twice.
  if (!reactor || m_reactors.contains(reactor)) return;
  m_reactors.append(reactor);
  ++s_numReactors;
}

void KvRxEventImpl::removeReactor(KvRxEventReactor* reactor) {
  KvMutexAutoLock lock(m_mutex);
  const KvSmartPtr<KvRxEventReactor> kept(reactor); // delays the destructor until the list is consistent
  // Counts down only if the reactor was listed; otherwise the count would fall below the number of
  // reactors.
  if (m_reactors.remove(kept)) --s_numReactors;
}

// Iterates over a copy of the list, which keeps the reactors alive, and skips those that have been removed meanwhile.
template<class Reactor, class Call, class... Abort> void KvRxEventImpl::deliver(Call call, Abort... abort) {
  constexpr bool canAbort = sizeof...(Abort) > 0;
  // The lock is held throughout, so only a callback in this thread can change m_reactors
  // meanwhile.
  KvMutexAutoLock lock(m_mutex);
  const KvArray<KvSmartPtr<KvRxEventReactor>> listed = m_reactors;
  KvArray<KvRxEventReactor*> notified;
  // Also null for a reactor of another class: a plain KvRxEventReactor does not hear editor
  // events.
  const auto recipientFor = [this](KvRxEventReactor* reactor) {
    return m_reactors.contains(reactor) ? Reactor::cast(reactor) : KvSmartPtr<Reactor>();
  };
  try {
    for (KvRxEventReactor* reactor : listed) {
      const KvSmartPtr<Reactor> hears = recipientFor(reactor);
      if (!hears) continue;
      // Noted before the call, so that a reactor that throws gets the abort callback too.
      if (canAbort) notified.append(reactor);
      call(*hears);
    }
  } catch (...) {
    if constexpr (canAbort) {
      // Reactors removed since they heard the event get no abort. The pack holds at most one
      // callback.
      for (KvRxEventReactor* reactor : notified)
        if (const KvSmartPtr<Reactor> heard = recipientFor(reactor)) (abort(*heard), ...);
    }
    throw;
  }
}

// The abort callback is passed only if the entry has something after its arguments; otherwise
// deliver gets an empty pack and no list of notified reactors is kept.
#define KV_DELIVER(Reactor, Name, Parameters, Arguments, ...)                                                          \
  void KvRxEventImpl::fire_##Name Parameters {                                                                         \
    deliver<Reactor>([&](Reactor& reactor) {                                                                           \
      reactor.Name Arguments;                                                                                          \
    } __VA_OPT__(, [&](Reactor& reactor) { reactor.__VA_ARGS__; }));                                                   \
  }
#define KV_RX_EVENT(...) KV_DELIVER(KvRxEventReactor, __VA_ARGS__)
#define KV_EDITOR_EVENT(...) KV_DELIVER(KvEditorReactor, __VA_ARGS__)
#include "RxEvents.def"
