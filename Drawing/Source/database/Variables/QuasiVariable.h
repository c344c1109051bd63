// Quasi-variables have no value of their own: it is stored in a view, a layout, a style or other variables. A
// quasi-variable that can be set is added with enterQuasi. If its source (ByName.h) rejects values, it does so in
//   static void check(KvDbDatabase*, const KvChar* name, const T&);
// so that no reactor is notified and nothing is recorded for a rejected value.
#pragma once

#include "ByName.h"
#include "SysVarValidator.h"
#include <functional>

void kvdbRegisterQuasiVars();

namespace KvByName {

void registerViewVars();
void registerDrawingVars();
void registerFrameVars();
void registerVisualStyleVars();

// Calls `change` between the notifications of the variable, and their undo records.
void changeQuasi(KvDbDatabase* database, const KvChar* name, const std::function<void()>& change);

template<Name name, class Source> struct Quasi : Source {
  static void set(KvDbDatabase* database, const ValueOf<Source>& value) {
    if (Source::get(database) == value) return;
    if constexpr (requires { Source::check(database, name.text, value); }) Source::check(database, name.text, value);
    changeQuasi(database, name.text, [&] { Source::set(database, value); }); // the changed objects are recorded
  }
};

template<Name name, class Travels, class Source> void enterQuasi() { enter<name, Travels, Quasi<name, Source>>(); }

template<int min, int max, class Source> struct InRange : Source {
  static void check(KvDbDatabase* database, const KvChar* name, int value) {
    KvSysVarValidator<int>(database, name, value).validateRange(min, max);
    if constexpr (requires { Source::check(database, name, value); }) Source::check(database, name, value);
  }
};

} // namespace KvByName
