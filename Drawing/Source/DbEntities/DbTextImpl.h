// KvDbTextImpl: the data of a text, and the base class for that of attributes.
#pragma once

#include "DbPlanarEntityImpl.h"
#include "DbText.h"

class KvGiCommonDraw;
class KvGiContext;
class KvGiTextStyle;
class KvGiViewportDraw;
class KvGiWorldDraw;

// All values that an attribute copies from its definition.
struct KvTextValues {
  enum Generation : KvInt16 { kBackwards = 2, kUpsideDown = 4 };

  // Values that the justification may change. Points are in object coordinates.
  struct Placement {
    KvGePoint2d position;
    double rotation = 0, height = 0.2, widthFactor = 1;
  } m_place;
  KvGePoint2d m_alignmentPoint;
  double m_elevation = 0, m_oblique = 0;
  KvString m_text;
  KvDbObjectId m_styleId;
  KvInt16 m_generation = 0, m_horizontalMode = KvDb::kTextLeft, m_verticalMode = KvDb::kTextBase;
  bool m_isHeightGiven = false;
};

class KvDbTextImpl : public KvDbPlanarEntityImpl, public KvTextValues {
public:
  KvDbObjectId styleId() const;
  KvGePoint2d takePoint(const KvGePoint3d& world); // also sets the elevation
  void justify();
  bool isJustified() const { return m_horizontalMode != KvDb::kTextLeft || m_verticalMode != KvDb::kTextBase; }
  bool isBetweenPoints() const { return m_horizontalMode == KvDb::kTextAligned || m_horizontalMode == KvDb::kTextFit; }
  // An annotative text is drawn in each view with the size for its scale, and the others in all views at once.
  bool drawInWorld(KvGiWorldDraw* draw, const KvString& text) const; // returns false if it must be drawn in each view
  void drawInView(const KvDbText* entity, KvGiViewportDraw* draw, const KvString& text) const;
  void copyFromContextData(KvDbObject* entity, const KvDbObjectContextData* data,
                           const KvDbObjectContextData* previous) override;

  KvGePoint3d pointOnPlane() const override { return toWorld({m_place.position, m_elevation}); }
  void setNormal(const KvGeVector3d& normal) override;
  void transformBy(const KvGeMatrix3d& matrix) override;

  void fileFields(KvDwgFields& file) override;
  void dxfOutSubclasses(KvDbDxfFiler* filer) const override;
  void dxfInSubclasses(KvDbDxfFiler* filer) override;
  KvResult dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) override;
  void setMissingElevation(double elevation) override;
  void repair(const KvDbFiler* filer, const KvDbEntity* entity) override;

protected:
  virtual const KvString& shownText() const { return m_text; } // the text for which the placement is stored
  void dxfOutText(KvDbDxfFiler* filer) const;                  // all groups except the vertical mode

private:
  bool dependsOnView() const;
  // The alignment point of a left-justified text is usually unset, and stays so when the text is moved.
  bool hasAlignmentPoint() const { return isJustified() || m_alignmentPoint.x != 0 || m_alignmentPoint.y != 0; }
  // These two copy the text: the application may save the drawing while it chooses a font, which replaces m_text.
  // `size` is a factor for the height.
  void draw(KvGiCommonDraw* draw, KvString text, double size) const;
  Placement placementOf(KvString text, KvGiTextStyle style, const KvGiContext& context, double size = 1) const;
  void filePacked(KvDwgFields& file);
};
