# One program for each tests/fuzz/*_fuzz.cc: see `make fuzz`.
file(GLOB fuzz_sources CONFIGURE_DEPENDS tests/fuzz/*_fuzz.cc)
foreach(source ${fuzz_sources})
  get_filename_component(target ${source} NAME_WE)
  add_executable(${target} ${source})
  target_link_libraries(${target} PRIVATE vorlane)
  target_link_options(${target} PRIVATE -fsanitize=fuzzer)
endforeach()
