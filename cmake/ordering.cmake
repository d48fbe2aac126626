# What the core's ordering stands on.
#
#   ordering::metis   separators. It must come after the core in the loader's order, so that it
#                     draws from the generator in core/direct_solver/ordering/private_random.cpp
#   ordering::camd    minimum degree under constraints

foreach(name metis camd)
  string(TOUPPER ${name} upper_name)
  find_path(ZEB_${upper_name}_INCLUDE_DIR ${name}.h PATH_SUFFIXES suitesparse REQUIRED)
  find_library(ZEB_${upper_name}_LIBRARY ${name} REQUIRED)
  add_library(ordering::${name} UNKNOWN IMPORTED)
  set_target_properties(ordering::${name} PROPERTIES
                        IMPORTED_LOCATION ${ZEB_${upper_name}_LIBRARY}
                        INTERFACE_INCLUDE_DIRECTORIES ${ZEB_${upper_name}_INCLUDE_DIR})
endforeach()
