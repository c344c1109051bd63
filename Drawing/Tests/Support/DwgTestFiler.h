// A bit stream that simulates all types and versions of filers. As in DWG files, ids are stored apart from other
// values, and strings have 8-bit characters up to AC1018.
#pragma once

#include "DwgStream.h"
#include "Objects/DbObjectImpl.h"
#include <gtest/gtest.h>
#include <vector>

class DwgTestFiler : public KvStaticRxObject<KvDwgR21Stream> {
public:
  DwgTestFiler(KvDbDatabase* database, FilerType type, KvDb::DwgVersion version = KvDb::kDHL_CURRENT, int release = 0)
      : m_pDatabase(database), m_type(type), m_version(version), m_release(release) {}
  FilerType filerType() const override { return m_type; }
  KvDbDatabase* database() const override { return m_pDatabase; }
  KvDb::DwgVersion dwgVersion(KvDb::MaintReleaseVer* release = nullptr) const override {
    if (release) *release = static_cast<KvDb::MaintReleaseVer>(m_release);
    return m_version;
  }
  KvDbFilerController* controller() const override { return m_pController; }
  void setController(KvDbFilerController* controller) override { m_pController = controller; }
  KvString rdString() override { return hasNarrowText() ? KvDwgStream::rdString() : KvDwgR21Stream::rdString(); }
  void wrString(const KvString& value) override {
    hasNarrowText() ? KvDwgStream::wrString(value) : KvDwgR21Stream::wrString(value);
  }

  // Writes the fields of one object, and reads them into another one.
  void copy(const KvDbObject* from, KvDbObject* to) {
    openW(&bytes);
    from->dwgOutFields(this);
    finishWriting();
    openR(&bytes);
    EXPECT_EQ(to->dwgInFields(this), eOk);
    EXPECT_TRUE(isAllRead()) << "filer " << m_type << ", version " << m_version;
  }
  // Writes the file record of an object: extended data, then the fields.
  void write(const KvDbObject* object) {
    openW(&bytes);
    writeXData(object);
    object->dwgOutFields(this);
    finishWriting();
  }
  // Here the application ids are stored as handles, together with the other values.
  void writeXData(const KvDbObject* object) {
    m_inXData = true;
    KvDbSystemInternals::getImpl(object)->dwgOutXData(this);
    m_inXData = false;
  }
  KvResult read(KvDbObject* object) {
    openR(&bytes);
    m_nextId = 0;
    KvDbSystemInternals::getImpl(object)->dwgInXData(this);
    return object->dwgInFields(this);
  }
  bool isAllRead() const { return tell() == m_end && m_nextId == m_ids.size(); }

  KvBinaryData bytes;

protected:
  KvDbObjectId rdId(KvDb::ReferenceType kind) override {
    const KvDbTypedId& reference = m_ids.at(m_nextId++);
    EXPECT_EQ(kind, reference.kind) << "reference " << m_nextId - 1 << " is read as another kind than it was written";
    return reference.id;
  }
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
    m_inXData ? wrDbHandle(id.getHandle()) : m_ids.push_back({id, kind});
  }

private:
  bool hasNarrowText() const { return isFile() && m_version <= KvDb::vAC18; }
  void finishWriting() {
    m_end = tell();
    close();
  }

  KvDbDatabase* m_pDatabase;
  FilerType m_type;
  KvDb::DwgVersion m_version;
  int m_release;
  KvDbFilerController* m_pController = nullptr;
  std::vector<KvDbTypedId> m_ids;
  size_t m_nextId = 0;
  KvUInt64 m_end = 0;
  bool m_inXData = false;
};
