/*
 * Converts the value of a system variable, in place in its result buffer, between the form that
 * the drawing stores and the number or text that a caller sees. The direction kInward leads from
 * the caller's form to the stored one, and any other direction leads back. Hooks for objects first
 * find the table or dictionary in the drawing; most then leave the exchange of ids and names to
 * map_type_TABLE_RECORD_ID or map_type_DICT_ITEM_ID. Where a hook itself rejects a value, it
 * throws before it writes to the buffer.
 */
#include "SysVarHooks.h"

#include "DbDictionary.h"
#include "DbDimUtil.h"
#include "DbErrorInvalidSysvar.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "DbUnitsFormatter.h"
#include "Tables/DbSymbolTableImpl.h"
#include "VarValRef.h"

namespace {

bool isInward(int direction) { return direction == KvSysVarInfo::kInward; }

// The return type T selects the conversion of KvVarValRef. Hooks that read an id pass the drawing
// along as well.
template<class T> T hookedAs(const KvResBuf* value, KvDbDatabase* database = nullptr) {
  return KvVarValRef(value, database);
}

KvDbDatabase* hookedDrawing(KvDbDatabase* database) {
  if (!database) throw KvError(eNoDatabase);
  return database;
}

// The argument true asks for a missing dictionary to be created, even if the variable is only
// being read. That is why the call is made while KvDbDerivedWrite is in force. A null drawing is
// refused before either happens.
KvDbObjectId hookedDictionary(KvDbDatabase* database, KvDbObjectId (KvDbDatabase::*dictionaryId)(bool) const) {
  const KvDbDerivedWrite derived(hookedDrawing(database));
  return (database->*dictionaryId)(true);
}

const KvChar* standardViewStyleName(KvDbDatabase* database) {
  return KvDbSymUtil::detailViewStyleStandardName(hookedDrawing(database)).c_str();
}

} // namespace

// --- numbers

void map_type_KVTBOOL(KvDbDatabase*, KvResBuf* value, int direction) {
  if (!isInward(direction)) return KvInt16_to_resbuf(hookedAs<bool>(value), value);
  // Read as a number and not as a bool, so that 2 is refused with the valid range 0 to 1 instead
  // of passing as true.
  const KvInt16 number = hookedAs<KvInt16>(value);
  if (number != 0 && number != 1) throw KvError_InvalidSysvarValue(KvString(), 0, 1);
  bool_to_resbuf(number != 0, value);
}

void map_type_KVTUINT8(KvDbDatabase*, KvResBuf* value, int direction) {
  if (!isInward(direction)) return KvInt16_to_resbuf(hookedAs<KvUInt8>(value), value);
  // The value goes through a new buffer of type kRtInt16, so that the conversion to a byte starts
  // from the same type whatever the caller's buffer holds.
  KvInt8_to_resbuf(hookedAs<KvInt8>(KvResBuf::newRb(KvResBuf::kRtInt16, hookedAs<KvInt16>(value))), value);
}

// --- texts

void map_type_KVTCOLOR(KvDbDatabase*, KvResBuf* value, int direction) {
  if (isInward(direction))
    return KvCmColor_to_resbuf(KvDbUnitsFormatter::unformatColor(hookedAs<KvString>(value)), value);
  // Tested here because getColor is called directly on the buffer, without hookedAs.
  if (!value) throw KvError(eNullObject);
  KvString_to_resbuf(KvDbUnitsFormatter::formatColor(value->getColor()), value);
}

void map_type_KVTCODEPAGE(KvDbDatabase*, KvResBuf* value, int direction) {
  if (isInward(direction)) return KvCodePageId_to_resbuf(GetCPageIdByName(hookedAs<KvString>(value)), value);
  KvString_to_resbuf(KvString(getCodePageStr(hookedAs<KvCodePageId>(value))).makeUpper(), value);
}

// The character 0 becomes an empty text, which cannot be converted back.
void map_type_KVTCHAR(KvDbDatabase*, KvResBuf* value, int direction) {
  if (!isInward(direction)) return KvString_to_resbuf(KvString(KvChar(hookedAs<KvUInt16>(value))), value);
  const KvString text = hookedAs<KvString>(value);
  // Where KvChar has 32 bits, a character beyond 0xFFFF has length 1 and needs the second test;
  // where it has 16 bits, it takes two units and fails the first.
  if (text.getLength() != 1 || static_cast<KvUInt32>(text.c_str()[0]) > 0xFFFF) throw KvError(eInvalidInput);
  // Codes above 0x7FFF are stored as negative numbers: 0xAC00, or 44032, becomes -21504. The other
  // direction therefore reads a KvUInt16.
  KvInt16_to_resbuf(static_cast<KvInt16>(text.c_str()[0]), value);
}

// --- records of tables

// `noneName` stands for no record. If it is null, there must be one.
void map_type_TABLE_RECORD_ID(const KvDbObjectId& table, KvResBuf* value, int direction, const KvChar* noneName) {
  const KvSmartPtr<KvDbSymbolTable> records = table.safeOpenObject();
  const KvString none(noneName ? noneName : L"");
  if (!isInward(direction)) {
    const KvDbObjectId id = hookedAs<KvDbObjectId>(value, table.database());
    return KvString_to_resbuf(id.isNull() ? none : KvDbSymUtil::getSymbolName(id), value);
  }
  const KvString name = hookedAs<KvString>(value);
  // This comes before the lookup, so a record that really has the name `noneName` cannot be
  // chosen. With ".", for example, the null id is shown as "." and "." gives the null id again.
  if (noneName && name == none) return KvDbObjectId_to_resbuf(KvDbObjectId(), value);
  const KvDbObjectId id = records->getAt(name);
  if (id.isErased()) throw KvError(eInvalidInput, name);
  KvDbObjectId_to_resbuf(id, value);
}

// A `noneName` of nullptr and one of L"" both show the null id as an empty text, but differ
// inward: with L"" an empty text gives the null id, while with nullptr it is looked up like any
// other name.
#define KV_TABLE_HOOK(Hook, Table, noneName)                                                                           \
  void map_type_##Hook(KvDbDatabase* database, KvResBuf* value, int direction) {                                       \
    map_type_TABLE_RECORD_ID(hookedDrawing(database)->get##Table##TableId(), value, direction, noneName);              \
  }
KV_TABLE_HOOK(KVTLAYERID, Layer, nullptr)
KV_TABLE_HOOK(KVTTEXTSTYLEID, TextStyle, nullptr)
KV_TABLE_HOOK(KVTLINETYPEID, Linetype, L"")
KV_TABLE_HOOK(KVTDIMSTYLEID, DimStyle, nullptr)
KV_TABLE_HOOK(KVTUCSID, UCS, L".")
#undef KV_TABLE_HOOK

void map_type_KVTARROWID(KvDbDatabase* database, KvResBuf* value, int direction) {
  if (!isInward(direction))
    return KvString_to_resbuf(KvDmUtil::arrowName(hookedAs<KvDbObjectId>(value, database)), value);
  const KvString name = hookedAs<KvString>(value);
  // Undo must remove a new block before it restores an erased one of the same name.
  const KvDbSymbolTablePtr blocks = hookedDrawing(database)->getBlockTableId().safeOpenObject();
  const auto* table = implOf<KvDbSymbolTableImpl>(blocks);
  // Must be in place before getArrowId, which can create the block. Both spellings are tested
  // because a built-in arrowhead may be stored with an underscore before its name.
  const KvDbDerivedWrite derived(
      table->mayBeRestoredByUndo(name) || table->mayBeRestoredByUndo(L"_" + name) ? nullptr : database);
  const KvDbObjectId block = KvDmUtil::getArrowId(name, database);
  // An empty name and "." may end without a block; any other name must lead to one that is not
  // erased.
  if (block.isErased() && !name.isEmpty() && name != L".") throw KvError(eInvalidInput, name);
  KvDbObjectId_to_resbuf(block, value);
}

void map_type_UCSNAME(KvDbDatabase* database, KvResBuf* value, int direction) {
  constexpr const KvChar* kSides[] = {L"*TOP*", L"*BOTTOM*", L"*FRONT*", L"*BACK*", L"*LEFT*", L"*RIGHT*"};
  if (isInward(direction)) {
    KV_FAIL();
    return;
  }
  // A buffer of type 330 holds the id of a UCS record; any other is read as the number of a side.
  // A null buffer skips this branch and is left to hookedAs.
  if (value && value->restype() == 330)
    return map_type_TABLE_RECORD_ID(hookedDrawing(database)->getUCSTableId(), value, direction, nullptr);
  const KvInt16 side = hookedAs<KvInt16>(value);
  // 1 gives *TOP* and 6 gives *RIGHT*; 0, 7 and other numbers outside the list give an empty text.
  KvString_to_resbuf(side >= 1 && side <= 6 ? kSides[side - 1] : L"", value);
}

// --- entries of dictionaries

void map_type_DICT_ITEM_ID(const KvDbObjectId& dictionary, KvResBuf* value, int direction, const KvChar* noneName) {
  const KvDbDictionaryPtr entries = dictionary.safeOpenObject(KvDb::kForRead, true);
  const KvString none(noneName ? noneName : L"");
  if (!isInward(direction)) {
    const KvString name = entries->nameAt(hookedAs<KvDbObjectId>(value, dictionary.database()));
    return KvString_to_resbuf(name.isEmpty() ? none : name, value);
  }
  const KvString name = hookedAs<KvString>(value);
  const KvDbObjectId id = name.isEmpty() ? KvDbObjectId() : entries->getAt(name);
  // If `noneName` is "Standard" and there is no such entry, "Standard" gives the null id, as an
  // empty name does. Any other name without an entry is an error.
  if (id.isNull() && !name.isEmpty() && name != none) throw KvError(eInvalidInput, name);
  KvDbObjectId_to_resbuf(id, value);
}

// `noneName` is expanded inside the hook, so it can be an expression that uses the parameter
// `database`, as for the view styles.
#define KV_DICTIONARY_HOOK(Hook, Name, noneName)                                                                       \
  void map_type_##Hook(KvDbDatabase* database, KvResBuf* value, int direction) {                                       \
    const KvDbObjectId dictionary = hookedDictionary(database, &KvDbDatabase::get##Name##DictionaryId);                \
    map_type_DICT_ITEM_ID(dictionary, value, direction, noneName);                                                     \
  }
KV_DICTIONARY_HOOK(KVTMATERIALID, Material, nullptr)
KV_DICTIONARY_HOOK(KVTVISUALSTYLEID, VisualStyle, nullptr)
KV_DICTIONARY_HOOK(LAYOUT, Layout, nullptr)
KV_DICTIONARY_HOOK(KVTDETAILVIEWSTYLEID, DetailViewStyle, standardViewStyleName(database))
KV_DICTIONARY_HOOK(KVTSECTIONVIEWSTYLEID, SectionViewStyle, standardViewStyleName(database))
#undef KV_DICTIONARY_HOOK

// Files do not contain the default styles. They are created before a style is looked up by its name.
#define KV_STYLE_HOOK(Hook, Name, currentStyle)                                                                        \
  void map_type_##Hook(KvDbDatabase* database, KvResBuf* value, int direction) {                                       \
    if (isInward(direction)) hookedDrawing(database)->currentStyle();                                                  \
    const KvDbObjectId dictionary = hookedDictionary(database, &KvDbDatabase::get##Name##DictionaryId);                \
    map_type_DICT_ITEM_ID(dictionary, value, direction, standardStr.c_str());                                          \
  }
KV_STYLE_HOOK(KVTTABLESTYLEID, TableStyle, tablestyle)
KV_STYLE_HOOK(KVTMLEADERSTYLEID, MLeaderStyle, mleaderstyle)
#undef KV_STYLE_HOOK

void map_type_KVTMLSTYLEID(KvDbDatabase* database, KvResBuf* value, int direction) {
  const KvDbObjectId styles = hookedDictionary(database, &KvDbDatabase::getMLStyleDictionaryId);
  if (!isInward(direction)) return map_type_DICT_ITEM_ID(styles, value, direction, nullptr);
  // Inward, this does not go through map_type_DICT_ITEM_ID, which would throw for an unknown name.
  KvDbObjectId_to_resbuf(KvDbDictionaryPtr(styles.safeOpenObject())->getAt(hookedAs<KvString>(value)), value);
}
