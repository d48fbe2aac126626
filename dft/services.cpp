/// The threading services that this layer offers a Fourier transform: a team of one.

#include "zeb/serv.h"
#include "zeb_core/dft/node.hpp"

namespace {

// Each runner calls the work once, on the calling thread, with the arguments of a team of one, and
// hands back its result; the team size asked for is ignored. zeb_dft_bless_node_omp puts the
// runners and the thread queries into the node's own table.
int zeb_dft_run_serial_2(int, zeb_dft_services::work_2 work, void* a, void* b, void* c, void* d) {
  return work(0, 1, a, b, c, d);
}

int zeb_dft_run_serial_3(int, zeb_dft_services::work_3 work, void* arg) {
  return work(0, 0, 1, arg);
}

int zeb_dft_run_serial_5(int, int, zeb_dft_services::work_5 work, void* arg) {
  return work(0, 1, 0, 1, 0, arg);
}

}  // namespace

zeb_dft_services* zeb_dft_bless_node_omp(zeb_dft_descriptor node) noexcept {
  zeb_dft_services& table = node->services;
  // A filled in_parallel marks a table that is complete, so later calls leave it alone.
  if (table.in_parallel != nullptr) return &table;
  // The assignment replaces the whole table, so reserved has to be carried over by name.
  table = {.in_parallel = zeb_serv_omp_in_parallel,
           .set_dynamic = zeb_serv_set_dynamic,
           .get_dynamic = zeb_serv_get_dynamic,
           .cores_per_package = zeb_serv_get_ncorespercpu,
           .packages = zeb_serv_get_ncpus,
           .reserved = table.reserved,
           .run_2 = {zeb_dft_run_serial_2, zeb_dft_run_serial_2},
           .run_3 = {zeb_dft_run_serial_3, zeb_dft_run_serial_3},
           .run_5 = zeb_dft_run_serial_5,
           .set_nested = zeb_serv_set_dynamic,
           .get_nested = zeb_serv_get_dynamic};
  return &table;
}
