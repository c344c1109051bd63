// Damaged input for tests of file readers. KV_DAMAGE_ROUNDS sets the number of rounds, for longer runs.
#pragma once

#include "FromEnvironment.h"
#include <random>
#include <string>
#include <string_view>

inline int damageRounds(int usual) { return fromEnvironment("KV_DAMAGE_ROUNDS", usual); }

// Changes, removes or repeats a few bytes. `telling` contains bytes that have a meaning in the format.
inline std::string damaged(std::string bytes, std::mt19937& random, std::string_view telling) {
  for (auto n = random() % 4 + 1; n > 0 && !bytes.empty(); --n) {
    const size_t at = random() % bytes.size(), length = random() % 24;
    switch (random() % 8) {
    case 0: bytes.erase(at, length); break;
    case 1: bytes.insert(at, bytes.substr(random() % bytes.size(), length)); break;
    case 2: bytes.resize(at + (bytes.size() - at) * (length % 4) / 3); break;
    case 3:
    case 4: bytes[at] = static_cast<char>(random()); break;
    default: bytes[at] = telling[length % telling.size()];
    }
  }
  return bytes;
}
