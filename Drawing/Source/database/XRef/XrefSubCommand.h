// The common parts of all operations on xrefs: preconditions, notifications and transaction.
#pragma once

#include "DbBlockTableRecord.h"
#include "Host/ApplicationEvents.h"
#include "Undo/AllOrNothing.h"

enum KvXrefDemands : int {
  kNeedsXref = 1,
  kNeedsDatabase = 2,
  kNeedsNoTrace = 4,
  kNeedsNoLongTransaction = 8,
  kNeedsAll = 15
};
// Returns the error for the first demand that is not met: eNotXref, eNoDatabase, eTraceMode or eLongTransactionActive.
// `block` may be null unless kNeedsXref is set.
KvResult kvdbCheckXrefPreconditions(const KvDbDatabase* host, const KvDbBlockTableRecord* block, int demands);
void kvdbRequireForXref(const KvDbDatabase* host, const KvDbBlockTableRecord* block, int demands); // throws the error

// Runs `work` between the notifications about the start and the end of the sub-command. If `work` throws or does not
// return eOk, reactors are notified about the abort instead. Throws eVetoed if a reactor vetoes the sub-command.
// `work` receives the place for exceptions of notifications that can stop nothing any more; the first is thrown at the
// end.
KvResult kvdbRunXrefSubCommand(const KvDbBlockTableRecord* block, KvXrefSubCommand command,
                               const std::function<KvResult(KvFirstException&)>& work);

// kvdbAllOrNothing for the host drawing of an xref. It also prepares newly loaded xrefs for rendering by several
// threads, if the host drawing is rendered that way.
void kvdbXrefTransaction(KvDbDatabase* host, KvFirstException& late, const KvDbWork& work);
void kvdbXrefTransaction(KvDbDatabase* host, const KvDbWork& work); // for operations without further notifications
