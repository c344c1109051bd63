/*
 * Replaces the five values of a current UCS in one step, with a single undo record and a single
 * pair of announcements. The macro generates the same function for model space and for paper
 * space. Each function compares first, then announces the coming change, records the old values,
 * stores the new ones and announces that it is done.
 */
#include "CurrentUcs.h"

#include "VariableChange.h"

// Stands in for both reactor callbacks of the KvVariable, so that the group can pass through the
// same announcing functions as a variable that has callbacks of its own.
static void announceToNobody(const KvDbDatabase*) {} // the five variables are silent

// P is pasted into the accessor names: with PUCS, get##P##ORG becomes getPUCSORG. The undo block
// must stay before the first setter, because it takes the old values from the getters. Whatever
// replays the record has to read origin, X axis, Y axis, name and view in this order. If
// writeUndoHead gives null, the values change without a record.
#define KV_SET_UCS(function, variableName, undoCode, P)                                                                \
  bool function(KvDbDatabase* database, const KvGePoint3d& origin, const KvGeVector3d& xAxis,                          \
                const KvGeVector3d& yAxis, const KvDbObjectId& name, KvInt16 orthographicView) {                       \
    static constexpr KvVariable variable{variableName, undoCode, announceToNobody, announceToNobody};                  \
    KvDbDatabaseImpl* impl = KvDbDatabaseImpl::getImpl(database);                                                      \
    if (impl->get##P##ORG() == origin && impl->get##P##XDIR() == xAxis && impl->get##P##YDIR() == yAxis &&             \
        impl->get##P##NAME() == name && impl->get##P##ORTHOVIEW() == orthographicView)                                 \
      return false;                                                                                                    \
    announceWillChange(database, variable);                                                                            \
    if (KvDbDwgFiler* undo = impl->writeUndoHead(undoCode)) {                                                          \
      undo->wrPoint3d(impl->get##P##ORG());                                                                            \
      undo->wrVector3d(impl->get##P##XDIR());                                                                          \
      undo->wrVector3d(impl->get##P##YDIR());                                                                          \
      undo->wrHardPointerId(impl->get##P##NAME());                                                                     \
      undo->wrInt16(impl->get##P##ORTHOVIEW());                                                                        \
    }                                                                                                                  \
    impl->set##P##ORG(origin);                                                                                         \
    impl->set##P##XDIR(xAxis);                                                                                         \
    impl->set##P##YDIR(yAxis);                                                                                         \
    impl->set##P##NAME(name);                                                                                          \
    impl->set##P##ORTHOVIEW(orthographicView);                                                                         \
    announceChanged(database, variable);                                                                               \
    return true;                                                                                                       \
  }
// The two undo codes must differ, since the fields in both records look the same.
KV_SET_UCS(kvdbSetUcs, L"UCS", kUndoUcs, UCS)
KV_SET_UCS(kvdbSetPaperUcs, L"PUCS", kUndoPaperUcs, PUCS)
