// KvDbDatabaseSummaryInfo: the properties of a drawing as a document: eight texts such as title and author, and a list
// of custom properties. To change them, get a copy and put it back:
//
//   const KvDbDatabaseSummaryInfoPtr info = kvdbGetSummaryInfo(database);
//   info->setText1(L"Ground floor");
//   info->setCustomProperty(L"Checked by", L"R. Ames");
//   kvdbPutSummaryInfo(info);
#pragma once

#include "KvRxDefs.h"
#include "KvString.h"
#include <array>
#include <vector>

class KvDbDatabase;

class KvDbDatabaseSummaryInfo : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbDatabaseSummaryInfo);

  // --- the texts: getText1() and setText1(text), and so on
  static constexpr size_t kNumTexts = 8;
  using Texts = std::array<KvString, kNumTexts>;
#define KV_SUMMARY_TEXT(number)                                                                                        \
  KvString getText##number() const { return m_texts[number - 1]; }                                                     \
  void setText##number(const KvString& text) { m_texts[number - 1] = text; }
  KV_SUMMARY_TEXT(1) // title
  KV_SUMMARY_TEXT(2) // subject
  KV_SUMMARY_TEXT(3) // author
  KV_SUMMARY_TEXT(4) // keywords
  KV_SUMMARY_TEXT(5) // comments
  KV_SUMMARY_TEXT(6) // last author
  KV_SUMMARY_TEXT(7) // revision
  KV_SUMMARY_TEXT(8) // hyperlink base
#undef KV_SUMMARY_TEXT
  const Texts& texts() const { return m_texts; } // all eight in this order, which is that of the files
  Texts& texts() { return m_texts; }

  // --- custom properties, in the order in which they were added. Several can have the same key; functions with a key
  // use the first one that matches, case-insensitively.
  int numCustomProperties() const { return static_cast<int>(m_properties.size()); }
  void addCustomProperty(const KvString& key, const KvString& value);
  bool getCustomProperty(const KvString& key, KvString& value) const; // returns false and an empty value if not found
  void setCustomProperty(const KvString& key, const KvString& value); // adds the property if not found
  bool deleteCustomProperty(const KvString& key);                     // returns false if not found
  // These two throw KvError_InvalidIndex if there is no property at the index.
  void getCustomPropertyAt(int index, KvString& key, KvString& value) const;
  void deleteCustomPropertyAt(int index);
  // Extends the list with empty properties if necessary. Throws KvError_InvalidIndex if the index is negative.
  void setCustomPropertyAt(int index, const KvString& key, const KvString& value);

  // --- the drawing to which kvdbPutSummaryInfo applies the properties; this object does not keep it alive
  KvDbDatabase* database() const { return m_pDatabase; }
  void setDatabase(KvDbDatabase* database) { m_pDatabase = database; }

  // Copies everything but the drawing. Throws eNullObject if `source` is null, and KvError_NotThatKindOfClass if it is
  // not a KvDbDatabaseSummaryInfo.
  void copyFrom(const KvRxObject* source) override;

private:
  struct Property {
    KvString key, value;
  };
  int indexOf(const KvString& key) const;
  size_t checked(int index) const;

  Texts m_texts;
  std::vector<Property> m_properties;
  KvDbDatabase* m_pDatabase = nullptr;
};
using KvDbDatabaseSummaryInfoPtr = KvSmartPtr<KvDbDatabaseSummaryInfo>;

// Returns a copy of the drawing's properties. Throws eNullObject if `database` is null.
KvDbDatabaseSummaryInfoPtr kvdbGetSummaryInfo(KvDbDatabase* database);
// Sets the properties of info->database(). This can be undone. Throws eNullObject if `info` is null, and eNoDatabase if
// it has no database.
void kvdbPutSummaryInfo(const KvDbDatabaseSummaryInfo* info);
