/// Lines whose rows are all alike: -u[j - 1] + c u[j] - u[j + 1] = f[j]. The steps along one wait
/// for each other, so neighbouring lines are solved together, each in a lane of a vector.

#include "poisson/bodies.hpp"
#include "zeb_core/pack.hpp"
#include "zeb_core/split.hpp"

namespace zeb::poisson {
namespace {

/// Rows that lie whole pages and a few bytes apart make each load look as if it had to wait for the
/// store before, so they are read and written by the block.
constexpr int rows_at_once = 8;

/// Calls body(index, first row, rows) for each block of the rows [first, end). The number of rows
/// is a constant, except for a last block that is shorter.
template <class Body>
void for_each_block_upwards(int first, int end, Body body) {
  int index = 0;
  for (; end - first >= rows_at_once; ++index, first += rows_at_once) {
    body(index, first, std::integral_constant<int, rows_at_once>{});
  }
  if (first < end) body(index, first, end - first);
}

template <class Body>
void for_each_block_downwards(int first, int end, Body body) {
  int index = (end - first) / rows_at_once;
  const int rest = (end - first) % rows_at_once;
  if (rest > 0) body(index, end - rest, rest);
  while (--index >= 0) {
    body(index, first + index * rows_at_once, std::integral_constant<int, rows_at_once>{});
  }
}

/// At least lanes / 2 lines, and at most `lanes`. An eliminated row is u[j] = m u[j + 1] + g, with
/// g in the grid. The factors m are found anew for each sweep, from one that is kept for each
/// block.
template <class T, int lanes>
class line_bundle {
 public:
  line_bundle(const pl_params& block, const sweep& what, share inner, int outer)
      : what_(what),
        u_(line_of<T>(block, what.along, inner.first, outer)),
        count_(inner.count),
        e_(edge_of<T>(block, what)),
        may_be_singular_(block.mode0_flag == 1 && inner.first == 0),
        kept_factors_(static_cast<T*>(block.scratch[what.pair == pp ? 2 : 0].ptr)),
        kept_products_(static_cast<T*>(block.scratch[3].ptr)),
        c_(what.dimensions == 2
               ? load(block.lu2_coef.of<T>() + inner.first)
               : load(block.lu3_coef_xz.of<T>() + inner.first) + block.lu3_coef_y.of<T>()[outer]) {}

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

  /// With pivots of 0 replaced by 1.
  numbers inverse(numbers pivot, mask is_zero) {
    zero_pivots_ |= is_zero;
    return 1 / (is_zero ? one : pivot);
  }

  numbers factor_after(numbers m) { return inverse(c_ - m, c_ == m); }

  /// The factors tend to a limit and soon stay the same to the last bit: from there on one division
  /// serves a block.
  template <class Rows>
  void find_factors(numbers before, Rows rows, numbers* m) {
    m[0] = factor_after(before);
    const bool is_settled = std::memcmp(&m[0], &before, sizeof before) == 0;
    for (int row = 1; row < rows; ++row) m[row] = is_settled ? before : factor_after(m[row - 1]);
  }

  /// What was kept after the block before, or the first number of all.
  static numbers before_block(int index, const T* kept, numbers first) {
    return index == 0 ? first : pack::load(kept + (index - 1) * lanes).values;
  }

  void eliminate(int first, int end) {
    first_m_ = m_;
    for_each_block_upwards(first, end, [&](int index, int j, auto rows) {
      numbers m[rows_at_once], values[rows_at_once];
      find_factors(m_, rows, m);
      load_rows(j, rows, values);
      for (int row = 0; row < rows; ++row) values[row] = g_ = (g_ + values[row]) * m[row];
      store_rows(j, rows, values);
      m_ = m[rows - 1];
      // A shorter block is the last one, and there may be no room.
      if (rows == rows_at_once) pack{m_}.store(kept_factors_ + index * lanes);
      if (what_.pair != pp) return;
      for (int row = 0; row < rows; ++row) product_ *= m[row];
      if (rows == rows_at_once) pack{product_}.store(kept_products_ + index * lanes);
    });
  }

  void solve_between_ends() {
    const bool is_low_unknown = is_neumann_low(what_.pair);
    const int first = is_dirichlet_low(what_.pair) ? 1 - e_ : 1;
    const int end = is_dirichlet_high(what_.pair) ? u_.n + e_ : u_.n;
    if (is_low_unknown) {
      m_ = inverse(c_ / 2, c_ == 0);
      store(g_ = load(&u_[0]) * m_, &u_[0]);
    }
    eliminate(first, end);
    numbers next = is_neumann_high(what_.pair) ? close_high_end() : numbers{};
    for_each_block_downwards(first, end, [&](int index, int j, auto rows) {
      numbers m[rows_at_once], values[rows_at_once];
      find_factors(before_block(index, kept_factors_, first_m_), rows, m);
      load_rows(j, rows, values);
      for (int row = rows - 1; row >= 0; --row) next = values[row] = m[row] * next + values[row];
      store_rows(j, rows, values);
    });
    if (is_low_unknown) store(first_m_ * next + load(&u_[0]), &u_[0]);
  }

  /// Half a row at a Neumann end.
  numbers close_high_end() {
    const numbers pivot = c_ / 2 - m_, numerator = g_ + load(&u_[u_.n]);
    numbers last = {};
    for (int lane = 0; lane < lanes; ++lane) {
      const bool zero_passes = what_.dimensions == 2 && what_.pair == nn
                                   ? may_be_singular_ && line_in(lane) == 0
                                   : numerator[lane] == 0;
      if (pivot[lane] != 0) {
        last[lane] = numerator[lane] / pivot[lane];
      } else if (!zero_passes) {
        last[lane] = c_[lane];
        has_failed_ = true;
      }
    }
    store(last, &u_[u_.n]);
    return last;
  }

  /// The same rows with indices modulo n. Every unknown is expressed by the last one, x, as e x +
  /// d; the last row then gives x.
  void solve_cycles() {
    const int last = u_.n - 1;
    eliminate(0, u_.n);
    const auto [d, e] = express_by_last(numbers{}, false);
    const numbers pivot = (1 - product_) - e * m_, numerator = m_ * d + g_;
    numbers x = {};
    for (int lane = 0; lane < lanes; ++lane) {
      if (pivot[lane] != 0) {
        x[lane] = numerator[lane] / pivot[lane];
      } else if (!may_be_singular_ || line_in(lane) != 0) {
        has_failed_ = true;
      }
    }
    express_by_last(x, true);
    store(x, &u_[last]);
    store(load(&u_[0]), &u_[u_.n]);
  }

  /// Returns d and e of the first unknown. If it is to store, x is known.
  std::pair<numbers, numbers> express_by_last(numbers x, bool stores) {
    numbers d = {}, e = one;
    for_each_block_downwards(0, u_.n - 1, [&](int index, int j, auto rows) {
      numbers m[rows_at_once], values[rows_at_once], products[rows_at_once];
      find_factors(before_block(index, kept_factors_, first_m_), rows, m);
      load_rows(j, rows, values);
      numbers product = before_block(index, kept_products_, one);
      for (int row = 0; row < rows; ++row) products[row] = product *= m[row];
      for (int row = rows - 1; row >= 0; --row) {
        d = m[row] * d + values[row];
        e = m[row] * e + products[row];
        values[row] = d + x * e;
      }
      if (stores) store_rows(j, rows, values);
    });
    return {d, e};
  }

  const numbers one = numbers{} + 1;

  const sweep what_;
  const grid_line<T> u_;
  const int count_, e_;
  const bool may_be_singular_;
  T *const kept_factors_, *const kept_products_;
  const numbers c_;

  /// The factor before the first row, and the last row that was eliminated.
  numbers first_m_ = {}, m_ = {}, g_ = {};
  /// Of all factors of a cycle.
  numbers product_ = one;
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
