# Sourced by ./demo, ./test and .ci/run: installs what a bare Debian machine lacks.
kv_need() { # kv_need command-or-file package ... : installs the packages when the first is missing
  local probe=$1
  shift
  if [[ $probe == /* ]] && compgen -G "$probe" >/dev/null || command -v "$probe" >/dev/null; then return; fi
  kv_packages+=("$@")
}
kv_setup() { # kv_setup [tool[=package] ...]: also these; without a package, from the one of the same name
  kv_packages=()
  local tool
  for tool; do kv_need "${tool%%=*}" "${tool##*=}"; done
  kv_need g++ g++
  kv_need cmake cmake
  kv_need ninja ninja-build
  kv_need '/usr/include/libxml2/libxml/parser.h' libxml2-dev
  kv_need '/usr/include/zlib.h' zlib1g-dev
  kv_need '/usr/include/png.h' libpng-dev
  kv_need '/usr/include/freetype2/ft2build.h' libfreetype-dev
  kv_need '/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf' fonts-dejavu-core # for the tests
  kv_need '/usr/include/gtest/gtest.h' libgtest-dev
  kv_need '/usr/include/benchmark/benchmark.h' libbenchmark-dev
  kv_need '/usr/include/sqlite3.h' libsqlite3-dev
  kv_need '/usr/share/i18n/locales/tr_TR' locales # the tests run under a foreign one
  [[ ${#kv_packages[@]} -eq 0 ]] && return
  echo "Installing missing packages: ${kv_packages[*]}" >&2
  local as_root=()
  [[ $(id -u) -eq 0 ]] || as_root=(sudo)
  "${as_root[@]}" apt-get update -qq
  DEBIAN_FRONTEND=noninteractive "${as_root[@]}" apt-get install -y -qq "${kv_packages[@]}" >/dev/null
}
# kv_build preset [target ...]: quiet while all is well. If KV_WARNINGS_ARE_ERRORS is ON, a warning ends the build.
kv_build() {
  local preset=$1 log
  shift
  log=$(mktemp)
  cd -P . # a link to the checkout leads to the same build
  local folder=build/$preset
  if [[ -f $folder/CMakeCache.txt &&
    ! $(sed -n 's/^CMAKE_CACHEFILE_DIR:INTERNAL=//p' "$folder/CMakeCache.txt") -ef $folder ]]; then
    rm -f "$folder/CMakeCache.txt" # the checkout was moved or copied
    rm -rf "$folder"/{CMakeFiles,.ninja_*}
  fi
  if ! { cmake --preset "$preset" -DCMAKE_COMPILE_WARNING_AS_ERROR="${KV_WARNINGS_ARE_ERRORS:-OFF}" &&
    cmake --build --preset "$preset" ${1:+--target "$@"}; } >"$log" 2>&1; then
    grep -E 'error|FAILED|undefined' -A5 "$log" | head -n 100 || true # a failure of CMake itself has none of these words
    tail -n 20 "$log"
    rm -f "$log"
    return 1
  fi
  rm -f "$log"
}
