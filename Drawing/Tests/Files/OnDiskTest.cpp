// Saving over existing files and streams: a failure leaves the old drawing, also with the application's own services.
#include "DwgFiles.h"
#include "KvMemoryStreamImpl.h"
#include "KvPath.h"
#include "KvRxSystemServices.h"
#include "UnreliableDisk.h"
#include <filesystem>
#include <fstream>
#include <map>

namespace {

// A stream in memory that fails once it would grow beyond its room. The limit is checked before
// anything is written: with room 100, four bytes at position 98 throw and none of them is stored.
struct SmallDisk : KvMemoryStreamImpl<KvStreamBuf> {
  KvUInt64 room = ~KvUInt64(0);
  // Single bytes take the same way, so that the limit holds for them too.
  void putByte(KvUInt8 value) override { putBytes(&value, 1); }
  void putBytes(const void* bytes, KvUInt32 n) override {
    if (tell() + n > room) throw KvError(eWriteFailed);
    KvMemoryStreamImpl::putBytes(bytes, n);
  }
};

// Maps the names "vault:..." to files in a folder, or to streams of its own.
struct Vault : KvRxStdServices {
  // The prefix is replaced by the folder: vault:plan.dwg becomes plan.dwg in it. Nothing is put
  // between the two, so folder has to end with a slash.
  KvString own(const KvString& path) const { return path.left(6) == L"vault:" ? folder + path.mid(6) : path; }
  bool isFileAccessible(const KvString& path, KvUInt32 access) override {
    return KvRxStdServices::isFileAccessible(own(path), access);
  }
  // Names with memory: share one stream for each name. Opening an unknown one as existing fails
  // like a missing file, and kCreateAlways puts in a fresh stream with unlimited room, so a limit
  // set on the old one is lost.
  KvSmartPtr<KvStreamBuf> openFile(const KvString& path, Kvg::FileAccessMode access, Kvg::FileShareMode share,
                                   Kvg::FileCreationDisposition disposition) override {
    if (path.left(7) != L"memory:") return KvRxStdServices::openFile(own(path), access, share, disposition);
    KvSmartPtr<SmallDisk>& file = inMemory[path];
    if (file.isNull() && disposition == Kvg::kOpenExisting) throw KvError_FileNotFound(path);
    if (file.isNull() || disposition == Kvg::kCreateAlways) file = KvRxObjectImpl<SmallDisk>::createObject();
    // Whoever opens the name gets the same object, so it has to be set back from where the last
    // user left it.
    file->rewind();
    return file.get();
  }
  // A stream has no file on disk to take a stamp from. The constant makes it look unchanged.
  KvUInt64 fileStamp(const KvString& path) override {
    return inMemory.count(path) ? 1 : KvRxStdServices::fileStamp(own(path));
  }

  KvString folder;
  std::map<KvString, KvSmartPtr<SmallDisk>> inMemory;
};

struct OnDisk : DwgFiles {
  OnDisk() { std::filesystem::create_directory(folder); }
  ~OnDisk() override { std::filesystem::remove_all(folder); }
  KvString pathOf(const char* name) const { return KvString::fromUtf8((folder / name).string()); }
  const std::filesystem::path folder = testing::TempDir() + kvSystemServices()->generateGuid().toUtf8();
};

TEST_F(OnDisk, aStreamWithoutRoomKeepsTheOldDrawing) {
  const KvSmartPtr<SmallDisk> disk = KvRxObjectImpl<SmallDisk>::createObject();
  database->save(disk.get());
  const std::string old = contentOf(disk.get());
  // The old drawing and 1000 bytes fit, so writing could well destroy the old content before it
  // fails. Saving has to bring that content back.
  disk->room = old.size() + 1000;
  for (int i = 0; i < 3000; ++i) add(KvDbLine::createObject());
  EXPECT_EQ(errorCodeOf([&] { database->save(disk.get()); }), eWriteFailed);
  EXPECT_EQ(asserted("false"), 1);
  EXPECT_TRUE(contentOf(disk.get()) == old);
}

TEST_F(OnDisk, aPartlyOpenedDrawingIsWrittenWhereItsStreamStands) {
  const auto stream = streamOf(file());
  const KvDbDatabasePtr drawing = services.readFile(stream.get(), false, true);
  // The drawing is written at the current position, which is the end of what was read. Objects not
  // yet loaded must be fetched from the stream before they are overwritten.
  stream->rewind();
  drawing->writeFile(stream.get());
  EXPECT_EQ(KvDbLinePtr(in(services.readFile(stream.get()), lines[6]).safeOpenObject())->endPoint().y, 6);
}

TEST_F(OnDisk, aPartlyOpenedDrawingTakesNothingFromAnotherFile) {
  for (int i = 0; i < 10000; ++i) add(KvDbLine::createObject()); // more than is read at once
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
    database->writeFile(pathOf("plan.dwg"), {KvDb::kDwg, version});
    const KvDbDatabasePtr drawing = services.readFile(pathOf("plan.dwg"), false, true);
    const std::string other = file(version);
    // Opening with ios::in as well keeps the file from being emptied first, so it stays the same
    // file with new bytes. The drawing still has objects to load from it and must refuse to mix
    // the two.
    std::ofstream(folder / "plan.dwg", std::ios::binary | std::ios::in) << other; // in place
    const std::string failure = failureOf([&] { drawing->closeInput(); });
    EXPECT_NE(failure.find("has been changed"), failure.npos) << failure;
  }
}

// The stream has the old beginning of the file in its buffer when the file is saved in place.
TEST_F(OnDisk, aFileThatIsSavedWhileItIsOpenedIsNotDamaged) {
  const KvString path = pathOf("plan.dwg");
  for (int i = 0; i < 10000; ++i) add(KvDbLine::createObject());
  database->writeFile(path);
  const KvDbDatabasePtr drawing = services.readFile(path);
  for (const bool isRecovered : {false, true}) {
    // Sharing without denial allows the file to be saved while this stream is open.
    const auto file = kvSystemServices()->openFile(path, Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting);
    file->getByte();
    // Each pass saves a different value, so the file really changes again under the newly opened
    // stream.
    drawing->setLTSCALE(drawing->getLTSCALE() + 1);
    drawing->save(path);
    // Recovery must refuse as well, instead of patching a drawing together from old and new parts.
    const std::string failure =
        failureOf([&] { isRecovered ? services.recoverFile(file.get()) : services.readFile(file.get()); });
    EXPECT_NE(failure.find("has been changed"), failure.npos) << failure;
  }
}

TEST_F(OnDisk, aDamagedDrawingIsRecoveredFromAStreamThatUnpacksItsFile) {
  struct Unpacking : UnreliableDisk {
    // The stream names the packed file, but its content is the unpacked drawing. Size and bytes of
    // the named file therefore say nothing about the stream and must not make it look changed.
    KvString fileName() const override { return name; }
    KvString name;
  };
  KvStaticRxObject<Unpacking> stream;
  std::ofstream(folder / "plan.zip") << "packed";
  stream.name = pathOf("plan.zip");
  stream.content = file();
  // Without its last 500 bytes the drawing is incomplete, so recovery has to do real work.
  stream.content.resize(stream.content.size() - 500);
  EXPECT_NO_THROW(services.recoverFile(&stream));
}

// The vault is global because Host takes its address before the members of the fixture exist. What
// it holds must be cleared after each test.
Vault g_vault;
struct InAVault : Host {
  InAVault() : Host(&g_vault) {
    std::filesystem::create_directory(folder);
    g_vault.folder = KvString::fromUtf8(folder.string() + "/");
  }
  ~InAVault() override {
    g_vault.inMemory.clear();
    std::filesystem::remove_all(folder);
  }
  const std::filesystem::path folder = testing::TempDir() + g_vault.generateGuid().toUtf8();
};

TEST_F(InAVault, namesThatTheApplicationMapsAreSavedToLikeOthers) {
  for (const KvChar* name : {L"vault:plan.dwg", L"memory:plan.dwg"}) {
    const KvDbDatabasePtr drawing = services.createDatabase();
    drawing->writeFile(name);
    drawing->setLTSCALE(3);
    drawing->save(name);
    EXPECT_EQ(services.readFile(name)->getLTSCALE(), 3);
  }
  // Saving twice leaves just plan.dwg in the folder: no temporary file or backup remains, and the
  // name with memory: creates no file.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);
  const KvSmartPtr<SmallDisk>& disk = g_vault.inMemory.at(L"memory:plan.dwg");
  const std::string old = contentOf(disk.get());
  // There is room for the old drawing but for nothing more, so the larger one cannot be completed.
  disk->room = old.size();
  const KvDbDatabasePtr larger = services.readFile(L"memory:plan.dwg");
  const KvDbBlockTableRecordPtr model = larger->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
  for (int i = 0; i < 3000; ++i) model->appendKvDbEntity(KvDbLine::createObject());
  EXPECT_EQ(errorCodeOf([&] { larger->writeFile(L"memory:plan.dwg"); }), eWriteFailed);
  EXPECT_TRUE(contentOf(disk.get()) == old);
}

} // namespace
