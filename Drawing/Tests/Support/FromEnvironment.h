// Random tests read their number of rounds from an environment variable, for longer runs.
#pragma once

#include <cstdlib>

inline int fromEnvironment(const char* name, int usual) {
  const char* wanted = std::getenv(name);
  return wanted ? std::atoi(wanted) : usual;
}
