#include "DbMlineStyle.h"

#include "DbDatabase.h"
#include "DbDxfFiler.h"
#include "DbLinetypeTableRecord.h"
#include "DbNames.h"
#include "DbUtils.h"
#include "Filers/DwgFields.h"
#include "Files/IdsInFiles.h"
#include "Objects/DbObjectImpl.h"
#include "Objects/ReferenceCheck.h"
#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

class KvDbMlineStyleImpl : public KvDbObjectImpl {
public:
  using Element = KvDbMlineStyle::Element;
  static constexpr size_t kMostElements = 255; // files store the number in one byte

  KvString m_name, m_description;
  KvInt16 m_flags = 0; // fill, joints and caps, with the values of DXF files
  KvCmColor m_fillColor{KvCmEntityColor::kByLayer};
  double m_startAngle = std::numbers::pi / 2, m_endAngle = std::numbers::pi / 2;
  std::vector<Element> m_elements;

  void forgetIds() override {
    for (Element& element : m_elements) element.linetypeId.setNull();
    KvDbObjectImpl::forgetIds();
  }

  void fileFields(KvDwgFields file) {
    file(m_name, m_description);
    const KvInt16 flags = exchanged(file.value(exchanged(m_flags)));
    file(m_fillColor, m_startAngle, m_endAngle);
    const KvUInt8 count = file.value(static_cast<KvUInt8>(m_elements.size()));
    if (file.isReading()) m_flags = flags, m_elements.resize(count);
    for (Element& element : m_elements) {
      file(element.offset, element.color);
      file.isFrom(KvDb::vAC32) ? file.hardPointer(element.linetypeId) : fileLinetypeNumber(file, element.linetypeId);
    }
  }

private:
  // In DWG files, three pairs of flags are swapped.
  static KvInt16 exchanged(int flags) {
    constexpr int kLower = 1 | 32 | 512, kUpper = kLower << 1;
    return static_cast<KvInt16>((flags & ~(kLower | kUpper)) | (flags & kLower) << 1 | (flags & kUpper) >> 1);
  }
  void fileLinetypeNumber(KvDwgFields& file, KvDbObjectId& id) const {
    constexpr KvInt16 kByLayer = 32767;
    const KvDbDatabase* drawing = database() ? database() : file.filer()->database();
    if (!drawing) throw KvError(eNoDatabase);
    if (file.isReading()) {
      id = KvDbUtils::linetypeIdByIndex(file.value(kByLayer), drawing, drawing->getLinetypeByLayerId());
      return;
    }
    const KvDbObjectId linetype = kvdbRecordForFiler(file.filer(), id);
    const long number = linetype.isErased() ? -1 : KvDbUtils::linetypeIndexById(linetype, drawing);
    file.value(number < 0 || number > kByLayer ? kByLayer : static_cast<KvInt16>(number));
  }
};

KV_DB_DEFINE_OBJECT_KNOWN_TO_CORE(KvDbMlineStyle, KvDbObject);

KvString KvDbMlineStyle::name() const { return reading<Impl>(this)->m_name; }
void KvDbMlineStyle::setName(const KvString& name) { writing<Impl>(this)->m_name = name; }
KvString KvDbMlineStyle::description() const { return reading<Impl>(this)->m_description; }
void KvDbMlineStyle::setDescription(const KvString& description) { writing<Impl>(this)->m_description = description; }

// --- elements

int KvDbMlineStyle::numElements() const { return static_cast<int>(reading<Impl>(this)->m_elements.size()); }

KvDbMlineStyle::Element KvDbMlineStyle::elementAt(int index) const {
  if (index < 0 || index >= numElements()) throw KvError_InvalidIndex();
  return implOf<Impl>(this)->m_elements[static_cast<size_t>(index)];
}

int KvDbMlineStyle::addElement(double offset, const KvCmColor& color, KvDbObjectId linetypeId, bool) {
  if (!std::isfinite(offset) || implOf<Impl>(this)->m_elements.size() == Impl::kMostElements)
    throw KvError(eInvalidInput);
  const KvDbObjectId linetype = kvdbCheckedReference(this, linetypeId, KvDbLinetypeTableRecord::desc());
  std::vector<Element>& elements = writing<Impl>(this)->m_elements;
  const auto isLess = [offset](const Element& each) { return each.offset < offset; };
  const auto added = elements.insert(std::find_if(elements.begin(), elements.end(), isLess), {offset, color, linetype});
  return static_cast<int>(added - elements.begin());
}

// --- writing and reading

void KvDbMlineStyle::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  implOf<Impl>(this)->fileFields(KvDwgFields::writer(filer));
}

KvResult KvDbMlineStyle::dwgInFields(KvDbDwgFiler* filer) {
  const KvResult result = KvDbObject::dwgInFields(filer);
  if (result == eOk) implOf<Impl>(this)->fileFields(KvDwgFields::reader(filer));
  return result;
}

void KvDbMlineStyle::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  const Impl* impl = reading<Impl>(this);
  filer->wrSubclassMarker(desc()->name());
  filer->wrString(2, impl->m_name);
  filer->wrInt16(70, impl->m_flags);
  filer->wrString(3, impl->m_description);
  impl->m_fillColor.dxfOut(filer);
  filer->wrAngle(51, impl->m_startAngle);
  filer->wrAngle(52, impl->m_endAngle);
  filer->wrInt16(71, static_cast<KvInt16>(impl->m_elements.size()));
  for (const auto& [offset, color, linetypeId] : impl->m_elements) {
    filer->wrDouble(49, offset);
    color.dxfOut(filer);
    const KvString linetype = kvdbNameForFiler(filer, linetypeId);
    filer->wrName(6, linetype.isEmpty() ? KvString(byLayerNameStr) : linetype);
  }
}

KvResult KvDbMlineStyle::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  if (!filer->enterSubclass(desc()->name())) return eOk;
  Impl* impl = implOf<Impl>(this);
  impl->m_elements.clear();
  Element dropped, *element = nullptr; // an offset begins a new element; values before the first offset are dropped
  while (!filer->atEOF()) {
    switch (filer->nextItem()) {
    case 2: filer->rdString(impl->m_name); break;
    case 3: filer->rdString(impl->m_description); break;
    case 70: impl->m_flags = filer->rdInt16(); break;
    case 51: impl->m_startAngle = filer->rdAngle(); break;
    case 52: impl->m_endAngle = filer->rdAngle(); break;
    case 71: break; // the elements are counted when they are read
    case 49:
      element = impl->m_elements.size() < Impl::kMostElements ? &impl->m_elements.emplace_back() : &dropped;
      *element = {filer->rdDouble(), KvCmColor(KvCmEntityColor::kByLayer), KvDbObjectId()};
      break;
    case 62:
      filer->pushBackItem();
      (element ? element->color : impl->m_fillColor).dxfIn(filer);
      break;
    case 6:
      (element ? *element : dropped).linetypeId = filer->rdRecordOf(filer->database()->getLinetypeTableId());
      break;
    default: filer->reportUnknownGroup();
    }
  }
  return eOk;
}
