// KvDxfTextFiler: the filer of DXF files. It reads a part of a text and writes to an output. Its controller provides
// the version and the drawing.
#pragma once

#include "DbDxfFiler.h"
#include "DxfLines.h"
#include <deque>
#include <map>
#include <optional>
#include <unordered_map>

class KvDxfTextFiler final : public KvStaticRxObject<KvDbDxfFiler> {
public:
  explicit KvDxfTextFiler(KvDbFilerController* controller) : m_pController(controller) {}

  FilerType filerType() const override { return kFileFiler; }
  KvResult filerStatus() const override { return eOk; } // errors are thrown
  void resetFilerStatus() override {}
  KvDbFilerController* controller() const override { return m_pController; }
  void setCodePage(KvCodePageId page) { m_codePage = page; } // only used up to AC1018

  // --- reading. After the end of the text, every further group is 0 with the name `closing`.
  struct Stretch {
    size_t begin, end;
  };
  void openR(const KvDxfLines& lines, Stretch stretch, std::string_view closing);
  bool atEndOfStretch() { return peek().begin >= m_stretch.end; }
  const KvDxfGroup& peek() { return m_peekedAt == m_place ? m_peeked : readNext(); } // does not consume the group
  const KvDxfGroup& item() const { return m_item; }
  // Calls `look` with each remaining group of the current object until it returns true.
  template<class Look> void lookAhead(Look look) const {
    KvDxfGroup group;
    for (size_t place = m_place; m_pLines->read(place, m_stretch.end, group) && group.code != 0 && !look(group);)
      place = group.end;
  }
  std::optional<KvDxfGroup> findAhead(int code) const;
  void skipNextRecord();
  void skipDamage(size_t from, std::string_view code = "0"); // moves to the next such group at or after `from`
  KvString textOf(const KvDxfGroup& group) const;

  void seek(KvInt64 offset, KvDb::FilerSeekType type) override; // `offset` must be a value that tell() has returned
  KvUInt64 tell() const override { return m_place; }
  bool atEOF() override;
  bool atEndOfObject() override { return peek().code == 0; }
  bool atExtendedData() override { return peek().code == 1001; }
  bool atSubclassData(const KvString& subclassName) override;
  bool atEmbeddedObjectStart() override;
  int nextItem() override; // a point counts as one item, unless its first coordinate is read as a real number
  void pushBackItem() override { m_place = m_item.begin; }

  using KvDbDxfFiler::rdString;
  void rdString(KvString& value) override { value = textOf(m_item); }
  bool rdBool() override { return rdInt64() != 0; }
  KvInt8 rdInt8() override { return static_cast<KvInt8>(rdInt64()); }
  KvInt16 rdInt16() override { return static_cast<KvInt16>(rdInt64()); }
  KvInt32 rdInt32() override { return static_cast<KvInt32>(rdInt64()); }
  KvInt64 rdInt64() override { return m_pLines->integerOf(m_item); }
  KvUInt8 rdUInt8() override { return static_cast<KvUInt8>(rdInt64()); }
  KvUInt16 rdUInt16() override { return static_cast<KvUInt16>(rdInt64()); }
  KvUInt32 rdUInt32() override { return static_cast<KvUInt32>(rdInt64()); }
  KvUInt64 rdUInt64() override { return static_cast<KvUInt64>(rdInt64()); }
  KvDbHandle rdHandle() override { return m_pLines->handleOf(m_item); }
  KvDbObjectId rdObjectId() override; // creates an id for an object that has not been read yet
  KvDbObjectId rdRecordOf(const KvDbObjectId& table) override;
  double rdAngle() override { return m_pLines->angleOf(m_item); }
  double rdDouble() override;
  void rdPoint2d(KvGePoint2d& value) override { value = KvGePoint2d(coordinate(0), coordinate(1)); }
  void rdPoint3d(KvGePoint3d& value) override { value = rdTriple<KvGePoint3d>(); }
  void rdVector2d(KvGeVector2d& value) override { value = KvGeVector2d(coordinate(0), coordinate(1)); }
  void rdVector3d(KvGeVector3d& value) override { value = rdTriple<KvGeVector3d>(); }
  void rdScale3d(KvGeScale3d& value) override { value = rdTriple<KvGeScale3d>(); }
  void rdBinaryChunk(KvBinaryData& value) override;

  // --- writing
  void openW(KvDxfOutput& output) { m_pOutput = &output; }
  KvDbObjectId m_lastWritten;                              // the last id that refers to an object in the file
  std::deque<KvDbObjectId>& ownedIds() { return m_owned; } // ids that were written with the code of an owner

  int precision() const override { return m_precision; }
  void setPrecision(int precision) override { m_precision = precision < 0 ? kAllDigits : precision; }
  void wrName(int code, const KvString& value) override;
  void wrString(int code, const KvString& value) override;
  void wrBool(int code, bool value) override { m_pOutput->integer(code, value); }
  void wrInt8(int code, KvInt8 value) override { m_pOutput->integer(code, value); }
  void wrUInt8(int code, KvUInt8 value) override { m_pOutput->integer(code, value); }
  void wrInt16(int code, KvInt16 value) override { m_pOutput->integer(code, value); }
  void wrUInt16(int code, KvUInt16 value) override { wrInt16(code, static_cast<KvInt16>(value)); }
  void wrInt32(int code, KvInt32 value) override { m_pOutput->integer(code, value); }
  void wrUInt32(int code, KvUInt32 value) override { wrInt32(code, static_cast<KvInt32>(value)); }
  void wrInt64(int code, KvInt64 value) override { m_pOutput->integer(code, value); }
  void wrUInt64(int code, KvUInt64 value) override { wrInt64(code, static_cast<KvInt64>(value)); }
  void wrHandle(int code, KvDbHandle value) override { m_pOutput->handle(code, value); }
  // Writes 0 for an erased object and for an object of another drawing.
  void wrObjectId(int code, KvDbObjectId value) override;
  void wrAngle(int code, double value, int precision = -1) override {
    m_pOutput->angle(code, value, decimals(precision));
  }
  void wrDouble(int code, double value, int precision = -1) override {
    m_pOutput->real(code, value, decimals(precision));
  }
  void wrPoint2d(int code, const KvGePoint2d& p, int precision = -1) override {
    wrCoordinates(code, {p.x, p.y}, precision);
  }
  void wrPoint3d(int code, const KvGePoint3d& p, int precision = -1) override {
    wrCoordinates(code, {p.x, p.y, p.z}, precision);
  }
  void wrVector2d(int code, const KvGeVector2d& v, int precision = -1) override {
    wrCoordinates(code, {v.x, v.y}, precision);
  }
  void wrVector3d(int code, const KvGeVector3d& v, int precision = -1) override {
    wrCoordinates(code, {v.x, v.y, v.z}, precision < 0 ? kAllDigits : precision);
  }
  void wrScale3d(int code, const KvGeScale3d& s, int precision = -1) override {
    wrCoordinates(code, {s.sx, s.sy, s.sz}, precision < 0 ? kAllDigits : precision);
  }
  using KvDbDxfFiler::wrBinaryChunk;
  void wrBinaryChunk(int code, const KvUInt8* data, KvUInt32 length) override;

private:
  static constexpr size_t kNowhere = SIZE_MAX;
  const KvDxfGroup& readNext();
  double coordinate(int index) const;
  std::optional<KvDxfGroup> findBehind(int code) const;
  template<class T> T rdTriple() const { return T{coordinate(0), coordinate(1), coordinate(2)}; }
  int decimals(int precision) const { return precision < 0 ? m_precision : precision; }
  void wrCoordinates(int code, std::initializer_list<double> values, int precision);

  KvDbFilerController* m_pController;
  KvCodePageId m_codePage = kCpAnsi1252;

  const KvDxfLines* m_pLines = nullptr;
  Stretch m_stretch{};
  std::string_view m_closing;
  size_t m_place = 0, m_peekedAt = kNowhere;
  size_t m_partBegin = kNowhere; // after the last name of an object or subclass
  KvDxfGroup m_item, m_peeked;
  KvDxfGroup m_coordinates[2]; // y and z if the current item is a point
  int m_numCoordinates = 0;
  bool m_isInXrecord = false; // in xrecords, 100 and 101 are ordinary values

  // Table records that have been found by name, by their table.
  std::map<KvDbStub*, std::unordered_map<std::string_view, KvDbObjectId>> m_records;

  KvDxfOutput* m_pOutput = nullptr;
  int m_precision = kAllDigits;
  std::deque<KvDbObjectId> m_owned;
};
