// Checks for audits: without repair nothing is changed, with repair each error is counted once, and no error remains.
#pragma once

#include "DbObject.h"
#include "DbRoot/KvAuditInfo.h"
#include <algorithm>
#include <gtest/gtest.h>

template<class Audit> void expectOnlyFixed(int errors, Audit audit) {
  for (const bool fix : {false, false, true}) {
    KvDbAuditInfo info;
    info.setFixErrors(fix);
    audit(&info);
    EXPECT_EQ(info.numErrors(), errors) << "repairing: " << fix;
    EXPECT_EQ(info.numFixes(), fix ? errors : 0);
    const auto isError = [](const KvAuditInfo::Report& report) { return report.isError; };
    EXPECT_EQ(std::count_if(info.reports().begin(), info.reports().end(), isError), errors);
  }
  KvDbAuditInfo after;
  audit(&after);
  EXPECT_EQ(after.numErrors(), 0) << "after the repair";
}

inline void expectAuditRepairs(const KvDbObjectId& id, int errors) {
  expectOnlyFixed(errors, [&](KvDbAuditInfo* info) {
    id.safeOpenObject(info->fixErrors() ? KvDb::kForWrite : KvDb::kForRead)->audit(info);
  });
}
