// KvHeaderVariables: the values of the simple header variables, with one member for each. These functions only read and
// store values. The setters of KvDbDatabase also check them, write undo records and notify reactors.
#pragma once

#include "CmColor.h"
#include "DbDatabase.h"
#include "DbDate.h"

class KvHeaderVariables {
public:
  KvHeaderVariables() { setDefaultVar(KvDb::kEnglish); }
  void setDefaultVar(KvDb::MeasurementValue measurement); // all values except kEnglish mean metric

#define KV_HDR(N, T, ...)                                                                                              \
  T get##N() const { return m_##N; }                                                                                   \
  void set##N(T value) { m_##N = std::move(value); }
#include "Variables/HeaderVariables.def"

private:
#define KV_HDR(N, T, ...) T m_##N{};
#include "Variables/HeaderVariables.def"
  friend class KvDbDatabase;
  friend class KvDbDatabaseImpl;
};
