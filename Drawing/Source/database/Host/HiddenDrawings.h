// KvDbHiddenDrawings: creates drawings that the library needs for itself, such as the header of a file. Applications
// never see them: no event tells of them, and the application's own createDatabase and databaseClass are not called.
#pragma once

#include "DbDatabase.h"
#include "DbHostAppServices.h"

class KvDbHiddenDrawings : public KvStaticRxObject<KvDbHostAppServices> {
public:
  // The services of the drawings. If it is null, these are the services, and must live longer than the drawings.
  explicit KvDbHiddenDrawings(const KvDbHostAppServices* host) : m_host(host ? *host : *this) {}
  KvDbDatabasePtr createDatabase(bool createDefault = true,
                                 KvDb::MeasurementValue measurement = KvDb::kEnglish) const override;

private:
  const KvDbHostAppServices& m_host;
};
