# The extension module _core, laid with the package's own files into build/python/, ready to import.
if(VORLANE_SANITIZE)
  return()
endif()
set(Python3_EXECUTABLE /usr/bin/python3 CACHE FILEPATH "The interpreter to build for")
find_package(Python3 3.10 REQUIRED COMPONENTS Interpreter Development.Module)

file(GLOB_RECURSE module_sources CONFIGURE_DEPENDS src/python/*.cc)
Python3_add_library(_core MODULE WITH_SOABI ${module_sources})
target_link_libraries(_core PRIVATE vorlane)
target_compile_definitions(_core PRIVATE VORLANE_VERSION="${PROJECT_VERSION}")
target_link_options(_core PRIVATE -Wl,--exclude-libs,ALL)
set(package_folder ${CMAKE_BINARY_DIR}/python/vorlanedb)
set_target_properties(_core PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${package_folder})

file(GLOB package_files CONFIGURE_DEPENDS python/vorlanedb/*.py python/vorlanedb/*.pyi python/vorlanedb/py.typed)
set(laid_files)
foreach(file ${package_files})
  get_filename_component(name ${file} NAME)
  add_custom_command(
    OUTPUT ${package_folder}/${name}
    COMMAND ${CMAKE_COMMAND} -E copy ${file} ${package_folder}/${name}
    DEPENDS ${file})
  list(APPEND laid_files ${package_folder}/${name})
endforeach()
add_custom_target(python_package ALL DEPENDS ${laid_files})
add_dependencies(python_package _core)
