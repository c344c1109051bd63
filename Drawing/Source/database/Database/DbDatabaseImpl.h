// KvDbDatabaseImpl: the implementation object of a database, composed of its parts. Include this header only to create,
// destroy, read or write whole databases. Other code includes DbDatabaseState.h and the header of the part it needs.
#pragma once

#include "Blocks/DbDrawingSpaces.h"
#include "Classes/DbDrawingClasses.h"
#include "DbDatabaseReactors.h"
#include "Dictionaries/DbDrawingDictionaries.h"
#include "Files/DbDrawingSummary.h"
#include "Files/DbFileFacts.h"
#include "Files/FileDependencyList.h"
#include "Graphics/DbDrawingFonts.h"
#include "Host/DbCommandBinding.h"
#include "Indexes/DbBlockChanges.h"
#include "Paging/DbPager.h"
#include "LayerStates/DbDrawingLayers.h"
#include "Scales/DbDrawingScales.h"
#include "Tables/DbDrawingTables.h"
#include "Undo/DbTransactImpl.h"
#include "Values/DbDrawingUnits.h"
#include "Variables/DbDrawingSettings.h"
#include "Variables/DbHostSettings.h"
#include "Visuals/DefaultMaterials.h"
#include "Windows/DrawingWindows.h"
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

  // --- check the objects that every database must have. Missing ones are created if `audit` repairs errors or is null.
  // Throw eNoDefaultTables if the block table is missing, or if another table is missing and may not be created.
  void auditDefaultObjects(KvDbAuditInfo* audit, bool fix);
  void auditDefaultSymbolTables(KvDbAuditInfo* audit, bool fix);
  void auditDefaultDictionaries(KvDbAuditInfo* audit, bool fix);

  // Checks the data of the database itself: the objects above, the variables, and how layouts and blocks are linked.
  void audit(KvDbAuditInfo* auditInfo);
  using KvDbObjectImpl::audit;
  // For a recovered file up to AC1015, whose VX table lists the viewports of paper space. If the two do not match,
  // reports an error and rebuilds the table.
  void auditFinal(KvDbAuditInfo* auditInfo);

private:
  void auditHeaderVariables(KvDbAuditInfo* auditInfo);
  void attachTo(KvDbDatabase* database); // gives the database an id of its own
  static void sayGoodbye(KvDbDatabase* database);
  friend class KvDbDatabase;
};
