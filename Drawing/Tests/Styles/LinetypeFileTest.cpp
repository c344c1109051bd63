/*
 * Checks how linetypes get from .lin text files into a drawing and back, and which texts are
 * refused. load() writes a text to a file in a temporary folder and has a database read it;
 * saved() lets a database write its linetypes to memory and returns the bytes, so that the tests
 * can compare whole files. The shape file has to exist before the first load, because the sample
 * names it by its path. The later tests send wrong, changed and randomly damaged patterns through
 * the same two methods.
 */
#include "DbLinetypeFile.h"

#include "Damage.h"
#include "DbLinetypeTable.h"
#include "DbSymUtl.h"
#include "DbTextStyleTable.h"
#include "KvMemoryStream.h"
#include "TestDrawing.h"
#include <filesystem>
#include <fstream>
#include <random>
#include <unistd.h>

namespace {

class LinetypeFiles : public TestDrawing {
protected:
  LinetypeFiles() {
    std::filesystem::create_directories(folder);
    // The literal has zeros inside, so it is written with its size; the -1 takes off the zero that
    // ends the literal.
    const char shapes[] = "Any shapes 1.0\r\n\x1A\7\0\7\0\1\0\7\0\5\0BOX\0\0";
    std::ofstream(shapeFile, std::ios::binary).write(shapes, sizeof shapes - 1);
  }
  ~LinetypeFiles() override { std::filesystem::remove_all(folder); }

  void load(KvDbDatabase* into, const std::string& text, const KvChar* names = L"*",
            KvDb::DuplicateLinetypeLoading duplicates = KvDb::kDltNotApplicable) {
    // The temporary stream is closed at the end of this statement, so the file is complete before
    // it is read. Binary mode keeps line ends and UTF-16 bytes as they are.
    std::ofstream(folder + "/types.lin", std::ios::binary) << text;
    into->loadLineTypeFile(names, KvString::fromUtf8(folder + "/types.lin"), duplicates);
  }
  static std::string saved(KvDbDatabase* from, KvDb::TextFileEncoding encoding = KvDb::kTextFileEncodingDefault) {
    const auto stream = KvMemoryStream::createNew();
    kvDbSaveLineTypeFile(*from, *stream, encoding);
    std::string text;
    for (stream->rewind(); !stream->isEof();) text += static_cast<char>(stream->getByte());
    return text;
  }
  KvDbLinetypeTableRecordPtr linetype(const KvChar* name) {
    return openAs<KvDbLinetypeTableRecord>(KvDbSymUtil::getLinetypeId(name, database));
  }

  // The process id keeps test runs at the same time out of each other's folder. The order of these
  // members counts: shapeFile is built from folder, and sample from shapeFile.
  const std::string folder = std::filesystem::temp_directory_path() / ("kv_linetypes" + std::to_string(getpid()));
  const std::string shapeFile = folder + "/shapes.shx";
  // Dashed goes on in another line after its comma, Gas has an empty length that counts as 0 and a
  // text with a comma and a quote in it, and Fence spells the name of its shape in two ways.
  const std::string sample = ";; a comment\n*Dashed,__ __ ;; more\n\n  a,.5,\n -.25 ;; gap\n"
                             "*Gas\nS,12,-.2,[\"G,\"AS\",STANDARD,S=.1,U=90,X=-0.1,Y=-.05],,[\"x\",Standard]\n"
                             "*Fence,[]-[]\nA,1,[box," +
                             shapeFile + ",A=28.64789],-1,[BOX," + shapeFile + "]\n";
};

TEST_F(LinetypeFiles, areReadAndWritten) {
  load(database, sample);
  EXPECT_EQ(linetype(L"Dashed")->patternLength(), 0.75);
  EXPECT_EQ(linetype(L"Gas")->textAt(1), L"G,\"AS");
  EXPECT_EQ(linetype(L"Fence")->shapeNumberAt(0), 7);
  // Files hold degrees and records hold radians: 28.64789 * pi / 180 is 0.5.
  EXPECT_NEAR(linetype(L"Fence")->shapeRotationAt(0), 0.5, 1e-7);
  EXPECT_EQ(linetype(L"Fence")->shapeStyleAt(0), linetype(L"Fence")->shapeStyleAt(1));
  // The style of a shape is written as its file, so this name must not turn up in the text below.
  openAs<KvDbTextStyleTableRecord>(linetype(L"Fence")->shapeStyleAt(0))->setName(L"Named");
  EXPECT_EQ(saved(database),
            "*Dashed,__ __ \r\nA,.5,-.25\r\n"
            "*Gas,\r\nS,12.,-.2,[\"G,\"AS\",Standard,u=90,x=-.1,y=-.05,s=.1],0,[\"x\",Standard,s=1.]\r\n"
            "*Fence,[]-[]\r\nA,1.,[BOX," +
                shapeFile + ",a=28.64789,s=1.],-1.,[BOX," + shapeFile + ",s=1.]\r\n");
}

TEST_F(LinetypeFiles, comeBackFromEveryEncoding) {
  load(database, sample);
  std::mt19937 random(1);
  // Gives 0 or a multiple of 1/64 from -31.25 to 31.25, which has a short, exact decimal form. The
  // cast comes before the subtraction because random() is unsigned.
  const auto number = [&] { return random() % 4 ? (int(random() % 4001) - 2000) / 64. : 0; };
  for (int i = 0; i < 40; ++i) {
    const auto record = openAs<KvDbLinetypeTableRecord>(
        addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), KvString().format(L"\u00C4\u0416%d", i)));
    record->setNumDashes(i % 14);
    for (int dash = 0; dash < record->numDashes(); ++dash) {
      record->setDashLengthAt(dash, number());
      if (random() % 3) continue;
      // mid(0) keeps all six characters and mid(4) the last two, so the text is never empty and
      // ends with a quote, the very character that encloses texts in the file.
      record->setTextAt(dash, KvString(L"],[\u00E9\u5C4B\"").mid(int(random() % 5)));
      record->setShapeStyleAt(dash, database->getTextStyleStandardId());
      record->setShapeScaleAt(dash, 1 + std::abs(number()));
      record->setShapeRotationAt(dash, number());
      record->setShapeOffsetAt(dash, {number(), number()});
      record->setShapeIsUcsOrientedAt(dash, random() % 2);
    }
  }
  for (const int encoding : {0, 1, 11, 21, 22, 23, 31, 32, 33}) {
    const KvDbDatabasePtr other = services.createDatabase();
    load(other, saved(database, KvDb::TextFileEncoding(encoding)));
    // Both sides are written as UTF-8, so a difference can only come from the way through the
    // other encoding.
    EXPECT_EQ(saved(other, KvDb::kTextFileEncodingUTF8), saved(database, KvDb::kTextFileEncodingUTF8)) << encoding;
  }
  EXPECT_TRUE(services.warnings.empty());
}

TEST_F(LinetypeFiles, giveTheNamesAskedForAndSettleThoseThatAreTaken) {
  EXPECT_EQ(errorCodeOf([&] { load(database, sample, L"Center"); }), eNoLinetype);
  load(database, sample, L"dash*");
  const KvDbObjectId id = linetype(L"Dashed")->objectId();
  EXPECT_THROW(load(database, sample), KvError_DuplicateRecordName);
  load(database, "*Dashed\nA,2", L"*", KvDb::kDltIgnore);
  // Neither Gas nor Fence is there, so the load that threw has left nothing behind, and kDltIgnore
  // has kept the old pattern.
  EXPECT_EQ(saved(database), "*Dashed,__ __ \r\nA,.5,-.25\r\n");
  load(database, "*Dashed\nA,2", L"*", KvDb::kDltReplace);
  EXPECT_EQ(saved(database), "*Dashed,\r\nA,2.\r\n");
  // Replacing changes the record in place, so references to its id stay valid.
  EXPECT_EQ(linetype(L"Dashed")->objectId(), id);
}

TEST_F(LinetypeFiles, refuseBadPatterns) {
  // Each of these follows the header "*Bad". In the last one 128 commas open 128 empty lengths,
  // one more than the 127 dashes that setNumDashes takes.
  const std::string patterns[] = {"",
                                  "B,1",
                                  "*Next",
                                  "A,[\"x\",Standard]",
                                  "A,1,[\"x\",Missing]",
                                  "A,1,[\"x,Standard]",
                                  "A,1,[\"x\",Standard,s=1",
                                  "A,1,[\"x\",Standard,q=1]",
                                  "A,1,[\"x\",Standard,s=]",
                                  "A,1,[CAN," + shapeFile + "]",
                                  "A" + std::string(128, ',')};
  for (const std::string& pattern : patterns)
    EXPECT_EQ(errorCodeOf([&] { load(database, "*Bad\n" + pattern); }), eNoLinetype) << pattern;
  EXPECT_EQ(saved(database), "");
}

TEST_F(LinetypeFiles, leaveOutWhatWouldEndTheLoading) {
  load(database, sample);
  linetype(L"Fence")->setShapeNumberAt(1, 8);
  linetype(L"Gas")->setTextAt(1, L"a\n*Other");
  linetype(L"Dashed")->setComments(L"one\ntwo");
  // Fence has a shape number that its file lacks, and the text of Gas would begin a new header
  // line, so both are left out with a warning. Comments are merely cut at the line end, without
  // one.
  EXPECT_EQ(saved(database), "*Dashed,one\r\nA,.5,-.25\r\n");
  EXPECT_EQ(services.warnings.size(), 2u);
}

TEST_F(LinetypeFiles, areReadOrRefusedWhenDamaged) {
  load(database, sample);
  const std::string wide = saved(database, KvDb::kTextFileEncodingUTF16);
  std::mt19937 random(1);
  for (int i = 0; i < damageRounds(300); ++i) {
    const std::string text = damaged(i % 4 ? sample : wide, random, "\n,[]\"*=;e9|");
    if (i % 50 == 0) database = services.createDatabase();
    const int code = errorCodeOf([&] { load(database, text, L"*", KvDb::kDltReplace); });
    // Other errors are fine here, but this one would mean that the reader has used a dash that
    // does not exist.
    ASSERT_NE(code, eInvalidIndex) << text;
    if (i % 50 != 49) continue;
    const std::string written = saved(database); // everything that was read can be written, and read again
    // The added linetype makes sure that there is one to load: without it, an empty text would
    // give eNoLinetype.
    ASSERT_EQ(errorCodeOf([&] { load(database, written + "*Last\nA", L"*", KvDb::kDltReplace); }), eOk) << written;
  }
}

} // namespace
