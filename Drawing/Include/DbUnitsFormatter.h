// KvDbUnitsFormatter: converts lengths, angles, points and colours to the text that the user of a drawing reads, and
// back from the text that the user types. Each drawing has a formatter, which always uses the drawing's current unit
// settings:
//
//   drawing->setLUNITS(KvUnitsFormatter::kArchitectural);
//   drawing->formatter().formatLinear(15.5);        // 1'-3 1/2"
//   drawing->formatter().unformatPoint(L"2',6");    // 24, 6, 0
#pragma once

#include "CmColor.h"
#include "DbRoot/KvDbBaseUnitsFormatter.h"

class KvDbDatabase;
class KvResBuf;

class KvDbUnitsFormatter : public KvDbBaseUnitsFormatter {
public:
  KV_DECLARE_MEMBERS(KvDbUnitsFormatter);

  static KvString formatColor(const KvCmColor& color); // "BYLAYER", "BYBLOCK", "NONE", "RGB:255,128,0" or the index
  // Reads the texts that formatColor returns, and also "255,128,0", "." (none), the names "red" to "white", and
  // "book$colour". Case and enclosing quotes are ignored. Throws eInvalidInput for any other text, and the error code
  // of KvCmColor::kvcmGetColorFromColorBookName if the colour is not found in the colour book.
  static KvCmColor unformatColor(const KvString& text);
};
using KvDbUnitsFormatterPtr = KvSmartPtr<KvDbUnitsFormatter>;

// The formatter of a drawing. Without a database, lengths are formatted as decimals with four places and angles as
// whole degrees, and the conversions to and from user angles and the UCS throw eNoDatabase.
class KvDbUnitsFormatterImpl : public KvDbUnitsFormatter {
public:
  KV_DECLARE_MEMBERS(KvDbUnitsFormatterImpl);
  void setDatabase(KvDbDatabase* database) { m_pDatabase = database; } // does not keep the database alive

  KvString formatCmColor(const KvCmColorBase& value) const override;
  KvSharedPtr<KvCmColorBase> unformatCmColor(const KvString& text) const override;
  KvString formatLinear(double value) const override;
  double unformatLinear(const KvString& text) const override;
  KvString formatAngle(double value) const override; // ignores ANGBASE and ANGDIR; apply toUserAngle first
  // Returns radians from 0 to less than 2 pi. A number without a unit is in the drawing's angle unit (AUNITS).
  double unformatAngle(const KvString& text) const override;
  double toUserAngle(double value) const override; // relative to ANGBASE, in the direction of ANGDIR
  double fromUserAngle(double value) const override;
  KvString formatPoint(const KvGePoint3d& value) const override;
  KvGePoint3d unformatPoint(const KvString& text) const override; // missing coordinates are 0
  KvGePoint3d toUCS(const KvGePoint3d& worldPoint) const override;
  KvGePoint3d fromUCS(const KvGePoint3d& userPoint) const override;
  void UCS2WCS(KvGeMatrix3d& matrix) const override; // uses the UCS of the current space (model or paper)

private:
  KvDbDatabase& drawing() const;
  KvDbDatabase* m_pDatabase = nullptr;
};
using KvDbUnitsFormatterImplPtr = KvSmartPtr<KvDbUnitsFormatterImpl>;

// Formats the value of a system variable for the user. Throws eNullPointer if `value` is null, and eNoDatabase for a
// length, point or angle if `database` is null. Asserts and returns an empty text for types that have no text form,
// such as object ids.
KvString KvAutoFormatVariable(KvDbDatabase* database, const KvResBuf* value);
