/*
 * Checks how a variant changes between a single value and a table of named elements, and which
 * nested tables a generic texture accepts as its definition. Elements are shared through smart
 * pointers, so a table can be assigned from its own element or even contain itself; the tests
 * cover both.
 */
#include "Gi/KvGiMaterial.h"
#include "KvError.h"
#include <gtest/gtest.h>

namespace {
KvSmartPtr<KvGiVariant> newVariant() { return KvRxObjectImpl<KvGiVariant>::createObject(); }
KvSmartPtr<KvGiVariant> number(KvInt32 value) {
  const KvSmartPtr<KvGiVariant> variant = newVariant();
  variant->set(value);
  return variant;
}
} // namespace

TEST(Variant, TableKeepsItsOrderAndReplacesEqualNames) {
  KvStaticRxObject<KvGiVariant> table;
  table.set(2.5);
  table.setElem(L"b", number(1));
  table.setElem(L"a", number(2));
  table.setElem(L"b", number(3));
  EXPECT_EQ(table.type(), KvGiVariant::kTable);
  EXPECT_EQ(table.asDouble(), 0);
  ASSERT_EQ(table.getElemCount(), 2);
  KvString name;
  EXPECT_EQ(table.getElemAt(0, name)->asInt(), 3);
  EXPECT_TRUE(name == L"b");
  EXPECT_THROW(table.getElemAt(2, name), KvError_InvalidIndex);

  // The reference points into the table that is about to be overwritten. The value must be taken
  // over before the elements are released, or it would be read from a freed object.
  const KvGiVariant& ownElement = *table.getElemAt(1, name);
  table.assign(ownElement);
  EXPECT_EQ(table.asInt(), 2);
  EXPECT_EQ(table.getElemCount(), 0);
}

TEST(Variant, TextureRefusesADefinitionThatIsTooDeepOrHoldsItself) {
  KvStaticRxObject<KvGiGenericTexture> texture;
  KvSmartPtr<KvGiVariant> tree = number(1);
  // The bare number is one level, and each round wraps it in another. The last accepted tree has
  // 65 levels; the one left after the loop has 66 and is refused.
  for (int depth = 1; depth <= 65; ++depth) {
    texture.setDefinition(tree);
    const KvSmartPtr<KvGiVariant> outer = newVariant();
    outer->setElem(L"inner", tree);
    tree = outer;
  }
  EXPECT_THROW(texture.setDefinition(tree), KvError);

  // Replaces the inner element by the table itself, which turns a deep tree into an endless one.
  tree->setElem(L"inner", tree);
  EXPECT_THROW(texture.setDefinition(tree), KvError);
  tree->set(false); // releases its reference to itself
}
