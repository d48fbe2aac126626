/// The kernels of the panel store's drivers, on the update and the block factorizations of all
/// other routes.

#include "zeb_core/direct_solver/panel_kernels.hpp"

#include <algorithm>

#include "core/direct_solver/factorization/panel.hpp"
#include "core/parallel.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/split.hpp"

namespace zeb::direct_solver {
namespace {

/// The rows of a descendant's tail, and how to find them in the target.
struct tail_rows {
  // Numbered from 1 and ascending, as the search for the last column needs. `row_map` is indexed
  // by row number and gives places from 0; `room` takes `count` places.
  const int* rows;
  int count;
  const int* row_map;
  int* room;

  // Rows 4, 6, 9 with last column 6 give 2.
  int columns_up_to(int last_column) const {
    return static_cast<int>(std::upper_bound(rows, rows + count, last_column) - rows);
  }

  // Needs at least one row. Ascending places that span exactly `count` are consecutive, and then
  // the first one is enough: 5, 6, 7 become a null list with offset 5, while 5, 7, 8 are written
  // out. `room` must therefore last as long as the placement is in use.
  placement places() const {
    const int first = row_map[rows[0] - 1];
    if (row_map[rows[count - 1] - 1] - first == count - 1) return {nullptr, first};
    for (int k = 0; k < count; ++k) room[k] = row_map[rows[k] - 1];
    return {room, 0};
  }
};

/// What only some methods have.
template <class T>
struct update_extras {
  // The defaults are what Cholesky needs, which names nothing but its method.
  factor_method method;
  bool conjugating = false;
  const T* d = nullptr;
  int ldd = 0;
  const int* pivots = nullptr;
  const T* source_u = nullptr;
  int ldu = 0;
  T* target_u = nullptr;
};

/// Seen as a block of leading dimension 0 or 1, the record has its entries where D has them.
template <class T>
update_extras<T> with_d(const T* record, const int* pivots, int first_column, int diagonal_pivoting,
                        bool hermitian) {
  // With leading dimension 0, entry (k, k) is element k, one value for each column. With 1 it is
  // element 2k, and (k + 1, k) is element 2k + 1, so diagonal and corner alternate. For a first
  // column of 3 the record is entered at element 2 or 4 accordingly.
  const int ldd = diagonal_pivoting != 0 ? 0 : 1;
  return {.method = method_of(0, 2, diagonal_pivoting),
          .conjugating = hermitian,
          .d = record + offset{ldd + 1} * (first_column - 1),
          .ldd = ldd,
          .pivots = pivots + (first_column - 1)};
}

// Restates a kernel's arguments as a `panel_update`. `work` must hold the tail's columns inside
// the target times `depth` elements.
template <class T>
void update_from_tail(const tail_rows& tail, const T* source_l, int ldl, int depth, T* target_l,
                      int height, int width, int last_column, T* work,
                      const update_extras<T>& extras) {
  const panel_update<T> update{.method = extras.method,
                               .conjugating = extras.conjugating,
                               .rows = tail.count,
                               .columns = tail.columns_up_to(last_column),
                               .depth = depth,
                               .l = source_l,
                               .ldl = ldl,
                               .u = extras.source_u,
                               .ldu = extras.ldu,
                               .d = extras.d,
                               .ldd = extras.ldd,
                               .pivots = extras.pivots,
                               .target_l = target_l,
                               .target_u = extras.target_u,
                               .target_height = height,
                               .target_width = width,
                               .places = tail.places()};
  update.apply(work, true);
  // Only `with_d` sets this flag, so a complex Cholesky update leaves here as well.
  if (!extras.conjugating) return;
  // Only by its real diagonal does getf2 know a Hermitian block of order 1.
  for (int k = 0; k < update.columns; ++k) {
    // A column's diagonal entry has the same place as row and as column of the target.
    T& entry = *at(target_l, height, update.places[k], update.places[k]);
    entry = std::real(entry);
  }
}

template <class T>
int factor_and_count(const diagonal_block<T>& block, int& perturbed, int& positive, int& negative) {
  // The block counts from zero, and the result is added to what the caller has, also when the
  // status is not 0. The caller's counters must be set beforehand.
  pivot_counts counts;
  const int status = block.factor(counts);
  perturbed += counts.perturbed;
  positive += counts.positive;
  negative += counts.negative;
  return status;
}

// The first argument has no influence. `info` takes the block's status as it is.
template <class T, bool hermitian>
void sytf2_kernel(char, int n, T* a, int lda, int* pivots, int& perturbed, int& positive,
                  int& negative, real_t<T> pivot_threshold, int& info) {
  info = factor_and_count<T>(
      {factor_method::bunch_kaufman, hermitian, n, a, lda, pivots, nullptr, pivot_threshold},
      perturbed, positive, negative);
}

// Compares exactly, without tolerance, and leaves out the diagonal. A block of order 1 has no
// pairs and passes as symmetric.
template <class T>
bool is_symmetric(int n, const T* a, int lda) {
  for (int j = 0; j < n; ++j) {
    for (int i = j + 1; i < n; ++i) {
      if (*at(a, lda, i, j) != *at(a, lda, j, i)) return false;
    }
  }
  return true;
}

/// A mirrored block that is not symmetric is Hermitian. U is formed from L and D at the end: if it
/// were eliminated for itself, small pivots would drive its roundings and theirs apart.
template <class T>
void getf2_kernel(int, int n, T* a, int lda, int* pivots, int& perturbed, int& positive,
                  int& negative, real_t<T> pivot_threshold, const T*, int, int& info) {
  // This has to be asked before the factorization overwrites the block. Real types skip the
  // comparison.
  const bool hermitian = is_complex<T> && !is_symmetric(n, a, lda);
  const diagonal_block<T> block{
      factor_method::diagonal_pivots, hermitian, n, a, lda, pivots, nullptr, pivot_threshold};
  info = factor_and_count(block, perturbed, positive, negative);
  for (int j = 0; j < n; ++j) {
    // Row j of U is D's entry times the mirrored column j of L, and the diagonal stays D. The
    // block 4, 2, 2, 3 leaves D = 4, 2 and L = 1/2, so the entry above the diagonal becomes 4 x
    // 1/2 = 2, as elimination would give.
    for (int i = j + 1; i < n; ++i) block(j, i) = block(j, j) * block.mirror(block(i, j));
  }
}

template <class T>
void getc2_kernel(int n, T* a, int lda, int* pivots, int* column_pivots, int& perturbed,
                  real_t<T> pivot_threshold, T* matrix_diagonal, const T* block_copy,
                  int diagonal_flag, int& info) {
  // The diagonal comes from `block_copy`, which is packed with leading dimension `n`, not from
  // `a`. With any other flag neither array is touched.
  for (int j = 0; j < n && diagonal_flag == 1; ++j) matrix_diagonal[j] = *at(block_copy, n, j, j);
  // Takes both sign counts, which this kernel has no argument to return.
  int no_signs = 0;
  info = factor_and_count<T>(
      {factor_method::complete_pivots, false, n, a, lda, pivots, column_pivots, pivot_threshold},
      perturbed, no_signs, no_signs);
}

// Exchanges `m` rows of the columns in the order of the pivots, each on the result of those
// before. Pivots 3, 2, 3 exchange the first and third columns once. A negative pivot has no
// meaning here.
template <class T>
void exchange_columns(int m, int n, T* a, int lda, const int* pivots) {
  for (int j = 0; j < n; ++j) {
    const int other = pivots[j] - 1;
    if (other != j) std::swap_ranges(at(a, lda, 0, j), at(a, lda, m, j), at(a, lda, 0, other));
  }
}

template <class T, bool hermitian>
void bklfw_kernel(const char* uplo, int n, int nrhs, const T* a, int lda, const int* pivots, T* b,
                  int ldb, int& info) {
  // So many columns pass through both steps together, in the second cache.
  constexpr int columns_at_a_time = 128;
  // Right-hand sides do not depend on each other, so they can be shared out freely. A share of 300
  // columns goes as 128, 128 and 44.
  core::run_sections(sections_for(nrhs, 0.5 * nrhs * n * n), [&](int index, int sections) {
    const share columns = balanced_share(index, sections, nrhs);
    for (int first = columns.first; first < columns.end(); first += columns_at_a_time) {
      const int count = std::min(columns_at_a_time, columns.end() - first);
      // Both steps finish one strip before the next begins, and their order matters, since the
      // second works on what the first has left in `b`.
      for (const bunch_kaufman_step<T>& step : {bklfw_noscal<T>, bkl_scal<T>}) {
        // Each call has its own, so the sections do not write to a common variable; `info` is set
        // once at the end.
        int always_zero;
        (hermitian ? step.hermitian : step.symmetric)(uplo, &n, &count, a, &lda, pivots,
                                                      at(b, ldb, 0, first), &ldb, &always_zero);
      }
    }
  });
  info = 0;
}

}  // namespace
}  // namespace zeb::direct_solver

// Rows 4 and 7 set entries 3 and 6 of the map to 0 and 1. Other entries keep what an earlier
// target left, so a tail may only contain rows that the current target has.
void zeb_kiv_ldindx_vortane(const int* length, const int* rows, int* row_map) noexcept {
  for (int k = 0; k < *length; ++k) row_map[rows[k] - 1] = k;
}

// The body uses the parameter names that `signature` declares. Positions count from 1, hence the
// subtractions; source and target lie in the same array, and `int_work` becomes the room for
// places.
#define ZEB_EXPORT_UPDATE(signature, T, ...)                                    \
  ZEB_DEFINE_LONG(                                                              \
      signature,                                                                \
      zeb::direct_solver::update_from_tail<T>(                                  \
          {row_index + (*source_row_position - 1), *trail, row_map, int_work},  \
          factor_values + (*source_l_position - 1), *source_ldl, *source_width, \
          factor_values + (*l_position - 1), *height, *width, *last_column, work, __VA_ARGS__))
#define ZEB_EXPORT_KMODJ(name, T)              \
  ZEB_EXPORT_UPDATE(ZEB_KIV_KMODJ(name, T), T, \
                    {.method = zeb::direct_solver::factor_method::cholesky})
#define ZEB_EXPORT_KMODJDL(name, T, hermitian)                                                \
  ZEB_EXPORT_UPDATE(ZEB_KIV_KMODJDL(name, T), T,                                              \
                    zeb::direct_solver::with_d(diagonal_record, pivots, *source_first_column, \
                                               *diagonal_pivoting, hermitian))
// The update asks only whether the method is LU, so naming row pivots does not restrict how the
// descendant was pivoted.
#define ZEB_EXPORT_KMODJU(name, T)                                            \
  ZEB_EXPORT_UPDATE(ZEB_KIV_KMODJU(name, T), T,                               \
                    {.method = zeb::direct_solver::factor_method::row_pivots, \
                     .source_u = u_values + (*source_u_position - 1),         \
                     .ldu = *source_ldu,                                      \
                     .target_u = u_values + (*u_position - 1)})

// The complex `c_kmodj` takes D and is symmetric, though its name lacks the `dl`; `ch_kmodj` is
// Cholesky, and `ch_kmodjdl` the Hermitian form with D.
#define ZEB_EXPORT_PANEL_KERNELS(sp, R, C)                                                 \
  ZEB_EXPORT_KMODJ(zeb_kiv_##sp##kmodj, R)                                                 \
  ZEB_EXPORT_KMODJ(zeb_kiv_##sp##ch_kmodj, C)                                              \
  ZEB_EXPORT_KMODJDL(zeb_kiv_##sp##kmodjdl, R, false)                                      \
  ZEB_EXPORT_KMODJDL(zeb_kiv_##sp##c_kmodj, C, false)                                      \
  ZEB_EXPORT_KMODJDL(zeb_kiv_##sp##ch_kmodjdl, C, true)                                    \
  ZEB_EXPORT_KMODJU(zeb_kiv_##sp##kmodju, R)                                               \
  ZEB_EXPORT_KMODJU(zeb_kiv_##sp##c_kmodju, C)                                             \
  ZEB_DEFINE(zeb_kiv_##sp##dsytf2_vortane, 10, zeb::direct_solver::sytf2_kernel<R, false>) \
  ZEB_DEFINE(zeb_kiv_##sp##zsytf2_vortane, 10, zeb::direct_solver::sytf2_kernel<C, false>) \
  ZEB_DEFINE(zeb_kiv_##sp##zhetf2_vortane, 10, zeb::direct_solver::sytf2_kernel<C, true>)  \
  ZEB_DEFINE(zeb_kiv_##sp##dgetf2_vortane, 12, zeb::direct_solver::getf2_kernel<R>)        \
  ZEB_DEFINE(zeb_kiv_##sp##zgetf2_vortane, 12, zeb::direct_solver::getf2_kernel<C>)        \
  ZEB_DEFINE(zeb_kiv_##sp##dgetc2_vortane, 11, zeb::direct_solver::getc2_kernel<R>)        \
  ZEB_DEFINE(zeb_kiv_##sp##zgetc2_vortane, 11, zeb::direct_solver::getc2_kernel<C>)
// The empty prefix yields the double precision names, `sp_` the single precision ones.
ZEB_EXPORT_PANEL_KERNELS(, double, zeb_complex_double)
ZEB_EXPORT_PANEL_KERNELS(sp_, float, zeb_complex_float)

#define ZEB_EXPORT_EXCHANGES(sp, c, T, R)                                               \
  ZEB_DEFINE(zeb_kiv_##sp##c##lusp_vortane, 5, zeb::direct_solver::exchange_columns<T>) \
  ZEB_DEFINE(zeb_kiv_##sp##c##luspym_vortane, 5, zeb::direct_solver::exchange_columns<T>)
ZEB_KIV_FOR_ALL_PREFIXES(ZEB_EXPORT_EXCHANGES)

#define ZEB_EXPORT_BKLFW(name, T, hermitian) \
  ZEB_DEFINE(name, 9, zeb::direct_solver::bklfw_kernel<T, hermitian>)
ZEB_KIV_FOR_BUNCH_KAUFMAN(ZEB_EXPORT_BKLFW, bklfw)
