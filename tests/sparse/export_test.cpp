/// Export and the conversion to CSR, from every format.

#include <chrono>

#include "tests/sparse/handles.hpp"
#include "tests/support/core_watch.hpp"

namespace zeb::test {
namespace {

ZEB_TYPED_SUITE(sparse_export, all_types);

TYPED_TEST(sparse_export, gives_op_a_of_every_handle) {
  using T = TypeParam;
  const core_watch no_leaks;
  for_each_sample<T>([](const sparse<T>& model, storage_form form) {
    for (const int first : operations) {
      const stored_matrix<T> a(model, form);
      EXPECT_TRUE(holds(a, dense_of(model, first), first));
      for (const int next : operations) EXPECT_TRUE(holds(a, dense_of(model, next), next));
    }
  });
}

TYPED_TEST(sparse_export, converted_handle_outlives_its_source) {
  using T = TypeParam;
  const core_watch no_leaks;
  for_each_sample<T>([](const sparse<T>& model, storage_form form) {
    for (const int operation : operations) {
      handle c;
      ASSERT_EQ(zeb_sparse_convert_csr_i4(stored_matrix<T>(model, form), operation, c.out()), 0);
      EXPECT_EQ(c->format, sparse_format::csr);
      EXPECT_EQ(c->indexing, form.base);
      EXPECT_TRUE(c->own_record->owns_arrays);
      EXPECT_TRUE(holds(c, dense_of(model, operation)));
    }
  });
}

}  // namespace
}  // namespace zeb::test
