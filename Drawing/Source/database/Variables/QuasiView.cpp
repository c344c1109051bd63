// The quasi-variables of the active view, and those that have separate values for model space and paper space.
#include "ActiveView.h"
#include "DbDictionary.h"
#include "DbLayout.h"
#include "DbViewport.h"
#include "DbViewportTable.h"
#include "DbVisualStyle.h"
#include "Ge/KvGeLine3d.h"
#include "Ge/KvGePlane.h"
#include "QuasiVariable.h"
#include "Visuals/VisualStyleUse.h"

namespace KvByName {
namespace {

using Data = KvDbAbstractViewportData;
using Point3d = Coded<KvResBuf::kRtPoint3d>;
using Spacing = Coded<KvResBuf::kRtPoint2d>;

// --- properties of the active view

template<class T, auto getter> struct OfView {
  // The cast lets a variable have another type than its property, as with DEFAULTLIGHTING, a
  // number that comes from the bool isDefaultLightingOn.
  static T get(const KvDbDatabase* database) { return static_cast<T>(KvActiveView(database)(getter)); }
};

template<auto getter> struct AsSeen {
  static double get(const KvDbDatabase* database) { return KvActiveView(database).seen(getter); }
};

template<class T, auto getter, auto setter> struct InView : OfView<T, getter> {
  // Writes to the view that is active at the time of the call. The value is first cast to the type
  // that the getter returns, the reverse of the cast in OfView::get.
  static void set(KvDbDatabase* database, const T& value) {
    const KvActiveView view(database, KvDb::kForWrite);
    (void)view(setter, static_cast<decltype(view(getter))>(value)); // InRange has checked the value
  }
};

struct Elevation : InView<double, &Data::elevation, &Data::setElevation> {
  // The elevation is stored first, as applyUcs is to work with the new value. It uses a second
  // KvActiveView because the one in InView::set has ended when that returns.
  static void set(KvDbDatabase* database, double elevation) {
    InView::set(database, elevation);
    KvActiveView(database, KvDb::kForWrite).applyUcs();
  }
};

struct SnapUnit : InView<KvGeVector2d, &Data::snapIncrement, &Data::setSnapIncrement> {
  static void check(KvDbDatabase* database, const KvChar* name, const KvGeVector2d& spacing) {
    // Both sides must be greater than 1e-13, so zero and negative spacings are refused: (10, 0)
    // fails because of its second side.
    for (const double side : {spacing.x, spacing.y})
      KvSysVarValidator<double>(database, name, side).validateGreater(1e-13);
  }
};

// One bit of a variable that packs several yes/no properties of the view. Its position in the
// array is the number of the bit.
struct ViewBit {
  bool (Data::*getter)(const KvRxObject*) const;
  void (Data::*setter)(KvRxObject*, bool) const;
  // The answer of the getter for which the bit is 1. With false, the bit has the opposite meaning
  // of the property.
  bool whenSet;
};
constexpr ViewBit kIconBits[] = {{&Data::isUcsIconVisible, &Data::setUcsIconVisible, true},
                                 {&Data::isUcsIconAtOrigin, &Data::setUcsIconAtOrigin, true}};
// The first and third properties are inverted: bit 0 is 1 if the grid is not bound to the limits,
// and bit 2 if its subdivision is not restricted.
constexpr ViewBit kGridBits[] = {{&Data::isGridBoundToLimits, &Data::setGridBoundToLimits, false},
                                 {&Data::isGridAdaptive, &Data::setGridAdaptive, true},
                                 {&Data::isGridSubdivisionRestricted, &Data::setGridSubdivisionRestricted, false},
                                 {&Data::isGridFollow, &Data::setGridFollow, true}};

template<const auto& bits> struct ViewBits { // from the lowest bit
  static KvInt16 get(const KvDbDatabase* database) {
    const KvActiveView view(database);
    int value = 0;
    // For a grid that is bound to the limits, adaptive and restricted but does not follow, the
    // comparisons give 0, 1, 0 and 0 from the lowest bit, so the value is 2. If it is not bound to
    // the limits, the value is 3.
    for (size_t i = 0; i < std::size(bits); ++i) value |= (view(bits[i].getter) == bits[i].whenSet) << i;
    return static_cast<KvInt16>(value);
  }
  static void set(KvDbDatabase* database, KvInt16 value) {
    const KvActiveView view(database, KvDb::kForWrite);
    // The inverse of get. For a grid value of 2, bit 0 is 0 and whenSet is false; these are equal,
    // so the grid becomes bound to the limits. Bits beyond the array would be ignored, but InRange
    // refuses such values first.
    for (size_t i = 0; i < std::size(bits); ++i) view(bits[i].setter, ((value >> i & 1) != 0) == bits[i].whenSet);
  }
};

struct ViewportNumber : Computed<currentViewportNumber> {
  // The viewport found is not used. The search is made here so that a number without a viewport
  // fails before anything is notified.
  static void check(KvDbDatabase* database, const KvChar*, KvInt16 number) { kvdbViewportOfNumber(database, number); }
  static void set(KvDbDatabase* database, KvInt16 number) { activateViewportByNumber(database, number); }
};

// --- camera

KvGePoint3d storedTarget(const KvDbDatabase* database) {
  const KvDbObjectPtr view = KvActiveView(database).object;
  // With TILEMODE on, the active view is a record of the viewport table, otherwise a viewport
  // object. The two classes have different getters for the target, so the cast must match the
  // mode.
  return database->getTILEMODE() ? KvDbViewportTableRecordPtr(view)->target() : KvDbViewportPtr(view)->viewTarget();
}

// The matrix built from the origin and the axes leads from the UCS to the world, so its inverse is
// returned. With the origin at (10, 0, 0) and the axes of the world, the world point (12, 3, 0)
// becomes (2, 3, 0).
KvGeMatrix3d worldToUcsOf(const KvActiveView& view) {
  KvGePoint3d origin;
  KvGeVector3d xAxis, yAxis;
  // Fills in the three variables, which are declared without values of their own.
  view(&Data::getUcs, origin, xAxis, yAxis);
  return KvGeMatrix3d().setCoordSystem(origin, xAxis, yAxis, xAxis.crossProduct(yAxis)).inverse();
}

KvGeVector3d viewDirectionInUcs(const KvDbDatabase* database) {
  const KvActiveView view(database);
  // A direction is a vector, so only the axes of the UCS have an effect on it, not its origin.
  return worldToUcsOf(view) * view.seen(&KvAbstractViewPE::direction);
}

// Returns the point at which the line of sight intersects the XY plane of the UCS or, if it is parallel to that, the ZX
// plane.
KvGePoint3d viewCenterInUcs(const KvDbDatabase* database) {
  const KvActiveView view(database);
  const KvGeMatrix3d toUcs = worldToUcsOf(view);
  // Target and direction are converted first, so the planes below can simply pass through the
  // origin of the UCS.
  const KvGeLine3d sight(toUcs * view.seen(&KvAbstractViewPE::target), toUcs * view.seen(&KvAbstractViewPE::direction));
  // The XY plane is tried first. With the world as UCS and the target (4, 5, 7), a view along Z
  // gives (4, 5, 0). A view along Y never meets that plane and gives (4, 0, 7) on the ZX plane.
  for (const KvGeVector3d& normal : {KvGeVector3d::kZAxis, KvGeVector3d::kYAxis})
    if (KvGePoint3d center; KvGePlane(KvGePoint3d(), normal).intersectWith(sight, center)) return center;
  // A view along the X axis is parallel to both planes. The result is then the origin of the
  // world, in UCS coordinates.
  return toUcs * KvGePoint3d();
}

KvInt32 viewModeBits(const KvDbDatabase* database) {
  const KvActiveView view(database);
  // The bits count 1, 2, 4, 8 and 16. The last is inverted: it is set if the front clipping plane
  // is not at the eye. A perspective view with only front clipping, away from the eye, gives 1 + 2
  // + 16 = 19.
  return view.seen(&KvAbstractViewPE::isPerspective) | view.seen(&KvAbstractViewPE::isFrontClipOn) << 1 |
         view.seen(&KvAbstractViewPE::isBackClipOn) << 2 | view(&Data::isUcsFollowModeOn) << 3 |
         !view(&Data::isFrontClipAtEyeOn) << 4;
}

struct Perspective : OfView<bool, &Data::isPerspective> {
  static void check(KvDbDatabase* database, const KvChar*, bool on) {
    // On the sheet itself the variable has no effect. A value is accepted without an error, and
    // set then returns without a change.
    if (isPaper(database)) return;
    // it does not show anything yet
    if (!(KvActiveView(database)(&Data::fieldHeight) > 0)) throw KvError(eInvalidInput);
    // The result is not needed yet, but an error in finding the style should come before the
    // notifications.
    if (on) styleWithDepth(database);
  }
  static void set(KvDbDatabase* database, bool on) {
    if (isPaper(database)) return;
    const KvActiveView view(database, KvDb::kForWrite);
    // setView replaces all parameters of the view at once, so the current ones are read and passed
    // back. Only the perspective flag is new.
    view.data->setView(view.object, view(&Data::target), view(&Data::direction), view(&Data::upVector),
                       view(&Data::fieldWidth), view(&Data::fieldHeight), on, view(&Data::viewOffset));
    // Switching off keeps the render mode and the visual style, including those that were set when
    // perspective was switched on.
    if (!on) return;
    // Perspective is not combined with the 2D mode. Any other render mode is kept.
    if (view(&Data::renderMode) == KvDb::k2DOptimized) view(&Data::setRenderMode, KvDb::kWireframe);
    view(&Data::setVisualStyle, styleWithDepth(database));
  }

private:
  static bool isPaper(const KvDbDatabase* database) {
    // True if a layout is current and its overall viewport is the active one, which means that the
    // user works on the sheet and not inside a viewport.
    return !database->getTILEMODE() &&
           database->activeViewportId() ==
               KvDbLayoutPtr(database->currentLayoutId().safeOpenObject())->overallVportId();
  }
  // the style of the view, unless that is 2D wireframe
  static KvDbObjectId styleWithDepth(const KvDbDatabase* database) {
    const KvDbObjectId own = KvActiveView(database)(&Data::visualStyle);
    const KvDbVisualStylePtr style = KvDbVisualStyle::cast(own.openObject());
    // A view without a style, or with one that cannot be opened, is treated like 2D wireframe and
    // gets the default style.
    if (!style.isNull() && style->type() != KvGiVisualStyle::k2dWireframe) return own;
    return kvdbDefaultVisualStyle(database, L"Wireframe");
  }
};

// --- separate values for model space and paper space

template<class Model, class Paper> struct OfSpace {
  // The space is determined at each access, so the same variable can change its value when the
  // user changes between model space and paper space.
  static auto get(const KvDbDatabase* database) {
    return isModelSpaceCurrent(database) ? Model::get(database) : Paper::get(database);
  }
};
template<class Model, class Paper> struct InSpace : OfSpace<Model, Paper> {
  // Quasi converts the value to the type of the model space variable, so the setter for paper
  // space must accept that type too.
  static void set(KvDbDatabase* database, const ValueOf<Model>& value) {
    isModelSpaceCurrent(database) ? Model::set(database, value) : Paper::set(database, value);
  }
};
// The members for paper space have an additional P: LIMMIN stands for getLIMMIN in model space and
// getPLIMMIN in paper space.
#define KV_OF_SPACE(N) OfSpace<Member<&KvDbDatabase::get##N>, Member<&KvDbDatabase::getP##N>>
#define KV_IN_SPACE(N)                                                                                                 \
  InSpace<Member<&KvDbDatabase::get##N, &KvDbDatabase::set##N>, Member<&KvDbDatabase::getP##N, &KvDbDatabase::setP##N>>

struct UcsName { // the number of an orthographic UCS, otherwise the id of the record
  static KvResBufPtr buffer(const KvDbDatabase* database) {
    const KvInt16 side = KV_OF_SPACE(UCSORTHOVIEW)::get(database);
    // Only 1 to 6 are sides. For any other number the variable has the form of an object, with the
    // id of the record for the current space.
    return side >= 1 && side <= 6 ? Int::buffer(side) : Ucs::buffer(KV_OF_SPACE(UCSNAME)::get(database));
  }
};

bool isUcsTheWorld(const KvDbDatabase* database) {
  // The Z axis needs no test, because it follows from the other two.
  return KV_OF_SPACE(UCSORG)::get(database) == KvGePoint3d() &&
         KV_OF_SPACE(UCSXDIR)::get(database) == KvGeVector3d::kXAxis &&
         KV_OF_SPACE(UCSYDIR)::get(database) == KvGeVector3d::kYAxis;
}

void registerCameraVars() {
  enterQuasi<L"CVPORT", Int, ViewportNumber>();
  enterQuasi<L"PERSPECTIVE", Int, Perspective>();
  enter<L"TARGET", Point3d, Computed<storedTarget>>();
  enter<L"VIEWCTR", Point3d, Computed<viewCenterInUcs>>();
  enter<L"VIEWDIR", Point3d, Computed<viewDirectionInUcs>>();
  enter<L"VIEWMODE", Long, Computed<viewModeBits>>();
  enter<L"VIEWSIZE", Real, AsSeen<&KvAbstractViewPE::fieldHeight>>();
  enter<L"VIEWTWIST", Angle, AsSeen<&KvAbstractViewPE::viewTwist>>();
  enter<L"FRONTZ", Real, OfView<double, &Data::frontClipDistance>>();
  enter<L"BACKZ", Real, OfView<double, &Data::backClipDistance>>();
  // InRange has to be the outer type: it inherits get and set from InView and adds the check that
  // Quasi calls before the change.
  enterQuasi<L"NAVVCUBEDISPLAY", Int,
             InRange<0, 3, InView<KvInt16, &Data::navvcubedisplay, &Data::setNavvcubedisplay>>>();
  enterQuasi<L"DEFAULTLIGHTING", Int,
             InRange<0, 1, InView<KvInt16, &Data::isDefaultLightingOn, &Data::setDefaultLightingOn>>>();
  enterQuasi<L"DEFAULTLIGHTINGTYPE", Int,
             InRange<0, 1, InView<KvInt16, &Data::defaultLightingType, &Data::setDefaultLightingType>>>();
}

void registerAidVars() {
  enterQuasi<L"GRIDMODE", Int, InView<bool, &Data::isGridOn, &Data::setGridOn>>();
  enterQuasi<L"GRIDUNIT", Spacing, InView<KvGeVector2d, &Data::gridIncrement, &Data::setGridIncrement>>();
  enterQuasi<L"GRIDMAJOR", Int, InRange<1, 100, InView<KvInt16, &Data::gridMajor, &Data::setGridMajor>>>();
  // The upper limits belong to the arrays: four bits allow 0 to 15, and the two bits of UCSICON 0
  // to 3. A further bit in an array also needs a higher limit here, or it cannot be set.
  enterQuasi<L"GRIDDISPLAY", Int, InRange<0, 15, ViewBits<kGridBits>>>();
  enterQuasi<L"SNAPMODE", Int, InView<bool, &Data::isSnapOn, &Data::setSnapOn>>();
  enterQuasi<L"SNAPUNIT", Spacing, SnapUnit>();
  enterQuasi<L"SNAPBASE", Point, InView<KvGePoint2d, &Data::snapBase, &Data::setSnapBase>>();
  enterQuasi<L"SNAPANG", Coded<KvResBuf::kRtAngle>, InView<double, &Data::snapAngle, &Data::setSnapAngle>>();
  enterQuasi<L"SNAPSTYL", Int, InView<bool, &Data::isSnapIsometric, &Data::setSnapIsometric>>();
  enterQuasi<L"SNAPISOPAIR", Int, InView<KvInt16, &Data::snapIsoPair, &Data::setSnapIsoPair>>();
  enterQuasi<L"UCSICON", Int, InRange<0, 3, ViewBits<kIconBits>>>();
  enterQuasi<L"UCSFOLLOW", Int, InView<bool, &Data::isUcsFollowModeOn, &Data::setUcsFollowModeOn>>();
  enterQuasi<L"UCSVP", Int, InView<bool, &Data::isUcsSavedWithViewport, &Data::setUcsPerViewport>>();
  enterQuasi<L"ELEVATION", Real, Elevation>();
}

void registerSpaceVars() {
  enterQuasi<L"INSBASE", Point3d, KV_IN_SPACE(INSBASE)>();
  enterQuasi<L"LIMMIN", Point, KV_IN_SPACE(LIMMIN)>();
  enterQuasi<L"LIMMAX", Point, KV_IN_SPACE(LIMMAX)>();
  enterQuasi<L"LIMCHECK", Int, KV_IN_SPACE(LIMCHECK)>();
  // Extents and UCS can only be read under these names, so they use OfSpace, which has no setter.
  enter<L"EXTMIN", Point3d, KV_OF_SPACE(EXTMIN)>();
  enter<L"EXTMAX", Point3d, KV_OF_SPACE(EXTMAX)>();
  enter<L"UCSORG", Point3d, KV_OF_SPACE(UCSORG)>();
  enter<L"UCSXDIR", Point3d, KV_OF_SPACE(UCSXDIR)>();
  enter<L"UCSYDIR", Point3d, KV_OF_SPACE(UCSYDIR)>();
  enter<L"UCSNAME", Object<map_type_UCSNAME>, UcsName>();
  enter<L"WORLDUCS", Int, Computed<isUcsTheWorld>>();
}
#undef KV_OF_SPACE
#undef KV_IN_SPACE

} // namespace

void registerViewVars() {
  registerCameraVars();
  registerAidVars();
  registerSpaceVars();
}

} // namespace KvByName
