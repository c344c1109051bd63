// The HEADER section of DXF files.
#pragma once

#include "DxfTextFiler.h"
#include "Variables/StoredVariables.h"
#include "DbSummaryInfo.h"
#include <map>

KvSupportedHeaderVariables kvDxfHeaderCapacity(KvDb::DwgVersion version);
void kvDxfWriteHeader(KvDxfTextFiler& filer); // writes the groups of the section

// Reads the variables in any order, and skips unknown ones.
class KvDxfHeaderReader {
public:
  void readVariable(KvDxfTextFiler& filer);       // reads a group 9 and all groups up to the next one
  void storeValues(KvDbDatabase* database) const; // the others get the defaults for the measurement of the file
  // Stores the variables that contain names of objects, if the drawing has these objects.
  void storeNames(KvDbDatabase* database) const;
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
