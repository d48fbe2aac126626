/// Lines whose rows are all alike: -u[j - 1] + (2 half + c) u[j] - u[j + 1] = f[j], with a half of
/// 0 or 1. They are solved by elimination, but for waves.

#include "poisson/line_bundle.hpp"

namespace zeb::poisson {
namespace {

/// An eliminated row is u[j] = m u[j + 1] + g, with g in the grid. The factors m are found anew for
/// each sweep, from a gap that is kept for each block.
///
/// The gap is half - m. With a half of 1 and a small c the factors are close to 1, and all depends
/// on what is between: it goes from row to row without being rounded beside a 1.
template <class T, int lanes>
class elimination {
 public:
  elimination(const pl_params& block, const sweep& what, share inner, int outer)
      : what_(what),
        u_(block, what, inner, outer),
        e_(edge_of<T>(block, what)),
        may_be_singular_(block.mode0_flag == 1 && inner.first == 0),
        kept_gaps_(static_cast<T*>(block.scratch[0].ptr)),
        half_(block.adds_2_to_diagonals ? 1 : 0),
        c_(__builtin_convertvector(u_.diagonals, numbers)),
        first_gap_(is_neumann_low(what.pair) ? -c_ / 2 : numbers{} + static_cast<T>(half_)) {}

  /// Returns whether all pivots were usable.
  bool solve() {
    what_.pair == pp ? solve_cycles() : solve_between_ends();
    for (int lane = 0; lane < lanes; ++lane) has_failed_ |= zero_pivots_[lane] != 0;
    return !has_failed_;
  }

 private:
  using pack = core::pack<T, lanes>;
  /// One of each line.
  using numbers = decltype(pack::values);
  using mask = decltype(numbers{} == numbers{});

  /// Returns the factor of the row after one with this gap, which becomes that row's own.
  template <int half>
  numbers next_factor(numbers& gap) {
    numbers rest = c_ + gap;
    // A pivot of 0 is replaced by 1.
    const mask is_zero = rest == -half;
    zero_pivots_ |= is_zero;
    rest = is_zero ? numbers{} + (1 - half) : rest;
    const numbers m = 1 / (half + rest);
    gap = half == 1 ? rest * m : -m;
    return m;
  }

  /// Those of the block that begins at row j. The first block begins at row 0 or 1.
  template <class Rows>
  void find_factors(int j, Rows rows, numbers* m) {
    if (j >= first_settled_row_) {
      std::fill_n(m, int{rows}, settled_factor_);
      return;
    }
    T* const kept = kept_gaps_ + j / rows_at_once * lanes;
    gap_ = j < rows_at_once ? first_gap_ : pack::load(kept - lanes).values;
    numbers before = {};
    // With a half that is no constant, small grids took 4 % longer.
    const auto find = [&]<int half>(std::integral_constant<int, half>) {
      for (int row = 0; row < rows; ++row) {
        before = gap_;
        m[row] = next_factor<half>(gap_);
      }
    };
    half_ == 1 ? find(std::integral_constant<int, 1>{}) : find(std::integral_constant<int, 0>{});
    // A shorter block is the last one, and there may be no room.
    if (rows == rows_at_once) pack{gap_}.store(kept);

    // The gaps tend to a limit. Once they move by rounding only, one factor serves all rows.
    const numbers rounding = (gap_ < 0 ? -gap_ : gap_) * std::numeric_limits<T>::epsilon();
    const mask moves = (gap_ - before > rounding) | (before - gap_ > rounding);
    constexpr mask none = {};
    if (std::memcmp(&moves, &none, sizeof none) == 0) {
      first_settled_row_ = j + rows;
      settled_factor_ = m[rows - 1];
    }
  }

  /// Returns the last g.
  numbers eliminate(int first, int end, numbers g) {
    for_each_block_upwards(first, end, [&](int j, auto rows) {
      numbers m[rows_at_once], values[rows_at_once];
      find_factors(j, rows, m);
      u_.load_rows(j, rows, values);
      for (int row = 0; row < rows; ++row) values[row] = g = (g + values[row]) * m[row];
      u_.store_rows(j, rows, values);
    });
    return g;
  }

  void substitute_back(int first, int end, numbers next) {
    for_each_block_downwards(first, end, [&](int j, auto rows) {
      numbers m[rows_at_once], values[rows_at_once];
      find_factors(j, rows, m);
      u_.load_rows(j, rows, values);
      for (int row = rows - 1; row >= 0; --row) next = values[row] = m[row] * next + values[row];
      u_.store_rows(j, rows, values);
    });
  }

  void solve_between_ends() {
    const int first = is_dirichlet_low(what_.pair) ? 1 - e_ : 0;
    const int end = is_dirichlet_high(what_.pair) ? u_.n + e_ : u_.n;
    const numbers g = eliminate(first, end, numbers{});
    substitute_back(first, end, is_neumann_high(what_.pair) ? close_high_end(g) : numbers{});
  }

  /// Half a row at a Neumann end.
  numbers close_high_end(numbers g) {
    const numbers pivot = c_ / 2 + gap_, numerator = g + u_.load(u_.n);
    numbers last = {};
    for (int lane = 0; lane < lanes; ++lane) {
      const bool zero_passes = what_.dimensions == 2 && what_.pair == nn
                                   ? may_be_singular_ && u_.line_in(lane) == 0
                                   : numerator[lane] == 0;
      if (pivot[lane] != 0) {
        last[lane] = numerator[lane] / pivot[lane];
      } else if (!zero_passes) {
        last[lane] = 2 * half_ + c_[lane];
        has_failed_ = true;
      }
    }
    u_.store(last, u_.n);
    return last;
  }

  /// The same rows with indices modulo n. The last unknown is found first; the others then lie
  /// between two ends with its value.
  void solve_cycles() {
    const int last = u_.n - 1;
    const numbers x = find_last_unknown();
    eliminate(0, last, x);
    substitute_back(0, last, x);
    u_.store(x, last);
    u_.store(u_.load(0), u_.n);
  }

  /// Its neighbours are first + (1 - loss) x and g + (1 - loss) x. The loss is summed up by itself,
  /// as the 1 would leave little of a small one.
  numbers find_last_unknown() {
    const numbers sum_of_row = c_ + static_cast<T>(2 * half_ - 2);
    numbers first = {}, g = {}, loss = {}, product = one;
    for_each_block_upwards(0, u_.n - 1, [&](int j, auto rows) {
      numbers m[rows_at_once], values[rows_at_once];
      find_factors(j, rows, m);
      u_.load_rows(j, rows, values);
      for (int row = 0; row < rows; ++row) {
        g = (g + values[row]) * m[row];
        first += product * g;
        product *= m[row];
        loss = (sum_of_row + loss) * m[row];
      }
    });
    const numbers pivot = sum_of_row + 2 * loss, numerator = u_.load(u_.n - 1) + first + g;
    numbers x = {};
    for (int lane = 0; lane < lanes; ++lane) {
      if (pivot[lane] != 0) {
        x[lane] = numerator[lane] / pivot[lane];
      } else if (!may_be_singular_ || u_.line_in(lane) != 0) {
        has_failed_ = true;
      }
    }
    return x;
  }

  const numbers one = numbers{} + 1;

  const sweep what_;
  const line_bundle<T, lanes> u_;
  const int e_;
  const bool may_be_singular_;
  T* const kept_gaps_;
  const int half_;
  const numbers c_;

  /// Before the first row, and of the last one that was eliminated.
  const numbers first_gap_;
  numbers gap_ = first_gap_;
  int first_settled_row_ = std::numeric_limits<int>::max();
  numbers settled_factor_ = {};
  mask zero_pivots_ = {};
  bool has_failed_ = false;
};

/// Whether the solutions of a line without f are waves, or nearly constant or alternating.
/// Elimination could meet a pivot next to 0 though the line is not singular; and a float would not
/// hold how far a diagonal is from -4. Below -4 the solutions grow along the line. Up to a growth
/// of e^12, the double precision of the waves leaves a float its digits.
template <class T>
bool has_waves(const pl_params& block, const sweep& what, int inner, int outer) {
  if (!block.may_have_waves) return false;
  const double n = block.intervals(what.along), c = diagonal_of<T>(block, what, inner, outer);
  return c < 0 && (c + 4) * n * n > (std::is_same_v<T, float> ? -150 : -2);
}

template <class T>
bool solve_by_elimination(const pl_params& block, const sweep& what, share inner, int outer) {
  return core::with_widest_vectors([&](auto bytes) {
    constexpr int lanes = std::min<int>(bytes / sizeof(T), 8);
    return solve_neighbours<elimination, T, lanes>(block, what, inner, outer);
  });
}

/// Lines with waves and lines without are solved apart.
template <class T>
bool solve_runs(const pl_params& block, const sweep& what, share inner, int outer) {
  bool is_solved = true;
  for (int first = inner.first, end; first < inner.end(); first = end) {
    const bool have_waves = has_waves<T>(block, what, first, outer);
    end = first + 1;
    while (end < inner.end() && has_waves<T>(block, what, end, outer) == have_waves) ++end;
    const share run{first, end - first};
    is_solved &= (have_waves ? solve_waves<T> : solve_by_elimination<T>)(block, what, run, outer);
  }
  return is_solved;
}

}  // namespace

template <class T>
bool solve_uniform_lines(const pl_params& block, const sweep& what, int first, int last) {
  if (what.dimensions == 2) return solve_runs<T>(block, what, {first, last - first + 1}, 0);
  const share plane{0, block.intervals(inner_axis(what.along)) + 1};
  bool is_solved = true;
  for (int outer = first; outer <= last; ++outer) {
    is_solved &= solve_runs<T>(block, what, plane, outer);
  }
  return is_solved;
}

template bool solve_uniform_lines<float>(const pl_params&, const sweep&, int, int);
template bool solve_uniform_lines<double>(const pl_params&, const sweep&, int, int);

}  // namespace zeb::poisson
