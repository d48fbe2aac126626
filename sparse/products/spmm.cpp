/// The staged sparse product C := A B of CSR or BSR arrays.

#include "zeb_core/sparse/products/spmm.hpp"

#include <optional>

#include "common/region.hpp"
#include "sparse/products/stages.hpp"
#include "zeb/serv.h"
#include "zeb_core/define.hpp"

namespace zeb::sparse::products {
namespace {

// The macros at the end fill this by position, so the order of its fields has to match
// ZEB_SPMM_ARGS, with the block format last.
template <class T>
struct spmm_args {
  int block_size() const { return blocks ? blocks->size : 1; }

  int m, n;
  sparse_rows<T> a, b;
  result_slots<T> c;
  int request;
  /// None for CSR.
  std::optional<block_format> blocks = {};
};

/// The arrays of the factors as the kernels want them: indexed by stored numbers.
template <class T>
struct moved_factors {
  // Each array moves by the base of the numbers that index it. The row bounds of B are looked up
  // by columns stored in A and so move by the base of A. With base 1 and blocks of 4 elements,
  // block number 3 lies at element 12 of the moved values, which is element 8 of the real array.
  explicit moved_factors(const spmm_args<T>& args)
      : a_values(moved_back(args.a.values, args.a.base * block_elements(args.block_size()))),
        a_col_indx(moved_back(args.a.indices, args.a.base)),
        b_rows_start(moved_back(args.b.starts, args.a.base)),
        b_rows_end(moved_back(args.b.ends, args.a.base)),
        b_col_indx(moved_back(args.b.indices, args.b.base)),
        b_values(moved_back(args.b.values, args.b.base * block_elements(args.block_size()))) {}

  const T* a_values;
  const int *a_col_indx, *b_rows_start, *b_rows_end, *b_col_indx;
  const T* b_values;
};

constexpr int unmarked = -1;

template <class T>
array<int> count_rows(const spmm_args<T>& args, int parts, const part_slices<int>& markers) {
  const moved_factors<T> moved(args);
  array<int> rows_ptr = zeroed_pointers(args.m);
  run_region(parts, [&](int part, int) {
    // The shares are even because the row lengths of C are not known before this pass.
    const share rows = even_share(part, parts, args.m);
    core::spmm_row_struct(rows.first, rows.end(), markers.filled(part, unmarked), args.a.starts,
                          args.a.ends, args.a.values, moved.a_col_indx, moved.b_rows_start,
                          moved.b_rows_end, moved.b_col_indx, rows_ptr.data());
  });
  lengths_to_pointers(rows_ptr, args.c.base);
  return rows_ptr;
}

/// Calls the kernel of a fill pass for some rows.
template <class T>
void fill_part(const spmm_args<T>& args, pass_kind pass, share rows, int* markers,
               const staged_result<T>& c) {
  constexpr std::int64_t heavy_row_length = 10000;
  // Set if the rows of C average more than 10000 entries. The constant has 64 bits because the
  // product leaves the range of int from m = 214749 on.
  const int heavy_rows = c.nnz() > heavy_row_length * args.m;
  const moved_factors<T> moved(args);
  const auto call = [&](auto kernel, auto... block_size) {
    kernel(args.n, heavy_rows, rows.first, rows.end(), markers, args.a.starts, args.a.ends,
           moved.a_values, moved.a_col_indx, moved.b_rows_start, moved.b_rows_end, moved.b_col_indx,
           moved.b_values, args.b.base, args.c.base, c.rows_ptr.data(),
           moved_back(c.values.data(), args.c.base * block_elements(args.block_size())),
           moved_back(c.col_indx.data(), args.c.base), block_size...);
  };
  const auto call_with_blocks = [&](auto kernel) { call(kernel, args.blocks->size); };

  if (pass == pass_kind::pattern) {
    call(core::spmm_row_pattern);
  } else if (!args.blocks) {
    pass == pass_kind::values ? call(core::spmm_row_values) : call(core::spmm_row);
  } else if (pass == pass_kind::values) {
    with_kernel(layouts_index(*args.blocks), call_with_blocks, core::spmm_rrr_values,
                core::spmm_rcr_values, core::spmm_crr_values, core::spmm_ccc_values);
  } else {
    with_kernel(layouts_index(*args.blocks), call_with_blocks, core::spmm_rrr, core::spmm_rcr,
                core::spmm_crr, core::spmm_ccc);
  }
}

/// By the entries of C if its rows are many and long, else evenly.
row_split split_for_fill(const array<int>& rows_ptr, int m, int parts) {
  // The test of m also keeps the division from a zero divisor. The quotient is truncated: 200 rows
  // with 30199 entries give 150 and are split evenly, with 30200 they give 151 and are split by
  // entries.
  const bool by_entries = m > 100 && parts >= 2 && (rows_ptr[m] - rows_ptr[0]) / m > 150;
  return by_entries ? row_split(std::span<const int>(rows_ptr), parts) : row_split(m, parts);
}

template <class T>
int spmm(const spmm_args<T>& args) {
  const stage_plan plan(args.request, *args.c.col_indx != nullptr);
  // A stage that only fills needs the pointers of an earlier one. This return comes before
  // staged_result empties the slots, so the caller keeps its arrays.
  if (!plan.counts && *args.c.rows_ptr == nullptr) return status::null_argument;
  // There is one part even if m is 0, and never more parts than rows: 3 rows on 8 threads make 3
  // parts.
  const int parts = std::clamp(args.m, 1, zeb_serv_get_max_threads());

  return unless_refused(status::no_memory, [&] {
    staged_result<T> c(args.c, plan, args.m);
    // The extra element leaves room for column number n, which base 1 allows. The sum is formed in
    // size_t since n + 1 may not fit an int.
    const part_slices<int> markers(parts, args.n + std::size_t{1});
    if (plan.counts) c.rows_ptr = count_rows(args, parts, markers);
    if (plan.fills) {
      // The room is measured by the row pointers, so they must be in place by now, counted above
      // or taken from the caller.
      c.make_room(plan.forms_values(), args.block_size());
      const row_split split = split_for_fill(c.rows_ptr, args.m, parts);
      run_region(parts, [&](int part, int) {
        // A count kernel leaves its markers fit for the fill.
        int* slice = plan.counts ? markers[part] : markers.filled(part, unmarked);
        fill_part(args, plan.fill_pass, split[part], slice, c);
      });
    }
    // Until here the slots are null and c owns the arrays, so an exception frees them and leaves
    // the caller no dangling pointer.
    c.hand_back(args.c);
    return status::ok;
  });
}

}  // namespace
}  // namespace zeb::sparse::products

using namespace zeb::sparse::products;

#define ZEB_SPMM_ARGS(T) m, n, ZEB_ROWS_OF(a), ZEB_ROWS_OF(b), ZEB_RESULT_SLOTS(T, c_base), request
#define ZEB_EXPORT_SPMM(p, T, R)                                                \
  ZEB_DEFINE_LONG(ZEB_SPARSE_CSR_SPMM(zeb_sparse_##p##_csr__g_n_spmm_i4, T, R), \
                  spmm<T>({ZEB_SPMM_ARGS(T)}))                                  \
  ZEB_DEFINE_LONG(ZEB_SPARSE_BSR_SPMM(zeb_sparse_##p##_bsr__g_n_spmm_i4, T, R), \
                  spmm<T>({ZEB_SPMM_ARGS(T), ZEB_BLOCK_FORMAT}))
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_SPMM)
