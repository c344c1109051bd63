#include "KvTestHost.h"
#include "KvRxDictionary.h"
#include "ResBuf.h"

TEST_F(KvTestHost, aStartedLibraryKnowsItsClasses) {
  EXPECT_FALSE(kvrxCreateObject(L"KvResBuf").isNull());
  EXPECT_NE(kvSystemServices(), nullptr);
}
