/*
 * Finds the eigenpairs in a search interval with the core's subspace iterations, and starts over
 * with a larger block while the outcome is subspace_too_small and there is room to grow.
 * contour_pairs hands the solver upper triangles and gets finished pairs back. filtered_pairs goes
 * through svd_feast_pfilter, a reverse-communication loop: the entry states a wish, serve()
 * carries it out on the shared blocks w_ and pairs_.vectors, and the entry is called again until
 * it has finished. Any other outcome leaves as a failure.
 */
#include "sparse/eigen/contour.hpp"

#include "sparse/eigen/chebyshev.hpp"
#include "sparse/eigen/vectors.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/sparse/contour.hpp"

namespace zeb::sparse::eigen {
namespace {

namespace word = core::feast_word;
namespace info = core::feast_info;
namespace request = core::feast_request;

using feast_params = std::array<int, word::count>;

// The one tolerance goes into the words of both precisions, so the callers need no case for T.
void copy_limits(const int* parameters, feast_params& words) {
  words[word::double_tolerance] = words[word::single_tolerance] =
      parameters[ZEB_SPARSE_EV_TOLERANCE];
  words[word::loops] = parameters[ZEB_SPARSE_EV_ITERATIONS];
}

// The count has 64 bits so that an enlarged int cannot overflow before it is cut: 2 * 1500000000
// with a limit of 2000000000 gives 2000000000.
int at_most(int limit, std::int64_t count) {
  return static_cast<int>(std::min<std::int64_t>(count, limit));
}

/// One run of the entry's filter iteration, which this class serves. Its blocks lie by rows.
template <class T>
class svd_feast_pfilter {
 public:
  svd_feast_pfilter(linear_operator<T>& op, const search_interval& range, int m,
                    const int* parameters, eigenpairs<T>& pairs)
      : op_(op),
        pairs_(pairs),
        n_(op.length()),
        m_(m),
        terms_(parameters[ZEB_SPARSE_EV_FILTER_TERMS] != 0 ? parameters[ZEB_SPARSE_EV_FILTER_TERMS]
                                                           : 1024),
        emin_(static_cast<T>(range.search.low)),
        emax_(static_cast<T>(range.search.high)),
        filter_values_(m, T{0}),
        w_(elements(n_, m)),
        aq_(elements(m, m)),
        sq_(elements(m, m)),
        w2_(2 * elements(n_, m)) {
    // The spectrum goes to the left half of [-1, 1], with a margin of a thousandth of its radius
    // at each end. For [0, 10] the radius is 5.005, so 0 maps to about -0.9995 and 10 to about
    // -0.0005. The right half leaves room for a window that ends above the spectrum.
    const double radius = range.spectrum.width() * 0.5 * 1.001;
    map_ = {range.spectrum.centre() + radius, 2 * radius};
    copy_limits(parameters, words_);
    words_[word::nodes] = 8;
    words_[word::own_filter] = words_[word::polynomial] = 1;
    words_[word::absolute] = parameters[ZEB_SPARSE_EV_ABSOLUTE];
  }

  /// Returns the entry's info.
  int run() {
    // The entry resumes from these variables at each call, so they live outside the loop, and
    // serve() gets only copies.
    int wish = request::start, outcome = 0, loop = 0, m0 = m_;
    T shift[2] = {}, epsout = 0;
    do {
      core::feast_srci_pfilter(&wish, n_, shift, w_.data(), w2_.data(), aq_.data(), sq_.data(),
                               words_.data(), &epsout, &loop, &emin_, &emax_, &m0,
                               pairs_.values.data(), pairs_.vectors.data(), &pairs_.count,
                               pairs_.residuals.data(), &outcome, filter_values_.data());
      serve(wish, m0);
    } while (wish != request::finished);

    // If the last evaluation ran out of memory, the entry has worked with old filter values, and
    // its outcome must not be passed on.
    require(!has_stale_filter_values_);
    // The answer lies by rows in w_, but eigenpairs holds one vector after another. With m_ = 3,
    // w_[7] becomes element 2 of vector 1. A negative outcome leaves nothing to copy.
    for (int i = 0; i < n_ && outcome >= 0; ++i) {
      for (int j = 0; j < m_; ++j) pairs_.vector(j)[i] = *at(w_.data(), m_, j, i);
    }
    return outcome;
  }

 private:
  // Built anew for each request that needs it, from the present emin_ and emax_, which the entry
  // gets by address.
  window_filter filter() const { return {{emin_, emax_}, map_, terms_}; }

  // With X in pairs_.vectors and W in w_, copy is W := X, multiply is W := Op X, and filter is X
  // := p(Op) W.
  void serve(int wish, int m0) {
    const int columns = words_[word::columns];
    const auto block = [&](const array<T>& whole) {
      return at(whole.data(), n_, 0, words_[word::first_column] - 1);
    };
    switch (wish) {
      case request::copy:
        return void(std::copy_n(block(pairs_.vectors), elements(n_, columns), block(w_)));
      case request::multiply:
        return op_.apply_block(columns, block(pairs_.vectors), block(w_));
      case request::filter:
        return filter().apply(op_, columns, w_.data(), pairs_.vectors.data());
      case request::evaluate:
        return evaluate(m0);
      case request::finished:
      // A polynomial filter needs only products, so there is nothing to factorize or solve, and
      // control goes straight back.
      case request::next_loop:
      case request::factorize:
      case request::solve:
        return;
      default:
        throw failure{status::failed};
    }
  }

  /// Without memory the entry goes on with the old values; a later request may make up for that.
  void evaluate(int m0) {
    // Only want of memory is held back; require_ok throws other failures again. A later evaluation
    // that succeeds clears the flag.
    const int result = status_of([&] {
      const window_filter p = filter();
      for (int i = 0; i < m0; ++i) filter_values_[i] = static_cast<T>(p(pairs_.values[i]));
    });
    has_stale_filter_values_ = result == status::no_memory;
    if (!has_stale_filter_values_) require_ok(result);
  }

  linear_operator<T>& op_;
  eigenpairs<T>& pairs_;
  int n_, m_, terms_;
  T emin_, emax_;
  chebyshev_map map_;
  feast_params words_ = {};
  array<T> filter_values_, w_, aq_, sq_, w2_;
  bool has_stale_filter_values_ = false;
};

/// The entry has read only the upper triangles. These residuals are the same, but of the whole
/// matrices, and so tell if the lower triangles differ.
template <class T>
void renew_residuals(linear_operator<T>& op, const search_interval& range, eigenpairs<T>& pairs) {
  // The larger magnitude of the two ends: 8 for [-8, 2], and 5 for [2, 5].
  const double end = std::max(-range.search.low, range.search.high);
  const long_vectors<T> space(op.length());
  const array<T> r(op.length());
  for (int i = 0; i < pairs.count; ++i) {
    op.apply_metric(pairs.vector(i), r.data());
    // Must be taken before the next call, which overwrites the metric's image in r with the
    // residual.
    const double unit = end * space.norm(r.data());
    op.subtract_from_image(pairs.vector(i), pairs.values[i], r.data());
    pairs.residuals[i] = static_cast<T>(space.norm(r.data()) / unit);
  }
}

}  // namespace

template <class T>
eigenpairs<T> contour_pairs(linear_operator<T>& op, const search_interval& range,
                            const int* parameters) {
  const upper_triangle<T>* b = op.factor() != nullptr ? &op.factor()->triangle : nullptr;
  feast_params words;
  zeb_feast_feastinit(words.data());
  copy_limits(parameters, words);
  // The words are changed after feastinit has filled them, as it would overwrite them otherwise.
  if (b == nullptr) {
    words[word::verbose] = words[word::stop_criterion] = 0;
    words[word::nodes] = 16;
  }

  const int n = op.length();
  // The estimated count plus a half for a pencil, or plus a quarter for a single matrix: 100 gives
  // 150 or 125.
  int m0 = at_most(n, std::int64_t{range.count} + range.count / (b != nullptr ? 2 : 4));
  if (m0 <= 0) {
    zeb_serv_print(0, core::message::no_eigenvalue_found, 0);
    throw failure{status::failed};
  }
  const upper_triangle<T> a = to_csr<T>(op.matrix());
  const T emin = static_cast<T>(range.search.low), emax = static_cast<T>(range.search.high);
  // Each attempt allocates its pairs afresh, since their room depends on m0; the triangles are
  // converted once and serve all attempts.
  for (;; m0 = at_most(n, 2 * std::int64_t{m0})) {
    auto pairs = eigenpairs<T>::with_room_for(m0, n);
    int outcome = 0, loop = 0;
    T epsout = 0;
    // The pack is empty for a single matrix and holds the three arrays of the second one for a
    // pencil, so both argument lists are written once.
    const auto search = [&](auto solver, auto... b_arrays) {
      solver('U', n, a.values.data(), a.ia.data(), a.ja.data(), b_arrays..., words.data(), &epsout,
             &loop, emin, emax, m0, pairs.values.data(), pairs.vectors.data(), &pairs.count,
             pairs.residuals.data(), &outcome);
    };
    b == nullptr ? search(core::feast_scsrev)
                 : search(core::feast_scsrgv, b->values.data(), b->ia.data(), b->ja.data());
    if (outcome == info::done) {
      if (op.matrix().descr.type == matrix_type::general) renew_residuals(op, range, pairs);
      return pairs;
    }
    // A block of n columns spans the whole space, so there is nothing left to enlarge.
    require(outcome == info::subspace_too_small && m0 < n);
  }
}

template <class T>
eigenpairs<T> filtered_pairs(linear_operator<T>& op, const search_interval& range, int k0,
                             const int* parameters) {
  const int n = op.length();
  // Doubles the number wanted, not the block, which is half as large again. With k0 = 10 and n =
  // 25 the blocks have 15, 25 and 25 columns for 10, 20 and 24 wanted, and then the search fails.
  for (int wanted = k0;; wanted = at_most(n - 1, 2 * std::int64_t{wanted})) {
    const int m = at_most(n, std::int64_t{wanted} + wanted / 2);
    auto pairs = eigenpairs<T>::with_room_for(m, n);
    int outcome = 0;
    const auto run = [&] { outcome = svd_feast_pfilter<T>(op, range, m, parameters, pairs).run(); };
    // A failure inside the run, want of memory included, leaves here with the default status of
    // require.
    require(status_of(run) == status::ok);
    const double end = std::max(-range.search.low, range.search.high);
    pairs.residual_unit = parameters[ZEB_SPARSE_EV_ABSOLUTE] != 0 ? 1 : end;
    pairs.norm = range.spectrum.high;
    if (outcome == info::done) return pairs;
    require(outcome == info::subspace_too_small && wanted < n - 1);
  }
}

// The templates are defined in this file alone, so other units can link only to the types
// instantiated here.
#define ZEB_INSTANTIATE_CONTOUR(p, T, R)                                                         \
  template eigenpairs<T> contour_pairs(linear_operator<T>&, const search_interval&, const int*); \
  template eigenpairs<T> filtered_pairs(linear_operator<T>&, const search_interval&, int,        \
                                        const int*);
ZEB_FOR_REAL_TYPES(ZEB_INSTANTIATE_CONTOUR)

}  // namespace zeb::sparse::eigen
