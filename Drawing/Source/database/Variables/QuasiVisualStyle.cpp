// The quasi-variables of the active view's visual style. They do not change styles that have a name or that other views
// use: in this case, the view first gets its own copy.
#include "ActiveView.h"
#include "DbDictionary.h"
#include "DbUnitsFormatter.h"
#include "DbVisualStyle.h"
#include "QuasiVariable.h"
#include "Visuals/VisualStyleUse.h"
#include <cmath>

namespace KvByName {
namespace {
namespace Look {

using namespace KvGiVisualStyleProperties;
using Style = KvDbVisualStyle;
using Faces = KvGiFaceStyle;
using Edges = KvGiEdgeStyle;
using Display = KvGiDisplayStyle;

KvInt32 number(const Style& style, Property property) { return style.trait(property)->asInt(); }

// --- colours. "BYENTITY" means no colour.

constexpr KvChar kByEntity[] = L"BYENTITY";

KvString visualStyleColorToText(const KvCmEntityColor& value) {
  KvCmColor color;
  color.setColor(value.color());
  // A colour without a method must be handled here to get the word that textToVisualStyleColor
  // turns back into kNone.
  return color.colorMethod() == KvCmEntityColor::kNone ? KvString(kByEntity) : KvDbUnitsFormatter::formatColor(color);
}

KvCmColor textToVisualStyleColor(const KvString& typed, const KvChar* name) {
  // Quotation marks and case are removed only for the comparison with the keywords, so "ByEntity"
  // in quotes is recognized. Other colours are parsed from the text as typed.
  const KvString text = KvString(typed).trimLeft(L'"').trimRight(L'"').makeUpper();
  // The numbers 257 and 256 are accepted in place of the two words, so they must be compared
  // before the text is parsed as a colour.
  if (text == kByEntity || text == L"257") return KvCmEntityColor::kNone;
  if (text == L"BYLAYER" || text == L"256") return KvCmEntityColor::kByLayer;
  KvCmColor color;
  try {
    color = KvDbUnitsFormatter::unformatColor(typed);
  } catch (const KvError&) {
    // Replaces the error of the parser by one that names the variable.
    throw KvError_InvalidSysvarValue(name);
  }
  // BYLAYER is accepted only in the forms compared above, not in another one that the parser may
  // understand.
  if (color.isByLayer()) throw KvError_InvalidSysvarValue(name);
  return color;
}

// --- the visual style

KvDbVisualStylePtr currentVisualStyle(const KvDbDatabase* database) {
  // Takes the style that the active view shows, or the default 2D wireframe if it has none that
  // can be opened. Callers use the result without a test.
  const KvDbObjectId own = KvActiveView(database)(&KvAbstractViewPE::visualStyle);
  const KvDbVisualStylePtr style = Style::cast(own.openObject());
  return style.isNull() ? KvDbVisualStylePtr(kvdbDefaultVisualStyle(database, L"2dWireframe").safeOpenObject()) : style;
}

// Sets properties that 2D wireframe does not use, because it is drawn in a different way.
void setDefaultsMissingIn2dWireframe(Style& style) {
  style.setTrait(kFaceLightingModel, KvInt32{Faces::kSmooth});
  style.setTraitFlag(kEdgeModifiers, Edges::kColor, true);
  // An edge colour that is already set is kept; only a missing one becomes the foreground colour.
  // The other properties here are overwritten in any case.
  if (const KvCmColor foreground(KvCmEntityColor::kForeground); style.trait(kEdgeColor)->asColor().isNone())
    style.setTrait(kEdgeColor, &foreground);
  style.setTrait(kEdgeSilhouetteWidth, 5);
}

KvDbVisualStylePtr writableVisualStyle(KvDbDatabase* database) {
  const KvDbVisualStylePtr current = currentVisualStyle(database);
  // The style may be changed in place only if both conditions hold: it has no name of its own, and
  // no view other than the active one uses it. The active viewport is passed so that its own use
  // does not count.
  if (isAnonymousVisualStyle(current) &&
      !isVisualStyleShared(database, current->objectId(), database->activeViewportId()))
    return current->objectId().safeOpenObject(KvDb::kForWrite);
  // From here on the view gets a copy, and so the view itself must be open for writing as well.
  const KvActiveView view(database, KvDb::kForWrite);
  const KvDbVisualStylePtr copy = current->clone();
  copy->setDescription(L"*");
  copy->setType(KvGiVisualStyle::kCustom);
  // Asks the original for its type, because the copy has already become kCustom.
  if (current->type() == KvGiVisualStyle::k2dWireframe) setDefaultsMissingIn2dWireframe(*copy);
  const KvDbDictionaryPtr styles = database->getVisualStyleDictionaryId(true).safeOpenObject(KvDb::kForWrite);
  // The dictionary replaces the key "*" by a generated name, so that several copies can exist side
  // by side. The view then refers to the new entry by its id.
  view(&KvAbstractViewPE::setVisualStyle, styles->setAt(L"*", copy));
  return copy;
}

// --- how the properties of a style contain a variable. Each class has read(style) and write(style, value).

template<Property property> struct Number {
  static int read(const Style& style) { return number(style, property); }
  static void write(Style& style, int value) { style.setTrait(property, value); }
};

template<Property property, int times = 1> struct Rounded { // stored as a real
  static int read(const Style& style) {
    // Rounds to the nearest whole number. With times = 100, a stored 0.25 gives floor(25.5) = 25,
    // and -0.6 gives floor(-59.5) = -60.
    const double whole = std::floor(style.trait(property)->asDouble() * times + 0.5);
    // The size is tested before the cast, since converting a real that is too large for an int is
    // undefined. Values that are not a number fail the comparison too and are read as 0.
    return std::abs(whole) <= 0x7FFF ? static_cast<int>(whole) : 0; // files may contain any value
  }
  // Without the cast this would be a division of integers, and 60 / 100 would store 0 and not 0.6.
  static void write(Style& style, int value) { style.setTrait(property, static_cast<double>(value) / times); }
};

template<Property property, KvUInt32 flag> struct Flag {
  static int read(const Style& style) { return style.traitFlag(property, flag); }
  // Negative numbers switch the flag off, just like 0. Switched and Materials rely on this.
  static void write(Style& style, int value) { style.setTraitFlag(property, flag, value > 0); }
};

// The value of the variable is the position in the list. For VSLIGHTINGQUALITY the list is 1, 2,
// 3, so the values 0, 1 and 2 are stored as 1, 2 and 3.
template<Property property, int... stored> struct Choice { // other stored values are read as 0
  static constexpr int kStored[] = {stored...};
  static int read(const Style& style) {
    const int* found = std::find(std::begin(kStored), std::end(kStored), number(style, property));
    return found == std::end(kStored) ? 0 : static_cast<int>(found - kStored);
  }
  // The value is used as an index without a test, so the range given at registration must end at
  // the last position of the list.
  static void write(Style& style, int value) { style.setTrait(property, kStored[value]); }
};

// Joins a flag and an amount in one signed number. Writing -60 clears the flag and stores 60, and
// reading then gives 60 * -1 = -60. With whenOff = 0, as for VSHALOGAP, the variable reads as 0
// while the flag is off, whatever amount is stored.
template<class Switch, class Amount, int whenOff = -1> struct Switched { // the amount is kept when switched off
  static int read(const Style& style) {
    return static_cast<KvInt16>(Amount::read(style)) * (Switch::read(style) ? 1 : whenOff);
  }
  static void write(Style& style, int value) {
    // The flag gets the signed value, since its sign is what switches it on or off; the amount
    // gets the value without the sign.
    Switch::write(style, value);
    Amount::write(style, std::abs(value));
  }
};

struct Shadows : Number<kDisplayShadowType> {
  // Higher stored types are read as 2, the largest value that can be set.
  static int read(const Style& style) { return std::min(Number::read(style), 2); }
};

struct Materials {
  using Plain = Flag<kDisplaySettings, Display::kMaterials>;
  using Textured = Flag<kDisplaySettings, Display::kTextures>;
  // The texture flag counts only if materials are on: the value is 0 without them, 1 with plain
  // materials and 2 with textures.
  static int read(const Style& style) { return Plain::read(style) ? 1 + Textured::read(style) : 0; }
  static void write(Style& style, int value) {
    Plain::write(style, value);
    // The values 0, 1 and 2 become -1, 0 and 1, and Flag sets its bit only for the last.
    Textured::write(style, value - 1);
  }
};

template<Property property> struct Tint {
  static KvString read(const Style& style) { return visualStyleColorToText(style.trait(property)->asColor()); }
  static void write(Style& style, const KvCmColor& color) { style.setTrait(property, &color); }
};

struct EdgeTint : Tint<kEdgeColor> {
  using Switch = Flag<kEdgeModifiers, Edges::kColor>;
  // While the flag is off, the stored colour has no effect and is not shown; the variable reads as
  // if there were none.
  static KvString read(const Style& style) { return Switch::read(style) ? Tint::read(style) : KvString(kByEntity); }
  static void write(Style& style, const KvCmColor& color) {
    // The flag follows the colour: BYENTITY clears it, any other colour sets it.
    Switch::write(style, !color.isNone());
    Tint::write(style, color);
  }
};

// --- hidden edges can only look different if there are faces in front of them

void adjustFacesForHiddenEdges(Style& style, bool on) {
  // Changes a property only if it has exactly the expected value, so that other choices for the
  // faces are kept.
  const auto replace = [&](Property property, KvInt32 from, KvInt32 to) {
    if (number(style, property) == from) style.setTrait(property, to);
  };
  if (on) {
    // Invisible faces would cover nothing. They become constant faces, and those with their own
    // colour take that of the background, so that they hide edges without being seen.
    replace(kFaceLightingModel, Faces::kInvisible, Faces::kConstant);
    replace(kFaceColorMode, Faces::kOwnColor, Faces::kBackgroundColor);
  } else if (style.traitFlag(kEdgeStyles, Edges::kObscured)) {
    // If there are no edges, the faces stay visible; otherwise nothing of the objects would be
    // left to see.
    if (number(style, kEdgeModel) != Edges::kNoEdges) replace(kFaceLightingModel, Faces::kConstant, Faces::kInvisible);
    replace(kFaceColorMode, Faces::kBackgroundColor, Faces::kObjectColor);
  }
}

// `asOtherEdges` is the value for which hidden edges look like the others: 1 for the flag that
// shows them, solid for the linetype. Any other value needs faces that cover them.
template<class Trait, int asOtherEdges> struct Hidden : Trait {
  static void write(Style& style, int value) {
    // Has to be stored first, because adjustFacesForHiddenEdges reads the kObscured flag. After
    // VSOBSCUREDEDGES is set to 1, the flag is on and `on` is false, so constant faces become
    // invisible again.
    Trait::write(style, value);
    adjustFacesForHiddenEdges(style, value != asOtherEdges);
  }
};

struct HiddenTint : Tint<kEdgeObscuredColor> {
  static void write(Style& style, const KvCmColor& color) {
    Tint::write(style, color);
    // The same rule for the colour: without one of their own, hidden edges look like the others.
    adjustFacesForHiddenEdges(style, !color.isNone());
  }
};

// --- sources of variables

template<class Trait> struct NumberOfStyle {
  static KvInt16 get(const KvDbDatabase* database) {
    return static_cast<KvInt16>(Trait::read(*currentVisualStyle(database)));
  }
  // Reading uses the current style as it is; only a change calls writableVisualStyle, which may
  // give the view a new copy. The copy is thus made inside changeQuasi, together with the change
  // itself.
  static void set(KvDbDatabase* database, KvInt16 value) { Trait::write(*writableVisualStyle(database), value); }
};

// faces and edges cannot both be switched off
template<class Trait, class Other> struct RequiresOtherVisible : NumberOfStyle<Trait> {
  static void check(KvDbDatabase* database, const KvChar* name, int) {
    if (NumberOfStyle<Other>::get(database) == 0) throw KvError_InvalidSysvarValue(name);
  }
};

template<class Trait> struct ColorOfStyle {
  // Quasi compares this text with the typed one, so another spelling of the same colour, such as
  // BYENTITY in quotation marks, is treated as a change.
  static KvString get(const KvDbDatabase* database) { return Trait::read(*currentVisualStyle(database)); }
  // Parses the text only for the error; set parses it again once the value has been accepted.
  static void check(KvDbDatabase*, const KvChar* name, const KvString& text) { textToVisualStyleColor(text, name); }
  static void set(KvDbDatabase* database, const KvString& text) {
    Trait::write(*writableVisualStyle(database), textToVisualStyleColor(text, L""));
  }
};

template<Name name, int min, int max, class Trait> void enterNumber() {
  enterQuasi<name, Int, InRange<min, max, NumberOfStyle<Trait>>>();
}
template<Name name, class Trait> void enterColor() { enterQuasi<name, Text, ColorOfStyle<Trait>>(); }

using FaceModel = Choice<kFaceLightingModel, Faces::kInvisible, Faces::kSmooth, Faces::kWarmCool>;
using EdgeModel = Number<kEdgeModel>;

void registerFaces() {
  // The list does not contain kConstant, so faces that were made constant to cover hidden edges
  // read as 0, like invisible ones.
  enterQuasi<L"VSFACESTYLE", Int, InRange<0, 2, RequiresOtherVisible<FaceModel, EdgeModel>>>();
  enterNumber<L"VSFACECOLORMODE", 0, 3,
              Choice<kFaceColorMode, Faces::kObjectColor, Faces::kMonoColor, Faces::kTinted, Faces::kGray>>();
  enterColor<L"VSMONOCOLOR", Tint<kFaceMonoColor>>();
  enterNumber<L"VSFACEOPACITY", -100, 100,
              Switched<Flag<kFaceModifiers, Faces::kOpacity>, Rounded<kFaceOpacityLevel, 100>>>();
  enterNumber<L"VSFACEHIGHLIGHT", -100, 100,
              Switched<Flag<kFaceModifiers, Faces::kSpecular>, Rounded<kFaceSpecularAmount>>>();
  enterNumber<L"VSLIGHTINGQUALITY", 0, 2, Choice<kFaceLightingQuality, 1, 2, 3>>();
  enterNumber<L"VSMATERIALMODE", 0, 2, Materials>();
  enterNumber<L"VSBACKGROUNDS", 0, 1, Flag<kDisplaySettings, Display::kBackgrounds>>();
  enterNumber<L"VSSHADOWS", 0, 2, Shadows>();
}

void registerEdges() {
  using Overhang = Switched<Flag<kEdgeModifiers, Edges::kOverhang>, Number<kEdgeOverhangAmount>>;
  using HiddenEdges = Hidden<Flag<kEdgeStyles, Edges::kObscured>, 1>;
  using HiddenLinetype = Hidden<Number<kEdgeObscuredLinetype>, Edges::kSolid>;
  enterQuasi<L"VSEDGES", Int, InRange<0, 2, RequiresOtherVisible<EdgeModel, FaceModel>>>();
  enterColor<L"VSEDGECOLOR", EdgeTint>();
  enterNumber<L"VSEDGESMOOTH", 0, 180, Rounded<kEdgeCreaseAngle>>();
  enterNumber<L"VSEDGEJITTER", -3, 3, Switched<Flag<kEdgeModifiers, Edges::kJitter>, Number<kEdgeJitterAmount>>>();
  // VSEDGELEX and VSEDGEOVERHANG are two names for the same properties: setting one also changes
  // what the other returns, but only the name that was used is notified.
  enterNumber<L"VSEDGELEX", -100, 100, Overhang>();
  enterNumber<L"VSEDGEOVERHANG", -100, 100, Overhang>();
  enterNumber<L"VSHALOGAP", 0, 100, Switched<Flag<kEdgeModifiers, Edges::kHaloGap>, Number<kEdgeHaloGap>, 0>>();
  enterNumber<L"VSISOONTOP", 0, 1, Flag<kEdgeModifiers, Edges::kAlwaysOnTop>>();
  enterNumber<L"VSSILHEDGES", 0, 1, Flag<kEdgeStyles, Edges::kSilhouette>>();
  enterNumber<L"VSSILHWIDTH", 1, 25, Number<kEdgeSilhouetteWidth>>();
  enterNumber<L"VSINTERSECTIONEDGES", 0, 1, Flag<kEdgeStyles, Edges::kIntersection>>();
  enterNumber<L"VSINTERSECTIONLTYPE", 1, 11, Number<kEdgeIntersectionLinetype>>();
  enterColor<L"VSINTERSECTIONCOLOR", Tint<kEdgeIntersectionColor>>();
  // The names with OBSCURED and OCCLUDED are such pairs too, for the flag as well as for linetype
  // and colour, so both names of a pair must keep the same trait and range.
  enterNumber<L"VSOBSCUREDEDGES", 0, 1, HiddenEdges>();
  enterNumber<L"VSOCCLUDEDEDGES", 0, 1, HiddenEdges>();
  enterNumber<L"VSOBSCUREDLTYPE", 1, 11, HiddenLinetype>();
  enterNumber<L"VSOCCLUDEDLTYPE", 1, 11, HiddenLinetype>();
  enterColor<L"VSOBSCUREDCOLOR", HiddenTint>();
  enterColor<L"VSOCCLUDEDCOLOR", HiddenTint>();
}

} // namespace Look
} // namespace

void registerVisualStyleVars() {
  Look::registerFaces();
  Look::registerEdges();
}

} // namespace KvByName
