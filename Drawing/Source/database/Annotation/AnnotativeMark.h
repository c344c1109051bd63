// The mark of annotative objects, which is extended data, and the extensions that read and set it.
#pragma once

#include "DbEntityExtensions.h"

class KvResBuf;

KvSmartPtr<KvResBuf> kvdbAnnotativeData(const KvString& application, bool isAnnotative); // the form of all such marks
// `object` must be open for write. Registers the application if necessary.
void kvdbSetAnnotativeMark(KvDbObject* object, bool isAnnotative);

// For objects that are annotative if they have the mark, such as styles.
class KvDbAnnotativeRecordPE : public KvDbAnnotativeObjectPE {
public:
  bool annotativeState(const KvDbObject* object) const override;
  KvResult setAnnotativeState(KvDbObject* object, bool isAnnotative) override;
};

// For entities that have annotation scales of their own. An entity that becomes annotative gets the current scale. It
// loses all scales when it becomes plain again, and keeps its present size.
class KvDbAnnotativeEntityPE : public KvDbAnnotativeRecordPE {
public:
  KvResult setAnnotativeState(KvDbObject* object, bool isAnnotative) override;
};
