#include "sparse/qr/front.hpp"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numeric>

#include "sparse/qr/panels.hpp"
#include "sparse/qr/sort.hpp"
#include "zeb/blas.hpp"
#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/lapack/eigen.hpp"
#include "zeb_core/lapack/larfx.hpp"
#include "zeb_core/lapack/qr.hpp"
#include "zeb_core/spin_wait.hpp"

namespace zeb::sparse::qr {
namespace {

/// Lists the rows of A that begin at a pivot and those that the children hand on, each with its
/// leading position as its key.
void list_rows(const sparse_qr_context& c, sparse_qr_front& front, const front_indices& indices) {
  int count = 0;
  const auto append = [&](int row, int owner, int key) {
    indices.owner[row] = owner;
    indices.row_keys[count] = key;
    front.row_list[count++] = row;
  };
  for (int j = 0; j < front.pivots; ++j) {
    for (const int row : c.rows_led_by(front.col_list[j])) append(row, -1, front.col_list[j]);
  }
  const int own_rows = count;
  for (const int g : front.child_fronts()) {
    const std::atomic_ref done(indices.done[g]);
    spin_until([&] { return done.load(std::memory_order_acquire) != 0; });
    const sparse_qr_front child = c.front(g);
    indices.child_cursors[g] = count - own_rows;
    for (int t = 0; t < contribution_rows(child); ++t) {
      append(child.row_list[child.r_rows + t], g, child.col_list[contribution_start(child, t)]);
    }
  }
  front.row_count = count;
}

/// The integer half of the assembly: the front's rows in their order, and their staircase.
void arrange_rows(const sparse_qr_context& c, sparse_qr_front& front,
                  const front_indices& indices) {
  for (int j = 0; j < front.col_count; ++j) indices.column_map[front.col_list[j]] = j;
  list_rows(c, front, indices);
  sort_keys_with_values(front.row_list, indices.row_keys, front.row_count);

  const int length = staircase_length(front, front.row_count, c.rank_detect != 0);
  for (int j = 0, rows = 0; j < length; ++j) {
    while (rows < front.row_count && indices.row_keys[rows] <= front.col_list[j]) ++rows;
    front.col_row_count[j] = rows;
  }
}

/// The store holds a contribution by rows and a front lies by columns, so both are walked in strips
/// of a few rows. Calls body(j, rows, origins) for the rows of a strip that reach local column j;
/// the t-th of them has that element at origins[t] + j of the store. The diagonal of a triangle is
/// met only if asked for.
template <class Body>
void walk_contribution(const sparse_qr_context& c, const sparse_qr_front& front, bool with_diagonal,
                       Body body) {
  constexpr int strip_height = 16;
  const bool is_triangle = is_triangular(front);
  for_each_block(contribution_rows(front), strip_height, [&](share strip) {
    std::int64_t origins[strip_height];
    for (int t = strip.first; t < strip.end(); ++t) {
      origins[t - strip.first] = c.cb_row_offset[front.cb_rows[t]] - contribution_start(front, t);
    }
    const int first = contribution_start(front, strip.first) + (is_triangle && !with_diagonal);
    for (int j = first; j < front.col_count; ++j) {
      body(j, share{strip.first, is_triangle ? std::min(strip.count, j - first + 1) : strip.count},
           origins);
    }
  });
}

/// One front in a worker's buffer.
template <class T>
class dense_front {
 public:
  /// The rows must be arranged, and the buffer cleared.
  dense_front(const front_worker<T>& worker, sparse_qr_front& front)
      : worker_(worker), c_(worker.context), front_(front), ld_(front.row_count) {}

  void assemble() const {
    if (c_.rank_detect) std::fill_n(worker_.column_noise, front_.col_count, noise<T>{});
    // The keys have served; they make room for where each child's rows go, child after child.
    int* const targets = worker_.indices.row_keys;
    for (int i = 0; i < ld_; ++i) {
      const int owner = worker_.indices.owner[front_.row_list[i]];
      if (owner < 0) {
        add_row_of_a(i);
      } else {
        targets[worker_.indices.child_cursors[owner]++] = i;
      }
    }
    int first = 0;
    for (const int g : front_.child_fronts()) {
      take_contribution(c_.front(g), targets + first);
      first = worker_.indices.child_cursors[g];
    }
  }

  /// Leaves the reflectors, with ones for their heads, and the rows of R and of the contribution
  /// right of them. The diagonals, tau and T go to their places at once.
  void factor_front() {
    for (int j = 0; j < front_.pivots;) j = factor_pivot_panel(pivot_window(front_, j));
    front_.r_rows = front_.pivots - dead_;
    if (c_.rank_detect) hand_on_noise();
    if (!is_triangular(front_)) return;
    for_each_panel<T>(front_, [&](const panel<T>& p) {
      if (p.columns.first >= front_.pivots) factor_contribution_panel(p);
    });
  }

  void store_cb() const {
    walk_contribution(c_, front_, false, [&](int j, share rows, const std::int64_t* origins) {
      const T* const from = element(front_.r_rows + rows.first, j);
      for (int t = 0; t < rows.count; ++t) worker_.cb_store[origins[t] + j] = from[t];
    });
  }

  void store_factor() const {
    for (int j = 0, row = 0; j < front_.pivots; ++j) {
      T* const right_of_diagonal = r_element<T>(front_, j, j + 1);
      if (front_.dead_pivot[j]) {
        std::fill_n(right_of_diagonal, front_.col_count - j - 1, T{0});
      } else {
        c_.row_position[front_.row_list[row]] = front_.col_list[j];
        copy_row(row++, j + 1, right_of_diagonal);
      }
    }
    for_each_panel<T>(front_, [&](const panel<T>& p) {
      for (int s = 0; s < p.columns.count; ++s) {
        std::copy_n(element(p.first_row + s, p.columns.first + s), p.nrows - s,
                    at(p.v, p.ldv, s, s));
      }
    });
  }

 private:
  T* element(int row, int column) const { return at(worker_.dense, ld_, row, column); }
  T* tau(int row) const { return front_.v_block.as<T>() + row; }

  /// Where contribution row t lies.
  T* slot(int t) const { return worker_.cb_store + c_.cb_row_offset[front_.cb_rows[t]]; }

  void copy_row(int row, int first_column, T* to) const {
    for (int j = first_column; j < front_.col_count; ++j) *to++ = *element(row, j);
  }

  void add_row_of_a(int i) const {
    const row_pattern a = c_.pattern();
    const int row = front_.row_list[i];
    for (int e = a.begin(row); e < a.end(row); ++e) {
      *element(i, worker_.indices.column_map[c_.col_iperm[a.column(e)]]) += worker_.values[e];
    }
  }

  /// The sort may have mixed the rows of a child that have one key. They are taken as they are
  /// stored, each under its own name.
  void take_contribution(const sparse_qr_front& child, const int* targets) const {
    for (int t = 0; t < contribution_rows(child); ++t) {
      front_.row_list[targets[t]] = child.row_list[child.r_rows + t];
    }
    walk_contribution(c_, child, true, [&](int j, share rows, const std::int64_t* origins) {
      T* const to = element(0, worker_.indices.column_map[child.col_list[j]]);
      for (int t = 0; t < rows.count; ++t) {
        to[targets[rows.first + t]] = worker_.cb_store[origins[t] + j];
      }
    });
    if (c_.rank_detect) take_noise(child);
  }

  /// What a front hands on. The fronts before it have so many entries in their column lists, and as
  /// many pivots as there are positions before its first.
  noise<T>* cb_noise(const sparse_qr_front& front) const {
    const std::int64_t entries = front.col_list - c_.front_col_lists.data();
    return worker_.cb_noise + (entries - front.col_list[0]);
  }

  void take_noise(const sparse_qr_front& child) const {
    const noise<T>* from = cb_noise(child);
    for (int j = child.pivots; j < child.col_count; ++j) {
      worker_.column_noise[worker_.indices.column_map[child.col_list[j]]].add(*from++);
    }
  }

  void hand_on_noise() const {
    noise<T>* to = cb_noise(front_);
    for (int j = front_.pivots; j < front_.col_count; ++j) *to++ = noise_after(front_.r_rows, j);
  }

  /// That of column j once it has followed so many live pivots.
  noise<T> noise_after(int live, int j) const {
    const T* const r = element(0, j);
    noise<T> result = worker_.column_noise[j];
    for (int k = 0; k < live; ++k) result.follow(worker_.column_noise[k], r[k]);
    return result;
  }

  /// Rounding gathers with the columns before this one, and in sums over many rows; large factors
  /// multiply it, which shows in the noise. A column whose rest is infinite or NaN lives, so that
  /// the solution shows it.
  bool is_dead(int j) const {
    if (!c_.rank_detect) return false;
    const int length = reflector_length(front_, j, dead_);
    if (length <= 0) return true;
    const double norm = layer::nrm2(length, element(j - dead_, j), 1);
    const double rounding = c_.roundings[c_.col_perm[front_.col_list[j]]];
    const double steps = front_.pivots_below + j + front_.source_rows / 4.0;
    const noise<T>& own_noise = worker_.column_noise[j] = noise_after(j - dead_, j);
    const double grown = std::min<double>(own_noise.largest(), largest_factor<T> * rounding);
    return norm == 0 || norm < std::max(rounding * std::sqrt(steps), grown);
  }

  /// Makes the reflector of column j and applies it to the rest of the window. Returns the
  /// diagonal.
  T reflect(int j, share window) const {
    constexpr int longest_unrolled = 10;
    const int length = reflector_length(front_, j, dead_), right = window.end() - j - 1;
    T *const head = element(j - dead_, j), *const scalar = tau(j - dead_);
    T diagonal = std::exchange(*head, T{1});
    core::larfg(length, &diagonal, head + 1, 1, scalar);
    if (right == 0) return diagonal;

    // R's first row is not stored yet.
    T* const work = r_element<T>(front_, 0, 1);
    if (length <= longest_unrolled) {
      core::larfx('L', length, right, head, *scalar, head + ld_, ld_, work);
    } else {
      core::larf('L', length, right, head, 1, *scalar, head + ld_, ld_, work);
    }
    return diagonal;
  }

  /// Forms T, and applies the panel to the columns that lie beyond its window.
  void close(const panel<T>& p, share window, T* work, int ldwork) const {
    const T* const v = element(p.first_row, p.columns.first);
    core::larft('F', 'C', p.nrows, p.columns.count, v, ld_, tau(p.first_row), p.t, p.ldt);
    const int trailing = front_.col_count - window.end();
    if (trailing == 0) return;
    core::larfb('L', 'T', 'F', 'C', p.nrows, trailing, p.columns.count, v, ld_, p.t, p.ldt,
                element(p.first_row, window.end()), ld_, work, ldwork);
  }

  /// Goes through the window up to its first dead column. Returns the pivot after the last it saw.
  int factor_pivot_panel(share window) {
    int j = window.first;
    for (; j < window.end() && !is_dead(j); ++j) {
      const int row = j - dead_;
      const T head = *element(row, j), diagonal = reflect(j, window);
      *r_element<T>(front_, j, j) = diagonal;
      if (!c_.rank_detect) continue;
      noise<T>* const columns = worker_.column_noise;
      columns[row] = columns[j].as_pivot(front_.col_list[j], head, diagonal);
    }
    if (j > window.first) {
      // From column j on, the rows of R are free until the front is stored.
      close(pivot_panel<T>(front_, {window.first, j - window.first}, dead_), window,
            r_element<T>(front_, 0, j), r_block_ld(front_));
    }
    if (j == window.end()) return j;

    // Any diagonal but 0 gives the column 0 in the solution.
    *r_element<T>(front_, j, j) = c_.max_col_norm > 0 ? static_cast<T>(c_.max_col_norm) : T{1};
    front_.dead_pivot[j] = 1;
    ++dead_;
    return j + 1;
  }

  void factor_contribution_panel(const panel<T>& p) const {
    for (int j = p.columns.first; j < p.columns.end(); ++j) {
      *slot(j - front_.pivots) = reflect(j, p.columns);
    }
    close(p, p.columns, worker_.work, front_.col_count - p.columns.end());
  }

  const front_worker<T>& worker_;
  const sparse_qr_context& c_;
  sparse_qr_front& front_;
  const int ld_;
  int dead_ = 0;  ///< The dead pivots met so far.
};

}  // namespace

template <class T>
void front_worker<T>::process(int f) const {
  sparse_qr_front& record = context.front(f);
  // Its children may be under way. Meanwhile the pages of a large buffer come from the system.
  std::fill_n(dense, record.row_count * std::int64_t{record.col_count}, T{0});
  arrange_rows(context, record, indices);
  dense_front<T> front(*this, record);
  front.assemble();
  front.factor_front();
  front.store_cb();
  std::atomic_ref(indices.done[f]).store(1, std::memory_order_release);
  front.store_factor();
}

template struct front_worker<float>;
template struct front_worker<double>;

}  // namespace zeb::sparse::qr
