// Two programs save one drawing at the same moment: one of them is refused, and the work of the other is in the file.
#include "DbDatabase.h"
#include "HostServices.h"
#include "KvRxSystemServices.h"
#include <cstdlib>
#include <dlfcn.h>
#include <filesystem>
#include <functional>
#include <sys/file.h>
#include <unistd.h>
#include <utility>

namespace {

int g_callsLeft = 0; // until the other program runs
std::function<void()> g_otherProgram;

template<class Function, class... A> auto callSystem(const char* name, A... args) {
  if (g_callsLeft > 0 && --g_callsLeft == 0) g_otherProgram();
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
  const struct {
    const char* text;
    KvInt32 percent; // -1: he replaces the file without any lock
  } ways[] = {{"in place", 50}, {"the whole file", 0}, {"with another program", -1}};
  for (const KvInt32 percent : {50, 0})
    for (const auto& way : ways)
      for (int call = 1, left = 0; left == 0; ++call) {
        SCOPED_TRACE(testing::Message() << percent << ", a colleague saves " << way.text << " at call " << call);
        std::filesystem::copy(path + ".first", path, std::filesystem::copy_options::overwrite_existing);
        const KvDbDatabasePtr own = services.readFile(name), other = colleague.readFile(name);
        own->setLTSCALE(2);
        other->setLTSCALE(3);
        if (way.percent < 0) other->writeFile(name + L".other");
        services.setISAVEPERCENT(percent);
        colleague.setISAVEPERCENT(way.percent);
        const auto isSaved = [&](KvDbDatabase* drawing) { return errorCodeOf([&] { drawing->save(name); }) == eOk; };
        bool isOtherSaved = false;
        g_otherProgram = [&] {
          if (way.percent < 0) std::filesystem::rename(path + ".other", path);
          isOtherSaved = way.percent < 0 || isSaved(other);
        };
        g_callsLeft = call;
        const bool isOwnSaved = isSaved(own);
        left = std::exchange(g_callsLeft, 0);
        EXPECT_TRUE(way.percent < 0 || isOwnSaved != isOtherSaved);
        EXPECT_EQ(services.readFile(name)->getLTSCALE(), isOtherSaved ? 3 : 2);
      }
  EXPECT_GT(asserted("false"), 0);
  for (const char* end : {"", ".first", ".other"}) std::filesystem::remove(path + end);
}
