/// The staged product C := A A^H or A^H A of CSR or BSR arrays.

#include "zeb_core/sparse/products/syrk.hpp"

#include <optional>

#include "common/region.hpp"
#include "sparse/products/stages.hpp"
#include "zeb/serv.h"
#include "zeb_core/define.hpp"

namespace zeb::sparse::products {
namespace {

// Passed by value into syrk, which may still alter it, and from there by const reference through
// both passes.
template <class T>
struct syrk_call {
  // With stage::finish the row pointers of an earlier call are taken over and only the fill runs.
  // With stage::count the fill is left out. Other values run both passes.
  int request;
  /// Row i of C combines rows of the inner matrix, which is the last factor, by row i of the outer.
  adjoint_pair<T> factors;
  result_slots<T> c;
  /// None for CSR.
  std::optional<block_format> blocks = {};
};

/// What the parts of both passes share.
template <class T>
struct sparse_syrk_args {
  explicit sparse_syrk_args(const adjoint_pair<T>& pair)
      : factors(pair), pos_work(nparts, pair.work_len()), mark_work(nparts, pair.work_len() + 1) {}

  /// Prepares the slices of a part and calls the kernel on its rows.
  template <class Kernel, class... Arguments>
  void run_part(int part, share rows, Kernel kernel, Arguments... last_arguments) const {
    // The marks are filled with the same value that find_cursors is told to take for unmet, so the
    // two must agree. The slices are prepared anew for each part before its kernel runs.
    constexpr int unmet = -2;
    int* const marks = mark_work.filled(part, unmet);
    find_cursors(factors.first, factors.last, rows, unmet, marks, pos_work[part]);
    kernel(marks, pos_work[part], rows.first, rows.end(), ZEB_ARRAYS_OF(factors.first),
           ZEB_ARRAYS_OF(factors.last), last_arguments...);
  }

  adjoint_pair<T> factors;
  // Members are initialised in the order of their declaration, so this must stay above the slices,
  // whose number it sets.
  int nparts = zeb_serv_get_max_threads();
  part_slices<int> pos_work, mark_work;
};

// The kernel leaves row lengths in rows_ptr and the work per row in costs. The lengths become
// pointers only after the region, since each start depends on the rows before it. Rows are shared
// evenly here because their costs are not known yet.
template <class T>
array<int> count_rows(const sparse_syrk_args<T>& args, int c_base, row_costs& costs) {
  array<int> rows_ptr = zeroed_pointers(args.factors.c_dim);
  run_region(args.nparts, [&](int part, int parts) {
    args.run_part(part, even_share(part, parts, args.factors.c_dim), core::syrk_struct,
                  rows_ptr.data(), costs.data());
  });
  lengths_to_pointers(rows_ptr, c_base);
  return rows_ptr;
}

template <class T>
void fill_rows(const syrk_call<T>& call, const sparse_syrk_args<T>& args, const row_split& split,
               const staged_result<T>& c) {
  // The split was made for exactly args.nparts parts, and each of them has to run, or its rows of
  // C would stay unfilled.
  run_each(args.nparts, [&](int part) {
    const auto run = [&](auto kernel, auto... block_size) {
      args.run_part(part, split[part], kernel, call.c.base, c.values.data(), c.col_indx.data(),
                    c.rows_ptr.data(), block_size...);
    };
    // CSR kernels take no block size, so the pack is empty for them. The last branch can stand for
    // layout 1 alone because syrk has refused other values.
    if (!call.blocks) {
      run(core::syrk_row);
    } else if (call.blocks->a_layout == 0) {
      run(core::syrk_rr, call.blocks->size);
    } else {
      run(core::syrk_cc, call.blocks->size);
    }
  });
}

template <class T>
void run_stages(const syrk_call<T>& call) {
  const int c_dim = call.factors.c_dim;
  const sparse_syrk_args<T> args(call.factors);
  row_costs costs(c_dim);
  staged_result<T> c;
  // The caller's pointer is set to null as its array is adopted, so the array has one owner at a
  // time. No count runs in this case, and the split below works from the costs as they were
  // constructed.
  c.rows_ptr =
      call.request == stage::finish
          ? array<int>::adopting(std::exchange(*call.c.rows_ptr, nullptr), c_dim + std::size_t{1})
          : count_rows(args, call.c.base, costs);
  if (call.request != stage::count) {
    // The fill writes through the pointers of values and col_indx, so the room must exist first.
    c.make_room(true, call.blocks ? call.blocks->size : 1);
    fill_rows(call, args, std::move(costs).split(args.nparts), c);
  }
  c.hand_back(call.c);
}

/// Unlike sypr, it reads A^H in a base of its own, though only as the outer matrix.
template <class T>
int syrk(syrk_call<T> call, int operation, int at_base) {
  // There are no row pointers to adopt if the counting stage has not left them here.
  if (call.request == stage::finish && *call.c.rows_ptr == nullptr) return status::null_argument;
  if (call.blocks && call.blocks->a_layout != 0 && call.blocks->a_layout != 1)
    return status::invalid;
  // Any base but 0 counts as one. The call is a copy, so the change stays within this function.
  if (operation != op::plain) call.factors.first.base = at_base != 0;
  return unless_refused(status::no_memory, [&] {
    run_stages(call);
    return status::ok;
  });
}

}  // namespace
}  // namespace zeb::sparse::products

using namespace zeb::sparse::products;

// It relies on the parameter names of the exported functions, such as request and c_base.
#define ZEB_SYRK_CALL(T) request, ZEB_ADJOINT_PAIR, ZEB_RESULT_SLOTS(T, c_base != 0)
// The CSR call names no blocks and so keeps the default of none. The BSR call gives the same
// layout for both layout fields.
#define ZEB_EXPORT_SYRK(p, T, R)                                                                   \
  ZEB_DEFINE_LONG(ZEB_SPARSE_CSR_SYRK(zeb_sparse_##p##_csr__g_n_syrk_i4, T, R),                    \
                  syrk<T>({ZEB_SYRK_CALL(T)}, operation, at_base))                                 \
  ZEB_DEFINE_LONG(                                                                                 \
      ZEB_SPARSE_BSR_SYRK(zeb_sparse_##p##_bsr__g_n_syrk_i4, T, R),                                \
      syrk<T>({ZEB_SYRK_CALL(T), block_format{block_layout, block_layout, block_size}}, operation, \
              at_base))
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_SYRK)
