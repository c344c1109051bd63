// KvDbDatabaseSummaryInfo: what a drawing says about itself, as eight texts and a list of own properties. The drawing's
// own is never changed in place:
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
  const Texts& texts() const { return m_texts; } // all of them in this order, as files have them
  Texts& texts() { return m_texts; }

  // --- own properties, in the order they were added. Keys may repeat; a key means the first with it, whatever its case
  int numCustomProperties() const { return static_cast<int>(m_properties.size()); }
  void addCustomProperty(const KvString& key, const KvString& value);
  bool getCustomProperty(const KvString& key, KvString& value) const; // false: there is none, and the value is empty
  void setCustomProperty(const KvString& key, const KvString& value); // adds it when there is none
  bool deleteCustomProperty(const KvString& key);                     // false: there is none
  void getCustomPropertyAt(int index, KvString& key, KvString& value) const; // KvError_InvalidIndex, as the next
  void deleteCustomPropertyAt(int index);
  // The list grows to the index, by empty properties; KvError_InvalidIndex for a negative one.
  void setCustomPropertyAt(int index, const KvString& key, const KvString& value);

  // --- the drawing that it is put into; not held
  KvDbDatabase* database() const { return m_pDatabase; }
  void setDatabase(KvDbDatabase* database) { m_pDatabase = database; }

  void copyFrom(const KvRxObject* source) override; // all but the drawing; KvError_NotThatKindOfClass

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

KvDbDatabaseSummaryInfoPtr kvdbGetSummaryInfo(KvDbDatabase* database); // a copy; eNullObject
void kvdbPutSummaryInfo(const KvDbDatabaseSummaryInfo* info);          // undoable; eNullObject, eNoDatabase
