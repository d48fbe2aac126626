/// What the sparse drivers do to their dense operands around a kernel, one column or row at a time.
#pragma once

#include "zeb/blas.hpp"
#include "zeb_core/scalar.hpp"
#include "zeb_core/spblas/auxiliary.hpp"

namespace zeb::spblas {

/// The contiguous lines of a dense operand: its columns, or its rows if it is row-major.
struct lines {
  int count, length;
};

constexpr lines lines_of(int rows, int columns, bool row_major = false) {
  return row_major ? lines{rows, columns} : lines{columns, rows};
}

constexpr lines vector_of(int length) { return {1, length}; }

template <class T>
void clear(lines shape, T* c, int ldc) {
  for (int line = 0; line < shape.count; ++line) core::zeros(at(c, ldc, 0, line), shape.length);
}

/// C := beta C; a beta of 0 leaves no trace of what C held.
template <class T>
void apply_beta(lines shape, T beta, T* c, int ldc) {
  int nonzero;
  core::zerocheck(beta, &nonzero);
  if (nonzero == 0) return clear(shape, c, ldc);
  for (int line = 0; line < shape.count; ++line) {
    layer::scal(shape.length, beta, at(c, ldc, 0, line), 1);
  }
}

/// C := B, and then alpha C if `scales`.
template <class T>
void copy_and_scale(lines shape, bool scales, T alpha, const T* b, int ldb, T* c, int ldc) {
  for (int line = 0; line < shape.count; ++line) {
    layer::copy(shape.length, at(b, ldb, 0, line), 1, at(c, ldc, 0, line), 1);
    if (scales) layer::scal(shape.length, alpha, at(c, ldc, 0, line), 1);
  }
}

/// C += alpha B: the product with a unit diagonal.
template <class T>
void add_multiple(lines shape, T alpha, const T* b, int ldb, T* c, int ldc) {
  for (int line = 0; line < shape.count; ++line) {
    layer::axpy(shape.length, alpha, at(b, ldb, 0, line), 1, at(c, ldc, 0, line), 1);
  }
}

}  // namespace zeb::spblas
