#pragma once

#include "KvError.h"

// The result code of what `call` throws; eOk when it throws nothing.
template<class Call> KvResult errorCodeOf(Call call) {
  try {
    call();
    return eOk;
  } catch (const KvError& error) {
    return error.code();
  }
}
