// KvDbWorkerReading: while one lives, its thread is one of several that read objects from a file, and reads a single
// object. Meanwhile it can neither open other objects nor reach the application. If the object needs either, it must be
// read again by the thread that has started the load.
#pragma once

class KvDbWorkerReading {
public:
  KvDbWorkerReading();
  ~KvDbWorkerReading();
  KvDbWorkerReading(const KvDbWorkerReading&) = delete;
  KvDbWorkerReading& operator=(const KvDbWorkerReading&) = delete;

  bool hasBeenRefused() const { return m_hasBeenRefused; }
  // Returns true in such a thread, and remembers it for hasBeenRefused.
  static bool refuse();

private:
  bool m_hasBeenRefused = false;
};
