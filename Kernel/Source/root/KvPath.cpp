/*
 * Handles paths written with either kind of separator: it normalises them, builds relative ones,
 * finds the native names of files and lists the system's font folders. Normalising and comparing
 * work on the text alone: a path is split into a root and names, "." and ".." are resolved, and
 * the parts are joined again. The functions for native paths ask the file system instead. The list
 * of font folders is shared by all threads under a lock.
 */
#include "KvPath.h"

#include "KvCaseMapping.h"
#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <memory>
#include <unistd.h>

namespace {

bool isSeparator(KvChar ch) { return ch == L'\\' || ch == L'/'; }
bool hasDrive(const KvString& path) {
  const KvChar upper = path.isEmpty() ? 0 : kvToUpper(path.c_str()[0]);
  return upper >= L'A' && upper <= L'Z' && path.c_str()[1] == L':';
}

struct Path {
  KvString root;               // "C:\", "C:", "\", "\\server\share\" or empty
  bool ignoresCase = false;    // drive or network share, whose names ignore case
  std::vector<KvString> names; // each with its separator, except possibly the last

  // "C:" without a separator is a root, but not an absolute one, so ".." may still follow it.
  bool isAbsolute() const { return !root.isEmpty() && isSeparator(root.c_str()[root.getLength() - 1]); }
  KvString text() const {
    KvString all = root;
    for (const KvString& name : names) all += name;
    return all;
  }
};

int endOfName(const KvString& path, int from) { // after its separator
  while (from < path.getLength() && !isSeparator(path.c_str()[from])) ++from;
  return std::min(from + 1, path.getLength());
}

int endOfRoot(const KvString& path, bool isNetwork) {
  // Skips the two separators, the server and the share: for "\\server\share\a" the steps end at 9
  // and 15, so the root is "\\server\share\".
  if (isNetwork) return endOfName(path, endOfName(path, 2));
  const int drive = hasDrive(path) ? 2 : 0;
  return isSeparator(path.c_str()[drive]) ? drive + 1 : drive;
}

KvString bareName(const KvString& name) {
  const int last = name.getLength() - 1;
  return last >= 0 && isSeparator(name.c_str()[last]) ? name.left(last) : name;
}

// Returns false if ".." leads above the root.
bool split(const KvString& text, Path& path) {
  const KvChar* const p = text.c_str();
  // With three or more separators at the start it is no network path: the first one is the root,
  // and the others are dropped as empty names.
  const bool isNetwork = isSeparator(p[0]) && isSeparator(p[1]) && p[2] && !isSeparator(p[2]);
  path.ignoresCase = isNetwork || hasDrive(text);
  int at = endOfRoot(text, isNetwork);
  path.root = text.left(at);
  while (at < text.getLength()) {
    const int end = endOfName(text, at);
    const KvString name = text.mid(at, end - at), bare = bareName(name);
    at = end;
    // Doubled separators give empty names, which mean nothing, just like ".".
    if (bare.isEmpty() || bare == L".") continue;
    if (bare != L"..") {
      path.names.push_back(name);
    } else if (!path.names.empty() && bareName(path.names.back()) != L"..") {
      // The ".." cancels the name before it: "a\b\..\c" becomes "a\c".
      path.names.pop_back();
    } else if (path.isAbsolute()) {
      return false;
    } else {
      // A relative path may start with several "..", and these must be kept, because the folder
      // they lead to is not in the text.
      path.names.push_back(name);
    }
  }
  return true;
}

bool isSameName(const KvString& a, const KvString& b, bool caseIgnored) {
  // The last name may lack a separator, and the kinds of separator may differ, so only the bare
  // names are compared.
  const KvString nameA = bareName(a), nameB = bareName(b);
  return caseIgnored ? nameA.iCompare(nameB) == 0 : nameA == nameB;
}

bool isSameRoot(const Path& a, const Path& b) {
  KvString rootA = a.root, rootB = b.root;
  rootA.replace(L'/', L'\\');
  rootB.replace(L'/', L'\\');
  return rootA.iCompare(rootB) == 0;
}

} // namespace

// On failure the path is left unchanged. Without toSystem, separators stay as they were written.
bool Kvg::adjustPath(KvString& path, bool toSystem) {
  Path parts;
  if (path.isEmpty() || !split(path, parts)) return false;
  path = parts.text();
  if (path.isEmpty()) path = L".\\"; // "sub\..": the folder itself
  if (toSystem) path.replace(L'\\', L'/');
  return true;
}

// From "C:\a\b" to "C:\a\c\d" one name is common, so the result is "..\c\d\". It ends with a
// separator, and rel is only written on success.
bool Kvg::makeRelativePath(const KvString& fromDir, const KvString& toDir, KvString& rel, bool toSystem) {
  Path from, to;
  if (!split(fromDir, from) || !split(toDir, to) || !isSameRoot(from, to)) return false;
  // The roots are equal here, so ignoresCase of one path holds for the other as well.
  size_t common = 0;
  while (common < from.names.size() && common < to.names.size() &&
         isSameName(from.names[common], to.names[common], from.ignoresCase))
    ++common;
  KvString way;
  for (size_t i = common; i < from.names.size(); ++i) {
    if (bareName(from.names[i]) == L"..") return false; // the name of the folder to return to is unknown
    way += L"..\\";
  }
  for (size_t i = common; i < to.names.size(); ++i) way += bareName(to.names[i]) + L'\\';
  if (way.isEmpty()) way = L".\\";
  if (toSystem) way.replace(L'\\', L'/');
  rel = way;
  return true;
}

// The later separator of either kind counts: in "a/b\c.txt" the name starts at 4.
int kvFileNameStart(const KvString& path) { return std::max(path.reverseFind(L'\\'), path.reverseFind(L'/')) + 1; }

// A backslash is a valid character in a native file name, so the path is first tried as it is.
// Only if no such file exists are backslashes taken as separators. A path with a drive gives an
// empty name unless a file is really called that.
std::string kvNativePath(const KvString& path) {
  std::string native = path.toUtf8();
  const bool ignoresCase = hasDrive(path);
  if ((!ignoresCase && path.find(L'\\') < 0) || access(native.c_str(), F_OK) == 0) return native;
  if (ignoresCase) return std::string();
  std::replace(native.begin(), native.end(), '\\', '/');
  return native;
}

std::string kvRealPath(const KvString& path) {
  const std::string native = kvNativePath(path);
  // Given a null buffer, realpath allocates the result with malloc, hence std::free.
  const std::unique_ptr<char, decltype(&std::free)> real(realpath(native.c_str(), nullptr), &std::free);
  if (real) return real.get();
  // It also fails if the program may not search a folder above the current one. Links must be followed even then.
  std::filesystem::path file = native;
  // A relative target of a link counts from the folder of the link, while an absolute one replaces
  // the whole path in operator/. The limit of 40 ends circular links.
  std::error_code error;
  for (int links = 0; links < 40 && is_symlink(file, error); ++links)
    file = file.parent_path() / read_symlink(file, error);
  // The path found is only used if it leads to the same file. If the file is missing or a step
  // failed, the native path is returned.
  return equivalent(file, native, error) ? file.string() : native;
}

bool kvIsLackOfHandles(int reason) { return reason == EMFILE || reason == ENFILE; }

KvString kvFromNativePath(const char* path) { return path ? KvString::fromUtf8(path) : KvString(); }

namespace {

namespace fs = std::filesystem;

// Each missing font is searched for in all folders, so their list is kept until one of them changes.
class FontFolders {
public:
  std::vector<KvString> paths(bool* isCutShort) {
    const std::lock_guard lock(m_lock);
    // A list that was cut short is not reused, since handles may be available by now.
    if (m_isCutShort || m_found.empty() || !std::ranges::all_of(m_found, isUnchanged)) search();
    if (isCutShort) *isCutShort = m_isCutShort;
    std::vector<KvString> paths;
    for (const Folder& folder : m_found) paths.push_back(folder.name);
    return paths;
  }

private:
  struct Folder {
    fs::path path;
    fs::file_time_type changed; // its list of files and folders
    KvString name;
  };
  static fs::file_time_type timeOf(const fs::path& path) {
    std::error_code unreadable;
    // An unreadable folder gives the same minimum time again and again, so it counts as unchanged
    // and causes no new search.
    return fs::last_write_time(path, unreadable);
  }
  static bool isUnchanged(const Folder& folder) { return timeOf(folder.path) == folder.changed; }
  // The time is read before the folder is listed, so a change during the search is noticed next
  // time. Joining with "" adds the final separator.
  void add(const fs::path& path) { m_found.push_back({path, timeOf(path), kvFromNativePath((path / "").c_str())}); }
  void search() { // keeps only one folder open at a time, and does not follow links in the folders
    m_found.clear();
    m_isCutShort = false;
    add("/usr/share/fonts");
    // The list grows while it is walked, so that subfolders of subfolders are reached, too.
    for (size_t i = 0; i < m_found.size(); ++i) {
      // A copy, because add may move the elements of the vector.
      const fs::path folder = m_found[i].path;
      std::error_code error;
      if (i > 0 && fs::is_symlink(folder, error)) continue;
      for (fs::directory_iterator it(folder, error), end; !error && it != end; it.increment(error))
        if (std::error_code unreadable; it->is_directory(unreadable)) add(it->path());
      // After other errors, such as a lack of permission, the list still counts as complete.
      if (kvIsLackOfHandles(error.value())) m_isCutShort = true;
    }
    // Directory iterators have no defined order; sorting gives callers the same list each time.
    std::ranges::sort(m_found, {}, &Folder::path);
  }

  std::mutex m_lock;
  std::vector<Folder> m_found;
  bool m_isCutShort = false;
};

} // namespace

std::vector<KvString> kvSystemFontFolders(bool* isCutShort) {
  static FontFolders s_folders;
  return s_folders.paths(isCutShort);
}
