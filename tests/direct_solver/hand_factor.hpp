/// Factors built by hand from small (Gaussian) integers, so that every solve is exact. The matrix
/// is A = F D G, with F and G the two triangular factors and their interchanges.
#pragma once

#include <cstring>
#include <vector>

#include "tests/support/test.hpp"
#include "zeb_core/direct_solver/records.hpp"
#include "zeb_core/direct_solver/tree.hpp"

namespace zeb::test {

using direct_solver::block_storage;

// Builds a block triangular factor of a chosen type, pivoting and storage from small random
// integers, and keeps the same factors as sparse entry lists, so that a right-hand side can be
// multiplied out without the solvers under test. A plan fixes the shape and the seed. The
// constructor cuts the columns into supernodes along a tree, chooses the row lists, lays out the
// panels, fills them and points the context at them; the order matters, since later steps read
// what earlier ones stored. Tests multiply a known solution by the matrix, solve, compare exactly
// and check that the factor is unchanged.
struct factor_plan {
  int type;
  bool bunch_kaufman = false;
  block_storage storage = block_storage::point;
  /// From 4 on, one leaf and one inner node are empty; with 4 the root is, which makes a forest.
  int parts = 4;
  // Holds for the nodes that are not empty: the default 4 parts make 7 nodes, 2 of them empty, and
  // so 10 supernodes.
  int supernodes_in_a_node = 2;
  // Also shifts the list of widths in cut_columns, so another seed changes the shape and not just
  // the values.
  int seed = 1;
};

inline std::ostream& operator<<(std::ostream& stream, const factor_plan& plan) {
  return stream << describe("type", plan.type,
                            plan.bunch_kaufman ? "Bunch-Kaufman" : "plain pivots", "storage",
                            static_cast<int>(plan.storage), "parts", plan.parts);
}

/// Every type of T, with each pivoting that it has, in each of these storages.
template <class T>
std::vector<factor_plan> factor_plans(std::initializer_list<block_storage> storages = {
                                          block_storage::point, block_storage::fixed,
                                          block_storage::variable}) {
  std::vector<factor_plan> plans;
  for (const int type : is_complex<T> ? std::vector{4, -4, 6, 13} : std::vector{2, -2, 11}) {
    for (const block_storage storage : storages) {
      plans.push_back({type, false, storage});
      if (direct_solver::is_indefinite(type)) plans.push_back({type, true, storage});
    }
  }
  return plans;
}

/// A solver's state with one factor, and its context. The widths of the supernodes lie on both
/// sides of 5, 10 and 20; every triangle that a solve must not read holds NaN.
template <class T>
class hand_factor : public direct_solver::solver_state<T> {
  using offset = direct_solver::offset;

 public:
  explicit hand_factor(const factor_plan& wanted) : plan(wanted), numbers_(wanted.seed) {
    this->type = plan.type;
    this->parts = plan.parts;
    // Variable blocks take 1 here as well; their sizes come from vbsr_starts.
    this->block_size = plan.storage == block_storage::fixed ? 3 : 1;
    cut_columns();
    choose_rows();
    place_panels();
    for (int number = 1; number <= this->nsuper; ++number) fill(view().supernode(number));
    prepare_context();
    pristine_ = values();
  }

  direct_solver::factor_view<T> view() const { return this->view_of(this->factors[0]); }
  int diagonal_pivoting() const { return plan.bunch_kaufman ? 0 : 1; }

  /// Marks the rows from this supernode on.
  void mark_from(int supernode) {
    // Counted in block columns, as n is: with n = 116 and a supernode that starts at column 111,
    // ns is 6.
    this->ns = this->context.ns = this->n + 1 - this->super_start[supernode - 1];
  }

  // Turns a 1-based supernode into a 0-based row of x, in single rows and not in blocks.
  int first_row_of(int supernode) const {
    return this->layout().first_row_of(this->super_start[supernode - 1]);
  }

  matrix<T> solution(int columns) const {
    // Seeded by the column count alone, so a later call with the same count returns the same
    // matrix. Tests rely on this when they ask for the expected result again.
    random_numbers numbers(columns);
    return matrix<T>(this->nrows, columns, T{}, 0).fill([&](int, int) {
      return numbers.next_integer<T>(2);
    });
  }

  /// op(A) x; `trans` is 0 for A, 1 for its transpose and 2 for its adjoint.
  matrix<T> times(int trans, const matrix<T>& x) const {
    // The transpose of F D G is G' D' F', so F is applied first and G last, and product swaps the
    // row and column of each entry.
    return product(trans == 0 ? f_ : g_, trans,
                   product(d_, trans, product(trans == 0 ? g_ : f_, trans, x)));
  }

  /// Whether every bit is as it was built, but for the unused upper triangles.
  bool is_intact() const {
    const std::vector<T> now = values();
    // Compares bytes, because NaN is unequal to itself and a value comparison would also miss a
    // changed sign of zero.
    return std::memcmp(now.data(), pristine_.data(), now.size() * sizeof(T)) == 0;
  }

  const factor_plan plan;

 private:
  // Zero-based single rows and columns, whatever the storage. Entries at the same place add up in
  // product.
  struct entry {
    int row, column;
    T value;
  };

  static matrix<T> product(const std::vector<entry>& a, int trans, const matrix<T>& x) {
    matrix<T> y(x.rows(), x.columns(), T{0}, 0);
    for (const entry& e : a) {
      const T value = trans == 2 ? conjugate(e.value) : e.value;
      const int row = trans == 0 ? e.row : e.column, column = trans == 0 ? e.column : e.row;
      for (int j = 0; j < x.columns(); ++j) y(row, j) += value * x(column, j);
    }
    return y;
  }

  template <class Element>
  static array<Element> exact_copy(const std::vector<Element>& source) {
    return array<Element>(std::span<const Element>(source));
  }

  bool is_lu() const { return direct_solver::is_unsymmetric(plan.type); }
  bool is_hermitian() const { return direct_solver::is_hermitian(plan.type); }
  // Maps a draw from [-1, 1) to 0 .. bound - 1: 0.5 with a bound of 3 gives 0.75 * 3 = 2.25, hence
  // 2. Each call uses up one draw, so an added or moved call changes all that is drawn after it.
  int below(int bound) { return static_cast<int>((numbers_() + 1) / 2 * bound); }

  // Walks the 2 * parts - 1 nodes in order and grows four lists with 1-based contents: the first
  // supernode of each node, the first block column of each supernode, the supernode of each block
  // column and the first row of each block.
  void cut_columns() {
    constexpr int widths[] = {4, 1, 21, 2, 9, 5, 1, 19, 3, 10, 40, 6, 20},
                  block_sizes[] = {1, 3, 2};
    std::vector<int> node_start{1}, starts{1}, owners, block_starts{1};
    for (int node = 0; node < 2 * plan.parts - 1; ++node) {
      // With 4 parts nodes 1 and 6 are empty, 6 being the last and so the root; with 8 they are
      // nodes 1 and 9.
      const bool is_empty =
          plan.parts >= 4 && (node == 1 || node == plan.parts + (plan.parts == 4 ? 2 : 1));
      for (int k = 0; k < (is_empty ? 0 : plan.supernodes_in_a_node); ++k) {
        const int end =
            block_starts.back() + widths[(starts.size() + plan.seed) % std::size(widths)];
        // Adds whole blocks until the wanted width is reached, so a supernode can come out wider:
        // 10 columns in blocks of 3 become 12, and 21 in blocks of 1, 3, 2 and so on from the
        // start become 22.
        while (block_starts.back() < end) {
          const bool varies = plan.storage == block_storage::variable;
          block_starts.push_back(block_starts.back() +
                                 (varies ? block_sizes[owners.size() % 3] : this->block_size));
          owners.push_back(static_cast<int>(starts.size()));
        }
        starts.push_back(static_cast<int>(block_starts.size()));
      }
      node_start.push_back(static_cast<int>(starts.size()));
    }
    // n counts block columns and nrows single rows; they agree only if each block has one row.
    this->n = static_cast<int>(owners.size());
    this->nrows = block_starts.back() - 1;
    this->nsuper = static_cast<int>(starts.size()) - 1;
    this->super_start = exact_copy(starts);
    this->column_super = exact_copy(owners);
    this->ddist = direct_solver::make_ddist(node_start);
    // At least two, because the block drivers are handed arguments in the first two marks.
    this->supernode_marks = array<int>(std::max(this->nsuper, 2), 0);
    if (plan.storage == block_storage::variable) this->vbsr_starts = exact_copy(block_starts);
  }

  /// The supernodes of the same node and of the nodes above it.
  std::vector<direct_solver::supernode_range> nodes_from(int supernode) const {
    std::vector<direct_solver::supernode_range> path;
    // Climbs from one leaf after another until a path meets the supernode, then keeps that node
    // and those above it. An inner node is found from the first leaf below it, and the empty path
    // is what lets the search go on.
    for (int leaf = 0; leaf < plan.parts && path.empty(); ++leaf) {
      for (int level = 0; level < direct_solver::tree_levels_of(plan.parts); ++level) {
        const auto node = direct_solver::tree_node(this->ddist.data(), plan.parts, leaf, level);
        if (!path.empty() || node.holds(supernode)) path.push_back(node);
      }
    }
    return path;
  }

  // Lists for each supernode its own blocks first and then blocks from the rest of its node and
  // from the nodes above, which are the places where a tree allows entries.
  void choose_rows() {
    std::vector<int> starts{1}, rows;
    for (int number = 1; number <= this->nsuper; ++number) {
      const int first = this->super_start[number - 1], end = this->super_start[number];
      for (int block = first; block < end; ++block) rows.push_back(block);
      for (const direct_solver::supernode_range node : nodes_from(number)) {
        // Within its own node the list goes on behind the supernode. For an empty node `from` is
        // not below `to`, and nothing is added.
        const int from = std::max(end, this->super_start[node.first - 1]);
        const int to = this->super_start[node.last];
        for (int block = from; block < to; ++block) {
          // The first block is always taken, which the test of the launcher's marks relies on. The
          // others come with a chance of one in max(2, blocks / 12): one in 5 for 60 blocks.
          if (block == from || below(std::max(2, (to - from) / 12)) == 0) rows.push_back(block);
        }
      }
      starts.push_back(static_cast<int>(rows.size()) + 1);
    }
    this->index_start = exact_copy(starts);
    this->row_index = exact_copy(rows);
  }

  // Computes the starts of the panels twice, in blocks and in single values, since variable blocks
  // need both. With a width of 4 and a height of 10 in point storage, each column takes 10 values
  // in L, with the square on the diagonal, and 6 in U, which has only the part below it.
  void place_panels() {
    const direct_solver::factor_layout blocks = this->layout();
    std::vector<offset> l_blocks{1}, u_blocks{1}, l_values{1}, u_values{1};
    std::vector<int> panel_rows;
    for (int number = 1; number <= this->nsuper; ++number) {
      const int first = this->super_start[number - 1], end = this->super_start[number];
      const int length = this->index_start[number] - this->index_start[number - 1];
      const int width = blocks.first_row_of(end) - blocks.first_row_of(first);
      int height = 0;
      for (int k = 0; k < length; ++k) {
        // The row of the panel at which this listed block begins, with one number for each place
        // in the row lists.
        panel_rows.push_back(height);
        height += blocks.rows_in(blocks.rows_of(number)[k]);
      }
      for (int block = first; block < end; ++block) {
        l_blocks.push_back(l_blocks.back() + length);
        u_blocks.push_back(u_blocks.back() + length - (end - first));
        l_values.push_back(l_values.back() + height * blocks.rows_in(block));
        u_values.push_back(u_values.back() + (height - width) * blocks.rows_in(block));
      }
      this->tallest_panel = std::max(this->tallest_panel, height);
      this->largest_panel = std::max(this->largest_panel, offset{height} * width);
    }
    this->value_start = exact_copy(l_blocks);
    if (is_lu()) this->u_value_start = exact_copy(u_blocks);
    if (this->has_variable_blocks()) {
      this->vbsr_xlnz = exact_copy(l_values);
      this->vbsr_row_offset = exact_copy(panel_rows);
      if (is_lu()) this->vbsr_xunz = exact_copy(u_values);
    }

    this->factors.resize(1);
    this->fact_cur = &this->factors[0];
    // NaN shows up in x if a solve reads a triangle that fill never wrote.
    this->fact_cur->factor_values = array<T>(l_values.back() - 1, not_a_number<T>);
    // Zeros matter: a positive definite factor has no interchanges written, and fill takes a
    // negative pivot for half of a pair.
    this->fact_cur->pivots = array<int>(this->nrows, 0);
    if (is_lu()) this->fact_cur->u_values = array<T>(u_values.back() - 1);
    if (is_lu()) this->fact_cur->column_pivots = array<int>(this->nrows);
  }

  // Gives 1 or 2, with a random sign unless the matrix must be positive definite, and for complex
  // matrices that are not Hermitian at times multiplied by i. Dividing by such a number is exact
  // in binary.
  T any_pivot() {
    const T size = number<T>(1 + below(2));
    if (direct_solver::is_positive_definite(plan.type)) return size;
    const bool turns = is_complex<T> && !is_hermitian() && below(2) == 0;
    return size * (turns ? number<T>(0, 1) : T{1}) * number<T>(below(2) == 0 ? -1 : 1);
  }

  /// Random interchanges, with pairs if `has_pairs`. Returns the row of A at each place of the
  /// block.
  std::vector<int> interchange(const direct_solver::supernode_view<T>& s, int* pivots,
                               bool has_pairs) {
    std::vector<int> rows(s.width);
    for (int i = 0; i < s.width; ++i) rows[i] = s.first_row + i;
    for (int i = 0; i < s.width && !direct_solver::is_positive_definite(plan.type); ++i) {
      // A pair needs a second column in the same supernode, so it never crosses the end.
      const bool is_pair = has_pairs && i + 1 < s.width && below(3) == 0;
      i += is_pair;
      const int partner = i + below(s.width - i);
      std::swap(rows[i], rows[partner]);
      // Pivots are 1-based within the supernode, and a pair stores the same negative number twice.
      // If columns 1 and 2 form a pair and the partner is 4, rows 2 and 4 change places and both
      // pivots become -5; row 1 stays.
      pivots[i - is_pair] = pivots[i] = is_pair ? -(partner + 1) : partner + 1;
    }
    return rows;
  }

  /// An entry of F and, unless G is a factor of its own, its mirror image.
  void add_lower(int row, int column, T value) {
    f_.push_back({row, column, value});
    if (!is_lu()) g_.push_back({column, row, is_hermitian() ? conjugate(value) : value});
  }

  void fill(const direct_solver::supernode_view<T>& s) {
    // The width of 19 gets no pairs, so that a Bunch-Kaufman factor can also have a supernode of
    // single pivots.
    std::vector<int> rows = interchange(s, s.pivots, plan.bunch_kaufman && s.width != 19);
    std::vector<int> columns = is_lu() ? interchange(s, s.column_pivots, false) : rows;
    const direct_solver::factor_layout blocks = this->layout();
    // Rows below the square are not interchanged and go on in list order, so rows[i] is the row of
    // A for row i of the panel.
    for (int k = s.columns; k < s.list_length; ++k) {
      for (int i = 0; i < blocks.rows_in(s.rows[k]); ++i) {
        rows.push_back(blocks.first_row_of(s.rows[k]) + i);
        columns.push_back(rows.back());
      }
    }

    bool opens_pair = false;
    for (int j = 0; j < s.width; ++j) {
      const int own = s.first_row + j;
      // Both halves of a pair are negative, so the flag has to alternate: -5, -5, -3, -3 gives
      // true, false, true, false.
      opens_pair = !opens_pair && s.pivots[j] < 0;
      fill_pivot(s, j, opens_pair, rows[j], columns[j]);
      // Skips the place below the first half of a pair, which holds the coupling and belongs to D
      // instead of F.
      for (int i = j + 1 + opens_pair; i < s.height; ++i) {
        add_lower(rows[i], own, *at(s.l, s.height, i, j) = numbers_.next_integer<T>(1));
        if (!is_lu()) continue;
        // U within the square lies in the upper triangle of the L panel, and the rest, transposed,
        // in the panel of U.
        T& upper = i < s.width ? *at(s.l, s.height, j, i) : *at(s.u, s.below(), i - s.width, j);
        g_.push_back({own, columns[i], upper = numbers_.next_integer<T>(1)});
      }
    }
  }

  /// A pair has a zero diagonal.
  void fill_pivot(const direct_solver::supernode_view<T>& s, int j, bool opens_pair, int row,
                  int column) {
    const int own = s.first_row + j;
    // The pivot enters the product once or as a square: on the diagonals of both F and G if
    // positive definite, in D if indefinite, and in G alone for L U. The other diagonals are 1.
    const T pivot = s.diagonal(j) = s.pivots[j] < 0 ? T{0} : any_pivot();
    add_lower(row, own, direct_solver::is_positive_definite(plan.type) ? pivot : T{1});
    d_.push_back({own, own, direct_solver::is_indefinite(plan.type) ? pivot : T{1}});
    if (is_lu()) g_.push_back({own, column, pivot});
    if (!opens_pair) return;
    // With a zero diagonal the pair is solved by dividing by the coupling alone, which stays
    // exact. The factor i makes a Hermitian coupling imaginary, so a forgotten conjugate changes
    // its sign.
    const T coupling = *at(s.l, s.height, j + 1, j) =
        any_pivot() * (is_complex<T> ? number<T>(0, 1) : T{1});
    d_.push_back({own + 1, own, coupling});
    d_.push_back({own, own + 1, is_hermitian() ? conjugate(coupling) : coupling});
  }

  // Stores raw pointers into this object's arrays, so it has to run after they are placed, and
  // they must not be replaced later.
  void prepare_context() {
    direct_solver::solver_context<T>& c = this->context;
    this->params[ZEB_KIV_PIVOTING] = plan.bunch_kaufman;
    c.owner = this;
    c.params = this->params.data();
    c.factors = this->factors.data();
    c.mtype = plan.type;
    c.diagonal_pivoting = diagonal_pivoting();
    c.layout = this->layout();
    c.column_super = this->column_super.data();
    c.n = this->n;
    c.node_n = this->nrows;
    c.vbsr_flag = this->has_variable_blocks();
    c.nsuper = this->nsuper;
    c.range_count_a = plan.parts;
    c.range_table_a = array<int>(4 * plan.parts);
    for (int k = 0; k < 4 * plan.parts; ++k) c.range_table_a[k] = this->ddist[k] - 1;
    c.range_table_b = exact_copy<int>({0, -1});
  }

  std::vector<T> values() const {
    std::vector<T> all(this->fact_cur->u_values.begin(), this->fact_cur->u_values.end());
    for (int number = 1; number <= this->nsuper; ++number) {
      const direct_solver::supernode_view<T> s = view().supernode(number);
      for (int j = 0; j < s.width; ++j) {
        // For L U the upper triangle is part of the factor and is compared too; otherwise the
        // column starts at its diagonal.
        all.insert(all.end(), at(s.l, s.height, is_lu() ? 0 : j, j),
                   at(s.l, s.height, s.height, j));
      }
    }
    return all;
  }

  random_numbers numbers_;
  std::vector<entry> f_, d_, g_;
  std::vector<T> pristine_;
};

/// The rows of x from `first` on.
template <class T>
matrix<T> rows_from(int first, const matrix<T>& x) {
  return matrix<T>(x.rows() - first, x.columns()).fill([&](int i, int j) {
    return x(first + i, j);
  });
}

}  // namespace zeb::test
