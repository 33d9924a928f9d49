# Everything the library stands on, as one interface target. It comes from the system or from CMAKE_PREFIX_PATH. CMake
# would first take what lies beside the programs in PATH, such as the libraries of another Python.
set(CMAKE_FIND_USE_SYSTEM_ENVIRONMENT_PATH OFF)
find_package(OpenSSL 3 REQUIRED)
find_package(fmt REQUIRED)
find_package(tsl-robin-map REQUIRED)
find_package(Threads REQUIRED)

add_library(vorlane_libraries INTERFACE)
target_link_libraries(vorlane_libraries INTERFACE OpenSSL::Crypto fmt::fmt tsl::robin_map Threads::Threads)
foreach(name argon2 cctz re2 gmp icuuc)
  find_library(LIBRARY_${name} ${name} REQUIRED)
  target_link_libraries(vorlane_libraries INTERFACE ${LIBRARY_${name}})
endforeach()

find_path(CLI11_HEADERS CLI/CLI.hpp REQUIRED)
target_include_directories(vorlane_libraries SYSTEM INTERFACE ${CLI11_HEADERS})
set_source_files_properties(src/cli/arguments.cc src/mcp/generation.cc
                            PROPERTIES COMPILE_DEFINITIONS VORLANE_VERSION="${PROJECT_VERSION}")

# libcurl is loaded when it is needed, so only its header is wanted here. The roots that it trusts are compiled in.
find_path(CURL_HEADERS curl/curl.h REQUIRED)
target_include_directories(vorlane_libraries SYSTEM INTERFACE ${CURL_HEADERS})
target_link_libraries(vorlane_libraries INTERFACE ${CMAKE_DL_LIBS})
find_file(VORLANE_ROOT_CERTIFICATES NAMES ca-certificates.crt ca-bundle.crt PATHS /etc/ssl/certs REQUIRED)
set_source_files_properties(src/llm/providers/root_certificates.cc PROPERTIES
  COMPILE_DEFINITIONS VORLANE_ROOT_CERTIFICATES="${VORLANE_ROOT_CERTIFICATES}"
  OBJECT_DEPENDS ${VORLANE_ROOT_CERTIFICATES})

# BLAKE3: the system's library where there is one, else the official C sources that Debian ships.
find_package(BLAKE3 QUIET)
if(TARGET BLAKE3::blake3)
  target_link_libraries(vorlane_libraries INTERFACE BLAKE3::blake3)
else()
  file(GLOB blake3_header /usr/share/cargo/registry/blake3-*/c/blake3.h)
  if(NOT blake3_header)
    message(FATAL_ERROR "BLAKE3 is missing: install librust-blake3-dev")
  endif()
  list(GET blake3_header 0 blake3_header)
  get_filename_component(blake3_folder ${blake3_header} DIRECTORY)
  set(blake3_sources blake3.c blake3_dispatch.c blake3_portable.c)
  if(CMAKE_SYSTEM_PROCESSOR MATCHES "x86_64|AMD64")
    foreach(level sse2 sse41 avx2 avx512)
      list(APPEND blake3_sources blake3_${level}_x86-64_unix.S)
    endforeach()
  elseif(CMAKE_SYSTEM_PROCESSOR MATCHES "aarch64|arm64")
    list(APPEND blake3_sources blake3_neon.c)
  endif()
  list(TRANSFORM blake3_sources PREPEND ${blake3_folder}/)
  add_library(vorlane_blake3 STATIC ${blake3_sources})
  target_include_directories(vorlane_blake3 SYSTEM PUBLIC ${blake3_folder})
  target_link_libraries(vorlane_libraries INTERFACE vorlane_blake3)
endif()
