/// A basis that grew from one vector holds one direction of each eigenspace, however often the
/// value occurs. So further searches follow, each without the pairs found so far, as long as a
/// better one than the worst of these is missing.

#include "sparse/eigen/krylov_schur.hpp"

#include "sparse/eigen/krylov_schur_search.hpp"

namespace zeb::sparse::eigen {
namespace {

/// What the last run has found takes the place of worse pairs. Returns whether there was any.
template <class T>
bool take_better_pairs(krylov_schur_search<T>& search, found_pairs<T>& found) {
  const array<T>& values = found.values();
  const eigenpairs<T>& pairs = search.pairs();
  const auto is_better = [&](T a, T b) { return search.rank(a) < search.rank(b); };
  bool takes_any = false;
  for (int i = 0; i < static_cast<int>(values.size()); ++i) {
    const T* const worst = std::max_element(values.begin(), values.end(), is_better);
    if (!search.is_wanted(i) || !is_better(pairs.values[i], *worst)) continue;
    if (!found.is_other(pairs.vector(i))) continue;
    found.set(static_cast<int>(worst - values.begin()), pairs, i);
    takes_any = true;
  }
  return takes_any;
}

template <class T>
void add_missing_copies(krylov_schur_search<T>& search, linear_operator<T>& op, int k0) {
  search.complete_pairs();
  found_pairs<T> found(op, search.pairs(), k0, search.worst_value());
  const auto lacks_pairs = [&] {
    return search.aim_beyond(found.values()) && search.lacks_pairs(found);
  };
  if (!lacks_pairs()) return;
  while (search.run_without(found) && take_better_pairs(search, found)) {
    if (!lacks_pairs()) break;
  }
  search.settle_for(found);
}

}  // namespace

double scaled_residual(double residual, double eigenvalue, double rounding, const int* parameters) {
  // If all values of a tiny operator counted as 0, any vector would pass.
  const double largest_zero = std::min(0x1p-126, rounding);
  const bool is_relative =
      parameters[ZEB_SPARSE_EV_ABSOLUTE] == 0 && std::abs(eigenvalue) > largest_zero;
  return is_relative ? residual / std::abs(eigenvalue) : residual;
}

template <class T>
eigenpairs<T> krylov_schur(linear_operator<T>& op, spectrum_end end, int k0,
                           const int* parameters) {
  op.balance();
  krylov_schur_search<T> search(op, end, k0, parameters);
  search.run();
  if (search.aim_beyond(search.pairs().values)) add_missing_copies(search, op, k0);
  search.pairs().count = k0;
  for (int i = 0; i < k0; ++i) op.scale(search.pairs().vector(i));
  return std::move(search.pairs());
}

template eigenpairs<float> krylov_schur(linear_operator<float>&, spectrum_end, int, const int*);
template eigenpairs<double> krylov_schur(linear_operator<double>&, spectrum_end, int, const int*);

}  // namespace zeb::sparse::eigen
