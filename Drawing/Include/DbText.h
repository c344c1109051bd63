// KvDbText: a single line of text. It begins at its position or, if it is justified, is placed by its alignment point:
//
//   KvDbTextPtr title = KvDbText::createObject();
//   title->setTextString(L"Ground floor");
//   title->setHorizontalMode(KvDb::kTextCenter);
//   title->setAlignmentPoint({100, 20, 0});
//
// The values that follow from the justification are updated automatically: the position or, for kTextAligned and
// kTextFit, the rotation and the height or width factor. The class is implemented in the entity module; the functions
// that the core module calls are therefore virtual.
#pragma once

#include "DbPlanarEntity.h"

namespace KvDb {
enum TextHorzMode : int {
  kTextLeft = 0,
  kTextCenter = 1,
  kTextRight = 2,
  kTextAligned = 3, // from the position to the alignment point; adjusts the height
  kTextMiddle = 4,  // centred horizontally and vertically on its extents
  kTextFit = 5      // from the position to the alignment point; adjusts the width factor
};
// Applies to kTextLeft, kTextCenter and kTextRight only.
enum TextVertMode : int { kTextBase = 0, kTextBottom = 1, kTextVertMiddle = 2, kTextTop = 3 };
} // namespace KvDb

class KvDbText : public KvDbPlanarEntity {
public:
  KV_DB_DECLARE_OBJECT(KvDbText, KvDbTextImpl);

  // --- text and appearance
  KvString textString() const; // may contain control sequences such as %%d (see KvTextIterator.h)
  // A field that computes the text remains, and whoever evaluates the fields brings its text back. To keep the new one,
  // remove the field: removeField(L"TEXT").
  virtual void setTextString(const KvString& text);
  KvDbObjectId textStyle() const; // "Standard" if not set
  // Throws eDifferentDatabase if the style is in another drawing, and eWrongClass if it is not a text style. If the
  // style has not been set, setDatabaseDefaults selects the current one. If the height has not been set, it becomes
  // that of the style, or TEXTSIZE if the style has no fixed height.
  virtual void setTextStyle(KvDbObjectId style);
  double height() const; // height of capital letters
  virtual void setHeight(double height);
  double widthFactor() const;
  void setWidthFactor(double factor);
  double oblique() const; // slant angle of the characters; positive leans to the right
  void setOblique(double angle);
  bool isMirroredInX() const; // backwards
  void setMirroredInX(bool isMirrored);
  bool isMirroredInY() const; // upside down
  void setMirroredInY(bool isMirrored);

  // --- placement. Both points lie in the plane of the text. Setting one of them moves this plane and thereby the other
  // point; set the normal first.
  KvGePoint3d position() const; // start of the baseline
  void setPosition(const KvGePoint3d& position);
  KvGePoint3d alignmentPoint() const;
  void setAlignmentPoint(const KvGePoint3d& point);
  double rotation() const;
  void setRotation(double angle);
  KvDb::TextHorzMode horizontalMode() const;
  void setHorizontalMode(KvDb::TextHorzMode mode);
  KvDb::TextVertMode verticalMode() const;
  void setVerticalMode(KvDb::TextVertMode mode);

  // Like transformBy, but also accepts a matrix that distorts the text, and adapts height, width factor and slant.
  // Returns eNotUniform only if the matrix would collapse the plane of the text.
  virtual KvResult distortBy(const KvGeMatrix3d& matrix);

protected:
  bool subWorldDraw(KvGiWorldDraw* draw) const override;
  void subViewportDraw(KvGiViewportDraw* draw) const override;
  KvResult subGetTransformedCopy(const KvGeMatrix3d& matrix, KvDbEntityPtr& copy) const override;
  void subSetDatabaseDefaults(KvDbDatabase* database, bool doSubents) override;
};

using KvDbTextPtr = KvSmartPtr<KvDbText>;
