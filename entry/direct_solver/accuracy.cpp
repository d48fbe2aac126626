#include "entry/direct_solver/accuracy.hpp"

#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>
#include <limits>

#include "core/parallel.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"
#include "zeb_core/magnitude.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"

namespace zeb::direct_solver {
namespace {

/// Backward errors, in roundings: one that needs no refinement, and one that is an error.
constexpr double good_enough = 8, intolerable = 1000;

/// The same for a single row. Among many rows some have small terms by chance: of a random b, the
/// worst of a million is off by 26 to 91, which would cost a correction.
double good_enough_for_a_row(int rows) { return good_enough + std::sqrt(rows) / 8; }

/// Where x and b are no more than this many roundings of the largest ones, they may be nothing but
/// rounding: zeros come out like that.
constexpr double negligible = 10;

/// After perturbed pivots, a residual must also be this much smaller than its right-hand side: a
/// singular matrix gives a huge x, and with it a small backward error. Where the product with x
/// rounds by more than that, the residual says nothing, and x takes a closer look.
constexpr double least_reduction = 1000;

/// Where values have outgrown the scale factors, x takes a closer look if its product with the
/// matrix rounds by more than this share of b. That of a large network may do so by little.
constexpr double suspicious = 1e-6;

/// In a small system corrections may gain after several in vain, since together they soon span the
/// space. With up to 100 unknowns in units far apart and several replaced pivots, one system in 15
/// came out wrong where the first in vain was the last; with 100 to 260, one in 400.
constexpr int few_rows = 100;

/// A row is all wrong if it is off by more than this share of its terms.
constexpr double all_wrong = 0.001;

template <class T>
constexpr double epsilon = std::numeric_limits<real_t<T>>::epsilon();

/// After replaced pivots corrections go on until each row has half of its digits. Of 1650 recorded
/// steps of optimizers, 46 then keep an x that is off by more than 1e-5, and 142 if they end where
/// no row is all wrong.
template <class T>
bool row_lacks_digits(double error_of_row) {
  return error_of_row > std::sqrt(epsilon<T>);
}

/// The careful modulus is ten times as slow, and needed only where the square leaves the range.
template <class T>
double modulus(T z) {
  if constexpr (is_complex<T>) {
    const double re = z.real(), im = z.imag(), square = re * re + im * im;
    return std::isnormal(square) ? std::sqrt(square) : std::hypot(re, im);
  } else {
    return std::abs(z);
  }
}

/// The largest of size_of(0) to size_of(n - 1), or NaN if one of them is.
template <class Size>
double largest_of(int n, Size size_of) {
  constexpr int lanes = 4;
  double largest[lanes] = {}, sum[lanes] = {};
  const auto take = [&](int lane, double size) {
    largest[lane] = std::max(largest[lane], size);
    sum[lane] += size;
  };
  int i = 0;
  for (; i + lanes <= n; i += lanes) {
    for (int lane = 0; lane < lanes; ++lane) take(lane, size_of(i + lane));
  }
  for (; i < n; ++i) take(0, size_of(i));
  // A NaN escapes the maxima but not the sums.
  const double total = sum[0] + sum[1] + sum[2] + sum[3];
  return std::isnan(total) ? total : *std::max_element(largest, largest + lanes);
}

template <class T>
double maximum_norm(const T* x, const array<double>& weights) {
  return largest_of(weights.size(), [&](int i) { return modulus(x[i]) * weights[i]; });
}

/// How large a residual is beside b, by sizes or by powers, which are sizes times x: the smaller
/// counts. Sizes mislead where equations have different units, and powers where x is next to
/// nothing wherever b is not. Weights would hide what should flow through an open link where others
/// in its row are strong.
template <class T>
double share_of_b(int n, const T* residual, const T* b, const T* x) {
  const auto size = [&](const T* y) { return largest_of(n, [&](int i) { return modulus(y[i]); }); };
  const double size_of_b = size(b);
  // Beside b, since huge sizes have powers beyond the range.
  const auto power = [&](const T* y) {
    return largest_of(n, [&](int i) { return modulus(y[i]) / size_of_b * modulus(x[i]); });
  };
  return std::fmin(size(residual) / size_of_b, power(residual) / power(b));
}

/// Calls body(column, value) for the entries of a row that count, with indices from 0.
template <class T, class Body>
void for_each_in_row(const solver_state<T>& state, const T* values, int row, Body body) {
  const matrix_pattern& pattern = state.pattern;
  const int size = state.block_size, in_block = row % size;
  const int first = pattern.ia[row / size] - 1, end = pattern.ia[row / size + 1] - 1;
  if (size == 1) {
    for (int e = first; e < end; ++e) body(pattern.ja[e] - 1, values[e]);
    return;
  }
  const int row_stride = state.block_orientation == 1 ? size : 1, column_stride = size / row_stride;
  for (int e = first; e < end; ++e) {
    const T* const block = values + offset{e} * size * size + offset{in_block} * row_stride;
    for (int j = 0; j < size; ++j) {
      const int column = (pattern.ja[e] - 1) * size + j;
      if (is_unsymmetric(state.type) || row <= column) body(column, block[j * column_stride]);
    }
  }
}

/// The sums of |a| and of |a| |x| over a row of op(A), for so many columns x.
template <int columns>
struct row_sums {
  double entries = 0;
  std::array<double, columns> terms = {};

  void add(double entry, const std::array<double, columns>& x) {
    entries += entry;
    for (int k = 0; k < columns; ++k) terms[k] += entry * x[k];
  }

  row_sums& operator+=(const row_sums& other) {
    entries += other.entries;
    for (int k = 0; k < columns; ++k) terms[k] += other.terms[k];
    return *this;
  }
};

/// The sums of all rows, from one pass over the matrix for up to `width` columns. `lengths` gets
/// the rows' numbers of entries, if it has room.
template <int width, class T>
array<row_sums<width>> add_up_rows(solver_call<T>& call, const T* columns, int count,
                                   const array<int>& lengths = {}) {
  constexpr int least_rows = 20000;
  const solver_state<T>& state = call.state;
  const int n = state.nrows;
  // Side by side, so that an entry finds those of its row together.
  using sizes = std::array<double, width>;
  array<sizes> x(n, sizes{});
  for (int k = 0; k < count; ++k) {
    const T* const column = at(columns, n, 0, k);
    for (int i = 0; i < n; ++i) x[i][k] = cabs1(column[i]);
  }

  const T* const values = call.values();
  const bool is_triangle = !is_unsymmetric(state.type), transposed = call.solving.system != 0;
  const bool counts_for_row = is_triangle || !transposed,
             counts_for_column = is_triangle || transposed, counts = !lengths.empty();
  array<row_sums<width>> sums(n, row_sums<width>{});
  const auto add_rows = [&](share rows) {
    for (int i = rows.first; i < rows.end(); ++i) {
      row_sums<width> sum;
      int length = 0;
      for_each_in_row(state, values, i, [&](int j, T value) {
        const double size = modulus(value);
        if (counts_for_column && !(is_triangle && i == j)) {
          sums[j].add(size, x[i]);
          if (counts) ++lengths[j];
        }
        sum.add(size, x[j]);
        ++length;
      });
      if (!counts_for_row) continue;
      sums[i] += sum;
      if (counts) lengths[i] += length;
    }
  };
  // Columns get their entries from all rows, so these cannot be shared out.
  const int sections = counts_for_column ? 1 : std::min(call.threads, n / least_rows);
  core::run_sections(sections,
                     [&](int index, int shares) { add_rows(balanced_share(index, shares, n)); });
  return sums;
}

}  // namespace

template <class T>
void multiply_by_matrix(solver_call<T>& call, const T* x, T* y) {
  const solver_state<T>& state = call.state;
  const int options[3] = {};
  amuxy(state.control[control_entry::transpose], state.nrows / state.block_size, call.nrhs,
        state.type, state.block_orientation, options, state.pattern.ia.data(),
        state.pattern.ja.data(), call.values(), x, y, nullptr, state.block_size);
}

template <class T>
array<double> sizes_of_terms(solver_call<T>& call, const T* x) {
  const array<row_sums<1>> sums = add_up_rows<1>(call, x, 1);
  array<double> terms(sums.size());
  for (std::size_t i = 0; i < sums.size(); ++i) terms[i] = sums[i].terms[0];
  return terms;
}

template <class T>
accuracy<T>::accuracy(solver_call<T>& call, double tolerance)
    : call_(call),
      tolerance_(tolerance),
      looks_at_rows_(call.solving.most_steps > 0 || call.solving.cgs_digits > 0),
      residual_(elements(call.state.nrows, call.nrhs)),
      columns_(measure()) {
  report();
}

template <class T>
accuracy<T>::accuracy(solver_call<T>& call, const accuracy& whole, const array<int>& columns)
    : call_(call),
      tolerance_(whole.tolerance_),
      looks_at_rows_(whole.looks_at_rows_),
      weights_(std::span<const double>(whole.weights_)),
      residual_(elements(call.state.nrows, call.nrhs)),
      columns_(call.nrhs) {
  const int n = call.state.nrows;
  for (int k = 0; k < call.nrhs; ++k) {
    std::copy_n(at(whole.residual(), n, 0, columns[k]), n, at(residual(), n, 0, k));
    columns_[k] = whole.columns_[columns[k]];
  }
}

template <class T>
void accuracy<T>::save_best(T* best) const {
  const int n = call_.state.nrows;
  for (int j = 0; j < call_.nrhs; ++j) {
    if (columns_[j].is_in_x) std::copy_n(at(call_.x, n, 0, j), n, at(best, n, 0, j));
  }
}

template <class T>
void accuracy<T>::restore_best(const T* best) const {
  const int n = call_.state.nrows;
  for (int j = 0; j < call_.nrhs; ++j) {
    if (!columns_[j].is_in_x) std::copy_n(at(best, n, 0, j), n, at(call_.x, n, 0, j));
  }
}

template <class T>
bool accuracy<T>::measure_gain(const correction_limits& most) {
  const array<column_record> now = measure();
  const auto is_good = [&](const column_record& x) {
    return x.error <= good_enough * epsilon<T> && is_tolerable(x);
  };
  for (int j = 0; j < call_.nrhs; ++j) {
    column_record& best = columns_[j];
    if (is_finished(best, most)) {
      best.is_in_x = false;
      continue;
    }
    // While x as a whole is off, some row may stay all wrong however much the others gain.
    const bool by_rows = is_good(best);
    const double before = by_rows ? best.error_by_rows : best.residual;
    double after = by_rows ? now[j].error_by_rows : now[j].residual;
    if (by_rows && !is_good(now[j])) after = INFINITY;

    const double enough = is_inexact(best) ? most.most_left : 0.5;
    // Where a replaced pivot has moved x, its row may gain long before the residual does.
    const bool row_gains = is_inexact(best) && is_tolerable(best) &&
                           now[j].error_by_rows <= enough * best.error_by_rows;
    const int idle_steps = row_gains || after <= enough * before ? 0 : best.idle_steps + 1;
    const bool is_better = after < before;
    if (is_better) best = now[j];
    best.is_in_x = is_better;
    best.idle_steps = idle_steps;
  }
  report();
  return std::ranges::any_of(columns_, &column_record::is_in_x);
}

template <class T>
void accuracy<T>::measure_and_forget() {
  array<column_record> now = measure();
  for (int j = 0; j < call_.nrhs; ++j) now[j].has_digits = columns_[j].has_digits;
  columns_ = std::move(now);
  report();
}

template <class T>
bool accuracy<T>::note_deviation(int column, double deviation, double enough) {
  column_record& record = columns_[column];
  record.has_digits |= deviation <= tolerance_;
  return is_right_to_rounding(record) ||
         (deviation <= enough && record.error_by_rows <= tolerance_);
}

template <class T>
auto accuracy<T>::measure() -> array<column_record> {
  constexpr int least_values = 20000, most_in_pass = 8;
  multiply_by_matrix(call_, call_.x, residual_.data());
  const int nrhs = call_.nrhs,
            threads = residual_.size() < least_values ? 1 : std::min(call_.threads, nrhs),
            passes = std::max(threads, blocks_for(nrhs, most_in_pass));
  array<column_record> records(nrhs);
  const auto measure_in_pass = [&](int pass) {
    const share columns = balanced_share(pass, passes, nrhs);
    column_record* const first = &records[columns.first];
    if (columns.count == 1) return measure_columns<1>(columns, first);
    columns.count <= 4 ? measure_columns<4>(columns, first)
                       : measure_columns<most_in_pass>(columns, first);
  };
  const int done = weights_ ? 0 : 1;
  if (done > 0) measure_in_pass(0);  // It brings the weights.
  refusal_relay relay;
  core::share_out_pieces(threads, passes - done,
                         [&](int piece) { relay.guard([&] { measure_in_pass(done + piece); }); });
  relay.pass_on();
  return records;
}

template <class T>
template <int width>
void accuracy<T>::measure_columns(share columns, column_record* records) {
  const int n = call_.state.nrows;
  const bool counts = !weights_ && call_.state.may_have_long_rows[call_.solving.system != 0];
  const array<int> lengths(counts ? n : 0, 0);
  const array<row_sums<width>> sums =
      add_up_rows<width>(call_, at(call_.x, n, 0, columns.first), columns.count, lengths);
  if (!weights_) weigh_rows([&](int i) { return sums[i].entries; }, lengths);

  for (int k = 0; k < columns.count; ++k) {
    const T* const b = at(call_.b, n, 0, columns.first + k);
    T* const r = at(residual_.data(), n, 0, columns.first + k);
    for (int i = 0; i < n; ++i) r[i] -= b[i];

    column_record& column = records[k];
    column.rhs = maximum_norm(b, weights_);
    column.residual = maximum_norm(r, weights_);
    if (column.residual == 0) continue;
    const auto part = [&](int i) { return sums[i].terms[k] + modulus(b[i]); };
    const double scale = largest_of(n, [&](int i) { return part(i) * weights_[i]; });
    column.error = column.error_by_rows = column.residual / scale;
    if (call_.solving.cgs_digits > 0)
      column.left_of_b = share_of_b(n, r, b, at(call_.x, n, 0, columns.first + k));
    const bool has_outgrown = call_.factor().has_outgrown_scale;
    if (has_outgrown || call_.factor().perturbed > 0) {
      const double most = (has_outgrown ? suspicious : 1 / least_reduction) / epsilon<T>;
      column.drowns_b =
          scale > most * column.rhs ||
          largest_of(n, part) > most * largest_of(n, [&](int i) { return modulus(b[i]); });
    }
    if (!looks_at_rows_) continue;
    const double least_part = negligible * epsilon<T> * scale;
    column.error_by_rows = largest_of(n, [&](int i) {
      const double row = sums[i].entries, own = row > 0 ? part(i) : 0;
      return modulus(r[i]) * weights_[i] * (own > least_part * row ? row / own : 1 / scale);
    });
  }
}

/// A weight is one over the sum of the row. The rounding grows with the entries of a row, so a long
/// one weighs less. A row of zeros weighs as much as the heaviest: no x makes up for what b has
/// there.
template <class T>
template <class Sum>
void accuracy<T>::weigh_rows(Sum sum_of, const array<int>& lengths) {
  const int n = call_.state.nrows;
  weights_ = array<double>(n);
  bool has_zeros = false;
  for (int i = 0; i < n; ++i) {
    const double length = lengths.empty() ? 1 : std::max(1.0, lengths[i] / intolerable);
    weights_[i] = 1 / std::max(sum_of(i) * length, DBL_MIN);
    has_zeros |= sum_of(i) == 0;
  }
  if (has_zeros) {
    const double largest = largest_of(n, [&](int i) { return sum_of(i) > 0 ? weights_[i] : 0; });
    for (int i = 0; i < n; ++i) {
      if (sum_of(i) == 0) weights_[i] = largest > 0 ? largest : 1;
    }
  }
  call_.state.may_have_long_rows[call_.solving.system != 0] =
      std::ranges::any_of(lengths, [](int length) { return length > intolerable; });
}

template <class T>
double accuracy<T>::size_of_terms(const T* x) const {
  const array<double> terms = sizes_of_terms(call_, x);
  double squares = 0;
  for (std::size_t i = 0; i < terms.size(); ++i) squares += std::pow(terms[i] * weights_[i], 2);
  return std::sqrt(squares);
}

template <class T>
void accuracy<T>::report() const {
  double& worst = call_.state.report.backward_error = 0;
  for (const column_record& column : columns_) worst = larger(worst, column.error);
}

template <class T>
bool accuracy<T>::is_right_to_rounding(const column_record& column) const {
  return column.error <= good_enough * epsilon<T> &&
         column.error_by_rows <= good_enough_for_a_row(call_.state.nrows) * epsilon<T>;
}

/// No correction mends a NaN.
template <class T>
bool accuracy<T>::is_finished(const column_record& column, const correction_limits& most) const {
  return is_right_to_rounding(column) || std::isnan(column.error) ||
         column.idle_steps >= (may_gain_later(column, most) ? most.idle_steps : 1);
}

template <class T>
template <class Predicate>
array<int> accuracy<T>::columns_where(Predicate holds) const {
  array<int> columns;
  for (int j = 0; j < call_.nrhs; ++j) {
    if (holds(columns_[j])) columns.push_back(j);
  }
  return columns;
}

template <class T>
array<int> accuracy<T>::unfinished_columns(const correction_limits& most) const {
  return columns_where([&](const column_record& column) { return !is_finished(column, most); });
}

template <class T>
array<int> accuracy<T>::inexact_columns() const {
  return columns_where([&](const column_record& column) { return is_inexact(column); });
}

template <class T>
void accuracy<T>::take_over(const accuracy& part, const array<int>& columns) {
  for (std::size_t k = 0; k < columns.size(); ++k) columns_[columns[k]] = part.columns_[k];
  report();
}

/// Where CGS has not found the digits that it was asked for, x must be right to rounding.
template <class T>
bool accuracy<T>::is_tolerable(const column_record& column) const {
  const bool is_perturbed = call_.factor().perturbed > 0,
             lacks_digits = call_.solving.cgs_digits > 0 && !column.has_digits;
  const double most =
      lacks_digits ? good_enough * epsilon<T> : std::max(intolerable * epsilon<T>, tolerance_);
  return column.error <= most &&
         (!is_perturbed || column.residual <= column.rhs * std::max(1 / least_reduction, most));
}

/// Corrections of a sound system end near rounding. Those of a singular one may end sooner, and
/// leave what no x makes up for.
template <class T>
bool accuracy<T>::may_be_unsolvable(const column_record& column) const {
  return call_.factor().has_outgrown_scale &&
         column.error > std::max(good_enough * epsilon<T>, tolerance_) &&
         column.residual > column.rhs / least_reduction;
}

/// Replaced pivots may have moved x by far more than its error shows.
template <class T>
bool accuracy<T>::is_inexact(const column_record& column) const {
  return !is_tolerable(column) ||
         (call_.factor().perturbed > 0 &&
          (column.error > good_enough * epsilon<T> || row_lacks_digits<T>(column.error_by_rows)));
}

/// Where the matrix is singular, b may have a part that no x makes up for, and all corrections of a
/// tolerable x are in vain. But after replaced pivots, joint ones may mend only late a row that is
/// small beside the others.
template <class T>
bool accuracy<T>::may_gain_later(const column_record& column, const correction_limits& most) const {
  return is_inexact(column) && (!is_tolerable(column) || call_.state.nrows <= few_rows ||
                                (most.are_joint && row_lacks_digits<T>(column.error_by_rows)));
}

template <class T>
int accuracy<T>::verdict() const {
  const bool is_good = std::ranges::all_of(columns_, [&](const column_record& column) {
    return is_tolerable(column) && !may_be_unsolvable(column);
  });
  return is_good ? ZEB_KIV_SUCCESS : ZEB_KIV_INACCURATE;
}

/// CGS sees to the rows itself. Without GMRES, a row whose terms are no larger than a tolerable
/// error tells nothing: the held end of a spring may be off by 1e-14 of the other's way.
template <class T>
bool accuracy<T>::has_wrong_row() const {
  const bool has_gmres = call_.solving.most_steps >= least_steps_for_gmres;
  const double least_part = has_gmres ? 0 : intolerable * epsilon<T>;
  return call_.factor().perturbed > 0 && call_.solving.cgs_digits == 0 &&
         std::ranges::any_of(columns_, [&](const column_record& column) {
           return column.error_by_rows > all_wrong &&
                  column.error > least_part * column.error_by_rows;
         });
}

template <class T>
array<int> accuracy<T>::drowned_columns() const {
  return columns_where([](const column_record& column) { return column.drowns_b; });
}

template <class T>
bool accuracy<T>::tests_factor() const {
  return std::ranges::any_of(columns_, [](const column_record& column) { return column.rhs > 0; });
}

#define ZEB_INSTANTIATE(p, T, R)                                   \
  template class accuracy<T>;                                      \
  template void multiply_by_matrix(solver_call<T>&, const T*, T*); \
  template array<double> sizes_of_terms(solver_call<T>&, const T*);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
