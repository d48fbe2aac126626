/// Lines whose rows are all alike: -u[j - 1] + (2 half + c) u[j] - u[j + 1] = f[j], with a half of
/// 0 or 1. The steps along one wait for each other, so neighbouring lines are solved together, each
/// in a lane of a vector.

#include "poisson/bodies.hpp"
#include "zeb_core/pack.hpp"
#include "zeb_core/split.hpp"

namespace zeb::poisson {
namespace {

/// Rows that lie whole pages and a few bytes apart make each load look as if it had to wait for the
/// store before, so they are read and written by the block.
constexpr int rows_at_once = 8;

/// Calls body(first row, rows) for each block of the rows [first, end). The number of rows is a
/// constant, except for a last block that is shorter.
template <class Body>
void for_each_block_upwards(int first, int end, Body body) {
  for (; end - first >= rows_at_once; first += rows_at_once) {
    body(first, std::integral_constant<int, rows_at_once>{});
  }
  if (first < end) body(first, end - first);
}

template <class Body>
void for_each_block_downwards(int first, int end, Body body) {
  const int rest = (end - first) % rows_at_once;
  if (rest > 0) body(end -= rest, rest);
  while ((end -= rows_at_once) >= first) body(end, std::integral_constant<int, rows_at_once>{});
}

/// At least lanes / 2 lines, and at most `lanes`. An eliminated row is u[j] = m u[j + 1] + g, with
/// g in the grid. The factors m are found anew for each sweep, from a gap that is kept for each
/// block.
///
/// The gap is half - m. With a half of 1 and a small c the factors are close to 1, and all depends
/// on what is between: it goes from row to row without being rounded beside a 1.
template <class T, int lanes>
class line_bundle {
 public:
  line_bundle(const pl_params& block, const sweep& what, share inner, int outer)
      : what_(what),
        u_(line_of<T>(block, what.along, inner.first, outer)),
        count_(inner.count),
        e_(edge_of<T>(block, what)),
        may_be_singular_(block.mode0_flag == 1 && inner.first == 0),
        kept_gaps_(static_cast<T*>(block.scratch[0].ptr)),
        half_(block.adds_2_to_diagonals ? 1 : 0),
        c_(what.dimensions == 2
               ? load(block.lu2_coef.of<T>() + inner.first)
               : load(block.lu3_coef_xz.of<T>() + inner.first) + block.lu3_coef_y.of<T>()[outer]),
        first_gap_(is_neumann_low(what.pair) ? -c_ / 2 : numbers{} + static_cast<T>(half_)) {}

  /// Returns whether all pivots were usable.
  bool solve() {
    what_.pair == pp ? solve_cycles() : solve_between_ends();
    for (int lane = 0; lane < lanes; ++lane) has_failed_ |= zero_pivots_[lane] != 0;
    return !has_failed_;
  }

 private:
  using pack = core::pack<T, lanes>;
  using half_pack = core::pack<T, lanes / 2>;
  /// One of each line.
  using numbers = decltype(pack::values);
  using mask = decltype(numbers{} == numbers{});

  /// The upper half of the lanes ends with the last line. Lines that are in both halves are
  /// computed twice.
  int line_in(int lane) const { return lane < lanes / 2 ? lane : count_ - lanes + lane; }

  template <int... lane>
  static numbers join(half_pack low, half_pack high, std::integer_sequence<int, lane...>) {
    return __builtin_shufflevector(low.values, high.values, lane...);
  }
  template <int first, int... lane>
  static half_pack half_from(numbers x, std::integer_sequence<int, lane...>) {
    return {__builtin_shufflevector(x, x, first + lane...)};
  }

  numbers load(const T* from) const {
    const T* const upper = from + line_in(lanes / 2);
    if constexpr (lanes == 2) {
      return numbers{*from, *upper};
    } else {
      return join(half_pack::load(from), half_pack::load(upper),
                  std::make_integer_sequence<int, lanes>{});
    }
  }

  void store(numbers x, T* to) const {
    T* const upper = to + line_in(lanes / 2);
    if constexpr (lanes == 2) {
      *to = x[0], *upper = x[1];
    } else {
      constexpr std::make_integer_sequence<int, lanes / 2> lanes_of_half;
      half_from<0>(x, lanes_of_half).store(to);
      half_from<lanes / 2>(x, lanes_of_half).store(upper);
    }
  }

  template <class Rows>
  void load_rows(int j, Rows rows, numbers* values) const {
    for (int row = 0; row < rows; ++row) values[row] = load(&u_[j + row]);
  }
  template <class Rows>
  void store_rows(int j, Rows rows, const numbers* values) const {
    for (int row = 0; row < rows; ++row) store(values[row], &u_[j + row]);
  }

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
      load_rows(j, rows, values);
      for (int row = 0; row < rows; ++row) values[row] = g = (g + values[row]) * m[row];
      store_rows(j, rows, values);
    });
    return g;
  }

  void substitute_back(int first, int end, numbers next) {
    for_each_block_downwards(first, end, [&](int j, auto rows) {
      numbers m[rows_at_once], values[rows_at_once];
      find_factors(j, rows, m);
      load_rows(j, rows, values);
      for (int row = rows - 1; row >= 0; --row) next = values[row] = m[row] * next + values[row];
      store_rows(j, rows, values);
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
    const numbers pivot = c_ / 2 + gap_, numerator = g + load(&u_[u_.n]);
    numbers last = {};
    for (int lane = 0; lane < lanes; ++lane) {
      const bool zero_passes = what_.dimensions == 2 && what_.pair == nn
                                   ? may_be_singular_ && line_in(lane) == 0
                                   : numerator[lane] == 0;
      if (pivot[lane] != 0) {
        last[lane] = numerator[lane] / pivot[lane];
      } else if (!zero_passes) {
        last[lane] = 2 * half_ + c_[lane];
        has_failed_ = true;
      }
    }
    store(last, &u_[u_.n]);
    return last;
  }

  /// The same rows with indices modulo n. The last unknown is found first; the others then lie
  /// between two ends with its value.
  void solve_cycles() {
    const int last = u_.n - 1;
    const numbers x = find_last_unknown();
    eliminate(0, last, x);
    substitute_back(0, last, x);
    store(x, &u_[last]);
    store(load(&u_[0]), &u_[u_.n]);
  }

  /// Its neighbours are first + (1 - loss) x and g + (1 - loss) x. The loss is summed up by itself,
  /// as the 1 would leave little of a small one.
  numbers find_last_unknown() {
    const numbers sum_of_row = c_ + static_cast<T>(2 * half_ - 2);
    numbers first = {}, g = {}, loss = {}, product = one;
    for_each_block_upwards(0, u_.n - 1, [&](int j, auto rows) {
      numbers m[rows_at_once], values[rows_at_once];
      find_factors(j, rows, m);
      load_rows(j, rows, values);
      for (int row = 0; row < rows; ++row) {
        g = (g + values[row]) * m[row];
        first += product * g;
        product *= m[row];
        loss = (sum_of_row + loss) * m[row];
      }
    });
    const numbers pivot = sum_of_row + 2 * loss, numerator = load(&u_[u_.n - 1]) + first + g;
    numbers x = {};
    for (int lane = 0; lane < lanes; ++lane) {
      if (pivot[lane] != 0) {
        x[lane] = numerator[lane] / pivot[lane];
      } else if (!may_be_singular_ || line_in(lane) != 0) {
        has_failed_ = true;
      }
    }
    return x;
  }

  const numbers one = numbers{} + 1;

  const sweep what_;
  const grid_line<T> u_;
  const int count_, e_;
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

/// A vector with more lanes than lines would only take longer over its divisions: for 4 lines in
/// double precision, 8 lanes took twice the time of 4.
template <class T, int lanes>
bool solve_neighbours(const pl_params& block, const sweep& what, share inner, int outer) {
  if constexpr (lanes > 2) {
    if (inner.count <= lanes / 2) return solve_neighbours<T, lanes / 2>(block, what, inner, outer);
  }
  bool is_solved = true;
  const int bundles = blocks_for(inner.count, lanes);
  for (int index = 0; index < bundles; ++index) {
    share own = balanced_share(index, bundles, inner.count);
    own.first += inner.first;
    is_solved &= line_bundle<T, lanes>(block, what, own, outer).solve();
  }
  return is_solved;
}

}  // namespace

template <class T>
bool solve_uniform_lines(const pl_params& block, const sweep& what, int first, int last) {
  return core::with_widest_vectors([&](auto bytes) {
    constexpr int lanes = std::min<int>(bytes / sizeof(T), 8);
    if (what.dimensions == 2) {
      return solve_neighbours<T, lanes>(block, what, {first, last - first + 1}, 0);
    }
    const share plane{0, block.intervals(inner_axis(what.along)) + 1};
    bool is_solved = true;
    for (int outer = first; outer <= last; ++outer) {
      is_solved &= solve_neighbours<T, lanes>(block, what, plane, outer);
    }
    return is_solved;
  });
}

template bool solve_uniform_lines<float>(const pl_params&, const sweep&, int, int);
template bool solve_uniform_lines<double>(const pl_params&, const sweep&, int, int);

}  // namespace zeb::poisson
