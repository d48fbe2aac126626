# Installs the headers, their index, both libraries, the notice, the CMake package and the
# pkg-config file.

include(CMakePackageConfigHelpers)

set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/zeb)

file(GLOB_RECURSE public_headers CONFIGURE_DEPENDS include/zeb/*.h)
set(index ${PROJECT_BINARY_DIR}/functions.txt)
set(indexer ${PROJECT_SOURCE_DIR}/scripts/index-functions)
add_custom_command(OUTPUT ${index} DEPENDS ${indexer} ${public_headers}
                   COMMAND ${indexer} ${CMAKE_C_COMPILER} ${PROJECT_SOURCE_DIR}/include ${index})

# One for ourselves, with the functions by which the two libraries call each other, and with the
# source of each.
file(GLOB_RECURSE all_headers CONFIGURE_DEPENDS include/*.h include/*.hpp)
set(full_index ${PROJECT_BINARY_DIR}/all-functions.txt)
set(objects $<TARGET_OBJECTS:zeb_core> $<TARGET_OBJECTS:zeb_parallel_objects>)
add_custom_command(OUTPUT ${full_index} DEPENDS ${indexer} ${all_headers} ${objects}
                   COMMAND ${indexer} ${CMAKE_CXX_COMPILER} ${PROJECT_SOURCE_DIR}/include
                           ${full_index} c++ ${objects} COMMAND_EXPAND_LISTS)
add_custom_target(zeb_index ALL DEPENDS ${index} ${full_index})

install(DIRECTORY include/zeb TYPE INCLUDE)
install(FILES ${index} DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/zeb)
install(FILES NOTICE TYPE DOC)
install(TARGETS zeb zeb_parallel zeb_core EXPORT zeb)

install(EXPORT zeb NAMESPACE zeb:: FILE zeb-config.cmake DESTINATION ${package_folder})
write_basic_package_version_file(zeb-config-version.cmake COMPATIBILITY SameMinorVersion)
install(FILES ${PROJECT_BINARY_DIR}/zeb-config-version.cmake DESTINATION ${package_folder})

# The file finds its folders from where it lies, since the prefix is chosen at installation.
cmake_path(RELATIVE_PATH CMAKE_INSTALL_FULL_INCLUDEDIR BASE_DIRECTORY ${CMAKE_INSTALL_FULL_LIBDIR}
           OUTPUT_VARIABLE headers_from_libraries)
configure_file(cmake/zeb.pc.in zeb.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/zeb.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
