// Two programs save one drawing at the same moment: one of them is refused, and the work of the other is in the file.
#include "DbDatabase.h"
#include "HostServices.h"
#include "KvRxSystemServices.h"
#include <cstdlib>
#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
#include <functional>
#include <sys/file.h>
#include <unistd.h>
#include <utility>

namespace {

// A countdown of intercepted calls: at 3 the first two pass, and the other program runs before the
// third. At 0 calls just pass, so those the other program makes do not start it again.
int g_callsLeft = 0; // until the other program runs
std::function<void()> g_otherProgram;

template<class Function, class... A> auto callSystem(const char* name, A... args) {
  if (g_callsLeft > 0 && --g_callsLeft == 0) g_otherProgram();
  // RTLD_NEXT finds the next definition of the name after this one, that of the C library; a plain
  // call by name would end up here again.
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name))(args...);
}

} // namespace

extern "C" {
int flock(int file, int operation) noexcept { return callSystem<int(int, int)>("flock", file, operation); }
int fsync(int file) { return callSystem<int(int)>("fsync", file); }
char* realpath(const char* path, char* real) noexcept {
  return callSystem<char*(const char*, char*)>("realpath", path, real);
}
}

TEST_F(Host, noAcceptedSaveIsLostWhicheverCallsTwoProgramsMeetAt) {
  const std::string path = testing::TempDir() + kvSystemServices()->generateGuid().toUtf8() + ".dwg";
  const KvString name = KvString::fromUtf8(path);
  KvStaticRxObject<HostServices> colleague;
  services.createDatabase()->writeFile(name + L".first");
  constexpr auto overwrite = std::filesystem::copy_options::overwrite_existing;
  const struct {
    const char* text;
    KvInt32 percent; // below 0: he replaces or overwrites the file without any lock
  } ways[] = {{"in place", 50}, {"the whole file", 0}, {"with another program", -1}, {"as a copy", -2}};
  // The call at which the programs meet moves on by one until a save ends before its countdown:
  // then left is above 0, and that last round ran without the colleague. For 50 and -2 left starts
  // at 1, which skips the pair.
  for (const KvInt32 percent : {50, 0})
    for (const auto& way : ways)
      for (int call = 1, left = way.percent == -2 && percent; left == 0; ++call) { // not both in place
        SCOPED_TRACE(testing::Message() << percent << ", a colleague saves " << way.text << " at call " << call);
        std::filesystem::copy(path + ".first", path, overwrite);
        const KvDbDatabasePtr own = services.readFile(name), other = colleague.readFile(name);
        own->setLTSCALE(2);
        other->setLTSCALE(3);
        // Written before the countdown is set, so that these calls are not counted.
        if (way.percent < 0) other->writeFile(name + L".other");
        services.setISAVEPERCENT(percent);
        colleague.setISAVEPERCENT(way.percent);
        const auto isSaved = [&](KvDbDatabase* drawing) { return errorCodeOf([&] { drawing->save(name); }) == eOk; };
        bool isOtherSaved = false;
        g_otherProgram = [&] {
          if (way.percent == -1) std::filesystem::rename(path + ".other", path);
          if (way.percent == -2) {
            std::filesystem::copy(path + ".other", path, overwrite);
            std::filesystem::last_write_time(path, {}); // the clock of files may not have moved
          }
          isOtherSaved = way.percent < 0 || isSaved(other);
        };
        g_callsLeft = call;
        const bool isOwnSaved = isSaved(own);
        left = std::exchange(g_callsLeft, 0);
        // Of two savers that lock, exactly one succeeds. Against a program without a lock the own
        // save may report either result, but the 3 must be in the file.
        EXPECT_TRUE(way.percent < 0 || isOwnSaved != isOtherSaved);
        EXPECT_EQ(services.readFile(name)->getLTSCALE(), isOtherSaved ? 3 : 2);
      }
  EXPECT_GT(asserted("false"), 0);
  for (const char* end : {"", ".first", ".other"}) std::filesystem::remove(path + end);
}

struct WaitingServices : KvRxStdServices { // their readers would wait for writers
  KvSmartPtr<KvStreamBuf> openFile(const KvString& path, Kvg::FileAccessMode access, Kvg::FileShareMode share,
                                   Kvg::FileCreationDisposition disposition) override {
    const KvSmartPtr<KvStreamBuf> stream = KvRxStdServices::openFile(path, access, share, disposition);
    if (access == Kvg::kFileRead) {
      // A lock of flock belongs to the opened file, not to the process, so this second open meets
      // an exclusive lock held by the same process. LOCK_NB turns the endless wait into a failed
      // expectation.
      const int file = open(path.toUtf8().c_str(), O_RDONLY | O_CLOEXEC);
      EXPECT_EQ(flock(file, LOCK_SH | LOCK_NB), 0) << "waits for ever";
      close(file);
    }
    return stream;
  }
};
// Bases are constructed in this order, so the services exist when Host receives them.
struct Waiting : WaitingServices, Host {
  Waiting() : Host(this) {}
};

TEST_F(Waiting, aRecoveredDrawingDoesNotWaitForItselfWhenItIsSaved) {
  const std::string path = testing::TempDir() + generateGuid().toUtf8() + ".dwg";
  const KvString name = KvString::fromUtf8(path);
  services.createDatabase()->writeFile(name);
  // The last 512 bytes are cut off to give recoverFile a damaged file, which the save then
  // overwrites.
  std::filesystem::resize_file(path, std::filesystem::file_size(path) - 0x200);
  const KvDbDatabasePtr drawing =
      services.recoverFile(openFile(name, Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting).get());
  drawing->save(name);
  EXPECT_NO_THROW(services.readFile(name));
  std::filesystem::remove(path);
}
