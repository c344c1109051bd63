// KvRxSystemServices: what the library needs from the operating system: files, messages, code page, user name and
// GUIDs. An application derives from it, or from KvRxStdServices, the complete implementation for Linux, to change a
// part.
#pragma once

#include "KvCodePage.h"
#include "KvSmartPtr.h"
#include "KvString.h"
#include <functional>
#include <initializer_list>
#include <variant>
#include <vector>

class KvStreamBuf;

// The arguments of a message: texts, integers and reals. Each is stored with its type, so that a wrong or missing one
// does no harm.
using KvMsgArg = std::variant<KvString, KvInt64, double>;
class KvMsgArgs : public std::vector<KvMsgArg> {
public:
  KvMsgArgs() = default;
  template<class... A> static KvMsgArgs of(const A&... args) {
    KvMsgArgs list;
    list.reserve(sizeof...(A));
    (list.add(args), ...);
    return list;
  }

private:
  template<class V> void add(const V& value) {
    if constexpr (std::is_floating_point_v<V>)
      emplace_back(static_cast<double>(value));
    else if constexpr (std::is_integral_v<V> || std::is_enum_v<V>)
      emplace_back(static_cast<KvInt64>(value));
    else
      emplace_back(KvString(value));
  }
};

class KvRxSystemServices {
public:
  virtual ~KvRxSystemServices();
  virtual bool isFileAccessible(const KvString& path, KvUInt32 access) = 0; // false for a folder
  // Never returns null. Throws KvError_FileNotFound for a missing file, and a KvError with a text for every other
  // failure. If kCreateAlways replaces a file, streams that have it open keep reading the old content.
  virtual KvSmartPtr<KvStreamBuf> openFile(const KvString& path, Kvg::FileAccessMode access, Kvg::FileShareMode share,
                                           Kvg::FileCreationDisposition disposition) = 0;
  virtual KvUInt64 fileStamp(const KvString& path) = 0;     // changes when the file changes; 0 = no file
  virtual KvUInt32 fileTimeStamp(const KvString& path) = 0; // last modification, seconds since 1970; 0 = no file
  virtual KvUInt64 fileSize(const KvString& path) = 0;      // 0 = no file
  // Numbers below 500 are result codes. A missing argument is left out of the text. An unknown number gives "Message
  // <n>".
  virtual KvString formatMessageArgs(KvUInt32 number, const KvMsgArgs& args) = 0;
  template<class... A> KvString formatMessage(KvUInt32 number, const A&... args) {
    return formatMessageArgs(number, KvMsgArgs::of(args...));
  }
  virtual KvCodePageId systemCodePage() const = 0;
  virtual KvString generateGuid() const = 0; // "{XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX}", random
  virtual KvString userDisplayName() const;  // full name of the user, else the login name, else empty
};

class KvRxStdServices : public KvRxSystemServices {
public:
  bool isFileAccessible(const KvString& path, KvUInt32 access) override;
  KvSmartPtr<KvStreamBuf> openFile(const KvString& path, Kvg::FileAccessMode access, Kvg::FileShareMode share,
                                   Kvg::FileCreationDisposition disposition) override;
  KvUInt64 fileStamp(const KvString& path) override;
  KvUInt32 fileTimeStamp(const KvString& path) override;
  KvUInt64 fileSize(const KvString& path) override;
  KvString formatMessageArgs(KvUInt32 number, const KvMsgArgs& args) override;
  KvCodePageId systemCodePage() const override { return m_codePage; }
  void setSystemCodePage(KvCodePageId codePage) { m_codePage = codePage; }
  KvString generateGuid() const override;

private:
  KvCodePageId m_codePage = kCpAnsi1252;
};

// Returns a stream for the new content of the file `path`, existing or not, which can only be written to. flush must be
// called once, after all data have been written: it puts the new content in the place of the old. Until then, and after
// any failure, the old file is unchanged, and streams that have it open keep its content. The access rights and a
// symbolic link to the file stay. Exception: if no file can be created in the folder, or the application's openFile
// returns a stream of its own class, the old content is overwritten; call secureRoom first.
//
// `check` is called with an existing file before anything is written, while no other writer can open it. It may throw.
// If a program without locks changes or replaces that file meanwhile, `check` is called again, directly before the file
// is replaced.
using KvCheckOfOldFile = std::function<void(KvStreamBuf* old)>;
KvSmartPtr<KvStreamBuf> kvOpenToReplace(const KvString& path, KvCheckOfOldFile check = {});
