// The object that fires application events: which reactors are notified, and what happens if a reactor throws or
// changes the list of reactors.
#include "KvError.h"
#include "KvTestHost.h"
#include "RxEventImpl.h"
#include <functional>
#include <map>
#include <thread>

namespace {

using Log = std::vector<std::string>;

// Logs the name of each event and passes it to `then`.
template<class Base> struct Listener : Base {
  Log log;
  std::function<void(const std::string& event)> then;

  // Logs before calling `then`, so an event is in the log even if the callback throws.
  void heard(const char* event) {
    log.push_back(event);
    if (then) then(event);
  }
};

#pragma GCC diagnostic ignored "-Wunused-parameter"
// Makes an override that logs the event under its own name. The dots take up the further columns
// of the catalogue, which are not needed here.
#define KV_HEARD(Name, Parameters, ...)                                                                                \
  void Name Parameters override { heard(#Name); }
struct Listening : Listener<KvRxEventReactor> {
#define KV_RX_EVENT KV_HEARD
#include "RxEvents.def"
};
struct EditorListening : Listener<KvEditorReactor> {
#define KV_RX_EVENT KV_HEARD
// Takes the events for editors as well, so this listener overrides the whole catalogue and
// Listening just the general part.
#define KV_EDITOR_EVENT KV_HEARD
#include "RxEvents.def"
};

// Dummy arguments, which are only passed on.
alignas(16) char g_nowhere[256];
// References and pointers lead into the buffer and are not null, values are default-constructed.
// Nothing may look into the objects, since there are none.
template<class T> T anything() {
  if constexpr (std::is_reference_v<T>)
    return reinterpret_cast<T>(g_nowhere);
  else if constexpr (std::is_pointer_v<T>)
    return reinterpret_cast<T>(g_nowhere);
  else
    return T();
}
// The second argument is there just to deduce the parameter types A of the lambda. Each of them
// then gets its dummy when the returned function is called.
template<class F, class... A> std::function<void()> withAnything(F fire, void (F::*)(A...) const) {
  return [fire] { fire(anything<A>()...); };
}

struct Events : KvTestHost {
  KvSmartPtr<KvRxEventImpl> events = KvRxEventImpl::cast(KvEditorImpl::createObject());

  // Reactors are called in the order in which they are registered here, on which several tests
  // rely. The list holds a reference besides the one returned.
  template<class L> KvSmartPtr<L> listener(std::function<void(const std::string&)> then = nullptr) {
    KvSmartPtr<L> made = KvRxObjectImpl<L>::createObject();
    made->then = std::move(then);
    events->addReactor(made);
    return made;
  }
  // One entry for each event, in the order of the catalogue. The entries hold a plain pointer to
  // the event object, so they must not be called after `events` has let go of it.
  std::vector<std::pair<std::string, std::function<void()>>> all() {
    std::vector<std::pair<std::string, std::function<void()>>> list;
    const auto add = [&](const char* name, auto fire) {
      list.emplace_back(name, withAnything(fire, &decltype(fire)::operator()));
    };
#define KV_RX_EVENT(Name, Parameters, Arguments, ...)                                                                  \
  add(#Name, [e = events.get()] Parameters { e->fire_##Name Arguments; });
#define KV_EDITOR_EVENT KV_RX_EVENT
#include "RxEvents.def"
    return list;
  }
  void fire() { events->fire_databaseConstructed(nullptr); }
};

} // namespace

TEST_F(Events, everyReactorHearsItsShareOfTheCatalogue) {
  const auto everybody = listener<Listening>();
  const auto editor = listener<EditorListening>();
  Log fired;
  for (const auto& [name, fire] : all()) {
    fire();
    fired.push_back(name);
  }
  EXPECT_EQ(fired.size(), 77u);
  EXPECT_EQ(editor->log, fired);
  // The general events are the first 34 of the catalogue. Those for editors follow and must not
  // reach a plain reactor.
  EXPECT_EQ(everybody->log, Log(fired.begin(), fired.begin() + 34));
}

TEST_F(Events, aReactorThatThrowsCallsTheEventOff) {
  // What is fired after a reactor has thrown. An event that is not listed has no abort event and
  // is just cut short.
  const std::map<std::string, std::string> aborts = {{"beginSave", "abortSave"},
                                                     {"beginDxfIn", "abortDxfIn"},
                                                     {"beginDxfOut", "abortDxfOut"},
                                                     {"beginInsert", "abortInsert"},
                                                     {"otherInsert", "abortInsert"},
                                                     {"beginWblock", "abortWblock"},
                                                     {"otherWblock", "abortWblock"},
                                                     {"beginAttach", "abortAttach"},
                                                     {"otherAttach", "abortAttach"},
                                                     {"beginRestore", "abortRestore"},
                                                     {"beginQuit", "quitAborted"},
                                                     {"beginDeepCloneXlation", "abortDeepClone"},
                                                     {"xrefSubCommandStart", "xrefSubCommandAborted"},
                                                     {"xrefSubCommandEnd", "xrefSubCommandAborted"},
                                                     {"xrefSubCommandAborted", "xrefSubCommandAborted"}};
  std::string refused;
  const auto before = listener<EditorListening>();
  // Reads `refused` by reference, so the loop below chooses the event to throw at. For
  // xrefSubCommandAborted the name is also that of the abort, so it throws twice, and the logs
  // show the event twice.
  const auto thrower = listener<EditorListening>([&](const std::string& event) {
    if (event == refused) throw KvError(eNotImplemented);
  });
  const auto after = listener<EditorListening>();
  for (const auto& [name, fire] : all()) {
    refused = name;
    before->log.clear(), thrower->log.clear();
    EXPECT_THROW(fire(), KvError) << name;
    const auto abort = aborts.find(name);
    const Log expected = abort == aborts.end() ? Log{name} : Log{name, abort->second};
    EXPECT_EQ(before->log, expected);
    EXPECT_EQ(thrower->log, expected);
  }
  // Registered behind the thrower, so it hears neither the events nor their aborts: whoever was
  // not told of a beginning is not told of its end.
  EXPECT_EQ(after->log, Log());
}

TEST_F(Events, anAbortNamesTheDrawingAndPassesOverWhoHasLeft) {
  struct Saving : Listening {
    KvDbDatabase* aborted = nullptr;
    // Replaces the logging override to keep the argument. The pointer is a dummy and may be
    // compared but not followed.
    void abortSave(KvDbDatabase* db) override { aborted = db; }
  };
  KvDbDatabase* const drawing = anything<KvDbDatabase*>();
  const auto stays = listener<Saving>();
  const auto leaves = listener<Listening>();
  const auto thrower = listener<Listening>([&](const std::string& event) {
    // `leaves` has already heard beginSave when it is removed, yet must not get the abort. The
    // thrower hears the abort too and removes it again, which has no effect.
    events->removeReactor(leaves);
    if (event == "beginSave") throw 1;
  });
  EXPECT_THROW(events->fire_beginSave(drawing, L"a.dwg"), int);
  EXPECT_EQ(stays->aborted, drawing);
  EXPECT_EQ(leaves->log, (Log{"beginSave"}));
}

TEST_F(Events, aReactorIsListedOnce) {
  const auto one = listener<Listening>();
  events->addReactor(one);
  events->addReactor(nullptr);
  fire();
  EXPECT_EQ(one->log.size(), 1u);
  events->removeReactor(one);
  events->removeReactor(one);
  fire();
  EXPECT_EQ(one->log.size(), 1u);
  // The list has given its reference back and holds no second one from the repeated addReactor().
  EXPECT_EQ(one->numRefs(), 1);
}

TEST_F(Events, reactorsComeAndGoDuringAnEvent) {
  bool gone = false;
  struct Leaving : Listening {
    bool* gone = nullptr;
    ~Leaving() override { *gone = true; }
  };
  KvSmartPtr<Listening> added = KvRxObjectImpl<Listening>::createObject();
  auto leaving = listener<Leaving>();
  const auto removed = listener<Listening>();
  // Set before the listener can be destroyed, since the destructor writes through it.
  leaving->gone = &gone;
  // Keeps a plain pointer to itself, because a smart pointer in its own callback would keep the
  // listener alive for good.
  leaving->then = [&, self = leaving.get()](const std::string&) {
    events->removeReactor(self);
    events->removeReactor(removed);
    events->addReactor(added);
    EXPECT_FALSE(gone);
  };
  // Now the list holds the last reference, and the callback removes that one while it is running.
  // The event has to keep the listener alive until all reactors were called.
  leaving.release();
  const auto last = listener<Listening>([&](const std::string&) { EXPECT_FALSE(gone); });
  fire();
  EXPECT_TRUE(gone);
  EXPECT_EQ(last->log.size(), 1u);
  // Removed before its turn, so it is passed over. The added one has to wait for the next event.
  EXPECT_EQ(removed->log.size(), 0u);
  EXPECT_EQ(added->log.size(), 0u);
  // The callback expects the listener to be alive, which no longer holds for the second event.
  last->then = nullptr;
  fire();
  EXPECT_EQ(added->log.size(), 1u);
}

TEST_F(Events, aCallbackMayFireFurtherEvents) {
  const auto first = listener<Listening>([&](const std::string& event) {
    // The condition ends the recursion: the inner event is databaseConstructed and fires nothing
    // more.
    if (event == "beginSave") fire();
  });
  const auto second = listener<Listening>();
  events->fire_beginSave(nullptr, L"");
  EXPECT_EQ(first->log, (Log{"beginSave", "databaseConstructed"}));
  // The inner event runs to its end before the outer one goes on, so the second reactor hears them
  // in reverse.
  EXPECT_EQ(second->log, (Log{"databaseConstructed", "beginSave"}));
}

TEST_F(Events, anEditorReactorVetoesBySpeakingUp) {
  struct Guard : KvEditorReactor {
    using KvEditorReactor::xrefSubCommandStart;
    void xrefSubCommandStart(KvDbDatabase*, KvXrefSubCommand subCommand, const KvDbObjectIdArray&,
                             const KvArray<KvString>&, const KvArray<KvString>&) override {
      if (subCommand == kXrefDetach) throw KvError(eNotImplemented);
    }
  };
  // Not freed by counting references, so it has to be removed from the list before it goes out of
  // scope.
  KvStaticRxObject<Guard> guard;
  events->addReactor(&guard);
  for (KvXrefSubCommand subCommand : {kXrefLoad, kXrefDetach}) {
    bool veto = false;
    // With the `veto` argument the exception does not reach the caller but sets the flag. Loading
    // is let through and leaves it false.
    events->fire_xrefSubCommandStart(nullptr, subCommand, {}, {}, {}, veto);
    EXPECT_EQ(veto, subCommand == kXrefDetach);
  }
  events->removeReactor(&guard);
}

TEST_F(Events, threadsTakeTurns) {
  // Plain integers without a lock: the event object itself has to let one callback finish before
  // another thread's begins.
  int inside = 0, heard = 0;
  const auto counter = listener<Listening>([&](const std::string&) {
    EXPECT_EQ(++inside, 1);
    ++heard;
    --inside;
  });
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([this] {
      for (int n = 0; n < 200; ++n) {
        // Changes the list while other threads fire, so adding and removing are tested against
        // running events too.
        const KvSmartPtr<KvRxEventReactor> passerBy = KvRxObjectImpl<KvRxEventReactor>::createObject();
        events->addReactor(passerBy);
        fire();
        events->removeReactor(passerBy);
      }
    });
  for (std::thread& thread : threads) thread.join();
  // Four threads fire 200 events each. A lost one would lower the sum.
  EXPECT_EQ(heard, 800);
}

TEST_F(Events, theEventObjectLetsItsReactorsGoInSilence) {
  const auto one = listener<EditorListening>();
  EXPECT_EQ(one->numRefs(), 2);
  // Drops the event object while a reactor is still listed. It must give back its reference, from
  // 2 to 1, without firing anything.
  events.release();
  EXPECT_EQ(one->numRefs(), 1);
  EXPECT_EQ(one->log, Log());
}
