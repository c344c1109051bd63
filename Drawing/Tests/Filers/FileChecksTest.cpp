// Faults of visual styles and scales in files call the KvAssertFunc of an application. Without one, nothing is printed.
#include "DbScale.h"
#include "DbVisualStyle.h"
#include "RecordingFilers.h"
#include "TestDrawing.h"

namespace {

struct FileChecks : TestDrawing {
  // Returns what is reported, with a bar after each text, and expects that the library's own function prints nothing.
  template<class Read> static std::string reportedBy(const Read& read) {
    static KvAssertFunc s_own;
    static std::string s_texts;
    s_texts.clear();
    const KvAssertFunc before = kvSetAssertFunc(nullptr);
    s_own = kvSetAssertFunc([](const char* text, const char* file, int line, const char* group) {
      s_texts += std::string(text) + "|";
      s_own(text, file, line, group);
    });
    testing::internal::CaptureStderr();
    read();
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    kvSetAssertFunc(before);
    return s_texts;
  }
};

} // namespace

TEST_F(FileChecks, reportFaultsWithoutPrintingThem) {
  const KvDbObjectPtr scale = KvDbScale::createObject(), style = KvDbVisualStyle::createObject();
  const struct {
    KvDbObject* object;
    KvDb::DwgVersion version;
    std::vector<std::pair<int, int>> groups;
    std::string reported;
    bool isReportedAgain = false; // when the same groups are read once more
  } cases[] = {
      {scale, KvDb::vAC21, {{70, 1}}, "nUnk == 0|", true},
      {style, KvDb::vAC21, {{62, 7}}, "unkColor.colorIndex() == 5|"},
      {style, KvDb::vAC21, {{279, 1}}, "Invalid Execution.|"},
      {style, KvDb::vAC24, {{177, 7}}, "pImpl->m_version == 2 || pImpl->m_version == 3|"},
      {style, KvDb::vAC27, {{177, 3}, {70, 1}, {290, 1}, {176, 1}}, "isValueOfTrait|", true},
      {style, KvDb::vAC27, {{177, 3}, {90, 1}, {176, 1}}, "nIndex < numProps|nIndex == numProps|", true},
  };
  for (const auto& c : cases)
    for (const bool isAgain : {false, true}) {
      KvStaticRxObject<RecordingDxfFiler> file;
      file.tape.version = c.version;
      file.wrSubclassMarker(c.object->isA()->name());
      for (const auto& [code, value] : c.groups) file.tape.put(code, value);
      const std::string reported = reportedBy([&] { EXPECT_EQ(c.object->dxfInFields(&file), eOk); });
      EXPECT_EQ(reported, isAgain && !c.isReportedAgain ? "" : c.reported);
    }

  struct : KvStaticRxObject<RecordingDwgFiler> {
    KvInt16 rdInt16() override { return RecordingDwgFiler::rdInt16() + 2; }
  } file;
  for (int i = 0; i < 2; ++i) {
    scale->dwgOutFields(&file);
    EXPECT_EQ(reportedBy([&] { EXPECT_EQ(scale->dwgInFields(&file), eOk); }), "nUnk == 0 || nUnk == 1|");
  }
}
