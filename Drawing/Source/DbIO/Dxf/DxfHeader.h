// The HEADER section of DXF files.
#pragma once

#include "DxfTextFiler.h"
#include "Variables/StoredVariables.h"
#include "DbSummaryInfo.h"
#include <map>

KvHeaderCapacity kvDxfHeaderCapacity(KvDb::DwgVersion version);
void kvDxfWriteHeader(KvDxfTextFiler& filer); // the groups within the section

// Takes the variables in any order, and passes over those that it does not know.
class KvDxfHeaderReader {
public:
  void readVariable(KvDxfTextFiler& filer);       // the group 9 and all up to the next
  void storeValues(KvDbDatabase* database) const; // all others get the defaults of the file's measurement
  void storeNames(KvDbDatabase* database) const;  // those of which the drawing has an object by now
  bool has(const KvStoredVariable& variable) const {
    return m_values.contains(&variable) || m_names.contains(&variable);
  }

private:
  void readValue(KvDxfTextFiler& filer, const KvString& name);
  void readSummary(KvDxfTextFiler& filer, const KvString& name);

  std::map<const KvStoredVariable*, KvStoredValue> m_values;
  std::map<const KvStoredVariable*, KvString> m_names;
  KvDbDatabaseSummaryInfo::Texts m_texts;
  std::vector<std::pair<KvString, KvString>> m_properties;
};
