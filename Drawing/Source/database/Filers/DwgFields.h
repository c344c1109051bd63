// KvDwgFields: defines the fields for both reading and writing, so that they always correspond:
//
//   void fileFields(KvDwgFields& file) { file(m_center, m_radius); file.thickness(m_thickness); }
//
// Writing does not change the fields.
#pragma once

#include "DwgStream.h"

class KvDwgFields {
public:
  static KvDwgFields reader(KvDbDwgFiler* filer) { return {filer, true}; }
  static KvDwgFields writer(KvDbDwgFiler* filer) { return {filer, false}; }
  KvDbDwgFiler* filer() const { return m_pFiler; }
  bool isReading() const { return m_isReading; }

  // Filers in memory get all fields of the newest version, but never the packed forms.
  bool isFrom(KvDb::DwgVersion version) const { return !m_pFiler->isFile() || m_pFiler->dwgVersion() >= version; }
  bool isPacked() const { return m_pBits != nullptr; }

  template<class... Fields> void operator()(Fields&... fields) { (field(fields), ...); }
  // For a value that is stored as another type, such as an enumeration.
  template<class Stored, class T> void as(T& number) {
    if (const Stored stored = value(static_cast<Stored>(number)); m_isReading) number = static_cast<T>(stored);
  }
  // For values that are stored in another form than in the file. Writes the value and returns it, or returns the value
  // read.
  template<class T> T value(T written) {
    field(written);
    return written;
  }
  template<class T> void optional(bool isFiled, T& value, const T& otherwise) {
    if (isFiled) return field(value);
    if (m_isReading) value = otherwise;
  }
  void thickness(double& value) { file(value, &KvDbDwgFiler::rdThickness, &KvDbDwgFiler::wrThickness); }
  void extrusion(KvGeVector3d& value) { file(value, &KvDbDwgFiler::rdExtrusion, &KvDbDwgFiler::wrExtrusion); }
  void hardPointer(KvDbObjectId& id) { file(id, &KvDbDwgFiler::rdHardPointerId, &KvDbDwgFiler::wrHardPointerId); }

  // --- forms in files from AC1015 on; other filers get simple values
  void raw(double& value) {
    if (!isPacked()) return field(value);
    if (!m_isReading) return m_pBits->wrRawDouble(value);
    value = m_pBits->rdRawDouble(true);
  }
  void near(KvGePoint2d& point, const KvGePoint2d& other) {
    if (!isPacked()) return field(point);
    for (const unsigned i : {0u, 1u}) {
      if (m_isReading)
        point[i] = m_pBits->rdDoubleWithDefault(other[i]);
      else
        m_pBits->wrDoubleWithDefault(point[i], other[i]);
    }
  }
  void pair(KvGePoint3d& first, KvGePoint3d& second) {
    if (!isPacked()) return (*this)(first, second);
    m_isReading ? m_pBits->rdPoint3PairWDef(first, second) : m_pBits->wrPoint3PairWDef(first, second);
  }
  KvDwgStream& bits() const { // throws KvError_DwgObjectImproperlyRead if the filer does not support packed forms
    if (!isPacked()) throw KvError_DwgObjectImproperlyRead();
    return *m_pBits;
  }

private:
  KvDwgFields(KvDbDwgFiler* filer, bool isReading)
      : m_pFiler(filer), m_pBits(filer->isFile() && filer->dwgVersion() > KvDb::vAC14 ? asBitStream(filer) : nullptr),
        m_isReading(isReading) {}

  // called for each entity in a file, for which dynamic_cast would be too slow
  static KvDwgStream* asBitStream(KvDbDwgFiler* filer) {
    return filer->isA()->isDerivedFrom(KvDwgStream::desc()) ? static_cast<KvDwgStream*>(filer) : nullptr;
  }

  template<class T, class Read, class Write> void file(T& value, Read read, Write write) {
    if (!m_isReading) return (m_pFiler->*write)(value);
    value = (m_pFiler->*read)();
  }
#define KV_FIELD(T, Name)                                                                                              \
  void field(T& value) { file(value, &KvDbDwgFiler::rd##Name, &KvDbDwgFiler::wr##Name); }
  KV_FIELD(bool, Bool)
  KV_FIELD(KvUInt8, UInt8)
  KV_FIELD(KvInt16, Int16)
  KV_FIELD(KvInt32, Int32)
  KV_FIELD(KvInt64, Int64)
  KV_FIELD(double, Double)
  KV_FIELD(KvString, String)
  KV_FIELD(KvGePoint2d, Point2d)
  KV_FIELD(KvGePoint3d, Point3d)
  KV_FIELD(KvGeVector2d, Vector2d)
  KV_FIELD(KvGeVector3d, Vector3d)
  KV_FIELD(KvDbHardPointerId, HardPointerId)
  KV_FIELD(KvDbSoftPointerId, SoftPointerId)
  KV_FIELD(KvDbHardOwnershipId, HardOwnershipId)
#undef KV_FIELD
  template<class T> void field(T& value) { // for types such as KvCmColor and KvDbDate, which file themselves
    m_isReading ? value.dwgIn(m_pFiler) : value.dwgOut(m_pFiler);
  }

  KvDbDwgFiler* m_pFiler;
  KvDwgStream* m_pBits;
  bool m_isReading;
};
