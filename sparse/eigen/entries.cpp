/// The six entries: they check their arguments, choose a method, and hand over what it has found.

#include <cmath>
#include <numeric>
#include <optional>

#include "sparse/eigen/contour.hpp"
#include "sparse/eigen/krylov_schur.hpp"
#include "sparse/eigen/preparation.hpp"
#include "sparse/eigen/singular_pairs.hpp"
#include "zeb_core/define.hpp"

namespace zeb::sparse::eigen {
namespace {

/// What all entries are asked, and where their answer goes.
template <class T>
struct eigen_call {
  // x is left out, since it may be null; check_request asks for it when vectors are wanted.
  bool is_complete() const { return which && parameters && a.handle && k && e && res; }
  // Relies on check_problem having refused letters other than 'L' and 'S'.
  spectrum_end end() const {
    return *which == 'L' ? spectrum_end::largest : spectrum_end::smallest;
  }

  // Reads parameters and the handle, so is_complete() must hold. In the automatic case, 2000 pairs
  // of 100000 rows are 2 percent and go to the other method, while 2000 of 1000000 rows are 0.2
  // percent and stay with Krylov-Schur.
  bool takes_krylov_schur() const {
    const int method = parameters[ZEB_SPARSE_EV_METHOD];
    if (method != ZEB_SPARSE_EV_AUTOMATIC) return method == ZEB_SPARSE_EV_KRYLOV_SCHUR;
    return k0 < 1000 || static_cast<double>(k0) / a.rows() < 0.005;
  }

  // Krylov-Schur goes by a parameter; the other methods take a null x as the wish for values
  // alone.
  bool wants_vectors() const {
    return takes_krylov_schur() ? parameters[ZEB_SPARSE_EV_VECTORS] != 0 : x != nullptr;
  }

  const char* which;
  int* parameters;
  described_matrix a;
  int k0;
  int* k;
  T *e, *x, *res;
};

// With a single matrix the callers pass it twice, and the comparisons between the two hold by
// themselves.
template <class T>
void check_handles(described_matrix a, described_matrix b, bool may_be_rectangular) {
  const sparse_matrix_handle &left = *a.handle, &right = *b.handle;
  const bool is_compressed = left.format == sparse_format::csr || left.format == sparse_format::bsr;
  require(left.indexing == right.indexing && is_compressed && left.format == right.format,
          status::unsupported);
  const bool is_square =
      left.rows == left.cols && right.rows == right.cols && left.rows == right.rows;
  require(may_be_rectangular || is_square, status::invalid);
  // Matters only for types that are stored as one triangle; a general matrix may differ in these
  // fields.
  const bool have_one_triangle = a.descr.fill == b.descr.fill && a.descr.diag == b.descr.diag;
  require(
      a.descr.type == b.descr.type && (a.descr.type == matrix_type::general || have_one_triangle),
      status::unsupported);

  for (const sparse_matrix_handle* m : {&left, &right}) {
    require(m->own_record != nullptr);
    require(m->value_type == value_type_of<T> && has_values(*m), status::unsupported);
  }
  require(a.block_size() == b.block_size(), status::unsupported);
  // Formed in 64 bits, because later code keeps lengths as int: 1000000000 block rows of size 4
  // would not fit.
  require(fits_int(std::int64_t{std::max(left.rows, left.cols)} * a.block_size(), 1),
          status::no_memory);
}

// The null checks come first, as everything after them reads through these pointers. The handles
// are held only while they are checked.
template <class T>
void check_problem(const eigen_call<T>& call, described_matrix b, bool may_be_rectangular) {
  require(call.is_complete() && b.handle != nullptr, status::null_argument);
  require(*call.which == 'L' || *call.which == 'S', status::invalid);
  const handles_in_use hold(call.a.handle, b.handle);
  check_handles<T>(call.a, b, may_be_rectangular);
}

/// `values` is how many there are.
template <class T>
void check_request(const eigen_call<T>& call, int values) {
  // For svd, call.x must have been set to the side asked for before this runs.
  require(call.x != nullptr || !call.wants_vectors(), status::null_argument);
  require(call.k0 >= 1 && call.parameters[ZEB_SPARSE_EV_ITERATIONS] >= 0, status::invalid);
  // The limits below are for Krylov-Schur alone. With the other methods k0 may exceed the number
  // of values, and choose() cuts the answer to what was found.
  if (!call.takes_krylov_schur()) return;
  const int basis = call.parameters[ZEB_SPARSE_EV_BASIS];
  // A basis of 0 leaves the size to the method; any other must hold at least k0 vectors, and never
  // fewer than 2.
  require(call.k0 <= values && (basis == 0 || basis >= std::max(2, call.k0)), status::invalid);
}

/// Fills in the iteration limit, and prepares the handle for the products of the method.
template <class T>
void prepare(const eigen_call<T>& call, bool also_transposed = false) {
  const bool takes_krylov_schur = call.takes_krylov_schur();
  // A reference into the caller's array, so the caller finds the limit that was used there
  // afterwards.
  int& iterations = call.parameters[ZEB_SPARSE_EV_ITERATIONS];
  if (iterations == 0) iterations = takes_krylov_schur ? 10000 : 60;
  prepare_products(call.a, !takes_krylov_schur ? announced_products::vector_and_block
                           : also_transposed   ? announced_products::vector_and_transposed
                                               : announced_products::vector);
}

/// The places of the pairs that the caller gets, by ascending value.
template <class T>
array<int> choose(const eigen_call<T>& call, const eigenpairs<T>& pairs) {
  array<int> order(pairs.count);
  std::iota(order.begin(), order.end(), 0);
  // Equal values are ordered by their place, so repeated calls on the same pairs give the same
  // order.
  std::sort(order.begin(), order.end(), [&](int i, int j) {
    return std::pair(pairs.values[i], i) < std::pair(pairs.values[j], j);
  });
  // For the largest end, the last `count` places move to the front and stay ascending: of five
  // pairs with k0 = 2, the fourth and fifth remain.
  const int count = std::min(call.k0, pairs.count);
  if (call.end() == spectrum_end::largest)
    std::shift_left(order.begin(), order.end(), pairs.count - count);
  order.resize(count);
  return order;
}

template <class T>
void deliver(const eigen_call<T>& call, const eigenpairs<T>& pairs) {
  const array<int> chosen = choose(call, pairs);
  *call.k = static_cast<int>(chosen.size());
  // Entries past *k are not written, so when fewer than k0 pairs were found, the rest of the
  // caller's arrays keep their old contents.
  for (int i = 0; i < *call.k; ++i) {
    call.e[i] = pairs.values[chosen[i]];
    call.res[i] = pairs.residuals[chosen[i]];
    if (call.wants_vectors())
      std::copy_n(pairs.vector(chosen[i]), pairs.length, at(call.x, pairs.length, 0, i));
  }
}

template <class T>
void solve_eigenproblem(const eigen_call<T>& call, linear_operator<T> op) {
  // Comes before the hold below, which then lasts until the pairs are delivered. For a pencil that
  // hold covers the second matrix too.
  prepare(call);
  const handles_in_use hold(call.a.handle, op.factor() ? op.factor()->matrix.handle : nullptr);
  if (call.takes_krylov_schur()) {
    deliver(call, krylov_schur(op, call.end(), call.k0, call.parameters));
  } else {
    deliver(call, contour_pairs(op, feast_interval(op, call.end(), call.k0), call.parameters));
  }
}

template <class T>
int ev(const eigen_call<T>& call) {
  return status_of([&] {
    check_problem(call, call.a, false);
    check_request(call, call.a.rows());
    const int type = call.a.descr.type;
    const bool is_symmetric =
        type != matrix_type::triangular && type != matrix_type::block_triangular;
    // Krylov-Schur refuses only the two triangular types. The contour method hands its solver an
    // upper triangle, so it needs a description that has one.
    require(call.takes_krylov_schur() ? is_symmetric : has_stored_triangle(call.a.descr),
            status::unsupported);
    solve_eigenproblem(call, linear_operator<T>(call.a));
  });
}

template <class T>
int gv(const eigen_call<T>& call, described_matrix b) {
  return status_of([&] {
    check_problem(call, b, false);
    check_request(call, call.a.rows());
    require(has_stored_triangle(b.descr), status::unsupported);
    prepare_copies(b);
    // The inner hold ends with the factorization, and solve_eigenproblem takes its own. The record
    // stays in this scope because the operator uses it during the whole solve.
    sparse_gv_factor_record<T> factor = [&] {
      const handles_in_use hold(b.handle);
      return sparse_gv_factor_record<T>(b);
    }();
    solve_eigenproblem(call, linear_operator<T>(call.a, factor));
  });
}

template <class T>
eigenpairs<T> gram_pairs(const eigen_call<T>& call, linear_operator<T>& op) {
  if (call.takes_krylov_schur()) return krylov_schur(op, call.end(), call.k0, call.parameters);
  search_interval range = svd_feast_interval<T>(call.a, call.end(), call.k0);
  // Outside the spectrum that it is told, the filter grows beyond all bounds.
  const bool has_null_space = op.length() > std::min(call.a.rows(), call.a.cols());
  // The Gram operator of a 5 by 3 matrix on its longer side has order 5 but rank 3 at most, so 0
  // is an eigenvalue, and a lower bound of 0.4 has to become 0.
  if (has_null_space) range.spectrum.low = std::min(range.spectrum.low, 0.0);
  return filtered_pairs(op, range, call.k0, call.parameters);
}

/// A square that rounding has made slightly negative is 0. Only wanted ones must pass.
template <class T>
void take_square_roots(const array<int>& chosen, eigenpairs<T>& pairs) {
  // Judges the eigenvalues before their roots are taken: a wanted -0.000001 passes and becomes 0,
  // while a wanted -0.5 fails the call. An unwanted -0.5 is merely set to 0.
  for (const int index : chosen) require(pairs.values[index] > -0.001);
  for (T& value : std::span(pairs.values.data(), pairs.count))
    value = std::sqrt(std::max(value, T{0}));
}

template <class T>
int svd(eigen_call<T> call, const char* which_vectors, T* xl, T* xr) {
  return status_of([&] {
    // Tested ahead of check_problem because which_vectors is read in the next line.
    require(which_vectors != nullptr && call.is_complete(), status::null_argument);
    require(*which_vectors == 'L' || *which_vectors == 'R', status::invalid);
    check_problem(call, call.a, true);
    const bool is_left = *which_vectors == 'L';
    call.x = is_left ? xl : xr;

    // The longer side's smallest eigenvalues are zeros that are no singular values.
    const int rows = call.a.rows(), cols = call.a.cols();
    // For the smallest values and left vectors of a 1000 by 10 matrix, the left operator would
    // have at least 990 zeros. The right one of order 10 is solved instead. The largest values
    // need no change, as the zeros lie at the other end.
    const bool changes_side =
        call.end() == spectrum_end::smallest && (is_left ? rows > cols : cols > rows);
    const auto gram = [&](bool left) {
      return linear_operator<T>(call.a, left ? gram_side::left : gram_side::right);
    };
    // The side asked for, or the opposite one if the sides change.
    linear_operator<T> op = gram(is_left != changes_side);
    // There are only min(rows, cols) singular values, whichever operator is solved.
    check_request(call, std::min(rows, cols));
    require(call.takes_krylov_schur() || call.parameters[ZEB_SPARSE_EV_FILTER_TERMS] >= 0,
            status::invalid);

    // Each Gram product applies the matrix and its transpose, so Krylov-Schur has both announced.
    prepare(call, true);
    const handles_in_use hold(call.a.handle);
    // Up to the square roots, the pairs hold eigenvalues of the Gram operator, as the refinement
    // and the change of side expect. The roots therefore come last before delivery.
    eigenpairs<T> pairs = gram_pairs(call, op);
    refine_small_values(op, call.parameters, pairs);
    // Without vectors no change back is needed, since the nonzero eigenvalues are the same on both
    // sides.
    if (changes_side && call.wants_vectors())
      pairs = on_longer_side(op, gram(is_left), call.parameters, pairs, choose(call, pairs));
    take_square_roots(choose(call, pairs), pairs);
    deliver(call, pairs);
  });
}

}  // namespace
}  // namespace zeb::sparse::eigen

using namespace zeb::sparse::eigen;

// The braces fill eigen_call by position, so its fields and these lists must keep the same order.
// svd passes a null x and sets it from xl or xr itself.
#define ZEB_EXPORT_EIGEN(p, T, R)                                                           \
  ZEB_DEFINE_LONG(ZEB_SPARSE_EV(zeb_sparse_##p##_ev_i4, T, R),                              \
                  ev<T>({which, parameters, {a, descr}, k0, k, e, x, res}))                 \
  ZEB_DEFINE_LONG(ZEB_SPARSE_GV(zeb_sparse_##p##_gv_i4, T, R),                              \
                  gv<T>({which, parameters, {a, descr_a}, k0, k, e, x, res}, {b, descr_b})) \
  ZEB_DEFINE_LONG(                                                                          \
      ZEB_SPARSE_SVD(zeb_sparse_##p##_svd_i4, T, R),                                        \
      svd<T>({which, parameters, {a, descr}, k0, k, e, nullptr, res}, which_vectors, xl, xr))
ZEB_FOR_REAL_TYPES(ZEB_EXPORT_EIGEN)
