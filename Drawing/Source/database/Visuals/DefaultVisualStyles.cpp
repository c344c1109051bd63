// The visual styles that every drawing has.
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbVisualStyle.h"

namespace {
using Style = KvGiVisualStyle;
enum Use { kForUsers, kInternal };

// The name is used twice, as the key in the dictionary and as the description of the style. A row
// added here reaches existing drawings too, the next time the function below runs on them.
constexpr struct {
  const KvChar* name;
  Style::Type type;
  Use use;
} kDefaultStyles[] = {
    {L"Flat", Style::kFlat, kInternal},
    {L"FlatWithEdges", Style::kFlatWithEdges, kInternal},
    {L"Gouraud", Style::kGouraud, kInternal},
    {L"GouraudWithEdges", Style::kGouraudWithEdges, kInternal},
    {L"2dWireframe", Style::k2dWireframe, kForUsers},
    {L"Wireframe", Style::kWireframe, kForUsers},
    {L"Hidden", Style::kHidden, kForUsers},
    {L"Basic", Style::kBasic, kInternal},
    {L"Realistic", Style::kRealistic, kForUsers},
    {L"Conceptual", Style::kConceptual, kForUsers},
    {L"Dim", Style::kDim, kInternal},
    {L"Brighten", Style::kBrighten, kInternal},
    {L"Thicken", Style::kThicken, kInternal},
    {L"Linepattern", Style::kLinepattern, kInternal},
    {L"Facepattern", Style::kFacepattern, kInternal},
    {L"ColorChange", Style::kColorChange, kInternal},
    {L"JitterOff", Style::kJitterOff, kInternal},
    {L"OverhangOff", Style::kOverhangOff, kInternal},
    {L"EdgeColorOff", Style::kEdgeColorOff, kInternal},
    {L"Shades of Gray", Style::kShadesOfGray, kForUsers},
    {L"Sketchy", Style::kSketchy, kForUsers},
    {L"X-Ray", Style::kXRay, kForUsers},
    {L"Shaded with edges", Style::kShadedWithEdges, kForUsers},
    {L"Shaded", Style::kShaded, kForUsers},
};
} // namespace

// Opens the dictionary for writing once, then creates a style for each row of the table whose name
// leads to an erased entry. The true asks for a dictionary that can be opened, as safeOpenObject()
// has to deliver one.
void kvdbVerifyDefVisualStyles(KvDbDatabase* database) {
  const KvDbDictionaryPtr styles = database->getVisualStyleDictionaryId(true).safeOpenObject(KvDb::kForWrite);
  for (const auto& [name, type, use] : kDefaultStyles) {
    // An entry that is not erased stays as it is, even if its type or description differs from the
    // table, so repeated calls do not overwrite a style.
    if (!styles->getAt(name).isErased()) continue;
    const KvDbVisualStylePtr style = KvDbVisualStyle::createObject();
    style->setDescription(name);
    style->setType(type);
    // Hidden, for example, gets false here and Dim gets true.
    style->setInternalUseOnly(use == kInternal);
    styles->setAt(name, style);
  }
}
