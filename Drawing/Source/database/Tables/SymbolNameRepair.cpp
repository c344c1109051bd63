// Checking and repairing the names of symbol table records.
#include "DbDrawingTables.h"
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "DbSymUtl.h"
#include "KvMessages.h"
#include "SymbolNameRules.h"
#include <algorithm>

namespace {

constexpr int kMaxPreExtendedLength = 31;

bool isValid(const KvString& name, KvSymbolNameRules rules, bool allowVerticalBar) {
  return kvdbFindInvalidCharacter(name, rules, allowVerticalBar) < 0;
}

KvString prefix(const KvDbDatabase* database) {
  KvDbHostAppServices* services = database->appServices();
  const KvString text = services ? services->formatMessage(msgRepairedName) : KvString(L"$QX_SYMUTILREPAIR_GENERATED");
  KvString number;
  number.format(L"(%u)_", KvDbDrawingTables::of(database).nextRepairNumber());
  return text + number;
}

// Returns false if the replacement character is invalid at its position. Removes spaces at both ends of the name.
bool repair(KvString& name, KvSymbolNameRules rules, bool allowVerticalBar, KvChar replacement) {
  // Each pass replaces one invalid character, then searches on from there. Trimming may empty the
  // name, which ends the loop with true; the callers test for that afterwards.
  for (int i = 0; !name.isEmpty();) {
    // Trimming can turn a character from the inside into the last one, so the search steps back to
    // it: with a space as replacement and bars allowed, "a|*" becomes "a|", where the bar at
    // position 1 is now invalid.
    i = kvdbFindInvalidCharacter(name, rules, allowVerticalBar, std::min(i, name.getLength() - 1));
    if (i < 0) break;
    const int length = name.getLength();
    const bool isReplaced = name[i] == replacement;
    name.setAt(i, replacement);
    name.trimLeft().trimRight();
    // The replacement was already here and trimming took nothing away, so further passes would
    // find the same character forever. A space that was trimmed off is progress.
    if (isReplaced && name.getLength() == length) return false;
  }
  return true;
}

} // namespace

KvResult KvDbSymUtil::validateSymbolName(const KvString& name, const KvDbDatabase*, bool allowVerticalBar) {
  return isValid(name, kExtendedNames, allowVerticalBar) ? eOk : eInvalidInput;
}
KvResult KvDbSymUtil::validatePreExtendedSymbolName(const KvString& name, const KvDbDatabase*, bool allowVerticalBar) {
  return isValid(name, kPreExtendedNames, allowVerticalBar) ? eOk : eInvalidInput;
}

KvResult KvDbSymUtil::repairSymbolName(KvString& newName, const KvString& oldName, const KvDbDatabase* database,
                                       bool allowVerticalBar, KvChar replacement, bool insertPrefix) {
  KvString name = oldName;
  newName = name;
  if (isValid(name, kExtendedNames, allowVerticalBar)) return eOk;
  if (name.isEmpty()) return eInvalidInput;
  if (insertPrefix && database) name = prefix(database) + name;
  if (!repair(name, kExtendedNames, allowVerticalBar, replacement)) return eInvalidInput;
  newName = name;
  return name.isEmpty() ? eEmptyName : eOk;
}

KvResult KvDbSymUtil::repairPreExtendedSymbolName(KvString& newName, const KvString& oldName,
                                                  const KvDbDatabase* database, bool allowVerticalBar,
                                                  KvChar replacement, bool insertPrefix) {
  // Copied before newName is cleared, so both parameters may be the same string.
  KvString name = oldName;
  // Measured before a prefix is added: only the length of the old name leads to eNameTooLong.
  const bool isTooLong = name.getLength() > kMaxPreExtendedLength;
  newName = KvString();
  if (name.isEmpty()) return eInvalidInput;
  if (!isValid(name, kPreExtendedNames, allowVerticalBar)) {
    name.makeUpper();
    // The prefix is added after makeUpper() and keeps its case, but repair() checks it too: with
    // '_' as replacement, a "(3)_" in it becomes "_3__".
    if (insertPrefix && database) name = prefix(database) + name;
    if (!repair(name, kPreExtendedNames, allowVerticalBar, replacement)) return eInvalidInput;
  }
  // A valid name of 40 characters still yields its first 31, together with eNameTooLong.
  newName = name.left(kMaxPreExtendedLength);
  return isTooLong ? eNameTooLong : newName.isEmpty() ? eEmptyName : eOk;
}

bool KvDbSymUtil::getMaxSymbolNameLength(KvUInt32& maxLength, KvUInt32& maxSize, bool compatibilityMode,
                                         bool extendedNames) {
  maxLength = extendedNames ? 255 : kMaxPreExtendedLength;
  // Gives 2041 for 255 characters and 249 for 31.
  maxSize = maxLength * 8 + 1;
  return compatibilityMode || !extendedNames;
}
