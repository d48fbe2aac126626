/*
 * Groups neighbouring positions of R into fronts, lists the columns of each front, and works out
 * how much room a factorization over them can need. find_fronts comes first: it reads row counts
 * from front_col_ptr and a tree of positions from front_parent, and replaces that tree by one of
 * fronts. front_columns then replaces the counts by pointers while it fills the lists that
 * symbolic reads. The sizing passes through the fronts twice, children before parents, first for
 * row counts and then for slots and stores. The steps reuse c.scratch, so none may count on what
 * an earlier one left there.
 */
#include "sparse/qr/symbolic.hpp"

#include <algorithm>
#include <numeric>

#include "sparse/qr/panels.hpp"
#include "sparse/qr/sort.hpp"

namespace zeb::sparse::qr {
namespace {

// The type is deduced from the maximum alone, so an int can raise a 64-bit maximum without a cast.
template <class Integer>
void raise_to(Integer& maximum, std::type_identity_t<Integer> value) {
  maximum = std::max(maximum, value);
}

// Element position + 1 holds this count until front_columns writes pointers there, so it can be
// read only before that step.
int entries_in_row_of_r(const sparse_qr_context& c, int position) {
  return c.front_col_ptr[position + 1];
}

/// A position joins the front of the one before if its row of R is that one's less the diagonal.
int number_fronts(const sparse_qr_context& c, int* front_of) {
  int count = 0;
  for (int j = 0; j < c.live_cols(); ++j) {
    // With each position the parent of the one before and counts 4, 3, 2, 2, the first three
    // positions share front 0. The last opens front 1, because 2 - 1 is not 2.
    const bool joins = j > 0 && c.front_parent[j - 1] == j &&
                       entries_in_row_of_r(c, j - 1) - 1 == entries_in_row_of_r(c, j);
    if (!joins) ++count;
    front_of[j] = count - 1;
  }
  return count;
}

void cut_pivots(sparse_qr_context& c, const int* front_of) {
  c.front_first_col[0] = 0;
  // Positions ascend within a front, so the last write leaves its end: front_of 0, 0, 1 gives the
  // bounds 0, 2, 3.
  for (int j = 0; j < c.live_cols(); ++j) c.front_first_col[front_of[j] + 1] = j + 1;
  c.dead_pivot_flags.fill(0);
  for (int f = 0; f < c.front_count; ++f) {
    sparse_qr_front& front = *(c.front_ptrs[f] = &c.fronts[f]);
    front.pivots = front.r_rows = c.front_first_col[f + 1] - c.front_first_col[f];
    front.dead_pivot = &c.dead_pivot_flags[c.front_first_col[f]];
    raise_to(c.max_front_pivots, front.pivots);
  }
}

/// The tree of the fronts takes the place of that of the positions, behind what is still read.
void link_fronts(sparse_qr_context& c, const int* front_of) {
  for (int f = 0; f < c.front_count; ++f) {
    // The last pivot of a front has the link that leads out of it. Its position is at least f, so
    // writing element f destroys nothing that a later front has yet to read.
    const int above = c.front_parent[c.front_first_col[f + 1] - 1];
    const int parent = c.front_parent[f] = above < 0 ? -1 : front_of[above];
    if (parent >= 0) ++c.front(parent).child_count;
    // The last front to skip its successor decides, so from chain_start on a front is either a
    // root or a child of the one before which it stands.
    if (parent > f + 1) c.chain_start = f + 1;
  }
  int* list = c.child_lists.data();
  for (sparse_qr_front& front : c.fronts) {
    front.children = list;
    // Reserves the children's places and sets the count back to 0, so that it can serve as the
    // cursor of the loop below.
    list += std::exchange(front.child_count, 0);
  }
  for (int f = 0; f < c.front_count; ++f) {
    if (c.front_parent[f] < 0) continue;
    sparse_qr_front& parent = c.front(c.front_parent[f]);
    parent.children[parent.child_count++] = f;
  }
}

// Lists the leaves, then each parent once its last child has been passed; front_order is its own
// queue meanwhile. A leaf is entered negated, so the list is read through front_in_turn. The
// counters overwrite front_of in the scratch, so link_fronts must be done.
void order_fronts(sparse_qr_context& c) {
  int* const remaining = c.scratch.data();
  int listed = 0;
  for (int f = 0; f < c.front_count; ++f) {
    remaining[f] = c.front(f).child_count;
    if (remaining[f] == 0) c.front_order[listed++] = -f;
  }
  for (int k = 0; k < listed; ++k) {
    const int parent = c.front_parent[c.front_in_turn(k)];
    if (parent >= 0 && --remaining[parent] == 0) c.front_order[listed++] = parent;
  }
}

/// Both sizings. A dead pivot leaves its row to the later columns, so the rank-detecting one takes
/// every front as if it had as many more rows as it has pivots.
class sizing {
 public:
  // Keeps its own copy of rank_detect, because size_front may raise the flag in the context while
  // the rules of this pass must stay as they began.
  explicit sizing(sparse_qr_context& context)
      : c_(context),
        rank_detect_(context.rank_detect != 0),
        rows_of_(context.scratch.data()),
        staircase_(work_array<int>(context.max_front_cols)),
        local_column_(work_array<int>(context.live_cols())) {}

  void run() {
    c_.max_front_rows = c_.max_block_rows = 0;
    c_.max_front_entries = c_.max_front_entries_below_chain = c_.max_front_work = 0;
    c_.row_slot_total = c_.reflector_total = c_.r_storage_size = c_.v_storage_size = 0;
    for (int k = 0; k < c_.front_count; ++k) count_rows(c_.front_in_turn(k));

    c_.front_row_slots.reset();
    c_.front_row_lists.reset();
    c_.col_row_counts.reset();
    alloc_stage(c_, qr_stage::sizing);

    c_.cb_row_offset.fill(0);
    for (int k = 0; k < c_.front_count; ++k) size_front(c_.front_in_turn(k));
    // The length of slot i stands in element i + 1, so lengths 3, 2, 4 become offsets 0, 3, 5 and
    // the total 9.
    std::partial_sum(c_.cb_row_offset.begin(), c_.cb_row_offset.end(), c_.cb_row_offset.begin());
    c_.cb_storage_size = c_.cb_row_offset.back();
    c_.row_position.fill(-1);
  }

 private:
  int most_dead(int f) const { return rank_detect_ ? c_.front(f).pivots : 0; }

  /// The rows of a front and its dead pivots: the columns that its reflectors could reach.
  std::int64_t reach(int f) const { return std::int64_t{rows_of_[f]} + most_dead(f); }

  int columns_reached(int f) const {
    return static_cast<int>(std::min<std::int64_t>(reach(f), c_.front(f).col_count));
  }

  // With 5 rows, 2 pivots and 6 columns, 5 columns are reached and 3 rows go on. Under rank
  // detection the reach is 7, cut to 6, and 4 rows go on: as many as the columns behind the
  // pivots.
  int rows_handed_on(int f) const { return std::max(0, columns_reached(f) - c_.front(f).pivots); }

  /// Whether its contribution rows are certain to form a triangle.
  bool hands_on_triangle(int f) const { return !rank_detect_ && reach(f) > c_.front(f).col_count; }

  // Adds the rows of A led by the front's pivots to those its children hand on, so the children
  // must have been counted. source_rows differs: it takes in the rows of A of the whole subtree,
  // before any reduction.
  void count_rows(int f) {
    sparse_qr_front& front = c_.front(f);
    int rows = c_.lead_row_ptr[c_.front_first_col[f + 1]] - c_.lead_row_ptr[c_.front_first_col[f]];
    front.source_rows = rows;
    front.pivots_below = 0;
    for (const int child : front.child_fronts()) {
      const sparse_qr_front& below = c_.front(child);
      front.source_rows += below.source_rows;
      front.pivots_below += below.pivots_below + below.pivots;
      rows += rows_handed_on(child);
    }
    rows_of_[f] = rows;
    c_.r_storage_size += front.r_size();
    c_.reflector_total += staircase_length(front, rows, rank_detect_);
    c_.row_slot_total += rows;
    raise_to(c_.max_front_rows, rows);
  }

  // The children must come first, as their slots are passed on. gather_rows has to precede the
  // room calculations, which read the staircase it leaves.
  void size_front(int f) {
    sparse_qr_front& front = c_.front(f);
    front.cb_rows = c_.front_row_slots.data() + row_offset_;
    front.row_list = c_.front_row_lists.data() + row_offset_;
    front.col_row_count = c_.col_row_counts.data() + staircase_offset_;
    front.row_count = rows_of_[f];
    row_offset_ += rows_of_[f];
    staircase_offset_ += staircase_length(front, rows_of_[f], rank_detect_);

    const std::int64_t columns = front.col_count, entries = rows_of_[f] * columns;
    raise_to(c_.max_front_entries, entries);
    if (f < c_.chain_start) raise_to(c_.max_front_entries_below_chain, entries);
    raise_to(c_.max_front_work, contribution_panel_width * columns);

    gather_rows(f);
    lengthen_slots(f);
    front.v_size = room_for_scalars(f) + room_for_pivot_panels(f) + room_for_contribution_panels(f);
    c_.v_storage_size += front.v_size;
    for (int j = 0; j < front.pivots; ++j) {
      // Pivot j needs j + 1 rows that begin no later than its column. A staircase of 2, 2, 2
      // leaves the third pivot without one.
      if (staircase_[j] <= j) c_.rank_detect = 1;
    }
  }

  /// Fills the front's slots and the staircase. A row of A opens a new slot; a contribution row
  /// brings its own.
  void gather_rows(int f) {
    const sparse_qr_front& front = c_.front(f);
    // Entries of earlier fronts may remain: the columns looked up below are contribution columns
    // of children, which front_columns has put into this front's list.
    for (int j = 0; j < front.col_count; ++j) local_column_[front.col_list[j]] = j;
    std::fill_n(staircase_.data(), front.col_count, 0);

    int* slot = front.cb_rows;
    for (int j = 0; j < front.pivots; ++j) {
      staircase_[j] = static_cast<int>(c_.rows_led_by(front.col_list[j]).size());
      for (int i = 0; i < staircase_[j]; ++i) *slot++ = next_slot_++;
    }
    for (const int g : front.child_fronts()) {
      const sparse_qr_front& child = c_.front(g);
      const int rows = rows_handed_on(g), step = hands_on_triangle(g) ? 1 : 0;
      // The child's first slots carry its contribution rows, so they keep their numbers in the
      // parent.
      slot = std::copy_n(child.cb_rows, rows, slot);
      for (int t = 0; t < rows; ++t) {
        // Row t of a triangle begins t columns behind the child's pivots. Otherwise the rows are
        // all counted from the first of those columns.
        ++staircase_[local_column_[child.col_list[child.pivots + t * step]]];
      }
    }
    // From here staircase_[j] counts the rows that begin at or before column j: 2, 0, 1 becomes 2,
    // 2, 3.
    std::partial_sum(staircase_.data(), staircase_.data() + front.col_count, staircase_.data());
  }

  /// A slot is as long as the longest row that it ever carries.
  void lengthen_slots(int f) {
    const sparse_qr_front& front = c_.front(f);
    const int width = front.col_count - front.pivots, step = hands_on_triangle(f) ? 1 : 0;
    const int slots = std::min(rows_of_[f], rank_detect_ ? width : std::max(front.pivots, width));
    for (int t = 0; t < slots; ++t) {
      // A triangle 3 columns wide needs lengths 3, 2, 1. If there are more pivots than that, t can
      // pass the width; the negative length then changes nothing, as the maxima start at 0.
      raise_to(c_.cb_row_offset[front.cb_rows[t] + 1], width - t * step);
    }
  }

  // An upper bound: the first branch adds the pivots even without rank detection. With 2 pivots
  // and 6 columns, 3 rows give 5; 5 rows give 5, or 6 under rank detection.
  std::int64_t room_for_scalars(int f) const {
    const sparse_qr_front& front = c_.front(f);
    const std::int64_t with_all_dead = std::int64_t{rows_of_[f]} + front.pivots;
    if (with_all_dead < front.col_count) return with_all_dead;
    return std::max(columns_reached(f), front.pivots);
  }

  // A front has at least one pivot, so the index is valid. The height is the number of rows that
  // begin by the last pivot column.
  std::int64_t room_for_pivot_panels(int f) {
    const int pivots = c_.front(f).pivots, height = staircase_[pivots - 1];
    raise_to(c_.max_block_rows, height);
    return std::int64_t{pivots} * height;
  }

  std::int64_t room_for_contribution_panels(int f) {
    const sparse_qr_front& front = c_.front(f);
    // The rows from the diagonal down in column j, with one more for each pivot that might have
    // died and left its row behind.
    const auto height = [&](int j) { return staircase_[j] - j + most_dead(f); };
    for (int j = front.pivots; j < columns_reached(f); ++j) raise_to(c_.max_block_rows, height(j));
    if (reach(f) <= front.col_count) return 0;

    std::int64_t room = 0;
    for_each_contribution_run(front, [&](share run) {
      // Each run takes a square of its width and a block as high as its last column requires: 4
      // columns with height 3 take 4 * (4 + 3) = 28.
      room += run.count * (std::int64_t{run.count} + std::max(height(run.end() - 1), 1));
    });
    return room;
  }

  sparse_qr_context& c_;
  const bool rank_detect_;
  int* const rows_of_;  ///< The most rows that each front can have.
  const array<int> staircase_, local_column_;
  std::int64_t row_offset_ = 0, staircase_offset_ = 0;
  int next_slot_ = 0;
};

}  // namespace

bool find_fronts(sparse_qr_context& c) {
  int* const front_of = c.scratch.data();
  c.front_count = number_fronts(c, front_of);
  alloc_stage(c, qr_stage::fronts);
  cut_pivots(c, front_of);
  link_fronts(c, front_of);
  order_fronts(c);

  std::int64_t total = 0;
  // A front's list is as long as its first row of R, so the total is known before a list is built.
  for (int f = 0; f < c.front_count; ++f) total += entries_in_row_of_r(c, c.front_first_col[f]);
  if (!fits_int(total)) return false;
  c.col_list_total = static_cast<int>(total);
  alloc_stage(c, qr_stage::column_lists);
  return true;
}

/// The columns of a front are those of its first row of R. Rows of A that begin at a later pivot
/// add none.
void front_columns(sparse_qr_context& c) {
  const row_pattern a = c.pattern();
  int* const marker = c.scratch.data();
  std::fill_n(marker, c.live_cols(), 0);
  for (int f = 0; f < c.front_count; ++f) {
    const int first = c.front_first_col[f];
    int* const list = &c.front_col_lists[c.front_col_ptr[f]];
    int count = 0;
    const auto add = [&](int position) {
      // Marks are f + 1 because 0 means unmarked; a new front thus needs no clearing.
      if (std::exchange(marker[position], f + 1) != f + 1) list[count++] = position;
    };

    sparse_qr_front& front = c.front(f);
    for (const int row : c.rows_led_by(first)) {
      for (int e = a.begin(row); e < a.end(row); ++e) add(c.col_iperm[a.column(e)]);
    }
    for (const int g : front.child_fronts()) {
      // A child has a lower number than its parent, so its list is already complete and sorted.
      const sparse_qr_front& child = c.front(g);
      std::for_each(child.col_list + child.pivots, child.col_list + child.col_count, add);
    }
    // The pivots are the lowest positions of the front, so sorting puts them at the head, where
    // col_list is split at `pivots`.
    sort_ints(list, count);
    front.col_list = list;
    front.col_count = count;
    c.front_col_ptr[f + 1] = c.front_col_ptr[f] + count;
    raise_to(c.max_front_cols, count);
  }
}

void symbolic(sparse_qr_context& context) { sizing(context).run(); }

}  // namespace zeb::sparse::qr
