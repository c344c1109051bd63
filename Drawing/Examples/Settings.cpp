// A command line that works with any variable: it gets a name and a value as users type them.
#include "Chapters.h"
#include "DbSymUtl.h"
#include "DbSysVarInfo.h"
#include "DbUnitsFormatter.h"
#include <cwchar>

namespace {

// Reads and sets system variables from typed text. typeLine() splits a line, fetches the old value
// through valueForUsers(), replaces its content, and stores it. Where a variable has a hook, it
// converts the value on the way out to the user and again on the way in, so both directions have
// to be kept in step. The answer is read back from the drawing rather than repeated from the
// input.
KvResBufPtr valueForUsers(KvDbDatabase* drawing, const KvString& name, KvSysVarInfo::Hook& hook) {
  const KvResBufPtr value = drawing->getSysVar(name);
  hook = KvSysVarInfo::of(KvSmartPtr<KvRxDictionary>(kvrxSysRegistry()->getAt(KVDB_SYSVARDICT))->getAt(name))->hook;
  if (hook) hook(drawing, value, KvSysVarInfo::kOutward);
  return value;
}

void typeLine(KvDbDatabase* drawing, const KvString& line) {
  // The line is split at the first space: "LTSCALE 2.5" has it at 7, so the value starts at 8.
  const KvString name = line.left(line.find(L' ')), typed = line.mid(name.getLength() + 1);
  KvString answer;
  try {
    KvSysVarInfo::Hook hook;
    KvResBufPtr value = valueForUsers(drawing, name, hook); // the old value determines the type of the new one
    switch (value->restype()) {
    case KvResBuf::kRtString: value->setString(typed); break;
    case KvResBuf::kRtDouble: value->setDouble(drawing->formatter().unformatLinear(typed)); break;
    default: value = KvResBuf::newRb(KvResBuf::kRtInt32, static_cast<KvInt32>(std::wcstol(typed.c_str(), nullptr, 10)));
    }
    if (hook) hook(drawing, value, KvSysVarInfo::kInward);
    drawing->startUndoRecord();
    drawing->setSysVar(name, value);
    answer = L"now " + KvAutoFormatVariable(drawing, valueForUsers(drawing, name, hook));
  } catch (const KvError& error) {
    answer = error.description();
  }
  std::printf("> %-14s %s\n", line.toUtf8().c_str(), answer.toUtf8().c_str());
}

} // namespace

void showSettings(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = services.createDatabase();
  KvDbSymUtil::getLayerId(drawing, L"Walls");
  for (const KvChar* line :
       {L"LTSCALE 2.5", L"DIMBLK Dot", L"CLAYER Walls", L"FRAME 0", L"gridmajor 10", L"gridmajor 0", L"SNOW 1"})
    typeLine(drawing, line);
  std::printf("With FRAME, IMAGEFRAME has become %d.\n", drawing->getSysVar(L"IMAGEFRAME")->getInt16());
}
