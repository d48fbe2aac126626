# Builds under the sanitizer that ZEB_SANITIZE names; "address" brings "undefined" with it.

if(ZEB_SANITIZE)
  string(REPLACE address address,undefined sanitizers ${ZEB_SANITIZE})
  add_compile_options(-fsanitize=${sanitizers} -fno-sanitize-recover=all -O1 -g1 -Wno-error)
  add_link_options(-fsanitize=${sanitizers})
endif()
if(ZEB_SANITIZE STREQUAL thread)
  add_compile_definitions(ZEB_THREAD_SANITIZER)
endif()

# Keeps the thread sanitizer out of those of the given sources that include oneTBB's headers;
# common/sanitizer.hpp says why.
function(zeb_hide_scheduler_from_sanitizer)
  if(NOT ZEB_SANITIZE STREQUAL thread)
    return()
  endif()
  foreach(source ${ARGN})
    file(STRINGS ${source} includes_scheduler REGEX "^#include <oneapi/tbb")
    if(includes_scheduler)
      set_source_files_properties(${source} PROPERTIES COMPILE_OPTIONS -fno-sanitize=thread)
    endif()
  endforeach()
endfunction()
