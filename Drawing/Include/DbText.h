// KvDbText: one line of text. It stands on its position, or is justified at its alignment point:
//
//   KvDbTextPtr title = KvDbText::createObject();
//   title->setTextString(L"Ground floor");
//   title->setHorizontalMode(KvDb::kTextCenter);
//   title->setAlignmentPoint({100, 20, 0});
//
// What follows from the justification is kept up to date: the position, or for a text between its two points the
// rotation with the height or the width factor. Virtual operations are those that the database itself calls, which
// knows this class only by its declaration.
#pragma once

#include "DbPlanarEntity.h"

namespace KvDb {
enum TextHorzMode : int {
  kTextLeft = 0,
  kTextCenter = 1,
  kTextRight = 2,
  kTextAligned = 3, // from the position to the alignment point, as high as that makes it
  kTextMiddle = 4,  // the middle of its strokes, both ways
  kTextFit = 5      // from the position to the alignment point, at its own height
};
enum TextVertMode : int { kTextBase = 0, kTextBottom = 1, kTextVertMiddle = 2, kTextTop = 3 }; // for the first three
} // namespace KvDb

class KvDbText : public KvDbPlanarEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbText, KvDbTextImpl);

  // --- what it says and how it looks
  KvString textString() const; // may hold control sequences such as %%d (KvTextIterator.h)
  virtual void setTextString(const KvString& text);
  // Unless they were set, setDatabaseDefaults gives it the current style, and its height or else TEXTSIZE. Until then
  // the style is "Standard". One of another drawing throws eDifferentDatabase; what is no text style, eWrongClass.
  KvDbObjectId textStyle() const;
  virtual void setTextStyle(KvDbObjectId style);
  double height() const; // of capitals
  virtual void setHeight(double height);
  double widthFactor() const;
  void setWidthFactor(double factor);
  double oblique() const; // above 0 it leans to the right
  void setOblique(double angle);
  bool isMirroredInX() const; // runs backwards
  void setMirroredInX(bool isMirrored);
  bool isMirroredInY() const; // stands on its head
  void setMirroredInY(bool isMirrored);

  // --- where it stands. Both points lie in one plane, that of the point which was set last: set the normal first.
  KvGePoint3d position() const; // where the baseline begins
  void setPosition(const KvGePoint3d& position);
  KvGePoint3d alignmentPoint() const;
  void setAlignmentPoint(const KvGePoint3d& point);
  double rotation() const;
  void setRotation(double angle);
  KvDb::TextHorzMode horizontalMode() const;
  void setHorizontalMode(KvDb::TextHorzMode mode);
  KvDb::TextVertMode verticalMode() const;
  void setVerticalMode(KvDb::TextVertMode mode);

  // As transformBy, but height, width factor and slant follow a matrix that distorts. eNotUniform only when nothing of
  // its plane but a line would be left.
  virtual KvResult distortBy(const KvGeMatrix3d& matrix);

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
  KvResult subGetTransformedCopy(const KvGeMatrix3d& matrix, KvDbEntityPtr& copy) const override;
  void subSetDatabaseDefaults(KvDbDatabase* database, bool doSubents) override;
};

using KvDbTextPtr = KvSmartPtr<KvDbText>;
