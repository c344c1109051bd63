// KvDbUnitsFormatter: lengths, angles, points and colours as the user of a drawing reads and types them. Each drawing
// has one, which follows its settings at once:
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
  // These, also in quotes and in either case; "255,128,0", "." for none, "red" to "white", and "book$colour", which
  // throws the code of a failed search. eInvalidInput for anything else.
  static KvCmColor unformatColor(const KvString& text);
};
using KvDbUnitsFormatterPtr = KvSmartPtr<KvDbUnitsFormatter>;

// Without a drawing lengths are decimal with four places and angles whole degrees; the user's angles and coordinates
// then throw eNoDatabase.
class KvDbUnitsFormatterImpl : public KvDbUnitsFormatter {
public:
  KV_DECLARE_MEMBERS(KvDbUnitsFormatterImpl);
  void setDatabase(KvDbDatabase* database) { m_pDatabase = database; } // not held

  KvString formatCmColor(const KvCmColorBase& value) const override;
  KvSharedPtr<KvCmColorBase> unformatCmColor(const KvString& text) const override;
  KvString formatLinear(double value) const override;
  double unformatLinear(const KvString& text) const override;
  KvString formatAngle(double value) const override;         // as it is given: see toUserAngle
  double unformatAngle(const KvString& text) const override; // within one turn; a bare number has the drawing's unit
  double toUserAngle(double value) const override;
  double fromUserAngle(double value) const override;
  KvString formatPoint(const KvGePoint3d& value) const override;
  KvGePoint3d unformatPoint(const KvString& text) const override; // missing coordinates are 0
  KvGePoint3d toUCS(const KvGePoint3d& worldPoint) const override;
  KvGePoint3d fromUCS(const KvGePoint3d& userPoint) const override;
  void UCS2WCS(KvGeMatrix3d& matrix) const override; // of the space in which the user works

private:
  KvDbDatabase& drawing() const;
  KvDbDatabase* m_pDatabase = nullptr;
};
using KvDbUnitsFormatterImplPtr = KvSmartPtr<KvDbUnitsFormatterImpl>;

// The value of a variable as the user sees it. Empty, after an assertion, for ids and the like; eNoDatabase for
// lengths, points and angles without a drawing.
KvString KvAutoFormatVariable(KvDbDatabase* database, const KvResBuf* value);
