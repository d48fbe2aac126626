/// The product that carries nearly all the work of a sparse factorization. It is subtracted from
/// the registers straight into scattered rows and columns, so it never passes through memory.
#pragma once

#include <cstddef>

namespace zeb::direct_solver {

/// Where the rows, or the columns, of a product go in its target; counted from 0.
struct placement {
  const int* list = nullptr;  ///< Ascending; null stands for 0, 1, 2 ...
  int shift = 0;              ///< Is added to every entry of the list.

  int operator[](int i) const { return (list != nullptr ? list[i] : i) + shift; }

  /// The places of the items from i on.
  placement from(int i) const {
    return list != nullptr ? placement{list + i, shift} : placement{nullptr, shift + i};
  }

  placement shifted_by(int distance) const { return {list, shift + distance}; }
};

/// C(row_places, column_places) := C(row_places, column_places) - A D B'.
template <class T>
struct scattered_product {
  int rows, columns, depth;
  const T* a;  ///< rows x depth.
  int lda;
  const T* b;  ///< columns x depth.
  int ldb;
  bool conjugating = false;  ///< Whether ' conjugates, in B' and in the mirror image within D.

  /// D, on the diagonal of a block whose leading dimension is ldd; null for the identity. Where
  /// there are `pivots`, two negative ones mark a 2 x 2 block, of which the lower triangle is read.
  const T* d = nullptr;
  int ldd = ldb;
  const int* pivots = nullptr;

  T* c;
  int ldc;
  placement row_places, column_places;

  /// Entries (i, j) of the product with i < j are not needed; they may be subtracted or not.
  bool lower_only = false;

  /// `buffer` has room for B. With `may_go_parallel` a large product takes the library's threads.
  void subtract(T* buffer, bool may_go_parallel) const;
};

/// Into how many parallel sections to cut a step on so many rows with so many multiplications.
int sections_for(int rows, double multiplications);

}  // namespace zeb::direct_solver
