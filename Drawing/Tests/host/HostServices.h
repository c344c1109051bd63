// What a host's services heard and were given, for tests of them.
#pragma once

#include "DbHostAppServices.h"
#include "KvTestHost.h"

struct HostServices : KvDbHostAppServices {
  std::vector<std::pair<std::string, KvString>> warnings; // group, text
  KvString acad;

  using KvDbHostAppServices::warning;
  void warning(const char* group, const KvString& text) override { warnings.emplace_back(group ? group : "", text); }
  KvResult getEnv(const KvString& name, KvString& value) override {
    if (name != L"ACAD" || acad.isEmpty()) return eInvalidInput;
    value = acad;
    return eOk;
  }
};

struct Host : KvTestHost {
  using KvTestHost::KvTestHost;
  KvStaticRxObject<HostServices> services;
};
