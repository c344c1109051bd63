// KvDbDatabaseImpl: the whole record of a drawing, put together from its parts. Only what makes, ends or files a whole
// drawing includes this; a room includes DbDatabaseState.h and the header of its own part.
#pragma once

#include "Blocks/DbDrawingSpaces.h"
#include "Classes/DbDrawingClasses.h"
#include "DbDatabaseReactors.h"
#include "Dictionaries/DbDrawingDictionaries.h"
#include "Files/DbDrawingSummary.h"
#include "Files/DbFileFacts.h"
#include "Files/FileDependencyList.h"
#include "Host/DbCommandBinding.h"
#include "Scales/DbDrawingScales.h"
#include "Tables/DbDrawingTables.h"
#include "Undo/DbTransactImpl.h"
#include "Values/DbDrawingUnits.h"
#include "Variables/DbDrawingSettings.h"
#include "Variables/DbHostSettings.h"
#include "Visuals/DefaultMaterials.h"
#include "XRef/DbDrawingXrefs.h"

// clang-format off
class KvDbDatabaseImpl final : public KvDbTransactImpl
#define KV_DRAWING_PART(Part) , public Part
#include "DrawingParts.def"
{
  // clang-format on
public:
  ~KvDbDatabaseImpl() override;
  static KvDbDatabaseImpl* getImpl(const KvDbDatabase* database) {
    return database ? database->m_pDatabaseImpl : nullptr;
  }

  // --- what every drawing must have: checked, and made where the audit repairs or there is none. eNoDefaultTables
  // without a block table, and for any other table that is missing and may not be made.
  void auditDefaultObjects(KvDbAuditInfo* audit, bool fix);
  void auditDefaultSymbolTables(KvDbAuditInfo* audit, bool fix);
  void auditDefaultDictionaries(KvDbAuditInfo* audit, bool fix);

private:
  void attachTo(KvDbDatabase* database); // gives the database its own stub
  static void sayGoodbye(KvDbDatabase* database);
  friend class KvDbDatabase;
};
