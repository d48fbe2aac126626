/// What the layer's graph and ordering drivers ask of the core besides work on graphs: numbering,
/// timers and memory.

#include <cstdarg>
#include <numeric>

#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/ordering.hpp"
#include "zeb_core/direct_solver/records.hpp"
#include "zeb_core/verbose.hpp"

namespace zeb::direct_solver {
namespace {

void shift(int* indices, int count, int step) {
  for (int k = 0; k < count; ++k) indices[k] += step;
}

int obtain_for_graph(zeb_kiv_context* given, int selector) {
  if (selector != adjacency_request) return ZEB_KIV_BAD_INPUT;
  auto& context = static_cast<graph_context&>(*given);
  return unless_refused(ZEB_KIV_NO_MEMORY, [&] {
    context.release(context.adjncy);
    context.adjncy = context.obtain<int>(context.adjncy_length);
    return 0;
  });
}

}  // namespace
}  // namespace zeb::direct_solver

using zeb::direct_solver::shift;

void zeb_kiv_metis_change2cnumbering(int n, int* xadj, int* adjncy) noexcept {
  shift(xadj, n + 1, -1);
  shift(adjncy, xadj[n], -1);
}

void zeb_kiv_metis_change2fnumbering2(int n, int* xadj, int* adjncy) noexcept {
  shift(adjncy, xadj[n], 1);
  shift(xadj, n + 1, 1);
}

void zeb_kiv_metis_change2fnumberingorder(int n, int* xadj, int* adjncy, int* perm,
                                          int* iperm) noexcept {
  zeb_kiv_metis_change2fnumbering2(n, xadj, adjncy);
  shift(perm, n, 1);
  shift(iperm, n, 1);
}

void zeb_kiv_metis_inittimers(zeb_kiv_metis_control* control) noexcept {
  control->total_timer = control->separator_timer = 0;
}

void zeb_kiv_metis_printtimers(const zeb_kiv_metis_control* control) noexcept {
  zeb_serv_printf_s("Ordering: %.3f s in all, %.3f s for covers of cut edges\n",
                    control->total_timer, control->separator_timer);
}

double zeb_kiv_metis_seconds() noexcept { return zeb_serv_dsecnd(); }

int* zeb_kiv_metis_idxmalloc(int count, const char*, int* error) noexcept {
  int* const block = zeb::array<int>::if_granted(count).release();
  if (block == nullptr) *error = ZEB_KIV_NO_MEMORY;
  return block;
}

int zeb_kiv_metis_idxsum(int count, const int* values) noexcept {
  return std::accumulate(values, values + count, 0);
}

void zeb_kiv_metis_gkfree(int** first, ...) noexcept {
  va_list others;
  va_start(others, first);
  for (int** block = first; block != nullptr; block = va_arg(others, int**)) {
    if (*block != nullptr) zeb_serv_free(std::exchange(*block, nullptr));
  }
  va_end(others);
}

ZEB_DEFINE(zeb_kiv_kiv_f_alloc_data, 2, zeb::direct_solver::obtain_for_graph)
ZEB_DEFINE(zeb_kiv_sp_kiv_f_alloc_data, 2, zeb::direct_solver::obtain_for_graph)
