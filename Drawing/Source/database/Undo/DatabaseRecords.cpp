#include "DatabaseRecords.h"

#include "ResBuf.h"
#include "Variables/VariableChange.h"

namespace {

enum RecordCode : KvInt16 {
  kDimensionVariables = 6,
  kUcs = 7,
  kPaperUcs = 8,
  kUserTexts = 369, // and the four after it
  kBindType = 374,
  kGroupChanged = 453,
  kGroupWillChange = 454,
  kRedirectionAdded = 460,
  kRedirectionRemoved = 461
};

} // namespace

// --- coordinate systems

namespace {

template<class T> struct Setting {
  T (KvHeaderVariables::*get)() const;
  void (KvHeaderVariables::*set)(T);
};

struct UcsSettings {
  const KvChar* title;
  RecordCode code;
  Setting<KvGePoint3d> origin;
  Setting<KvGeVector3d> xAxis, yAxis;
  Setting<KvDbObjectId> name;
  Setting<KvInt16> orthoView;
};

using Vars = KvHeaderVariables;
constexpr UcsSettings kModelSpaceUcs = {L"UCS",
                                        kUcs,
                                        {&Vars::getUCSORG, &Vars::setUCSORG},
                                        {&Vars::getUCSXDIR, &Vars::setUCSXDIR},
                                        {&Vars::getUCSYDIR, &Vars::setUCSYDIR},
                                        {&Vars::getUCSNAME, &Vars::setUCSNAME},
                                        {&Vars::getUCSORTHOVIEW, &Vars::setUCSORTHOVIEW}};
constexpr UcsSettings kPaperSpaceUcs = {L"PUCS",
                                        kPaperUcs,
                                        {&Vars::getPUCSORG, &Vars::setPUCSORG},
                                        {&Vars::getPUCSXDIR, &Vars::setPUCSXDIR},
                                        {&Vars::getPUCSYDIR, &Vars::setPUCSYDIR},
                                        {&Vars::getPUCSNAME, &Vars::setPUCSNAME},
                                        {&Vars::getPUCSORTHOVIEW, &Vars::setPUCSORTHOVIEW}};

bool setUcs(KvDbDatabase* database, const UcsSettings& ucs, const KvGePoint3d& origin, const KvGeVector3d& xAxis,
            const KvGeVector3d& yAxis, const KvDbObjectId& name, int orthoView) {
  Vars& vars = KvDbDrawingSettings::of(database);
  const auto now = [&](const auto& setting) { return (vars.*setting.get)(); };
  if (now(ucs.origin).isEqualTo(origin) && now(ucs.xAxis).isEqualTo(xAxis) && now(ucs.yAxis).isEqualTo(yAxis) &&
      now(ucs.name) == name && now(ucs.orthoView) == orthoView)
    return false;
  KvDbDatabaseReactors::fire_headerSysVarWillChange(database, ucs.title);
  tellApplication(database, ucs.title, &KvRxEventImpl::fire_sysVarWillChange);
  if (KvDbDwgFiler* undo = KvDbTransactImpl::getImpl(database)->writeUndoHead(ucs.code)) {
    undo->wrPoint3d(now(ucs.origin));
    undo->wrVector3d(now(ucs.xAxis));
    undo->wrVector3d(now(ucs.yAxis));
    undo->wrHardPointerId(now(ucs.name));
    undo->wrInt16(now(ucs.orthoView));
  }
  (vars.*ucs.origin.set)(origin);
  (vars.*ucs.xAxis.set)(xAxis);
  (vars.*ucs.yAxis.set)(yAxis);
  (vars.*ucs.name.set)(name);
  (vars.*ucs.orthoView.set)(static_cast<KvInt16>(orthoView));
  KvDbDatabaseReactors::fire_headerSysVarChanged(database, ucs.title);
  tellApplication(database, ucs.title, &KvRxEventImpl::fire_sysVarChanged);
  return true;
}

} // namespace

bool kvdbSetUcsHeaderVars(KvDbDatabase* database, const KvGePoint3d& origin, const KvGeVector3d& xAxis,
                          const KvGeVector3d& yAxis, const KvDbObjectId& ucsName, int orthoView) {
  return setUcs(database, kModelSpaceUcs, origin, xAxis, yAxis, ucsName, orthoView);
}
bool kvdbSetPaperUcsHeaderVars(KvDbDatabase* database, const KvGePoint3d& origin, const KvGeVector3d& xAxis,
                               const KvGeVector3d& yAxis, const KvDbObjectId& ucsName, int orthoView) {
  return setUcs(database, kPaperSpaceUcs, origin, xAxis, yAxis, ucsName, orthoView);
}

// --- variables whose values live elsewhere

void kvdbWriteSysVarGroupUndo(KvDbDatabase* database, const KvString& name, bool before) {
  if (KvDbDwgFiler* undo =
          KvDbTransactImpl::getImpl(database)->writeUndoHead(before ? kGroupWillChange : kGroupChanged))
    undo->wrString(name);
}

// --- redirected stubs

namespace {

void writeRedirection(KvDbDatabase* database, KvInt16 code, const KvDbObjectId& id) {
  KvDbDwgFiler* undo = KvDbTransactImpl::getImpl(database)->writeUndoHead(code);
  if (!undo) return;
  undo->wrSoftPointerId(id);
  undo->wrSoftPointerId(static_cast<KvDbStub*>(id->getData(kRedirectionData)));
}

void replayRedirection(KvDbDatabase* database, bool added, KvDbDwgFiler* filer) {
  const KvDbObjectId id = filer->rdSoftPointerId(), target = filer->rdSoftPointerId();
  writeRedirection(database, added ? kRedirectionRemoved : kRedirectionAdded, id);
  constexpr KvUInt32 marks = kRedirected | kXrefForwarded;
  id->setFlags(added ? 0 : marks, marks);
  if (target.isNull())
    id->getData(kRedirectionData, true);
  else
    id->setData(kRedirectionData, static_cast<KvDbStub*>(target));
}

} // namespace

void kvdbWriteRedirectionAddedUndo(KvDbDatabase* database, const KvDbObjectId& id) {
  writeRedirection(database, kRedirectionAdded, id);
}
void kvdbWriteRedirectionRemovedUndo(KvDbDatabase* database, const KvDbObjectId& id) {
  writeRedirection(database, kRedirectionRemoved, id);
}

// --- dimension variables by group code; they go straight into the drawing's block of them

void kvdbWriteDimVarsUndoRecord(KvDbDatabase* database, KvResBufPtr chain) {
  KV_ASSERT(!chain.isNull());
  KvDbDwgFiler* undo = KvDbTransactImpl::getImpl(database)->writeUndoHead(kDimensionVariables);
  for (KvResBufPtr item = undo ? chain : nullptr; !item.isNull(); item = item->next())
    kvdbDwgOutResBufChain(undo, item);
}

namespace {

KvResBufPtr readGroupCode(KvDbDwgFiler* filer) {
  constexpr int kInteger16 = 1070;
  const KvResBufPtr code = kvdbDwgInResBufChain(filer);
  if (code->restype() != kInteger16) throw KvError(eInvalidInput);
  return code;
}

void replayDimensionVariables(KvDbDatabase* database, KvDbDwgFiler* filer) {
  KvDimensionInfo* variables = &KvDbDrawingSettings::of(database);
  const KvResBufPtr reverse = readGroupCode(filer);
  for (KvResBufPtr last = reverse; last->getInt16() != 0;) {
    const KvInt16 code = last->getInt16();
    const KvResBufPtr present = variables->getByDxfCode(code);
    last->setNext(present);
    variables->setByDxfCode(code, kvdbDwgInResBufChain(filer), database);
    last = readGroupCode(filer);
    present->setNext(last);
  }
  kvdbWriteDimVarsUndoRecord(database, reverse);
}

} // namespace

// --- variables that are reached by name only

namespace {

template<class T, class Write>
void changeNamed(KvDbDatabase* database, const KvString& name, KvInt16 code, T& stored, T value, Write write) {
  if (KvDbDwgFiler* undo = KvDbTransactImpl::getImpl(database)->writeUndoHead(code)) write(undo, stored);
  tellApplication(database, name, &KvRxEventImpl::fire_sysVarWillChange);
  stored = std::move(value);
  tellApplication(database, name, &KvRxEventImpl::fire_sysVarChanged);
}

} // namespace

void kvdbSetUserText(KvDbDatabase* database, int number, KvString text) {
  KvString& stored = KvDbDrawingSettings::of(database).userText(number);
  changeNamed(database, KvString().format(L"*USERS%d", number), static_cast<KvInt16>(kUserTexts + number - 1), stored,
              std::move(text), [](KvDbDwgFiler* undo, const KvString& old) { undo->wrString(old); });
}

void kvdbSetBindType(KvDbDatabase* database, KvInt16 type) {
  changeNamed(database, L"BINDTYPE", kBindType, KvDbDrawingSettings::of(database).bindType(), type,
              [](KvDbDwgFiler* undo, KvInt16 old) { undo->wrInt16(old); });
}

// --- replay

bool replayDatabaseRecord(KvDbDatabase* database, KvInt16 code, KvDbDwgFiler* filer) {
  switch (code) {
  case kDimensionVariables: replayDimensionVariables(database, filer); return true;
  case kUcs:
  case kPaperUcs: {
    const KvGePoint3d origin = filer->rdPoint3d();
    const KvGeVector3d xAxis = filer->rdVector3d(), yAxis = filer->rdVector3d();
    const KvDbObjectId name = filer->rdHardPointerId();
    (code == kUcs ? kvdbSetUcsHeaderVars : kvdbSetPaperUcsHeaderVars)(database, origin, xAxis, yAxis, name,
                                                                      filer->rdInt16());
    return true;
  }
  case kUserTexts:
  case kUserTexts + 1:
  case kUserTexts + 2:
  case kUserTexts + 3:
  case kUserTexts + 4: kvdbSetUserText(database, code - kUserTexts + 1, filer->rdString()); return true;
  case kBindType: kvdbSetBindType(database, filer->rdInt16()); return true;
  // Replay goes backwards: what was written after the change comes first.
  case kGroupChanged: tellApplication(database, filer->rdString(), &KvRxEventImpl::fire_sysVarWillChange); return true;
  case kGroupWillChange: tellApplication(database, filer->rdString(), &KvRxEventImpl::fire_sysVarChanged); return true;
  case kRedirectionAdded:
  case kRedirectionRemoved: replayRedirection(database, code == kRedirectionAdded, filer); return true;
  default: return false;
  }
}
