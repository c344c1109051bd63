#include "DbLibraryInfo.h"

#include "KvRxModule.h"

namespace {

class LibraryInfo final : public KvDbLibraryInfo {
public:
  KvString productText() const override { return L"Quendar(R)"; }
  KvString versionText() const override {
    // The second number is padded to two digits: 4 and 3 give "4.03", whereas buildText writes
    // them as "4.3".
    return KvString().format(L"%d.%2.2d", kKvRxApiVersion[0], kKvRxApiVersion[1]);
  }
  KvString companyText() const override { return L"Korvane Guild"; }
  KvString legalNoticeText() const override { return L"Copyright (c) Korvane Guild"; }
  KvString buildText() const override {
    const auto& v = kKvRxApiVersion;
    return productText() + KvString().format(L" %d.%d.%d.%d", v[0], v[1], v[2], v[3]);
  }
};

} // namespace

// The object lives until the process ends, so callers must not delete it.
const KvDbLibraryInfo* kvdbGetLibraryInfo() {
  static const LibraryInfo info;
  return &info;
}
