# Installs the headers, both libraries, the CMake package and the pkg-config file.
#
# A program links both libraries whichever of them it calls: the core calls back into the layer.

include(CMakePackageConfigHelpers)

set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/zeb)

install(DIRECTORY include/ TYPE INCLUDE)
install(TARGETS zeb_parallel zeb_core EXPORT zeb)

install(EXPORT zeb NAMESPACE zeb:: FILE zeb-targets.cmake DESTINATION ${package_folder})
write_basic_package_version_file(zeb-config-version.cmake COMPATIBILITY SameMinorVersion)
install(FILES cmake/zeb-config.cmake ${PROJECT_BINARY_DIR}/zeb-config-version.cmake
        DESTINATION ${package_folder})

# The file finds its folders from where it lies, since the prefix is chosen at installation.
cmake_path(RELATIVE_PATH CMAKE_INSTALL_FULL_INCLUDEDIR BASE_DIRECTORY ${CMAKE_INSTALL_FULL_LIBDIR}
           OUTPUT_VARIABLE headers_from_libraries)
configure_file(cmake/zeb.pc.in zeb.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/zeb.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
