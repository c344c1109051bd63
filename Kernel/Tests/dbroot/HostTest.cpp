// What an application gets from audits, errors that concern objects, and font replacement.
#include "DbRoot/KvAuditInfo.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "DbRoot/KvDbRootInit.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbRoot/KvFontMapper.h"
#include "KvMemoryStream.h"
#include "KvRxInit.h"
#include "StubTest.h"
#include <algorithm>
#include <climits>
#include <gtest/gtest.h>

namespace {

// Audits, errors and font replacement run against a file system held in memory and a host that
// records what it is told. HostCalls starts the libraries with System as their services and stops
// them after each test. A font request goes from KvFontMapper to the host for the name of the map
// file, and to System for its stamp and bytes. Tests steer it through text and stamp, and read the
// outcome from reads, warnings and lines.
class System : public KvRxStdServices {
public:
  std::string text;
  // A test changes the stamp to announce that the file has changed.
  KvUInt64 stamp = 1;
  int reads = 0;
  KvUInt64 fileStamp(const KvString&) override { return stamp; }
  KvSmartPtr<KvStreamBuf> openFile(const KvString& path, Kvg::FileAccessMode, Kvg::FileShareMode,
                                   Kvg::FileCreationDisposition) override {
    ++reads;
    // Empty text plays the part of a file that cannot be opened.
    if (text.empty()) throw KvError_FileNotFound(path);
    KvSmartPtr<KvStreamBuf> file = KvMemoryStream::createNew();
    file->putBytes(text.data(), static_cast<KvUInt32>(text.size()));
    // Writing leaves the position at the end, where a reader would find nothing.
    file->rewind();
    return file;
  }
};

class Host : public KvDbBaseHostAppServices {
public:
  // It is mutable because auditPrintReport is const and still has to record.
  mutable std::vector<KvString> lines;
  int warnings = 0;
  KvString getFontMapFileName() const override { return L"fonts.fmp"; }
  void auditPrintReport(KvAuditInfo*, const KvString& line, int) const override { lines.push_back(line); }
  void warning(const char*, const KvString&) override { ++warnings; }
};

struct HostCalls : testing::Test {
  System system;
  KvStaticRxObject<Host> host;
  HostCalls() {
    EXPECT_EQ(kvrxInitialize(&system), eOk);
    kvDbRootInitialize();
  }
  ~HostCalls() override {
    // The libraries stop in the reverse order of their start. The members are destroyed after this
    // body, so system is still there for both calls.
    kvDbRootUninitialize();
    kvrxUninitialize();
  }
};

} // namespace

TEST_F(HostCalls, anAuditReportsInOrderAndCountsApart) {
  KvDbAuditInfo info;
  info.setHostAppServices(&host);
  EXPECT_FALSE(info.fixErrors());
  info.reportError(L"Layer 0", L"300", L"Invalid", L"7");
  // An object is reported by its class name, here that of the base class. Empty parts are left out
  // with their blank.
  info.reportError(&host, L"", L"Missing", L"");
  // The cast chooses the overload for objects, and a null object adds no name.
  info.reportError(static_cast<KvRxObject*>(nullptr), L"1", L"2", L"3");
  info.reportInfo(L"done");
  EXPECT_EQ(host.lines,
            (std::vector<KvString>{L"Layer 0 300 Invalid 7", L"KvDbBaseHostAppServices Missing", L"1 2 3", L"done"}));
  // Reporting does not count. The counters move through errorsFound and errorsFixed.
  EXPECT_EQ(info.numErrors(), 0);
  EXPECT_EQ(std::count_if(info.reports().begin(), info.reports().end(), [](const auto& r) { return r.isError; }), 3);

  info.errorsFound(INT_MAX);
  // Adding 2 to INT_MAX must stop at INT_MAX, not overflow.
  info.errorsFound(2);
  info.errorsFixed(2);
  EXPECT_EQ(info.numErrors(), INT_MAX);
  EXPECT_EQ(info.numFixes(), 2);
}

TEST_F(HostCalls, anErrorNamesItsObjectAlsoWhenThatIsGone) {
  auto stub = std::make_unique<TestStub>(nullptr, 0x1F);
  const KvError_WithId named(eWasErased, stub.get(), L"AcDbLine"), plain(eWasErased, nullptr);
  EXPECT_EQ(named.id(), stub.get());
  // The description is requested after the stub is gone, so the error must have taken the handle
  // 1F from it earlier.
  stub.reset();
  const KvString message = KvError(eWasErased).description();
  EXPECT_EQ(named.code(), eWasErased);
  EXPECT_EQ(named.description(), message + L": <AcDbLine> (1F)");
  EXPECT_EQ(plain.description(), message + L": <object> (0)");
}

TEST_F(HostCalls, fontsAreReplacedAsTheMapFileSays) {
  // The text mixes a byte order mark, both kinds of line end, blanks around names, a line without
  // a separator and one without a font.
  system.text = "\xEF\xBB\xBFromans.shx;simplex.shx\r\nno line\n;x\nTxt ; arial.ttf\ngdt.ttf;first\nGDT.shx;second";
  const struct {
    const KvChar *font, *replacement, *withoutExtension;
  } cases[] = {{L"ROMANS.SHX", L"simplex.shx", L"simplex.shx"},
               {L"romans", L"", L"simplex.shx"},
               {L"txt.shx", L"", L"arial.ttf"},
               {L"gdt.shx", L"second", L"second"},
               {L"gdt", L"", L"first"},
               {L"other", L"", L""}};
  for (const auto& c : cases) {
    EXPECT_EQ(KvFontMapper::getName(c.font, host, false), c.replacement) << KvString(c.font).toUtf8();
    // With true, a name without a match is tried again without its extension: "txt.shx" finds
    // "Txt". An exact match goes first, so "gdt.shx" gives "second", while "gdt" gives the earlier
    // line, "first".
    EXPECT_EQ(KvFontMapper::getName(c.font, host, true), c.withoutExtension) << KvString(c.font).toUtf8();
  }
  // Twelve requests with the same stamp share one reading.
  EXPECT_EQ(system.reads, 1);

  system.text = "romans.shx;txt.shx";
  system.stamp = 2;
  EXPECT_EQ(KvFontMapper::getName(L"romans.shx", host, false), L"txt.shx");
  system.text.clear();
  system.stamp = 3;
  EXPECT_TRUE(KvFontMapper::getName(L"romans.shx", host, false).isEmpty());
  // The second failure with the same stamp must not warn again.
  EXPECT_TRUE(KvFontMapper::getName(L"romans.shx", host, false).isEmpty());
  EXPECT_EQ(host.warnings, 1);
  system.text = "romans.shx;txt.shx"; // the file could not be opened for a moment
  // The stamp is still 3, so a failed reading must not count as the content for that stamp.
  EXPECT_EQ(KvFontMapper::getName(L"romans.shx", host, false), L"txt.shx");
}
