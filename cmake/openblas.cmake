# Two faces of the threaded build of OpenBLAS. The serial build is never used: it returns wrong
# products when several threads call it at once.
#
#   openblas::private_copy   the static archive, hidden inside the core
#   openblas::reference      the shared library that tests and measurements compare with

find_library(ZEB_OPENBLAS_ARCHIVE libopenblas.a PATH_SUFFIXES openblas-pthread REQUIRED)
cmake_path(REPLACE_EXTENSION ZEB_OPENBLAS_ARCHIVE .so OUTPUT_VARIABLE openblas_shared)

add_library(openblas::private_copy STATIC IMPORTED)
set_target_properties(openblas::private_copy PROPERTIES IMPORTED_LOCATION ${ZEB_OPENBLAS_ARCHIVE})
target_link_libraries(openblas::private_copy INTERFACE -l:libgfortran.so.5 Threads::Threads)
# The wrapped functions are mended in core/openblas.cpp and core/openblas_faults.cpp.
target_link_options(openblas::private_copy INTERFACE LINKER:--exclude-libs,ALL
                    LINKER:--wrap=blas_memory_alloc,--wrap=blas_memory_free
                    LINKER:--wrap=gotoblas_dynamic_quit,--wrap=blas_thread_init
                    LINKER:--wrap=sgemm_,--wrap=cgemv_,--wrap=zgemv_,--wrap=ctrsv_,--wrap=ztrsv_)
# The archive has a scaling kernel for each precision and processor. All are replaced by the core's.
execute_process(COMMAND ${CMAKE_AR} t ${ZEB_OPENBLAS_ARCHIVE} OUTPUT_VARIABLE members)
string(REGEX MATCHALL "[sdcz]scal_k_[A-Z0-9_]+" scaling_kernels "${members}")
list(TRANSFORM scaling_kernels REPLACE "^(.).*" "LINKER:--defsym=\\0=zeb_scale_\\1")
target_link_options(openblas::private_copy INTERFACE ${scaling_kernels})

add_library(openblas::reference SHARED IMPORTED)
set_target_properties(openblas::reference PROPERTIES IMPORTED_LOCATION ${openblas_shared})
