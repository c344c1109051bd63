/*
 * Gives faces, edges and display settings their own views of numbered visual style properties.
 * Each set() copies its group from another view through copyTraits.
 */
#include "Gi/KvGiStyleViews.h"

#include "Gi/KvGiVisualStyle.h"

using namespace KvGiVisualStyleProperties;

KV_NO_CONS_DEFINE_MEMBERS(KvGiFaceStyle, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGiEdgeStyle, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGiDisplayStyle, KvRxObject);

// Reads the flags first, so that the other bits of the property survive.
void KvGiStyleView::setFlag(Property property, KvUInt32 flag, bool on) {
  const KvUInt32 flags = whole<KvUInt32>(property);
  setWhole(property, on ? flags | flag : flags & ~flag);
}

void KvGiStyleView::copyTraits(const KvGiStyleView& source, Property first, Property last) {
  // Includes `last` and visits every number between, so a group must be numbered without foreign
  // properties inside.
  for (Property property = first; property <= last; property = Property(property + 1)) {
    if (KvGiVisualStyle::propertyType(property) == KvGiVariant::kColor)
      setColor(property, source.color(property));
    else
      setValue(property, source.value(property));
  }
}

void KvGiFaceStyle::set(const KvGiFaceStyle& source) { copyTraits(source, kFaceLightingModel, kFaceMonoColor); }

void KvGiEdgeStyle::set(const KvGiEdgeStyle& source) {
  copyTraits(source, kEdgeModel, kEdgeHidePrecision);
  // These two are copied on their own, after the range.
  setWiggleAmount(source.wiggleAmount(), false);
  setEdgeStyleApply(source.edgeStyleApply());
}

void KvGiDisplayStyle::set(const KvGiDisplayStyle& source) {
  copyTraits(source, Property::kDisplaySettings, kDisplayShadowType);
}
