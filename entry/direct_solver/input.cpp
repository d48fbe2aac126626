/*
 * Checks the caller's compressed rows and turns them into the pattern the rest works on: counted
 * from 1, ascending in each row and without duplicates. `check_pattern` has to succeed first,
 * since `make_clean_copy` indexes by the caller's numbers without testing them. If the input is in
 * order already, the copy is a mere shift and `clean_position` is not filled; otherwise it gives
 * each of the caller's entries its place in the copy. `gather_values` follows that same array, and
 * so either passes the caller's values through or sums them into their places.
 */
#include "entry/direct_solver/input.hpp"

#include <cstdarg>
#include <cstdio>
#include <functional>

#include "entry/direct_solver/phases.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/direct_solver/index_lists.hpp"

namespace zeb::direct_solver {
namespace {

// `row` counts from 0, but the columns keep the caller's base, so each reader has to subtract
// `given.base`.
std::span<const int> columns_of(const callers_pattern& given, int row) {
  return index_lists{given.row_starts, given.columns, given.base}[row];
}

template <class NeedsDiagonal>
bool is_clean(const callers_pattern& given, NeedsDiagonal needs_diagonal) {
  for (int row = 0; row < given.n; ++row) {
    const std::span<const int> columns = columns_of(given, row);
    // `greater_equal` also finds equal neighbours, so a duplicate makes the row unclean just as a
    // wrong order does. The binary search below needs the strict order proved here.
    if (std::ranges::adjacent_find(columns, std::greater_equal()) != columns.end()) return false;
    if (needs_diagonal(row) && !std::ranges::binary_search(columns, row + given.base)) return false;
  }
  return true;
}

/// Appends a row to the copy, and tells its entries their places.
void append_clean_row(const callers_pattern& given, int row, bool with_diagonal,
                      solver_state_base& state) {
  array<int>& ja = state.pattern.ja;
  const std::size_t first = ja.size();
  for (const int column : columns_of(given, row)) ja.push_back(column - given.base + 1);
  // The diagonal is added even if the row has it, and `unique` merges the two. With base 0, row 1
  // with columns 2, 0, 2 becomes 3, 1, 3, 2, then 1, 2, 3, 3 and at last 1, 2, 3.
  if (with_diagonal) ja.push_back(row + 1);
  std::sort(ja.begin() + first, ja.end());
  ja.resize(std::unique(ja.begin() + first, ja.end()) - ja.begin());
  // The row start written next is the size plus 1, which has to fit in an int.
  if (ja.size() >= INT32_MAX) throw std::bad_alloc();
  state.pattern.ia[row + 1] = static_cast<int>(ja.size()) + 1;

  // Walks in the caller's order of entries. Duplicates find the same place, which is how their
  // values come to be added up.
  int* place = state.clean_position.data() + (given.row_starts[row] - given.base);
  for (const int column : columns_of(given, row)) {
    const int* const found =
        std::lower_bound(ja.begin() + first, ja.end(), column - given.base + 1);
    *place++ = static_cast<int>(found - ja.begin());
  }
}

/// 64-bit indices, read as 32-bit ones, have a 0 at every other place.
bool look_like_64_bits(const int* starts, int count) {
  // The row starts 0, 3, 5 in 64 bits read as 0, 0, 3, 0, 5. Proper row starts may hold such zeros
  // too, so this is a hint only for input that is refused anyway.
  for (int i = 1; i < count; i += 2) {
    if (starts[i] != 0) return false;
  }
  return true;
}

/// Why these row starts are refused. It looks only once they are.
int refuse_starts(const callers_pattern& given, int message_level) {
  const int *const starts = given.row_starts, *const end = starts + given.n + 1;
  if (starts[0] != given.base) {
    return bad_input(message_level, "the row starts begin with %d; %s ZEB_KIV_ZERO_BASED, with %d",
                     starts[0], given.base == 0 ? "under" : "without", given.base);
  }
  if (look_like_64_bits(starts, given.n + 1)) {
    return bad_input(message_level, "the row starts look like 64-bit integers; they have 32 bits");
  }
  // The first start below its predecessor ends the faulty row. For 0, 4, 3 with base 0 that is the
  // start at index 2, so row 1 is named.
  const auto row = std::is_sorted_until(starts, end) - starts - 1 + given.base;
  return bad_input(message_level, "row %td ends before it starts", row);
}

int refuse_column(const callers_pattern& given, int row, int column, int message_level) {
  const int first = given.base, last = given.n - 1 + given.base;
  if (column < first || column > last) {
    return bad_input(message_level, "row %d has an entry in column %d; the columns are %d to %d",
                     row + given.base, column, first, last);
  }
  // A column within the range can only have been refused for lying left of the diagonal.
  return bad_input(message_level,
                   "row %d has an entry below the diagonal; this type stores the upper triangle",
                   row + given.base);
}

}  // namespace

int bad_input(int message_level, const char* mistake, ...) {
  // Other levels leave before any formatting. A longer text is cut to fit the buffer.
  if (message_level != 1) return ZEB_KIV_BAD_INPUT;
  char text[200];
  std::va_list values;
  va_start(values, mistake);
  std::vsnprintf(text, sizeof text, mistake, values);
  va_end(values);
  std::fprintf(stderr, "zeb: %s\n", text);
  return ZEB_KIV_BAD_INPUT;
}

int check_pattern(const callers_pattern& given, int type, int message_level) {
  const int *const starts = given.row_starts, n = given.n;
  if (n == 0) return ZEB_KIV_SUCCESS;
  if (starts == nullptr) return bad_input(message_level, "the row starts are a null pointer");
  if (starts[0] != given.base || !std::is_sorted(starts, starts + n + 1)) {
    return refuse_starts(given, message_level);
  }
  // Even with base 0 the copy's last row start is the number of entries plus 1, which would
  // overflow here.
  if (given.entries() == INT32_MAX) return bad_input(message_level, "there are too many entries");
  if (given.columns == nullptr) {
    if (given.entries() == 0) return ZEB_KIV_SUCCESS;
    return bad_input(message_level, "the columns are a null pointer");
  }
  for (int row = 0; row < n; ++row) {
    // For a symmetric type a row begins at its own diagonal, so one comparison covers both the
    // range and the triangle.
    const int lowest = (is_unsymmetric(type) ? 0 : row) + given.base;
    for (const int column : columns_of(given, row)) {
      if (column < lowest || column - given.base >= n) {
        return refuse_column(given, row, column, message_level);
      }
    }
  }
  return ZEB_KIV_SUCCESS;
}

int count_marked(const int* marks, int n) {
  return static_cast<int>(std::count(marks, marks + n, 1));
}

bool is_valid_change_list(const int* list, int n) {
  if (list == nullptr || list[0] < 0) return false;
  // The list is a count and then pairs, of which only the first number is tested as a row: 2, 4,
  // 7, 0, 1 names the rows 4 and 0.
  for (offset i = 0; i < list[0]; ++i) {
    if (list[1 + 2 * i] < 0 || list[1 + 2 * i] >= n) return false;
  }
  return true;
}

void make_clean_copy(const callers_pattern& given, bool will_be_matched, const int* marks,
                     solver_state_base& state) {
  const auto needs_diagonal = [&](int row) {
    return !will_be_matched || (marks != nullptr && marks[row] == 1);
  };
  if (is_clean(given, needs_diagonal)) {
    state.pattern = {shifted(given.row_starts, given.n + 1, 1 - given.base),
                     shifted(given.columns, given.entries(), 1 - given.base)};
    return;
  }
  state.pattern.ia = array<int>(given.n + 1, 1);
  // Each row gains at most one entry, its diagonal, so the appending never has to reallocate.
  state.pattern.ja.reserve(std::size_t{1} * given.entries() + given.n);
  state.clean_position = array<int>(given.entries());
  for (int row = 0; row < given.n; ++row) append_clean_row(given, row, needs_diagonal(row), state);
}

template <class T>
const T* gather_values(solver_state<T>& state, const T* values) {
  if (!state.clean_position) return values;
  const offset block = offset{state.block_size} * state.block_size;
  state.clean_values.resize(state.entries() * block);
  // A diagonal entry that only the copy has receives no value below and stays 0.
  state.clean_values.fill(T{0});
  for (const int place : state.clean_position) {
    for (offset k = 0; k < block; ++k) state.clean_values[place * block + k] += *values++;
  }
  return state.clean_values.data();
}

template <class T>
const T* solver_call<T>::values() {
  // Gathered once per call; later requests get the same pointer.
  if (gathered == nullptr) gathered = gather_values(state, callers_values);
  return gathered;
}

#define ZEB_INSTANTIATE(p, T, R)                               \
  template const T* gather_values(solver_state<T>&, const T*); \
  template const T* solver_call<T>::values();
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE)

}  // namespace zeb::direct_solver
