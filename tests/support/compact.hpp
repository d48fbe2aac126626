/// Test matrices in the compact format, by way of the library's own packing.
#pragma once

#include <vector>

#include "tests/support/test.hpp"
#include "zeb_core/blas/compact.hpp"

namespace zeb::test {

struct compact_storage {
  int layout, format;
};

/// Calls body(storage) for both layouts of every format, and of the width 1.
template <class Body>
void on_each_compact_storage(Body body) {
  for (const int layout : {ZEB_COLUMN_MAJOR, ZEB_ROW_MAJOR}) {
    for (const int format :
         {+ZEB_COMPACT_128_BITS, +ZEB_COMPACT_256_BITS, +ZEB_COMPACT_512_BITS, 0}) {
      SCOPED_TRACE(describe("layout", layout, "format", format));
      body(compact_storage{layout, format});
    }
  }
}

/// Matrices of one size, packed with a leading dimension that leaves NaN between the lines.
template <class T>
class compact_matrices {
 public:
  compact_matrices(compact_storage storage, const std::vector<matrix<T>>& matrices)
      : storage_(storage),
        count_(static_cast<int>(matrices.size())),
        rows_(matrices[0].rows()),
        columns_(matrices[0].columns()) {
    std::vector<matrix<T>> stored;
    std::vector<const T*> addresses;
    for (const matrix<T>& a : matrices) addresses.push_back(stored.emplace_back(flipped(a)).data());
    ld_ = stored[0].rows() + 1;
    numbers_.assign(
        ld_ * stored[0].columns() * reals_in<T> * in_whole_packs<T>(count_, storage.format), NAN);
    overloads<ZEB_ALL(zeb_blas_, gepack_compact)>{}(storage.layout, rows_, columns_,
                                                    addresses.data(), stored[0].ld(), data(), ld_,
                                                    storage.format, count_);
  }

  real_t<T>* data() { return numbers_.data(); }
  int ld() const { return ld_; }

  std::vector<matrix<T>> unpacked() const {
    std::vector stored(count_, flipped(matrix<T>(rows_, columns_)));
    std::vector<T*> addresses;
    for (matrix<T>& a : stored) addresses.push_back(a.data());
    overloads<ZEB_ALL(zeb_blas_, geunpack_compact)>{}(
        storage_.layout, rows_, columns_, addresses.data(), stored[0].ld(), numbers_.data(), ld_,
        storage_.format, count_);
    for (matrix<T>& a : stored) {
      EXPECT_TRUE(a.frame_intact());
      a = flipped(a);
    }
    return stored;
  }

 private:
  /// A row-major matrix is stored like its column-major transpose.
  matrix<T> flipped(const matrix<T>& a) const {
    if (storage_.layout == ZEB_COLUMN_MAJOR) return a;
    return matrix<T>(a.columns(), a.rows()).fill([&](int i, int j) { return a(j, i); });
  }

  compact_storage storage_;
  int count_, rows_, columns_, ld_;
  std::vector<real_t<T>> numbers_;
};

}  // namespace zeb::test
