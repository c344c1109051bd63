/*
 * Checks two protocol extensions that cast() finds for an object: the one for contexts, which
 * gives negative answers for a class without contexts, and the one for drawings.
 */
#include "DbDatabase.h"
#include "DbObjectContextInterface.h"
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "KvTestHost.h"

namespace {
class Plain : public KvDbObject {};
} // namespace

TEST_F(KvTestHost, anObjectWithoutContextsAnswersThroughTheDefaultExtension) {
  const KvDbObjectPtr object = KvDbNewObject<Plain>::createObject();
  for (int i = 0; i < 2; ++i) { // the extension must remain usable after it has been released
    const auto contexts = KvDbObjectContextInterface::cast(object);
    ASSERT_FALSE(contexts.isNull());
    EXPECT_FALSE(contexts->supportsCollection(object, L"ACDB_ANNOTATIONSCALES") ||
                 contexts->hasContext(object, nullptr));
    EXPECT_EQ(contexts->addContext(object, nullptr), eNotImplemented);
  }
}

TEST_F(KvTestHost, theExtensionOfDrawingsRefusesOtherObjects) {
  const KvSmartPtr<KvDbBaseDatabasePE> drawings = KvDbBaseDatabasePE::cast(KvDbDatabase::createObject());
  // The extension is obtained from a drawing but can be handed any object, so it has to check the
  // class and throw.
  EXPECT_THROW(drawings->appServices(KvDbNewObject<Plain>::createObject()), KvError_NotThatKindOfClass);
}
