# The kinds of target of this project. Sources are found by folder, so that a new file needs no list.

function(kv_compile_options target)
  target_compile_options(${target} PRIVATE -Wall -Wextra)
  # Modules export all their symbols, even if a project around this one hides its own.
  target_compile_options(${target} PRIVATE -fvisibility=default -fno-visibility-inlines-hidden)
  if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU" OR CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
    # No fused multiply-add: coordinates have the same bits on every processor.
    target_compile_options(${target} PRIVATE -fno-semantic-interposition -ffp-contract=off)
  endif()
endfunction()

# The standard headers that most sources include, compiled once for each module.
set(KV_STANDARD_HEADERS <algorithm> <array> <atomic> <cmath> <cstring> <deque> <functional> <map> <memory> <mutex>
    <optional> <set> <span> <string> <unordered_map> <unordered_set> <utility> <vector>)

# kv_add_module(name SOURCES folder INCLUDES folder LINKS ... PRIVATE_LINKS ...)
function(kv_add_module name)
  cmake_parse_arguments(ARG "" "SOURCES;INCLUDES" "LINKS;PRIVATE_LINKS" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${ARG_SOURCES}/*.cpp)
  if(NOT sources)
    return()
  endif()
  add_library(${name} SHARED ${sources})
  add_library(KvDrawing::${name} ALIAS ${name})
  target_include_directories(${name} PUBLIC
    $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/${ARG_INCLUDES}>
    $<INSTALL_INTERFACE:${CMAKE_INSTALL_INCLUDEDIR}/KvDrawing>
    PRIVATE ${PROJECT_SOURCE_DIR}/${ARG_SOURCES})
  target_compile_features(${name} PUBLIC cxx_std_20)
  target_link_libraries(${name} PUBLIC ${ARG_LINKS} PRIVATE ${ARG_PRIVATE_LINKS})
  # clang links the functions of sanitizers into programs only, so that they are undefined in modules.
  target_link_options(${name} PRIVATE $<$<CXX_COMPILER_ID:GNU>:-Wl,--no-undefined> -Wl,-Bsymbolic-functions)
  set_target_properties(${name} PROPERTIES INSTALL_RPATH "$ORIGIN")
  kv_compile_options(${name})
  target_precompile_headers(${name} PRIVATE ${KV_STANDARD_HEADERS})
  set_property(GLOBAL APPEND PROPERTY KV_MODULES ${name})
endfunction()

function(kv_test_options target)
  kv_compile_options(${target})
  target_compile_options(${target} PRIVATE $<$<CONFIG:Release>:-O1>) # tests are built more often than they run
endfunction()

# One test executable for each folder with sources below `folder`. A folder module_<name> inside it becomes lib<name>.so,
# which the test loads; the path of a folder `kept`, with files that the test reads, is its macro KV_KEPT_FILES.
# `internals` are the folders of implementation headers that tests may include.
function(kv_add_tests folder internals library)
  if(NOT TARGET KvTestHeaders) # only its compiled headers count: they serve all tests
    file(CONFIGURE OUTPUT KvTestHeaders.cpp CONTENT "int main() {}\n")
    add_executable(KvTestHeaders EXCLUDE_FROM_ALL ${CMAKE_CURRENT_BINARY_DIR}/KvTestHeaders.cpp)
    target_link_libraries(KvTestHeaders PRIVATE GTest::gtest)
    kv_test_options(KvTestHeaders)
    target_precompile_headers(KvTestHeaders PRIVATE ${KV_STANDARD_HEADERS} <gtest/gtest.h>)
  endif()
  file(GLOB_RECURSE areas CONFIGURE_DEPENDS LIST_DIRECTORIES true ${PROJECT_SOURCE_DIR}/${folder}/*)
  list(FILTER areas EXCLUDE REGEX "/module_|\\.[a-z]+$")
  foreach(area IN LISTS areas)
    file(GLOB sources CONFIGURE_DEPENDS ${area}/*.cpp)
    if(NOT sources)
      continue()
    endif()
    file(RELATIVE_PATH areaName ${PROJECT_SOURCE_DIR}/${folder} ${area})
    string(REPLACE "/" "_" areaName ${areaName})
    string(REGEX REPLACE "/.*" "" house ${folder})
    set(test test_${house}_${areaName})
    add_executable(${test} ${sources})
    target_include_directories(${test} PRIVATE ${PROJECT_SOURCE_DIR}/${folder} ${internals})
    target_link_libraries(${test} PRIVATE ${library} GTest::gtest GTest::gtest_main)
    kv_test_options(${test})
    target_precompile_headers(${test} REUSE_FROM KvTestHeaders)
    if(IS_DIRECTORY ${area}/kept)
      target_compile_definitions(${test} PRIVATE KV_KEPT_FILES="${area}/kept")
    endif()
    add_test(NAME ${test} COMMAND ${test})

    file(GLOB modules CONFIGURE_DEPENDS LIST_DIRECTORIES true ${area}/module_*)
    foreach(module IN LISTS modules)
      file(GLOB sources CONFIGURE_DEPENDS ${module}/*.cpp)
      string(REGEX REPLACE ".*/module_" "" moduleName ${module})
      add_library(${test}_${moduleName} MODULE ${sources})
      set_target_properties(${test}_${moduleName} PROPERTIES PREFIX lib OUTPUT_NAME ${moduleName} SUFFIX .so)
      target_include_directories(${test}_${moduleName} PRIVATE ${area} ${internals})
      target_link_libraries(${test}_${moduleName} PRIVATE ${library})
      kv_compile_options(${test}_${moduleName})
      add_dependencies(${test} ${test}_${moduleName})
    endforeach()
  endforeach()
endfunction()

function(kv_add_benchmarks folder internals library)
  file(GLOB sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${folder}/*.cpp)
  foreach(source IN LISTS sources)
    get_filename_component(name ${source} NAME_WE)
    add_executable(bench_${name} ${source})
    target_include_directories(bench_${name} PRIVATE ${internals})
    target_link_libraries(bench_${name} PRIVATE ${library} benchmark::benchmark benchmark::benchmark_main)
    kv_compile_options(bench_${name})
  endforeach()
endfunction()
