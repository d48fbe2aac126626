/// The transform of a grid's lines. Each is gathered into a work line in the form that its boundary
/// pair asks for, transformed there by the core, and stored back.

#include "poisson/bodies.hpp"
#include "zeb_core/simd.hpp"

namespace zeb::poisson {
namespace {

template <class T>
class line_transformer {
 public:
  line_transformer(const pl_params& block, const sweep& what)
      : block_(block),
        what_(what),
        is_forward_(what.does == operation::forward),
        knows_edges_(std::is_same_v<T, float> && what.dimensions == 3),
        e_(edge_of<T>(block, what)),
        w1_(static_cast<T*>(block.scratch[0].ptr)),
        w2_(static_cast<T*>(block.scratch[1].ptr)) {}

  bool lines_make_sense() const {
    const int n = block_.intervals(what_.along);
    return n >= 0 && (e_ == 0 || e_ == 1) && (what_.pair != pp || (n + e_) % 2 == 0);
  }

  /// The sine transform leaves its ends 0, so once is enough for the bodies that know edges.
  void start() {
    if (what_.pair != pp || !knows_edges_) return;
    w2_[0] = 0;
    if (!is_forward_) w2_[(block_.intervals(what_.along) + e_) / 2] = 0;
  }

  void operator()(grid_line<T> u, bool starts_plane) {
    if (starts_plane || what_.pair == pp) stat_ = 0;
    switch (what_.pair) {
      case dd:
        return between_dirichlet_ends(u);
      case pp:
        return is_forward_ ? split_period(u) : join_period(u);
      default:
        return from_neumann_end(u);
    }
  }

  bool has_failed() const { return has_failed_; }

 private:
  void transform(T* line, entry::parameter_set set) {
    const void* const* const handle = what_.dimensions == 2   ? &block_.tt_handle_2d
                                      : what_.along == y_axis ? &block_.tt_handle_y
                                                              : &block_.tt_handle_xz;
    const int* const integers = block_.int_params + set.integers;
    const T* const reals =
        block_.real_params.of<T>() + (block_.int_params[set.position_of_reals] - 1);
    if (is_forward_) {
      core::forward_trig_transform(line, handle, integers, reals, &stat_);
    } else {
      core::backward_trig_transform(line, handle, integers, reals, &stat_);
    }
    has_failed_ = has_failed_ || stat_ != 0;
  }

  void between_dirichlet_ends(grid_line<T> u) {
    T* const w = w1_ + e_;
    for (int m = 1 - e_; m < u.n + e_; ++m) w[m] = u[m];
    transform(w1_, entry::main_set(what_.along));
    for (int m = 1 - e_; m < u.n + e_; ++m) u[m] = w[m];
  }

  /// The work line begins with a Neumann end. Such ends arrive halved, as the line solves want
  /// them.
  void from_neumann_end(grid_line<T> u) {
    const grid_line<T> points = what_.pair == dn ? grid_line<T>{&u[u.n], -u.step, u.n} : u;
    const grid_line<T> from = is_forward_ ? points : u, to = is_forward_ ? u : points;
    const int count = u.n + (what_.pair == nn ? 1 : e_);

    for (int m = 0; m < count; ++m) w1_[m] = from[m];
    if (is_forward_) w1_[0] *= 2;
    if (is_forward_ && what_.pair == nn) w1_[u.n] *= 2;
    transform(w1_, entry::main_set(what_.along));
    for (int m = 0; m < count; ++m) to[m] = w1_[m];
    if (!is_forward_ && what_.pair == dn && !knows_edges_) u[0] = 0;
  }

  void transform_halves(int h) {
    if (!knows_edges_) w2_[0] = w2_[h] = 0;
    transform(w1_, entry::second_set(what_.along));
    transform(w2_, entry::main_set(what_.along));
  }

  /// The even part goes to the cosine transform and stays in front; the odd part goes to the sine
  /// transform and is stored from the end of the period backwards.
  void split_period(grid_line<T> u) {
    const int period = u.n + e_, h = period / 2;
    for (int m = 1; m <= h; ++m) {
      w1_[m] = u[m] + u[period - m];
      w2_[m] = u[m] - u[period - m];
    }
    w1_[0] = knows_edges_ ? 2 * u[0] : u[0] + u[u.n];
    transform_halves(h);
    for (int m = 0; m <= h; ++m) u[m] = w1_[m] / 2;
    for (int m = 1; m < h; ++m) u[period - m] = w2_[m] / 2;
    if (!knows_edges_) u[u.n] = u[0];
  }

  void join_period(grid_line<T> u) {
    const int period = u.n + e_, h = period / 2;
    for (int m = 0; m <= h; ++m) w1_[m] = u[m];
    for (int m = 1; m < h; ++m) w2_[m] = u[period - m];
    transform_halves(h);
    for (int m = e_; m <= h; ++m) u[m] = w1_[m] + w2_[m];
    for (int m = e_; m <= h; ++m) u[period - m] = w1_[m] - w2_[m];
    if (e_ == 1) u[0] = w1_[0];
  }

  const pl_params& block_;
  const sweep what_;
  const bool is_forward_;
  /// The bodies for single precision in three dimensions, whose ends may be unknowns.
  const bool knows_edges_;
  const int e_;
  T *const w1_, *const w2_;
  int stat_ = 0;
  bool has_failed_ = false;
};

/// Most lines are rows of the grid, and their copies can be vectors.
template <class T>
ZEB_CLONED void transform_line(line_transformer<T>& transform, grid_line<T> u, bool starts_plane) {
  u.step == 1 ? transform({u.first, 1, u.n}, starts_plane) : transform(u, starts_plane);
}

}  // namespace

template <class T>
int transform_body(pl_params block, const sweep& what, int first, int last) {
  line_transformer<T> transform(block, what);
  if (!transform.lines_make_sense()) return first > last ? 0 : -1;
  transform.start();
  for_each_line<T>(block, what, first, last, [&](grid_line<T> u, int inner, int) {
    transform_line(transform, u, what.dimensions == 2 || inner == 0);
  });
  return transform.has_failed() ? -1 : 0;
}

template int transform_body<float>(pl_params, const sweep&, int, int);
template int transform_body<double>(pl_params, const sweep&, int, int);

}  // namespace zeb::poisson
