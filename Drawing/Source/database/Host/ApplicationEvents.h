// Sending events to the application's reactors:
//
//   kvdbTell([&](KvRxEventImpl& events) { events.fire_endDeepClone(idMap); });
#pragma once

#include "KvFirstException.h"
#include "RxEventImpl.h"

template<class Fire> void kvdbTell(Fire fire) {
  if (const KvSmartPtr<KvRxEventImpl> events = kvrxEvent()) fire(*events);
}

// For several notifications that must all be sent: keeps the first exception of a reactor in `thrown`.
template<class Fire> void kvdbTell(KvFirstException& thrown, Fire fire) {
  thrown.attempt([&] { kvdbTell(fire); });
}

// For notifications of a failure: exceptions of reactors are ignored, so that they do not hide the original one.
template<class Fire> void kvdbTellQuietly(Fire fire) {
  KvFirstException ignored;
  kvdbTell(ignored, fire);
}
