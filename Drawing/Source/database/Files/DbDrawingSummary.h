// KvDbDrawingSummary: what a drawing says about itself, and what its file said about the programs that wrote it.
#pragma once

#include "DbSummaryInfo.h"
#include "Database/DrawingPart.h"
#include <memory>

class KvDbAppInfoDataStructure;
class KvDbAppInfoHistoryDataStructure;

class KvDbDrawingSummary : public KvDrawingPart<KvDbDrawingSummary> {
public:
  KvDbDatabaseSummaryInfoPtr summaryInfo; // null until the first is put
  // Set by the reader of a file that has them.
  std::shared_ptr<const KvDbAppInfoDataStructure> appInfo;
  std::shared_ptr<const KvDbAppInfoHistoryDataStructure> appInfoHistory;
};
