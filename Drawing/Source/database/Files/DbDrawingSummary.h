// KvDbDrawingSummary: the summary information of a drawing, and what its file contains about the programs that wrote
// it.
#pragma once

#include "DbSummaryInfo.h"
#include "Database/DrawingPart.h"
#include <memory>

class KvDbAppInfoDataStructure;
class KvDbAppInfoHistoryDataStructure;

class KvDbDrawingSummary : public KvDrawingPart<KvDbDrawingSummary> {
public:
  KvDbDatabaseSummaryInfoPtr summaryInfo; // null until it is first set
  // Set by the file reader; null if the file does not contain them.
  std::shared_ptr<const KvDbAppInfoDataStructure> appInfo;
  std::shared_ptr<const KvDbAppInfoHistoryDataStructure> appInfoHistory;
};
