/// A basis that grew from one vector holds one direction of each eigenspace, however often the
/// value occurs. So further searches follow, each without the pairs found so far, as long as a
/// better one than the worst of these is missing.

#include "sparse/eigen/krylov_schur.hpp"

#include <optional>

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

/// After so many iterations a basis of the whole space, which finds all pairs at once, would have
/// been cheaper. A basis that the caller has chosen is kept to.
template <class T>
int worthwhile_iterations(const linear_operator<T>& op, int basis_size, const int* parameters) {
  // The whole basis takes 260 MB in double precision.
  constexpr int longest = 2000;
  const int n = op.length(), limit = parameters[ZEB_SPARSE_EV_ITERATIONS];
  if (parameters[ZEB_SPARSE_EV_BASIS] != 0 || n > longest) return limit;
  // What seems complex at the end is refused, though further restarts may show it to be real.
  const bool is_pencil = op.factor() != nullptr;
  if (is_pencil && !is_symmetric_matrix<T>(op.matrix())) return limit;
  // A unit took 0.05 to 0.15 ns on one thread, in restarts and in whole bases of orders from 400 to
  // 2000, with few entries in a row and with full rows; with a pencil, whose new columns take a
  // solve with B, it took 0.1 to 0.8 ns for orders from 300 to 1400.
  const double new_column = is_pencil ? op.entries() + 100.0 * n : 12.0 * op.entries();
  const auto price = [&](double columns, double new_columns) {
    return columns * columns * (n + 3 * columns) + new_columns * new_column;
  };
  const double iterations = price(n, n) / price(basis_size, basis_size / 2);
  // The default limit of 10000 leaves room for the whole basis.
  return static_cast<int>(std::min<double>(std::min(limit, 9999), iterations + 1));
}

/// Nothing if the search has reached a limit below the caller's own.
template <class T>
std::optional<eigenpairs<T>> find_pairs(linear_operator<T>& op, spectrum_end end, int k0,
                                        const int* parameters, int basis_size,
                                        int most_iterations) {
  krylov_schur_search<T> search(op, end, k0, parameters, basis_size, most_iterations);
  search.run();
  search.complete_pairs();
  if (search.aim_beyond(search.pairs().values)) add_missing_copies(search, op, k0);
  if (search.has_reached_limit() && most_iterations < parameters[ZEB_SPARSE_EV_ITERATIONS])
    return {};
  return std::move(search.pairs());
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
  const int basis_size = basis_size_for(k0, op.length(), parameters);
  const auto find = [&](int columns, int most_iterations) {
    return find_pairs(op, end, k0, parameters, columns, most_iterations);
  };
  auto pairs = find(basis_size, worthwhile_iterations(op, basis_size, parameters));
  const int limit = parameters[ZEB_SPARSE_EV_ITERATIONS];
  if (!pairs) status_of([&] { pairs = find(op.length(), limit); });
  // Where there is no memory for the whole basis, restarts may still get there.
  if (!pairs) pairs = find(basis_size, limit);
  for (int i = 0; i < pairs->count; ++i) op.scale(pairs->vector(i));
  return std::move(*pairs);
}

template eigenpairs<float> krylov_schur(linear_operator<float>&, spectrum_end, int, const int*);
template eigenpairs<double> krylov_schur(linear_operator<double>&, spectrum_end, int, const int*);

}  // namespace zeb::sparse::eigen
