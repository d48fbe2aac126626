/// With its rows weighted, the line is a chain of cells: conductance(j) (u[j] - u[j + 1]) flows
/// from cell j to the next, size(j) f[j] flows in from outside, and size(j) q u[j] leaks away.

#include "entry/poisson/constant_mode.hpp"

namespace zeb::poisson {
namespace {

class chain {
 public:
  explicit chain(const layout& shape)
      : shape_(shape),
        along_(shape.axes[shape.solved_axis()]),
        is_ring_(along_.pair == pp && !shape.has_poles()) {}

  bool is_ring() const { return is_ring_; }
  int links() const { return along_.n; }
  int cells() const { return is_ring_ ? along_.n : along_.n + 1; }

  double conductance(int j) const {
    if (shape_.has_poles()) return (shape_.sines[j] + shape_.sines[j + 1]) / 2;
    return 1 / along_.intervals[j];
  }

  /// The source of a cell in which f is 1.
  double size(int j) const {
    if (shape_.has_poles()) {
      return shape_.row_scale() *
             (is_end(j) ? conductance(j == 0 ? 0 : j - 1) / 4 : shape_.sines[j]);
    }
    const double before = j > 0 ? along_.intervals[j - 1] : is_ring_ ? along_.intervals.back() : 0;
    return (before + (j < along_.n ? along_.intervals[j] : 0)) / 2;
  }

  /// What the line holds in that cell.
  double right_hand_side_of_one(int j) const {
    if (shape_.has_poles()) return shape_.row_scale() * (is_end(j) ? 1 : shape_.sines[j]);
    return shape_.row_scale() * (is_end(j) ? 0.5 : 1);
  }

  double mean_of(std::span<const double> values) const {
    double sum = 0, total = 0;
    for (int j = 0; j < cells(); ++j) {
      sum += size(j) * values[j];
      total += size(j);
    }
    return sum / total;
  }

 private:
  bool is_end(int j) const { return !is_ring_ && (j == 0 || j == along_.n); }

  const layout& shape_;
  const axis_layout& along_;
  bool is_ring_;
};

/// Two solutions at one cell, with cell 0 held at 0: for the given f, and for an f of 1.
struct grounded {
  double for_f = 0, for_one = 0;
  /// While it is eliminated: the share of the next cell's values that is still to be added.
  double of_next = 0;
};

/// One for each point of the line. A pivot is built up from what leaks out of the cells so far, so
/// that no q is too small to count.
array<grounded> solve_grounded(const chain& cells, double q, std::span<const double> f) {
  array<grounded> u(f.size(), grounded{});
  double leak = cells.conductance(0);
  for (int j = 1; j < cells.cells(); ++j) {
    const double back = cells.conductance(j - 1);
    const double onward = j < cells.links() ? cells.conductance(j) : 0;
    leak += q * cells.size(j);
    const double pivot = leak + onward;
    u[j] = {.for_f = (cells.size(j) * f[j] + back * u[j - 1].for_f) / pivot,
            .for_one = (cells.size(j) + back * u[j - 1].for_one) / pivot,
            .of_next = onward / pivot};
    leak *= u[j].of_next;
  }
  for (int j = cells.links() - 1; j > 0; --j) {
    u[j].for_f += u[j].of_next * u[j + 1].for_f;
    u[j].for_one += u[j].of_next * u[j + 1].for_one;
  }
  return u;
}

/// The constant to take from f so that cell 0, though held at 0, is in balance too.
double excess_of(const chain& cells, double first_f, std::span<const grounded> u) {
  const double first_link = cells.conductance(0);
  const double last_link = cells.is_ring() ? cells.conductance(cells.links() - 1) : 0;
  const grounded &after = u[1], &before = u[cells.links() - 1];
  return (cells.size(0) * first_f + first_link * after.for_f + last_link * before.for_f) /
         (cells.size(0) + first_link * after.for_one + last_link * before.for_one);
}

}  // namespace

double solve_constant_mode(const layout& shape, std::span<double> line) {
  const chain cells(shape);
  for (int j = 0; j < cells.cells(); ++j) line[j] /= cells.right_hand_side_of_one(j);
  // Beside a large constant in f, little would be left of the rest.
  const double mean = cells.mean_of(line);
  for (double& value : line) value -= mean;
  const array<grounded> u = solve_grounded(cells, shape.q, line);
  const double rest = excess_of(cells, line[0], u), excess = mean + rest;
  for (int j = 0; j <= cells.links(); ++j) line[j] = u[j].for_f - rest * u[j].for_one;

  // A constant in u makes up for the excess, unless q is 0.
  const double level = shape.q != 0 ? excess / shape.q : -cells.mean_of(line);
  for (double& value : line) value += level;
  // Each forward transform has doubled the constant.
  return shape.q != 0 ? 0 : std::ldexp(excess, -static_cast<int>(shape.transformed_axes().size()));
}

}  // namespace zeb::poisson
