# The extension module _core, laid with the package's own files into build/python/, ready to import.
set(Python3_EXECUTABLE /usr/bin/python3 CACHE FILEPATH "The interpreter to build for")
find_package(Python3 3.10 REQUIRED COMPONENTS Interpreter Development.Module)

file(GLOB_RECURSE module_sources CONFIGURE_DEPENDS src/python/*.cc)
add_library(vorlane_python OBJECT ${module_sources})
target_link_libraries(vorlane_python PUBLIC vorlane Python3::Module)
share_precompiled(vorlane_python vorlane)
target_compile_definitions(vorlane_python PRIVATE VORLANE_VERSION="${PROJECT_VERSION}")

# The C++ tests of the module run an interpreter of their own.
if(TARGET test_python)
  find_package(Python3 3.10 REQUIRED COMPONENTS Interpreter Development.Module Development.Embed)
  target_link_libraries(test_python PRIVATE vorlane_python Python3::Python)
  target_compile_definitions(test_python PRIVATE VORLANE_PYTHON="${Python3_EXECUTABLE}")
endif()

# An interpreter without the sanitizers cannot load a module with them.
if(VORLANE_SANITIZE)
  return()
endif()

Python3_add_library(_core MODULE WITH_SOABI $<TARGET_OBJECTS:vorlane_python>)
target_link_libraries(_core PRIVATE vorlane)
target_link_options(_core PRIVATE -Wl,--exclude-libs,ALL)
set(package_folder ${CMAKE_BINARY_DIR}/python/vorlanedb)
set_target_properties(_core PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${package_folder})

file(GLOB package_files CONFIGURE_DEPENDS python/vorlanedb/*.py python/vorlanedb/typing.pyi python/vorlanedb/py.typed)
set(laid_files)
foreach(file ${package_files})
  get_filename_component(name ${file} NAME)
  add_custom_command(
    OUTPUT ${package_folder}/${name}
    COMMAND ${CMAKE_COMMAND} -E copy ${file} ${package_folder}/${name}
    DEPENDS ${file}
    VERBATIM)
  list(APPEND laid_files ${package_folder}/${name})
endforeach()
# The stub of the module gets the texts that the module has.
set(stub python/vorlanedb/_core.pyi)
add_custom_command(
  OUTPUT ${package_folder}/_core.pyi
  COMMAND ${Python3_EXECUTABLE} cmake/document_stub.py ${stub} ${package_folder}/_core.pyi
  DEPENDS _core cmake/document_stub.py ${stub} ${laid_files}
  WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
  VERBATIM)
add_custom_target(python_package ALL DEPENDS ${package_folder}/_core.pyi)
