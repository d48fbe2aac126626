/// The solves from the panel store, on factors built by hand and a store of the test's own. It
/// spoils a window before each read, so that a stale panel shows.

#include "tests/direct_solver/hand_factor.hpp"
#include "tests/support/core_watch.hpp"
#include "zeb_core/direct_solver/panel_store.hpp"
#include "zeb_core/direct_solver/solve_drivers.hpp"

namespace zeb::test {
namespace {

using namespace direct_solver;

/// One kind of array: where each supernode's part of it begins, and a window on it.
struct streamed_array {
  std::vector<offset> starts;  ///< From 0, and one more.
  // Stands in for the disk: reads copy from this memory, which belongs to the factor.
  const void* source = nullptr;
  offset element_size = 0, capacity = 0;
  std::vector<std::byte> window = {};
  // First and last supernode in the window, counted from 1; a first above the last means that
  // nothing is held.
  supernode_range held = {1, 0};

  // Number of elements in supernodes first to last, both included. With starts 0, 4, 9, 15,
  // supernodes 2 and 3 have 15 - 4 = 11. A last of first - 1 gives 0, which the lookup relies on
  // for the first panel of a window.
  offset size_of(int first, int last) const { return starts[last] - starts[first - 1]; }
};

// The callbacks get this object as a plain attachment and cast it back, so no other kind may be
// handed to them. Reads count from 1, so a failing_read of 0 lets them all succeed.
struct model_store : attachment {
  streamed_array arrays[3];
  void* diagonal_record = nullptr;
  int reads = 0, failing_read = 0, failure = -1;
};

streamed_array& array_of(attachment* store, const int* selector) {
  return static_cast<model_store*>(store)->arrays[*selector - 1];
}

}  // namespace
}  // namespace zeb::test

using zeb::direct_solver::attachment;

void zeb_kiv_ooc_ini_struc(attachment* store, const int* selector, const int*, const int*,
                           int*) noexcept {
  // Forgets the window's range, so that the next lookup asks for a read even if the right panels
  // are still there.
  zeb::test::array_of(store, selector).held = {1, 0};
}

// Returns whether the supernode's panel is already in the window. If not, it settles on a new
// range and its count and expects the caller to read that range next; the count is left alone when
// the panel is held.
int zeb_kiv_ooc_look_set_fb(attachment* store, const int* selector, const int* supernode,
                            const int*, const void*, const int* nsuper, const int* direction,
                            zeb_kiv_offset* read_position, zeb_kiv_offset* position, int* count,
                            const int* order, int*, int) noexcept {
  EXPECT_EQ(order[*supernode - 1], *supernode);
  zeb::test::streamed_array& a = zeb::test::array_of(store, selector);
  EXPECT_GT(a.size_of(*supernode, *supernode), 0) << "an empty U panel is not looked up";
  const bool is_held = a.held.holds(*supernode);
  if (!is_held) {
    // The range grows from the wanted supernode in the direction of the sweep while it fits. With
    // starts 0, 4, 9, 15 and capacity 11, a forward lookup of supernode 2 takes 2 and 3. A single
    // panel fits in any case, as the capacity is at least that of the largest.
    int first = *supernode, last = first;
    while (*direction == 'F' && last < *nsuper && a.size_of(first, last + 1) <= a.capacity) ++last;
    while (*direction == 'B' && first > 1 && a.size_of(first - 1, last) <= a.capacity) --first;
    // Recorded before anything is read, since the position below is counted from the first panel
    // of the new range: 2 for supernode 2 in that example and 2 + 5 = 7 for supernode 3.
    a.held = {first, last};
    *count = last - first + 1;
  }
  *read_position = 2;
  *position = 2 + a.size_of(a.held.first, *supernode - 1);
  return is_held;
}

void zeb_kiv_vortane_read_npanels_ooc(attachment* handle, const int* selector, const int*,
                                      const int* first, const int* last, const void*, const int*,
                                      void* destination, const int*, int*, int* status) noexcept {
  auto& store = *static_cast<zeb::test::model_store*>(handle);
  zeb::test::streamed_array& a = zeb::test::array_of(handle, selector);
  // As a row this is far outside any vector, and as a value it is not a number.
  for (std::size_t k = 0; k < a.window.size(); ++k)
    a.window[k] = std::byte(k % 4 == 3 ? 0x7f : 0xff);
  if (++store.reads == store.failing_read) *status = store.failure;
  // A failed read leaves the window spoiled. Code 1000 is the exception: the status is set, but
  // the data still arrive.
  if (store.reads == store.failing_read && store.failure != 1000) return;
  std::memcpy(destination,
              static_cast<const char*>(a.source) + a.starts[*first - 1] * a.element_size,
              a.size_of(*first, *last) * a.element_size);
}

void* zeb_kiv_get_from_c_structure(const int* key, void* const* store) noexcept {
  return *key == 58 ? static_cast<zeb::test::model_store*>(*store)->diagonal_record : nullptr;
}

void* zeb_kiv_sp_get_from_c_structure(const int* key, void* const* store) noexcept {
  return zeb_kiv_get_from_c_structure(key, store);
}

namespace zeb::test {
namespace {

/// A factor behind a model store, whose windows hold only the largest array or all of them.
template <class T>
class stored_factor : public hand_factor<T> {
 public:
  stored_factor(const factor_plan& wanted, bool holds_all) : hand_factor<T>(wanted) {
    // Describes the factor in memory, from which the store takes its sources and sizes.
    const factor_view<T> whole = this->view();
    store.arrays[0] = {{0}, this->row_index.data(), sizeof(int)};
    store.arrays[1] = {{0}, whole.factor_values, sizeof(T)};
    store.arrays[2] = {{0}, whole.u_values, sizeof(T)};
    for (int number = 1; number <= this->nsuper; ++number) {
      const supernode_view<T> s = whole.supernode(number);
      const offset sizes[] = {s.list_length, s.l_size(), s.u_size()};
      for (int k = 0; k < 3; ++k) {
        streamed_array& a = store.arrays[k];
        a.starts.push_back(a.starts.back() + sizes[k]);
        // Either the sum of the panels so far, so that the window ends up holding the whole array,
        // or the largest single panel.
        a.capacity = holds_all ? a.starts.back() : std::max(a.capacity, sizes[k]);
      }
      for (int j = 0; j < s.width; ++j) {
        d.push_back(s.diagonal(j));
        // With Bunch-Kaufman pivots each diagonal entry is followed by the one below it, which
        // couples the two columns of a 2 by 2 block. The last row of a panel has nothing below, so
        // a zero keeps the record at two values per column.
        if (wanted.bunch_kaufman) d.push_back(j + 1 < s.height ? (&s.diagonal(j))[1] : T{0});
      }
    }
    // One element more than the capacity, because the lookups place the first panel at position 2,
    // counted from 1.
    for (streamed_array& a : store.arrays) a.window.resize((a.capacity + 1) * a.element_size);
    // Taken only after the last push_back, which could have moved the values.
    store.diagonal_record = d.data();
  }

  /// Returns the status.
  int solve(int trans, int mode, matrix<T>& x, bool takes_column_pivots = true) {
    const factor_view<T> whole = this->view();
    // The workspace starts as not-a-number, so a product that is read before it is written spoils
    // the solution.
    matrix<T> products(this->tallest_panel, x.columns(), not_a_number<T>, 0);
    const int ldb = x.ld(), columns = x.columns(), ldw = products.ld();
    const int plain_pivots = this->diagonal_pivoting();
    // The drivers share their leading and closing arguments; what differs by matrix type goes in
    // between. Row indices and values are passed as windows, so the solve sees only what it has
    // read into them.
    const auto call = [&](auto driver, auto... arguments) {
      driver(&ldb, &columns, &ldw, nullptr, &this->nsuper, nullptr, this->super_start.data(),
             this->index_start.data(), window<int>(0), this->value_start.data(), window<T>(1),
             arguments..., nullptr, nullptr, &mode, &record);
    };
    // The count starts anew with each solve, so failing_read is the number of a read within one
    // solve.
    record.status = store.reads = 0;
    if (is_positive_definite(this->type)) {
      call(ooc_solves<T>::cholesky, &trans, nullptr, x.data(), products.data());
    } else if (is_indefinite(this->type)) {
      call(this->type == 6 ? ooc_solves<T>::symmetric_ldl : ooc_solves<T>::hermitian_ldl, &trans,
           whole.pivots, x.data(), products.data(), &plain_pivots);
    } else if (takes_column_pivots) {
      call(ooc_solves<T>::complete_lu, this->u_value_start.data(), window<T>(2), &trans,
           whole.pivots, whole.column_pivots, x.data(), products.data());
    } else {
      call(ooc_solves<T>::row_pivots_lu, this->u_value_start.data(), window<T>(2), &trans,
           whole.pivots, x.data(), products.data());
    }
    EXPECT_TRUE(products.frame_intact());
    return record.status;
  }

  /// Whether the L window holds what was read into it.
  bool window_is_intact() {
    // Skips the spare element in front and compares the panels held last with their source, which
    // shows any write by the solve into its window.
    const streamed_array& a = store.arrays[1];
    return std::memcmp(window<T>(1) + 1,
                       static_cast<const T*>(a.source) + a.starts[a.held.first - 1],
                       a.size_of(a.held.first, a.held.last) * sizeof(T)) == 0;
  }

  model_store store;
  // Holds addresses of this object's own store, so a copied or moved factor would still work on
  // the old one.
  ooc_control record{.ooc_state = &store, .structure_id = &store};
  std::vector<T> d;

 private:
  template <class Element>
  Element* window(int k) {
    return reinterpret_cast<Element*>(store.arrays[k].window.data());
  }
};

template <class T>
matrix<T> framed(const matrix<T>& x) {
  return matrix<T>(x.rows(), x.columns()).fill([&](int i, int j) { return x(i, j); });
}

ZEB_TYPED_SUITE(out_of_core_solve, all_types);

TYPED_TEST(out_of_core_solve, solves_every_system_whole_and_in_steps) {
  using T = TypeParam;
  for (const factor_plan& plan : factor_plans<T>({block_storage::point})) {
    for (const bool holds_all : {false, true}) {
      stored_factor<T> factor(plan, holds_all);
      const std::vector<T> d = factor.d;
      for (const int trans : {0, 1, 2}) {
        for (const int columns : {0, 1, 3, 9}) {
          SCOPED_TRACE(describe(plan, "holds all", holds_all, "trans", trans, "columns", columns));
          const thread_override count(columns == 9 ? 8 : 1);
          const matrix<T> expected = factor.solution(columns);
          matrix<T> whole = framed(factor.times(trans, expected)), stepwise = whole;
          EXPECT_EQ(factor.solve(trans, 0, whole), 0);
          EXPECT_TRUE(same(whole, expected));
          // With windows for everything, each array is read once and serves both sweeps: row
          // indices and L, and for unsymmetric types also U. This holds for 0 columns too.
          EXPECT_TRUE(!holds_all || factor.store.reads == (is_unsymmetric(plan.type) ? 3 : 2));
          EXPECT_TRUE(factor.window_is_intact());

          // The steps run on the same right-hand side in this order and must add up to the whole
          // solve. Only 1 and 3, the two sweeps, need panels; the others must manage without a
          // read.
          for (const int mode : {1, 4, 2, -1, 3}) {
            EXPECT_EQ(factor.solve(trans, mode, stepwise), 0);
            EXPECT_EQ(factor.store.reads > 0, mode == 1 || mode == 3);
          }
          EXPECT_TRUE(same(stepwise, expected));
        }
      }
      EXPECT_EQ(std::memcmp(d.data(), factor.d.data(), d.size() * sizeof(T)), 0);
    }
  }
}

TYPED_TEST(out_of_core_solve, with_row_pivots_only_is_that_without_column_interchanges) {
  using T = TypeParam;
  stored_factor<T> factor({is_complex<T> ? 13 : 11}, false);
  for (int row = 0; row < factor.n; ++row) {
    // Makes the column interchanges trivial: each row gets its own place in its supernode, counted
    // from 1. Row 6 of a supernode that begins at row 4 gets 6 + 1 - 4 = 3.
    factor.view().column_pivots[row] = row + 1 - factor.first_row_of(factor.column_super[row]);
  }
  for (const int trans : {0, 1, 2}) {
    matrix<T> x = factor.solution(2), expected = x;
    EXPECT_EQ(factor.solve(trans, 0, expected), 0);
    EXPECT_EQ(factor.solve(trans, 0, x, false), 0);
    EXPECT_TRUE(close(x, expected, 0));
  }
}

TEST(out_of_core_solve, skips_the_forward_step_that_a_factorization_has_done) {
  const struct {
    int phase, fused_switch, columns;
    bool skips;
  } cases[] = {
      {13, 0, 1, true}, {23, 0, 1, true}, {23, 1, 1, false}, {23, 0, 2, false}, {33, 0, 1, false}};
  for (const factor_plan& plan : factor_plans<double>({block_storage::point})) {
    for (const auto& c : cases) {
      stored_factor<double> factor(plan, false);
      const matrix<double> expected = factor.solution(c.columns);
      matrix<double> x = factor.times(0, expected);
      // Does the forward step in advance, as the factorization would have. The whole solve below
      // must then leave it out, or it would be applied twice. The phase is set only after this
      // call.
      if (c.skips) factor.solve(0, 1, x);
      factor.record.phase_word = c.phase;
      factor.record.fused_switch = c.fused_switch;
      EXPECT_EQ(factor.solve(0, 0, x), 0);
      EXPECT_TRUE(same(x, expected)) << plan << c.phase << c.fused_switch << c.columns;
    }
  }
}

TEST(out_of_core_solve, stops_at_a_failed_read_before_it_uses_the_window) {
  using T = zeb_complex_double;
  for (const factor_plan& plan : factor_plans<T>({block_storage::point})) {
    stored_factor<T> factor(plan, false);
    const matrix<T> expected = factor.solution(2), b = framed(factor.times(1, expected));
    matrix<T> x = b;
    ASSERT_EQ(factor.solve(1, 0, x), 0);
    // The undisturbed solve above has counted the reads, so each of them fails once, from the last
    // to the first.
    for (int read = factor.store.reads; read >= 1; --read) {
      for (const int code : {-1, 15, 16, 1000}) {
        SCOPED_TRACE(describe(plan, "read", read, "code", code));
        factor.store.failing_read = read;
        factor.store.failure = code;
        EXPECT_EQ(factor.solve(1, 0, x = b), code < 16 ? ZEB_KIV_DISK : 0);
        // After a failure no further read may follow. Code 16 also stops the solve, though with
        // status 0, while 1000 lets it run on to the right solution.
        EXPECT_TRUE(code == 1000 ? bool(same(x, expected)) : factor.store.reads == read);
        EXPECT_FALSE(std::isnan(relative_error(x, expected)));
      }
    }
  }
}

TEST(out_of_core_solve, leaves_x_alone_without_memory_or_supernodes) {
  stored_factor<double> factor({-2, true}, false);
  const matrix<double> expected = factor.solution(2), b = factor.times(0, expected);
  const thread_override count(1);
  const int requests = refusing_each_request([&](const core_watch& watch) {
    matrix<double> x = b;
    const int status = factor.solve(0, 0, x);
    EXPECT_EQ(status, watch.has_refused() ? ZEB_KIV_NO_MEMORY : 0);
    // The memory has to be obtained before x is touched, so that a refusal leaves the right-hand
    // side as it was.
    EXPECT_TRUE(same(x, status != 0 ? b : expected));
  });
  EXPECT_EQ(requests, 2);

  const core_watch watch(core_watch::all);
  matrix<double> x = b;
  factor.nsuper = 0;
  EXPECT_EQ(factor.solve(0, 0, x), 0);
  EXPECT_TRUE(same(x, b));
}

/// Its squared modulus is beyond single precision.
TEST(out_of_core_solve, divides_by_a_penalty_entry) {
  using T = zeb_complex_float;
  stored_factor<T> factor({6}, true);
  // The squared modulus is 2e40, above the float limit of about 3.4e38, so a division that forms
  // it would overflow. The quotient of equal numbers must still be 1. Filling in place keeps the
  // store's pointer to these values valid.
  std::ranges::fill(factor.d, T(1e20f, 1e20f));
  matrix<T> x(factor.n, 1, T(1e20f, 1e20f));
  EXPECT_EQ(factor.solve(0, 2, x), 0);
  EXPECT_TRUE(same(x, matrix<T>(factor.n, 1, T{1})));
}

}  // namespace
}  // namespace zeb::test
