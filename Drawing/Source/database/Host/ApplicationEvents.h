// Sending events to the application's reactors:
//
//   kvdbNotifyReactors([&](KvRxEventImpl& events) { events.fire_endDeepClone(idMap); });
#pragma once

#include "KvFirstException.h"
#include "RxEventImpl.h"

template<class Fire> void kvdbNotifyReactors(Fire fire) {
  if (const KvSmartPtr<KvRxEventImpl> events = kvrxEvent()) fire(*events);
}

// For several notifications that must all be sent: keeps the first exception of a reactor in `thrown`.
template<class Fire> void kvdbNotifyReactors(KvFirstException& thrown, Fire fire) {
  thrown.attempt([&] { kvdbNotifyReactors(fire); });
}

// For notifications of a failure: exceptions of reactors are ignored, so that they do not hide the original one.
template<class Fire> void kvdbNotifyReactorsNoThrow(Fire fire) {
  KvFirstException ignored;
  kvdbNotifyReactors(ignored, fire);
}
