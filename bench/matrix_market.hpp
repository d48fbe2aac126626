/// The user's own matrices: the Matrix Market files of the folder that `MATRICES` names.
#pragma once

#include <functional>
#include <string>

#include "tests/support/problems.hpp"

namespace zeb::bench {

struct market_matrix {
  /// The values without their imaginary parts.
  test::csr_matrix<double> real_part() const;

  bool is_square() const { return whole.rows == whole.columns; }

  std::string name;
  bool is_complex = false, is_symmetric = false, is_hermitian = false;
  /// Zero-based, with both triangles; a file without values has ones.
  test::csr_matrix<zeb_complex_double> whole;
};

/// Calls body(matrix) for the files in the order of their names; without `MATRICES` there are none.
void for_each_market_matrix(const std::function<void(const market_matrix&)>& body);

}  // namespace zeb::bench
