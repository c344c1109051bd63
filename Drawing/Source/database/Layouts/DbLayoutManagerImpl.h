// Notifies the reactors of the layout manager:
//
//   KvDbLayoutManagerImpl::fire(database, &KvDbLayoutManagerReactor::layoutCreated, name, id);
#pragma once

#include "DbLayoutManager.h"
#include <functional>

class KvDbLayoutManagerImpl {
public:
  template<class Event, class... Args>
  static void fire(const KvDbDatabase* database, Event event, const Args&... args) {
    tell(database, [&](KvDbLayoutManagerReactor* reactor) { (reactor->*event)(args...); });
  }

private:
  using Notice = std::function<void(KvDbLayoutManagerReactor*)>;
  static void tell(const KvDbDatabase* database, const Notice& notice);
  static void tell(KvDbLayoutManager* manager, const Notice& notice); // skips reactors that have been removed meanwhile
  friend class KvDbLayoutManager;
};
