# precompile(TARGET HEADERS...): the target's files get these headers read already, which spares a quarter of the
# build; `target_precompile_headers(OTHER REUSE_FROM TARGET)` shares them. Each file still includes what it uses: the
# sanitizers' build goes without this and tells.
function(precompile target)
  if(VORLANE_SANITIZE)
    return()
  endif()
  target_precompile_headers(${target} PRIVATE ${ARGN})
  # GCC 12 takes headers of its own that come this way for ours, and warns of what is no fault in them.
  target_compile_options(${target} PUBLIC -Wno-array-bounds)
  # The result differs from folder to folder, what is in it does not. So ccache is told to go by this sum.
  string(SHA256 sum "${ARGN} ${CMAKE_CXX_COMPILER_VERSION} ${fmt_VERSION} ${tsl-robin-map_VERSION} ${GTest_VERSION}")
  file(WRITE ${CMAKE_BINARY_DIR}/CMakeFiles/${target}.dir/cmake_pch.hxx.gch.sum ${sum})
endfunction()

function(share_precompiled target owner)
  if(NOT VORLANE_SANITIZE)
    target_precompile_headers(${target} REUSE_FROM ${owner})
  endif()
endfunction()

set(standard_headers
  <algorithm> <array> <atomic> <charconv> <cmath> <cstddef> <cstdint> <functional> <memory> <mutex> <optional> <set>
  <span> <string> <string_view> <utility> <variant> <vector> <fmt/format.h> <tsl/robin_map.h>)
