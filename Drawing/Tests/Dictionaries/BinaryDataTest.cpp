/*
 * Checks that bytes stored with an object under a name come back unchanged, and that they are kept
 * in an xrecord as chunks of up to 127 bytes. Names are found regardless of case, and an unknown
 * one yields no bytes but no error either. Empty names, objects outside a database and entries of
 * another kind are refused.
 */
#include "DbXrecord.h"
#include "ResBuf.h"
#include "TestDictionaries.h"

TEST_F(DictionaryTest, keepsBytesWithAnObject) {
  const KvDbObjectPtr object = open(add(L"A"));
  const auto get = [&](const KvChar* name) {
    KvBinaryData data;
    data.append(1); // must be replaced
    EXPECT_EQ(object->getBinaryData(name, data), eOk);
    return data;
  };
  EXPECT_TRUE(get(L"x").isEmpty());
  // The sizes shrink and grow again, so bytes left over from a longer value would show.
  for (const KvUInt32 size : {255, 127, 0, 128}) {
    KvBinaryData data;
    for (KvUInt32 i = 0; i < size; ++i) data.append(static_cast<KvUInt8>(i));
    EXPECT_EQ(object->setBinaryData(L"x", data), eOk);
    EXPECT_EQ(get(L"X"), data);
    std::vector<KvUInt32> chunks;
    for (KvResBufPtr item = object->createXrecord(L"x")->rbChain(); !item.isNull(); item = item->next())
      chunks.push_back(item->getBinaryChunk().size());
    // For example, 255 bytes give chunks of 127, 127 and 1, and 0 bytes give none.
    std::vector<KvUInt32> expected(size / 127, 127);
    if (size % 127) expected.push_back(size % 127);
    EXPECT_EQ(chunks, expected);
  }
  EXPECT_TRUE(get(L"y").isEmpty());
}

TEST_F(DictionaryTest, refusesToKeepBytesWhereItCannot) {
  const KvDbObjectPtr object = open(add(L"A"));
  KvBinaryData data;
  EXPECT_EQ(object->setBinaryData(L"", data), eInvalidInput);
  EXPECT_EQ(object->getBinaryData(L"", data), eInvalidInput);
  EXPECT_EQ(KvDbPlaceHolder::createObject()->setBinaryData(L"x", data), eNoDatabase);
  EXPECT_EQ(object->createXrecord(L"text")->setFromRbChain(KvResBuf::newRb(1, L"x")), eOk);
  KvDbDictionaryPtr(open(object->extensionDictionary()))->setAt(L"other", KvDbPlaceHolder::createObject());
  EXPECT_EQ(object->getBinaryData(L"text", data), eBadTypedData);
  EXPECT_EQ(object->getBinaryData(L"other", data), eNotThatKindOfClass);
}
