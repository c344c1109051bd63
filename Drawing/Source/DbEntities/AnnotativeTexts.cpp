// Texts, attributes and dimension styles as annotative objects. A text has the same place at each annotation scale, and
// another height.
#include "Annotation/AnnotativeMark.h"
#include "Annotation/ShownSpace.h"
#include "DbBlockReference.h"
#include "DbDimStyleTable.h"
#include "DbObjectContextPE.h"
#include "DbTextImpl.h"
#include "Gi/KvGiViewportDraw.h"
#include "Gi/KvGiWorldDraw.h"
#include "Entities/EntityChecks.h"

namespace {

// Supplies the data of a text for one scale. It only stores the context, as nothing else is
// derived for a text.
class TextScales : public KvDbObjectContextPE {
  KvDbObjectContextDataPtr deriveContextData(const KvDbObject*, const KvDbObjectContext& context,
                                             const KvDbObjectContext&) const override {
    const KvDbAnnotScaleObjectContextDataPtr data = KvDbAnnotScaleObjectContextData::createObject();
    data->setContext(context);
    return data;
  }
};

} // namespace

KV_DEFINE_EXTENSION(ScalesOfTexts, KvDbText, KvDbObjectContextInterface, TextScales);
KV_DEFINE_EXTENSION(AnnotativeTexts, KvDbText, KvDbAnnotativeObjectPE, KvDbAnnotativeEntityPE);
KV_DEFINE_EXTENSION(AnnotativeDimStyles, KvDbDimStyleTableRecord, KvDbAnnotativeObjectPE, KvDbAnnotativeRecordPE);

// An annotative reference scales its attributes itself.
bool KvDbTextImpl::dependsOnView() const {
  // An owner that is not a block reference gives a null pointer here. It counts as one that does
  // no scaling, so the text itself has to be drawn by view.
  if (!isAnnotativeForRendering()) return false;
  const KvDbBlockReferencePtr owner = KvDbBlockReference::cast(ownerId().openObject());
  return owner.isNull() || !kvdbEntityImplOf(owner)->isAnnotativeForRendering();
}

void KvDbTextImpl::copyFromContextData(KvDbObject*, const KvDbObjectContextData* data,
                                       const KvDbObjectContextData* previous) {
  // The factor applies to the current height: a relative size of 2 turns a height of 2.5 into 5.
  // justify() comes last, because the place of justified text depends on its height.
  m_place.height *= relativeSize(data, previous);
  justify();
}

bool KvDbTextImpl::drawInWorld(KvGiWorldDraw* draw, const KvString& text) const {
  const bool isScaled = dependsOnView();
  if (isScaled && !kvdbIsForAllViews(draw)) return false; // drawn in each view
  this->draw(draw, text, isScaled ? currentSize() : 1);
  return true;
}

// A text that does not depend on the view skips the lookup and keeps the size 1. Otherwise the
// lookup supplies the size, and nothing is drawn if it fails.
void KvDbTextImpl::drawInView(const KvDbText* entity, KvGiViewportDraw* draw, const KvString& text) const {
  KvDbAnnotScaleObjectContextDataPtr data;
  if (double size = 1; !dependsOnView() || kvdbGetContextDataAndScale(draw, entity, data, &size, false))
    this->draw(draw, text, size);
}
