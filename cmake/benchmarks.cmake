# One benchmark for each bench/*_bench.cc, where there is what they are compared with.
find_package(benchmark QUIET)
find_package(SQLite3 QUIET)
if(NOT benchmark_FOUND OR NOT SQLite3_FOUND)
  add_custom_target(benchmarks COMMAND ${CMAKE_COMMAND} -E echo "Install libbenchmark-dev and libsqlite3-dev first"
                               COMMAND ${CMAKE_COMMAND} -E false VERBATIM)
  return()
endif()

add_custom_target(benchmarks)
file(GLOB bench_sources CONFIGURE_DEPENDS bench/*_bench.cc)
foreach(source ${bench_sources})
  get_filename_component(target ${source} NAME_WE)
  add_executable(${target} ${source})
  add_dependencies(benchmarks ${target})
  target_link_libraries(${target} PRIVATE vorlane benchmark::benchmark_main ${SQLite3_LIBRARIES} ${CMAKE_DL_LIBS})
endforeach()
# What the index for vectors is compared with gets all that this processor has.
target_sources(ann_bench PRIVATE bench/hnsw/hnsw.cc)
set_source_files_properties(bench/hnsw/hnsw.cc PROPERTIES COMPILE_OPTIONS "-O3;-march=native;-ffp-contract=fast")

# Recall is compared with faiss where libfaiss-dev is installed.
find_package(OpenMP QUIET COMPONENTS CXX)
find_package(faiss QUIET)
if(faiss_FOUND AND OpenMP_CXX_FOUND)
  target_link_libraries(recall_bench PRIVATE faiss)
  target_compile_definitions(recall_bench PRIVATE VORLANE_BENCH_FAISS)
endif()
