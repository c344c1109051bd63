// An application with Turkish settings, in which "i" has another capital letter and reals have a decimal comma. The
// locale is compiled for the test, since few machines have it.
#pragma once

#include <clocale>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <unistd.h>

class CompiledLocale {
public:
  CompiledLocale() : m_folder(std::filesystem::temp_directory_path() / ("locales" + std::to_string(getpid()))) {
    std::filesystem::create_directory(m_folder);
    const std::string command = "localedef -i tr_TR -f UTF-8 '" + (m_folder / "tr_TR.UTF-8").string() + "' 2>/dev/null";
    m_isMade = std::system(command.c_str()) == 0;
  }
  ~CompiledLocale() { std::filesystem::remove_all(m_folder); }
  bool enter() const {
    setenv("LOCPATH", m_folder.c_str(), 1);
    const bool isSet = m_isMade && std::setlocale(LC_ALL, "tr_TR.UTF-8");
    unsetenv("LOCPATH");
    return isSet;
  }

private:
  std::filesystem::path m_folder;
  bool m_isMade;
};

class TurkishHost {
public:
  TurkishHost() {
    static const CompiledLocale locale;
    m_isPresent = locale.enter();
  }
  ~TurkishHost() { std::setlocale(LC_ALL, "C"); }
  bool isPresent() const { return m_isPresent; }

private:
  bool m_isPresent;
};
