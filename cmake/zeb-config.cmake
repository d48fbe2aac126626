# find_package(zeb) gives the target zeb::zeb: the headers, the layer and its core.

include(${CMAKE_CURRENT_LIST_DIR}/zeb-targets.cmake)

if(NOT TARGET zeb::zeb)
  add_library(zeb::zeb INTERFACE IMPORTED)
  # The core calls back into the layer, so --as-needed must not drop the layer from a program that
  # calls only the core.
  target_link_libraries(zeb::zeb INTERFACE -Wl,--push-state,--no-as-needed zeb::zeb_parallel
                                           -Wl,--pop-state zeb::zeb_core)
endif()
