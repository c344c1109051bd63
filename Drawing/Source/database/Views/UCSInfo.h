// KvUCSInfo: a user coordinate system and its origin. Views, viewports, layouts and the records of the UCS table each
// contain one, and write its values in their own order.
//
//   const KvUCSInfo changed = reading<Impl>(this)->withAxes(origin, x, y);   // may throw
//   writing<Impl>(this)->ucs() = changed;
#pragma once

#include "DbObjectId.h"
#include "Ge/KvGePoint3d.h"

class KvDbAuditInfo;
class KvDbDxfFiler;
class KvDbUCSTableRecord;
class KvDwgFields;
class KvObjectAudit;
class KvRoundTripReader;
class KvRoundTripWriter;

enum class KvUcsSpace { kModel, kPaper }; // each has a base for orthographic UCSs: UCSBASE and PUCSBASE

struct KvUcsParts { // of the UCS of a viewport
  bool hasUcs = false, hasElevation = false;
};

struct KvUCSInfo {
  KvGePoint3d m_ucsOrigin;
  KvGeVector3d m_ucsXAxis = KvGeVector3d::kXAxis, m_ucsYAxis = KvGeVector3d::kYAxis;
  KvDb::OrthographicView m_orthoView = KvDb::kNonOrthoView;
  double m_elevation = 0;
  KvDbHardPointerId m_baseUcsId;  // the record from which an orthographic UCS was derived
  KvDbHardPointerId m_namedUcsId; // the record from which the UCS was copied

  KvUCSInfo& ucs() { return *this; }
  const KvUCSInfo& ucs() const { return *this; }

  // --- another UCS with the same elevation. The axes are normalised. Throws eAxesNotPerpendicular if they are not
  // perpendicular.
  KvUCSInfo withAxes(const KvGePoint3d& origin, const KvGeVector3d& xAxis, const KvGeVector3d& yAxis) const;
  // Throws eNoDatabase if `database` is null, and eInvalidInput if `view` is not one of the six orthographic views.
  KvUCSInfo withOrthographic(KvDb::OrthographicView view, const KvDbDatabase* database, KvUcsSpace space) const;
  KvUCSInfo withRecord(const KvDbObjectId& ucsId) const; // throws if the record cannot be opened

  // Keeps the place of the UCS in a model that is moved as a whole, with the records of the UCS table.
  void moveUcs(const KvGeMatrix3d& move);

  // Whether this is one of the six orthographic UCSs, derived from the current base of the space. Returns false if
  // `database` is null.
  bool isOrthographic(const KvDbDatabase* database, KvUcsSpace space) const;
  // The UCS in the header variables of the space.
  static KvUCSInfo current(const KvDbDatabase* database, KvUcsSpace space);
  // Sets the header variables of the space. Returns true if it had another UCS before; the elevation is not compared.
  bool makeCurrent(KvDbDatabase* database, KvUcsSpace space, KvUcsParts parts = {true, true}) const;

  // --- writing and reading for views and viewports: origin, axes, elevation, orthographic view, and both records
  void fileUcs(KvDwgFields file);
  bool dxfInUcs(KvDbDxfFiler* filer, int code);        // 110 to 112, 146, 79, 345, 346; returns false for others
  void roundTripOutAxes(KvRoundTripWriter& out) const; // origin, axes and elevation
  bool roundTripInAxes(KvRoundTripReader& in);         // returns false at the first missing value

  void audit(KvObjectAudit& audit); // the origin, the elevation and the two records, but not the axes
};

void kvdbMoveUcsRecord(KvDbUCSTableRecord* record, const KvGeMatrix3d& move); // as KvUCSInfo::moveUcs

bool kvdbHasDirection(const KvGeVector3d& axis); // false if its length is 0, infinite or undefined

// Replaces the axes of a base UCS by those of one of its orthographic UCSs. Throws eInvalidInput if `view` is not one
// of the six orthographic views.
void kvdbOrthographicAxes(KvDb::OrthographicView view, KvGeVector3d& xAxis, KvGeVector3d& yAxis);

// Makes the axes perpendicular and normalises them, unless `auditInfo` does not fix errors. Errors are reported to
// `auditInfo` or, if it is null, as warnings to the application services of the owner; without an owner, they are not
// reported. Returns true if the axes were valid.
bool kvdbCheckUcsAxes(KvUCSInfo& ucs, KvDbAuditInfo* auditInfo, KvDbObject* owner);
