# What the tests of this folder need beyond one program each.

add_library(kernel_module SHARED serv/kernel_module.c)
add_library(incomplete_kernel_module MODULE serv/kernel_module.c)
add_executable(loading_probe serv/loading_probe.c)
set_property(TARGET kernel_module incomplete_kernel_module loading_probe APPEND
             PROPERTY INCLUDE_DIRECTORIES ${PROJECT_SOURCE_DIR}/include)
target_compile_definitions(incomplete_kernel_module PRIVATE INCOMPLETE)
set_target_properties(loading_probe PROPERTIES ENABLE_EXPORTS ON)

add_dependencies(serv_vector_math_test incomplete_kernel_module)
target_link_libraries(serv_vector_math_test PRIVATE kernel_module)
target_compile_definitions(serv_vector_math_test PRIVATE
  KERNEL_MODULE="$<TARGET_FILE:kernel_module>"
  INCOMPLETE_KERNEL_MODULE="$<TARGET_FILE:incomplete_kernel_module>")

# An ordinary program cannot load libraries that were built under a sanitizer.
if(NOT ZEB_SANITIZE)
  foreach(name loading exports)
    add_test(NAME serv/${name}
             COMMAND ${CMAKE_CURRENT_LIST_DIR}/${name}_test.sh $<TARGET_SONAME_FILE:zeb_parallel>
                     $<TARGET_SONAME_FILE:zeb_core> $<TARGET_FILE:loading_probe>)
  endforeach()
  add_test(NAME serv/install COMMAND ${CMAKE_CURRENT_LIST_DIR}/install_test.sh ${PROJECT_BINARY_DIR})
endif()

add_test(NAME serv/calls
         COMMAND ${CMAKE_CURRENT_LIST_DIR}/calls_test.sh $<TARGET_SONAME_FILE:zeb_parallel>
                 $<TARGET_OBJECTS:zeb_core>
         COMMAND_EXPAND_LISTS)
