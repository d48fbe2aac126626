/// Into which pieces the products of a handle cut its rows, as the core's kernels see them.

#include "tests/sparse/multiply.hpp"
#include "tests/support/application.hpp"
#include "tests/support/call_log.hpp"
#include "tests/support/core_watch.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/sparse/multiply_kernels.hpp"

namespace {
/// The first and the second argument: [begin, end), or two counts in DIA.
zeb::test::call_log<std::pair<int, int>> pieces;
}  // namespace

// These record the piece, and pass the call on.
#define ZEB_RECORDED(name, count)                              \
  void name(ZEB_LIST_##count(ZEB_PARAMETER, name)) noexcept {  \
    pieces.add({argument_0, argument_1});                      \
    ZEB_CORES_OWN(name)(ZEB_LIST_##count(ZEB_ARGUMENT, name)); \
  }
ZEB_RECORDED(zeb_sparse_d_csr_ng_n_mv_ker_i4, 10)
ZEB_RECORDED(zeb_sparse_d_bsr0ng_n_mv_ker_i4, 11)
ZEB_RECORDED(zeb_sparse_d_xESB_SpMV_4_i4, 13)
ZEB_RECORDED(zeb_sparse_d_xESB_SpMV_8_i4, 13)
ZEB_RECORDED(zeb_sparse_d_dia_mv_ker_i4, 10)
ZEB_RECORDED(zeb_sparse_d_csr_ng_n_mm_c_ker_i4, 14)
ZEB_RECORDED(zeb_sparse_d_csr_ng_n_mm_f_ker_i4, 14)
ZEB_RECORDED(zeb_sparse_d_bsr_ng_n_mm_rows_i4, 17)

namespace zeb::test {
namespace {

struct product_kind {
  const char* name;
  int block_size = 1;
  int calls = 0;   ///< For the inspector, if there is to be one.
  int layout = 0;  ///< Of a dense X; otherwise it is a vector.
};

constexpr product_kind all_kinds[] = {
    {"CSR mv"},
    {"ESB mv", 1, ZEB_SPARSE_CALLS_FOR_ESB},
    {"DIA mv", 1, ZEB_SPARSE_CALLS_FOR_DIA},
    {"BSR mv", 2},
    {"CSR mm by rows", 1, 0, dense_layout::row_major},
    {"CSR mm by columns", 1, 0, dense_layout::column_major},
    {"BSR mm by rows", 2, 0, dense_layout::row_major},
    {"BSR mm by columns", 2, 0, dense_layout::column_major},
};

/// The pieces of one product on 8 threads, which must be right.
std::vector<std::pair<int, int>> pieces_of(const product_kind& kind, const sparse<double>& model) {
  const storage_form form{
      kind.block_size == 1 ? sparse_format::csr : sparse_format::bsr, 0, {}, kind.block_size};
  const stored_matrix<double> a(model, form);
  if (kind.calls != 0) optimize_products(a, op::plain, general, kind.calls);
  const product_case<double> product(model, false, kind.layout == 0 ? 1 : 5);
  return pieces.sorted_during([&] {
    in_arena(8, [&] {
      EXPECT_TRUE(kind.layout == 0 ? product.mv(a, op::plain, general)
                                   : product.mm(a, op::plain, general, kind.layout));
    });
  });
}

TEST(pieces, are_several_for_a_large_product_and_one_for_a_small_one) {
  const auto large = integer_band<double>(20'000, 9, 40), small = integer_band<double>(100, 9, 40);
  for (const product_kind& kind : all_kinds) {
    SCOPED_TRACE(kind.name);
    EXPECT_GE(pieces_of(kind, large).size(), 8u);
    EXPECT_EQ(pieces_of(kind, small).size(), 1u);
  }
}

TEST(pieces, share_out_the_entries_where_the_long_rows_lie_together) {
  sparse<double> model = integer_band<double>(20'000, 2, 40);
  for (int e = 0; e < 60'000; ++e) model.entries.push_back({e % 100, e / 100, 1.0});
  for (const product_kind& kind : all_kinds) {
    if (kind.calls != 0) continue;  // Their kernels see no rows.
    SCOPED_TRACE(kind.name);
    std::size_t longest = 0;
    for (const auto& [begin, end] : pieces_of(kind, model)) {
      longest = std::max<std::size_t>(
          longest, std::ranges::count_if(model.entries, [&, size = kind.block_size](const auto& e) {
            return e.row >= begin * size && e.row < end * size;
          }));
    }
    EXPECT_LT(longest, model.entries.size() / 8);
  }
}

}  // namespace
}  // namespace zeb::test
