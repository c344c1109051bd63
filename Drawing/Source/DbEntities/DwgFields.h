// DwgFields: one list of fields for reading and for writing, so that the two cannot get out of step:
//
//   void fileFields(DwgFields& file) { file(m_center, m_radius); file.thickness(m_thickness); }
//
// While it writes, no field is changed.
#pragma once

#include "DwgStream.h"

class DwgFields {
public:
  static DwgFields reader(KvDbDwgFiler* filer) { return {filer, true}; }
  static DwgFields writer(KvDbDwgFiler* filer) { return {filer, false}; }
  KvDbDwgFiler* filer() const { return m_pFiler; }
  bool isReading() const { return m_isReading; }

  // Filers that are no files get all fields, as the newest version has them, but never the packed forms.
  bool isFrom(KvDb::DwgVersion version) const { return !m_pFiler->isFile() || m_pFiler->dwgVersion() >= version; }
  bool isPacked() const { return m_pBits != nullptr; }

  template<class... Fields> void operator()(Fields&... fields) { (field(fields), ...); }
  // For what is stored in another form than it is filed: writes the value, or reads one, and answers it.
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

  // --- forms that files have from AC1015 on; elsewhere these are plain values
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
  KvDwgStream& bits() const { // of a file that has such forms
    if (!isPacked()) throw KvError_DwgObjectImproperlyRead();
    return *m_pBits;
  }

private:
  DwgFields(KvDbDwgFiler* filer, bool isReading)
      : m_pFiler(filer), m_pBits(filer->isFile() && filer->dwgVersion() > KvDb::vAC14 ? asBitStream(filer) : nullptr),
        m_isReading(isReading) {}

  static KvDwgStream* asBitStream(KvDbDwgFiler* filer) { // for each entity of a file: dynamic_cast would compare names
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
  KV_FIELD(KvGeVector3d, Vector3d)
#undef KV_FIELD

  KvDbDwgFiler* m_pFiler;
  KvDwgStream* m_pBits;
  bool m_isReading;
};
