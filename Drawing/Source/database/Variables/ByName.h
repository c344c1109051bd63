// How a variable gets its entry in the dictionary of names:
//
//   enter<L"LTSCALE", Real, Source>();
//
// The second argument is the form in which result buffers contain the value. The source is a class with
//   static T get(const KvDbDatabase*);
//   static void set(KvDbDatabase*, T);                  unless the variable is read-only
//   static KvResBufPtr buffer(const KvDbDatabase*);     if the form is not sufficient; replaces `get` if there is no
//   `set`
#pragma once

#include "SysVarHooks.h"
#include "VarValRef.h"
#include <algorithm>

// Creating and deleting the dictionary, and the functions that fill it.
void kvdbInitSysVars();
void kvdbUninitSysVars();
void kvdbRegisterDimensionVars();
void kvdbRegisterHeaderVars();
void kvdbRegisterApplicationVars();

namespace KvByName {

// --- forms, as in the column ByName of the tables of variables

template<class Stored, auto filler, KvSysVarInfo::Hook ownHook = nullptr> struct Form {
  static constexpr KvSysVarInfo::Hook hook = ownHook;
  template<class T> static KvResBufPtr buffer(const T& value) {
    KvResBufPtr filled = KvResBuf::newRb();
    filler(static_cast<Stored>(value), filled);
    return filled;
  }
};
template<int code> struct Coded { // a result buffer with this code
  static constexpr KvSysVarInfo::Hook hook = nullptr;
  template<class T> static KvResBufPtr buffer(const T& value) { return KvResBuf::newRb(code, value); }
};
template<KvSysVarInfo::Hook hook> using Object = Form<KvDbObjectId, KvDbObjectId_to_resbuf, hook>;

void fillWithScaleName(const KvDbAnnotationScalePtr& scale, KvResBuf* buffer);

struct NoName; // for variables without an entry, and for quasi-variables
using Int = Form<KvInt16, KvInt16_to_resbuf>;
using Bool = Form<bool, bool_to_resbuf, map_type_KVTBOOL>;
using Byte = Form<KvInt8, KvInt8_to_resbuf, map_type_KVTUINT8>;
using Long = Form<KvInt32, KvInt32_to_resbuf>;
using Int64 = Form<KvInt64, KvInt64_to_resbuf>;
using Char = Form<KvInt16, KvInt16_to_resbuf, map_type_KVTCHAR>;
using CodePage = Form<KvCodePageId, KvCodePageId_to_resbuf, map_type_KVTCODEPAGE>;
using Real = Form<double, double_to_resbuf>;
using Angle = Form<double, angle_to_resbuf>;
using Text = Form<const KvString&, KvString_to_resbuf>;
using Point = Form<const KvGePoint2d&, KvGePoint2d_to_resbuf>;
using Color = Form<const KvCmColor&, KvCmColor_to_resbuf, map_type_KVTCOLOR>;
using Transparency = Form<const KvCmTransparency&, KvCmTransparency_to_resbuf>;
using Date = Form<const KvDbDate&, KvDbDate_to_resbuf>;
using Scale = Form<const KvDbAnnotationScalePtr&, fillWithScaleName>;
using Arrow = Object<map_type_KVTARROWID>;
using Layer = Object<map_type_KVTLAYERID>;
using Linetype = Object<map_type_KVTLINETYPEID>;
using TextStyle = Object<map_type_KVTTEXTSTYLEID>;
using DimStyle = Object<map_type_KVTDIMSTYLEID>;
using Ucs = Object<map_type_KVTUCSID>;
using MLineStyle = Object<map_type_KVTMLSTYLEID>;
using Material = Object<map_type_KVTMATERIALID>;
using VisualStyle = Object<map_type_KVTVISUALSTYLEID>;
using TableStyle = Object<map_type_KVTTABLESTYLEID>;
using MLeaderStyle = Object<map_type_KVTMLEADERSTYLEID>;
using DetailStyle = Object<map_type_KVTDETAILVIEWSTYLEID>;
using SectionStyle = Object<map_type_KVTSECTIONVIEWSTYLEID>;

// --- sources

template<class Source> using ValueOf = decltype(Source::get(nullptr));

template<auto getter, auto setter = nullptr> struct Member { // a member function of the database
  static auto get(const KvDbDatabase* database) { return (database->*getter)(); }
  template<class T>
  static void set(KvDbDatabase* database, T value) requires(!std::is_null_pointer_v<decltype(setter)>) {
    (database->*setter)(std::move(value));
  }
};

template<auto function> struct Computed {
  static auto get(const KvDbDatabase* database) { return function(database); }
};

// --- adding entries

// a string as a template argument, since the functions of an entry have no other way to get it
template<size_t size> struct Name {
  constexpr Name(const KvChar (&name)[size]) { std::copy_n(name, size, text); }
  KvChar text[size];
};

KvSysVarInfo& newEntry(const KvChar* name, KvSysVarInfo::Hook hook);
KvSysVarInfo& entryNamed(const KvChar* name); // only while the dictionary is being filled

template<Name name, class Travels, class Source> void enter() {
  if constexpr (!std::is_same_v<Travels, NoName>) {
    KvSysVarInfo& entry = newEntry(name.text, Travels::hook);
    entry.getter = [](const KvDbDatabase* database) -> KvResBufPtr {
      if (!database) return nullptr;
      if constexpr (requires { Source::buffer(database); })
        return Source::buffer(database);
      else
        return Travels::buffer(Source::get(database));
    };
    if constexpr (requires { Source::set(nullptr, Source::get(nullptr)); })
      entry.setter = [](KvDbDatabase* database, const KvResBuf* buffer) {
        if (!database) return;
        ValueOf<Source> value = KvVarValRef(buffer, database, name.text);
        Source::set(database, std::move(value));
      };
  }
}

} // namespace KvByName
