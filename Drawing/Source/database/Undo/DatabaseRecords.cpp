/*
 * Writes and replays the partial undo records for settings that one record covers: coordinate
 * systems, groups of variables, redirected stubs, dimension variables and variables known by name.
 * A change tells reactors first, then records the old value, then stores the new one. Replay reads
 * the fields in the order they were written and records the state it is about to replace, mostly
 * by calling the same function as the original change. So undo produces the records for redo, and
 * redo those for the next undo. If no record is due, the change is made all the same.
 */
#include "DatabaseRecords.h"

#include "ResBuf.h"
#include "Variables/VariableChange.h"
#include "DbTransactImpl.h"

// --- coordinate systems

namespace {

// The order of the members is also the order of the fields in the undo record, because
// kvdbReplayUcs fills this aggregate directly from the filer.
struct Ucs {
  KvGePoint3d origin;
  KvGeVector3d xAxis, yAxis;
  KvDbObjectId name;
  KvInt16 orthoView;
};

Ucs storedUcs(const KvHeaderVariables& from, bool isPaper) {
  if (isPaper)
    return {from.getPUCSORG(), from.getPUCSXDIR(), from.getPUCSYDIR(), from.getPUCSNAME(), from.getPUCSORTHOVIEW()};
  return {from.getUCSORG(), from.getUCSXDIR(), from.getUCSYDIR(), from.getUCSNAME(), from.getUCSORTHOVIEW()};
}

void storeUcs(KvHeaderVariables& into, bool isPaper, const Ucs& ucs) {
  isPaper ? into.setPUCSORG(ucs.origin) : into.setUCSORG(ucs.origin);
  isPaper ? into.setPUCSXDIR(ucs.xAxis) : into.setUCSXDIR(ucs.xAxis);
  isPaper ? into.setPUCSYDIR(ucs.yAxis) : into.setUCSYDIR(ucs.yAxis);
  isPaper ? into.setPUCSNAME(ucs.name) : into.setUCSNAME(ucs.name);
  isPaper ? into.setPUCSORTHOVIEW(ucs.orthoView) : into.setUCSORTHOVIEW(ucs.orthoView);
}

// The code selects both the space and the kind of record. Replay passes the code it has read, so
// the reverse record is of the same kind.
bool changeUcs(KvDbDatabase* database, int code, const Ucs& ucs) {
  const bool isPaper = code == kUndoPaperUcs;
  KvHeaderVariables& variables = KvDbDrawingSettings::of(database);
  Ucs old = storedUcs(variables, isPaper);
  // Points and vectors are compared within the tolerance, name and view exactly. If all match,
  // there is neither a notification nor a record.
  if (old.origin.isEqualTo(ucs.origin) && old.xAxis.isEqualTo(ucs.xAxis) && old.yAxis.isEqualTo(ucs.yAxis) &&
      old.name == ucs.name && old.orthoView == ucs.orthoView)
    return false;
  // Reactors run below and may release the database; this reference keeps it alive until the last
  // notification.
  const KvDbDatabasePtr kept(database);
  const KvString name = isPaper ? L"PUCS" : L"UCS";
  // The function captures copies, so it does not depend on the locals here if it is called again
  // later, for example when a transaction is aborted.
  KvDbTransactImpl::getImpl(database)->notifyBeforeChange(name.c_str(), [=] {
    KvDbDatabaseReactors::fire_headerSysVarWillChange(database, name);
    kvdbTellApplication(database, name, &KvRxEventImpl::fire_sysVarWillChange);
  });
  if (const KvPartialRecord undo = kvdbBeginUndoRecord(database, code)) {
    old = storedUcs(variables, isPaper); // again: reactors may have changed it
    undo->wrPoint3d(old.origin);
    undo->wrVector3d(old.xAxis);
    undo->wrVector3d(old.yAxis);
    undo->wrHardPointerId(old.name);
    undo->wrInt16(old.orthoView);
  }
  // This must follow the record, which reads the old values from the same header variables.
  storeUcs(variables, isPaper, ucs);
  KvDbTransactImpl::getImpl(database)->notifyOfChange([=] {
    KvDbDatabaseReactors::fire_headerSysVarChanged(database, name);
    kvdbTellApplication(database, name, &KvRxEventImpl::fire_sysVarChanged);
  });
  return true;
}

} // namespace

bool kvdbSetUcsHeaderVars(KvDbDatabase* database, const KvGePoint3d& origin, const KvGeVector3d& xAxis,
                          const KvGeVector3d& yAxis, const KvDbObjectId& ucsName, int orthoView) {
  return changeUcs(database, kUndoUcs, {origin, xAxis, yAxis, ucsName, static_cast<KvInt16>(orthoView)});
}
bool kvdbSetPaperUcsHeaderVars(KvDbDatabase* database, const KvGePoint3d& origin, const KvGeVector3d& xAxis,
                               const KvGeVector3d& yAxis, const KvDbObjectId& ucsName, int orthoView) {
  return changeUcs(database, kUndoPaperUcs, {origin, xAxis, yAxis, ucsName, static_cast<KvInt16>(orthoView)});
}

// Example: the origin goes from (0,0,0) to (5,0,0), and the record holds (0,0,0). Undo reads that,
// records (5,0,0) and stores (0,0,0); redo then reads (5,0,0).
void kvdbReplayUcs(KvDbDatabase* database, int code, KvDbDwgFiler* filer) {
  changeUcs(database, code, // braces are evaluated in order
            {filer->rdPoint3d(), filer->rdVector3d(), filer->rdVector3d(), filer->rdHardPointerId(), filer->rdInt16()});
}

// --- variables whose values are stored in other objects

void kvdbTellApplicationBeforeChange(KvDbDatabase* database, const KvString& name) {
  const KvString key = L"=" + name; // a variable of the header may have the same name
  KvDbTransactImpl::getImpl(database)->notifyBeforeChange(
      key.c_str(), [=] { kvdbTellApplication(database, name, &KvRxEventImpl::fire_sysVarWillChange); });
}

// Sends the application event only; unlike changeUcs, it fires no event of the header variables.
static void tellApplicationOfChange(KvDbDatabase* database, const KvString& name) {
  KvDbTransactImpl::getImpl(database)->notifyOfChange(
      [=] { kvdbTellApplication(database, name, &KvRxEventImpl::fire_sysVarChanged); });
}

// The record holds just the name. The value is restored by the records of the objects that store
// it, which lie between the two records of the group.
void kvdbWriteSysVarGroupUndo(KvDbDatabase* database, const KvString& name, bool before) {
  if (const KvPartialRecord undo = kvdbBeginUndoRecord(database, before ? kUndoGroupWillChange : kUndoGroupChanged))
    undo->wrString(name);
}

// Undo replays backwards, so it reads the record from after the change first.
void kvdbReplaySysVarGroup(KvDbDatabase* database, int code, KvDbDwgFiler* filer) {
  const KvString name = filer->rdString();
  // The kinds are swapped: replaying the "changed" record writes a "will change" record, and the
  // reverse. The new history thus has them in the original order again, and redo, which also reads
  // backwards, finds "changed" first.
  kvdbWriteSysVarGroupUndo(database, name, code == kUndoGroupChanged); // redo sends the notifications too
  if (code == kUndoGroupChanged) return kvdbTellApplicationBeforeChange(database, name);
  tellApplicationOfChange(database, name);
}

// --- redirected stubs

namespace {

// Records the target that the stub has at this moment, which may be null. It must therefore run
// before the stub's data changes.
void writeRedirection(KvDbDatabase* database, KvInt16 code, const KvDbObjectId& id) {
  const KvPartialRecord undo = kvdbBeginUndoRecord(database, code);
  if (!undo) return;
  undo->wrSoftPointerId(id);
  undo->wrSoftPointerId(static_cast<KvDbStub*>(id->getData(kRedirectionData)));
}

} // namespace

void kvdbReplayRedirection(KvDbDatabase* database, int code, KvDbDwgFiler* filer) {
  const bool added = code == kUndoRedirectionAdded;
  // The declarators are evaluated from left to right, so the stub is read before its target, as
  // they were written.
  const KvDbObjectId id = filer->rdSoftPointerId(), target = filer->rdSoftPointerId();
  // The opposite record comes first, while the stub still has its present target. Example: undoing
  // the redirection of A to B records "removed" with A and B; redo reads B from there and can set
  // it again.
  writeRedirection(database, added ? kUndoRedirectionRemoved : kUndoRedirectionAdded, id);
  constexpr KvUInt32 marks = kRedirected | kXrefForwarded;
  // The second argument limits the change to these two flags, which are set and cleared together.
  id->setFlags(added ? 0 : marks, marks);
  if (target.isNull())
    id->getData(kRedirectionData, true);
  else
    id->setData(kRedirectionData, static_cast<KvDbStub*>(target));
}

void kvdbWriteRedirectionAddedUndo(KvDbDatabase* database, const KvDbObjectId& id) {
  writeRedirection(database, kUndoRedirectionAdded, id);
}
void kvdbWriteRedirectionRemovedUndo(KvDbDatabase* database, const KvDbObjectId& id) {
  writeRedirection(database, kUndoRedirectionRemoved, id);
}

// --- dimension variables by group code

void kvdbWriteDimVarsUndoRecord(KvDbDatabase* database, KvResBufPtr chain) {
  KV_ASSERT(!chain.isNull());
  const KvPartialRecord undo = kvdbBeginUndoRecord(database, kUndoDimensionVariables);
  // Without a record the loop starts at null and writes nothing.
  for (KvResBufPtr item = undo ? chain : nullptr; !item.isNull(); item = item->next())
    kvdbDwgOutResBufChain(undo, item);
}

namespace {

// Each value in the record is preceded by an item of type 1070 with its group code. Another type
// means that the reader is out of step, and going on would give a value to the wrong variable.
KvResBufPtr readGroupCode(KvDbDwgFiler* filer) {
  constexpr int kInteger16 = 1070;
  const KvResBufPtr code = kvdbDwgInResBufChain(filer);
  if (code->restype() != kInteger16) throw KvError(eInvalidInput);
  return code;
}

} // namespace

void kvdbReplayDimensionVariables(KvDbDatabase* database, int, KvDbDwgFiler* filer) {
  KvDimensionInfo* variables = &KvDbDrawingSettings::of(database);
  const KvResBufPtr reverse = readGroupCode(filer);
  // The items just read become the links of the reverse chain. Example: the record holds 40, 2.0,
  // 0 and the variable is 1.0 now. The chain becomes 40, 1.0, 0, and the variable becomes 2.0. The
  // item with 0 ends the loop but is linked too, so the next replay finds its end.
  for (KvResBufPtr last = reverse; last->getInt16() != 0;) {
    const KvInt16 code = last->getInt16();
    // The present value has to be fetched before setByDxfCode replaces it.
    const KvResBufPtr present = variables->getByDxfCode(code);
    last->setNext(present);
    variables->setByDxfCode(code, kvdbDwgInResBufChain(filer), database);
    last = readGroupCode(filer);
    present->setNext(last);
  }
  kvdbWriteDimVarsUndoRecord(database, reverse);
}

// --- variables that are accessible by name only

namespace {

// The old value is written after the application was told, so the record has what is really
// replaced even if the application has changed it in response. Equal values are not filtered out:
// they are recorded and announced as well.
template<class T, class Write>
void changeNamed(KvDbDatabase* database, const KvString& name, KvInt16 code, T& stored, T value, Write write) {
  const KvDbDatabasePtr kept(database);
  kvdbTellApplicationBeforeChange(database, name); // it can refuse the change
  if (const KvPartialRecord undo = kvdbBeginUndoRecord(database, code)) write(undo, stored);
  stored = std::move(value);
  tellApplicationOfChange(database, name);
}

} // namespace

// The codes of the five texts must be consecutive. Number 3 gives the name "*USERS3" and the code
// kUndoUserText1 + 2.
void kvdbSetUserText(KvDbDatabase* database, int number, KvString text) {
  KvString& stored = KvDbDrawingSettings::of(database).userText(number);
  changeNamed(database, KvString().format(L"*USERS%d", number), static_cast<KvInt16>(kUndoUserText1 + number - 1),
              stored, std::move(text), [](KvDbDwgFiler* undo, const KvString& old) { undo->wrString(old); });
}

void kvdbSetBindType(KvDbDatabase* database, KvInt16 type) {
  changeNamed(database, L"BINDTYPE", kUndoBindType, KvDbDrawingSettings::of(database).bindType(), type,
              [](KvDbDwgFiler* undo, KvInt16 old) { undo->wrInt16(old); });
}

// Reverses that calculation: kUndoUserText1 + 2 gives number 3. Going through the setter records
// the present text for the opposite direction.
void kvdbReplayUserText(KvDbDatabase* database, int code, KvDbDwgFiler* filer) {
  kvdbSetUserText(database, code - kUndoUserText1 + 1, filer->rdString());
}
void kvdbReplayBindType(KvDbDatabase* database, int, KvDbDwgFiler* filer) {
  kvdbSetBindType(database, filer->rdInt16());
}
