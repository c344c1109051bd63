// KvSysVarInfo: what stands behind the name of a system variable. The entries of all variables are in one dictionary of
// the system registry, which is how a settings window lists them and shows their values as users know them:
//
//   const KvSmartPtr<KvRxDictionary> variables = kvrxSysRegistry()->getAt(KVDB_SYSVARDICT);
//   const KvSysVarInfoPtr layer = KvSysVarInfo::of(variables->getAt(L"CLAYER"));
//   const KvResBufPtr value = KvResBuf::newRb(KvResBuf::kRtString, L"Walls");
//   layer->hook(drawing, value, KvSysVarInfo::kInward);   // now the layer's handle
//   layer->setter(drawing, value);
#pragma once

#include "KvRxDictionary.h"
#include "ResBuf.h"

inline constexpr KvChar KVDB_SYSVARDICT[] = L"KVDB_SYSVARDICT"; // keys in upper case; holds nothing but entries
inline constexpr KvChar KVDB_SETVARDICT[] = L"KVDB_SETVARDICT"; // empty, for other modules

class KvSysVarInfo : public KvRxObject {
public:
  static KvSmartPtr<KvSysVarInfo> of(KvRxObject* entry) { return dynamic_cast<KvSysVarInfo*>(entry); } // or null

  // As getSysVar and setSysVar of the drawing. Without one the getter answers null and the setter does nothing.
  KvResBufPtr (*getter)(const KvDbDatabase* database) = nullptr;
  void (*setter)(KvDbDatabase* database, const KvResBuf* value) = nullptr; // null: it can only be read

  // Rewrites a value from the form that getter and setter use to one that users read, and back: a 16-bit number for a
  // switch or a byte, a text for an object, a colour, a code page or a character. Null where the two are the same.
  // It takes back whatever it writes; when it throws (eInvalidInput for a name that is unknown) the value is as it was.
  // What it has to make first, an arrowhead say, is neither undone nor the end of redo.
  enum Direction : int { kOutward = 0, kInward = 1 };
  using Hook = void (*)(KvDbDatabase* database, KvResBuf* value, int direction);
  Hook hook = nullptr;
};
using KvSysVarInfoPtr = KvSmartPtr<KvSysVarInfo>;
