// KvDbRbDxfFiler: base of DXF filers whose items are result buffers. It collects the written items in a list, and
// returns the value of the item that a derived class has read. Return kBagFiler from filerType(): with kFileFiler,
// dxfOut throws for entities that are kept without interpreting them, such as MTEXT.
//
// To copy an object, give its list to another one. That keeps its own owner, reactors and extension dictionary: a list
// does not move an object. Extended data can only be the first or the last part of a list. What a list leaves out, such
// as the linetype ByLayer, stays as it is in the other object.
//
// If dxfIn throws for such a list, the drawing is as before. But what the list has changed until then stays while the
// application has disabled undo recording, and if the object is in no drawing: the object may have changed, and the
// drawing of the filer may have a new layer that the list names. An unknown linetype or text style becomes ByLayer or
// Standard; to refuse it, override rdRecordOf() and throw if the base class returns a null id.
//
// You can send lists to another copy of the drawing. Anonymous blocks can have other names there, so that the list of a
// block reference moves it to another block without an error. So replace the name (group 2) by the one that the block
// with the same handle has there.
#pragma once

#include "DbDxfFiler.h"
#include "ResBuf.h"

class KvDbRbDxfFiler : public KvDbDxfFiler {
public:
  explicit KvDbRbDxfFiler(KvDbDatabase* database) : m_pCurrent(KvResBuf::newRb(0)), m_pDatabase(database) {}
  KvDbDatabase* database() const override { return m_pDatabase; }
  KvDb::DwgVersion dwgVersion(KvDb::MaintReleaseVer* maintRelease = nullptr) const override;
  KvResBufPtr takeWritten(); // the items that were written since the last call; null if there are none

  // --- the value of the current item
  using KvDbDxfFiler::rdString;
  void rdString(KvString& value) override { value = m_pCurrent->getString(); }
  bool rdBool() override { return m_pCurrent->getBool(); }
  KvInt8 rdInt8() override { return m_pCurrent->getInt8(); }
  KvInt16 rdInt16() override { return m_pCurrent->getInt16(); }
  KvInt32 rdInt32() override { return m_pCurrent->getInt32(); }
  KvInt64 rdInt64() override { return m_pCurrent->getInt64(); }
  KvUInt8 rdUInt8() override { return static_cast<KvUInt8>(rdInt8()); }
  KvUInt16 rdUInt16() override { return static_cast<KvUInt16>(rdInt16()); }
  KvUInt32 rdUInt32() override { return static_cast<KvUInt32>(rdInt32()); }
  KvUInt64 rdUInt64() override { return static_cast<KvUInt64>(rdInt64()); }
  KvDbHandle rdHandle() override { return m_pCurrent->getHandle(); }
  KvDbObjectId rdObjectId() override { return m_pCurrent->getObjectId(m_pDatabase); }
  double rdAngle() override { return rdDouble(); }
  double rdDouble() override { return m_pCurrent->getDouble(); }
  void rdPoint2d(KvGePoint2d& value) override { value = m_pCurrent->getPoint2d(); }
  void rdPoint3d(KvGePoint3d& value) override { value = m_pCurrent->getPoint3d(); }
  void rdVector2d(KvGeVector2d& value) override { value = m_pCurrent->getVector2d(); }
  void rdVector3d(KvGeVector3d& value) override { value = m_pCurrent->getVector3d(); }
  void rdScale3d(KvGeScale3d& value) override;
  void rdBinaryChunk(KvBinaryData& value) override { value = m_pCurrent->getBinaryChunk(); }

  // --- writing. Reals are stored with full precision; the precision arguments are ignored.
  void wrName(int code, const KvString& value) override { add(KvResBuf::newRb(code, value)); }
  void wrString(int code, const KvString& value) override { add(KvResBuf::newRb(code, value)); }
  void wrBool(int code, bool value) override { add(KvResBuf::newRb(code, value)); }
  void wrInt8(int code, KvInt8 value) override { add(KvResBuf::newRb(code, value)); }
  void wrUInt8(int code, KvUInt8 value) override { add(KvResBuf::newRb(code, value)); }
  void wrInt16(int code, KvInt16 value) override { add(KvResBuf::newRb(code, value)); }
  void wrUInt16(int code, KvUInt16 value) override { add(KvResBuf::newRb(code, value)); }
  void wrInt32(int code, KvInt32 value) override { add(KvResBuf::newRb(code, value)); }
  void wrUInt32(int code, KvUInt32 value) override { add(KvResBuf::newRb(code, value)); }
  void wrInt64(int code, KvInt64 value) override { add(KvResBuf::newRb(code, value)); }
  void wrUInt64(int code, KvUInt64 value) override { add(KvResBuf::newRb(code, value)); }
  void wrHandle(int code, KvDbHandle value) override;
  void wrObjectId(int code, KvDbObjectId value) override;
  void wrAngle(int code, double value, int precision = -1) override { wrDouble(code, value, precision); }
  void wrDouble(int code, double value, int = -1) override { add(KvResBuf::newRb(code, value)); }
  void wrPoint2d(int code, const KvGePoint2d& value, int = -1) override { add(KvResBuf::newRb(code, value)); }
  void wrPoint3d(int code, const KvGePoint3d& value, int = -1) override { add(KvResBuf::newRb(code, value)); }
  void wrVector2d(int code, const KvGeVector2d& value, int = -1) override { add(KvResBuf::newRb(code, value)); }
  void wrVector3d(int code, const KvGeVector3d& value, int = -1) override { add(KvResBuf::newRb(code, value)); }
  void wrScale3d(int code, const KvGeScale3d& value, int = -1) override;
  using KvDbDxfFiler::wrBinaryChunk;
  void wrBinaryChunk(int code, const KvUInt8* data, KvUInt32 length) override;

protected:
  KvResBufPtr m_pCurrent; // the last item read

private:
  void add(const KvResBufPtr& item);

  KvDbDatabase* m_pDatabase;     // not owned
  KvResBufPtr m_pFirst, m_pLast; // list of the written items
};
