// The application services for tests. They record warnings, and can keep undo steps in memory.
#pragma once

#include "DbHostAppServices.h"
#include "DbUndoController.h"
#include "KvRxArrayIterator.h"
#include "KvStreamBuf.h"
#include "KvTestHost.h"
#include <deque>

// Undo steps form a bounded stack: pushData copies bytes out of the stream, and popData writes the
// newest step back and returns its option. HostServices creates a new stack at each request while
// stepsKept is not 0, and otherwise leaves the choice to its base class. Host holds the services
// as a member, so they are built after the base fixture has started the library and destroyed
// before it stops.
class StepsInMemory : public KvDbUndoController { // keeps the newest undo steps
public:
  explicit StepsInMemory(size_t limit) : m_limit(limit) {}
  void pushData(KvStreamBuf* stream, KvInt64 length, int option) override {
    // Thrown before anything is read or stored, so the steps kept so far stay as they are.
    if (isFull) throw KvError(eWriteFailed);
    std::vector<KvUInt8> bytes(static_cast<size_t>(length));
    stream->getBytes(bytes.data(), static_cast<KvUInt32>(length));
    m_steps.push_back({std::move(bytes), option});
    // With a limit of 2, pushing A, B and C leaves B and C.
    if (m_steps.size() > m_limit) m_steps.pop_front();
  }
  bool hasData() const override { return !m_steps.empty(); }
  int popData(KvStreamBuf* stream) override {
    // There must be a step, which hasData() tells.
    const Step& step = m_steps.back();
    stream->putBytes(step.bytes.data(), static_cast<KvUInt32>(step.bytes.size())); // may throw
    const int option = step.option;
    // Removed only once putBytes has succeeded, so a stream that throws does not cost the step.
    // The option is copied before, because `step` refers into the deque.
    m_steps.pop_back();
    return option;
  }
  KvSmartPtr<KvRxIterator> newRecordIterator() const override {
    KvArray<KvRxObjectPtr> records;
    for (auto step = m_steps.rbegin(); step != m_steps.rend(); ++step)
      records.append(KvRxObjectImpl<Record>::createObject(step->option));
    return KvRxObjectImpl<KvRxArrayIterator, KvRxIterator>::createObject(records);
  }
  void clearData() override { m_steps.clear(); }
  size_t newestSize() const { return m_steps.back().bytes.size(); }
  // Shared by all controllers, so it stays set for later tests until it is cleared.
  static inline bool isFull = false; // simulates a full disk

private:
  struct Record : KvDbUndoControllerRecord {
    explicit Record(int option) : m_option(option) {}
    int option() const override { return m_option; }
    int m_option;
  };
  struct Step {
    std::vector<KvUInt8> bytes;
    int option;
  };
  std::deque<Step> m_steps;
  size_t m_limit;
};

struct HostServices : KvDbHostAppServices {
  std::vector<std::pair<std::string, KvString>> warnings; // group, text
  KvString acad;
  size_t stepsKept = 0; // for drawings that are created from now on; 0 means no undo controller

  using KvDbHostAppServices::warning;
  void warning(const char* group, const KvString& text) override { warnings.emplace_back(group ? group : "", text); }
  KvResult getEnv(const KvString& name, KvString& value) override {
    if (name != L"ACAD" || acad.isEmpty()) return eInvalidInput;
    value = acad;
    return eOk;
  }
  KvSmartPtr<KvDbUndoController> newUndoController() override {
    if (stepsKept == 0) return KvDbHostAppServices::newUndoController();
    return KvRxObjectImpl<StepsInMemory, KvDbUndoController>::createObject(stepsKept);
  }
};

struct Host : KvTestHost {
  using KvTestHost::KvTestHost;
  KvStaticRxObject<HostServices> services;
};
