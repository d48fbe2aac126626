/// The answers to the drivers' tuning queries, from one table.

#include <algorithm>
#include <climits>
#include <cstdint>
#include <string_view>

#include "zeb_core/lapack/auxiliary.hpp"
#include "zeb_core/lapack/tsqr.hpp"
#include "zeb_core/serv.hpp"
#include "zeb_core/split.hpp"

namespace zeb::core {
namespace {

using enum tuning_query;

/// What a driver passes with its query.
struct question {
  char precision;
  const char* options;
  int n1, n2, n3, n4;
};

struct tuning {
  std::string_view families;  ///< Routine names without their precision letter, between blanks.
  tuning_query query;
  int (*answer)(const question&);
};

template <int value>
int always(const question&) {
  return value;
}

/// Blocks gain 1.3 to 2 at orders 200 and 1000, but lose 5 to 15% in double complex.
int packed_reduction_block_size(const question& q) { return q.precision == 'Z' ? 1 : 32; }

/// 32 is best up to order 1000, and 48 a twentieth better at 2000. An answer of k or more would
/// send the driver to its unblocked routine.
int q_block_size(const question& q) {
  return q.n3 >= 1500 ? 48 : std::clamp(q.n3 - q.n3 / 2, 1, 32);
}

/// The row block of the tall-skinny QR in units of n, no taller than the matrix needs. At
/// 100000 x 100, 2000 rows take a tenth less time than 1000 and a fifth less than 4000. With a few
/// columns, and in single real, 4000 are about a tenth better than 2000.
int tsqr_block_height(char precision, int m, int n) {
  if (n <= 0) return 1;
  const int rows = n <= 8 || precision == 'S' ? 4000 : 2000;
  return std::min(std::max(8, rows / n), blocks_for(m, n));
}

/// At least 800 and 4 n rows for a leaf: two leaves only draw level with one at 1000 rows of 4 to
/// 50 columns, and with leaves below 4 n rows the top QR takes what the further ones save.
int tsqr_leaves(int m, int n) { return std::max(1, m / 4 / std::max(200, n)); }

int getsqr_answer(const question& q) {
  if (q.n4 == getsqr_most_leaves) return tsqr_leaves(q.n1, q.n2);
  const std::int64_t height = tsqr_block_height(q.precision, q.n1, q.n2);
  return static_cast<int>(std::min<std::int64_t>(height * q.n2, INT_MAX));
}

// clang-format off
constexpr tuning table[] = {
    // LU and Cholesky
    // Threads break even at order 128 and gain 1.4 at 200; 32 columns of any length gain nothing.
    {"GETRF", crossover, [](const question& q) -> int {
       const double order = std::min(q.n1, q.n2);
       return order < 64 || order * q.n1 * q.n2 < 192.0 * 192 * 192;
     }},
    // The best of 8 to 256 at orders 200 to 8000; the panels of a tall matrix want to be narrow.
    {"GETRF", block_size, [](const question& q) {
       const int order = std::min(q.n1, q.n2);
       if (order < 256) return q.n1 > q.n2 || order < 128 ? 16 : 32;
       return order < 1200 ? 32 : order < 2500 ? 64 : order < 5000 ? 128 : 192;
     }},
    // The most blocks and panels in a task. Four blocks gain up to a tenth over one at order 2000.
    {"GETRF", blocks_in_a_task, always<4>},
    {"GETRF", panels_in_a_task, always<INT_MAX>},
    // Threads break even at order 128. OpenBLAS multiplies tiles of up to 96 without packing them,
    // and larger ones catch up only at 240.
    {"POTRF", block_size, [](const question& q) {
       return q.n1 < 192 ? 1 : q.n1 < 256 ? 48 : q.n1 < 800 ? 64 : q.n1 < 4000 ? 96 : 240;
     }},

    // Triangular inverse and packed reductions
    // The driver divides its blocks from both sides, which costs an ill-conditioned triangle many
    // digits. The core's routine keeps them, and goes parallel by itself.
    {"TRTRI", block_size, always<1>},
    {"SPTRD HPTRD", block_size, packed_reduction_block_size},

    // QR and the use of its Q
    // For tall matrices and wide complex ones; "B" asks for a workspace factor. 16 takes a third
    // less time than 32 at 5000 x 200, and a quarter more at 10000 x 1500. Up to 32 columns go to
    // one serial call, since the driver would factor them unblocked.
    {"GEQRF", block_size, [](const question& q) {
       if (q.options[0] == 'B') return 1;
       return q.n1 > q.n2 && q.n2 > 32 && q.n2 < 1000 ? 16 : 32;
     }},
    // The graph draws level with one serial call where m n k is about three million.
    {"GEQRF", crossover, [](const question& q) {
       return 3'000'000 / std::max(1, q.n1) / std::max(1, q.n2);
     }},
    // Unblocked, a single column takes a quarter to a half of the time.
    {"ORMQR UNMQR", block_size, [](const question& q) {
       const bool is_single_column = zeb_serv_lsame(q.options, "L") && q.n2 == 1;
       return is_single_column ? std::max(1, q.n3) : q_block_size(q);
     }},
    {"ORMLQ UNMLQ ORMQL UNMQL ORMRQ UNMRQ", block_size, q_block_size},
    // Each block costs two regions: 48 is a twentieth better than 32 at orders 1000 and 2000. Two
    // blocks are nearly twice as fast as none at 20000 x 30.
    {"ORGQR UNGQR", block_size, [](const question& q) {
       return q.n3 >= 500 ? 48 : std::clamp(q.n3 - q.n3 / 2, 1, 32);
     }},

    // Tall-skinny QR
    {"GETSQR", block_size, getsqr_answer},

    // Eigenvalue building blocks
    // The longest lines for serial (n1 = 1) and for unblocked rotations. From the left, slices win
    // from 64 columns and products from 250 to 1000. From the right, slices of one or two sequences
    // beat LAPACK from 512 rows, and products win from 1000 to 4000.
    {"BDSQR", crossover, [](const question& q) { return q.n1 == 1 ? 64 : 500; }},
    {"STEQR", crossover, [](const question& q) { return q.n1 == 1 ? 512 : 2000; }},
    // A parallel panel draws level where the triangle has about 2 MB.
    {"LATRD", crossover, [](const question& q) {
       return q.n1 >= (q.precision == 'S' ? 1000 : 700) ? q.n1 : 0;
     }},
    // The thin products of a panel grow dearer with its width, the updates cheaper: 12 is best at
    // order 1800, and 24 at 4000.
    {"SYTRD HETRD", block_size, [](const question& q) { return q.n1 < 2000 ? 12 : 24; }},
    // A panel draws level with unblocked steps near order 26 in single, 37 in double precision.
    {"SYTRD HETRD", crossover, always<28>},

    // Every other routine: unblocked, and no crossover.
    {"", block_size, always<1>},
    {"", least_block_size, always<2>},
};
// clang-format on

bool names(std::string_view families, std::string_view family) {
  while (!families.empty()) {
    const auto word = families.substr(0, families.find(' '));
    if (word == family) return true;
    families.remove_prefix(std::min(word.size() + 1, families.size()));
  }
  return false;
}

}  // namespace
}  // namespace zeb::core

int zeb_lapack_ilaenv(const int* query, const char* name, const char* options, const int* n1,
                      const int* n2, const int* n3, const int* n4) noexcept {
  using namespace zeb::core;
  const std::string_view family = name[0] == '\0' ? name : name + 1;
  for (const tuning& row : table) {
    if (row.query == tuning_query{*query} &&
        (row.families.empty() || names(row.families, family))) {
      return row.answer({name[0], options, *n1, *n2, *n3, *n4});
    }
  }
  return 0;
}

int zeb_lapack_ilaenv_dt(int precision, int routine, int query, int m, int n) noexcept {
  using namespace zeb::core;
  if (routine != tsqr_routine || precision < 0 || precision > 3) return 0;
  if (query == tsqr_row_block) return tsqr_block_height("SDCZ"[precision], m, n);
  return query == tsqr_most_leaves ? tsqr_leaves(m, n) : 0;
}
