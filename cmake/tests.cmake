# One test program for each folder below tests/ that holds *_test.cc files. Who only wants the package may lack GTest.
enable_testing()
find_package(GTest QUIET)
if(NOT GTest_FOUND)
  add_custom_target(tests COMMAND ${CMAKE_COMMAND} -E echo "GoogleTest is missing: install libgtest-dev"
                          COMMAND ${CMAKE_COMMAND} -E false VERBATIM)
  return()
endif()

# What several of the programs need. Each takes only what it uses.
file(GLOB support_sources CONFIGURE_DEPENDS tests/support/*.cc)
add_library(test_support STATIC ${support_sources})
target_include_directories(test_support PUBLIC tests)
target_link_libraries(test_support PUBLIC vorlane GTest::gtest_main)
# What a test adds to the library runs for moments, and compiling it with -O2 takes a third longer.
target_compile_options(test_support PUBLIC $<$<NOT:$<CONFIG:Debug>>:-Og>)
precompile(test_support ${standard_headers} <gtest/gtest.h>)
# Library and programs must be compiled alike to share these headers.
set_target_properties(test_support PROPERTIES POSITION_INDEPENDENT_CODE OFF)

file(GLOB_RECURSE test_sources CONFIGURE_DEPENDS tests/*_test.cc)
set(test_folders)
foreach(source ${test_sources})
  get_filename_component(folder ${source} DIRECTORY)
  list(APPEND test_folders ${folder})
endforeach()
list(REMOVE_DUPLICATES test_folders)

add_custom_target(tests)
foreach(folder ${test_folders})
  file(RELATIVE_PATH room ${CMAKE_SOURCE_DIR}/tests ${folder})
  string(REPLACE "/" "_" target test_${room})
  file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cc)
  add_executable(${target} ${sources})
  target_link_libraries(${target} PRIVATE test_support)
  share_precompiled(${target} test_support)
  set_target_properties(${target} PROPERTIES POSITION_INDEPENDENT_CODE OFF)
  add_dependencies(tests ${target})
  add_test(NAME ${room} COMMAND ${target} --gtest_brief=1 WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
  list(LENGTH sources cost) # the largest begin first: they take longest, and the end waits for them
  set_tests_properties(${room} PROPERTIES COST ${cost})
endforeach()
