/*
 * A thread-local pointer leads the static refuse() to its thread's reading; without one, it
 * returns false.
 */
#include "WorkerReading.h"

namespace {
thread_local KvDbWorkerReading* t_reading = nullptr;
}

KvDbWorkerReading::KvDbWorkerReading() { t_reading = this; }
KvDbWorkerReading::~KvDbWorkerReading() { t_reading = nullptr; }

bool KvDbWorkerReading::refuse() {
  if (!t_reading) return false;
  t_reading->m_hasBeenRefused = true;
  return true;
}
