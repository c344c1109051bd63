// Information about the programs that wrote a drawing: what this program writes into the files that it saves, and the
// entries found in a file that was read.
//
//   if (const auto records = database->getAppInfo(); !records.isNull() && records->numRecords() > 0)
//     for (auto it = records->newIterator(); !it->done(); it->next())
//       if (KvString name; it->record()->productName(name)) ...
#pragma once

#include "KvGuid.h"
#include "KvSharedPtr.h"
#include "KvString.h"
#include <map>
#include <memory>
#include <vector>

class KvDbHostAppServices;
class KvStreamBuf;

// --- this program; the fields are in file order

class KvDbAppInfo {
public:
  explicit KvDbAppInfo(KvDbHostAppServices* host); // null: the library itself is named as the product

  KvInt32 value = 2;
  KvString name = L"AppInfoDataList";
  KvInt32 numRecords = 3;
  KvGUID versionGuid;
  KvString version;
  KvGUID commentGuid;
  KvString comment;
  KvGUID productGuid;
  KvString productXml;
};

// --- entries read from a file

// One entry; its text is usually XML. Functions that return false leave their argument unchanged. Not thread-safe.
class KvDbAppInfoRecord {
public:
  KvDbAppInfoRecord(const KvGUID& guid, const KvString& text);
  ~KvDbAppInfoRecord();

  enum Type { kOther = 0, kProductInformation = 1, kPropertySet = 2 };
  int recordType() const;
  KvGUID guid() const { return m_guid; }
  KvString text() const { return m_text; }

  // --- attributes of a product; also found if the text is not well-formed XML
  bool productName(KvString& value) const { return attribute(L"name", value); }
  bool buildVersion(KvString& value) const { return attribute(L"build_version", value); }
  bool registryVersion(KvString& value) const { return attribute(L"registry_version", value); }
  bool installIdString(KvString& value) const { return attribute(L"install_id_string", value); }
  bool registryLocaleId(KvString& value) const { return attribute(L"registry_localeID", value); }
  bool gitCommitId(KvString& value) const { return attribute(L"git_commit_id", value); }

  // --- properties of a property set, by number; dates are returned as the text in the file
  bool propertyString2(KvString& value) const { return property(2, "string", value); }
  bool propertyString3(KvString& value) const { return property(3, "string", value); }
  bool propertyString4(KvString& value) const { return property(4, "string", value); }
  bool propertyString5(KvString& value) const { return property(5, "string", value); }
  bool propertyString6(KvString& value) const { return property(6, "string", value); }
  bool propertyString8(KvString& value) const { return property(8, "string", value); }
  bool propertyString9(KvString& value) const { return property(9, "string", value); }
  bool propertyDateTime10(KvString& value) const { return property(10, "datetime", value); }
  bool propertyDateTime12(KvString& value) const { return property(12, "datetime", value); }
  bool propertyString257(KvString& value) const { return property(257, "string", value); }
  bool propertyString258(KvString& value) const { return property(258, "string", value); }
  bool propertyString259(KvString& value) const { return property(259, "string", value); }

private:
  bool attribute(const KvChar* name, KvString& value) const;
  bool property(int number, const char* kind, KvString& value) const;

  struct Document;
  KvGUID m_guid;
  KvString m_text;
  mutable std::unique_ptr<Document> m_pDocument; // created when a property is first requested
};

using KvDbAppInfoTexts = std::map<KvGUID, KvString>;

// Iterates over the entries in the order of their GUIDs. The iterator may outlive its record set.
class KvDbAppInfoRecordIterator {
public:
  explicit KvDbAppInfoRecordIterator(std::shared_ptr<const KvDbAppInfoTexts> texts);
  void start() { m_position = m_pTexts->begin(); }
  bool done() const { return m_position == m_pTexts->end(); }
  void next();                                   // does nothing at the end
  KvSharedPtr<KvDbAppInfoRecord> record() const; // null at the end

private:
  std::shared_ptr<const KvDbAppInfoTexts> m_pTexts;
  KvDbAppInfoTexts::const_iterator m_position;
};

class KvDbAppInfoRecordSet {
public:
  explicit KvDbAppInfoRecordSet(const KvDbAppInfoTexts& texts); // copies `texts`
  KvUInt32 numRecords() const { return static_cast<KvUInt32>(m_pTexts->size()); }
  KvSharedPtr<KvDbAppInfoRecordIterator> newIterator() const; // null if the set is empty

private:
  std::shared_ptr<const KvDbAppInfoTexts> m_pTexts;
};

// --- the two data structures in files

class KvDbAppInfoDataStructure {
public:
  // Reads from the current position of the stream and adds the entries to those already present. Throws the error of
  // the stream if it ends too early.
  void read(KvStreamBuf* stream);
  KvSharedPtr<KvDbAppInfoRecordSet> getRecordSet() const;

  KvUInt32 value = 0;
  KvString name;
  std::vector<KvGUID> guids; // in file order
  KvDbAppInfoTexts texts;    // if a GUID occurs twice, the last text is kept
};

// The same data structure preceded by two GUIDs.
class KvDbAppInfoHistoryDataStructure {
public:
  void read(KvStreamBuf* stream);
  KvSharedPtr<KvDbAppInfoRecordSet> getRecordSet() const { return records.getRecordSet(); }

  KvGUID first, second;
  KvDbAppInfoDataStructure records;
};
