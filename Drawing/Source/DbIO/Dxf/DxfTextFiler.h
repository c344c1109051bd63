// KvDxfTextFiler: the filer of DXF files. It reads a stretch of a text and writes to an output; version and drawing are
// its controller's.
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
  KvResult filerStatus() const override { return eOk; } // failures are thrown
  void resetFilerStatus() override {}
  KvDbFilerController* controller() const override { return m_pController; }
  void setCodePage(KvCodePageId page) { m_codePage = page; } // of versions up to AC1018

  // --- reading. Behind the stretch there is a group 0 with the name `closing`, again and again.
  struct Stretch {
    size_t begin, end;
  };
  void openR(const KvDxfLines& lines, Stretch stretch, std::string_view closing);
  bool atEndOfStretch() { return peek().begin >= m_stretch.end; }
  const KvDxfGroup& peek() { return m_peekedAt == m_place ? m_peeked : readNext(); } // it stays the next group
  const KvDxfGroup& item() const { return m_item; }
  // Shows `look` the groups of the current record that are still to come, until it answers true.
  template<class Look> void lookAhead(Look look) const {
    KvDxfGroup group;
    for (size_t place = m_place; m_pLines->read(place, m_stretch.end, group) && group.code != 0 && !look(group);)
      place = group.end;
  }
  std::optional<KvDxfGroup> findAhead(int code) const;
  void skipNextRecord();
  void skipDamage(size_t from, std::string_view code = "0"); // to the next such group that begins there or later
  KvString textOf(const KvDxfGroup& group) const;

  void seek(KvInt64 offset, KvDb::FilerSeekType type) override; // to a place that tell() has answered
  KvUInt64 tell() const override { return m_place; }
  bool atEOF() override;
  bool atEndOfObject() override { return peek().code == 0; }
  bool atExtendedData() override { return peek().code == 1001; }
  bool atSubclassData(const KvString& subclassName) override;
  bool atEmbeddedObjectStart() override;
  int nextItem() override; // a point is one item, unless its first coordinate is read as a real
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
  KvDbObjectId rdObjectId() override; // one that waits for its object, when there is none yet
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
  std::deque<KvDbObjectId>& ownedIds() { return m_owned; } // those that were written with an owner's code

  int precision() const override { return m_precision; }
  void setPrecision(int precision) override { m_precision = precision < 0 ? kExact : precision; }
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
  void wrObjectId(int code, KvDbObjectId value) override; // 0 for one that is erased or of another drawing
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
    wrCoordinates(code, {v.x, v.y, v.z}, precision);
  }
  void wrScale3d(int code, const KvGeScale3d& s, int precision = -1) override {
    wrCoordinates(code, {s.sx, s.sy, s.sz}, precision);
  }
  using KvDbDxfFiler::wrBinaryChunk;
  void wrBinaryChunk(int code, const KvUInt8* data, KvUInt32 length) override;

private:
  static constexpr int kExact = 16;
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
  size_t m_partBegin = kNowhere; // behind the last name of a record or subclass
  KvDxfGroup m_item, m_peeked;
  KvDxfGroup m_coordinates[2]; // y and z of an item that is a point
  int m_numCoordinates = 0;
  bool m_isInXrecord = false; // there 100 and 101 are values like others

  std::map<KvDbStub*, std::unordered_map<std::string_view, KvDbObjectId>> m_records; // found in this stretch, by table

  KvDxfOutput* m_pOutput = nullptr;
  int m_precision = kExact;
  std::deque<KvDbObjectId> m_owned;
};
