// KvHeaderVariables: the values of the plain header variables, one member each. These accessors only read and store;
// the setters of KvDbDatabase check, record and announce.
#pragma once

#include "CmColor.h"
#include "DbDatabase.h"
#include "DbDate.h"

class KvHeaderVariables {
public:
  KvHeaderVariables() { setDefaultVar(KvDb::kEnglish); }
  void setDefaultVar(KvDb::MeasurementValue measurement); // every value but kEnglish counts as metric

#define KV_HDR(N, T, ...)                                                                                              \
  T get##N() const { return m_##N; }                                                                                   \
  void set##N(T value) { m_##N = std::move(value); }
#include "Variables/HeaderVariables.def"

private:
#define KV_HDR(N, T, ...) T m_##N{};
#include "Variables/HeaderVariables.def"
  friend class KvDbDatabase;
};
