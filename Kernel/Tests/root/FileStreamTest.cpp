// Files as streams: data can be read back, and failures are reported.
#include "ErrorCode.h"
#include "KvPath.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include "KvStreamBuf.h"
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <grp.h>
#include <gtest/gtest.h>
#include <optional>
#include <random>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;
using Bytes = std::vector<KvUInt8>;
using StreamPtr = KvSmartPtr<KvStreamBuf>;
constexpr auto kReadWrite = Kvg::kFileRead | Kvg::kFileWrite;

// Each test gets a folder of its own and a library started with the services below. Whatever a
// test leaves in the folder is removed with it, so a test that closes the folder or makes it the
// current one has to undo that first.
class Files : public testing::Test {
protected:
  Files() {
    std::string name = (fs::temp_directory_path() / "kvfilesXXXXXX").string();
    // mkdtemp writes the final name over the six X, so it needs a buffer that can be changed.
    folder = mkdtemp(name.data());
    EXPECT_EQ(kvrxInitialize(&services), eOk);
  }
  ~Files() override {
    kvrxUninitialize();
    fs::remove_all(folder);
  }

  KvString path(const char* name) const { return kvFromNativePath((folder / name).c_str()); }
  StreamPtr open(const char* name, Kvg::FileAccessMode access, Kvg::FileCreationDisposition disposition,
                 Kvg::FileShareMode share = Kvg::kShareDenyNo) {
    return services.openFile(path(name), access, share, disposition);
  }
  // The temporary stream is closed at the end of the statement, so the text is in the file when
  // this returns.
  void write(const char* name, const std::string& text) { std::ofstream(folder / name) << text; }
  // Opens the file anew, so it sees what has reached the system and not what a KvStreamBuf still
  // holds in its buffer. A missing file reads as an empty string.
  std::string read(const char* name) {
    std::ifstream file(folder / name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // Reads from the current position to the end and leaves the stream there.
  static std::string rest(KvStreamBuf* stream) {
    std::string text(stream->length() - stream->tell(), ' ');
    stream->getBytes(text.data(), static_cast<KvUInt32>(text.size()));
    return text;
  }

  // As a member it is built before the constructor's body starts the library and destroyed after
  // the destructor's body has stopped it, so the pointer given to kvrxInitialize stays valid
  // throughout.
  KvRxStdServices services;
  fs::path folder;
};

// The expected behaviour of a stream, implemented with a plain array of bytes.
struct Model {
  Bytes bytes;
  size_t position = 0;

  // Overwrites first and grows only by what goes beyond the end: 4 bytes put at position 3 of 5
  // give 7 bytes and position 7.
  void put(const Bytes& data) {
    bytes.resize(std::max(bytes.size(), position + data.size()));
    std::copy(data.begin(), data.end(), bytes.begin() + static_cast<long>(position));
    position += data.size();
  }
  // A read of more than is left fails as a whole and moves nothing: 5 bytes at position 8 of 10
  // give eEndOfData, and the position stays 8.
  int get(size_t n, Bytes& data) {
    if (position + n > bytes.size()) return n ? eEndOfData : eOk;
    data.assign(bytes.begin() + static_cast<long>(position), bytes.begin() + static_cast<long>(position + n));
    position += n;
    return eOk;
  }
  // The number in from picks the origin: 0 the start, 1 the current position, 2 the end. The test
  // casts the same number to KvDb::FilerSeekType, so both must keep this order. The end itself can
  // be reached, one byte further cannot, and a refused seek leaves the position alone.
  int seek(KvInt64 offset, int from) {
    const KvInt64 origins[] = {0, static_cast<KvInt64>(position), static_cast<KvInt64>(bytes.size())};
    const KvInt64 target = origins[from] + offset;
    if (target < 0 || target > static_cast<KvInt64>(bytes.size())) return eEndOfData;
    position = static_cast<size_t>(target);
    return eOk;
  }
};

} // namespace

TEST_F(Files, randomOperationsGiveWhatPlainBytesGive) {
  for (unsigned seed = 1; seed <= 6; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    // Both ends are included: upTo(2) gives 0, 1 or 2.
    const auto upTo = [&](int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit + 1)); };
    const auto size = [&] { return upTo(9) ? upTo(300) : upTo(150000); }; // sometimes beyond any buffer
    Model model;
    StreamPtr stream = open("random", kReadWrite, Kvg::kCreateAlways);
    for (int step = 0; step < 4000; ++step) {
      // Writing, reading and seeking get three numbers of ten each. The last one mostly flushes
      // and truncates only once in 21 draws, which lets the file grow long between cuts.
      switch (upTo(9)) {
      case 0:
      case 1:
      case 2: {
        Bytes data(static_cast<size_t>(size()));
        for (KvUInt8& byte : data) byte = static_cast<KvUInt8>(random());
        stream->putBytes(data.data(), static_cast<KvUInt32>(data.size()));
        model.put(data);
        break;
      }
      case 3:
      case 4:
      case 5: {
        const size_t n = static_cast<size_t>(size());
        Bytes expected, data(n);
        const int code = model.get(n, expected);
        // The stream must fail exactly when the model does. The bytes are compared only after a
        // success, as the model leaves expected empty otherwise.
        ASSERT_EQ(errorCodeOf([&] { stream->getBytes(data.data(), static_cast<KvUInt32>(n)); }), code);
        ASSERT_TRUE(code != eOk || data == expected);
        break;
      }
      case 6:
      case 7:
      case 8: {
        const int from = upTo(2);
        // Three of four seeks stay within 1000 bytes, where a buffer may still serve them. The
        // others go up to 200000 bytes away and often miss the file, which tests the refusal.
        const KvInt64 offset = upTo(3) ? upTo(2000) - 1000 : upTo(400000) - 200000;
        const int code = model.seek(offset, from);
        ASSERT_EQ(errorCodeOf([&] { stream->seek(offset, static_cast<KvDb::FilerSeekType>(from)); }), code);
        break;
      }
      case 9:
        if (upTo(20)) {
          stream->flush();
        } else {
          stream->truncate();
          model.bytes.resize(model.position);
        }
      }
      // Checked after each step, failed ones included, so a wrong position shows at the step that
      // caused it and not at some later read.
      ASSERT_EQ(stream->tell(), model.position);
      ASSERT_EQ(stream->length(), model.bytes.size());
      ASSERT_EQ(stream->isEof(), model.position == model.bytes.size());
    }
    StreamPtr copy = open("copy", Kvg::kFileWrite, Kvg::kCreateAlways);
    // Without a range the whole stream is copied, wherever its position is, and the position must
    // not move. Bytes that are still in the buffer have to be copied too, since the flush comes
    // later.
    stream->copyDataTo(copy.get());
    ASSERT_EQ(stream->tell(), model.position);
    // Both streams must be flushed before read() opens the files, or the last bytes could be
    // missing.
    stream->flush();
    copy->flush();
    const std::string expected(model.bytes.begin(), model.bytes.end());
    ASSERT_TRUE(read("random") == expected);
    ASSERT_TRUE(read("copy") == expected);
  }
}

// Both ways of saving are tried through a link. The reader opened before must go on reading the
// old bytes, so these may not be overwritten in place, while the name, the link and the
// permissions stay as they were.
TEST_F(Files, aSaveOverAFileLeavesItsReadersTheOldContent) {
  const auto createAlways = [&](const char* name) {
    StreamPtr writer = open(name, kReadWrite, Kvg::kCreateAlways, Kvg::kShareDenyReadWrite);
    writer->putBytes("new", 3);
    writer->flush();
  };
  const auto replace = [&](const char* name) {
    StreamPtr writer = kvOpenToReplace(path(name));
    writer->putBytes("new", 3);
    writer->flush();
  };
  for (const std::function<void(const char*)>& save : {std::function<void(const char*)>(createAlways), {replace}}) {
    write("drawing", "old content");
    chmod((folder / "drawing").c_str(), 0640);
    // Removes the link and not its target. In the first round there is none, which fs::remove
    // accepts.
    fs::remove(folder / "link");
    fs::create_symlink("drawing", folder / "link");
    StreamPtr reader = open("drawing", Kvg::kFileRead, Kvg::kOpenExisting);
    save("link");
    EXPECT_EQ(rest(reader.get()), "old content");
    EXPECT_EQ(read("drawing"), "new");
    EXPECT_TRUE(fs::is_symlink(folder / "link"));
    EXPECT_EQ(fs::status(folder / "drawing").permissions(), fs::perms(0640));
  }
  // The two entries are the drawing and the link.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 2); // no temporary file is left
}

TEST_F(Files, areReplacedOnlyWhenTheNewContentIsComplete) {
  std::string longName = "plan.dwg";
  // Each of the 80 characters takes 3 bytes in UTF-8, so the name has 240 + 8 = 248 bytes. Linux
  // file systems commonly allow 255, which leaves no room for a temporary name made by a long
  // addition to this one.
  for (int i = 0; i < 80; ++i) longName.insert(0, "\u56F3");
  for (const char* name : {"old", longName.c_str()}) {
    // Only the file "old" exists beforehand. The long name begins with another character and
    // stands for a file that is saved for the first time.
    if (name[0] == 'o') write(name, "old content");
    const bool existed = fs::exists(folder / name);
    // The stream is destroyed at the end of the statement without a flush, which is what marks a
    // save as failed. The old file must then be untouched, and a new one must not remain.
    kvOpenToReplace(path(name))->putBytes("new", 3); // and then the save fails
    EXPECT_EQ(fs::exists(folder / name), existed);
    EXPECT_EQ(read(name), existed ? "old content" : "");
    const StreamPtr writer = kvOpenToReplace(path(name));
    writer->putBytes("new", 3);
    writer->flush();
    EXPECT_EQ(read(name), "new");
  }
  EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 2);
}

constexpr gid_t kTeam = 4321;
constexpr uid_t kColleague = 4322;

// Only the effective user and group change. The real user stays the administrator, which is what
// allows the destructor to change back.
class ActingAs { // while one exists, the administrator is somebody else
public:
  ActingAs(uid_t user, gid_t group) {
    getgroups(static_cast<int>(m_groups.size()), m_groups.data());
    EXPECT_EQ(setgroups(1, &group) | setegid(user) | seteuid(user), 0);
  }
  ~ActingAs() { EXPECT_EQ(seteuid(0) | setegid(0) | setgroups(m_groups.size(), m_groups.data()), 0); }

private:
  // With a size of 0 getgroups only returns the number of groups. The vector therefore has the
  // right size before the constructor's body fills it.
  std::vector<gid_t> m_groups = std::vector<gid_t>(static_cast<size_t>(getgroups(0, nullptr)));
};

TEST_F(Files, savedByAColleagueStayInTheirFolderAndGroupAndPrivate) {
  if (geteuid() != 0) GTEST_SKIP() << "only an administrator can act as somebody else";
  fs::create_directory(folder / "links");
  // The target is relative to the folder of the link, so this leads to the drawing one level up.
  fs::create_symlink("../drawing", folder / "links" / "drawing");
  write("drawing", "old content");
  ASSERT_EQ(chown((folder / "drawing").c_str(), 0, kTeam), 0);
  chmod((folder / "drawing").c_str(), 0660);
  // mkdtemp makes a folder for its owner alone, but the colleague has to create and rename files
  // in it.
  chmod(folder.c_str(), 0777);
  {
    const ActingAs colleague(kColleague, kTeam);
    const StreamPtr writer = kvOpenToReplace(path("links/drawing"));
    writer->putBytes("new", 3);
    int files = 0;
    // Looks at the folder in the middle of the save. The unfinished file must already be closed to
    // others, not only once it has its final permissions.
    for (const fs::directory_entry& entry : fs::directory_iterator(folder))
      if (entry.is_regular_file() && ++files) {
        EXPECT_EQ(entry.status().permissions() & fs::perms::others_all, fs::perms::none);
      }
    // The old drawing and the unfinished new one. The new one thus lies beside the drawing and not
    // beside the link; the folder "links" is not a regular file and is not counted.
    EXPECT_EQ(files, 2);
    writer->flush();
  }
  struct stat status;
  ASSERT_EQ(stat((folder / "drawing").c_str(), &status), 0);
  // The colleague owns the new file, but the group and its rights must be those of the old one, or
  // the team would lose access.
  EXPECT_EQ(status.st_gid, kTeam);
  EXPECT_EQ(status.st_mode & 0777, 0660u);
  EXPECT_EQ(read("drawing"), "new");
}

TEST_F(Files, areFoundThroughLinksBelowAFolderThatIsClosedToTheProgram) {
  const fs::path before = fs::current_path(), current = folder / "current";
  fs::create_directories(current / "links");
  // A chain of two links: "link" leads to links/next, and that to ../drawing as seen from links,
  // which is current/drawing.
  fs::create_symlink("links/next", current / "link");
  fs::create_symlink("../drawing", current / "links" / "next");
  chmod(current.c_str(), 0777);
  fs::current_path(current);
  // From here on no path that passes through the folder can be used, so an absolute path to the
  // drawing fails. Only paths relative to the current folder still work.
  chmod(folder.c_str(), 0);
  {
    std::optional<ActingAs> colleague;
    // Permissions do not stop an administrator, so the closed folder would prove nothing without
    // another user.
    if (geteuid() == 0) colleague.emplace(kColleague, kTeam);
    kvOpenToReplace(L"link")->putBytes("new", 3); // and then the save fails
    EXPECT_FALSE(fs::exists("drawing"));
    // The first round creates the file at the end of the links, the second one replaces it.
    for (const char* text : {"new", "newer"}) {
      const StreamPtr writer = kvOpenToReplace(L"link");
      writer->putBytes(text, static_cast<KvUInt32>(std::strlen(text)));
      writer->flush();
    }
  }
  // Access and the former current folder are restored before the checks, which use absolute paths,
  // and before the fixture removes the folder.
  chmod(folder.c_str(), 0700);
  fs::current_path(before);
  EXPECT_TRUE(fs::is_symlink(current / "link"));
  EXPECT_EQ(read("current/drawing"), "newer");
}

TEST_F(Files, withoutAPathAreOverwrittenThroughLinksToTheirHandles) {
  write("drawing", "old content");
  const int handle = ::open((folder / "drawing").c_str(), O_RDONLY);
  // The file has no name any more and lives only through the handle. There is no path at which a
  // new file could take its place, so the save has to write into the file itself.
  fs::remove(folder / "drawing");
  fs::create_symlink("/proc/self/fd/" + std::to_string(handle), folder / "link");
  const StreamPtr writer = kvOpenToReplace(path("link"));
  writer->putBytes("new", 3);
  writer->flush();
  EXPECT_TRUE(fs::is_symlink(folder / "link"));
  EXPECT_EQ(read("link"), "new");
  close(handle);
}

// An access list as Linux stores it. The colleague may do `rights`, and the group of the file nothing.
struct AccessList {
  explicit AccessList(KvUInt16 rights) : colleague{2, rights, kColleague}, limit{16, rights, ~0u} {}
  struct Entry {
    KvUInt16 who, rights;
    KvUInt32 id = ~0u;
  };
  KvUInt32 version = 2;
  Entry owner{1, 6}, colleague, group{4, 0}, limit, others{32, 0};
};

TEST_F(Files, keepTheirAccessListWhenTheyAreReplaced) {
  constexpr const char *kOfFile = "system.posix_acl_access", *kOfFolder = "system.posix_acl_default";
  const std::string file = folder / "drawing";
  const auto replace = [&] {
    const StreamPtr writer = kvOpenToReplace(path("drawing"));
    writer->putBytes("new", 3);
    writer->flush();
  };
  const auto listOf = [&] {
    // getxattr returns -1 if the file has no list, which becomes an empty string here.
    char bytes[100];
    return std::string(bytes, static_cast<size_t>(std::max<ssize_t>(0, getxattr(file.c_str(), kOfFile, bytes, 100))));
  };
  const auto modeOf = [&] { return static_cast<unsigned>(fs::status(file).permissions()); };
  const AccessList shared(6), ofFolder(4);
  // The default list of a folder is inherited by files created in it. A replacement is such a new
  // file, so it would get this list instead of its own if the save did nothing about it.
  if (setxattr(folder.c_str(), kOfFolder, &ofFolder, sizeof ofFolder, 0) != 0) GTEST_SKIP() << "no access lists here";
  write("drawing", "");
  ASSERT_EQ(setxattr(file.c_str(), kOfFile, &shared, sizeof shared, 0), 0);
  const std::string list = listOf();
  ASSERT_FALSE(list.empty());
  replace();
  EXPECT_EQ(listOf(), list);
  // With an access list the group bits of the mode show the limit, here 6, and not the entry of
  // the group, which is 0.
  EXPECT_EQ(modeOf(), 0660u);

  if (geteuid() == 0) { // somebody who cannot keep the group
    chmod(folder.c_str(), 0777);
    // The drawing has the administrator's group, which the colleague cannot give to a new file.
    // The rights must not pass to another group, so the list is dropped and only the owner keeps
    // access.
    const ActingAs colleague(kColleague, kTeam);
    replace();
    EXPECT_EQ(listOf(), "");
    EXPECT_EQ(modeOf(), 0600u);
  }
  // Now the file has no list while the folder still has one. The replacement must end up without a
  // list as well, and with the plain mode 0640.
  removexattr(file.c_str(), kOfFile);
  chmod(file.c_str(), 0640);
  replace();
  EXPECT_EQ(listOf(), "") << "that of the folder is back";
  EXPECT_EQ(modeOf(), 0640u);
}

// Simulates a full disk.
struct SmallFiles {
  explicit SmallFiles(rlim_t size) {
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small{size, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
  }
  ~SmallFiles() {
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, oldHandler);
  }
  rlimit before;
  // Going beyond the limit sends SIGXFSZ, which ends the process by default. When it is ignored,
  // the write returns an error instead. As an initialiser this runs before the constructor's body
  // sets the limit.
  void (*oldHandler)(int) = std::signal(SIGXFSZ, SIG_IGN);
};

TEST_F(Files, roomIsSecuredBeforeOldBytesAreOverwritten) {
  write("old", "old content");
  const StreamPtr stream = open("old", kReadWrite, Kvg::kOpenExisting);
  {
    const SmallFiles small(1000);
    // One byte beyond the limit is refused and the old content stays whole; exactly 1000 bytes
    // succeed. Neither call moves the position.
    EXPECT_EQ(errorCodeOf([&] { stream->secureRoom(1001); }), eWriteFailed);
    EXPECT_EQ(read("old"), "old content");
    stream->secureRoom(1000);
  }
  EXPECT_EQ(stream->tell(), 0u);
  // Only the first 11 bytes are compared, since securing room may have made the file longer.
  EXPECT_EQ(read("old").substr(0, 11), "old content");
}

TEST_F(Files, aFullDiskIsToldByTheWriteOrTheFlush) {
  StreamPtr stream = open("full", kReadWrite, Kvg::kCreateNew);
  const Bytes large(200000, 7);
  std::optional<SmallFiles> small(1000);
  // 2000 bytes fit into the buffer, so the put succeeds and the flush is the first to meet the
  // limit. The 200000 bytes do not fit, so that put fails itself and must leave the position at
  // 2000.
  const int smallPut = errorCodeOf([&] { stream->putBytes(large.data(), 2000); });
  const int flush = errorCodeOf([&] { stream->flush(); });
  const int largePut = errorCodeOf([&] { stream->putBytes(large.data(), 200000); });
  const KvUInt64 position = stream->tell();
  // The limit holds for the whole process, so it is lifted before the checks, which may have
  // something to print.
  small.reset();
  EXPECT_EQ(smallPut, eOk);
  EXPECT_EQ(flush, eWriteFailed);
  EXPECT_EQ(largePut, eWriteFailed);
  EXPECT_EQ(position, 2000u);
  stream->flush(); // there is room again, and no data was lost
  EXPECT_EQ(read("full"), std::string(2000, 7));
}

TEST_F(Files, whatHadNoRoomOnTheDiskCanBeTruncated) {
  write("full", "old content");
  const StreamPtr stream = open("full", kReadWrite, Kvg::kOpenExisting);
  const Bytes large(2000, 7);
  {
    const SmallFiles small(1000);
    stream->seek(0, KvDb::kSeekFromEnd);
    stream->putBytes(large.data(), 2000);
    // The file has 11 old bytes and 2000 waiting ones, of which the limit lets no more than 989
    // reach the disk.
    EXPECT_EQ(errorCodeOf([&] { stream->flush(); }), eWriteFailed);
    stream->seek(11, KvDb::kSeekFromStart);
    // Cuts at 11 and drops the bytes that could not be written. The file must be short at once,
    // without a flush, and the next flush must not bring them back.
    stream->truncate();
    EXPECT_EQ(read("full"), "old content");
  }
  stream->putByte('!');
  stream->flush();
  EXPECT_EQ(read("full"), "old content!");
}

TEST_F(Files, oneWriterKeepsOthersOutButNoReaders) {
  write("drawing", "text");
  StreamPtr writer = open("drawing", kReadWrite, Kvg::kOpenExisting, Kvg::kShareDenyWrite);
  // Refused even when the newcomer would let others write, because the first writer does not.
  // kCreateAlways must fail before it empties the file, which the reader below confirms.
  for (auto disposition : {Kvg::kOpenExisting, Kvg::kOpenAlways, Kvg::kCreateAlways})
    for (auto share : {Kvg::kShareDenyReadWrite, Kvg::kShareDenyNo})
      EXPECT_EQ(errorCodeOf([&] { open("drawing", kReadWrite, disposition, share); }), eTextError);
  EXPECT_EQ(rest(open("drawing", Kvg::kFileRead, Kvg::kOpenExisting, Kvg::kShareDenyReadWrite).get()), "text");
  writer->setShareMode(Kvg::kShareDenyNo);
  StreamPtr next = open("drawing", kReadWrite, Kvg::kOpenExisting, Kvg::kShareDenyWrite);
  // The second writer now denies writing, so the first cannot take its lock back, and the failed
  // attempt leaves its mode unchanged.
  EXPECT_EQ(errorCodeOf([&] { writer->setShareMode(Kvg::kShareDenyWrite); }), eTextError);
  EXPECT_EQ(writer->shareMode(), Kvg::kShareDenyNo);
}

// Forked processes share the open files of their parent.
TEST_F(Files, areUnlockedAndRemovedByTheProcessThatHasOpenedThem) {
  write("drawing", "text");
  const auto openDrawing = [&] { return open("drawing", kReadWrite, Kvg::kOpenExisting, Kvg::kShareDenyWrite); };
  StreamPtr writer = openDrawing(), next = kvOpenToReplace(path("next"));
  next->putBytes("new", 3);
  if (fork() == 0) {
    // The child closes its copies of both streams, which must neither unlock the drawing nor
    // remove the unfinished file of the parent. _exit skips the destructors of the fixture, which
    // would delete the folder.
    writer.release();
    next.release();
    _exit(0);
  }
  wait(nullptr);
  EXPECT_EQ(errorCodeOf(openDrawing), eTextError);
  // A file that did not exist before has its name already while it is written and goes away only
  // if the save fails.
  EXPECT_TRUE(fs::exists(folder / "next"));
  EXPECT_EQ(errorCodeOf([&] { next->flush(); }), eOk);

  // This child keeps its inherited handles open until it is killed. Closing the parent's handle
  // therefore does not end the lock by itself, yet the drawing must be free as soon as the parent
  // releases its stream.
  const pid_t worker = fork();
  if (worker == 0) {
    pause();
    _exit(0);
  }
  writer.release();
  EXPECT_EQ(errorCodeOf(openDrawing), eOk);
  kill(worker, SIGKILL);
  waitpid(worker, nullptr, 0);
}

TEST_F(Files, whatIsNoFileIsRefused) {
  write("drawing", "text");
  // Opening a pipe for reading normally waits for a writer, so an open that waits would hang the
  // test.
  mkfifo((folder / "pipe").c_str(), 0600);
  const struct {
    KvString path;
    Kvg::FileAccessMode access;
    Kvg::FileCreationDisposition disposition;
    int code;
  } cases[] = {
      {path("missing"), Kvg::kFileRead, Kvg::kOpenExisting, eFileNotFound},
      {path("missing"), kReadWrite, Kvg::kTruncateExisting, eFileNotFound},
      {path("missing/new"), kReadWrite, Kvg::kCreateAlways, eFileNotFound},
      {L"C:\\drawing", kReadWrite, Kvg::kCreateAlways, eFileNotFound},
      {KvString(), Kvg::kFileRead, Kvg::kOpenExisting, eFileNotFound},
      {path("."), Kvg::kFileRead, Kvg::kOpenExisting, eTextError},
      {path("pipe"), Kvg::kFileRead, Kvg::kOpenExisting, eTextError},
      {L"/dev/null", kReadWrite, Kvg::kCreateAlways, eTextError},
      {path("drawing"), kReadWrite, Kvg::kCreateNew, eTextError},
      {path("drawing"), Kvg::FileAccessMode(), Kvg::kOpenExisting, eInvalidInput},
      {path("drawing"), kReadWrite, Kvg::FileCreationDisposition(), eInvalidInput},
  };
  for (const auto& c : cases)
    EXPECT_EQ(errorCodeOf([&] { services.openFile(c.path, c.access, Kvg::kShareDenyNo, c.disposition); }), c.code)
        << c.path.toUtf8();
  EXPECT_EQ(errorCodeOf([&] { open("drawing", Kvg::kFileRead, Kvg::kOpenExisting)->putByte(1); }), eNotImplemented);
  EXPECT_EQ(errorCodeOf([&] { kvOpenToReplace(path("missing/new"))->putByte(1); }), eFileNotFound);
  // None of the refused calls may have touched the file, though several asked to write to it.
  EXPECT_EQ(read("drawing"), "text");
}

TEST_F(Files, factsAboutFiles) {
  write("drawing", "text");
  // A path with a backslash, as drawings from Windows contain, must find the same file.
  const KvString drawing = path("drawing"), missing = path("missing"), foreign = path(".") + L"\\drawing";
  EXPECT_TRUE(services.isFileAccessible(foreign, kReadWrite));
  EXPECT_FALSE(services.isFileAccessible(path("."), Kvg::kFileRead));
  EXPECT_EQ(services.fileSize(foreign), 4u);
  const KvUInt64 stamp = services.fileStamp(drawing);
  EXPECT_EQ(services.fileStamp(drawing), stamp);
  // A change of one millisecond must alter the stamp, so whole seconds would be too coarse for it.
  fs::last_write_time(folder / "drawing", fs::last_write_time(folder / "drawing") + std::chrono::milliseconds(1));
  EXPECT_NE(services.fileStamp(drawing), stamp);
  // The first entry is the access time, the second the modification time. Its 5 nanoseconds must
  // not show in the time stamp, which counts seconds.
  const timespec times[2] = {{1000000000, 0}, {1000000000, 5}};
  utimensat(AT_FDCWD, (folder / "drawing").c_str(), times, 0);
  EXPECT_EQ(services.fileTimeStamp(drawing), 1000000000u);
  EXPECT_EQ(services.fileSize(missing) + services.fileStamp(missing) + services.fileTimeStamp(missing), 0u);
}

TEST_F(Files, endWhereTheyWereTruncated) {
  write("a", std::string(100001, 'x'));
  const StreamPtr file = open("a", kReadWrite, Kvg::kOpenExisting);
  file->seek(100000, KvDb::kSeekFromStart);
  // Reading a byte near the old end leaves that part of the file in the buffer. After the cut at
  // 10 it must not be used again, so the seek to 100000 fails and the next byte lands at 10.
  file->getByte();
  file->seek(10, KvDb::kSeekFromStart);
  file->truncate();
  EXPECT_EQ(errorCodeOf([&] { file->seek(100000, KvDb::kSeekFromStart); }), eEndOfData);
  file->putByte('y');
  EXPECT_EQ(file->length(), 11u);
}
