/*
 * Compares objects by the bytes they write to a stream in which names stand for ids. contains
 * first tries a fresh object of the same class. Then it follows the dictionary names of the object
 * through a new drawing and compares what it finds there. That drawing is created once and kept
 * for later calls.
 */
#include "DefaultObjects.h"

#include "DbDictionary.h"
#include "DbLayout.h"
#include "DwgStream.h"
#include "Host/HiddenDrawings.h"
#include "Variables/StoredVariables.h"

namespace {

// Ids differ between drawings, and names may differ in case.
class ContentStream : public KvStaticRxObject<KvDwgR21Stream> {
  FilerType filerType() const override { return kFileFiler; } // what is not saved cannot be lost
  bool filesCommonData() const override { return false; }     // neither owner nor reactors
  void wrId(KvDb::ReferenceType, const KvDbObjectId& id) override { wrString(kvdbNameOfNamedObject(id).makeUpper()); }
};

KvBinaryData contentOf(const KvDbObject* object) {
  KvBinaryData content;
  ContentStream stream;
  stream.openW(&content);
  const KvDbLayoutPtr layout = KvDbLayout::cast(object);
  layout.isNull() ? object->dwgOutFields(&stream) : layout->KvDbPlotSettings::dwgOutFields(&stream);
  stream.close();
  return content;
}

} // namespace

bool KvDefaultObjects::contains(const KvDbObject* object) {
  if (const KvDbObjectPtr asCreated = object->isA()->create(); contentOf(asCreated) == contentOf(object)) return true;
  constexpr size_t kDeepest = 2; // an entry of a dictionary in the named-object dictionary
  const KvDbDatabase* drawing = object->database();
  std::vector<KvString> names;
  // Collects the names from the object upwards, so the outermost dictionary ends up last and the
  // descent below can take names from the back. An object counts as not contained if an owner on
  // the way is no dictionary, or if it lies deeper than two names.
  for (KvDbObjectId id = object->objectId(); id != drawing->getNamedObjectsDictionaryId(); id = id->ownerId()) {
    const KvDbDictionaryPtr owner = KvDbDictionary::cast(id->ownerId().openObject());
    if (owner.isNull() || names.size() == kDeepest) return false;
    names.push_back(owner->nameAt(id));
  }
  if (m_pNew.isNull())
    m_pNew = KvDbHiddenDrawings(drawing->appServices()).createDatabase(true, drawing->getMEASUREMENT());
  KvDbObjectPtr other = m_pNew->getNamedObjectsDictionaryId().openObject();
  for (; !names.empty() && !other.isNull(); names.pop_back())
    other = KvDbDictionaryPtr(other)->getAt(names.back(), KvDb::kForRead);
  return !other.isNull() && other->isA() == object->isA() && contentOf(object) == contentOf(other);
}
