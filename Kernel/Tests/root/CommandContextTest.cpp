// Commands store objects for each other in the context that an application creates.
#include "KvEdInterfaces.h"
#include "KvRxInit.h"
#include <gtest/gtest.h>

namespace {
// The overrides are empty because the test uses only the arbitrary data, which the base class
// keeps; they exist so that an object can be created.
class HostContext : public KvEdCommandContext {
  KvEdBaseUserIO* userIO() override { return nullptr; }
  KvRxObject* funcIO() override { return nullptr; }
  KvRxObject* baseDatabase() override { return nullptr; }
  void setParam(const KvString&, KvRxObject*) override {}
  KvRxObjectPtr param(const KvString&) const override { return nullptr; }
};
} // namespace

TEST(CommandContext, keepsArbitraryDataUntilItIsCleared) {
  EXPECT_EQ(kvrxInitialize(nullptr), eOk);
  KvSmartPtr<KvEdCommandContext> context = KvRxObjectImpl<HostContext>::createObject();
  KvSmartPtr<KvEdCommandContext> data = KvRxObjectImpl<HostContext>::createObject();
  EXPECT_TRUE(context->arbitraryDataAt(L"last").isNull());
  context->setArbitraryData(L"last", data);
  // The same object goes under a second name, so clearing has more than one reference to give
  // back.
  context->setArbitraryData(L"other", data);
  EXPECT_EQ(context->arbitraryDataAt(L"last").get(), data.get());
  context->setArbitraryData(L"last", nullptr);
  EXPECT_TRUE(context->arbitraryDataAt(L"last").isNull());
  context->clearArbitraryData();
  // Only the variable itself may still hold the object; a higher count would mean that the context
  // had kept an entry.
  EXPECT_EQ(data->numRefs(), 1);
  kvrxUninitialize();
}
