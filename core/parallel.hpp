/// How a function of the core goes parallel: through the layer's exported loop service.
#pragma once

#include "zeb/serv.hpp"
#include "zeb/threader.h"

namespace zeb::core {

/// Calls body(index, sections) for every index of at most `wanted` sections, in parallel. The body
/// is told how many there are; whatever it calls stays on its thread.
template <class Body>
void run_sections(int wanted, Body body) {
  zeb_vsl_serv_threader_sections(wanted < 1 ? 1 : wanted, &body,
                                 [](int index, int, int sections, void* arg) {
                                   const thread_override serial(1);
                                   (*static_cast<Body*>(arg))(index, sections);
                                 });
}

}  // namespace zeb::core
