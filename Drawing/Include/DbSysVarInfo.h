// KvSysVarInfo: access to a system variable by its name. The entries of all variables are in one dictionary of the
// system registry. A settings dialog, for example, can list them and show their values as users know them:
//
//   const KvSmartPtr<KvRxDictionary> variables = kvrxSysRegistry()->getAt(KVDB_SYSVARDICT);
//   const KvSysVarInfoPtr layer = KvSysVarInfo::of(variables->getAt(L"CLAYER"));
//   const KvResBufPtr value = KvResBuf::newRb(KvResBuf::kRtString, L"Walls");
//   layer->hook(drawing, value, KvSysVarInfo::kInward);   // converts the name to the layer's handle
//   layer->setter(drawing, value);
#pragma once

#include "KvRxDictionary.h"
#include "ResBuf.h"

inline constexpr KvChar KVDB_SYSVARDICT[] = L"KVDB_SYSVARDICT"; // contains KvSysVarInfo only; keys in upper case
inline constexpr KvChar KVDB_SETVARDICT[] = L"KVDB_SETVARDICT"; // initially empty; for use by other modules

class KvSysVarInfo : public KvRxObject {
public:
  static KvSmartPtr<KvSysVarInfo> of(KvRxObject* entry) { return dynamic_cast<KvSysVarInfo*>(entry); }

  // Equivalent to KvDbDatabase::getSysVar and setSysVar. If `database` is null, the getter returns null and the setter
  // does nothing.
  KvResBufPtr (*getter)(const KvDbDatabase* database) = nullptr;
  void (*setter)(KvDbDatabase* database, const KvResBuf* value) = nullptr; // null if the variable is read-only

  // Converts a value in place from the form that getter and setter use to the form that users see (kOutward), or back
  // (kInward). For users, a switch or a byte is a 16-bit integer; an object, a colour, a code page or a character is a
  // string. Null if both forms are the same. Every result of kOutward is accepted by kInward, except those of read-only
  // variables, and the empty text for a record or character that is missing but required. If the function throws,
  // for example eInvalidInput for an unknown name, the value is unchanged. Objects that the conversion has to create,
  // such as the block of an arrowhead, are not recorded for undo and do not clear the redo history.
  enum Direction : int { kOutward = 0, kInward = 1 };
  using Hook = void (*)(KvDbDatabase* database, KvResBuf* value, int direction);
  Hook hook = nullptr;
};
using KvSysVarInfoPtr = KvSmartPtr<KvSysVarInfo>;
