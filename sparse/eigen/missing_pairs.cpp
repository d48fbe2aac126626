/// The share of an eigenvector in Lanczos's vectors is its share in the first of them, times the
/// value of a polynomial, and never above 1. The polynomials grow beyond the values that are left,
/// the faster the further away. Once they have grown by more than one over the least share that a
/// random vector is likely to have, no eigenvector is there.

#include "sparse/eigen/missing_pairs.hpp"

namespace zeb::sparse::eigen {
namespace {

/// The rows of the tridiagonal matrix that Lanczos's recurrence makes of the operator, on the space
/// that the pairs found leave.
template <class T>
class lanczos_rows {
 public:
  lanczos_rows(linear_operator<T>& op, const found_pairs<T>& found)
      : op_(op),
        found_(found),
        vectors_(op.length()),
        last_(op.length()),
        v_(op.length()),
        next_(op.length()),
        bv_(op.factor() != nullptr ? op.length() : 0) {
    random_stream::normal().draw(next_.data(), next_.size());
    take_next({});
    coupling_ = 0;
    known_ = {};
  }

  /// Finds the next row.
  void advance() {
    op_.apply(v_.data(), next_.data());
    diagonal_ = vectors_.subtract_and_dot(known_, next_.data(), dual()) / weight_;
    take_next({diagonal_, v_.data()});
  }

  double diagonal() const { return diagonal_; }

  /// Between this row and the next.
  double coupling() const { return coupling_; }

 private:
  const T* dual() const { return bv_.empty() ? v_.data() : bv_.data(); }

  /// The vectors have length 1, and for a pencil this weight in the metric of B.
  void take_next(multiple<T> known) {
    const double length = found_.remove_from(next_.data(), known), last_weight = weight_;
    std::swap(last_, v_);
    vectors_.divide(next_.data(), length, v_.data());
    if (!bv_.empty()) {
      op_.apply_metric(v_.data(), bv_.data());
      weight_ = vectors_.subtract_and_dot({}, bv_.data(), v_.data());
    }
    known_ = {length * weight_ / last_weight, last_.data()};
    coupling_ = length * std::sqrt(weight_ / last_weight);
  }

  linear_operator<T>& op_;
  const found_pairs<T>& found_;
  long_vectors<T> vectors_;
  array<T> last_, v_, next_, bv_;
  double diagonal_ = 0, coupling_ = 0, weight_ = 1;
  multiple<T> known_;
};

}  // namespace

template <class T>
bool lacks_pairs(linear_operator<T>& op, const found_pairs<T>& found, spectrum_end end,
                 const search_goal& goal, std::int64_t most_steps) {
  const double enough = std::log(1e5 * std::sqrt(op.length()));
  lanczos_rows<T> rows(op, found);
  double growth = 0, pivot = 1, pivot_at_limit = 1;
  for (std::int64_t step = 0; step < most_steps && growth < enough; ++step) {
    const double before = rows.coupling();
    rows.advance();
    const double rank = rank_of(rows.diagonal(), end);
    pivot = rank - goal.last_copy - before * (before / pivot);
    pivot_at_limit = rank - goal.limit() - before * (before / pivot_at_limit);
    // The tridiagonal matrix has a value below the limit, and so has the operator.
    if (!(pivot_at_limit > 0)) return true;
    growth += std::log(pivot / rows.coupling());
  }
  return false;
}

template bool lacks_pairs(linear_operator<float>&, const found_pairs<float>&, spectrum_end,
                          const search_goal&, std::int64_t);
template bool lacks_pairs(linear_operator<double>&, const found_pairs<double>&, spectrum_end,
                          const search_goal&, std::int64_t);

}  // namespace zeb::sparse::eigen
