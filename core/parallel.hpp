/// How a function of the core goes parallel: through the layer's exported loop service.
#pragma once

#include <algorithm>
#include <atomic>

#include "zeb/serv.hpp"
#include "zeb/threader.h"

namespace zeb::core {

/// Calls body(index, sections) for every index of at most `wanted` sections, in parallel. The body
/// is told how many there are; whatever it calls stays on its thread, unless only one is wanted.
template <class Body>
void run_sections(int wanted, Body body) {
  if (wanted <= 1) return body(0, 1);
  zeb_vsl_serv_threader_sections(wanted, &body, [](int index, int, int sections, void* arg) {
    const thread_override serial(1);
    (*static_cast<Body*>(arg))(index, sections);
  });
}

/// Calls body(index) for every index of `pieces`; each thread takes the next one that is free.
template <class Body>
void share_out_pieces(int threads, int pieces, Body body) {
  std::atomic<int> next_piece = 0;
  run_sections(std::min(threads, pieces), [&](int, int) {
    for (int piece = next_piece++; piece < pieces; piece = next_piece++) body(piece);
  });
}

}  // namespace zeb::core
