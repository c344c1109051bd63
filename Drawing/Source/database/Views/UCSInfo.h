// KvUCSInfo: a user coordinate system with where it came from. Views, viewports, layouts and the records of the UCS
// table each hold one, and file it in an order of their own.
//
//   const KvUCSInfo changed = reading<Impl>(this)->withAxes(origin, x, y);   // may throw
//   writing<Impl>(this)->ucs() = changed;
#pragma once

#include "DbObjectId.h"
#include "Ge/KvGePoint3d.h"

class KvDbAuditInfo;
class KvDbDwgFiler;
class KvDbDxfFiler;
class RoundTripReader;
class RoundTripWriter;

enum class KvUcsSpace { kModel, kPaper }; // each has a base for its orthographic systems: UCSBASE and PUCSBASE

struct KvUCSInfo {
  KvGePoint3d m_ucsOrigin;
  KvGeVector3d m_ucsXAxis = KvGeVector3d::kXAxis, m_ucsYAxis = KvGeVector3d::kYAxis;
  KvDb::OrthographicView m_orthoView = KvDb::kNonOrthoView;
  double m_elevation = 0;
  KvDbHardPointerId m_baseUcsId;  // the record from which an orthographic one was derived
  KvDbHardPointerId m_namedUcsId; // the record that it was taken from

  KvUCSInfo& ucs() { return *this; }
  const KvUCSInfo& ucs() const { return *this; }

  // --- another system at the same elevation. The axes get length 1; eAxesNotPerpendicular.
  KvUCSInfo withAxes(const KvGePoint3d& origin, const KvGeVector3d& xAxis, const KvGeVector3d& yAxis) const;
  // eNoDatabase; eInvalidInput for a view that is none of the six
  KvUCSInfo withOrthographic(KvDb::OrthographicView view, const KvDbDatabase* database, KvUcsSpace space) const;
  KvUCSInfo withRecord(const KvDbObjectId& ucsId) const; // as safeOpenObject, and KvError_NotThatKindOfClass

  // It is one of the six, and of the base that the space has now; false without a drawing.
  bool isOrthographic(const KvDbDatabase* database, KvUcsSpace space) const;
  // Sets the variables of the space. True when it had another system; the elevation does not count.
  bool makeCurrent(KvDbDatabase* database, KvUcsSpace space) const;

  // --- as views and viewports file it: origin, axes, elevation, view, named and base record
  void dwgInUcs(KvDbDwgFiler* filer);
  void dwgOutUcs(KvDbDwgFiler* filer) const;
  bool dxfInUcs(KvDbDxfFiler* filer, int code);      // 110 to 112, 146, 79, 345, 346; false: another group
  void roundTripOutAxes(RoundTripWriter& out) const; // origin, axes and elevation
  bool roundTripInAxes(RoundTripReader& in);         // false at the first value that is not there
};

// Turns the axes of a base into those of one of its six orthographic systems; eInvalidInput for another view.
void kvdbOrthographicAxes(KvDb::OrthographicView view, KvGeVector3d& xAxis, KvGeVector3d& yAxis);

// Makes the axes perpendicular and of length 1, unless an audit only looks. Each fault goes to the audit, or without
// one as a warning to the owner's host; without an owner nobody hears of it. True when all was well.
bool kvdbCheckUcsAxes(KvUCSInfo& ucs, KvDbAuditInfo* auditInfo, KvDbObject* owner);
