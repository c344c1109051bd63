// A stub and its factory for tests, which records the order in which stubs are released and freed.
#pragma once

#include "KvDbStub.h"
#include <functional>

struct TestStub : KvDbStub {
  TestStub(KvRxObject* database, const KvDbHandle& handle) : KvDbStub(database, handle) {}
};

class TestFactory : public KvDbStubFactory {
public:
  std::function<void(const char* what, KvDbStub*)> heard = [](const char*, KvDbStub*) {};
  bool empty = false;

  KvDbStub* createStub(KvRxObject* database, const KvDbHandle& handle) override {
    return empty ? nullptr : new TestStub(database, handle);
  }
  void releaseObject(KvDbStub* stub) override { heard("release", stub); }
  void freeStub(KvDbStub* stub) override {
    heard("free", stub);
    delete static_cast<TestStub*>(stub);
  }
};
