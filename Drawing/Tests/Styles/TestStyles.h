// A drawing with its standard linetypes and text style, which records undo steps.
#pragma once

#include "Database/DbDatabaseState.h"
#include "Styles/DbLinetypeTableImpl.h"
#include "Styles/DbTextStyleTableImpl.h"
#include "TestDrawing.h"

// The fixture behind the test suites for linetypes. It opens the tables of the database that
// TestDrawing provides and builds records for them, and it turns records into strings, so that a
// failed comparison shows at once what differs.
class StylesTest : public TestDrawing {
protected:
  // Opens for writing unless told otherwise; tests that just look pass kForRead.
  KvDbLinetypeTablePtr linetypes(KvDb::OpenMode mode = KvDb::kForWrite) {
    return openAs<KvDbLinetypeTable>(database->getLinetypeTableId(), mode);
  }
  KvDbTextStyleTablePtr styles(KvDb::OpenMode mode = KvDb::kForWrite) {
    return openAs<KvDbTextStyleTable>(database->getTextStyleTableId(), mode);
  }

  // The record belongs to no table yet, so any name is accepted, even one that is taken. It is
  // checked when the record is added.
  static KvDbLinetypeTableRecordPtr newLinetype(const KvChar* name) {
    const KvDbLinetypeTableRecordPtr linetype = KvDbLinetypeTableRecord::createObject();
    linetype->setName(name);
    return linetype;
  }
  // "Gas" consists of a dash, a gap with a text, a gap with a shape, and a dot.
  KvDbLinetypeTableRecordPtr newGasLine() {
    const KvDbLinetypeTableRecordPtr gas = newLinetype(L"Gas");
    gas->setComments(L"Gas ----GAS----");
    gas->setIsScaledToFit(true);
    gas->setNumDashes(4);
    gas->setDashLengthAt(0, 0.5);
    // The gaps differ in scale, 0.1 and 0.2, so mixing them up would be noticed. Dash 3 is not
    // touched and stays a dot of length 0.
    for (const int gap : {1, 2}) {
      gas->setDashLengthAt(gap, -0.25);
      gas->setShapeStyleAt(gap, database->getTextStyleStandardId());
      gas->setShapeOffsetAt(gap, KvGeVector2d(-0.1, -0.05));
      gas->setShapeScaleAt(gap, 0.1 * gap);
      gas->setShapeRotationAt(gap, 1.5);
    }
    // Text and shape are on different dashes because setting a text clears the shape number.
    gas->setTextAt(1, L"\x413\x410\x417"); // Cyrillic
    gas->setShapeIsUprightAt(1, true);
    gas->setShapeNumberAt(2, 132);
    gas->setShapeIsUcsOrientedAt(2, true);
    return gas;
  }
  // Numbers have the six digits that streams give by default, so tiny rounding errors do not
  // count. Asking for patternLength() also makes the record find and keep it. The gas line begins
  // with "Gas|Gas ----GAS----|11|0.5", where 11 is the flag for scaling followed by the length 1.
  static std::string describe(const KvDbLinetypeTableRecord* linetype) {
    std::ostringstream text;
    text << linetype->getName().toUtf8() << "|" << linetype->comments().toUtf8() << "|" << linetype->isScaledToFit()
         << linetype->patternLength();
    for (int i = 0; i < linetype->numDashes(); ++i) {
      const KvGeVector2d offset = linetype->shapeOffsetAt(i);
      text << "|" << linetype->dashLengthAt(i) << " " << linetype->textAt(i).toUtf8() << " "
           << linetype->shapeNumberAt(i) << " " << linetype->shapeIsUcsOrientedAt(i) << linetype->shapeIsUprightAt(i)
           << " " << offset.x << "," << offset.y << " " << linetype->shapeScaleAt(i) << " "
           << linetype->shapeRotationAt(i) << " " << linetype->shapeStyleAt(i).getHandle().ascii().toUtf8();
    }
    return text.str();
  }

  // Puts the names in the order of iteration with single spaces between them, so that one string
  // checks both contents and order.
  template<class Names> static std::string namesOf(Names records) {
    std::string names;
    for (const KvDbSymbolTableRecordPtr record : records)
      names += (names.empty() ? "" : " ") + record->getName().toUtf8();
    return names;
  }
};
