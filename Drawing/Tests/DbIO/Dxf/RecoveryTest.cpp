// Real DXF files that have lost a part, or have a wrong letter. KV_DAMAGE_ROUNDS sets how often each of them does.
#include "Damage.h"
#include "DbIO/Dxf/DxfLines.h"
#include "LostParts.h"
#include "RealDrawings.h"
#include <map>

namespace {

using Places = std::map<KvUInt64, Range>;

Places placesOfRecords(const std::string& text) { // by their handles
  KvDxfLines lines;
  lines.load(streamOf(text).get());
  Places places;
  KvDxfGroup group;
  size_t begin = 0;
  KvUInt64 handle = 0;
  for (size_t place = lines.begin(); lines.read(place, lines.end(), group); place = group.end)
    if (group.code == 0) {
      if (handle) places[handle] = {begin - 1, group.begin};
      begin = group.begin;
      handle = 0;
    } else if ((group.code == 5 || group.code == 105) && !handle) {
      KvDxfLines::isHandle(group.word(), handle);
    }
  return places;
}

class RealDxfFiles : public RealDrawings {
protected:
  // What a plain load or a recovery of the damaged file loses without a word. An error of a plain load is a word.
  std::string lostIn(const std::string& damaged, const Range& part, bool isRecovering) {
    KvDbAuditInfo audit;
    KvDbDatabasePtr drawing = services.createDatabase(false);
    try {
      const auto stream = streamOf(damaged);
      drawing = isRecovering ? services.recoverFile(stream.get(), &audit) : services.readFile(stream.get());
    } catch (const KvError&) {
      if (!isRecovering) return "";
    }
    services.warnings.clear();
    asserted(""); // readers assert on what no writer writes
    const auto isIntact = [&](KvUInt64 handle) {
      const auto place = m_places.find(handle);
      return place != m_places.end() && !place->second.meets(part);
    };
    return lostBy(drawing, m_pSound, audit, isIntact, [](const KvDbObjectId&) { return false; });
  }
  std::string open(const RealDrawing& drawing) {
    const std::string file = drawing.bytes();
    m_pSound = services.readFile(streamOf(file).get());
    m_places = placesOfRecords(file);
    return file;
  }

private:
  KvDbDatabasePtr m_pSound;
  Places m_places;
};

TEST_F(RealDxfFiles, keepWhatIsIntactWhenAPartIsLost) {
  const int rounds = damageRounds(2 * DamagedFile::kNumKinds);
  for (const RealDrawing& drawing : all(".dxf")) {
    const std::string file = open(drawing);
    for (int round = 0; round < rounds; ++round) {
      SCOPED_TRACE(testing::Message() << drawing.name << ", round " << round);
      const DamagedFile damaged(file, DamagedFile::Kind(round % DamagedFile::kNumKinds), round);
      EXPECT_EQ(lostIn(damaged.bytes, damaged.lost, true), "");
    }
  }
}

// Every second one is in a line that divides the file.
TEST_F(RealDxfFiles, keepAllOthersWhenALetterIsWrong) {
  const int rounds = damageRounds(10);
  for (const RealDrawing& drawing : all(".dxf")) {
    const std::string file = open(drawing);
    std::mt19937 random(1);
    for (int round = 0; round < rounds; ++round) {
      size_t at = file.find('\n', random() % file.size());
      if (round % 2) at = file.find("\n  0", at);
      at = at == file.npos ? at : file.find_first_not_of(" \r\n", at);
      if (round % 4 == 3 && at != file.npos) at = file.find_first_not_of(" \r\n", file.find('\n', at));
      if (at == file.npos) continue;
      SCOPED_TRACE(testing::Message() << drawing.name << ", byte " << at);
      std::string damaged = file;
      damaged[at] = 'X';
      for (const bool isRecovering : {false, true}) EXPECT_EQ(lostIn(damaged, {at, at + 1}, isRecovering), "");
    }
  }
}

} // namespace
