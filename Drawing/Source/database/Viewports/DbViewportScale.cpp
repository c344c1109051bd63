// The scale of a viewport: paper units per unit in model space.
#include "Scales/DbAnnotationScaleImpl.h"
#include "DbDatabase.h"
#include "DbScale.h"
#include "DbViewportImpl.h"
#include "Dictionaries/ObjectXrecords.h"
#include "ResBuf.h"
#include <iterator>

namespace {

constexpr KvConstString kViewportScaleRecord = L"ASDK_XREC_ANNOTATION_SCALE_INFO";

// Some values occur twice, such as 1 / 4 at index 2 and at index 30. standardScale returns the
// first match, so a scale set by the later type is reported as the earlier one.
constexpr double kViewportScales[] = { // starting with k1_1
    1,        1. / 2,  1. / 4,  1. / 5,  1. / 8,  1. / 10, 1. / 16,   1. / 20,  1. / 30,  1. / 40,  1. / 50,
    1. / 100, 2,       4,       8,       10,      100,     1. / 1536, 1. / 768, 1. / 384, 1. / 192, 1. / 128,
    1. / 96,  1. / 64, 1. / 48, 1. / 32, 1. / 24, 1. / 16, 1. / 12,   1. / 8,   1. / 4,   1. / 2,   1};
// Both directions index the table with type - k1_1, so it must have one entry for each type of
// that range.
static_assert(std::size(kViewportScales) == KvDbViewport::k1ft_1ft - KvDbViewport::k1_1 + 1);

} // namespace

// Compares exponents first, so the division can neither overflow nor meet a zero divisor. A
// difference of at most 996 keeps the quotient below 2^997, about 1.3e300. Beyond that, or with a
// view height of 0, the result is 1e300 with the proper sign; a paper height of 0 always gives 0.
double KvDbViewport::customScale() const {
  constexpr double kLargest = 1e300;
  constexpr int kLargestExponent = 997;
  const double paper = height(), model = viewHeight();
  if (paper == 0) return 0;
  int paperExponent = 0, modelExponent = 0;
  std::frexp(paper, &paperExponent);
  std::frexp(model, &modelExponent);
  if (model != 0 && paperExponent - modelExponent < kLargestExponent) return paper / model;
  return (paper < 0) != (model < 0) ? -kLargest : kLargest;
}

void KvDbViewport::setCustomScale(double scale) {
  if (scale <= 1e-10 || !std::isfinite(scale) || !std::isfinite(height() / scale)) throw KvError(eInvalidInput);
  Impl* impl = writing<Impl>(this);
  impl->m_viewHeight = impl->m_height / scale;
}

KvDbViewport::StandardScaleType KvDbViewport::standardScale() const {
  const double scale = customScale();
  for (int type = k1_1; type <= k1ft_1ft; ++type)
    if (std::fabs(kViewportScales[type - k1_1] - scale) <= 1e-10) return StandardScaleType(type);
  return kCustomScale;
}

void KvDbViewport::setStandardScale(StandardScaleType type) {
  if (type < kScaleToFit || type > k1ft_1ft) throw KvError(eInvalidInput);
  // Needed here since kCustomScale returns without a change and would otherwise pass on a viewport
  // that is not open for writing.
  assertWriteEnabled(false, false);
  if (type == kScaleToFit) return zoomExtents();
  if (type != kCustomScale) setCustomScale(kViewportScales[type - k1_1]);
}

// --- annotation scale

KvDbAnnotationScalePtr KvDbViewport::annotationScale() const {
  return kvdbAnnotationScaleFromXrecord(this, kViewportScaleRecord);
}

KvResult KvDbViewport::setAnnotationScale(const KvDbAnnotationScale* scale) {
  assertWriteEnabled(false, false);
  if (!isDBRO()) return eNoDatabase;
  if (!scale) return eInvalidInput;
  const KvDbAnnotationScalePtr current = annotationScale();
  // The same name means no change: nothing is written and no reactor is called.
  if (!current.isNull() && current->getName() == scale->getName()) return eOk;
  const KvDbDatabasePtr drawing(database());
  // Looks the scale up by name in the viewport's own drawing, so the stored id belongs to it even
  // if the argument comes from elsewhere.
  const KvDbObjectId id = kvdbFindScale(drawing, scale->getName());
  if (id.isNull()) return eInvalidInput;
  assertWriteEnabled();
  // Must be asked before the record is written, as it exists afterwards in any case.
  const bool isFirst = kvdbXrecordItems(this, kViewportScaleRecord).isNull();
  kvdbSetXrecordItems(this, kViewportScaleRecord, {KvResBuf::newRb(90, KvInt32(1)), KvResBuf::newRb(340, id)});
  if (KvDbAnnotationScaleReactorMgr* reactors = kvdbGetAnnotationScaleReactorMgr())
    reactors->fireAnnotationScaleChanged(drawing, this, scale, isFirst);
  return eOk;
}
