/// Every preparation fills a draft of an execution record. Only a draft without defects is merged
/// into the record that executors and derived records may already point at.

#include "sparse/handle/diagonal.hpp"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "common/region.hpp"
#include "sparse/handle/compressed.hpp"
#include "zeb/lapack.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/magnitude.hpp"

namespace zeb::sparse {
namespace {

// Sums over the rows. prepare_by turns a nonzero one of any kind into `invalid`.
struct defects {
  int missing = 0, zero = 0, singular = 0;
};

/// The position of the first diagonal entry of a row, wherever it stands, or -1.
int find_diagonal(row_pattern a, int row) {
  // The scan goes on past larger columns, because the rows need not be sorted.
  for (int k = a.begin(row), end = a.end(row); k < end; ++k) {
    if (a.column(k) == row) return k;
  }
  return -1;
}

/// Cuts every row at its first entry that is not left of the diagonal. `diag_pos` may be null.
void diag_search(const sparse_storage_record& a, int* diag_pos, int* lower_end, int* upper_start) {
  run_loop(a.rows, 1, [&](int first_row, int end_row) {
    const row_pattern rows = a.pattern();
    for (int row = first_row; row < end_row; ++row) {
      const int end = rows.end(row);
      int k = rows.begin(row);
      while (k < end && rows.column(k) < row) ++k;
      // A row 2 with columns 0, 2 and 5 from position 10 on gives lower_end 11, upper_start 12 and
      // diag_pos 11. With columns 0 and 5 alone both cuts are 11 and diag_pos is -1.
      const bool found = k < end && rows.column(k) == row;
      lower_end[row] = k;
      upper_start[row] = k + found;
      if (diag_pos != nullptr) diag_pos[row] = found ? k : -1;
    }
  });
}

/// Fills `diag_pos`, and calls take(row, position, counts) for every diagonal entry that is stored.
template <class Take>
defects for_each_diagonal_entry(const sparse_storage_record& a, int* diag_pos, Take take) {
  std::atomic<int> missing = 0, zero = 0, singular = 0;
  run_loop(a.rows, 1, [&](int first_row, int end_row) {
    const row_pattern rows = a.pattern();
    defects counts;
    for (int row = first_row; row < end_row; ++row) {
      const int position = diag_pos[row] = find_diagonal(rows, row);
      if (position < 0) {
        ++counts.missing;
      } else {
        // Calls for different rows may overlap in time, so `take` may write only to what belongs
        // to its row and to the `counts` it is given.
        take(row, position, counts);
      }
    }
    // The shared totals are touched once for each part of the loop, not for each row.
    missing += counts.missing;
    zero += counts.zero;
    singular += counts.singular;
  });
  return {missing, zero, singular};
}

defects find_positions(const sparse_storage_record& a, int* diag_pos) {
  return for_each_diagonal_entry(a, diag_pos, [](int, int, defects&) {});
}

// `d` must not be zero; invert_diagonal_of keeps zeros away.
template <class T>
T reciprocal(T d) {
  if constexpr (is_complex<T>) {
    const auto norm = [](T z) { return z.real() * z.real() + z.imag() * z.imag(); };
    // 3 + 4i has norm 25 and gives 0.12 - 0.16i. An infinite, zero or subnormal norm would spoil
    // the quotient.
    if (std::isnormal(norm(d))) return conjugate(d) / norm(d);
    // The squares have left the range of the type, though the result need not.
    const auto scale = std::max(std::abs(d.real()), std::abs(d.imag()));
    // In single precision the norm of 1e30 + 1e30i is infinite. Divided by the scale 1e30 the
    // number is 1 + i with norm 2, which gives 0.5 - 0.5i and, after the last division, 5e-31 -
    // 5e-31i.
    const T scaled = d / scale;
    return conjugate(scaled) / norm(scaled) / scale;
  } else {
    return 1 / d;
  }
}

template <class Predicate>
bool holds_for_all_rows(const sparse_storage_record& a, Predicate holds) {
  // It only goes from true to false, so relaxed stores from several threads suffice. A matrix
  // without rows gives true.
  std::atomic<bool> result = true;
  run_loop(a.rows, 1, [&](int first_row, int end_row) {
    for (int row = first_row; row < end_row; ++row) {
      if (!holds(row)) result.store(false, std::memory_order_relaxed);
    }
  });
  return result;
}

/// Returns the number of zeros on the diagonal of the block.
template <class T>
int invert_diagonal_of(const T* block, std::ptrdiff_t size, T* inverse) {
  int zeros = 0;
  for (std::ptrdiff_t j = 0; j < size; ++j) {
    // The diagonal has the same offsets in row-major and column-major blocks, so no layout is
    // needed.
    const T d = block[j * size + j];
    zeros += d == T{0};
    // A zero element gets a zero instead of an infinity, and its count makes prepare_by drop the
    // draft.
    inverse[j] = d == T{0} ? T{0} : reciprocal(d);
  }
  return zeros;
}

/// Returns whether the block is regular.
template <class T>
bool factor_block(const T* block, int size, sparse_block_layout layout, T* lu, int* pivots) {
  // getrf works in place on column-major blocks, so it gets a copy, transposed if the layout is
  // row-major. The matrix keeps its values.
  if (layout == sparse_block_layout::row_major) {
    transpose_block<false>(size, block, lu);
  } else {
    std::copy_n(block, std::ptrdiff_t{size} * size, lu);
  }
  int info = 0;
  layer::getrf(size, size, lu, size, pivots, &info);
  return info == 0;
}

/// Whether a solve divides by whole diagonal blocks.
bool takes_whole_blocks(const sparse_storage_record& a, int type) {
  return a.block_size > 1 &&
         (type == matrix_type::block_triangular || type == matrix_type::block_diagonal);
}

/// Copies the diagonal entries, and inverts their diagonal elements or factors them.
template <class T>
defects diag_lu(const sparse_storage_record& a, bool factors, sparse_exec_record& draft) {
  const std::ptrdiff_t size = a.block_size, area = a.block_area();
  draft.diag_pos = record_array<int>(a.rows);
  draft.diag_values = record_array<T>(a.rows * area).release();
  if (factors) {
    draft.block_lu = record_array<T>(a.rows * area).release();
    draft.block_pivots = record_array<int>(a.rows * size).release();
  } else {
    draft.diag_inverse = record_array<T>(a.rows * size).release();
  }

  // Slices are addressed by row and not by position, so a row without a diagonal entry leaves its
  // slice unfilled. Its count in `missing` keeps such a draft from being merged.
  const auto take = [&](int row, int position, defects& counts) {
    const T* const block = a.values.as<T>() + position * area;
    std::copy_n(block, area, draft.diag_values.as<T>() + row * area);
    if (factors) {
      counts.singular +=
          !factor_block(block, a.block_size, a.block_layout, draft.block_lu.as<T>() + row * area,
                        draft.block_pivots + row * size);
    } else {
      counts.zero += invert_diagonal_of(block, size, draft.diag_inverse.as<T>() + row * size);
    }
  };
  return for_each_diagonal_entry(a, draft.diag_pos.data(), take);
}

/// The record takes the arrays that it lacks.
void merge_into(sparse_exec_record& exec, sparse_exec_record& draft) {
  // An array that the record already has stays, with its address; the draft then frees its own
  // when prepare_by returns.
  const auto take = [&](auto sparse_exec_record::*field) {
    if (!(exec.*field)) std::swap(exec.*field, draft.*field);
  };
  // The search for a unit diagonal may have missed entries of unsorted rows that this one found.
  if (exec.diag_pos && !draft.lower_end)
    std::copy(draft.diag_pos.begin(), draft.diag_pos.end(), exec.diag_pos.begin());
  take(&sparse_exec_record::diag_pos);
  take(&sparse_exec_record::lower_end);
  take(&sparse_exec_record::upper_start);
  take(&sparse_exec_record::diag_values);
  take(&sparse_exec_record::diag_inverse);
  take(&sparse_exec_record::block_lu);
  take(&sparse_exec_record::block_pivots);
  exec.prepared = true;
}

/// Runs fill(draft), which returns the defects that it met.
template <class Fill>
int prepare_by(sparse_exec_record& exec, Fill fill) {
  // If `fill` throws or reports a defect, the draft ends here and `exec` has not been touched.
  sparse_exec_record draft;
  const defects found = fill(draft);
  if (found.missing > 0 || found.zero > 0 || found.singular > 0) return status::invalid;
  merge_into(exec, draft);
  return status::ok;
}

// Reads no value and reports no defect, since a unit diagonal need not be stored. In an unsorted
// row, a diagonal entry behind a larger column gets -1.
int prepare_unit(const sparse_storage_record& a, sparse_exec_record& exec) {
  if (exec.diag_pos && exec.lower_end && exec.upper_start) return status::ok;
  return prepare_by(exec, [&](sparse_exec_record& draft) {
    for (array<int>* positions : {&draft.lower_end, &draft.upper_start, &draft.diag_pos})
      *positions = record_array<int>(a.rows);
    diag_search(a, draft.diag_pos.data(), draft.lower_end.data(), draft.upper_start.data());
    return defects{};
  });
}

/// All that the two forms of preparation share; prepare_non_unit(exec) may throw.
template <class Prepare>
int prepare(sparse_storage_record& a, sparse_matrix_descr descr, Prepare prepare_non_unit) {
  const int result = unless_refused(status::no_memory, [&] {
    if (descr.type < matrix_type::symmetric || descr.type > matrix_type::block_diagonal)
      return status::unsupported;
    sparse_exec_record* const exec = ensure_record(a.exec_record);
    if (exec == nullptr) return status::no_memory;
    return descr.diag == diag_type::non_unit ? prepare_non_unit(*exec) : prepare_unit(a, *exec);
  });
  // ensure_record may have made an empty record for a preparation that then failed. After an
  // earlier success `prepared` is set, and the record stays.
  if (a.exec_record && !a.exec_record->prepared) a.exec_record.reset();
  return result;
}

}  // namespace

template <class T>
int diag_prepare(sparse_storage_record& a, sparse_matrix_descr descr) noexcept {
  return prepare(a, descr, [&](sparse_exec_record& exec) {
    const bool factors = takes_whole_blocks(a, descr.type);
    // Tested before the values, so a record that is ready does not need them. One record may come
    // to hold the arrays of both cases.
    if (factors ? exec.block_lu : exec.diag_inverse) return status::ok;
    if (!a.values) return status::unsupported;
    return prepare_by(exec, [&](auto& draft) { return diag_lu<T>(a, factors, draft); });
  });
}

template <class T>
bool has_accurate_reciprocals(const sparse_storage_record& a) noexcept {
  const T* const inverse = a.exec_record->diag_inverse.as<T>();
  // Needs diag_inverse with one element per row, as diag_prepare leaves it for blocks of 1. A
  // zero, subnormal, infinite or NaN magnitude makes the answer false.
  return holds_for_all_rows(a, [=](int row) { return std::isnormal(cabs1(inverse[row])); });
}

template <class T>
bool has_scalable_rows(const sparse_storage_record& a) noexcept {
  const row_pattern rows = a.pattern();
  const T* const values = a.values.as<T>();
  const T* const inverse = a.exec_record->diag_inverse.as<T>();
  return holds_for_all_rows(a, [=](int row) {
    bool finite = true;
    for (int e = rows.begin(row); e < rows.end(row); ++e) {
      // A normal reciprocal is not enough: in single precision a diagonal of 1e-20 has the
      // reciprocal 1e20, and an entry of 1e30 times that is infinite.
      finite &= is_finite(values[e] * inverse[row]);
    }
    return finite;
  });
}

#define ZEB_INSTANTIATE_DIAGONAL(p, T, R)                                             \
  template int diag_prepare<T>(sparse_storage_record&, sparse_matrix_descr) noexcept; \
  template bool has_accurate_reciprocals<T>(const sparse_storage_record&) noexcept;   \
  template bool has_scalable_rows<T>(const sparse_storage_record&) noexcept;
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE_DIAGONAL)

int diag_prepare_positions(sparse_storage_record& a, sparse_matrix_descr descr) noexcept {
  return prepare(a, descr, [&](sparse_exec_record& exec) {
    return prepare_by(exec, [&](sparse_exec_record& draft) {
      // Searched again even if the record has positions, because those of a unit diagonal may
      // contain -1, which is a defect here.
      draft.diag_pos = record_array<int>(a.rows);
      return find_positions(a, draft.diag_pos.data());
    });
  });
}

bool has_repeated_diagonal(const sparse_storage_record& a) noexcept {
  const row_pattern rows = a.pattern();
  return !holds_for_all_rows(a, [=](int row) {
    const int* const first = rows.indices + rows.begin(row);
    // The whole row is counted, since a repeat may stand anywhere in an unsorted row.
    return std::count(first, first + rows.length(row), row + rows.base) <= 1;
  });
}

void refresh_diagonal_positions(sparse_storage_record& a) noexcept {
  const sparse_exec_record* const exec = a.exec_record.get();
  if (exec == nullptr) return;
  if (exec->diag_pos) find_positions(a, exec->diag_pos.data());
  // prepare_unit brings lower_end and upper_start together, so testing one covers both. The null
  // keeps this shorter search from overwriting the positions found above.
  if (exec->lower_end) diag_search(a, nullptr, exec->lower_end.data(), exec->upper_start.data());
}

}  // namespace zeb::sparse
